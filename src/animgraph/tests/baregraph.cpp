/*
 * Builds a small model, a skeleton that matches it and the shared data of a graph by hand, so that
 * tests can add nodes and parameters one at a time. Nodes, parameters and bones refer to each
 * other by index, so the order of the calls decides the root node and the handles. GrowLeg swaps
 * the bones and the skeleton together, which keeps the two in agreement.
 */
#include "baregraph.h"

#include "morv0/kv3text.h"

#include <gtest/gtest.h>

BareGraph::BareGraph(const Vector& rootPosition) {
    resource.data = &model;
    model.m_Bones.resize(2);
    model.m_Bones[1].m_nParent = 0;
    CSmartPtr<CAnimSkeleton> skeleton(new CAnimSkeleton);
    skeleton->m_parents = {-1, 0};
    skeleton->m_boneNames = {"root", "head"};
    skeleton->m_children = {{1}, {}};
    const Vector above{0, 0, 5};
    skeleton->m_localSpaceTransforms = {CTransform{rootPosition, 1, {}}, CTransform{above, 1, {}}};
    // The head's place is the sum along the chain: with the root at (1, 0, 0) it is (1, 0, 5).
    skeleton->m_modelSpaceTransforms = {CTransform{rootPosition, 1, {}}, CTransform{rootPosition + above, 1, {}}};
    graph->m_pSkeleton = skeleton;
    graph->m_pParamListUpdater = new CAnimParameterManagerUpdater;
    graph->m_pTagManagerUpdater = new CAnimTagManagerUpdater;
    binding.m_pSharedData = graph;
}

void BareGraph::Register(CAnimUpdateNodeBase* node) {
    // Read before the node is pushed, so that its ID, its entry in the map and its place in the
    // list agree.
    const int index = graph->m_nodes.Count();
    node->m_nodePath.Append(AnimNodeID(index));
    graph->m_nodes.push_back(CSmartPtr<CAnimUpdateNodeBase>(node));
    graph->m_nodeIndexMap.Value(graph->m_nodeIndexMap.FindOrInsert(node->m_nodePath, HashKey(node->m_nodePath))) =
        index;
    graph->m_rootNodePath = node->m_nodePath;
}

CAnimParamHandle BareGraph::AddParameter(CAnimParameterBase* parameter) {
    CAnimParameterManagerUpdater& list = *graph->m_pParamListUpdater;
    uint8_t place = 0;
    // Places count within a type: after a float and a bool, the next float gets place 1, though
    // its index is 2.
    for (CAnimParamHandle handle : list.m_indexToHandle) place += handle.m_type == parameter->GetType();
    parameter->m_id = AnimParamID(100 + list.GetCount());
    list.m_idToIndexMap.Value(list.m_idToIndexMap.FindOrInsert(parameter->m_id, HashKey(parameter->m_id))) =
        list.GetCount();
    list.m_parameters.push_back(parameter);
    list.m_indexToHandle.push_back({parameter->GetType(), place});
    return list.m_indexToHandle.back();
}

void BareGraph::GrowLeg() {
    model.m_Bones.clear();
    const std::pair<const char*, Vector> bones[] = {
        {"hips", {0, 0, 20}}, {"thigh", {0, 0, -1}}, {"calf", {-4, 0, -9}}, {"ankle", {4, 0, -9}}};
    // The parent is the bone before, -1 for the hips; the heights add up to 20, 19, 10 and 1.
    for (int i = 0; i < 4; ++i)
        model.m_Bones.push_back({CUtlStringToken(bones[i].first), i - 1, bones[i].first, {bones[i].second, 1, {}}});
    KeyValues3 settings;
    LoadKV3Text_NoHeader(&settings, nullptr, R"({ ikdata = { m_IKChains = [ { m_Name = "leg" m_Joints = [
        { m_Bone = { m_Name = "thigh" } }, { m_Bone = { m_Name = "calf" } }, { m_Bone = { m_Name = "ankle" } } ]
        } ] } })");
    EXPECT_TRUE(model.LoadSettings(settings));
    model.m_Feet.resize(1);
    graph->m_pSkeleton = new CAnimSkeleton(model);
}
