#include "datamodel/graph.h"
#include "testelements.h"

#include <random>

namespace {

// Edits that a user could make, on any element of the document.
class RandomEditor {
public:
    RandomEditor(CTestNode* root, DmFileId_t file) : m_pRoot(root), m_File(file) {}

    void Edit() {
        CDmElement* element = Pick();
        auto* node = ElementCast<CTestNode>(element);
        switch (Number(16)) {
        case 0: element->SetValue("number", int32_t(Number(9))); break;
        case 1: element->SetValue(Name(), float(Number(9))); break;
        case 2: element->SetValue(Name(), Pick()->GetHandle()); break;
        case 3: element->RemoveAttribute(Name()); break;
        case 4: element->RenameAttribute(Name(), Name()); break;
        case 5: element->SetName(Name()); break;
        case 6:
        case 12:
            if (element != m_pRoot) g_pDataModel->DestroyElement(element->GetHandle());
            break;
        case 7: EditArray(CDmArrayRef<int32_t>(element->GetAttribute("numbers")), int32_t(Number(9))); break;
        case 8: EditArray(CDmArrayRef<CUtlSymbolLarge>(element, "texts", true), g_pDataModel->GetSymbol(Name())); break;
        case 9: EditArray(CDmArrayRef<DmElementHandle_t>(element, "others", true), Pick()->GetHandle()); break;
        case 10:
            if (node) EditArray<DmElementHandle_t>(node->m_Children, Pick()->GetHandle());
            break;
        case 11:
            if (node) node->m_Part = g_pDataModel->CreateElement<CTestPart>(Name(), m_File);
            break;
        default:
            if (node) node->m_Children.AddToTail(g_pDataModel->CreateElement<CTestNode>(Name(), m_File)->GetHandle());
        }
    }
    int Number(int end) { return int(m_Random() % end); }

private:
    const char* Name() {
        static constexpr const char* kNames[] = {"red", "green", "blue", "others"};
        return kNames[Number(4)];
    }
    CDmElement* Pick() {
        const std::vector<CDmElement*> elements = DmWalk(m_pRoot).Collect();
        return elements[Number(int(elements.size()))];
    }
    template <class T> void EditArray(const CDmArrayRef<T>& reference, const T& value) {
        CDmArrayRef<T> array(reference.GetAttribute());
        const int count = array.Count(), index = Number(count + 1);
        switch (Number(9)) {
        case 0: array.InsertBefore(index, value); break;
        case 1: array.InsertMultipleBefore(index, Number(3)); break;
        case 2: array.Set(index, value); break;
        case 3: array.Remove(index); break;
        case 4: array.FastRemove(index); break;
        case 5: array.RemoveMultiple(index, Number(count - index + 1)); break;
        case 6: array.CopyArray(std::vector<VectorElement<T>>(Number(4), value)); break;
        case 7: array.Swap(index, Number(count + 1)); break;
        case 8: array.SetMultiple(index, std::vector<VectorElement<T>>(Number(count - index + 1), value)); break;
        }
    }

    std::mt19937 m_Random{1};
    CTestNode* const m_pRoot;
    const DmFileId_t m_File;
};

} // namespace

TEST_F(DataModelTest, UndoAndRedoGoThroughEveryStateOfTheDocument) {
    RandomEditor editor(m_pRoot, m_File);
    std::vector<std::string> states{DescribeDocument(m_pRoot)};
    for (int step = 0; step < 250; ++step) {
        const int undone = g_pDataModel->GetUndoRecordCount();
        {
            const CNotifyScope notify("edit"); // unreachable elements go at its end
            const CUndoScope undo("edit");
            for (int i = 0; i < 40; ++i) editor.Edit();
        }
        if (g_pDataModel->GetUndoRecordCount() > undone) states.push_back(DescribeDocument(m_pRoot));
    }
    const size_t last = states.size() - 1;
    for (int round = 0; round < 2; ++round) {
        for (size_t i = last; i-- > 0;) {
            g_pDataModel->Undo();
            ASSERT_EQ(DescribeDocument(m_pRoot), states[i]) << "undone to state " << i;
        }
        ASSERT_FALSE(g_pDataModel->HasUndoData());
        for (size_t i = 1; i <= last; ++i) {
            g_pDataModel->Redo();
            ASSERT_EQ(DescribeDocument(m_pRoot), states[i]) << "redone to state " << i;
        }
        ASSERT_FALSE(g_pDataModel->HasRedoData());
    }
}
