#pragma once
// What tests of model documents and of node types share.

#include "modeldoc/modeldoc.h"
#include "schemalib/testing/change_object.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

// The tests' game has every feature, and so every type of nodes.
class ModelDocTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        if (IsModelDocLibInitialized()) return;
        const TestWorkspace workspace({{"gameinfo.gi", R"("GameInfo" { "mods" { "a" "" } "ModelDoc" { "features"
            "animgraph;modelconfig;econitems;editorconfig;acl;gamepreview;animgraph_compatibility_check;trel" } })"}});
        InitModelDocLib();
    }
};

inline std::string SaveModelText(const CModelDoc& document) {
    std::string text;
    CUtlString error;
    EXPECT_TRUE(document.SaveToText(&text, &error)) << error;
    return text;
}

// A document with these nodes below the root, as they stand in a file.
inline std::string ModelText(const std::string& children) {
    return CUtlString::CreateFormatted("<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                                       "format:modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e} -->\n"
                                       "{ rootNode = { _class = \"RootNode\" children = [ %s ] } }\n",
                                       children.c_str());
}

// Makes a node of every type that the test program has, gives each declared member another value, and expects it to
// survive saving, loading, copying and undo.
inline void TestAllModelNodeTypes() {
    const ClassList noClasses{};
    for (const ModelDocNodeTypeInfo_t* type : GetModelDocNodeTypes()) {
        SCOPED_TRACE(type->name);
        if (type->kind == MODELDOC_ABSTRACT) continue;
        CModelDoc document;
        CModelDocNode* node =
            type->kind == MODELDOC_SINGLETON
                ? document.FindSingletonNode(type->GetClassID())
                : document.CreateNode(type->GetClassID(), "tested", document.FindSingletonNode("ScratchArea"));
        ASSERT_TRUE(node);
        const std::string fresh = SaveModelText(document);
        document.BeginUndoGroup("Change");
        node->MarkModified();
        ObjectRef object(*node);
        ObjectChanger(noClasses).ChangeObject(object.object, *object.info);
        const std::string changed = SaveModelText(document);

        CModelDoc loaded(MODELDOC_NO_UNDO);
        CUtlString error;
        EXPECT_TRUE(loaded.LoadFromText(changed, &error)) << error;
        EXPECT_EQ(SaveModelText(loaded), changed) << "after loading";
        EXPECT_EQ(SaveModelText(*document.Clone(MODELDOC_NO_UNDO)), changed) << "after copying";
        EXPECT_TRUE(document.Undo());
        EXPECT_EQ(SaveModelText(document), fresh) << "after undo";
        EXPECT_TRUE(document.Redo());
        EXPECT_EQ(SaveModelText(document), changed) << "after redo";
    }
}
