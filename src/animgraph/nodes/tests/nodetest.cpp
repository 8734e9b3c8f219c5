#include "nodetest.h"

#include "animgraph/tagtypes.h"

REFLECTED_CLASS(CTestClip, CLeafUpdateNode)

namespace {

class CHeightPoseOperation final : public CPoseOperation {
public:
    explicit CHeightPoseOperation(float height) : m_flHeight(height) {}
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose = context.AllocateBindPose();
        pose->SetLocalTransform(0, {{0, 0, m_flHeight}, 1, {}});
        return pose;
    }

private:
    float m_flHeight;
};

} // namespace

void CTestClip::Update(CAnimUpdateContext& context) const {
    ++updates;
    rate = context.GetTimeScale();
    isWaning = context.IsWaning();
}
void CTestClip::UpdatePose(CAnimUpdateContext& context) const {
    SetPoseHandle(context, context.AddPoseOperation<CHeightPoseOperation>(*this, height));
}
void CTestClip::GetFootMotion(CAnimUpdateContext&, const PositionAndYaw_t&, CFootMotionArray& feet) const {
    for (CFootMotionState& foot : feet.Feet()) {
        foot.m_toNextStance = motion;
        foot.m_vStancePosition = {0, 0, height};
        foot.m_flStrideProgress = cycle;
    }
}
void CTestClip::Reset(CAnimUpdateContext& context, float startCycle) const {
    CLeafUpdateNode::Reset(context, startCycle);
    resets.push_back(startCycle);
}

NodeTest::NodeTest() {
    resource.data = &model;
    model.m_Bones.resize(2);
    model.m_Bones[1].m_nParent = 0;
    CSmartPtr<CAnimSkeleton> skeleton(new CAnimSkeleton);
    skeleton->m_parents = {-1, 0};
    skeleton->m_boneNames = {"root", "head"};
    skeleton->m_children = {{1}, {}};
    skeleton->m_localSpaceTransforms = {CTransform(), CTransform{{0, 0, 5}, 1, {}}};
    skeleton->m_modelSpaceTransforms = {CTransform(), CTransform{{0, 0, 5}, 1, {}}};
    graph->m_pSkeleton = skeleton;
    graph->m_pParamListUpdater = new CAnimParameterManagerUpdater;
    graph->m_pTagManagerUpdater = new CAnimTagManagerUpdater;
    binding.m_pSharedData = graph;
}

void NodeTest::Register(CAnimUpdateNodeBase* node) {
    const int index = graph->m_nodes.Count();
    node->m_nodePath.Append(AnimNodeID(index));
    graph->m_nodes.push_back(CSmartPtr<CAnimUpdateNodeBase>(node));
    graph->m_nodeIndexMap.Value(graph->m_nodeIndexMap.FindOrInsert(node->m_nodePath, HashKey(node->m_nodePath))) =
        index;
    graph->m_rootNodePath = node->m_nodePath;
}

CTestSequence& NodeTest::AddSequence(const char* name, float height, float duration, bool looping) {
    auto* sequence = new CTestSequence(name, height, duration, looping);
    model.m_Sequences.push_back(CSmartPtr<ISequence>(sequence));
    return *sequence;
}

CAnimParamHandle NodeTest::AddParameter(CAnimParameterBase* parameter) {
    CAnimParameterManagerUpdater& list = *graph->m_pParamListUpdater;
    uint8_t place = 0;
    for (CAnimParamHandle handle : list.m_indexToHandle) place += handle.m_type == parameter->GetType();
    parameter->m_id = AnimParamID(100 + list.GetCount());
    list.m_idToIndexMap.Value(list.m_idToIndexMap.FindOrInsert(parameter->m_id, HashKey(parameter->m_id))) =
        list.GetCount();
    list.m_parameters.push_back(parameter);
    list.m_indexToHandle.push_back({parameter->GetType(), place});
    return list.m_indexToHandle.back();
}

int NodeTest::AddTag() {
    graph->m_pTagManagerUpdater->m_tags.push_back(new CStringAnimTag);
    return graph->m_pTagManagerUpdater->GetCount() - 1;
}

CAnimationGraphInstance& NodeTest::GetInstance() {
    if (!instance) {
        params.m_hModel = AnimModelHandle(&resource);
        params.m_flStartTime = time;
        instance = binding.CreateInstance(params);
    }
    return *instance;
}

void NodeTest::Update(float seconds) {
    GetInstance().Update(place, time, time + seconds);
    time += seconds;
}

void NodeTest::SetParameter(CAnimParamHandle handle, const CAnimVariant& value) {
    graph->m_pParamListUpdater->SetValue(Context(), handle, value);
}

float NodeTest::GetHeight() {
    CSmartPtr<CAnimPose> pose = GetInstance().GetPose(place);
    return pose ? pose->GetLocalTransforms()[0].position.z : -1;
}

bool NodeTest::IsTagActive(int tag) {
    return graph->m_pTagManagerUpdater->GetStatus(Context(), tag).m_eState != TagState::Off;
}
