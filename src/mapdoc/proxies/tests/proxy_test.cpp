/*
 * Checks proxies, which show another node as a preview at their own place, and sub-instances,
 * which show one node of another map by its ID. The fixture supplies a group with two members and
 * a group proxy that has no target yet, so the tests set the target first and then look at what
 * GetPreview holds. Some carry that choice through deletion, saving, cloning, the clipboard, or
 * undo and redo. Tests on bounds, hits and loaded maps call FrameUpdate between a change and the
 * look at its result.
 */
#include "mapdoc/tests/nodes/nodestest.h"

#include "mapdoc/groups/groups.h"
#include "mapdoc/hittest.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/proxies/proxy.h"
#include "mapdoc/selection/clipboard.h"
#include "mapdoc/tileinstances/subinstance.h"

namespace {

// The members are made in the order of their declaration, so group has to stay above a and b,
// which are put into it. GoogleTest builds a new fixture for each test, so a test may delete or
// move these nodes.
struct ProxyTest : MapNodesTest {
    CMapGroup* const group = Make<CMapGroup>("choices");
    CMapNode *const a = Make<CMapNode>("a", group), *const b = Make<CMapNode>("b", group);
    CMapGroupProxy* const proxy = Make<CMapGroupProxy>("proxy");
};

TEST_F(ProxyTest, ProxiesNeedAnOwner) {
    auto* proxy = m_Map.CreateNode<CMapProxyInstance>("proxy");
    EXPECT_FALSE(proxy->IsNodeValid());
    EXPECT_FALSE(proxy->CanOpen());
    // Validity takes two things, which are added one after the other here: a parent, then a
    // target.
    m_Map.CreateNode<CMapGroup>("group")->AddChild(proxy);
    EXPECT_FALSE(proxy->IsNodeValid()) << "it shows nothing";
    proxy->SetTarget(m_Map.CreateNode<CMapNode>("shown"));
    EXPECT_TRUE(proxy->IsNodeValid());
}

TEST_F(ProxyTest, AGroupProxyShowsAMemberOfItsGroup) {
    // A proxy without a target group reports -1 as its ID.
    EXPECT_EQ(proxy->GetTargetGroupID(), -1);
    // Set while there is no preview yet, so the check below shows that a new preview takes over
    // the place of its proxy.
    proxy->SetOrigin({7, 0, 0});
    proxy->SetTargetGroupID(group->m_nNodeID);
    ASSERT_TRUE(proxy->GetPreview());
    CMapNode* shown = proxy->GetPreview()->GetTarget();
    EXPECT_TRUE(shown == a || shown == b);
    EXPECT_EQ(proxy->GetPreview()->GetOrigin(), Vector(7, 0, 0));
    EXPECT_EQ(proxy->GetPreview()->GetSelectionTarget(0), proxy);

    // With two candidates, each of these has just one possible result: Next after b wraps round to
    // a, Previous before a wraps to b, and Random leaves out the current one, so that a gives b.
    EXPECT_EQ(proxy->ChooseTarget(TilePick::Next, b), a);
    EXPECT_EQ(proxy->ChooseTarget(TilePick::Previous, a), b);
    EXPECT_EQ(proxy->ChooseTarget(TilePick::Random, a), b);
    // The third argument lets the probability decide whether anything is chosen at all. At -2 the
    // result is null, while the same pick without that argument still gives a target.
    proxy->SetProbability(-2);
    EXPECT_FALSE(proxy->ChooseTarget(TilePick::Random, nullptr, true));
    EXPECT_TRUE(proxy->ChooseTarget(TilePick::Random));
    // What can't be removed has to be there, so the probability reads 1 in spite of the -2 set
    // before.
    proxy->SetRemovable(false);
    EXPECT_EQ(proxy->GetProbability(), 1);

    proxy->SetShowPreview(false);
    EXPECT_FALSE(proxy->GetPreview());
}

TEST_F(ProxyTest, WhatIsDeletedIsShownNoLonger) {
    proxy->SetTargetGroup(group);
    // The deletion makes the proxy choose anew among the members that are left, which is one of
    // two here. Once the group goes too, there is nothing to choose from and the preview
    // disappears.
    m_Map.DeleteNode(proxy->GetPreview()->GetTarget());
    ASSERT_TRUE(proxy->GetPreview());
    EXPECT_EQ(proxy->GetPreview()->GetTarget(), group->GetChildNodes()[0]) << "the other one";
    m_Map.DeleteNode(group);
    EXPECT_FALSE(proxy->GetPreview());
}

TEST_F(ProxyTest, NoProxyShowsItself) {
    // With the proxy inside of b, a preview of b would contain the proxy again, and so on without
    // end. That leaves a as the one candidate.
    ASSERT_TRUE(b->AddChild(proxy));
    proxy->SetTargetGroup(group);
    EXPECT_EQ(proxy->GetCandidates().nodes.Count(), 1);
    EXPECT_EQ(proxy->GetPreview()->GetTarget(), a);
    auto* plain = Make<CMapProxy>();
    plain->SetShowPreview(true);
    EXPECT_FALSE(plain->GetShowPreview()) << "it has nothing to show";
}

TEST_F(ProxyTest, ProxiesInsideOfWhatIsShownArePreviewed) {
    auto* inner = Make<CMapGroup>("inner");
    auto* leaf = Make<CMapNode>("leaf", inner);
    auto* nested = Make<CMapGroupProxy>("nested", a);
    nested->SetTargetGroup(inner);
    nested->SetOrigin({0, 5, 0});
    // Makes a the only possible choice, so that the nested proxy is certain to be in what is
    // shown.
    group->RemoveChild(b);
    proxy->SetOrigin({100, 0, 0});
    proxy->SetTargetGroup(group);
    const auto previews = proxy->GetPreview()->GetAllChildrenOfType<CMapProxyInstance>();
    ASSERT_EQ(previews.Count(), 1);
    EXPECT_EQ(previews[0]->GetTarget(), leaf);
    // The offsets add up: (100, 0, 0) of the outer proxy and (0, 5, 0) of the nested one.
    ExpectNear(previews[0]->GetOrigin(), {100, 5, 0});
}

TEST_F(ProxyTest, ProxiesAreSeenThroughOpenInstancesAlone) {
    auto* shown = Make<CMapGroup>("shown");
    shown->AddChild(proxy);
    FillMesh(*Make<CMapMesh>("mesh", a), 64);
    group->RemoveChild(b);
    proxy->SetTargetGroup(group);
    auto* instance = Make<CMapInstance>("instance");
    // Far from the proxy's own place, so that a hit at x 1001 can only come through the instance.
    instance->SetOrigin({1000, 0, 0});
    instance->SetTarget(shown);
    const auto isHit = [&] {
        CHitTestQuery query({.start = {{1001, 1, 50}}, .delta = {{0, 0, -100}}, .startOffset = {}, .extents = {}});
        HitTestTree(*m_Map.GetWorld(), query);
        return !query.GetResults().empty();
    };
    m_Map.FrameUpdate();
    EXPECT_FALSE(isHit());
    EXPECT_FALSE(proxy->GetPreview()->IsVisible());
    // While the instance is closed, its bounds leave out the mesh that the proxy shows. Once it is
    // open they reach beyond 1010.
    EXPECT_LT(instance->GetWorldBounds().m_vMaxBounds.x, 1010);
    m_Map.GetEditScopes().SetScopes({instance});
    m_Map.FrameUpdate();
    EXPECT_TRUE(isHit());
    EXPECT_GT(instance->GetWorldBounds().m_vMaxBounds.x, 1010);
}

TEST_F(ProxyTest, TheChoiceIsSaved) {
    proxy->SetTargetGroup(group);
    // Reference IDs are the same after loading, whereas the pointers belong to the map that was
    // saved.
    const uint64_t shown = proxy->GetPreview()->GetTarget()->m_nReferenceID, id = proxy->m_nReferenceID;
    auto* old = Make<CMapGroupProxy>("of an older map");
    old->m_bShowPreview = false;
    // Older maps name the group by its node ID in this attribute. Loading has to turn it into the
    // reference ID in m_nTargetGroup and remove the attribute.
    old->SetValue("targetGroupNodeID", int(group->m_nNodeID));
    auto* empty = Make<CMapGroupProxy>("which gets its group later");
    SaveText(m_Map, "maps/proxies.kmap");
    CMapDoc loaded;
    ASSERT_TRUE(loaded.LoadMapFile("maps/proxies.kmap"));
    loaded.FrameUpdate();
    const auto* same = ElementCast<CMapGroupProxy>(loaded.GetWorld()->FindNodeByReferenceID(id));
    ASSERT_TRUE(same && same->GetPreview());
    EXPECT_EQ(same->GetPreview()->GetTarget()->m_nReferenceID, shown);
    const auto* converted = ElementCast<CMapGroupProxy>(loaded.GetWorld()->FindNodeByReferenceID(old->m_nReferenceID));
    EXPECT_EQ(converted->m_nTargetGroup, group->m_nReferenceID);
    EXPECT_FALSE(converted->HasAttribute("targetGroupNodeID"));
    auto* later = ElementCast<CMapGroupProxy>(loaded.GetWorld()->FindNodeByReferenceID(empty->m_nReferenceID));
    later->SetTargetGroup(same->GetTargetGroup());
    EXPECT_TRUE(later->GetPreview()) << "as before it was saved";
}

TEST_F(ProxyTest, CopiesOfAGroupAndItsProxyBelongTogether) {
    proxy->SetTargetGroup(group);
    CMapNode* const sources[] = {group, proxy};
    const CUtlVector<CMapNode*> copies = m_Map.CloneObjects(sources);
    ASSERT_EQ(copies.Count(), 2);
    // The copies come in the order of the sources, so the second is the proxy.
    const auto* copy = static_cast<CMapGroupProxy*>(copies[1]);
    // Both were cloned in one call, so the reference between them leads to the copied group and
    // not to the original.
    EXPECT_EQ(copy->GetTargetGroup(), copies[0]);
    ASSERT_TRUE(copy->GetPreview());
    EXPECT_EQ(copy->GetPreview()->GetTarget()->GetParent(), copies[0]);
}

// When it chooses anew, its preview goes with those of the proxies in what it shows.
TEST_F(ProxyTest, AProxyFollowsItsGroupOutOfAnInstance) {
    Make<CMapNode>("leaf", Make<CMapGroup>("inner"));
    Make<CMapGroupProxy>("nested", a)
        ->SetTargetGroup(ElementCast<CMapGroup>(m_Map.GetWorld()->FindNodeByName("inner")));
    group->RemoveChild(b);
    proxy->SetTargetGroup(group);
    auto* instance = Make<CMapInstance>("instance");
    instance->SetTarget(group);
    // Closes the undo step that is open during a test, so that the collapse is one that Undo can
    // take back by itself.
    g_pDataModel->PopUndo();
    // A failed ASSERT_TRUE leaves only this lambda, and the test goes on. The comparison with
    // shown at the end gives the expected count: 1 for the original group, 0 for the copy.
    const auto expectShown = [&](const CMapNode* shown) {
        EXPECT_EQ(proxy->GetTargetGroup(), shown);
        ASSERT_TRUE(proxy->GetPreview() && proxy->GetPreview()->GetTarget());
        EXPECT_EQ(proxy->GetPreview()->GetTarget()->GetParent(), shown);
        // Instances don't show proxies, so the copy has none.
        EXPECT_EQ(proxy->GetPreview()->GetAllChildrenOfType<CMapProxyInstance>().Count(), shown == group);
    };
    const CMapNode* copy = instance->CollapseToGroup();
    expectShown(copy);
    g_pDataModel->Undo();
    expectShown(group);
    g_pDataModel->Redo();
    expectShown(copy);
    // Opens a step again in place of the one closed above, which keeps pushes and pops in balance.
    g_pDataModel->PushUndo("Test");
}

TEST_F(ProxyTest, WhatAProxyShowsStaysInItsMap) {
    proxy->SetTargetGroup(group);
    m_Map.GetSelection().Select(std::array{MapItem_t(*proxy)}, SELECT_REPLACE);
    GetTolmerClipboard().Copy(m_Map.GetSelection());
    CMapDoc other;
    ASSERT_TRUE(other.NewMap("maps/other.kmap"));
    const CUtlVector<CMapNode*> pasted = GetTolmerClipboard().Paste(other);
    // The other map holds the pasted nodes and nothing else, so the previewed member didn't come
    // along as a child of the world.
    EXPECT_EQ(other.GetWorld()->GetChildNodes(), pasted);
    EXPECT_EQ(GetTolmerClipboard().Paste(m_Map).Count(), 1);
}

TEST_F(ProxyTest, SubInstancesShowANodeOfAPrefab) {
    CMapDoc inner;
    ASSERT_TRUE(inner.NewMap("maps/inner.kmap"));
    const int id = inner.CreateNode<CMapNode>("wanted")->m_nNodeID;
    ASSERT_TRUE(inner.SaveMapFile());
    inner.ReleaseMapFile();

    auto* prefab = Make<CMapPrefab>("prefab");
    auto* part = Make<CMapPrefabSubInstance>("part");
    part->m_TargetPrefab = prefab;
    part->m_nTargetNodeID = id;
    EXPECT_FALSE(part->GetTarget());
    prefab->SetTargetMapPath("maps/inner.kmap");
    m_Map.FrameUpdate();
    ASSERT_TRUE(part->GetTarget());
    EXPECT_STREQ(part->GetTarget()->GetName(), "wanted");
    // Without an owner the part goes by its own ID, afterwards by that of the owner and the two
    // numbers given with it.
    EXPECT_EQ(GetInstanceIDs({part}), std::vector<int>{part->m_nNodeID});
    part->SetOwner(group->GetHandle(), 4, 2);
    EXPECT_EQ(GetInstanceIDs({part}), (std::vector<int>{group->m_nNodeID, 4, 2})) << "which outlasts the node";
    part->m_nTargetNodeID = 9999;
    EXPECT_FALSE(part->GetTarget());
    // The ID is set back before saving and the target is asked for after it, so saving must leave
    // the target within reach.
    part->m_nTargetNodeID = id;
    SaveText(m_Map);
    EXPECT_TRUE(part->GetTarget());
}

} // namespace
