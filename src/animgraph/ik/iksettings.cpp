/*
 * Describes the IK settings for loading and saving, and finds where a target is. The tables with
 * the texts for documents leave out the COUNT rows of the enums.
 */
#include "animgraph/ik/iksettings.h"

#include "animgraph/poseaccessor.h"
#include "modeldata/model.h"
#include "schemalib/transfer.h"

#include <cmath>

ENUM_ROWS(IKSolverType, IK_SOLVERS)
constinit const EnumInfo g_IKSolverTexts{
    "IKSolverType", sizeof(IKSolverType), std::span(enumRows_IKSolverType).first(5), {}};
ENUM_ROWS(IKTargetSource, IK_TARGET_SOURCES)
ENUM_ROWS(IKTargetCoordinateSystem, IK_TARGET_SPACES)
static constexpr EnumRow kTargetSources[] = {{0, "Bone"}, {1, "Animgraph Parameter"}};
constinit const EnumInfo g_IKTargetSourceTexts{
    "IKTargetSource", sizeof(IKTargetSource), kTargetSources, {.anyCase = true}};
static constexpr EnumRow kTargetSpaces[] = {{0, "World Space"}, {1, "Model Space"}};
constinit const EnumInfo g_IKTargetSpaceTexts{
    "IKTargetCoordinateSystem", sizeof(IKTargetCoordinateSystem), kTargetSpaces, {.anyCase = true}};

// Files name the number of iterations only where somebody has changed it.
static void LeaveOutDefaults(const void* settings, CKV3TransferSaveContext& context) {
    if (static_cast<const IKSolverSettings_t*>(settings)->m_nNumIterations == IKSolverSettings_t().m_nNumIterations)
        context.CurrentObject()->RemoveMember("m_nNumIterations");
}
CLASS(IKSolverSettings_t, void, .save = &LeaveOutDefaults)
CLASS(IKBoneNameAndIndex_t, void)
CLASS(IKTargetSettings_t, void)
CLASS(CSolveIKTargetHandle_t, void)

CTransform IKTargetSettings_t::GetTargetTransform(const IPoseAccessor& pose, const CTransform* parameters) const {
    // Null parameters, or ones that aren't finite, give the identity, so that no NaN gets from
    // here into a chain.
    if (!IsBone()) return parameters && IsFinite(*parameters) ? *parameters : CTransform();
    const CModel& model = pose.GetModel();
    // An index of 0 or more wins over the name, which is looked up just for a negative one. The
    // test below also catches an index beyond this model's bones.
    const int bone = m_Bone.m_nIndex >= 0 ? m_Bone.m_nIndex : model.FindBoneIndex(m_Bone.m_Name);
    return bone >= 0 && bone < model.GetNumBones() ? pose.GetWorldSpaceTransform(bone) : CTransform();
}
