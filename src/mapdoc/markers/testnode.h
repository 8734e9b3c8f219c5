/*
 * Declares an enum, a struct and a node whose fields range from plain values, choices and a
 * resource name to nested arrays and structs. CMapTestNode holds CMapDocTestStruct once embedded
 * and once in an array, so the struct's fields can be tried at both depths. The integer choice
 * fields of both types point to the same g_TestNodeChoices, while the enum fields take their
 * values from the rows below.
 */
#pragma once
// Has a member of every kind that property editors know, so that these can be tried out.

#include "mapdoc/mapnode.h"

// Each row is a name, a number and a label. ENUM here and ENUM_ROWS in the source file both expand
// this list, so a value added here reaches both.
#define TEST_NODE_VALUES(ROW)                                                                                          \
    ROW(SingleHull, 0, "Single Hull") ROW(HullPerMesh, 1, "Hull Per Mesh") ROW(HullPerElement, 2, "Hull Per Element")
ENUM(MapTestNodeEnum_t, int32_t, TEST_NODE_VALUES)

extern const ToolAttrHooks g_TestNodeChoices;

// The defaulted comparison covers each member, so a new field needs a type that can be compared
// too.
struct CMapDocTestStruct {
    // The defaults lie within their ranges: m_Int starts at 7 between 3 and 64, m_Float at 32
    // between 1 and 256.
    FIELDS(CMapDocTestStruct)
    FIELD(CUtlString, m_Str, {}, .key = "str", .label = "String", .help = "help text for String")
    FIELD(int, m_Int, 7, .key = "int", .label = "Integer", .help = "help text for Integer", .min = 3, .max = 64)
    FIELD(int, m_IntChoices, 0, .key = "intChoices", .label = "Integer", .help = "help text for Integer choices",
          .editor = EDIT_CHOICES, .hooks = &g_TestNodeChoices)
    FIELD(float, m_Float, 32, .key = "float", .label = "Radius", .help = "help text for Float", .min = 1, .max = 256)
    FIELD(CUtlString, m_MaterialName, {}, .key = "materialName", .label = "Material Name",
          .help = "help text for material name", .editor = EDIT_RESOURCE, .editorArgument = "kmat")
    FIELD(CUtlString, m_EntityName, {}, .key = "entityName", .label = "Lighting Origin", .metadata = {{"fgd_type", 1}})
    FIELD(MapTestNodeEnum_t, m_TestEnum, MapTestNodeEnum_t::SingleHull, .key = "test_enum", .label = "Test Enum",
          .help = "help text for Test Enum!", .editor = EDIT_CHOICES)
    FIELD(CUtlVector<int>, m_IntArray, {}, .key = "IntArray", .label = "Array of Int",
          .help = "help text for Array of Int!")
    FIELD(CUtlVector<MapTestNodeEnum_t>, m_EnumArray, {}, .key = "enum_array", .label = "Array of Enum",
          .help = "help text for Array of Enum!", .editor = EDIT_CHOICES)
    END_FIELDS
    bool operator==(const CMapDocTestStruct&) const = default;
};

class CMapTestNode : public CMapNode {
public:
    // m_TintColor is also what GetRenderColor returns; it starts as opaque white.
    FIELDS(CMapTestNode)
    FIELD(Color, m_TintColor, Color(255, 255, 255, 255), .key = "tintColor", .label = "Color",
          .metadata = {{"allow_linking", 1}})
    FIELD(CUtlVector<int>, m_IntArray, {}, .key = "IntArray", .label = "Array of Int",
          .help = "help text for Array of Int!")
    FIELD(CUtlVector<MapTestNodeEnum_t>, m_EnumArray, {}, .key = "EnumArray", .label = "Array of Enum",
          .help = "help text for Array of Enum!", .editor = EDIT_CHOICES)
    FIELD(CUtlVector<int>, m_IntChoiceArray, {}, .key = "IntChoiceArray", .label = "Int Choice Array",
          .help = "help text for Int Choice Array!", .editor = EDIT_CHOICES, .hooks = &g_TestNodeChoices)
    FIELD(CUtlVector<CUtlVector<CUtlString>>, m_StringArrayArray, {}, .key = "StringArrayArray",
          .label = "Array of Array of String", .help = "help text for Array of Array of String!")
    FIELD(CMapDocTestStruct, m_EmbeddedStruct, {}, .key = "EmbeddedStruct", .label = "Embedded Struct",
          .help = "help text for EmbeddedStruct!", .metadata = {{"auto_expand", 1}})
    FIELD(CUtlVector<CMapDocTestStruct>, m_StructArray, {}, .key = "StructArray", .label = "Struct Array",
          .help = "help text for Struct Array!")
    END_FIELDS

    Color GetRenderColor() const override { return m_TintColor; }
};
