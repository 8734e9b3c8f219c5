/*
 * Sets up and closes the document that each test works on, and turns a document into text. The
 * constructor makes a file with a root and leaves nothing waiting to be resolved; the destructor
 * closes that file and expects that no element or attribute remains, so a test must clean up what
 * lies in other files or in none.
 */
#include "testelements.h"

#include <algorithm>
#include <map>

CLASS(CTestPart, CDmElement, .name = "TestPart")
CLASS(CTestNode, CDmElement, .name = "TestNode")
CLASS(CTestNodeLarge, CTestNode, .name = "TestNodeLarge")

DataModelTest::DataModelTest() {
    for (const ClassInfo* info : {&CTestPart::s_classInfo, &CTestNode::s_classInfo, &CTestNodeLarge::s_classInfo})
        g_pDataModel->AddElementClass(info->Name(), *info);
    g_pDataModel->SetOrphanSearchesCompared(true);
    m_File = g_pDataModel->FindOrCreateFileId("z:/test.dmx");
    const CDisableUndo disableUndo;
    m_pRoot = Create("root");
    g_pDataModel->SetFileRoot(m_File, m_pRoot->GetHandle());
    ResolveChanges();
    m_pRoot->TakeHeard();
}

DataModelTest::~DataModelTest() {
    g_pDataModel->RemoveFileId(m_File);
    // What can be undone may keep elements, so it goes before they are counted.
    g_pDataModel->WipeUndo();
    ResolveChanges();
    EXPECT_EQ(g_pDataModel->GetElementCount(), 0) << "elements that nobody can reach";
    EXPECT_EQ(g_pDataModel->GetAttributeCount(), 0);
}

std::string DescribeDocument(const CDmElement* root) {
    std::map<const CDmElement*, int> numbers;
    std::vector<const CDmElement*> elements;
    const auto describe = [&](DmElementHandle_t handle) {
        const CDmElement* element = g_pDataModel->GetElement(handle);
        if (!element) return std::string("none ");
        // An element met for the first time gets its place in elements as its number and a known
        // one keeps it, so a circle comes to an end.
        const auto [number, isNew] = numbers.try_emplace(element, int(elements.size()));
        if (isNew) elements.push_back(element);
        return "#" + std::to_string(number->second) + " ";
    };
    std::string text;
    describe(root->GetHandle());
    // By index, as describe() adds to elements while this runs.
    for (size_t i = 0; i < elements.size(); ++i) {
        text += "\n#" + std::to_string(i) + " " + elements[i]->GetTypeString() + ":";
        std::vector<const CDmAttribute*> attributes;
        for (auto* a = elements[i]->FirstAttribute(); a; a = a->NextAttribute()) attributes.push_back(a);
        // Also fixes the order in which elements are numbered, which would otherwise depend on the
        // order of the attributes.
        std::ranges::sort(attributes, {}, [](const CDmAttribute* a) { return std::string_view(a->GetName()); });
        for (const CDmAttribute* a : attributes) {
            text += std::string("  ") + a->GetName() + "=";
            // References go in as numbers, so a copy can give the same text as its original.
            if (a->GetType() == DmAttributeType_t::Element)
                text += describe(a->GetValue<DmElementHandle_t>());
            else if (a->GetType() == DmAttributeType_t::ElementArray)
                for (const DmElementHandle_t e : a->GetValue<CUtlVector<DmElementHandle_t>>()) text += describe(e);
            else
                text += a->GetValueAsString();
        }
    }
    return text;
}
