/*
 * Tests how nodes that refer to mesh, skeleton and geometry cache files load them, filter their
 * meshes, apply what stands below them and become nodes with data when they are compiled. The
 * files are documents that the tests build in the importer, so nothing is read from disk. Loaded
 * meshes are compared as a short text, and the outcome of PrepareCompile is looked up by name in
 * the document. The importer's count of open files shows whether the loads were released.
 */
#include "importer.h"
#include "meshprocessing/meshtransform.h"
#include "meshprocessing/skinning.h"
#include "modeldoc/meshnodes/bonemodifiers.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modeldoc/meshnodes/skeletons.h"

namespace {

class MeshFiles : public ModelDocTest {
protected:
    // Gives each material that has faces with their count, then the messages. AddMesh names the
    // material after the mesh, so "lid 1 box 2 " means that the lid came with one face and the box
    // with two.
    std::string Load(CModelDocRenderMeshFileBase& file) {
        CPolygonMeshData mesh;
        CModelDocErrorList errors;
        // The messages are dropped here, so a test sees that a load failed but not why.
        if (!file.LoadMesh(m_Importer, mesh, errors)) return "failed";
        std::string text;
        for (int i = 0; i < mesh.GetMaterialCount(); ++i)
            if (const int count = mesh.GetFacesWithMaterial(i).Count())
                text += mesh.GetMaterialName(i) + std::string(" ") + std::to_string(count) + " ";
        return text + GetMessages(errors);
    }

    TestImporter m_Importer;
    CModelDoc m_Document;
};

TEST_F(MeshFiles, FilterTheirMeshes) {
    CModelDoc& file = m_Importer.AddFile("crate.fbx");
    // The meshes have 1, 2 and 3 faces, so that the counts alone tell them apart.
    AddMesh(file, "lid", 1);
    AddMesh(file, "box", 2);
    // Stands for a second mesh that was called "box" in the source too. The filter entry "box"
    // takes out both and gives a warning, while "box1" picks just this one.
    AddMesh(file, "box1", 3)->SetSourceName("box");
    auto* node = m_Document.Create<CModelDocRenderMeshFile>("crate");
    node->SetFileName("crate.fbx");
    // The exceptions are what is left out when meshes are included by default, and what is let in
    // when they are excluded. "LID" shows that letter case doesn't matter. The shown count is that
    // of the entries, not of the meshes: "box" takes out two and still shows 1. A filter that lets
    // nothing in gives a message, but the load doesn't fail.
    const struct {
        bool excludeByDefault;
        CUtlVector<CUtlString> exceptions;
        const char *loaded, *shown;
    } cases[] = {
        {false, {}, "lid 1 box 2 box1 3 ", "crate.fbx"},
        {false, {"LID"}, "box 2 box1 3 ", "crate.fbx: Excluding 1 parts"},
        {true, {"lid"}, "lid 1 ", "crate.fbx: lid"},
        {false,
         {"box"},
         "lid 1 Mesh Filter Affects Duplicate Input Mesh Names, box -> box1\n",
         "crate.fbx: Excluding 1 parts"},
        {true, {"box1", "lid"}, "lid 1 box1 3 ", "crate.fbx: 2 parts"},
        {true, {}, "No meshes selected\n", "crate.fbx: 0 parts"},
    };
    for (const auto& row : cases) {
        // The same node goes through all rows, so each one replaces the whole filter of the row
        // before.
        node->GetImportFilterForModify() = {row.excludeByDefault, row.exceptions};
        EXPECT_EQ(Load(*node), row.loaded);
        CUtlString text;
        node->GetDisplayText(&text, 0);
        EXPECT_EQ(text, row.shown);
    }
    EXPECT_EQ(m_Importer.m_nOpen, 0);
    EXPECT_EQ(m_Importer.m_nLastMode, MODELDOC_LOAD_MESHES);
}

TEST_F(MeshFiles, AppendOthers) {
    AddMesh(m_Importer.AddFile("crate.fbx"), "box", 1);
    AddMesh(m_Importer.AddFile("lid.fbx"), "lid", 2);
    auto* node = m_Document.Create<CModelDocRenderMeshFile>("crate");
    node->SetFileName("crate.fbx");
    // The appended file stands in a folder, which shows that it is found through folders and goes
    // by their state.
    CModelDocNode* folder = m_Document.CreateNode("Folder", "", node);
    auto* lid = m_Document.Create<CModelDocRenderMeshAppendFile>("", folder);
    ASSERT_TRUE(lid);
    lid->SetFileName("lid.fbx");
    EXPECT_EQ(Load(*node), "box 1 lid 2 ");
    // One appended file that can't be loaded fails the whole load, although "crate.fbx" itself is
    // there.
    lid->SetFileName("lost.fbx");
    EXPECT_EQ(Load(*node), "failed");
    // The lost file no longer matters once the folder above it is disabled.
    folder->SetDisabled(true);
    EXPECT_EQ(Load(*node), "box 1 ");
    // Holds for the failed load as well: what was opened before the failure must have been
    // released.
    EXPECT_EQ(m_Importer.m_nOpen, 0);
}

TEST_F(MeshFiles, BecomeRenderMeshes) {
    CModelDoc& file = m_Importer.AddFile("crate.fbx");
    AddMesh(file, "lid", 1);
    AddMesh(file, "box", 1);
    // The start of this name is gone in the result, where the bone is just "hinge".
    auto* hinge = file.Create<CModelDocMeshParentTransform>("BraskBiped_hinge");
    hinge->SetOrigin({0, 0, 4});
    // Written in another case than the mesh "lid", which must still be found.
    hinge->Set(&CModelDocMeshParentTransform::m_sChildMeshName, "LID");
    auto* unused = file.Create<CModelDocMeshParentTransform>("unused", hinge);
    unused->SetOrigin({0, 0, 1});
    // No mesh has this name, so nothing gets skinned to the transform and it is expected to
    // disappear.
    unused->Set(&CModelDocMeshParentTransform::m_sChildMeshName, "none");
    // A plain bone, which has to stay although its parent goes.
    file.Create<CModelDocBone>("tip", unused)->SetOrigin({0, 0, 1});

    auto* node = m_Document.Create<CModelDocRenderMeshFile>("crate");
    node->SetFileName("crate.fbx");
    node->Set(&CModelDocRenderMeshFileBase::m_flImportScale, 2);
    auto* markup = m_Document.Create<CModelDocRenderMeshMarkup>("", node);
    // This setting makes the lid, which has no weights of its own, hang on the transform that
    // names it.
    markup->Set(&CModelDocRenderMeshMarkup::m_bSkinParentedTransforms, true);
    ModelDocCompileExpansion out;
    CModelDocErrorList errors;
    out.m_pErrors = &errors;
    ASSERT_EQ(node->PrepareCompile(m_Importer, out), MODELDOC_COMPILE_PRODUCED);
    EXPECT_EQ(GetMessages(errors), "");

    // The file node has become a render mesh of the same name, and the markup below it has moved
    // along.
    CModelDocNode* mesh = m_Document.FindNodeByName(NAMES_RENDER_MESH, "crate");
    ASSERT_TRUE(mesh && mesh->IsA("RenderMesh"));
    EXPECT_EQ(markup->GetParent(), mesh);
    ASSERT_EQ(out.m_Nodes.Count(), 1);
    // The grid of one square reaches (1, 1, 0), and the import scale of 2 doubles that.
    EXPECT_EQ(ComputePositionBounds(*mesh->GetMeshData()).maxs, Vector(2, 2, 0));
    EXPECT_STREQ(mesh->GetMeshData()->GetString(GetBoneWeights(*mesh->GetMeshData())[0][0].bone), "hinge");

    // What only stood for the place of a mesh is gone, but not what stood below it.
    const CBoneList bones = GatherSkeleton(m_Document);
    // The scale of 2 puts "hinge" at z 4 * 2 = 8. The place of "unused" is folded into "tip",
    // which thus stays at (4 + 1 + 1) * 2 = 12 in the model.
    ASSERT_EQ(bones.Count(), 2);
    EXPECT_EQ(bones[bones.FindBone("hinge")].transform.position, Vector(0, 0, 8));
    EXPECT_EQ(bones.GetModelTransform(bones.FindBone("tip")).position, Vector(0, 0, 12));
}

TEST_F(MeshFiles, MessagesOutliveWhatWasImported) {
    CModelDoc& file = m_Importer.AddFile("crate.fbx");
    AddMesh(file, "lid", 1);
    // Two transforms claim the same mesh, which is what the error is about.
    for (const char* name : {"hinge", "handle"})
        file.Create<CModelDocMeshParentTransform>(name)->Set(&CModelDocMeshParentTransform::m_sChildMeshName, "lid");
    auto* node = m_Document.Create<CModelDocRenderMeshFile>("crate");
    node->SetFileName("crate.fbx");
    m_Document.Create<CModelDocRenderMeshMarkup>("", node)->Set(&CModelDocRenderMeshMarkup::m_bSkinParentedTransforms,
                                                                true);
    CModelDocErrorList errors;
    CPolygonMeshData mesh;
    EXPECT_TRUE(node->LoadMesh(m_Importer, mesh, errors));
    ASSERT_EQ(GetMessages(errors), "Duplicate child mesh name\n");
    // The error must point at the node of the document. The imported nodes belong to the
    // importer's document, which a host may drop after the release.
    EXPECT_EQ(errors.m_Errors[0].m_pNode, node);
}

TEST_F(MeshFiles, SkeletonsKeepTheirBones) {
    CModelDoc& file = m_Importer.AddFile("man.fbx");
    // The inner call makes "Arm" first, and "Hand" is then created below it.
    file.Create<CModelDocBone>("Hand", file.Create<CModelDocBone>("Arm"))->SetOrigin({4, 0, 0});
    auto* node = m_Document.Create<CModelDocSkeletonFile>();
    node->Set(&CModelDocSkeletonFile::m_Filename, "man.fbx");
    // Halves the distances: the hand at x 4 comes to x 2 below the arm.
    node->Set(&CModelDocSkeletonFile::m_flImportScale, 0.5f);
    // Modifiers below a skeleton file work on its bones, as they do for meshes.
    ASSERT_TRUE(m_Document.CreateNode("LowercaseBoneNames", "", node));
    ModelDocCompileExpansion out;
    ASSERT_EQ(node->PrepareCompile(m_Importer, out), MODELDOC_COMPILE_PRODUCED);
    auto* hand = dynamic_cast<CModelDocBone*>(m_Document.FindNodeByName(NAMES_BONE, "hand"));
    ASSERT_TRUE(hand);
    // Compares the exact letters, whatever the lookup by name above makes of their case.
    EXPECT_STREQ(hand->GetName(), "hand");
    EXPECT_STREQ(hand->GetParentBone()->GetName(), "arm");
    EXPECT_EQ(hand->m_vOrigin, Vector(2, 0, 0));
    // Nothing set this on the bone in the file; it comes from how a skeleton file adds its bones.
    EXPECT_TRUE(hand->m_bDoNotDiscard);
    node->Set(&CModelDocSkeletonFile::m_Filename, "lost.fbx");
    EXPECT_EQ(node->PrepareCompile(m_Importer, out), MODELDOC_COMPILE_FAILED);
}

TEST_F(MeshFiles, BonesMayGetAParentThatStandsAfterThem) {
    CModelDoc& file = m_Importer.AddFile("man.fbx");
    file.Create<CModelDocBone>("hand", file.Create<CModelDocBone>("arm"))->SetOrigin({4, 0, 0});
    // Made after the other two, so in the list the new parent of "arm" stands behind it. Nodes
    // made in plain list order would not find "hip" yet.
    file.Create<CModelDocBone>("hip")->SetOrigin({0, 0, 3});
    auto* node = m_Document.Create<CModelDocSkeletonFile>();
    node->Set(&CModelDocSkeletonFile::m_Filename, "man.fbx");
    auto* reassign = m_Document.Create<CModelDocMeshModifier_ReassignBoneParent>("", node);
    reassign->m_strTargetBone = "arm", reassign->m_strNewParentBone = "hip";
    ModelDocCompileExpansion out;
    ASSERT_EQ(node->PrepareCompile(m_Importer, out), MODELDOC_COMPILE_PRODUCED);
    auto* hand = dynamic_cast<CModelDocBone*>(m_Document.FindNodeByName(NAMES_BONE, "hand"));
    ASSERT_TRUE(hand);
    EXPECT_STREQ(hand->GetParentBone()->GetName(), "arm");
    ASSERT_TRUE(hand->GetParentBone()->GetParentBone());
    EXPECT_STREQ(hand->GetParentBone()->GetParentBone()->GetName(), "hip");
    // The new parent must not move the bones. With "hip" at z 3 the arm needs z -3 below it, so
    // that the hand stays at (4, 0, 0).
    EXPECT_EQ(hand->GetWorldTransform().position, Vector(4, 0, 0));
}

TEST_F(MeshFiles, GeometryCachesHaveTheirOwnFiles) {
    auto* node = m_Document.Create<CModelDocGeoCacheMeshFile>("cache");
    CUtlVector<IBaseToolAttr*> attributes;
    node->GetAttributes(node->GetPath(), attributes);
    std::string names;
    for (IBaseToolAttr* attribute : attributes) names += attribute->GetName() + std::string(" ");
    // The order counts as well, because the file name is then taken as attribute 3.
    EXPECT_EQ(names, "node_name disabled import_scale filename ");
    EXPECT_EQ(attributes[3]->GetEditKind(), EDIT_GEOMETRY_CACHE_FILE);
    // Goes through the attribute, as an editor would, and has to arrive in what GetFileName
    // returns.
    EXPECT_TRUE(attributes[3]->AsValue()->SetValueFromString(node->GetPath(), "smoke.abc"));
    EXPECT_STREQ(node->GetFileName(), "smoke.abc");
    EXPECT_EQ(node->GetLoadMode(), 4);
}

TEST_F(MeshFiles, MeshesAreSharedUntilTheyChange) {
    CModelDocMesh* first = AddMesh(m_Document, "a", 1);
    auto* second = m_Document.Create<CModelDocMesh>("b", m_Document.GetRootNode());
    second->CopyFrom(*first, 0);
    // Compares the pointers: after the copy both nodes hold the same mesh data, not equal data.
    EXPECT_EQ(first->GetMeshData(), second->GetMeshData());
    m_Document.BeginUndoGroup("Move");
    // The change has to give the second node a mesh of its own, or the first one would move as
    // well. Undo then brings its height from 3 back to 0.
    second->Translate({0, 0, 3});
    EXPECT_EQ(ComputePositionBounds(*first->GetMeshData()).maxs, Vector(1, 1, 0));
    EXPECT_EQ(ComputePositionBounds(*second->GetMeshData()).maxs, Vector(1, 1, 3));
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(ComputePositionBounds(*second->GetMeshData()).maxs, Vector(1, 1, 0));
}

} // namespace
