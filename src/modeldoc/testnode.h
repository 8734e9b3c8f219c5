/*
 * Declares an enum, a structure and a node that holds this structure both singly and in an array.
 * The structure's fields are marked notStored and reach documents through SaveMembers and
 * LoadMembers, while the node's own fields carry no such mark. Both field lists also give the
 * keys, labels and choices by which editors show the members.
 */
#pragma once
// A node type without any effect, with a member of every kind: an example, and what tests of editors work on.

#include "mathlib/decl_types.h"
#include "modeldoc/node.h"

// The rows are used twice, by ENUM below and by ENUM_ROWS in testnode.cpp, so a new value is added
// here alone. Because letter case doesn't count there, "hullpermesh" in a document gives
// HullPerMesh.
#define TEST_ENUM_VALUES(ROW)                                                                                          \
    ROW(SingleHull, 0, "Single Hull", "")                                                                              \
    ROW(HullPerMesh, 1, "Hull Per Mesh", "")                                                                           \
    ROW(HullPerElement, 2, "Hull Per Element", "")
ENUM(ModelDocTestEnum_t, int32_t, TEST_ENUM_VALUES)

// Documents know its members by their C++ names, editors by their keys.
struct CModelDocTestStruct {
    // Belongs to m_NoMemberIntB, whose field refers to it by address.
    static const ToolAttrHooks kThreeChoices;

    // A new field with notStored reaches documents only when its C++ name is also added to the
    // list in testnode.cpp. The tests count the eight attributes that these fields make, so that
    // number changes with them.
    FIELDS(CModelDocTestStruct)
    FIELD(int, m_Int, 7, .key = "int", .label = "Integer", .help = "help text for Integer!", .notStored = true)
    FIELD(CUtlString, m_Str, {}, .key = "str", .label = "String", .help = "help text for String!", .notStored = true)
    FIELD(CUtlString, m_MeshName, {}, .key = "MeshName", .label = "MeshName", .help = "help text for MeshName!",
          .notStored = true, .editor = EDIT_SOURCE_FILE)
    FIELD(ModelDocTestEnum_t, m_TestEnum, {}, .key = "test_enum", .label = "Test Enum",
          .help = "help text for Test Enum!", .notStored = true)
    FIELD(CUtlVector<int>, m_IntArray, {}, .key = "IntArray", .label = "Array of Int",
          .help = "help text for Array of Int!", .notStored = true)
    FIELD(CUtlVector<ModelDocTestEnum_t>, m_EnumArray, {}, .key = "enum_array", .label = "Array of Enum",
          .help = "help text for Array of Enum!", .notStored = true, .editor = EDIT_CHOICES)
    FIELD(int, m_NoMemberIntA, 5, .key = "no_member_int_a", .label = "Non-member integer A",
          .help = "An integer value attribute that is not directly associated with a member variable",
          .notStored = true, .min = 1, .max = 10)
    FIELD(int, m_NoMemberIntB, 0, .key = "no_member_int_b", .label = "Non-member integer B",
          .help = "Another integer value attribute that is not directly associated with a member variable",
          .notStored = true, .editor = EDIT_CHOICES, .hooks = &kThreeChoices)
    END_FIELDS

    void SaveMembers(CKV3TransferSaveContext& context) const;
    // Touches just the members in the list of names; the others keep what they had before the
    // call.
    void LoadMembers(CKV3TransferLoadContext& context); // what is missing becomes 0 or empty
};

class CModelDocTestNode final : public CModelDocNode {
public:
    // Gives the elements of m_IntChoiceArray their choices, which are shown as "zero" and "one"
    // and stand for 0 and 1.
    static const ToolAttrHooks kZeroAndOne;

    // Documents hold these members under their keys, as in EnumArray for m_EnumArray, so changing
    // a key makes existing documents lose the value.
    FIELDS(CModelDocTestNode)
    FIELD(Vector, m_vTranslation, {}, .key = "translation", .label = "Translation",
          .help = "help text for Translation!")
    FIELD(CUtlVector<int>, m_IntArray, {}, .key = "IntArray", .label = "Array of Int",
          .help = "help text for Array of Int!")
    FIELD(CUtlVector<ModelDocTestEnum_t>, m_EnumArray, {}, .key = "EnumArray", .label = "Array of Enum",
          .help = "help text for Array of Enum!", .editor = EDIT_CHOICES)
    FIELD(CUtlVector<int>, m_IntChoiceArray, {}, .key = "IntChoiceArray", .label = "Int Choice Array",
          .help = "help text for Int Choice Array!", .editor = EDIT_CHOICES, .hooks = &kZeroAndOne)
    FIELD(CUtlVector<CUtlVector<CUtlString>>, m_StringArrayArray, {}, .key = "StringArrayArray",
          .label = "Array of Array of String", .help = "help text for Array of Array of String!")
    FIELD(CModelDocTestStruct, m_EmbeddedStruct, {}, .key = "EmbeddedStruct", .label = "Embedded Struct",
          .help = "help text for EmbeddedStruct!")
    FIELD(CUtlVector<CModelDocTestStruct>, m_StructArray, {}, .key = "StructArray", .label = "Struct Array",
          .help = "help text for Struct Array!")
    END_FIELDS
};
