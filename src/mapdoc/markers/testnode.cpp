/*
 * Registers the enum and both test types, and supplies choices numbered by position: in an empty
 * list "Choice C" is 2.
 */
#include "mapdoc/markers/testnode.h"

ENUM_ROWS(MapTestNodeEnum_t, TEST_NODE_VALUES, .anyCase = true)
CLASS(CMapDocTestStruct, void)
CLASS(CMapTestNode, CMapNode)

const ToolAttrHooks g_TestNodeChoices{.choices = [](const void*, CUtlVector<ToolAttrIntChoice_t>& choices) {
    for (const char* name : {"Choice A", "Choice B", "Choice C"}) choices.push_back({choices.Count(), name, {}});
}};
