/*
 * Builds small model documents in memory and checks how cloth nodes name themselves, show and
 * upgrade their attributes, follow renamed bones and compile. A node is created in a document or
 * loaded from text by LoadNode, changed by its own methods and read back. For proxy meshes a
 * second document stands for the imported file; TestCompile finds it by file name and collects the
 * nodes and errors. Steps within a test build on what earlier ones left behind.
 */
#include "meshprocessing/renderprimitives.h"
#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/animevents.h"
#include "modeldoc/cloth/clothchains.h"
#include "modeldoc/cloth/clotheffects.h"
#include "modeldoc/cloth/clothnodes.h"
#include "modeldoc/cloth/clothproxy.h"
#include "modeldoc/cloth/clothshapes.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/tests/testcompile.h"

#include <gmock/gmock.h>

namespace {

using ModelCloth = ModelDocTest;

// Makes the text the child of a list node of the given class and loads the document from that.
// Null when the first child isn't a Node, so callers assert the result before they use it.
template <class Node> Node* LoadNode(CModelDoc& document, const char* list, const char* text) {
    CUtlString error;
    EXPECT_TRUE(document.LoadFromText(
        ModelText(CUtlString::CreateFormatted("{ _class = \"%s\" children = [ %s ] }", list, text)), &error))
        << error;
    return dynamic_cast<Node*>(document.FindSingletonNode(list)->GetChild(0));
}

TEST_F(ModelCloth, NodesAreNamedAfterTheirBone) {
    CModelDoc document;
    const char* const expected[] = {"tail_1_clothNode", "tail_1_clothNode_1", "tail_1_clothNode_2"};
    for (const char* name : expected) {
        // The nodes stay in the document, so the second finds tail_1_clothNode taken and gets _1,
        // the third _2.
        auto* node = document.Create<CModelDocClothNode>();
        node->SetTargetName("tail_1");
        node->ApplyAutomaticName();
        EXPECT_STREQ(node->GetName(), name);
        node->ApplyAutomaticName();
        EXPECT_STREQ(node->GetName(), name) << "its own name isn't taken";
    }
    auto* shape = document.Create<CModelDocClothShapeSphere>();
    shape->SetTargetName("head");
    shape->ApplyAutomaticName();
    EXPECT_STREQ(shape->GetName(), "head_clothSphere");
}

// The attributes that an editor shows, except those that all nodes have.
std::string ShownAttributes(CModelDocNode& node) {
    // Names keep the order of the attribute list, with a space behind the last one too. The
    // matchers rely on both: when an attribute is hidden, its neighbours become adjacent in the
    // text.
    std::string names;
    for (IBaseToolAttr* attribute : node.GetStaticAttributes())
        if (!attribute->IsHidden(node.GetPath())) names += std::string(attribute->GetName()) + " ";
    return names;
}

TEST_F(ModelCloth, NodesShowWhatMatters) {
    CModelDoc document;
    auto* node = document.Create<CModelDocClothNode>();
    node->m_bIsStatic = true;
    EXPECT_THAT(ShownAttributes(*node),
                testing::EndsWith("cloth_node_root_bone transform_alignment is_static_node allow_rotation "));
    node->m_nTransformAlignment = CModelDocClothNode::ALIGN_2D_AIM;
    EXPECT_THAT(ShownAttributes(*node), testing::HasSubstr("transform_alignment node_base_y1 node_base_x1 is_static"));

    auto* shape = document.Create<CModelDocClothShapeBox>();
    EXPECT_THAT(ShownAttributes(*shape), testing::HasSubstr("cloth_collision_priority vertex_map dimensions"));
    // Naming a vertex map hides cloth_collision_priority, so parent_bone now comes right before
    // vertex_map, and inverted_collision and planarize appear behind it.
    shape->m_sVertexMapName = "skirt";
    EXPECT_THAT(ShownAttributes(*shape), testing::HasSubstr("parent_bone vertex_map inverted_collision planarize"));
}

TEST_F(ModelCloth, VertexMapsHaveOneWeightUnderTwoNames) {
    CModelDoc document;
    const auto* map = LoadNode<CModelDocClothVertexMap>(
        document, "Softbody", R"({ _class = "ClothVertexMap" weight = 0.5 data = { nodes = { a = 1 } } })");
    ASSERT_TRUE(map);
    EXPECT_EQ(map->GetWeight(), 0.5f);
    // The number was loaded as weight and is written as volumetric_solve. The entry of node a has
    // to survive the round trip as well.
    const std::string saved = SaveModelText(document);
    EXPECT_THAT(saved, testing::HasSubstr("volumetric_solve = 0.5"));
    EXPECT_THAT(saved, testing::HasSubstr("a = 1"));
}

// --- Tables ---------------------------------------------------------------------------------------------

TEST_F(ModelCloth, OldChainsAreUpgraded) {
    CModelDoc document;
    const auto* node = LoadNode<CModelDocClothChain>(document, "Softbody", R"({ _class = "ClothChain" chain = {
        attrs = [ { attr = "stretch_spring" default = false show = true }, { attr = "" }, { attr = "mass" max = 9 } ]
        joints = [ { joint_name = "a" stretch_spring = true }, { stretch_spring = "x" }, { stretch_spring = 0 } ] } })");
    ASSERT_TRUE(node);
    const CAuthClothChain& chain = node->m_Chain;
    EXPECT_EQ(chain.m_nVersion, -1);
    // Two named attributes went in and 31 come out: the upgrade adds those that the text lacks. It
    // also completes old entries, such as stretch_spring with a max of 1 and mass with a default
    // of 1.
    EXPECT_EQ(chain.m_Attributes.GetMemberCount(), 31);
    const KeyValues3& spring = *chain.m_Attributes.FindMember("stretch_spring");
    // The fallback of 5 tells a stored 0 from a missing member: the old default of false has to
    // become 0.
    EXPECT_EQ(spring.GetMemberFloat("default", 5), 0);
    EXPECT_TRUE(spring.GetMemberBool("show"));
    EXPECT_EQ(spring.GetMemberFloat("max"), 1);
    EXPECT_EQ(chain.m_Attributes.FindMember("mass")->GetMemberFloat("default"), 1);
    EXPECT_EQ(chain.m_Attributes.FindMember("extrude_twist")->GetMemberInt("ui_order"), 31);
    // true becomes 1 and 0 stays 0. The text x is no number and becomes 1 too, not the attribute's
    // default of 0.
    const float expected[] = {1, 1, 0};
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(chain.m_Joints.GetArrayElement(i)->GetMemberFloat("stretch_spring", 5), expected[i]) << i;
}

TEST_F(ModelCloth, TablesFollowRenamedBones) {
    CModelDoc document;
    auto* node = document.Create<CModelDocClothSelfCollisionCluster>();
    EXPECT_EQ(node->m_Cluster.m_Attributes.GetMemberCount(), 4);
    for (const char* name : {"Hand_L", "spine"})
        node->m_Cluster.m_Joints.ArrayAddToTail()->SetMemberString("joint_name", name);
    CModelDocNameRemapTable table;
    // The joint says Hand_L, so names have to match without regard to case. Once replaced,
    // hand_left isn't in the table, and the second call finds nothing to change.
    table.Insert("hand_l", "hand_left");
    EXPECT_TRUE(node->RemapReferences(table));
    EXPECT_STREQ(node->m_Cluster.m_Joints.GetArrayElement(0)->GetMemberString("joint_name"), "hand_left");
    EXPECT_STREQ(node->m_Cluster.m_Joints.GetArrayElement(1)->GetMemberString("joint_name"), "spine");
    EXPECT_FALSE(node->RemapReferences(table));

    auto* chain = document.Create<CModelDocClothChain>();
    KeyValues3& joint = *chain->m_Chain.m_Joints.ArrayAddToTail();
    joint.SetMemberString("joint_name", "finger");
    joint.SetMemberString("joint_parent", "hand_l");
    EXPECT_TRUE(chain->RemapReferences(table));
    EXPECT_STREQ(joint.GetMemberString("joint_name"), "finger");
    EXPECT_STREQ(joint.GetMemberString("joint_parent"), "hand_left");

    // An entry counts when all three numbers match, which leaves out 1, 2, 4. The texts are joined
    // by a line break, with none at the end.
    node->m_Cluster.m_Log.m_Entries = {{1, 2, 3, "a"}, {1, 2, 4, "other"}, {1, 2, 3, "b"}};
    CBufferString text;
    EXPECT_EQ(node->m_Cluster.GetLog(1, 2, 3, &text), 2);
    EXPECT_EQ(text, "a\nb");
}

// --- Proxy meshes ---------------------------------------------------------------------------------------

TEST_F(ModelCloth, ProxyMeshesComeFromFiles) {
    CModelDoc imported, document;
    auto* root = imported.Create<CModelDocBone>("Bip01");
    root->SetOrigin({1, 2, 3});
    imported.Create<CModelDocBone>("tail", root)->SetOrigin({1, 0, 0});
    for (const char* name : {"flag", "cape"}) {
        CPolygonMeshData& mesh = *imported.Create<CModelDocMesh>(name)->GetMeshDataForModify();
        mesh = BuildBoxRenderPrimitive({}, {2, 2, 2}, 1, 1, 1, {});
        CMeshStreamSet& streams = mesh.m_FaceVertices.m_Streams;
        // Halving shows in both maps: 3 becomes 1.5, and 200 in a channel becomes 100, which is
        // 0x64. Gravity is a vector stream on purpose, to get the warning about its type.
        const float drag = 3;
        const int32_t mass = int32_t(0xc8c8c8c8); // 200 in all channels
        streams.AddStream("Cloth_Drag", MeshStreamType::GenericFloat, 0, &drag);
        streams.AddStream("cloth_mass", MeshStreamType::ColorInt, 0, &mass);
        streams.AddStream("cloth_gravity", MeshStreamType::GenericVector3D);
    }
    TestCompile compile;
    compile.files["flag.fbx"] = &imported;
    auto* file = document.Create<CModelDocClothProxyMeshFile>("flag");
    file->SetFileName("flag.fbx");
    file->m_flImportScale = 2;
    file->m_flEnvelope = 50;
    file->m_flClothDragScale = file->m_flClothMassScale = 0.5f;
    file->m_flClothGravityScale = 3;
    // Compiling moves the layer from the file node to the first of the two meshes.
    CModelDocNode* layer = document.CreateNode("ClothProxyMorphLayer", "", file);
    ASSERT_EQ(file->PrepareCompile(compile, compile.out), MODELDOC_COMPILE_PRODUCED);
    ASSERT_EQ(compile.out.m_Nodes.Count(), 2);
    EXPECT_EQ(layer->GetParent(), compile.out.m_Nodes[0]);
    EXPECT_EQ(compile.errors.m_Warnings.Count(), 1) << "both meshes have the same fault";
    EXPECT_EQ(compile.errors.m_Warnings[0].m_Text, "Unexpected map type 5 of cloth_gravity. Please rebuild.");

    auto* proxy = dynamic_cast<CModelDocClothProxyMesh*>(compile.out.m_Nodes[0]);
    ASSERT_TRUE(proxy);
    const CMeshStreamSet& streams = proxy->GetMeshData()->m_FaceVertices.m_Streams;
    EXPECT_EQ(streams.GetStream(streams.FindStreamByName("cloth_drag")).GetValues<float>()[0], 1.5f);
    EXPECT_EQ(streams.GetStream(streams.FindStreamByName("cloth_mass")).GetValues<int32_t>()[0], 0x64646464);
    // tail is at (1, 2, 3) + (1, 0, 0) = (2, 2, 3) in the file, and the import scale doubles that.
    EXPECT_EQ(proxy->m_Bones.GetModelTransform(1).position, Vector(4, 4, 6));

    // Only bones that the model has move with it; the settings and bones are copied.
    document.Create<CModelDocBone>("bip01");
    // The rename comes last because bones are matched with those of the model by name. Bone 0 goes
    // from (2, 4, 6) to (2, 4, 16) and is doubled to (4, 8, 32). The document has no tail, so bone
    // 1 stays.
    proxy->Translate({0, 0, 10});
    proxy->ApplyScaleAndMirror({.m_flScale = 2});
    CModelDocNameRemapTable table;
    table.Insert("bip01", "root");
    EXPECT_TRUE(proxy->RemapReferences(table));
    auto* copy = document.Create<CModelDocClothProxyMesh>();
    copy->CopyFrom(*proxy, 0);
    // 50 doubled once, by ApplyScaleAndMirror; the import scale leaves the envelope alone.
    EXPECT_EQ(copy->m_flEnvelope, 100);
    EXPECT_EQ(copy->m_Bones[0].name, "root");
    EXPECT_EQ(copy->m_Bones.GetModelTransform(0).position, Vector(4, 8, 32));
    EXPECT_EQ(copy->m_Bones.GetModelTransform(1).position, Vector(4, 4, 6));
}

TEST(ClothPaintMaps, ChangeWithinTheirLocks) {
    // Both turn a value into 0.5 * value + 0.25, limited to 0 to 1. The first keeps the top: 1
    // stays 1, not 0.75. The second keeps the bottom: 0 stays 0, not 0.25, and -0.3 gives 0, not
    // 0.1.
    const ClothPaintMapChange_t change{"", 0.5f, 0.25f, false, true, true}, locked{"", 0.5f, 0.25f, true, false, true};
    const struct {
        float value, expected, lockedValue;
    } cases[] = {{-0.3f, 0.1f, 0}, {0, 0.25f, 0}, {0.5f, 0.5f, 0.5f}, {1, 1, 0.75f}, {2, 1, 1}};
    for (const auto& [value, expected, lockedValue] : cases) {
        EXPECT_NEAR(change.Apply(value, 1), expected, 1e-6) << value;
        EXPECT_NEAR(locked.Apply(value, 1), lockedValue, 1e-6) << value;
    }
}

// --- Effects --------------------------------------------------------------------------------------------

TEST_F(ModelCloth, AnimationsStartEffectsWithAnEvent) {
    CModelDoc document;
    TestCompile compile;
    auto* animation = document.Create<CModelDocAnimFile>("wave");
    auto* markup = document.Create<CModelDocClothEffectAnimEvent>("", animation);
    EXPECT_EQ(markup->GenerateData(compile, compile.out), MODELDOC_COMPILE_FAILED);
    EXPECT_EQ(compile.FirstError(), "Effect name is not set");

    markup->m_sEffectName = "hood";
    // The event is at the first frame, and the others become seconds from there at 30 frames a
    // second: 15 gives 5 / 30, and 40 gives 30 / 30 = 1.
    markup->SetMarkupFrames(10, 15, 20, 40);
    markup->m_sTags = "a,b";
    // Success, although nothing is produced: the event becomes a child of the animation instead of
    // a node in the output. Its name joins Eff, the effect and the start frame.
    EXPECT_EQ(markup->GenerateData(compile, compile.out), MODELDOC_COMPILE_NOTHING);
    auto* event = dynamic_cast<CModelDocAnimEvent*>(animation->FindChildByName("Effhood10", false));
    ASSERT_TRUE(event);
    EXPECT_EQ(event->m_nFrame, 10);
    EXPECT_STREQ(event->m_EventKeys.GetMemberString("FeEffectName"), "hood");
    EXPECT_STREQ(event->m_EventKeys.GetMemberString("tags"), "a,b");
    EXPECT_FALSE(event->m_EventKeys.FindMember("executeOnHierarchy"));
    float times[3];
    ASSERT_TRUE(event->m_EventKeys.FindMember("peaktailend")->GetFloatArray(times));
    EXPECT_FLOAT_EQ(times[0], 5 / 30.0f);
    EXPECT_FLOAT_EQ(times[2], 1);
}

} // namespace
