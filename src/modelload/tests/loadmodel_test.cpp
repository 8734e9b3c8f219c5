#include "modeldoc/errorlist.h"
#include "modeldoc/tests/testdocument.h"
#include "modelimport/modelimport.h"
#include "modelload/loadedmodel.h"

namespace {

constexpr char kTriangle[] = R"(version 1
nodes
0 "hip" -1
1 "arm" 0
end
skeleton
time 0
0 1 0 0 0 0 0
1 0 0 5 0 0 0
end
triangles
materials/wood.kmat
1 0 0 0 0 0 1 0 0
1 10 0 0 0 0 1 1 0
1 10 20 0 0 0 1 1 1
end
)";

using LoadModelTest = ModelDocTest;

} // namespace

TEST_F(LoadModelTest, ADocumentBecomesAModelWithMeshesBonesAndMaterials) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CModelDoc document;
    CUtlString error;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"(
        { _class = "RenderMeshList" children = [
            { _class = "RenderMeshFile" name = "body" filename = "models/triangle.smd" import_scale = 2.0 },
            { _class = "RenderMeshFile" name = "hidden" filename = "models/none.smd" disabled = true } ] },
        { _class = "Skeleton" children = [ { _class = "Bone" name = "hip" origin = [ 2.0, 0.0, 0.0 ] children = [
            { _class = "DefineBone" name = "tail" parent_bone = "arm" origin = [ 0.0, 3.0, 0.0 ] } ] } ] },
        { _class = "MaterialGroupList" children = [ { _class = "MaterialGroup" name = "winter"
            remaps = [ { from = "materials/wood.kmat" to = "materials/snow.kmat" } ] } ] })"),
                                      &error))
        << error;
    document.ClearModified();
    const std::string before = SaveModelText(document);

    CModelDocErrorList errors;
    const auto loaded = LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors);
    ASSERT_TRUE(loaded) << errors.m_Errors[0].m_Text;
    EXPECT_EQ(SaveModelText(document), before);
    EXPECT_FALSE(document.IsModified());
    EXPECT_EQ(loaded->m_Dependencies, CUtlVector<CUtlString>{"models/triangle.smd"});

    const CModel& model = loaded->m_Model;
    ASSERT_EQ(model.m_Meshes.Count(), 1);
    ASSERT_EQ(loaded->m_Meshes.Count(), 1);
    EXPECT_EQ(loaded->m_Meshes[0]->m_Faces.Count(), 1);
    EXPECT_STREQ(model.GetRenderMeshName(0), "body");
    EXPECT_EQ(model.GetRenderMesh(0)->GetBounds().m_vMaxBounds, Vector(20, 40, 0));

    EXPECT_EQ(model.GetNumBones(), 3);
    const auto getPlace = [&](const char* bone) {
        return model.GetBindModelTransform({}, model.FindBoneIndex(bone)).position;
    };
    EXPECT_EQ(getPlace("arm"), Vector(2, 0, 10));
    EXPECT_EQ(getPlace("tail"), Vector(2, 3, 10));

    ASSERT_EQ(model.m_MaterialGroups.Count(), 2);
    EXPECT_STREQ(model.m_MaterialGroups[0].m_materials[0].GetName(), "materials/wood.kmat");
    EXPECT_STREQ(model.m_MaterialGroups[1].m_materials[0].GetName(), "materials/snow.kmat");
}

TEST_F(LoadModelTest, AMeshFileThatIsMissingIsAnError) {
    const TestWorkspace workspace{{"content/village/models/triangle.smd", kTriangle}};
    CModelDoc document;
    ASSERT_TRUE(document.LoadFromText(ModelText(R"({ _class = "RenderMeshList" children = [
        { _class = "RenderMeshFile" name = "body" filename = "models/none.smd" } ] })")));
    CModelDocErrorList errors;
    EXPECT_FALSE(LoadModel(document, "models/triangle.kmdl", GetMeshFileLoader(), errors));
    ASSERT_EQ(errors.m_Errors.Count(), 1);
    EXPECT_NE(errors.m_Errors[0].m_Text.find("models/none.smd"), CUtlString::npos);
}
