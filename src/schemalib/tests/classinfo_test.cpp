/*
 * Tests the schema descriptions that are made from declared classes and enums: names, flags,
 * metadata, bases, field types and the walk over fields. Most tests use the sample classes; those
 * that need unusual layouts or metadata build or copy a description of their own, so that the
 * shared ones stay as they are.
 */
#include "schemalib/classinfo.h"

#include "iface/globals.h"
#include "sample_classes.h"
#include "schemalib/serialize.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

struct OneLine {
    // clang-format off
    FIELDS(OneLine) FIELD(int, m_nValue, 7) END_FIELDS
    // clang-format on
};
CLASS(OneLine, void)

TEST(SchemaClassInfo, FieldsMayStandInTheLastLine) { EXPECT_EQ(OneLine::s_classInfo.fields.size(), 1u); }

TEST(SchemaClassInfo, DescribesDeclaredClasses) {
    const CSchemaClassInfo& piece = GetSchemaClassInfo(CPieceNode::s_classInfo);
    const CSchemaClassInfo& group = GetSchemaClassInfo(CGroupNode::s_classInfo);
    const CSchemaClassInfo& node = GetSchemaClassInfo(CBaseNode::s_classInfo);
    EXPECT_STREQ(piece.m_pName, "Piece");
    // Only the low byte is compared; higher flags may be set without failing the test.
    EXPECT_EQ(piece.m_nFlags & 0xff, SCHEMA_CLASS_VIRTUAL | SCHEMA_CLASS_CREATABLE);
    EXPECT_EQ(node.m_nFlags & 0xff, SCHEMA_CLASS_VIRTUAL | SCHEMA_CLASS_ABSTRACT);
    EXPECT_EQ(GetSchemaClassInfo(CPieceId::s_classInfo).m_nFlags & 0xff, SCHEMA_CLASS_PLAIN | SCHEMA_CLASS_CREATABLE);
    EXPECT_EQ(*static_cast<const int64_t*>(FindSchemaMetadataValue(piece.m_Metadata, "MKDataNodeType")), 1);
    EXPECT_TRUE(HasSchemaMetadata(piece.m_Metadata, "MKDataRoot"));
    using GetDefaults = const KeyValues3* (*)();
    // The metadata value is the address of a function pointer, not the function itself, so it is
    // dereferenced once before the call.
    const void* getDefaults = FindSchemaMetadataValue(piece.m_Metadata, "MGetKV3ClassDefaults");
    ASSERT_TRUE(getDefaults);
    // Compares addresses: both ways must lead to the same defaults, not just to equal ones.
    EXPECT_EQ((*static_cast<const GetDefaults*>(getDefaults))(), GetClassDefaults(CPieceNode::s_classInfo));

    EXPECT_TRUE(piece.IsBaseAtZeroOffset(&node));
    EXPECT_FALSE(group.IsBaseAtZeroOffset(&node)); // an interface comes first
    EXPECT_TRUE(group.InheritsThroughFirstBases(&node));
    EXPECT_FALSE(node.InheritsThroughFirstBases(&group));

    CPieceNode object;
    // Starts from a pointer to the base and must find the description of the object's real class.
    EXPECT_EQ(node.DeduceClass(static_cast<CBaseNode*>(&object)), &piece);
    object.m_nInt64 = 5;
    auto* copy = static_cast<CPieceNode*>(piece.CopyInstance(&object));
    EXPECT_EQ(copy->m_nInt64, 5);
    delete copy;
}

TEST(SchemaClassInfo, TypesOfFieldsAreDeclaredWhenItIsInstalled) {
    TestWorkspace workspace({});
    CSchemaClassInfo& piece = GetSchemaClassInfo(CPieceNode::s_classInfo);
    // Has to run before `type` below reads m_pType.
    ResolveFieldTypes(piece, *g_pSchemaSystem->GetTypeScope("sample.dll"));
    auto type = [&](const char* name) {
        // The result of the search isn't tested, so each name asked for must be a field of the
        // class itself.
        return std::ranges::find(piece.m_Fields, std::string_view(name), &SchemaClassField_t::m_pName)->m_pType;
    };
    const char* const expected[][2] = {
        {"m_bVisible", "bool"},
        {"m_nUInt16", "uint16"},
        {"m_flExact", "float64"},
        {"m_vOrigin", "Point"},
        {"m_Color", "Color"},
        {"m_nShape", "PieceShape_t"},
        {"m_pOtherId", "CPieceId*"},
        {"m_Names", "CUtlVector< CUtlVector< CUtlString > >"},
        {"m_Corners", "int32[3]"},
        {"m_ById", "CUtlHashtable< CPieceId, CPieceId >"},
        {"m_Range", "Range"},
        {"m_Token", "uint32"},
    };
    for (auto [field, name] : expected) EXPECT_EQ(type(field)->name, name) << field;
    // The vector's type must carry the very function that the declaration's type has, not another
    // for the same elements.
    EXPECT_EQ(type("m_Ids")->collection, TypeOf<CUtlVector<CPieceId>>::type.vector);
}

TEST(SchemaClassInfo, WalksFieldsWithThoseOfTheBases) {
    const CSchemaClassInfo& group = GetSchemaClassInfo(CGroupNode::s_classInfo);
    auto names = [&](int mode) {
        std::string all;
        for (CSchemaClassFieldIterator it(&group, mode); it.IsValid(); it.Advance())
            all += std::string(it.GetField()->m_pName) + " ";
        return all;
    };
    // Mode 0 gives the class's own fields, 1 adds those of the base behind them, and 4 puts the
    // base's first.
    EXPECT_EQ(names(0), "m_Children ");
    EXPECT_EQ(names(1), "m_Children m_nId m_Name ");
    EXPECT_EQ(names(4), "m_nId m_Name m_Children ");

    CGroupNode object;
    object.m_nId = 12;
    CSchemaClassFieldIterator it(&group, 3);
    // Mode 3 starts with the base's m_nId. The base isn't at offset 0 in this class, so the
    // address is only right if the offset of the base is added to that of the field.
    EXPECT_EQ(*static_cast<int*>(it.GetFieldAddress(&object)), 12);
}

TEST(SchemaClassInfo, SearchesMetadataInBases) {
    const SchemaMetadataEntry_t one[] = {{"One", nullptr}}, two[] = {{"Two", nullptr}};
    CSchemaClassInfo first, second, derived;
    first.m_Metadata = one;
    second.m_Metadata = two;
    const SchemaBaseClass_t bases[] = {{0, &first}, {8, &second}};
    derived.m_Bases = bases;
    // The number says how many direct bases are searched, in order: 0 finds nothing, 1 reaches
    // only `first`, and "Two" needs 2.
    EXPECT_FALSE(derived.HasMetadataInHierarchy("One", 0));
    EXPECT_TRUE(derived.HasMetadataInHierarchy("One", 1));
    EXPECT_FALSE(derived.HasMetadataInHierarchy("Two", 1));
    EXPECT_TRUE(derived.HasMetadataInHierarchy("Two", 2));
    EXPECT_FALSE(derived.HasMetadataInHierarchy("Two", 2, &derived));
    EXPECT_FALSE(derived.IsBaseAtZeroOffset(&second));
}

TEST(SchemaClassInfoDeathTest, MisuseEndsTheProgram) {
    // This style runs the test program anew for each death test, rather than going on in a plain
    // fork.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(GetSchemaClassInfo(CBaseNode::s_classInfo).AllocateInstance(),
                testing::ExitedWithCode(1),
                "Cannot allocate abstract class: CBaseNode");
    // A copy, as the changes below would otherwise reach every user of the shared description.
    CSchemaClassInfo aligned = GetSchemaClassInfo(CPieceId::s_classInfo);
    // 24 isn't a multiple of the alignment 16, and allocation ends the program. With 32, which is
    // twice 16, the same description can be allocated.
    aligned.m_nSize = 24;
    aligned.m_nAlignment = 16;
    aligned.m_nFlags = 0;
    EXPECT_EXIT(aligned.AllocateInstance(), testing::ExitedWithCode(1), "Not safe to 'new' this class");
    aligned.m_nSize = 32;
    delete static_cast<CPieceId*>(aligned.AllocateInstance());
}

TEST(SchemaEnumInfo, FindsAndListsEnumerators) {
    const CSchemaEnumInfo& shapes = GetSchemaEnumInfo(enumInfo_PieceShape_t);
    EXPECT_EQ(shapes.FindEnumeratorByName("Mesh")->m_nValue, -2);
    EXPECT_EQ(shapes.FindEnumeratorByName("mesh"), nullptr);
    EXPECT_STREQ(shapes.FindEnumeratorByValue(1)->m_pName, "Ball");
    const char* text = "Box|";
    // The end is exclusive: two characters give "Bo", which is no enumerator, and three give "Box"
    // without the bar.
    EXPECT_EQ(shapes.FindEnumeratorByNameRange(text, text + 2), nullptr);
    EXPECT_NE(shapes.FindEnumeratorByNameRange(text, text + 3), nullptr);

    SchemaMetadataEntry_t suppressed[] = {{"MPropertySuppressEnumerator", nullptr}};
    // The rows are copied so that one can be marked. `info` refers to this vector, which must live
    // as long as it is used.
    std::vector<SchemaEnumerator_t> rows(shapes.m_Enumerators.begin(), shapes.m_Enumerators.end());
    rows[0].m_Metadata = suppressed;
    CSchemaEnumInfo info;
    info.m_Enumerators = rows;
    CUtlVector<CUtlString> names, labels, help;
    GetSchemaEnumeratorNames(&info, true, &names, &labels, &help);
    EXPECT_EQ(names, (CUtlVector<CUtlString>{"Ball", "Mesh"}));
    // The three lists run in step. Without the suppressed first row, Ball has its own label and
    // help, while Mesh falls back to its name and an empty help text.
    EXPECT_EQ(labels, (CUtlVector<CUtlString>{"Round Ball", "Mesh"}));
    EXPECT_EQ(help, (CUtlVector<CUtlString>{"Rolls", ""}));
}
