/*
 * Checks a table that keeps its records packed without gaps while handles go on naming them. A
 * handle joins a slot with a serial: the slot leads to the record wherever it has moved, and the
 * serial tells a removed element from a later one in the same slot.
 */
#include "polygonmesh/elementtable.h"

namespace {

struct Record {
    using Handle = VertexHandle_t;
    int value = -1;
    Handle handle;
};

} // namespace

TEST(ElementTable, HandlesOutliveOtherElements) {
    CMeshElementTable<Record> table;
    const VertexHandle_t a = table.AddElement(), b = table.AddElement(), c = table.AddElement();
    table[a].value = 1;
    table[c].value = 3;
    EXPECT_TRUE(table.RemoveElement(a));
    EXPECT_EQ(table.GetElementDataIndex(c), 0) << "the last record fills the gap";
    EXPECT_EQ(table[c].value, 3);
    EXPECT_EQ(table.GetAllHandles(), (CUtlVector<VertexHandle_t>{c, b}));

    const CMeshElementTable<Record> copy = table;
    EXPECT_EQ(copy.GetElementDataIndex(c), 0);
    EXPECT_FALSE(copy.IsValid(a));
}

TEST(ElementTable, HandlesOfRemovedElementsReadAsEmpty) {
    CMeshElementTable<Record> table;
    const VertexHandle_t old = table.AddElement();
    table[old].value = 1;
    table.RemoveElement(old);
    EXPECT_FALSE(table.RemoveElement(old));
    const VertexHandle_t reused = table.AddElement();
    EXPECT_EQ(reused.Index(), old.Index());
    // These are a removed handle, an empty one and one for a slot never used. A write through them
    // must not show in a later read, nor in the record that now has the slot.
    for (VertexHandle_t handle : {old, VertexHandle_t{}, VertexHandle_t{77}}) {
        EXPECT_FALSE(table.IsValid(handle));
        table[handle].value = 5;
        EXPECT_EQ(std::as_const(table)[handle].value, -1);
        EXPECT_EQ(table[handle].value, -1);
    }
    EXPECT_EQ(table[reused].value, -1);
    for (int index : {-1, 1}) EXPECT_FALSE(table.GetHandleByDataIndex(index));
}

TEST(ElementTable, SlotsAreUsedAgainAsLateAsPossible) {
    CMeshElementTable<Record> table;
    table.AddElements(3);
    const CUtlVector<VertexHandle_t> handles = table.GetAllHandles();
    for (int i : {1, 0, 2}) table.RemoveElement(handles[i]);
    // Freed slots queue in the order of their removal, and slot 3 is new because the queue is then
    // empty.
    for (uint32_t slot : {1, 0, 2, 3}) EXPECT_EQ(table.AddElement().Index(), slot);

    // The serial has ten bits.
    CMeshElementTable<Record> single;
    const VertexHandle_t first = single.AddElement();
    for (int i = 1; i <= 1024; ++i) {
        single.RemoveElement(single.GetHandleByDataIndex(0));
        single.AddElement();
        // Each round uses slot 0 again with the next serial, so after 1024 rounds the serial is
        // back at its start and the first handle counts as valid again.
        ASSERT_EQ(single.IsValid(first), i == 1024);
    }
    single.RemoveAll();
    EXPECT_EQ(single.AddElement().id, 0u);
}

TEST(ElementTable, TakesNoMoreThanItsHandlesCanName) {
    CMeshElementTable<Record> table;
    // A refused batch must add nothing, or the full batch after it would not fit.
    EXPECT_FALSE(table.AddElements(0x3fffff + 1));
    EXPECT_TRUE(table.AddElements(0x3fffff));
    EXPECT_FALSE(table.AddElement());
    EXPECT_EQ(table.Count(), 0x3fffff);
}
