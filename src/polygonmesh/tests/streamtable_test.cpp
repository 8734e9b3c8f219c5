/*
 * Checks how streams are laid out, merged, written and copied, first for plain values and then for
 * the patches of subdivided corners. Small helpers fill tables with values that tell the slot or
 * the element they came from, so that a mix-up shows in the expected lists. A layout decides which
 * streams exist and where they lie in a record; a table holds the values and lets one writer at a
 * time change a stream. After tables are joined, streams are looked up by name, because the same
 * stream may have different slots in different tables.
 */
#include "polygonmesh/polygonmesh.h"
#include "polygonmesh/streamtable.h"

#include "mathlib/vector.h"

namespace {

PolygonMeshStreamDesc_t Describe(const char* name, int semanticIndex = 0, uint32_t changeClasses = 1) {
    PolygonMeshStreamDesc_t desc;
    desc.name = name;
    desc.semanticIndex = semanticIndex;
    desc.changeClasses = changeClasses;
    return desc;
}

// A span has no comparison of its own, so the values are copied into a list that EXPECT_EQ can
// compare.
template <class T> CUtlVector<T> ToVector(std::span<const T> values) { return {values.begin(), values.end()}; }

// Every stream holds the given values plus 100 times its slot: MakeTable({"a", "b"}, {1}) puts 1
// into a and 101 into b.
CPolygonMeshStreamTable MakeTable(std::initializer_list<const char*> floats, std::initializer_list<float> values) {
    CPolygonMeshStreamTable table;
    for (const char* name : floats) table.CreateStream(MeshValueKind::Float, Describe(name));
    for (float value : values) {
        const int element = table.AddElement(VertexHandle_t{uint32_t(table.GetElementCount())});
        // Each writer lives only for its one statement, so the stream is free again before the
        // next element is written.
        for (PolygonMeshStreamId_t id : table.GetLayout().GetUsedStreamIds())
            MeshStreamWriter<float>(table, id).values[element] = value + float(id.slot) * 100;
    }
    return table;
}

} // namespace

TEST(StreamLayout, StreamsAreToldApartByNameAndIndex) {
    CPolygonMeshStreamLayout layout;
    const auto first = layout.CreateStream(MeshValueKind::Vector, Describe("a", 0), int(MeshSemantic::Position));
    // Upper and lower case make no difference in names.
    EXPECT_EQ(layout.FindStream("A", 0), first);
    // Refused are a name that differs only in case, a negative index, an empty name and a semantic
    // that another stream already has.
    EXPECT_FALSE(layout.CreateStream(MeshValueKind::Float, Describe("A", 0)).IsValid());
    EXPECT_FALSE(layout.CreateStream(MeshValueKind::Float, Describe("a", -1)).IsValid());
    EXPECT_FALSE(layout.CreateStream(MeshValueKind::Float, Describe("")).IsValid());
    EXPECT_FALSE(layout.CreateStream(MeshValueKind::Vector, Describe("b"), int(MeshSemantic::Position)).IsValid());
    const auto second = layout.CreateStream(MeshValueKind::Float, Describe("a", 1));
    // Records are packed kind by kind, floats first.
    EXPECT_EQ(layout[second].byteOffset, 0);
    // The vector was created first and still lies behind the float. Four bytes of float and twelve
    // of vector make 16.
    EXPECT_EQ(layout[first].byteOffset, 4);
    EXPECT_EQ(layout.GetPackedSize(), 16);
    layout.RemoveStream(first);
    EXPECT_EQ(layout.GetPackedSize(), 4);
    // Removing a stream gives up its semantic too.
    EXPECT_FALSE(layout.GetStreamBySemantic(MeshSemantic::Position).IsValid());
    // With a/1 from above these five make six floats, which is the limit; the next one is refused.
    for (int i = 1; i < 6; ++i) EXPECT_TRUE(layout.CreateStream(MeshValueKind::Float, Describe("f", i)).IsValid());
    EXPECT_FALSE(layout.CreateStream(MeshValueKind::Float, Describe("f", 6)).IsValid()) << "six of a kind";
}

TEST(StreamLayout, MergesWhatDoesNotConflict) {
    struct Case {
        const char* name;
        MeshValueKind kind;
        // The single stream of the other layout. It is merged into a layout that has the float a/0
        // with change classes 1.
        PolygonMeshStreamDesc_t theirs;
        bool conflicts;
        int streams;
    };
    const Case cases[] = {
        {"the same", MeshValueKind::Float, Describe("A", 0), false, 1},
        {"another index", MeshValueKind::Float, Describe("a", 1), false, 2},
        {"another kind", MeshValueKind::Int, Describe("a", 0), true, 1},
        {"other change classes", MeshValueKind::Float, Describe("a", 0, 3), true, 1},
    };
    for (const Case& c : cases) {
        CPolygonMeshStreamLayout layout, other;
        layout.CreateStream(MeshValueKind::Float, Describe("a"));
        other.CreateStream(c.kind, c.theirs);
        EXPECT_EQ(layout.ConflictsWith(other), c.conflicts) << c.name;
        EXPECT_EQ(layout.MergeFrom(other), !c.conflicts) << c.name;
        // A refused merge leaves the one stream that was there; another index adds a second one.
        EXPECT_EQ(layout.GetUsedStreamIds().Count(), c.streams) << c.name;
    }

    CPolygonMeshStreamLayout five, two;
    for (int i = 0; i < 5; ++i) five.CreateStream(MeshValueKind::Int, Describe("five", i));
    for (int i = 0; i < 2; ++i) two.CreateStream(MeshValueKind::Int, Describe("two", i));
    // No names clash here. The merge fails because 5 + 2 exceeds the six slots of a kind.
    EXPECT_FALSE(five.MergeFrom(two)) << "seven of a kind";
}

TEST(StreamTable, OneWriterAtATimeAndItsChangesCount) {
    CPolygonMeshStreamTable table = MakeTable({"a"}, {1, 2});
    const auto id = table.GetLayout().FindStream("a", 0);
    const uint64_t rendering = table.GetChangeCounter(MESH_CHANGES_RENDERING);
    const uint64_t shape = table.GetChangeCounter(MESH_CHANGES_SHAPE);
    {
        // The first writer holds the stream until the end of the block, so the second one gets no
        // values and must be tested before use.
        MeshStreamWriter<float> writer(table, id), second(table, id);
        EXPECT_TRUE(writer);
        EXPECT_FALSE(second);
        EXPECT_TRUE(second.values.empty());
    }
    // One block of writing counts once, and the refused writer adds nothing. The stream has change
    // classes 1, which touch the rendering counter and leave the one for the shape alone.
    EXPECT_EQ(table.GetChangeCounter(MESH_CHANGES_RENDERING), rendering + 1);
    EXPECT_EQ(table.GetChangeCounter(MESH_CHANGES_SHAPE), shape);
    // The writer has already given the stream back, so there is nothing left to release.
    EXPECT_FALSE(table.ReleaseStream(id));
    EXPECT_FALSE(table.AcquireStream({}));
    EXPECT_TRUE(table.GetValues<Vector>(id).empty()) << "the values are floats";
    EXPECT_FALSE(MeshStreamWriter<Vector>(table, id));
}

TEST(StreamTable, AppendingMatchesStreamsAcrossSlots) {
    CPolygonMeshStreamTable table = MakeTable({"a", "b"}, {1});
    // Here c has slot 0 and A slot 1, so c holds 2 and 3 and A holds 102 and 103. Matching by slot
    // would put 2 and 3 into a; matching by name gives it 102 and 103. Streams that one side lacks
    // are filled with zeros.
    EXPECT_TRUE(table.Append(MakeTable({"c", "A"}, {2, 3})));
    EXPECT_EQ(ToVector(table.GetValues<float>(table.GetLayout().FindStream("a", 0))), (CUtlVector<float>{1, 102, 103}));
    EXPECT_EQ(ToVector(table.GetValues<float>(table.GetLayout().FindStream("b", 0))), (CUtlVector<float>{101, 0, 0}));
    EXPECT_EQ(ToVector(table.GetValues<float>(table.GetLayout().FindStream("c", 0))), (CUtlVector<float>{0, 2, 3}));
    // The table is source and target at once, and must read just its first three elements while it
    // grows to six.
    EXPECT_TRUE(table.Append(table));
    EXPECT_EQ(table.GetElementCount(), 6);

    CPolygonMeshStreamTable other;
    other.CreateStream(MeshValueKind::Int, Describe("a"));
    // The name is taken by a float, so the whole table is refused.
    EXPECT_FALSE(table.Append(other));
}

TEST(StreamTable, RecordsOfAnySizeCarryAllStreams) {
    // 264 bytes: as much as fifteen vectors of three and four and twelve single words take.
    CPolygonMeshStreamTable table;
    // Fills every slot of the five kinds, 30 streams in all. The streams of a kind share a name
    // and differ by index. The temporary string lives until CreateStream has returned.
    for (MeshValueKind kind : {MeshValueKind::Float,
                               MeshValueKind::Vector2D,
                               MeshValueKind::Vector,
                               MeshValueKind::Vector4D,
                               MeshValueKind::Int})
        for (int i = 0; i < kMeshSlotsPerKind; ++i)
            table.CreateStream(kind, Describe(("stream" + std::to_string(int(kind))).c_str(), i));
    // Six slots of each kind: 6 * (4 + 8 + 12 + 16 + 4) = 264.
    EXPECT_EQ(table.GetLayout().GetPackedSize(), 264);
    for (int i = 0; i < 3; ++i) table.AddElement(VertexHandle_t{uint32_t(i)});
    // Slot 5 is the last one of its kind. Only element 1 gets values; the others stay zero.
    const PolygonMeshStreamId_t last{uint8_t(MeshValueKind::Int), 5}, vector{uint8_t(MeshValueKind::Vector4D), 5};
    MeshStreamWriter<int>(table, last).values[1] = 7;
    MeshStreamWriter<Vector4D>(table, vector).values[1] = {1, 2, 3, 4};

    CPolygonMeshRecordBuffer record;
    EXPECT_FALSE(table.SetElementData(record, 2)) << "nothing in it yet";
    // There are three elements, so 3 is one past the end.
    EXPECT_FALSE(table.InterpolateToRecord(record, 0, 3, 0.5f));
    EXPECT_TRUE(table.InterpolateToRecord(record, 0, 1, 0.75f));
    EXPECT_TRUE(table.SetElementData(record, 2));
    // Integers are not blended: the result is the 7 of the nearer element and not 5.25. The vector
    // is blended, to three quarters of {1, 2, 3, 4}.
    EXPECT_EQ(table.GetValues<int>(last)[2], 7);
    EXPECT_EQ(table.GetValues<Vector4D>(vector)[2], (Vector4D{0.75f, 1.5f, 2.25f, 3}));
    // Elements may be named more than once. Two of the four are element 1, so the vector is
    // halved, while the integer is again one of the given values and not 3.5.
    EXPECT_TRUE(table.AverageElementData(record, std::array{1, 0, 1, 0}));
    EXPECT_TRUE(table.SetElementData(record, 2));
    EXPECT_EQ(table.GetValues<int>(last)[2], 7);
    EXPECT_EQ(table.GetValues<Vector4D>(vector)[2], (Vector4D{0.5f, 1, 1.5f, 2}));
    // One bad index fails the whole average, even though the other is good.
    EXPECT_FALSE(table.AverageElementData(record, std::array{0, -1}));
}

namespace {

// Corners whose patches hold 10 x their number in every point; the levels are given.
CPolygonMeshFaceVertexStreamTable MakeCorners(std::initializer_list<int> levels, const char* otherStream = nullptr) {
    CPolygonMeshFaceVertexStreamTable table;
    // Created first, it takes slot 0 and pushes "height" to slot 1, which gives a table whose
    // links must be translated when it is appended.
    if (otherStream) table.CreateSubdivisionStream(MeshValueKind::Float, Describe(otherStream));
    const auto id = table.CreateSubdivisionStream(MeshValueKind::Float, Describe("height"));
    PolygonMeshStreamDesc_t linked = Describe("value");
    linked.subdivisionStream = id;
    table.CreateStream(MeshValueKind::Float, linked);
    for (int level : levels) {
        const int corner = table.AddElement(HalfEdgeHandle_t());
        // The level comes first because it sizes the patch. A side has 2^(level - 1) + 1 points:
        // levels 1, 2, 3 and 5 give 4, 9, 25 and 289 points, and level 0 gives none.
        table.SetSubdivisionLevel(corner, level);
        std::ranges::fill(table.GetPatch<float>(id, corner), 10 * float(corner));
    }
    return table;
}

// Finds the stream by name, as its slot depends on how the table was made.
CUtlVector<float> Heights(const CPolygonMeshFaceVertexStreamTable& table, int corner) {
    return ToVector(table.GetPatch<float>(table.GetSubdivisionLayout().FindStream("height", 0), corner));
}

// Maps have thousands of them.
TEST(StreamTable, StreamsThatAMeshDoesNotHaveTakeNoMemory) { EXPECT_LT(sizeof(CPolygonMesh), 2500u); }

} // namespace

TEST(Subdivision, LevelsResampleThePatch) {
    CPolygonMeshFaceVertexStreamTable table = MakeCorners({0, 1});
    const auto id = table.GetSubdivisionLayout().FindStream("height", 0);
    EXPECT_TRUE(Heights(table, 0).IsEmpty());
    // Two rows of two points, 0 4 and 8 12. At level 2 the new points lie halfway: 0 2 4, then 4 6
    // 8, then 8 10 12.
    std::ranges::copy(std::array{0, 4, 8, 12}, table.GetPatch<float>(id, 1).begin());
    table.SetSubdivisionLevel(1, 2);
    EXPECT_EQ(Heights(table, 1), (CUtlVector<float>{0, 2, 4, 4, 6, 8, 8, 10, 12}));
    table.SetSubdivisionLevel(1, 5);
    EXPECT_EQ(Heights(table, 1).Count(), 289);
    // Five is the highest level; asking for more leaves the corner at five.
    table.SetSubdivisionLevel(1, 6);
    EXPECT_EQ(table.GetSubdivisionLevel(1), 5);
    // The four corner points of a patch belong to every level, so going down from 289 points
    // brings back the first four values.
    table.SetSubdivisionLevel(1, 1);
    EXPECT_EQ(Heights(table, 1), (CUtlVector<float>{0, 4, 8, 12}));
    EXPECT_EQ(table.GetSubdividedCount(), 1);
    // Resetting drops the level and the patch along with the plain values.
    table.ResetElement(1);
    EXPECT_EQ(table.GetSubdividedCount(), 0);
    EXPECT_TRUE(Heights(table, 1).IsEmpty());
}

TEST(Subdivision, PatchesFollowTheirCorners) {
    CPolygonMeshFaceVertexStreamTable table = MakeCorners({1, 2, 0, 3});
    // Taken before the edits, to show that tables do not share their patches and to serve as a
    // source below.
    const CPolygonMeshFaceVertexStreamTable copy = table;
    // The patches have 4, 9, 0 and 25 points. Element 3 moves into place 0, so its 25 points of 30
    // must move along, although the patch there had another size.
    EXPECT_TRUE(table.RemoveElement(0));
    EXPECT_EQ(Heights(table, 0), CUtlVector<float>(25, 30)) << "the last corner fills the gap";
    EXPECT_EQ(Heights(copy, 0), CUtlVector<float>(4, 0));
    // The target comes first: corner 1 gives up its nine points for the 25 of corner 0.
    EXPECT_TRUE(table.CopyElement(1, 0));
    EXPECT_EQ(Heights(table, 1), CUtlVector<float>(25, 30));
    EXPECT_TRUE(table.CopyElementFrom(0, copy, 1));
    EXPECT_EQ(Heights(table, 0), CUtlVector<float>(9, 10));
    // Three corners are left, with levels 2, 3 and 0.
    EXPECT_EQ(table.GetSubdividedCount(), 2);

    // The other mesh has the stream in another slot, and so its link leads there.
    EXPECT_TRUE(table.Append(MakeCorners({0, 1}, "width")));
    // The two appended corners become 3 and 4. The second one has level 1 and the value 10, and
    // must be found through this table's slot.
    EXPECT_EQ(Heights(table, 4), CUtlVector<float>(4, 10));
    EXPECT_EQ(table.GetSubdividedCount(), 3);
    table.ClearElements();
    EXPECT_EQ(table.GetSubdividedCount(), 0);
    EXPECT_EQ(table.GetElementCount(), 0);
}
