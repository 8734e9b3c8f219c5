/*
 * Checks which visualizers the manager offers and when it acts as their renderer, that the node
 * path in the visualization follows the node at work, and that primitives load from KV3 text. The
 * path is looked at twice, since nodes update first and the pose operations they queue run later,
 * in GetPose.
 */
#include "animgraph/debug/primitives.h"
#include "animgraph/tests/testgraph.h"
#include "morv0/kv3text.h"
#include "schemalib/serialize.h"

#include <gmock/gmock.h>

TEST(Visualization, OnlyWhatIsSwitchedOnGetsARenderer) {
    std::vector<std::string> names;
    CSmartPtr<CAnimationGraphVisualizationManager> manager(new CAnimationGraphVisualizationManager);
    for (const CAnimationGraphVisualizerInfo* info : manager->GetVisualizers()) names.push_back(info->m_pszName);
    EXPECT_THAT(names, testing::ElementsAre("Solve IK Chain", "Foot Locking"));
    EXPECT_STREQ(g_FootLockVisualizer.m_pSubVisualizations->rows[1].label, "IK Solve");

    // The manager itself is the renderer for a value of 1 or 7, while 0 gives none.
    EXPECT_EQ(manager->GetRenderer(g_FootLockVisualizer, 1), manager.Get());
    EXPECT_EQ(manager->GetRenderer(g_FootLockVisualizer, 0), nullptr);
    EXPECT_EQ(manager->GetRenderer(g_SolveIKChainVisualizer, 7), manager.Get());
}

namespace {
// Notes the node path that is set while the operation executes, and returns a bind pose because a
// pose has to come out. It writes through a plain pointer, so the path must outlive the operation.
class PathOperation final : public CPoseOperation {
public:
    FIELDS(PathOperation)
    END_FIELDS
    explicit PathOperation(CAnimNodePath* path) : m_pPath(path) {}
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        *m_pPath = context.GetUpdateContext()->m_pVisualization->m_NodePath;
        return context.AllocateBindPose();
    }

private:
    CAnimNodePath* m_pPath;
};
CLASS(PathOperation, CPoseOperation)
} // namespace

TEST(Visualization, KnowsTheNodeAtWork) {
    TestGraph test;
    CAnimNodePath path, posePath;
    CTestNode& leaf = test.AddNode("leaf");
    leaf.m_onUpdate = [&](CAnimUpdateContext& context) {
        path = context.m_pVisualization->m_NodePath;
        // Queued here, but executed only in GetPose, when the update of the leaf is long over. The
        // path therefore has to be set again for the operation.
        context.AddPoseOperation<PathOperation>(leaf, &posePath);
    };
    test.AddNode("root", {0});
    auto instance = test.Start();
    EXPECT_EQ(instance->GetContext().m_pVisualization->GetPrimitives().GetType(), KV3BasicType::Array);
    instance->Update({}, 0, 0.1f);
    EXPECT_EQ(path, leaf.m_nodePath);
    // The path must be empty again after each phase, or later drawing would be put down to the
    // leaf.
    EXPECT_EQ(instance->GetContext().m_pVisualization->m_NodePath.m_nCount, 0);
    instance->GetPose({});
    EXPECT_EQ(posePath, leaf.m_nodePath);
    EXPECT_EQ(instance->GetContext().m_pVisualization->m_NodePath.m_nCount, 0);
}

TEST(Visualization, PrimitivesAcceptWhatToolsWrite) {
    CAnimationGraphVisualizerSphere sphere;
    auto load = [&](const char* text) {
        KeyValues3 document;
        CUtlString error;
        return LoadKV3Text_NoHeader(&document, &error, text) && LoadObject(sphere, document, &error);
    };
    ASSERT_TRUE(load("{ m_Type = \"ANIMATIONGRAPHVISUALIZERPRIMITIVETYPE_Pie\" m_Color = [ 1, 2, 3 ] "
                     "m_OwningAnimNodePaths = [ { m_id = 5 }, { m_id = 6 } ] }"));
    EXPECT_EQ(int(sphere.m_Type), 3);
    // Three numbers are enough for a color; alpha becomes 255.
    EXPECT_EQ(sphere.m_Color, Color(1, 2, 3, 255));
    EXPECT_EQ(sphere.m_OwningAnimNodePaths[1].m_id, 6u);
    EXPECT_FALSE(sphere.m_OwningAnimNodePaths[2].IsValid());
    // The text names no radius, so the default stays.
    EXPECT_EQ(sphere.m_flRadius, -1);
    // An enum may come as a name or as a number, even one with a decimal point.
    ASSERT_TRUE(load("{ m_Type = 4.0 }"));
    EXPECT_EQ(int(sphere.m_Type), 4);
}
