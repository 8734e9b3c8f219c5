#pragma once
// Nodes that stand for a whole set of animations, which are cut out of one file when the model is compiled.

#include "modeldoc/animation/animation.h"

#define GESTURE_TYPES(ROW) ROW(Both, 0, "Both") ROW(Left, 1, "Left") ROW(Right, 2, "Right") ROW(Head, 3, "Head")
ENUM(AnimGestureType_t, int32_t, GESTURE_TYPES)

// A movement of the arms or the head that rises, holds or loops, and falls back. It becomes an animation with a layer
// for each of these parts, which the facial-animation tool can stretch.
class CModelDocAnimGesture final : public CModelDocAnimBase {
public:
    FIELDS(CModelDocAnimGesture)
    FIELD(CUtlString, m_SourceFilename, {}, .key = "source_filename", .label = "Source File",
          .editor = EDIT_ANIMATION_FILE)
    FIELD(int32_t, m_nInFrame, -1, .key = "in_frame", .label = "In Frame")
    FIELD(int32_t, m_nLoopStartFrame, -1, .key = "loop_start_frame", .label = "Loop Start Frame")
    FIELD(int32_t, m_nLoopEndFrame, -1, .key = "loop_end_frame", .label = "Loop End Frame")
    FIELD(int32_t, m_nOutFrame, -1, .key = "out_frame", .label = "Out Frame")
    FIELD(int32_t, m_nLastFrame, -1, .key = "last_frame", .label = "Last Frame")       // -1: that of the file
    FIELD(int32_t, m_nAccentFrame, -1, .key = "accent_frame", .label = "Accent Frame") // -1: halfway to the loop
    FIELD(AnimGestureType_t, m_nGestureType, AnimGestureType_t::Both, .key = "gesture_type", .label = "Gesture Type",
          .accept = ACCEPT(if (uint32_t(value) > uint32_t(AnimGestureType_t::Head)) value = self.m_nGestureType))
    FIELD(bool, m_bIgnoreOutro, false, .key = "ignore_outro", .label = "Ignore Outro")
    FIELD(bool, m_bAutoCycle, true, .key = "auto_cycle", .label = "Auto Cycle")
    FIELD(int32_t, m_nLoopFPS, 15, .key = "loop_fps", .label = "Loop FPS")
    FIELD(bool, m_bCreateLeft, false, .key = "create_left", .label = "Create Left")
    FIELD(bool, m_bCreateRight, false, .key = "create_right", .label = "Create Right")
    END_FIELDS

    int GetSourceReference(CUtlString* file) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;

private:
    CModelDocNode* AddCopy(ModelDocCompileExpansion& out, const char* name, const char* suffix,
                           AnimGestureType_t type) const;
};

// A way into a posture, a loop there, and the way out.
class CModelDocAnimPosture final : public CModelDocAnimBase {
public:
    FIELDS(CModelDocAnimPosture)
    FIELD(CUtlString, m_SourceFilename, {}, .key = "source_filename", .label = "Source File",
          .editor = EDIT_ANIMATION_FILE)
    FIELD(int32_t, m_nApexFrame, -1, .key = "apex_frame", .label = "Apex Frame")
    FIELD(int32_t, m_nLoopStartFrame, -1, .key = "loop_start_frame", .label = "Loop Start Frame")
    FIELD(int32_t, m_nLoopEndFrame, -1, .key = "loop_end_frame", .label = "Loop End Frame")
    FIELD(int32_t, m_nLastFrame, -1, .key = "last_frame", .label = "Last Frame") // -1: that of the file
    FIELD(bool, m_bWithHands, true, .key = "with_hands", .label = "With Hands")
    FIELD(bool, m_bAutoCycle, true, .key = "auto_cycle", .label = "Auto Cycle")
    FIELD(int32_t, m_nLoopFPS, 15, .key = "loop_fps", .label = "Loop FPS")
    FIELD(bool, m_bLockLeftFoot, false, .key = "lock_left_foot", .label = "Lock Left Foot")
    FIELD(bool, m_bLockRightFoot, false, .key = "lock_right_foot", .label = "Lock Right Foot")
    FIELD(bool, m_bAdditive, false, .key = "additive", .label = "Additive")
    END_FIELDS

    int GetSourceReference(CUtlString* file) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};

// Three poses that are blended by a pose parameter: looking left, straight on, and right.
class CModelDocAnimTurn final : public CModelDocAnimBase {
public:
    FIELDS(CModelDocAnimTurn)
    FIELD(CUtlString, m_SourceFilename, {}, .key = "source_filename", .label = "Source File",
          .editor = EDIT_ANIMATION_FILE)
    FIELD(CUtlString, m_sPoseParamName, {}, .key = "pose_param_name", .label = "Pose Param")
    END_FIELDS

    const char* GetReferenceName(int kind) const override; // also as the pose parameter that it makes
    int GetSourceReference(CUtlString* file) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};

// A grid of poses that two pose parameters blend: frames 0 to 8, the last row first, and frame 10 for looking up.
class CModelDoc2DBlendFromAnimation final : public CModelDocAnimBase {
public:
    FIELDS(CModelDoc2DBlendFromAnimation)
    FIELD(CUtlString, m_SourceFilename, {}, .key = "source_filename", .label = "Source File",
          .editor = EDIT_ANIMATION_FILE)
    FIELD(CUtlString, m_sWeightListName, {}, .key = "weight_list_name", .label = "WeightList Name",
          .editor = EDIT_WEIGHT_LIST)
    FIELD(CUtlString, m_sHorizontalParameter, {}, .key = "horizontal_pose_param_name", .label = "Horizontal Pose Param",
          .editor = EDIT_POSE_PARAMETER)
    FIELD(CUtlString, m_sVerticalParameter, {}, .key = "vertical_pose_param_name", .label = "Vertical Pose Param",
          .editor = EDIT_POSE_PARAMETER)
    FIELD(bool, m_bHasUpFrame, false, .key = "has_up_frame", .label = "Has Up Frame")
    FIELD(bool, m_bRightToLeft, false, .key = "right_to_left", .label = "Right To Left")
    FIELD(bool, m_bAutoLayer, false, .key = "auto_layer", .label = "Auto Layer")
    END_FIELDS

    int GetSourceReference(CUtlString* file) const override;
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
    ModelDocCompileStatus_t PrepareCompile(IModelDocMeshFileLoader& context, ModelDocCompileExpansion& out) override;
};
