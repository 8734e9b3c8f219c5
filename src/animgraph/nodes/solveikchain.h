#pragma once
// Lets chains of bones reach for targets: bones, or places that parameters give.

#include "animgraph/ik/ikchain.h"
#include "animgraph/ik/iksettings.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/poseaccessor.h"
#include "animgraph/updatecontext.h"

// Moves a target about, so that somebody can see the chain work.
#define SOLVE_IK_DEBUG_SETTINGS(ROW)                                                                                   \
    ROW(SOLVEIKCHAINANIMNODEDEBUGSETTING_None, 0, "None")                                                              \
    ROW(SOLVEIKCHAINANIMNODEDEBUGSETTING_X_Axis_Circle, 1, "Debug X Axis Circle")                                      \
    ROW(SOLVEIKCHAINANIMNODEDEBUGSETTING_Y_Axis_Circle, 2, "Debug Y Axis Circle")                                      \
    ROW(SOLVEIKCHAINANIMNODEDEBUGSETTING_Z_Axis_Circle, 3, "Debug Z Axis Circle")                                      \
    ROW(SOLVEIKCHAINANIMNODEDEBUGSETTING_Forward, 4, "Debug Hold Forward")                                             \
    ROW(SOLVEIKCHAINANIMNODEDEBUGSETTING_Up, 5, "Debug Hold Up")                                                       \
    ROW(SOLVEIKCHAINANIMNODEDEBUGSETTING_Left, 6, "Debug Hold Left")
ENUM(SolveIKChainAnimNodeDebugSetting, int32_t, SOLVE_IK_DEBUG_SETTINGS)

struct ChainToSolveData_t {
    FIELDS(ChainToSolveData_t)
    FIELD(int32_t, m_nChainIndex, -1) // of the model
    FIELD(IKSolverSettings_t, m_SolverSettings)
    FIELD(IKTargetSettings_t, m_TargetSettings)
    FIELD(SolveIKChainAnimNodeDebugSetting, m_DebugSetting)
    FIELD(float, m_flDebugNormalizedValue, 1) // of the chain's length
    FIELD(Vector, m_vDebugOffset)
    END_FIELDS
};

struct SolveIKChainPoseOpFixedSettings_t {
    FIELDS(SolveIKChainPoseOpFixedSettings_t)
    FIELD(CUtlVector<ChainToSolveData_t>, m_ChainsToSolveData)
    FIELD(bool, m_bMatchTargetOrientation)
    END_FIELDS
};

class CSolveIKChainUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CSolveIKChainUpdateNode)
    FIELD(CUtlVector<CSolveIKTargetHandle_t>, m_targetHandles) // of each chain
    FIELD(SolveIKChainPoseOpFixedSettings_t, m_opFixedData)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;
    std::span<const CTransform> GetTargets(CAnimUpdateContext& context) const { return context.Get(m_targets); }

private:
    CAnimInstanceArray<CTransform> m_targets; // what the parameters say
};

struct IKSolveEntry {
    const IKChainData* m_pChain; // of the model
    const IKSolverSettings_t* m_pSettings;
    CTransform m_target; // in the world
};

class CSolveIKChainAnimNodeInstance final : public CAnimNodeInstanceBase, public ISolveIKChainAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CSolveIKChainAnimNodeInstance)
    END_FIELDS
    std::vector<IKSolveEntry> GetIKSolveEntries(const CAnimPose& pose) const override;
};

// Where a chain of the model is to reach in the world. `parameters` is what its parameters say, `time` that of the
// graph.
CTransform FindIKTarget(const ChainToSolveData_t& settings, const IPoseAccessor& pose, const CTransform& parameters,
                        float time);
