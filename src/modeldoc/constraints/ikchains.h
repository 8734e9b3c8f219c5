/*
 * Declares the nodes from which IK chains are built and how their settings appear in the editor. A
 * CModelDocIKData holds chains, a chain holds joints, and a joint names a bone and may have hinge
 * or plane limits below it. Compiling runs down the same tree: WriteModelKeyValues calls
 * MakeCompiled on the chains, and these call it on the limits. Editing a limit goes through
 * setters, which keep the values that get compiled consistent.
 */
#pragma once
// Chains of bones that an animation graph may put where it wants them: arms, legs.
//
// A chain's joints are the nodes below it, also below each other, and what limits a joint stands below the joint. The
// compiled model has all chains as "ikdata".

#include "animgraph/ik/ikchain.h"
#include "mathlib/decl_types.h"
#include "modeldoc/node.h"

// Defined in ikchains.cpp; the field m_SolverType below takes its choices from it.
extern const EnumInfo g_ModelDocIKSolverTexts;

// Declared ahead because GetJoints returns pointers to joints before their class is defined.
class CModelDocIKChainJoint;

class CModelDocIKChain final : public CModelDocNode {
public:
    using PoleAxis = IKChainDataPoleVectorForAxis;

    // Files have them under other names: see ikchains.cpp.
    FIELDS(CModelDocIKChain)
    FIELD(CUtlString, m_EndEffectorOffset, {}, .key = "end_effector_offset", .label = "End Effector Offset Attachment",
          .help = "An offset to use for positioning the chain.  Optional.", .group = "Chain Settings",
          .notStored = true, .editor = EDIT_ATTACHMENT)
    FIELD(bool, m_bParentRequiresAlignment, true, .key = "parent_requires_alignment",
          .label = "Parent of Chain Requires Alignment",
          .help =
              "By default, any change to the chain position will be reflected in parent's rotation.  Uncheck this if "
              "you wish the parent to be left unmodified.",
          .group = "Chain Settings", .notStored = true)
    FIELD(bool, m_bUseNewPoleVectorForAxis, false, .key = "use_new_pole_vector_for_axis",
          .label = "Use Pole Vector for Axis",
          .help = "For solvers that need a pole vector: if checked, it is relative to the local space of the solved "
                  "node.  Unchecked, the old calculation at run time is used, which should be avoided.",
          .group = "Chain Settings", .notStored = true, .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(PoleAxis, m_PoleVectorForAxis, PoleAxis::Y, .key = "pole_vector_direction", .label = "Pole Vector for Axis",
          .help = "For solvers that require a pole vector, what local space X/Y/Z should it use?",
          .group = "Chain Settings", .notStored = true, .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(IKSolverType, m_SolverType, IKSolverType::IKSOLVER_TwoBone, .key = "solver", .label = "Solver Type",
          .help = "Which solver to use for positioning the IK chain.  Required.", .group = "Default Solver Settings",
          .notStored = true, .names = &g_ModelDocIKSolverTexts, .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(int32_t, m_nNumIterations, 6, .key = "iterations", .label = "Num Iterations",
          .help = "How many iterations this solvers hould use. ", .group = "Default Solver Settings", .notStored = true,
          .state = STATE(self.IsIterative() ? Editable : Hidden))
    FIELD(IKTargetSource, m_TargetSource, IKTargetSource::IKTARGETSOURCE_Bone, .key = "target_source",
          .label = "Target Source",
          .help = "The default target source to use.  Animgraph will let you override this on a per node basis.",
          .group = "Default Target Settings", .notStored = true, .names = &g_IKTargetSourceTexts,
          .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(CUtlString, m_TargetBone, {}, .key = "target_bone", .label = "Target Bone",
          .help = "The target bone to use.  Animgraph will let you override this on a per node basis.",
          .group = "Default Target Settings", .notStored = true, .editor = EDIT_BONE,
          .state = STATE(self.HasTargetBone() ? Editable : Hidden))
    FIELD(bool, m_bDoBonesOrientAlongPositiveX, true, .notStored = true)
    FIELD(uint32_t, m_nPositionParameter, 0xffffffff, .notStored = true) // of the animation graph; none
    FIELD(uint32_t, m_nOrientationParameter, 0xffffffff, .notStored = true)
    END_FIELDS

    bool IsIterative() const { return IKSolverSettings_t{.m_SolverType = m_SolverType}.IsIterative(); }
    // Decides both whether the target bone is shown and whether Validate demands one, so the two
    // can't disagree.
    bool HasTargetBone() const { return m_TargetSource == IKTargetSource::IKTARGETSOURCE_Bone; }
    // From the root of the chain on, without disabled ones.
    CUtlVector<CModelDocIKChainJoint*> GetJoints() const;
    // Builds a fresh copy from the current fields and the enabled joints, and leaves the node
    // unchanged.
    IKChainData MakeCompiled() const;

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    // Must stay the counterpart of LoadKV3: a field marked as not stored is lost on saving unless
    // the table in ikchains.cpp has a row for it.
    void SaveKV3(CKV3TransferSaveContext& context) const override;
    void LoadKV3(CKV3TransferLoadContext& context) override;
    // Too few joints for the solver give a warning, while a missing target bone is an error.
    void Validate(CModelDocErrorList& errors, int pass) const override;
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "ikchain"); }
    void GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const override;
};

// One bone of a chain, referred to by name. The name is resolved in the document when the joint is
// validated, so a renamed or deleted bone shows up there as an error.
class CModelDocIKChainJoint final : public CModelDocNode {
public:
    FIELDS(CModelDocIKChainJoint)
    FIELD(CUtlString, m_BoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
    END_FIELDS

    void Validate(CModelDocErrorList& errors, int pass) const override;
    // Adds the chain's helper as well as its own, so a joint brings up the same "ikchain" helper
    // as the chain.
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    // Returns false when the node has a name of its own, and the text is then not set.
    bool GetDisplayText(CUtlString* text, int column) const override;
};

// A singleton in the document without fields of its own. It writes the chains at any depth below
// it and skips disabled ones.
class CModelDocIKData final : public CModelDocNode {
public:
    FIELDS(CModelDocIKData)
    END_FIELDS
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
};

// --- What limits a joint --------------------------------------------------------------------------------

class CModelDocBaseIKJointConstraint : public CModelDocNode {
public:
    FIELDS(CModelDocBaseIKJointConstraint)
    END_FIELDS

    CUtlString GetConstrainedBoneName() const; // empty when it isn't below a joint
    // Each kind of limit returns its own type of data, so a chain can collect limits without
    // knowing which kinds there are. A new kind has to implement this.
    virtual CSmartPtr<IIKJointConstraintData> MakeCompiled() const = 0;
};

// Turns about one axis, between two angles.
class CModelDocIKJointConstraint_Hinge final : public CModelDocBaseIKJointConstraint {
public:
    // Radians are what is stored; degrees are a view of them for editing, neither stored nor
    // copied. A degree value that is not finite is replaced by the current one before it is set.
    FIELDS(CModelDocIKJointConstraint_Hinge)
    PROP(float, "min_degrees", GetMinDegrees, SetMinDegrees, .label = "Minimum Degrees",
         .help = "The minimum degrees for this hinge constraint.", .notStored = true, .flags = TOOLATTR_NOT_COPIED,
         .accept = ACCEPT(if (!std::isfinite(value)) value = self.GetMinDegrees()))
    PROP(float, "max_degrees", GetMaxDegrees, SetMaxDegrees, .label = "Maximum Degrees",
         .help = "The maximum degrees for this hinge constraint.", .notStored = true, .flags = TOOLATTR_NOT_COPIED,
         .accept = ACCEPT(if (!std::isfinite(value)) value = self.GetMaxDegrees()))
    FIELD(CUtlString, m_ConstrainedJoint, {}, .key = "constrained_joint", .label = "Constrained Joint",
          .help = "The joint we're constraining.", .hidden = true, .editor = EDIT_JOINT)
    FIELD(HingeAxis, m_HingeAxis, HingeAxis::Up, .key = "hinge_axis", .label = "Hinge Axis",
          .help = "The local hinge axis for this constraint.")
    FIELD(float, m_flMinRadians, -1.57079637f, .key = "min_radians")
    FIELD(float, m_flMaxRadians, 1.57079637f, .key = "max_radians")
    END_FIELDS

    float GetMinDegrees() const { return m_flMinRadians * kRadiansToDegrees; }
    // May exceed 180, since the maximum is counted upwards from the minimum: a range from 100 to
    // 450 covers 350 degrees.
    float GetMaxDegrees() const { return m_flMaxRadians * kRadiansToDegrees; }
    // Goes through the whole range, so the other end can move too. With -90 to 90, a new minimum
    // of 100 lifts the maximum to 450 rather than swapping the ends.
    void SetMinDegrees(float degrees) { SetAngleRange(degrees, GetMaxDegrees()); }
    // The minimum is already in its range here, so just the maximum is fitted: above a minimum of
    // -90, the value 500 becomes 140 and -100 becomes 260.
    void SetMaxDegrees(float degrees) { SetAngleRange(GetMinDegrees(), degrees); }
    // The minimum comes between -180 and 180, the maximum within a turn above it. Nothing happens for what is no angle.
    void SetAngleRange(float minDegrees, float maxDegrees);

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void LoadKV3(CKV3TransferLoadContext& context) override; // older files have degrees
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "ikjointconstraint_hinge"); }
    // Copies the radians and the axis; the name of the constrained joint is not part of the
    // result.
    CSmartPtr<IIKJointConstraintData> MakeCompiled() const override;
};

// Keeps bones on one side of a plane.
class CModelDocIKJointConstraint_Plane final : public CModelDocBaseIKJointConstraint {
public:
    // Angles and position are what the user edits, and their setters derive the plane from them.
    // An invalid value is replaced by the current one before its setter runs, so it doesn't reach
    // the plane.
    FIELDS(CModelDocIKJointConstraint_Plane)
    FIELD(QAngle, m_qLocalAngles, {}, .key = "angles", .label = "Local Angles",
          .accept = ACCEPT(if (!value.IsValid()) value = self.m_qLocalAngles), .set = SETTER(SetAngles))
    FIELD(Vector, m_vLocalPosition, {}, .key = "position", .label = "Local Position",
          .accept = ACCEPT(if (!value.IsValid()) value = self.m_vLocalPosition), .set = SETTER(SetPosition))
    // The normal, whose length is 1, and the distance along it.
    FIELD(Vector4D, m_Plane, Vector4D(0, 0, 1, 0), .key = "plane", .accept = ACCEPT(value = NormalizePlane(value)))
    END_FIELDS

    void SetAngles(const QAngle& angles);
    // Takes the normal from the plane as it stands and updates the distance alone, whereas
    // SetAngles replaces both.
    void SetPosition(const Vector& position);
    static Vector4D NormalizePlane(const Vector4D& plane); // without a normal it is (0, 0, 1)

    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void CreateHelpers(IModelDocHelperFactory& factory) override { AddHelper(factory, "ikjointconstraint_plane"); }
    // Hands over the plane alone, so a change to angles or position that bypasses the setters
    // would not reach the compiled model.
    CSmartPtr<IIKJointConstraintData> MakeCompiled() const override;
};
