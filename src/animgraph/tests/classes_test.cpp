/*
 * Checks what the class tables of the animation graph tell about its types: that the classes pass
 * the common test, that a node's type lists the right bases, and that fields carry the metadata
 * editors read. The last test registers the tables with the schema system first and then looks
 * classes up by name in the scope of the module.
 */
#include "animgraph/nodes/sequence.h"
#include "animgraph/tags/tagtypes.h"
#include "iface/globals.h"
#include "morv0_perproject/schemainstall.h"
#include "schemalib/classinfo.h"
#include "schemalib/testing/all_classes.h"
#include "standin/testworkspace.h"

extern const ClassList g_AnimGraphClasses;

// A new replay has thousands of empty places.
TEST(AnimGraph, AllClasses) { TestAllClasses(g_AnimGraphClasses, "classes.kv3", {"m_frameList"}); }

TEST(AnimGraph, NodesAreNodesAndNothingInBetween) {
    const Reflection::CTypeInfo& type = Reflection::GetTypeInfo<CSequenceUpdateNode>();
    EXPECT_TRUE(type.IsA(Reflection::TypeID("CAnimUpdateNodeBase")));
    // TypeID takes the name as text, so a base that is not in the list can be asked for as well.
    EXPECT_FALSE(type.IsA(Reflection::TypeID("CLeafUpdateNode")));
}

TEST(AnimGraph, TheHostKnowsWhatEditorsNeed) {
    TestWorkspace workspace({});
    const SchemaLibrary library[] = {{"animgraphlib", &g_AnimGraphClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, library);
    ISchemaSystemTypeScope& scope = *g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    struct Case {
        const char *type, *member, *metadata;
        std::string value;
    } cases[] = {
        {"CAudioAnimTag", "m_flVolume", "MPropertyAttributeRange", "0 1"},
        {"CAudioAnimTag", "m_clipName", "MPropertyFriendlyName", "Sound Event"},
        {"CRagdollAnimTag", "m_flDecayDuration", "MPropertyAttributeRange", "-1 1000"},
        {"CFloatAnimParameter", "m_bInterpolate", "MPropertyFriendlyName", "Interpolate"},
        {"CParticleAnimTag", "m_attachmentCP1Type", "MPropertyGroupName", "Attachments"},
        {"CAnimDemoCaptureSettings", "m_baseSequence", "MPropertyAttributeChoiceName", "Sequence"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.member);
        const CSchemaClassInfo* info = scope.FindClass(c.type);
        ASSERT_TRUE(info);
        // The names are compared as text through string_view; two plain pointers would only be
        // equal by chance.
        auto field = std::ranges::find(info->m_Fields, std::string_view(c.member), &SchemaClassField_t::m_pName);
        ASSERT_NE(field, info->m_Fields.end());
        // The metadata holds the address of a string pointer, so the text is one step further
        // away.
        auto* value = static_cast<const char* const*>(FindSchemaMetadataValue(field->m_Metadata, c.metadata));
        ASSERT_TRUE(value);
        EXPECT_EQ(*value, c.value);
    }

    // A body group has options of its own.
    CBodyGroupSetting hat;
    hat.m_BodyGroupName = "hat";
    const CSchemaClassInfo& info = *scope.FindClass("CBodyGroupSetting");
    // Here the metadata leads to a pointer to a function. Called with the setting, it returns the
    // name of the group whose options are wanted.
    auto* groupOf = static_cast<CUtlString (*const*)(const void*)>(
        FindSchemaMetadataValue(info.m_Fields[1].m_Metadata, "MPropertyAttrExtraInfoFn"));
    ASSERT_TRUE(groupOf);
    EXPECT_EQ((*groupOf)(&hat), "hat");
}
