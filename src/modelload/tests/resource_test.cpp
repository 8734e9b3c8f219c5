/*
 * Loads resources by path through the resource system, as a host does, instead of calling the
 * loader directly. The library's classes are registered before the first lookup. One model is then
 * followed from load to release, with a model that can't load and a material tried in between.
 */
#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "modeldata/resourcedata.h"
#include "modeldoc/gamedata/attachments.h"
#include "morv0_perproject/schemainstall.h"
#include "testmodel.h"

extern const ClassList g_ModelLoadClasses;

using ModelResourceTest = ModelDocTest;

TEST_F(ModelResourceTest, AHostLoadsModelsByTheirClass) {
    TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle},
                            {"content/village/models/crate.kmdl",
                             ModelText(R"({ _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" },
                      { _class = "Attachment" name = "grip" parent_bone = "arm" })")},
                            {"content/village/models/broken.kmdl",
                             ModelText(R"({ _class = "RenderMeshFile" name = "body" filename = "models/none.smd" })")},
                            {"content/village/materials/wood.kmat", "{}"}};
    const SchemaLibrary library[] = {{"modelloadlib", &g_ModelLoadClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, library);

    CStrongHandle<InfoForResourceTypeCModel> crate = g_pResourceSystem->FindOrLoadResource("models/crate.kmdl", "test");
    ASSERT_TRUE(GetResourceData(crate));
    EXPECT_EQ(GetResourceData(crate)->GetNumBones(), 2);
    const auto loaded = FindLoadedModel(crate);
    ASSERT_TRUE(loaded);
    // The record and the handle share one model; neither has a copy.
    EXPECT_EQ(&loaded->m_Model, GetResourceData(crate));
    EXPECT_EQ(loaded->m_Meshes.Count(), 1);

    CUtlVector<ToolAttrStringChoice_t> choices;
    EXPECT_TRUE(GetAttachmentChoices("models/crate.kmdl", choices));
    EXPECT_EQ(choices.Count(), 1);

    // The workspace has no none.smd, so the load gives an empty handle.
    EXPECT_FALSE(g_pResourceSystem->FindOrLoadResource("models/broken.kmdl", "test"));
    const CStrongHandle<InfoForResourceTypeCModel> wood =
        g_pResourceSystem->FindOrLoadResource("materials/wood.kmat", "test");
    // The handle is typed for models but holds a material, so it is valid while both lookups below
    // have to give null.
    EXPECT_TRUE(wood);
    EXPECT_FALSE(GetResourceData(wood)); // no model
    EXPECT_FALSE(FindLoadedModel(wood));

    // Dropping the last strong handle unloads the crate. The variable above is still in scope and
    // doesn't keep it.
    crate = {};
    EXPECT_FALSE(g_pResourceSystem->FindResource("models/crate.kmdl"));
}
