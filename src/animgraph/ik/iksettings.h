/*
 * Says which solver moves a chain and what the chain reaches for, in a form that can be loaded,
 * saved and edited. A target is either a bone or a pair of animgraph parameters; that choice
 * decides which fields can be edited, and GetTargetTransform follows it too. The row macros feed
 * both the enums here and the tables in iksettings.cpp.
 */
#pragma once
// How a chain of bones reaches for a target.

#include "animgraph/ids.h"
#include "animgraph/parameters/variant.h"

// A new solver goes before IKSOLVER_COUNT, whose number then goes up by one. The table for
// documents in iksettings.cpp takes the first five rows, so that count has to grow too, or the new
// solver's text is left out.
#define IK_SOLVERS(ROW)                                                                                                \
    ROW(IKSOLVER_Perlin, 0, "Perlin")                                                                                  \
    ROW(IKSOLVER_TwoBone, 1, "Two Bone")                                                                               \
    ROW(IKSOLVER_Fabrik, 2, "FABRIK")                                                                                  \
    ROW(IKSOLVER_DogLeg3Bone, 3, "Dog Leg (3 Bone)")                                                                   \
    ROW(IKSOLVER_CCD, 4, "CCD")                                                                                        \
    ROW(IKSOLVER_COUNT, 5, nullptr, nullptr, true)
ENUM(IKSolverType, int32_t, IK_SOLVERS)

extern const EnumInfo g_IKSolverTexts; // as documents have them: IKSOLVER_COUNT is no solver, and stays a number

// The number of iterations is kept whichever solver is chosen, but hidden unless the solver
// iterates. Saving leaves it out while it equals the default of 6, so a file doesn't show whether
// somebody chose 6.
struct IKSolverSettings_t {
    FIELDS(IKSolverSettings_t)
    FIELD(IKSolverType, m_SolverType, IKSolverType::IKSOLVER_TwoBone, .label = "Solver Type", .names = &g_IKSolverTexts,
          .changed = CHANGED(2))
    FIELD(int32_t, m_nNumIterations, 6, .label = "Num Iterations ",
          .state = STATE(self.IsIterative() ? Editable : Hidden))
    END_FIELDS
    bool IsIterative() const {
        // An added solver that iterates has to be named here, or its number of iterations stays
        // hidden.
        return m_SolverType == IKSolverType::IKSOLVER_Fabrik || m_SolverType == IKSolverType::IKSOLVER_CCD;
    }
};

// The index has no FIELD entry and is -1 until other code sets it. While it is negative,
// GetTargetTransform looks the bone up by name on each call and doesn't store what it finds.
struct IKBoneNameAndIndex_t {
    FIELDS(IKBoneNameAndIndex_t)
    FIELD(CUtlString, m_Name, {}, .metadata = {{"MPropertyAttributeChoiceName", "Bone"}})
    int32_t m_nIndex = -1; // of the bone in the model
    END_FIELDS
};

// The texts are repeated in kTargetSources in iksettings.cpp, without the COUNT row, so a new
// source has to be added in both places.
#define IK_TARGET_SOURCES(ROW)                                                                                         \
    ROW(IKTARGETSOURCE_Bone, 0, "Bone")                                                                                \
    ROW(IKTARGETSOURCE_AnimgraphParameter, 1, "Animgraph Parameter")                                                   \
    ROW(IKTARGETSOURCE_COUNT, 2, nullptr, nullptr, true)
ENUM(IKTargetSource, int32_t, IK_TARGET_SOURCES)

#define IK_TARGET_SPACES(ROW)                                                                                          \
    ROW(IKTARGETCOORDINATESYSTEM_WorldSpace, 0, "World Space")                                                         \
    ROW(IKTARGETCOORDINATESYSTEM_ModelSpace, 1, "Model Space")                                                         \
    ROW(IKTARGETCOORDINATESYSTEM_COUNT, 2, nullptr, nullptr, true)
ENUM(IKTargetCoordinateSystem, int32_t, IK_TARGET_SPACES)

class IPoseAccessor;
extern const EnumInfo g_IKTargetSourceTexts, g_IKTargetSpaceTexts; // as documents have them

// GetTargetTransform hands finite parameters back as they came and doesn't look at
// m_TargetCoordSystem. A bone's transform is taken in the world, so the coordinate system is
// hidden for bones.
struct IKTargetSettings_t {
    FIELDS(IKTargetSettings_t)
    FIELD(IKTargetSource, m_TargetSource, {}, .label = "Target Source", .names = &g_IKTargetSourceTexts,
          .changed = CHANGED(2))
    FIELD(IKBoneNameAndIndex_t, m_Bone, {}, .label = "Bone", .state = STATE(self.IsBone() ? Editable : Hidden))
    FIELD(AnimParamID, m_AnimgraphParameterNamePosition, {}, .label = "Animgraph Position Parameter",
          .state = STATE(self.IsBone() ? Hidden : Editable),
          .metadata = {{"MPropertyAttributeChoiceName", "VectorParameter"}})
    FIELD(AnimParamID, m_AnimgraphParameterNameOrientation, {}, .label = "Animgraph Orientation Parameter",
          .state = STATE(self.IsBone() ? Hidden : Editable),
          .metadata = {{"MPropertyAttributeChoiceName", "QuaternionParameter"}})
    FIELD(IKTargetCoordinateSystem, m_TargetCoordSystem, {}, .label = "Target Coords", .names = &g_IKTargetSpaceTexts,
          .state = STATE(self.IsBone() ? Hidden : Editable))
    END_FIELDS
    bool IsBone() const { return m_TargetSource == IKTargetSource::IKTARGETSOURCE_Bone; }
    // Of a bone in the world, or what the parameters say, which the caller knows. The identity when there is none.
    CTransform GetTargetTransform(const IPoseAccessor& pose, const CTransform* parameters) const;
};

// The parameters that say where the target is.
struct CSolveIKTargetHandle_t {
    // GetTargetTransform takes position and orientation joined in one transform, not these
    // handles.
    FIELDS(CSolveIKTargetHandle_t)
    FIELD(CAnimParamHandle, m_positionHandle)
    FIELD(CAnimParamHandle, m_orientationHandle)
    END_FIELDS
};
