/*
 * Checks how the model data classes are read from and written to KeyValues3, and what the helpers
 * beside them work out from small hand-made inputs. One group passes text through Read into an
 * object, looks at the result and in places saves and loads it again to show that the value
 * survives. The pose tests lay out raw bytes and parameter offsets themselves. Some tests work
 * through process-wide state, namely the schema system, the conversion counters and the command
 * table, so what they change there matters to whatever runs after them.
 */
#include "common/tests/logcapture.h"
#include "iface/globals.h"
#include "mathlib/tests/near.h"
#include "modeldata/animskeleton.h"
#include "modeldata/conversionstatistics.h"
#include "modeldata/modelconfig.h"
#include "modeldata/morphset.h"
#include "modeldata/poseoutput.h"
#include "modeldata/rendermesh.h"
#include "morv0_perproject/schemainstall.h"
#include "schemalib/classinfo.h"
#include "schemalib/testing/all_classes.h"
#include "standin/testworkspace.h"
#include "testmodel.h"

#include <gmock/gmock.h>

TEST(ModelData, AllClasses) { TestAllClasses(g_ModelDataClasses, "classes.kv3"); }

TEST(ModelData, TheHostKnowsTheClasses) {
    TestWorkspace workspace({});
    const SchemaLibrary library[] = {{"modellib", &g_ModelDataClasses}};
    RegisterAllSchemaData(*g_pSchemaSystem, library);
    ISchemaSystemTypeScope& scope = *g_pSchemaSystem->GetTypeScope("shiftwell.dll");
    const CSchemaClassInfo* handle = scope.FindClass("AttachmentHandle_t");
    ASSERT_TRUE(handle);
    EXPECT_TRUE(HasSchemaMetadata(handle->m_Metadata, "MIsBoxedIntegerType"));
    EXPECT_TRUE(scope.FindClass("CBoneConstraintPoseSpaceMorph::Input_t"));
    EXPECT_TRUE(scope.FindEnum("KPhysXBodyPart_t::KPhysXFlagEnum_t"));
    // The class info given to the host lists three fields only. The loader accepts further members
    // in files, and these must not turn up here.
    EXPECT_EQ(scope.FindClass("CRenderMesh")->m_Fields.size(), 3u) << "what files have beside these is ours to read";
    EXPECT_FALSE(GetClassDefaults(CMorphSetData::s_classInfo)->FindMember("_class"));
}

TEST(ModelData, ACommandTellsTheTimeOfConversions) {
    // Both counters are set outright, so conversions counted earlier can't disturb the text: 0.5 s
    // over 4 conversions is 125 ms each.
    g_ModelConversions.count = 4;
    g_ModelConversions.seconds = 0.5;
    LogCapture log;
    // The command is found by name in the table, as a console would do it. If the name were gone
    // nothing would run, the log would stay empty and the comparison below would fail.
    for (ConCommandRow& command : g_ModelDataCommands)
        if (command.name == std::string_view("model_dump_convert_info")) command.function({});
    EXPECT_EQ(log.text, "Model conversion: 4 conversions in 0.500sec (125.000ms each)\n");
}

TEST(RenderMesh, TakesTheNamesOfPrimitivesFromTheHost) {
    const TestWorkspace workspace({});
    CSchemaEnumInfo& host = *g_pSchemaSystem->GetTypeScope("")->FindEnum("RenderPrimitiveType_t");
    // The names differ from the ones in our own enum on purpose. Only a save that asks the host's
    // table can write "HOST_LINES" for the value 1.
    const SchemaEnumerator_t primitives[] = {{"HOST_LINES", 1, {}}, {"HOST_TRIANGLES", 5, {}}};
    const auto before = std::exchange(host.m_Enumerators, primitives);
    CMaterialDrawDescriptor lines, loaded;
    lines.m_nPrimitiveType = RenderPrimitiveType_t::LINES;
    KeyValues3 saved;
    EXPECT_TRUE(SaveObject(lines, saved));
    EXPECT_STREQ(saved.GetMemberString("m_nPrimitiveType"), "HOST_LINES");
    CUtlString error;
    EXPECT_TRUE(LoadObject(loaded, saved, &error)) << error;
    EXPECT_EQ(loaded.m_nPrimitiveType, RenderPrimitiveType_t::LINES);
    // Puts the host's own names back before the local array goes out of scope. The checks above
    // are EXPECT and not ASSERT, so a failed one still reaches this line.
    host.m_Enumerators = before;
}

TEST(RenderMesh, ReadsDrawFlagsInAllForms) {
    struct Case {
        const char* stored;
        uint16_t flags;
    };
    // The bits of a stored number are renumbered: 6 is 2 + 4 and becomes 3, while 33 is 1 + 32 and
    // becomes 4 + 16. Bits from 256 up are dropped, and -1, which has all bits set, gives 223,
    // that is 255 without 32. A string counts only when it is the exact name of a flag, so "1" and
    // the lower-case name give 0. Where m_nFlags is present the separate bools have no say, even
    // if it is 0.
    const Case cases[] = {
        {"m_nFlags = 1", 4},
        {"m_nFlags = 6", 3},
        {"m_nFlags = 33", 20},
        {"m_nFlags = 256", 0},
        {"m_nFlags = -1", 223},
        {"m_nFlags = true", 4},
        {"m_nFlags = \"1\"", 0},
        {"m_nFlags = \"MESH_DRAW_FLAGS_USE_UNCOMPRESSED_PER_VERTEX_LIGHTING\"", 16},
        {"m_nFlags = \"mesh_draw_flags_draw_last\"", 0},
        {"m_nFlags = 0, m_bDrawLast = true", 0},
        {"m_bUseShadowFastPath = true, m_bDrawLast = true, m_bUseCompressedNormalTangent = false", 132},
    };
    for (const Case& c : cases) {
        CMaterialDrawDescriptor draw;
        // The one empty vertex buffer is needed, since a draw without vertex buffers has its flags
        // cleared on loading.
        Read(draw, std::string("{ m_vertexBuffers = [ { } ] ") + c.stored + " }");
        EXPECT_EQ(draw.m_nFlags, c.flags) << c.stored;

        KeyValues3 saved;
        CMaterialDrawDescriptor loaded;
        EXPECT_TRUE(SaveObject(draw, saved));
        // Saving doesn't write the flags as m_nFlags, yet the second load has to arrive at the
        // same bits from what was written.
        EXPECT_FALSE(saved.FindMember("m_nFlags"));
        EXPECT_TRUE(LoadObject(loaded, saved));
        EXPECT_EQ(loaded.m_nFlags, c.flags) << c.stored;
    }
}

TEST(RenderMesh, DrawsNothingWithoutVertexBuffersAndAtMostFour) {
    CMaterialDrawDescriptor draw;
    Read(draw, "{ m_vertexBuffers = [ ] m_nFlags = \"MESH_DRAW_FLAGS_DRAW_LAST\" }");
    EXPECT_EQ(draw.m_nFlags, 0);

    KeyValues3 stored;
    // Five empty tables are one more than fit. Loading reports the failure but keeps the four that
    // have room.
    stored.AddMember("m_vertexBuffers")->SetArrayElementCount(5, KV3BasicType::Table);
    CUtlString error;
    EXPECT_FALSE(LoadObject(draw, stored, &error));
    EXPECT_NE(error.find("can't have 5 vertex buffers"), std::string::npos) << error;
    EXPECT_EQ(draw.m_vertexBuffers.Count(), 4);
}

TEST(RenderMesh, DrawFlagsFollowFromTheLayout) {
    // The results are sums of bits: 18 is 16 + 2. The last field alone gives 32, the one bit that
    // no stored number produced in the cases above.
    EXPECT_EQ(GetMeshDrawFlags({2, true, true, false}), 18);
    EXPECT_EQ(GetMeshDrawFlags({1, false, false, false}), 1);
    EXPECT_EQ(GetMeshDrawFlags({0, false, false, true}), 32);
}

TEST(RenderMesh, HoldsAttachmentsByNameAndAllConstraints) {
    // Covers the irregular entries: arrays shorter than the member they fill, keys that differ
    // only in case, entries without a key or without a value, and a null constraint.
    const char* text = R"({
        m_attachments = [ { key = "b" value = { m_influenceNames = [ "hand" ]
                                                m_bInfluenceRootTransform = [ true, false, true ]
                                                m_influenceFlags = [ "attachment_influence_flags_none", "other" ] } }
                          { key = "A" value = { } }
                          { key = "without a value" } ]
        m_hitboxsets = [ { key = "body" value = { m_name = "1" } }
                         { key = "BODY" value = { m_name = "2" } }
                         { value = { m_name = "3" } } ]
        m_constraints = [ null { _class = "CBoneConstraintPoseSpaceMorph" m_sBoneName = "hand" } ] })";
    CRenderMesh mesh;
    Read(mesh, text);
    ASSERT_EQ(mesh.m_attachments.size(), 2u);
    EXPECT_EQ(mesh.m_attachments.begin()->first, "A");
    // Attachments are found in any letter case. Only two of the three entries arrive, because the
    // one without a value is skipped.
    const CAttachment& b = mesh.m_attachments.find("B")->second;
    EXPECT_EQ(b.m_influenceNames[0], "hand");
    EXPECT_EQ(b.m_influenceNames[1], "");
    // Where m_influenceFlags has an entry it overrules the bool: "none" turns the first true into
    // false, and any other text turns the second false into true. The third has no flags entry and
    // keeps its stored true.
    EXPECT_THAT(b.m_bInfluenceRootTransform, testing::ElementsAre(false, true, true));
    std::string sets;
    // Hitbox sets may share a name. The set without a key gets an empty name and sorts first;
    // "body" and "BODY" count as equal and keep the order of the file.
    for (const auto& [name, set] : mesh.m_hitboxsets) sets += name + set.m_name + " ";
    EXPECT_EQ(sets, "3 body1 BODY2 ") << "none is lost";
    ASSERT_EQ(mesh.m_constraints.size(), 2u);
    EXPECT_FALSE(mesh.m_constraints[0]);
    EXPECT_EQ(mesh.m_constraints[1]->GetTargets().size(), 0u);

    // Whatever is no constraint stays out.
    for (const char* name : {"CBaseConstraint", "CModelConfigElement_Command", "CNobody"}) {
        KeyValues3 stored;
        stored.FindOrCreateMember("m_constraints")->ArrayAddToTail()->SetMemberString("_class", name);
        CUtlString error;
        EXPECT_FALSE(LoadObject(mesh, stored, &error));
        EXPECT_NE(error.find("Failed to allocate an instance of class"), std::string::npos) << error;
        EXPECT_FALSE(mesh.m_constraints[0]);
    }
}

TEST(AnimSkeleton, ReadsTransformsWithoutScale) {
    CAnimSkeleton skeleton;
    // Seven numbers are position and rotation, with the scale taken as 1. With eight, the scale is
    // the fourth number, between position and rotation.
    Read(skeleton, "{ m_localSpaceTransforms = [ [1, 2, 3, 0, 0, 1, 0], [1, 2, 3, 4, 0, 0, 1, 0] ] }");
    EXPECT_EQ(skeleton.m_localSpaceTransforms[0], (CTransform{{1, 2, 3}, 1, {0, 0, 1, 0}}));
    EXPECT_EQ(skeleton.m_localSpaceTransforms[1], (CTransform{{1, 2, 3}, 4, {0, 0, 1, 0}}));
}

TEST(PoseOutput, PlacesBonesBelowTheirParents) {
    const CModel model = MakeTestModel();
    std::vector<CTransform> local(5);
    local[ARM].position = {0, 0, 10};
    local[HAND].position = {5, 0, 0};
    // The bytes hold five transforms but the pose counts three bones, so GOAL, at index 3, is left
    // as it was. The hand adds up to 100 + 0 + 5 along X, with the arm's 10 along Z.
    const ModelPoseOutput_t pose{&model, std::as_bytes(std::span(local)), 3};
    const CTransform root = At({100, 0, 0});

    std::vector<CTransform> bones(5);
    EXPECT_EQ(CalcBoneTransformsFromPose(pose, root, bones), 3);
    EXPECT_TRUE(Near(bones[HAND].position, {105, 0, 10}));
    EXPECT_EQ(bones[GOAL], CTransform());

    // One bit for each bone: 1 selects BODY alone. The result is 2 because the output has only two
    // places, although ARM is skipped and keeps its default.
    const uint32_t body[] = {1};
    bones.assign(2, {});
    EXPECT_EQ(CalcBoneTransformsFromPose(pose, root, bones, body), 2);
    EXPECT_TRUE(Near(bones[BODY].position, {100, 0, 0}));
    EXPECT_EQ(bones[ARM], CTransform());
}

TEST(PoseOutput, ReadsFloatsOnly) {
    CModel model;
    model.m_Bones.resize(1);
    // Offsets count from the end of the bone transforms. The second parameter starts 4 bytes in,
    // and the third is not of the float type.
    model.m_AnimParameters = {{0, CModel::kFloatParameter}, {4, CModel::kFloatParameter}, {0, 2}};
    struct {
        CTransform bone;
        float value = 2.5f;
    } data;
    // The span ends right after `value`, so the parameter at offset 4 lies outside and reads as 0.
    // The size is spelled out because sizeof(data) could include padding.
    const ModelPoseOutput_t pose{&model, {reinterpret_cast<std::byte*>(&data), sizeof(CTransform) + 4}, 1};
    EXPECT_EQ(GetPoseOutputFloat(pose, 0), 2.5f);
    for (int other : {-1, 1, 2, 3}) EXPECT_EQ(GetPoseOutputFloat(pose, other), 0) << other;
    EXPECT_EQ(GetPoseOutputFloat({}, 0), 0);

    // A single parameter index is spread over all four components. Otherwise each component has
    // its own: {2, 0, 1} gives 0 for the wrong type, 2.5 for the float, 0 for the one outside the
    // data, and 0 for the missing fourth.
    model.m_AnimatedMaterialAttributes = {{{}, {0}}, {{}, {2, 0, 1}}};
    EXPECT_EQ(GetAnimatedMaterialAttribute(pose, 0), Vector4D(2.5f, 2.5f, 2.5f, 2.5f));
    EXPECT_EQ(GetAnimatedMaterialAttribute(pose, 1), Vector4D(0, 2.5f, 0, 0));
    EXPECT_EQ(GetAnimatedMaterialAttribute(pose, 2), Vector4D(0, 0, 0, 0));
}

TEST(ResourceHandle, KeepsAnswersOfTheLoadContext) {
    struct Loader final : IKV3TransferInterface_ResourceLoad {
        bool LoadResource(CKV3TransferLoadContext&, const KeyValues3* value, uint64_t type, void* handle) override {
            // The handle is written in both cases, and set to null for an unknown name, so it
            // never keeps an older resource.
            const bool isHat = value->GetString() == std::string_view("models/hat.kmdl");
            *static_cast<CResourceHandle*>(handle) = isHat ? &hat : nullptr;
            return isHat && type == ResourceTypeCode("kmdl");
        }
        ResourceBinding_t hat{.name = "models/hat.kmdl"};
    } loader;
    KeyValues3 stored, saved;
    stored.SetMemberResource("m_hModel", "models/hat.kmdl");
    CKV3TransferLoadContext context;
    context.AddInterface(TransferInterfaceID("RESL"), static_cast<IKV3TransferInterface_ResourceLoad*>(&loader));
    CModelConfigElement_AttachedModel element;
    EXPECT_TRUE(LoadObject(element, stored, context));
    // The element holds the only reference. `loader` owns the binding and is declared first, so
    // the binding outlives the element.
    EXPECT_EQ(loader.hat.referenceCount, 1);
    EXPECT_TRUE(SaveObject(element, saved));
    EXPECT_STREQ(saved.GetMemberString("m_hModel"), "models/hat.kmdl");
}
