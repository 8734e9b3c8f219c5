/*
 * Checks the library's class list as a whole. One test runs the common class checks on nearly
 * every listed class against classes.kv3, and the other registers the list with the schema system
 * and reads back the metadata of a few fields.
 */
#include "iface/globals.h"
#include "morv0_perproject/schemainstall.h"
#include "schemalib/classinfo.h"
#include "schemalib/testing/all_classes.h"
#include "standin/testworkspace.h"

#include <algorithm>

extern const ClassList g_AnimGraphDocClasses;

TEST(AnimGraphDoc, AllClasses) {
    // A copy, because the list is constant and two rows have to come out of it.
    std::vector<ClassListRow> rows(g_AnimGraphDocClasses.classes.begin(), g_AnimGraphDocClasses.classes.end());
    std::erase_if(rows, [](const ClassListRow& row) {
        return row.name == std::string_view("CAnimGraphDoc_GroupNode") ||        // mends the ids of its boundary nodes
               row.name == std::string_view("CAnimGraphDoc_MotionMatchingNode"); // has a test of its own
    });
    // Nodes get the ids of their places, and tag managers drop empty places.
    TestAllClasses({rows, g_AnimGraphDocClasses.enums},
                   "classes.kv3",
                   {"m_id", "m_seed", "m_nRandomSeed"},
                   {"CAnimGraphDoc_Graph",
                    "CAnimGraphDoc_GraphMotionItem",
                    "CAnimGraphDoc_MotionItemGroup",
                    "CAnimGraphDoc_MotionNodeManager",
                    "CAnimGraphDoc_NodeManager",
                    "CAnimGraphDoc_SubGraph",
                    "CAnimGraphDoc_TagManager"});
}

TEST(AnimGraphDoc, TheHostKnowsWhatEditorsNeed) {
    TestWorkspace workspace({});
    const SchemaLibrary library[] = {{"animgraphdoclib", &g_AnimGraphDocClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, library);
    // The classes are registered under the library's name but looked up in the scope of this
    // module.
    ISchemaSystemTypeScope& scope = *g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    struct Case {
        const char *type, *member, *metadata, *value;
    } cases[] = {
        {"CAnimGraphDoc_SubGraphNode", "m_subGraphFilename", "MPropertyAttributeEditor", "AssetBrowse( ksubgrph )"},
        {"CAnimGraphDoc_Node", "m_networkMode", "MPropertyFriendlyName", "Network Mode"},
        {"CAnimGraphDoc_ClipData", "m_clipName", "MPropertyAttributeChoiceName", "Sequence"},
    };
    // Each case goes from class to field to metadata. The ASSERT lines end the test before a null
    // class, the end of the field list or a null value would be used.
    for (const Case& c : cases) {
        // Names the field in a failure, since the cases share the lines below.
        SCOPED_TRACE(c.member);
        const CSchemaClassInfo* info = scope.FindClass(c.type);
        ASSERT_TRUE(info);
        auto field = std::ranges::find(info->m_Fields, std::string_view(c.member), &SchemaClassField_t::m_pName);
        ASSERT_NE(field, info->m_Fields.end());
        // The metadata value is the address of a string pointer, not the string itself, hence the
        // second indirection in the comparison.
        auto* value = static_cast<const char* const*>(FindSchemaMetadataValue(field->m_Metadata, c.metadata));
        ASSERT_TRUE(value);
        EXPECT_STREQ(*value, c.value);
    }
}
