#pragma once
// Element classes and a document for tests.

#include "datamodel/element.h"
#include "datamodel/framework.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

class CTestPart : public CDmElement {
    FIELDS(CTestPart)
    FIELD(CDmMemberVar<Vector>, m_Position, {}, .key = "position")
    END_FIELDS
};

// Writes down what it hears.
class CTestNode : public CDmElement {
    FIELDS(CTestNode)
    FIELD(CDmMemberVar<float>, m_flSize, 2.5f, .key = "size", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_Text, "plain", .key = "text")
    FIELD(CDmMemberElement<CTestPart>, m_Part, {}, .key = "part", .flags = DMMEMBER_NEW_ELEMENT)
    FIELD(CDmMemberArray<int32_t>, m_Numbers, {}, .key = "numbers", .elementFlags = DMATTRIBUTE_NOTIFY)
    FIELD(CDmMemberElementArray<CTestNode>, m_Children, {}, .key = "children")
    END_FIELDS

    void OnAttributeChanged(CDmAttribute* attribute) override { m_Heard += std::string(attribute->GetName()) + " "; }
    void OnAttributeArrayElementAdded(CDmAttribute*, int first, int last) override { Hear('+', first, last); }
    void OnAttributeArrayElementRemoved(CDmAttribute*, int first, int last) override { Hear('-', first, last); }
    void OnAttributeRemoved(CDmAttribute* attribute) override {
        if (m_bKeepsAttributes && !g_pDataModel->IsUndoing()) SetValue(attribute->GetName(), -1);
    }
    void OnRemovedToUndo() override { m_Heard += "removed "; }
    void OnRestoredFromUndo() override { m_Heard += "restored "; }
    void Resolve() override {
        m_Heard += "resolve ";
        if (m_pResolvesToo) m_pResolvesToo->MarkDirty();
    }
    std::string TakeHeard() { return std::exchange(m_Heard, ""); }

    CDmElement* m_pResolvesToo = nullptr;
    bool m_bKeepsAttributes = false; // gives itself those anew that are removed

private:
    void Hear(char what, int first, int last) {
        m_Heard += what + std::to_string(first) + ".." + std::to_string(last) + " ";
    }
    std::string m_Heard;
};

class CTestNodeLarge : public CTestNode {
public:
    CTestNodeLarge() { m_flSize = 100; }
    FIELDS(CTestNodeLarge)
    END_FIELDS
};

// A file with a root, which is closed at the end of the test.
class DataModelTest : public testing::Test {
protected:
    DataModelTest();
    ~DataModelTest() override;

    template <class Class = CTestNode> Class* Create(const char* name = "") {
        return g_pDataModel->CreateElement<Class>(name, m_File);
    }
    static void ResolveChanges() { g_pDmElementFramework->BeginEdit(); }

    DmFileId_t m_File;
    CTestNode* m_pRoot;
};

// Everything that the root reaches. Equal documents have equal texts; the order of attributes doesn't matter.
std::string DescribeDocument(const CDmElement* root);
