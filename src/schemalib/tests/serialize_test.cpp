/*
 * Tests loading, saving and copying of whole objects, mostly by parsing a short text into a
 * KeyValues3, loading a sample object from it and checking both the members and the exact error
 * text. Tests that create objects from a `_class` name call RegisterClasses first, since the name
 * is looked up among registered classes. Save tests go the other way or make a round trip, and the
 * last two tests call CopyClass and a vector's function directly, without a document.
 */
#include "schemalib/serialize.h"

#include "morv0/kv3text.h"
#include "sample_classes.h"

#include <gtest/gtest.h>

// A document from its text without the first line.
static KeyValues3 Parse(const char* text) {
    KeyValues3 value;
    CUtlString error;
    // EXPECT rather than ASSERT, which can't be used in a function that returns a value. A bad
    // text marks the test as failed, and the caller still gets a value.
    EXPECT_TRUE(LoadKV3Text_NoHeader(&value, &error, text)) << error;
    return value;
}

TEST(LoadObject, ConvertsWhatDocumentsHold) {
    struct Case {
        const char* stored;
        int asInt;
        const char* report;
    };
    // A number that fits after conversion, like 3.0, brings no report; 3.7 loses its fraction and
    // does. 4294967296 is 2 to the 32nd, whose low 32 bits are all 0, hence the 0.
    const Case cases[] = {
        {"null", 0, ""},
        {"true", 1, ""},
        {"\"12\"", 12, ""},
        {"-5", -5, ""},
        {"3.0", 3, ""},
        {"3.7", 3, "m_nId: Cast of 3.7 loses value information (returning 3)"},
        {"4294967296", 0, "m_nId: Cast of 4294967296 loses value information (returning 0)"},
        {"[ 1 ]", 0, "m_nId: Unsupported KV3 basic type 'array' (8)!"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.stored);
        CPieceNode piece;
        CUtlString report;
        // M_NID must find m_nId although the letter case differs, and the unknown member must
        // leave the report empty.
        std::string text = std::string("{ M_NID = ") + c.stored + ", unknown = 1 }";
        EXPECT_TRUE(LoadObject(piece, Parse(text.c_str()), &report)); // lost digits are no failure
        EXPECT_EQ(piece.m_nId, c.asInt);
        EXPECT_EQ(report, c.report);
    }

    CPieceNode piece;
    KeyValues3 address;
    address.SetMemberUInt("m_nId", 77, KV3SpecificType::Pointer);
    CUtlString report;
    LoadObject(piece, address, &report);
    // A new piece has -1 here, so 0 shows that the loader wrote the member and took neither the 77
    // nor the default.
    EXPECT_EQ(piece.m_nId, 0);
    EXPECT_EQ(report, "m_nId: Pointers cannot be used as numeric values");
}

TEST(LoadObject, ReadsEnumerations) {
    struct Case {
        const char* stored;
        PieceShape_t shape; // exact names, else a number
        PieceSize_t size;   // any case, else the fallback
    };
    // Each text goes into both members. "1" is read as a number by the shape, but the size takes
    // its fallback 7, Large. The number -2 wraps to 254 in the unsigned size, and 9 is kept by
    // both although no row has it.
    const Case cases[] = {
        {"\"Mesh\"", PieceShape_t::Mesh, PieceSize_t::Large},
        {"\"small\"", PieceShape_t(0), PieceSize_t::Small},
        {"\"1\"", PieceShape_t::Ball, PieceSize_t::Large},
        {"-2", PieceShape_t::Mesh, PieceSize_t(254)},
        {"9", PieceShape_t(9), PieceSize_t(9)},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.stored);
        CPieceNode piece;
        LoadObject(piece, Parse((std::string("{ m_nShape = ") + c.stored + ", m_nSize = " + c.stored + " }").c_str()));
        EXPECT_EQ(piece.m_nShape, c.shape);
        EXPECT_EQ(piece.m_nSize, c.size);
    }
    CPieceNode piece;
    piece.m_nShape = PieceShape_t(9);
    KeyValues3 saved;
    ASSERT_TRUE(SaveObject(piece, saved));
    EXPECT_EQ(saved.GetMemberInt("m_nShape"), 9); // no name: a number, which reads back
}

TEST(LoadObject, OnlyMakesClassesThatFitThePointer) {
    RegisterClasses(g_SampleClasses);
    struct Case {
        const char* child;
        const char* error;
    };
    // An empty error stands for a load that succeeds. "Piece" is the name that the CLASS line
    // gives to CPieceNode, so documents use it instead of the C++ name.
    const Case cases[] = {
        {"null", ""},
        {"{ _class = \"Piece\" }", ""},
        {"{ m_nId = 1 }", "m_Children[0]: Tried to load a polymorphic pointer with no '_class' key"},
        {"7", "m_Children[0]: Tried to load a polymorphic pointer with no '_class' key"},
        {"{ _class = \"CBaseNode\" }",
         "m_Children[0]: Failed to allocate an instance of class 'CBaseNode'"},                             // abstract
        {"{ _class = \"CPieceId\" }", "m_Children[0]: Failed to allocate an instance of class 'CPieceId'"}, // unrelated
        {"{ _class = \"Nobody\" }", "m_Children[0]: Failed to allocate an instance of class 'Nobody'"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.child);
        CGroupNode group;
        CUtlString error;
        std::string text = std::string("{ m_Children = [ ") + c.child + " ] }";
        EXPECT_EQ(LoadObject(group, Parse(text.c_str()), &error), !*c.error);
        EXPECT_EQ(error, c.error);
        // A child that could not be made still takes its place in the vector, as null, so the
        // count is 1 in failing cases too.
        ASSERT_EQ(group.m_Children.Count(), 1);
        // The closing quote belongs to the search: it matches "Piece" but not "CPieceId". Only
        // that one case yields an object.
        EXPECT_EQ(group.m_Children[0] != nullptr, std::string_view(c.child).find("Piece\"") != std::string_view::npos);
    }
}

TEST(LoadObject, MakesNewObjects) {
    RegisterClasses(g_SampleClasses);
    CGroupNode group;
    group.m_nId = 5;
    group.m_nWatched = 7;
    KeyValues3 value;
    // CGroupNode is declared with `storesClassName`, so the saved table carries the `_class` that
    // LoadNewObject needs to choose a class.
    ASSERT_TRUE(SaveObject(group, value));
    CKV3TransferLoadContext context;
    std::unique_ptr<CBaseNode> loaded = LoadNewObject<CBaseNode>(value, context);
    ASSERT_TRUE(loaded) << context.m_ErrorText;
    EXPECT_EQ(loaded->m_nId, 5);
    // The result points to the CBaseNode part, which lies behind IWatcher in the object.
    // dynamic_cast finds the whole group again, and the 7 has come through the "watched" hooks.
    EXPECT_EQ(dynamic_cast<CGroupNode&>(*loaded).m_nWatched, 7);
    // The child 1 has no `_class`, and that one error makes the whole result null instead of a
    // group with a gap.
    EXPECT_FALSE(LoadNewObject<CBaseNode>(Parse("{ _class = \"CGroupNode\", m_Children = [ 1 ] }"), context));
}

TEST(LoadObject, MissingMembersMayMeanNull) {
    CPieceHandle handle;
    // 3 is not the default of m_id, so the 0xffffffff below shows that a missing member is reset
    // to its default rather than left as it was.
    CPieceId id{.m_id = 3};
    LoadObject(handle, Parse("{}"));
    LoadObject(id, Parse("{}"));
    EXPECT_EQ(handle.m_Value, 0);
    EXPECT_EQ(id.m_id, 0xffffffff);
}

TEST(LoadObject, ReadsBothFormsOfMaps) {
    CPieceNode piece;
    LoadObject(piece,
               Parse("{ m_ByName = [ { key = \"a\", value = 1 }, { key = \"b\" }, { key = \"a\", value = 2 } ] }"));
    EXPECT_EQ(piece.m_ByName, (std::map<CUtlString, int>{{"a", 2}})); // no value: skipped; twice: the last counts
    // In the table form, member names are the keys and keep their letter case.
    LoadObject(piece, Parse("{ m_ByName = { B = 1, a = 2 } }"));
    EXPECT_EQ(piece.m_ByName, (std::map<CUtlString, int>{{"B", 1}, {"a", 2}}));
    // A plain number is neither form, and it empties the map that held two entries until now.
    LoadObject(piece, Parse("{ m_ByName = 3 }"));
    EXPECT_TRUE(piece.m_ByName.empty());

    // One wrong letter, and the next save would drop the value.
    CUtlString error;
    // Unlike the entry for "b" above, this one has a second member beside its key, so the load
    // must fail and name the entry by its index.
    EXPECT_FALSE(LoadObject(piece, Parse("{ m_ByName = [ { key = \"a\", valve = 1 } ] }"), &error));
    EXPECT_NE(error.find("Entry 0 of a map has no 'value'"), error.npos) << error;
}

TEST(LoadObject, ResolvesResourcesThroughTheContext) {
    struct Service : IKV3TransferInterface_ResourceLoad {
        bool LoadResource(CKV3TransferLoadContext&, const KeyValues3* value, uint64_t type, void* handle) override {
            // The first character sits in the lowest byte: k is 0x6b, m 0x6d, a 0x61 and t 0x74.
            EXPECT_EQ(type, 0x74616d6bu); // "kmat"
            static_cast<MaterialHandle*>(handle)->loaded = value->GetString();
            return true;
        }
    } service;
    CKV3TransferLoadContext context;
    // The context keeps a void*, which has to be turned back into the very type it was made from.
    // So the service is converted to the interface before its address is stored.
    context.AddInterface(TransferInterfaceID("RESL"), static_cast<IKV3TransferInterface_ResourceLoad*>(&service));
    CPieceNode piece;
    EXPECT_TRUE(LoadObject(piece, Parse("{ m_Material = resource:\"a.kmat\" }"), context));
    EXPECT_EQ(piece.m_Material.loaded, "a.kmat");
}

TEST(LoadObject, ReadsWholeFiles) {
    CPieceId id;
    CUtlString error;
    // Unlike Parse, this entry point takes a text with its header line.
    EXPECT_TRUE(LoadObjectFromText(id,
                                   "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                                   "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n{ m_id = 7 }",
                                   &error))
        << error;
    EXPECT_EQ(id.m_id, 7u);
    EXPECT_FALSE(LoadObjectFromText(id, "{", &error));
    EXPECT_NE(error, "");
}

TEST(SaveObject, KeepsKeysThatDifferInLetterCase) {
    CPieceNode piece, loaded;
    piece.m_ByName = {{"a", 1}, {"A", 2}}; // one member in a table
    KeyValues3 value;
    CUtlString error;
    EXPECT_TRUE(SaveObject(piece, value, &error)) << error;
    EXPECT_TRUE(LoadObject(loaded, value, &error)) << error;
    EXPECT_EQ(loaded.m_ByName, piece.m_ByName);
}

TEST(SaveObject, ReportsMembersThatAreThereAlready) {
    KeyValues3 table = Parse("{ m_id = 1 }");
    CKV3TransferSaveContext context;
    // SaveClass writes into the context's current table, so one has to be pushed. This one already
    // holds m_id, which AddSavedMember reports and sets to null before the 9 is written.
    context.PushObject(&table);
    SaveClass(std::make_unique<CPieceId>(CPieceId{.m_id = 9}).get(), CPieceId::s_classInfo, context);
    EXPECT_EQ(context.m_ErrorText, "Double-save to Member 'm_id'");
    EXPECT_EQ(table.GetMemberInt("m_id"), 9);
}

TEST(SaveObject, StopsAtSixtyFourLevels) {
    // Loading the saved tree back creates every child from its class name.
    RegisterClasses(g_SampleClasses);
    auto nested = [](int levels) {
        CSmartPtr<CGroupNode> outermost(new CGroupNode);
        CGroupNode* innermost = outermost.Get();
        // Starts at 1 because the outermost group is the first level: nested(3) makes two
        // children, one inside the other. `innermost` can be a plain pointer, as the parent's
        // m_Children keeps the child alive.
        for (int i = 1; i < levels; ++i) {
            auto* child = new CGroupNode;
            innermost->m_Children.push_back(child);
            innermost = child;
        }
        return outermost;
    };
    KeyValues3 value;
    CUtlString error;
    // 63 levels are the most that pass, since objects must nest less deep than kMaxObjectDepth,
    // which is 64.
    EXPECT_TRUE(SaveObject(*nested(63), value, &error)) << error;
    CGroupNode loaded;
    EXPECT_TRUE(LoadObject(loaded, value, &error)) << error;
    EXPECT_TRUE(ObjectsAreEqual(loaded, *nested(63)));

    EXPECT_FALSE(SaveObject(*nested(64), value, &error));
    EXPECT_EQ(error, "Stack depth limit hit (64)");
}

// Has one number and a coarser view of it. Were "kilograms" copied after m_nGrams, 2500 would be
// read as 2 and written back as 2000; `notCopied` prevents that.
struct CScale {
    FIELDS(CScale)
    FIELD(int, m_nGrams)
    PROP(int, "kilograms", GetKilograms, SetKilograms, .notStored = true, .notCopied = true)
    END_FIELDS
    int GetKilograms() const { return m_nGrams / 1000; }
    void SetKilograms(int kilograms) { m_nGrams = kilograms * 1000; }
};
CLASS(CScale, void)

TEST(CopyClass, LeavesOutWhatOnlyShowsOtherMembers) {
    CScale scale, copy;
    scale.m_nGrams = 2500;
    CopyClass(&copy, &scale, CScale::s_classInfo);
    EXPECT_EQ(copy.m_nGrams, 2500);
}

TEST(VectorFunction, InsertsAndRemovesInOrder) {
    CUtlVector<int> numbers{1, 2, 3, 4};
    VectorFunction function = TypeOf<CUtlVector<int>>::type.vector;
    // Two new zeros go in before index 1. Removing 3 elements from index 2 then takes out 0, 2 and
    // 3, and the swap exchanges the outer two of what is left.
    function(VECTOR_INSERT, &numbers, 1, 2);
    EXPECT_EQ(numbers, (std::vector{1, 0, 0, 2, 3, 4}));
    function(VECTOR_REMOVE, &numbers, 2, 3);
    EXPECT_EQ(numbers, (std::vector{1, 0, 4}));
    function(VECTOR_SWAP, &numbers, 0, 2);
    EXPECT_EQ(numbers, (std::vector{4, 0, 1}));
    // 7 is one past VECTOR_RESIZE, and an unknown operation answers with -1 instead of null.
    EXPECT_EQ(function(7, &numbers, 0, 0), reinterpret_cast<void*>(-1));
}
