/*
 * Tests walks over the references between elements and what is built on them: finding a path back,
 * copying and destroying. Each test lays out a graph with circles or shared elements, or a very
 * long chain, and then compares names, references, numbers of elements or the texts of
 * DescribeDocument(). The depth or options given decide which references count, and so which
 * elements are met at all.
 */
#include "datamodel/graph.h"

#include "testelements.h"

TEST_F(DataModelTest, WalksVisitEachElementOnce) {
    const CDisableUndo disableUndo;
    // a refers to b, c and, never to be followed, to e; b and c both refer to d, and d back to a.
    CDmElement* elements[5];
    for (int i = 0; i < 5; ++i)
        elements[i] =
            g_pDataModel->GetElement(g_pDataModel->CreateElement("Thing", std::string(1, char('a' + i)), m_File));
    const auto [a, b, c, d, e] = elements;
    // e can be left out for three reasons, one for each option below: it has no file, and the
    // reference to it is neither followed nor saved.
    e->SetFileId({});
    CDmArrayRef<DmElementHandle_t>(a, "all", true).CopyArray(std::vector{b->GetHandle(), c->GetHandle()});
    a->SetValue("never", e->GetHandle());
    a->GetAttribute("never")->AddFlag(DMATTRIBUTE_NEVER_FOLLOW | DMATTRIBUTE_NOT_SAVED);
    b->SetValue("next", d->GetHandle());
    c->SetValue("next", d->GetHandle());
    d->SetValue("next", a->GetHandle());

    const auto names = [&](const DmWalkOptions_t& options) {
        std::string text;
        for (const CDmElement* element : DmWalk(a, options).Collect()) text += element->GetName();
        return text;
    };
    EXPECT_EQ(names({}), "aebdc") << "the newest attribute comes first";
    EXPECT_EQ(names({.depth = DmTraversalDepth_t::NotNeverFollow}), "abdc");
    EXPECT_EQ(names({.depth = DmTraversalDepth_t::None}), "a");
    EXPECT_EQ(names({.sameFileOnly = true}), "abdc");
    EXPECT_EQ(names({.savedOnly = true}), "abdc");
    // An element now comes after those first reached through it: d goes ahead of b, its way back
    // to a ends there, and c finds d done already.
    EXPECT_EQ(names({.childrenFirst = true}), "edbca");

    CUtlVector<DmReferencePathEntry_t> path;
    EXPECT_TRUE(d->FindReferencePath(a->GetHandle(), path));
    ASSERT_EQ(path.Count(), 2);
    EXPECT_EQ(path[1].referrer, a->GetHandle());
    // The path runs backwards, from the reference to d up to the one in a. The ways through b and
    // c are equally long, so either will do; the index is the place of that element in "all".
    EXPECT_EQ(path[1].index, path[0].referrer == b->GetHandle() ? 0 : 1);
    EXPECT_FALSE(a->FindReferencePath(e->GetHandle(), path));

    DestroyElementRecursive(a);
    EXPECT_EQ(g_pDataModel->GetElementCount(), 2) << "the root and its part";
}

TEST_F(DataModelTest, CopiesReferToCopies) {
    const CDisableUndo disableUndo;
    CTestNode *a = Create("a"), *b = Create("b"), *shared = Create("shared");
    shared->SetValue("shared", true);
    a->m_Children.CopyArray(std::vector{b->GetHandle(), shared->GetHandle()});
    a->SetValue("extra", 5);
    CTestNode* later = Create("later"); // is copied along another way
    b->m_Children.AddToTail(later->GetHandle());
    a->SetValue("later", later->GetHandle());
    a->GetAttribute("later")->AddFlag(DMATTRIBUTE_READ_ONLY | DMATTRIBUTE_NEVER_FOLLOW);
    b->m_Children.AddToTail(a->GetHandle());

    auto* copy = ElementCast<CTestNode>(a->Copy());
    EXPECT_EQ(DescribeDocument(copy), DescribeDocument(a));
    EXPECT_NE(copy->m_Children.GetElement(0), b);
    EXPECT_EQ(copy->m_Children.GetElement(0)->m_Children.GetElement(1), copy);
    EXPECT_EQ(copy->m_Children.GetElement(1), shared);
    EXPECT_NE(copy->m_Part.Get(), a->m_Part.Get());

    copy = ElementCast<CTestNode>(a->Copy(DmTraversalDepth_t::NotNeverFollow));
    // The walk doesn't follow this attribute, yet later is copied through b, so the reference must
    // go to that copy and not to the original.
    EXPECT_EQ(copy->GetValueElement("later"), copy->m_Children.GetElement(0)->m_Children.GetElement(0));
    EXPECT_TRUE(copy->GetAttribute("later")->IsFlagSet(DMATTRIBUTE_READ_ONLY));

    auto* flat = ElementCast<CTestNode>(a->Copy(DmTraversalDepth_t::None));
    EXPECT_EQ(flat->m_Children.GetElement(0), b);
    EXPECT_FALSE(a->Copy(DmTraversalDepth_t::None, true)->HasAttribute("extra")) << "members only";

    // An element that both refer to already stays as it is.
    CTestNode* common = Create("common");
    common->m_Children.AddToTail(b->GetHandle());
    for (CTestNode* node : {a, flat}) node->SetValue("common", common->GetHandle());
    a->CopyAttributesTo(flat);
    EXPECT_EQ(flat->GetValueElement("common"), common);
    EXPECT_EQ(common->m_Children.GetElement(0), b);
}

TEST_F(DataModelTest, ChainsMayBeLongerThanTheStack) {
    const CDisableUndo disableUndo;
    // A function that called itself for each link would need 200,000 nested calls here. Copying,
    // telling the referrers and destroying all pass along the whole chain.
    constexpr int kLength = 200'000;
    CDmElement* last = m_pRoot;
    for (int i = 0; i < kLength; ++i) {
        const DmElementHandle_t next = g_pDataModel->CreateElement("Link", "", m_File);
        last->SetValue("next", next);
        last = g_pDataModel->GetElement(next);
    }
    CDmElement* copy = m_pRoot->Copy();
    EXPECT_GE(g_pDataModel->GetElementCount(), 2 * kLength);
    last->CreateAttribute("news", DmAttributeType_t::Int); // the root hears of it
    // Cuts off the first chain, which nothing else reaches; the second belongs to the copy and is
    // destroyed by the next line.
    m_pRoot->RemoveAttribute("next");
    DestroyElementRecursive(copy);
    ResolveChanges();
    EXPECT_EQ(g_pDataModel->GetElementCount(), 2) << "the root and its part";
}
