/*
 * Tests array attributes through the member arrays of a test node and through references made by
 * name. The first test runs a table of changes on the same three numbers and compares the
 * contents, the reported ranges and what undo and redo make of them. The others check which
 * elements an array of references takes, and when a reference to an array is valid at all.
 */
#include "testelements.h"

#include <functional>

static std::string Text(std::span<const int32_t> numbers) {
    std::string text;
    for (const int32_t number : numbers) text += std::to_string(number) + " ";
    return text;
}

TEST_F(DataModelTest, ArrayChangesAreReportedAndUndone) {
    using Array = CDmMemberArray<int32_t>;
    struct Case {
        const char* name;
        std::function<void(Array&)> change;
        // What was heard is a list of ranges, "-" for removed and "+" for added, with first and
        // last index included, and then the attribute's name. "-1..2 +1..2 numbers " means that
        // the values at 1 and 2 were replaced.
        const char *result, *heard;
    };
    // Captured by reference in the exchange case, which leaves the array's former 1 2 3 in here,
    // so no second case can count on 8 and 9.
    CUtlVector<int32_t> other{8, 9};
    // Each change starts from 1 2 3. Inserting nothing is still reported, as the empty range 1..0,
    // and recorded for undo, whereas a refused change or an equal value gives no report. A fast
    // remove fills the gap with the last value, so 1 2 3 without index 0 becomes 3 2.
    const Case cases[] = {
        {"append", [](Array& a) { EXPECT_EQ(a.AddToTail(4), 3); }, "1 2 3 4 ", "+3..3 numbers "},
        {"insert one of its own", [](Array& a) { a.InsertBefore(0, a[2]); }, "3 1 2 3 ", "+0..0 numbers "},
        {"insert new", [](Array& a) { EXPECT_EQ(a.InsertMultipleBefore(1, 2), 1); }, "1 0 0 2 3 ", "+1..2 numbers "},
        {"insert none", [](Array& a) { a.InsertMultipleBefore(1, 0); }, "1 2 3 ", "+1..0 numbers "},
        {"set", [](Array& a) { a.Set(1, 5); }, "1 5 3 ", "-1..1 +1..1 numbers "},
        {"set the same", [](Array& a) { a.Set(1, 2); }, "1 2 3 ", ""},
        {"set a run",
         [](Array& a) {
             a.SetMultiple(1, std::vector{5, 6});
         },
         "1 5 6 ",
         "-1..2 +1..2 numbers "},
        {"set past the end",
         [](Array& a) {
             // The second value would land at index 3 of an array of three. The whole run is
             // refused, so index 2 doesn't become 5 either.
             a.SetMultiple(2, std::vector{5, 6});
         },
         "1 2 3 ",
         ""},
        {"swap", [](Array& a) { a.Swap(0, 2); }, "3 2 1 ", "-0..0 +0..0 -2..2 +2..2 numbers "},
        {"remove", [](Array& a) { a.Remove(1); }, "1 3 ", "-1..1 numbers "},
        {"remove past the end", [](Array& a) { a.Remove(3); }, "1 2 3 ", ""},
        {"remove many", [](Array& a) { a.RemoveMultiple(1, 2); }, "1 ", "-1..2 numbers "},
        {"fast remove", [](Array& a) { a.FastRemove(0); }, "3 2 ", "-0..0 numbers "},
        {"fast remove the last", [](Array& a) { a.FastRemove(2); }, "1 2 ", "-2..2 numbers "},
        {"remove all", [](Array& a) { a.RemoveAll(); }, "", "-0..2 numbers "},
        {"fewer", [](Array& a) { a.SetCount(1); }, "1 ", "-1..2 numbers "},
        {"copy",
         [](Array& a) {
             // Two values replace three, hence 0..2 removed and 0..1 added.
             a.CopyArray(std::vector{7, 8});
         },
         "7 8 ",
         "-0..2 +0..1 numbers "},
        {"copy a part of itself",
         [](Array& a) { a.CopyArray(std::span(a.Get()).subspan(1)); },
         "2 3 ",
         "-0..2 +0..1 numbers "},
        {"exchange", [&](Array& a) { a.SwapArray(other); }, "8 9 ", "-0..2 +0..1 numbers "},
        {"refused while read-only",
         [](Array& a) {
             a.GetAttribute()->AddFlag(DMATTRIBUTE_READ_ONLY);
             EXPECT_EQ(a.AddToTail(4), -1);
             a.RemoveAll();
             // The flag must go again within the case, since the next one fills the same array.
             a.GetAttribute()->RemoveFlag(DMATTRIBUTE_READ_ONLY);
         },
         "1 2 3 ",
         ""},
    };
    CDmMemberArray<int32_t>& array = m_pRoot->m_Numbers;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        {
            // The reset has a block of its own, so that recording is on again before the change,
            // and its reports are taken out here so that they don't count for the case.
            const CDisableUndo disableUndo;
            array.CopyArray(std::vector{1, 2, 3});
            m_pRoot->TakeHeard();
        }
        {
            const CUndoScope undo(c.name);
            c.change(array);
        }
        EXPECT_EQ(Text(array), c.result);
        EXPECT_EQ(m_pRoot->TakeHeard(), c.heard);
        EXPECT_EQ(g_pDataModel->HasUndoData(), *c.heard != 0) << "recorded exactly when something was reported";
        g_pDataModel->Undo();
        // Holds for refused changes too, where there was nothing to undo.
        EXPECT_EQ(Text(array), "1 2 3 ");
        g_pDataModel->Redo();
        EXPECT_EQ(Text(array), c.result);
        // Without this the next case would find undo data that it didn't make.
        g_pDataModel->WipeUndo();
    }
}

TEST_F(DataModelTest, ReferencesTakeTheirClassButDocumentsKeepWhatTheyHold) {
    auto& children = m_pRoot->m_Children;
    const CDisableUndo disableUndo;
    const DmElementHandle_t node = Create()->GetHandle(), large = Create<CTestNodeLarge>()->GetHandle(),
                            part = Create<CTestPart>()->GetHandle();
    EXPECT_EQ(children.AddToTail(part), -1);
    children.CopyArray(std::vector{node, part, DmElementHandle_t(), large});
    // The part is left out and the empty reference is kept, so four given values become three.
    EXPECT_EQ(children.Get(), (std::vector{node, DmElementHandle_t(), large}));
    children.SetMultiple(0, std::vector{large, part});
    // Here the positions are fixed: the part is not taken, and index 1 is empty as before.
    EXPECT_EQ(children.Get(), (std::vector{large, DmElementHandle_t(), large}));
    EXPECT_EQ(children.GetElement(1), nullptr);
    m_pRoot->m_Part = part;
    m_pRoot->m_Part = node;
    // A single reference refuses the wrong class as well and keeps what it had.
    EXPECT_EQ(m_pRoot->m_Part.GetHandle(), part);

    // What a document holds survives a copy, also when the class doesn't fit.
    m_pRoot->GetAttribute("children")->SetElementTypeSymbol({});
    // With no class set the array takes the part, at index 3. Setting the class again afterwards
    // doesn't remove it.
    children.AddToTail(part);
    m_pRoot->GetAttribute("children")->SetElementTypeSymbol(g_pDataModel->GetSymbol("TestNode"));
    EXPECT_EQ(children.GetElement(3), nullptr) << "typed access checks the class";
    const auto* copy = ElementCast<CTestNode>(m_pRoot->Copy());
    EXPECT_STREQ(g_pDataModel->GetElement(copy->m_Children[3])->GetTypeString(), "TestPart");
}

TEST_F(DataModelTest, ArraysAreFoundByTheirType) {
    m_pRoot->CreateAttribute("weights", DmAttributeType_t::IntArray);
    // An attribute of that name with another type is neither taken nor replaced, though creating
    // is allowed; the array of integers is still used below.
    EXPECT_FALSE(CDmArrayRef<float>(m_pRoot, "weights", true).IsValid());
    EXPECT_FALSE(CDmArrayRef<float>(m_pRoot, "", true).IsValid());
    EXPECT_FALSE(CDmArrayRef<float>(m_pRoot, "none").IsValid());
    // An invalid reference can be called and answers as a refused change does.
    EXPECT_EQ(CDmArrayRef<float>(m_pRoot, "none").AddToTail(1), -1);
    EXPECT_TRUE(CDmArrayRef<float>(m_pRoot, "new", true).IsValid());

    CDmGenericArrayRef any(m_pRoot->GetAttribute("weights"));
    any.SetCount(3);
    const int32_t number = 5;
    const float wrong = 6;
    any.Set(2, DmAttributeType_t::Int, &number);
    // A value of another type is ignored instead of converted, so index 1 keeps the zero it got
    // from SetCount.
    any.Set(1, DmAttributeType_t::Float, &wrong);
    EXPECT_EQ(*static_cast<const int32_t*>(any.GetElementAddress(2)), 5);
    EXPECT_EQ(*static_cast<const int32_t*>(any.GetElementAddress(1)), 0);
    any.RemoveAll();
    EXPECT_EQ(any.GetElementCount(), 0);
    // A single value is no array, whatever its type.
    EXPECT_FALSE(CDmGenericArrayRef(m_pRoot->GetAttribute("size")).IsValid());
}
