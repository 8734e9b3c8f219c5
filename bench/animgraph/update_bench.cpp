// A scene updates hundreds of characters in each frame, so one may take some microseconds.

#include "animgraph/graphinstance.h"

#include "modeldata/model.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kBones = 80;

class CBlendOperation final : public CPoseOperation {
public:
    // The recipe learns of both inputs here, in the constructor, before Execute asks the context
    // for them.
    CBlendOperation(CPoseRecipe& recipe, CPoseHandle first, CPoseHandle second) : m_First(first), m_Second(second) {
        recipe.Use(first);
        recipe.Use(second);
    }
    // The result is written into the pose that the context gives for the first handle, and that
    // same pose is returned. The second is only read.
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_First);
        pose->Blend(*context.GetPose(m_Second), 0.5f, false);
        return pose;
    }

private:
    CPoseHandle m_First, m_Second;
};

class CBindPoseOperation final : public CPoseOperation {
public:
    // There are no inputs to declare. The recipe is still a parameter because AddPoseOperation
    // constructs both kinds of operation with it in front of the other arguments.
    explicit CBindPoseOperation(CPoseRecipe&) {}
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override { return context.AllocateBindPose(); }
};

// Blends its two children, or has the bind pose when it has none.
class CBenchNode final : public CAnimUpdateNodeBase {
public:
    FIELDS(CBenchNode)
    FIELD(CUtlVector<CAnimUpdateNodeRef>, m_children)
    END_FIELDS

    int GetChildCount() const override { return m_children.Count(); }
    const CAnimUpdateNodeRef& GetChild(int index) const override { return m_children[index]; }
    // Every child counts as active and none as outgoing, whatever the state of the instance.
    bool IsChildActive(CAnimUpdateContext&, int) const override { return true; }
    bool IsChildOutgoing(CAnimUpdateContext&, int) const override { return false; }
    void Update(CAnimUpdateContext& context) const override {
        // The same half weight that CBlendOperation gives to the second pose.
        for (const CAnimUpdateNodeRef& child : m_children) context.UpdateChild(child, 0.5f);
    }
    // The children's handles are read here, so their own UpdatePose must have set them before. A
    // node has either no children or at least two, since the indices 0 and 1 are used without a
    // look at the count; MakeGraph keeps to that.
    void UpdatePose(CAnimUpdateContext& context) const override {
        SetPoseHandle(context,
                      m_children.empty()
                          ? context.AddPoseOperation<CBindPoseOperation>(*this)
                          : context.AddPoseOperation<CBlendOperation>(
                                *this, m_children[0]->GetPoseHandle(context), m_children[1]->GetPoseHandle(context)));
    }
    // From here on the answers are constants: a cycle that stays at 0 in a duration of 1, no
    // motion, and never finished.
    float GetCycle(CAnimUpdateContext&) const override { return 0; }
    float GetDuration(CAnimUpdateContext&) const override { return 1; }
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext&) const override { return {}; }
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext&, float) const override { return {}; }
    bool IsFinished(CAnimUpdateContext&) const override { return false; }
    float GetTimeRemaining(CAnimUpdateContext&) const override { return FLT_MAX; }
    CRootMotion GetMovementInfo(CAnimUpdateContext&) const override { return {}; }
};
REFLECTED_CLASS(CBenchNode, CAnimUpdateNodeBase)

CSmartPtr<CAnimUpdateSharedData> MakeGraph(int nodes) {
    // The skeleton and the nodes are built by hand. The arrays of the skeleton run in parallel, so
    // each pass of the loop must append one item to all of them.
    CSmartPtr<CAnimUpdateSharedData> graph(new CAnimUpdateSharedData);
    CSmartPtr<CAnimSkeleton> skeleton(new CAnimSkeleton);
    for (int i = 0; i < kBones; ++i) {
        // Bone 0 gets the parent -1 and is the root. Each later bone hangs from the one before it,
        // which makes one chain of 80 bones.
        skeleton->m_parents.push_back(i - 1);
        skeleton->m_boneNames.push_back(CUtlString::CreateFormatted("bone%d", i));
        skeleton->m_children.emplace_back();
        if (i > 0) skeleton->m_children[i - 1].push_back(i);
        skeleton->m_localSpaceTransforms.emplace_back();
        skeleton->m_modelSpaceTransforms.emplace_back();
    }
    graph->m_pSkeleton = skeleton;
    graph->m_pParamListUpdater = new CAnimParameterManagerUpdater;
    graph->m_pTagManagerUpdater = new CAnimTagManagerUpdater;
    for (int i = 0; i < nodes; ++i) { // a binary tree with the root first
        CSmartPtr<CBenchNode> node(new CBenchNode);
        // Node i has the children 2i + 1 and 2i + 2. The second condition tests the right child
        // even for the left one, so that a node gets both or none. With 7 nodes, node 2 gets 5 and
        // 6, while node 3 would need 8 and remains a leaf.
        for (int child = 2 * i + 1; child <= 2 * i + 2 && 2 * i + 2 < nodes; ++child)
            node->m_children.emplace_back().m_nodeIndex = child;
        // The path is the index alone, so it differs for each node and can be the key that leads
        // back to the place in m_nodes.
        node->m_nodePath.Append(AnimNodeID(i));
        graph->m_nodes.push_back(node);
        graph->m_nodeIndexMap.Value(graph->m_nodeIndexMap.FindOrInsert(node->m_nodePath, HashKey(node->m_nodePath))) =
            i;
    }
    // Takes the first node, so a graph needs at least one.
    graph->m_rootNodePath = graph->m_nodes[0]->m_nodePath;
    return graph;
}

// The second argument: with the pose.
void UpdateCharacter(benchmark::State& state) {
    CModel model;
    ResourceBinding_t resource;
    // The resource has a bare pointer to the model, and the instance gets a handle to the
    // resource. Both are declared before the instance and so outlive it.
    resource.data = &model;
    CAnimGraphModelBinding binding;
    binding.m_pSharedData = MakeGraph(int(state.range(0)));
    const CSmartPtr<CAnimationGraphInstance> instance =
        binding.CreateInstance({.m_hModel = AnimModelHandle(&resource)});
    float time = 0;
    for (auto _ : state) {
        // Each update begins at the time where the one before ended, a hundredth further on in
        // every pass.
        instance->Update({}, time, time + 0.01f);
        time += 0.01f;
        // With 0 the graph is only updated; with 1 the pose is asked for as well, and the
        // difference between the two is its cost.
        if (state.range(1)) benchmark::DoNotOptimize(instance->GetPose({}));
    }
}
BENCHMARK(UpdateCharacter)->ArgNames({"nodes", "pose"})->ArgsProduct({{7, 63}, {0, 1}});

void CreateCharacter(benchmark::State& state) {
    CModel model;
    ResourceBinding_t resource;
    resource.data = &model;
    CAnimGraphModelBinding binding;
    binding.m_pSharedData = MakeGraph(63);
    // The graph is made once and shared by all instances. Each instance is released at the end of
    // its pass, so the time covers creation and release.
    for (auto _ : state) {
        const CSmartPtr<CAnimationGraphInstance> instance =
            binding.CreateInstance({.m_hModel = AnimModelHandle(&resource)});
        benchmark::DoNotOptimize(instance.Get());
    }
}
BENCHMARK(CreateCharacter);

} // namespace
