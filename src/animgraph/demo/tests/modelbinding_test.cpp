/*
 * Checks that a model binding saves its graph data together with the name of its class, and that
 * loading either restores the graph or leaves the pointer null, with an error where the document
 * is wrong.
 */
#include "animgraph/graphinstance.h"
#include "morv0/kv3text.h"
#include "schemalib/class_list.h"
#include "schemalib/serialize.h"

#include <gtest/gtest.h>

extern const ClassList g_AnimGraphClasses;

TEST(ModelBinding, HoldsTheGraphOfItsDocument) {
    RegisterClasses(g_AnimGraphClasses);
    CAnimGraphModelBinding binding;
    binding.m_modelName = "models/guard.kmdl";
    binding.m_pSharedData = new CAnimUpdateSharedData;
    KeyValues3 value;
    ASSERT_TRUE(SaveObject(binding, value));
    EXPECT_STREQ(value.FindMember("m_pSharedData")->FindMember("_class")->GetString(), "CAnimUpdateSharedData");

    struct Case {
        const char *text, *error;
    } cases[] = {
        {"{ }", ""},
        {"{ m_pSharedData = null }", ""},
        {"{ m_pSharedData = \"graph\" }", "Tried to load a polymorphic pointer with no '_class' key"},
        {"{ m_pSharedData = { } }", "Tried to load a polymorphic pointer with no '_class' key"},
        {"{ m_pSharedData = { _class = \"Nobody\" } }", "Failed to allocate an instance of class 'Nobody'"},
        {"{ m_pSharedData = { _class = \"CAnimSkeleton\" } }",
         "Failed to allocate an instance of class 'CAnimSkeleton'"}, // no graph
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        // Loads the good document again first, so that each case starts with a graph in place. The
        // null check below then proves that the case cleared it, even when its text leaves the
        // member out or fails to load.
        ASSERT_TRUE(LoadObject(binding, value));
        EXPECT_TRUE(binding.m_pSharedData);
        CUtlString error;
        KeyValues3 document;
        ASSERT_TRUE(LoadKV3Text_NoHeader(&document, &error, c.text));
        EXPECT_EQ(LoadObject(binding, document, &error), !*c.error);
        EXPECT_FALSE(binding.m_pSharedData);
        // An empty expected error is found in any string, so this tells something only for the
        // cases that fail.
        EXPECT_NE(std::string_view(error).find(c.error), std::string_view::npos) << error;
    }
}
