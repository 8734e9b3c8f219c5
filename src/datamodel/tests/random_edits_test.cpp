/*
 * Makes thousands of random edits and checks that undo, redo and the search for orphans keep up
 * with them. The first test saves the text of the document after each recorded step, then goes
 * back and forth through all of them twice. The second has no expectations of its own: the fixture
 * has the data model compare its searches, and its destructor checks that no element is left over.
 * The seeds are fixed, so a build repeats the same edits on each run.
 */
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
        // Of the 16 numbers, 13 to 15 go to the default and add a child, against two that destroy
        // an element.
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
    // Gives 0 to end - 1; end must be above 0. Each call takes one number, so another call
    // anywhere changes all later edits.
    int Number(int end) { return int(m_Random() % end); }

private:
    const char* Name() {
        // "others" is also the array of case 9, so the edits by name can hit it. A number and a
        // reference can meet under one name, too.
        static constexpr const char* kNames[] = {"red", "green", "blue", "others"};
        return kNames[Number(4)];
    }
    CDmElement* Pick() {
        // Walks anew each time, as any edit may cut elements off. The list is never empty, since
        // it has at least the root.
        const std::vector<CDmElement*> elements = DmWalk(m_pRoot).Collect();
        return elements[Number(int(elements.size()))];
    }
    template <class T> void EditArray(const CDmArrayRef<T>& reference, const T& value) {
        CDmArrayRef<T> array(reference.GetAttribute());
        // index may equal count, which is a place to insert but not an element: an empty array
        // gets Remove(0) too. The lengths drawn for RemoveMultiple() and SetMultiple() stop at the
        // end: with 5 elements and index 3, Number(3) gives 2 at most.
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
        // Edits that leave no record have no step to undo, so a state for them would put all later
        // ones off by one.
        if (g_pDataModel->GetUndoRecordCount() > undone) states.push_back(DescribeDocument(m_pRoot));
    }
    const size_t last = states.size() - 1;
    for (int round = 0; round < 2; ++round) {
        // The last state is the present one. With 3 steps this compares states 2, 1 and 0.
        for (size_t i = last; i-- > 0;) {
            g_pDataModel->Undo();
            ASSERT_EQ(DescribeDocument(m_pRoot), states[i]) << "undone to state " << i;
        }
        // Holds only because the fixture sets up its document with undo disabled.
        ASSERT_FALSE(g_pDataModel->HasUndoData());
        for (size_t i = 1; i <= last; ++i) {
            g_pDataModel->Redo();
            ASSERT_EQ(DescribeDocument(m_pRoot), states[i]) << "redone to state " << i;
        }
        ASSERT_FALSE(g_pDataModel->HasRedoData());
    }
}

// Searches near what has changed are compared with those through everything: see DataModelTest.
TEST_F(DataModelTest, OrphansAreFoundNearWhatHasChanged) {
    const DmFileId_t files[] = {m_File, g_pDataModel->FindOrCreateFileId("z:/other.dmx"), {}};
    std::mt19937 random{1};
    const auto number = [&](int end) { return int(random() % end); };
    {
        CHistory history(9); // most steps are forgotten
        g_pDataModel->SetActiveHistory(&history);
        std::vector<DmElementHandle_t> handles{m_pRoot->GetHandle()}; // also of elements that are hidden or gone
        std::vector<CDmStrongRef> held(3);
        const auto edit = [&] {
            const DmElementHandle_t other = handles[number(int(handles.size()))];
            CDmElement* element = g_pDataModel->GetElement(handles[number(int(handles.size()))]);
            if (!element) element = m_pRoot;
            const int kind = number(13);
            // These would destroy the root, move it to another file or unload it.
            if (element == m_pRoot && kind < 3) return;
            switch (kind) {
            case 0: return g_pDataModel->DestroyElement(element->GetHandle());
            case 1: return element->SetFileId(files[number(3)]);
            case 2: { // read again
                // Copied now, as the element may be gone after the next line.
                const DmElementId_t id = element->GetId();
                g_pDataModel->UnloadElement(element->GetHandle(), DmUnloadMode_t::ReserveIfReferred);
                return handles.push_back(g_pDataModel->CreateElement("Thing", "", m_File, &id));
            }
            case 3: return held[number(3)].Set(other);
            case 4: return g_pDataModel->SetFileRoot(files[1], other);
            case 5: return element->RemoveAttribute("next");
            case 6: return CDmArrayRef<DmElementHandle_t>(element, "all", true).Remove(0);
            case 7: return element->SetValue("next", other);
            case 8: return (void)CDmArrayRef<DmElementHandle_t>(element, "all", true).AddToTail(other);
            default:
                // 4 in 9 go to each file and 1 to none: 0 to 3 give index 0, 4 to 7 give 1, and 8
                // gives 2.
                handles.push_back(g_pDataModel->CreateElement("Thing", "", files[number(9) / 4]));
                element->SetValue(number(2) ? "next" : "last", handles.back());
            }
        };
        for (int step = 0; step < 8000; ++step) {
            const CNotifyScope notify("edit");
            // 0 redoes, 1 undoes, 2 to 6 edit with undo on, and 7 edits without it.
            if (const int kind = number(8); kind < 2) {
                kind ? g_pDataModel->Undo() : g_pDataModel->Redo();
            } else {
                g_pDataModel->SetUndoEnabled(kind < 7);
                const CUndoScope undo("edit");
                for (int i = number(4); i >= 0; --i) edit();
            }
            g_pDataModel->SetUndoEnabled(true);
            // Takes out one of the places 1 to 59, so the root stays at 0. Only the handle goes;
            // its element is just no longer chosen through it.
            if (handles.size() > 60) handles.erase(handles.begin() + 1 + number(59));
        }
    }
    g_pDataModel->RemoveFileId(files[1]);
    g_pDataModel->ForEachElement([](CDmElement& element) { // nobody closes those without a file
        if (!element.GetFileId()) g_pDataModel->DestroyElement(element.GetHandle());
    });
}
