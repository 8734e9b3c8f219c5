/*
 * Checks break pieces in two ways: by the record they write into a model's key-values, and by the
 * nodes they leave behind when compiled. The compile tests hand GenerateData or PrepareCompile a
 * TestCompile, which supplies mesh files by name and collects errors and produced nodes, and then
 * look into the document for the child documents, snapshots and commands that were added. These
 * results pile up in the document over repeated calls, so the child indexes used below depend on
 * the order of the compiles.
 */
#include "modeldoc/gamedata/breakpieces.h"

#include "modeldoc/bone.h"
#include "modeldoc/folders.h"
#include "modeldoc/gamedata/attachments.h"
#include "modeldoc/gamedata/breakparticles.h"
#include "modeldoc/gamedata/gamedata.h"
#include "modeldoc/gamedata/snapshots.h"
#include "modeldoc/meshnodes/meshes.h"
#include "modeldoc/meshnodes/meshfiles.h"
#include "modeldoc/modeldoc.h"
#include "modeldoc/tests/testcompile.h"

namespace {

// Two corners of a box.
CPolygonMeshData MakeMesh(const Vector& mins, const Vector& maxs) {
    CPolygonMeshData mesh;
    // The mesh has no faces; two vertices are enough for the bounds, centres and radii that the
    // tests work out. Vertices come before the stream, which then has a value for both of them.
    mesh.m_Vertices.AddElements(2);
    const int stream = mesh.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position3D);
    const std::span<Vector> positions = mesh.m_Vertices.m_Streams.GetStream(stream).GetValues<Vector>();
    positions[0] = mins, positions[1] = maxs;
    return mesh;
}

// The index from the name lookup is used unchecked, so the mesh must have a "position" stream and
// at least one vertex.
Vector FirstPosition(const CPolygonMeshData& mesh) {
    const CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
    return streams.GetStream(streams.FindStreamByName("position")).GetValues<Vector>()[0];
}

using ModelBreakPieces = ModelDocTest;

TEST_F(ModelBreakPieces, StandInTheModelUnderTheNamesThatGamesKnow) {
    CModelDoc document;
    auto* piece = document.Create<CModelDocBreakPieceExternal>("lid");
    piece->m_Model = "models/lid.kmdl";
    // Returns the member names of the first break_list record in the order written, not their
    // values. A space follows every name, the last one too, which is why the expected strings end
    // in a space.
    const auto write = [&] {
        KeyValues3 model(KV3BasicType::Table);
        piece->WriteModelKeyValues(model);
        std::string names;
        const KeyValues3& record = *model.FindMember("break_list")->GetArrayElement(0);
        for (int i = 0; i < record.GetMemberCount(); ++i) names += std::string(record.GetMemberName(i)) + " ";
        return names;
    };
    // Kept apart from the flags because name_mode is written between the two groups once it is
    // set.
    const std::string common = "fadetime fademindist fademaxdist ";
    const std::string flags = "random_spawn_chance suppress_creation_on_death is_essential_piece "
                              "can_player_pickup_piece inherit_owner_joints ";
    EXPECT_EQ(write(), "piece_name model offset offset_rotation " + common + flags);
    // A ragdoll piece writes "ragdoll" where "model" stood. A health override of 0 still counts as
    // set and is written, while the untouched piece above writes none.
    piece->m_bRagdoll = piece->m_bForceMotionDisabled = true;
    piece->m_nHealthOverride = 0;
    piece->m_nCollisionGroup = BreakPieceCollision_t::Debris;
    piece->m_nNameMode = BreakPieceNaming_t::InheritOwner;
    piece->m_nPlacementMode = BreakPiecePlacement_t::Bone;
    EXPECT_EQ(write(),
              "piece_name ragdoll collision_group_override offset offset_rotation " + common + "name_mode " + flags +
                  "placementbone force_motion_disabled health_override ");
}

TEST_F(ModelBreakPieces, MoveUnlessTheyHangOnABone) {
    CModelDoc document;
    document.CreateNode("Bone", "hinge");
    auto* piece = document.Create<CModelDocBreakPieceExternal>("lid");
    // The offset adds up over the rounds. Without a bone it goes from 0 to 1; on the existing bone
    // "hinge" it stays at 1, since the bone carries the piece; with the unknown bone "gone" the
    // piece moves like an unattached one, to 2.
    for (const auto& [bone, expected] : {std::pair{"", Vector(1, 0, 0)}, {"hinge", {1, 0, 0}}, {"gone", {2, 0, 0}}}) {
        piece->m_PlacementBone = bone;
        piece->Translate({1, 0, 0});
        // Set at the end of the round so that the first one still runs in the default placement
        // mode.
        piece->m_nPlacementMode = BreakPiecePlacement_t::Bone;
        EXPECT_EQ(piece->m_vOffset, expected) << bone;
    }
    EXPECT_STREQ(piece->GetReferenceName(REFERENCE_BREAK_PIECE), "lid");
    // A piece below another piece has no name to refer to, unlike the outer one.
    EXPECT_EQ(document.Create<CModelDocBreakPieceExternal>("part", piece)->GetReferenceName(REFERENCE_BREAK_PIECE),
              nullptr);
}

TEST_F(ModelBreakPieces, BecomeModelsOfTheirOwn) {
    CModelDoc document;
    TestCompile compile;
    auto* piece = document.Create<CModelDocBreakPieceEmbedded>("rock");
    EXPECT_EQ(piece->GenerateData(compile, compile.out), MODELDOC_COMPILE_FAILED);
    EXPECT_EQ(compile.FirstError(), "No render nodes for embedded break piece");

    // This box has its centre at (10, 5, 2), the amount by which the generated model is shifted
    // below.
    auto* mesh = document.Create<CModelDocRenderMesh>("", piece);
    *mesh->GetMeshDataForModify() = MakeMesh({0, 0, 0}, {20, 10, 4});
    // A piece inside the piece: the generated model is then expected to start its game data with a
    // prop_data entry of health 5.
    document.Create<CModelDocBreakPieceExternal>("dust", piece);
    document.CreateNode("MaterialGroup", "red");
    piece->m_vOffset = {1, 2, 3};
    ASSERT_EQ(piece->GenerateData(compile, compile.out), MODELDOC_COMPILE_PRODUCED);

    const auto& external = dynamic_cast<const CModelDocBreakPieceExternal&>(*compile.out.m_Nodes[0]);
    // The offset is passed on as it was, although the mesh gets centred; the shift is recorded in
    // the new model's attachment instead.
    EXPECT_EQ(external.m_vOffset, Vector(1, 2, 3));
    auto& child = dynamic_cast<CModelDocChildDocument&>(*document.FindSingletonNode("ChildDocumentList")->GetChild(0));
    // The produced piece finds its model by the name of the child document, so path and name have
    // to agree.
    EXPECT_EQ(external.m_Model, CUtlString("models/props/crate/") + child.GetName() + ".kmdl");

    const CModelDoc& model = *child.GetOrCreateDocument();
    EXPECT_TRUE(model.FindNodeByName(NAMES_MATERIAL_GROUP, "red"));
    // The corner (0, 0, 0) less the centre (10, 5, 2).
    EXPECT_EQ(FirstPosition(*model.FindSingletonNode("RenderMeshList")->GetChild(0)->GetMeshData()),
              Vector(-10, -5, -2));
    // The attachment moves with the mesh and so marks where the origin of the uncentred mesh now
    // lies.
    EXPECT_EQ(FindAttachment(&model, "placementOrigin")->m_vRelativeOrigin, Vector(-10, -5, -2));
    const auto& propData =
        dynamic_cast<const CModelDocGenericGameData&>(*model.FindSingletonNode("GameDataList")->GetChild(0));
    EXPECT_EQ(propData.m_GameClass, "prop_data");
    EXPECT_EQ(propData.m_GameKeys.GetMemberInt("health"), 5) << "it breaks again";

    // Files are centred with the rest, and folders give their meshes once.
    CModelDoc file(MODELDOC_NO_UNDO);
    *file.Create<CModelDocMesh>("part")->GetMeshDataForModify() = MakeMesh({0, 0, 0}, {40, 0, 0});
    compile.files["rock.fbx"] = &file;
    document.Create<CModelDocRenderMeshFile>("more", document.CreateNode("Folder", "", piece))->SetFileName("rock.fbx");
    ASSERT_EQ(piece->GenerateData(compile, compile.out), MODELDOC_COMPILE_PRODUCED) << compile.FirstError();
    // The second compile adds a child document behind the first instead of replacing it, hence
    // index 1.
    auto& larger = dynamic_cast<CModelDocChildDocument&>(*document.FindSingletonNode("ChildDocumentList")->GetChild(1));
    CUtlVector<CModelDocNode*> meshes;
    larger.GetOrCreateDocument()->FindNodesOfClass("RenderMesh", &meshes);
    // The piece's own mesh and that of the file are joined into one. Together they reach from (0,
    // 0, 0) to (40, 10, 4), so the centre is (20, 5, 2) and the first corner ends up at (-20, -5,
    // -2).
    ASSERT_EQ(meshes.Count(), 1);
    EXPECT_EQ(FirstPosition(*meshes[0]->GetMeshData()), Vector(-20, -5, -2));

    CPolygonMeshData other;
    other.m_Vertices.AddElements(1);
    // Same stream name but two numbers instead of three, which keeps the vertices from being
    // joined.
    other.m_Vertices.m_Streams.AddStream("position", MeshStreamType::Position2D);
    *document.Create<CModelDocRenderMesh>("flat", piece)->GetMeshDataForModify() = other;
    // Cleared so that FirstError can't return something from an earlier compile.
    compile.errors = {};
    piece->GenerateData(compile, compile.out);
    EXPECT_EQ(compile.FirstError(), "The mesh can't be joined with the others of the break piece");
}

TEST_F(ModelBreakPieces, BecomeParticles) {
    CModelDoc file(MODELDOC_NO_UNDO), document;
    for (const auto& [mins, maxs] : {std::pair{Vector(2, 2, 2), Vector(4, 6, 2)}, {{0, 0, 0}, {2, 0, 0}}})
        *file.Create<CModelDocMesh>("part")->GetMeshDataForModify() = MakeMesh(mins, maxs);
    TestCompile compile;
    compile.files["rock.fbx"] = &file;

    auto* piece = document.Create<CModelDocBreakPieceSimpleParticles>("A");
    EXPECT_EQ(piece->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_FAILED);
    piece->SetFileName("rock.fbx");
    ASSERT_EQ(piece->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    // The file must be closed again once its meshes have been read.
    EXPECT_EQ(compile.openFiles, 0);

    const CUtlVector<CModelDocNode*> snapshots = GetListedNodes(document, "KSNAPList", "KSNAPEmpty");
    ASSERT_EQ(snapshots.size(), 1u);
    const auto particles = snapshots[0]->GetChildrenOfType<CModelDocKSNAPParticle>(ModelDocDepth::Direct);
    ASSERT_EQ(particles.size(), 2u);
    // One particle per mesh, at the centre of its bounds: (2, 2, 2) to (4, 6, 2) gives (3, 4, 2).
    // The radius is half the diagonal; with half sides 1, 2 and 0 that is the root of 5.
    EXPECT_EQ(particles[0]->m_vOrigin, Vector(3, 4, 2));
    EXPECT_FLOAT_EQ(particles[0]->m_flRadius, std::sqrt(5.0f));
    EXPECT_EQ(particles[1]->m_flScratchFloat, 1);
    auto& helper = dynamic_cast<CModelDocChildDocument&>(*document.FindSingletonNode("ChildDocumentList")->GetChild(0));
    const CUtlVector<CModelDocNode*> meshes =
        GetListedNodes(*helper.GetOrCreateDocument(), "RenderMeshList", "RenderMesh");
    ASSERT_EQ(meshes.size(), 2u);
    // In the helper model each mesh is centred on its own bounds, not on those of the whole file:
    // (2, 2, 2) less (3, 4, 2).
    EXPECT_EQ(FirstPosition(*meshes[0]->GetMeshData()), Vector(-1, -2, 0));

    // Another one shares the helper model, but not the particles.
    auto* other = document.Create<CModelDocBreakPieceSimpleParticles>("B");
    other->SetFileName("rock.fbx");
    other->m_bMergeMeshesIntoSingleParticle = true;
    EXPECT_EQ(other->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    // Both pieces use rock.fbx, so the second compile finds the helper model in place and adds no
    // further child document.
    EXPECT_EQ(document.FindSingletonNode("ChildDocumentList")->GetChildCount(), 1);
    const auto commands = GetListedNodes(document, "GameDataList", "BreakCommand");
    ASSERT_EQ(commands.size(), 2u);
    // Each piece adds a break command of its own; the second belongs to "B" and carries that name
    // as part_name.
    const KeyValues3& keys = dynamic_cast<CModelDocBreakCommand&>(*commands[1]).m_GameKeys;
    EXPECT_STREQ(keys.GetMemberString("part_name"), "B");
    EXPECT_EQ(keys.GetMemberInt("tint_cp"), -1);
    EXPECT_EQ(GetListedNodes(*helper.GetOrCreateDocument(), "BodyGroupList", "BodyGroup")[0]->GetChildCount(), 3);
}

} // namespace
