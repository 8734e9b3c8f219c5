/*
 * Checks how a mesh becomes batches of buffers, and what is made from these: overlays, models, ray
 * tracing structures and the buffers of single instances. A host puts itself in the place of the
 * material and mesh systems, so that tests can set what shaders read and when materials are ready,
 * and can look at the draws of the last model. Most tests update the data, change one thing,
 * update again and compare build numbers, buffers or counts. Instances come after that, as they
 * take their layout from data that is up to date.
 */
#include "toolrender/meshes/renderdata.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/meshsystem.h"
#include "iface/resourcesystem.h"
#include "standin_render/renderer.h"
#include "testmeshes.h"
#include "toolrender/meshes/rendermodel.h"
#include "toolrender/meshes/samples.h"

#include <gmock/gmock.h>

#include <bit>
#include <cstring>

using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

namespace {

struct Material final : IMaterial2 {
    std::vector<ShaderVertexInput_t> inputs;
    int pendingWork = 0;       // until it is ready; negative: for ever
    CUtlStringToken attribute; // is 1, and there are no others

    bool GetInt(CUtlStringToken name, int32_t* value) const override {
        // The value is written only for the one known name and stays as it was for others.
        if (name == attribute) *value = 1;
        return name == attribute;
    }
    bool GetFloat(CUtlStringToken, float*) const override { return false; }
    bool GetVector(CUtlStringToken, Vector*) const override { return false; }
    bool GetTexture(CUtlStringToken, const ResourceBinding_t**) const override { return false; }
    bool IsReady() const override { return pendingWork == 0; }
    std::span<const ShaderVertexInput_t> GetShaderInputs() const override { return inputs; }
};

// A renderer with two materials, and the models that were made with it.
struct Host final : IMaterialSystem2, IMeshSystem {
    // The renderer is a member and therefore exists before this body runs. It also outlives the
    // destructor's body, which takes the globals back first.
    Host() {
        g_pMaterialSystem2 = this;
        g_pMeshSystem = this;
    }
    ~Host() {
        g_pMaterialSystem2 = nullptr;
        g_pMeshSystem = nullptr;
    }
    const IMaterial2* GetMaterial(const ResourceBinding_t* resource) override {
        // The place in the array picks the material, so this takes only the first two resources.
        // The third stands for models and has no material.
        return &materials[resource - resources];
    }
    // Does one step for each material that still waits. The step that finishes a material counts
    // as work too: going from 1 to 0 returns true, and only the next call returns false. Negative
    // counts are passed over, so a material that never gets ready reports no work.
    bool ProcessPendingWork() override {
        bool hasWork = false;
        for (Material& material : materials)
            if (material.pendingWork > 0) hasWork = --material.pendingWork >= 0;
        return hasWork;
    }
    CResourceHandle CreateModel(const char*, std::vector<RenderModelMesh_t> meshes) override {
        // Only the meshes of the latest model are kept, so a test has to look at them, or copy
        // them, before it makes another.
        model = std::move(meshes);
        return &resources[2];
    }
    CSceneObject* CreateModelObject(const CResourceHandle&, const matrix3x4_t&, uint64_t, bool, ISceneWorld*) override {
        return nullptr;
    }
    std::span<const MeshGeometry_t> GetGeometry(const CResourceHandle&, int) override { return {}; }
    std::shared_ptr<IMeshRayTracing> GetRayTracing(const CResourceHandle&, int) override { return nullptr; }
    uint16_t GetSortId(const CResourceHandle&) override { return 0; }
    uint64_t GetDefaultFlags(uint16_t, uint64_t) override { return 0; }

    StandInRenderer renderer;
    Material materials[2];
    ResourceBinding_t resources[3];
    std::vector<RenderModelMesh_t> model;
};

// A missing buffer gives an empty list. Elements have to be four bytes wide, as the count is taken
// for the number of ints.
std::vector<int> GetInts(const RenderBufferPtr& buffer) {
    std::vector<int> numbers(buffer ? size_t(buffer->GetDesc().count) : 0);
    if (!numbers.empty()) std::memcpy(numbers.data(), buffer->GetBytes().data(), numbers.size() * 4);
    return numbers;
}

// Goes by the size in bytes instead of the count, since a vertex holds several floats. Unlike
// GetInts it needs a buffer.
std::vector<float> GetFloats(const RenderBufferPtr& buffer) {
    std::vector<float> numbers(buffer->GetBytes().size() / 4);
    std::memcpy(numbers.data(), buffer->GetBytes().data(), numbers.size() * 4);
    return numbers;
}

} // namespace

TEST(PolygonMeshRenderData, HasABatchForEachMaterialWithWhatItsShaderReads) {
    Host host;
    // A position is 12 bytes, and texture coordinates add 8, which gives the strides 12 and 20
    // below.
    host.materials[0].inputs = {{"PosXyz", "POSITION", 0}};
    host.materials[1].inputs = {{"PosXyz", "POSITION", 0}, {"uv", "TEXCOORD", 0}};
    const MeshRenderMaterial_t materials[] = {{&host.resources[0]}, {&host.resources[1]}};
    CPolygonMesh mesh = MakeCube(4);
    mesh.SetMaterialCount(2);
    // Together with the flags: the first and fifth faces go to material 0 and the second to
    // material 1. The third and fourth are hidden by flags 1 and 2, while flag 4 doesn't hide the
    // fifth. The last asks for material 7 of two and is left out. That makes 2 + 1 = 3 faces.
    std::ranges::copy(std::array{0, 1, 1, 1, 0, 7},
                      MeshStreamWriter<int>(mesh.m_FaceData, MeshSemantic::MaterialIndex).values.begin());
    std::ranges::copy(std::array{0, 0, 1, 2, 4, 0},
                      MeshStreamWriter<int>(mesh.m_FaceData, MeshSemantic::Flags).values.begin());

    {
        // The scope ends the data's life before the buffers are counted below.
        CPolygonMeshRenderData data;
        EXPECT_EQ(data.Update(mesh, {}), 0);
        EXPECT_EQ(data.Update(mesh, materials), 3); // without the hidden ones and the one that has no such material
        EXPECT_EQ(data.GetBatches()[0].faceCount, 2);
        EXPECT_EQ(data.GetBatches()[0].vertexCount, 8);
        EXPECT_EQ(data.GetBatches()[0].streams[0].stride, 12);
        EXPECT_EQ(data.GetBatches()[1].streams[0].stride, 20);
        EXPECT_EQ(data.GetBatches()[1].streams[0].vertices->GetDesc().count, 4);
        EXPECT_EQ(data.GetBatches()[1].texelDensity, 1); // texture coordinates are the places
        EXPECT_EQ(data.GetBounds(), (AABB_t{{-2, -2, -2}, {2, 2, 2}}));
        // Positions and texture coordinates of the upper face.
        const std::vector<float> floats = GetFloats(data.GetBatches()[1].streams[0].vertices);
        // Each vertex is five floats: x, y, z, u, v. The upper face lies at z = 4 / 2 = 2.
        for (int i = 0; i < 20; i += 5) {
            EXPECT_EQ(floats[i + 2], 2);
            EXPECT_EQ((std::pair(floats[i], floats[i + 1])), (std::pair(floats[i + 3], floats[i + 4])));
        }
        // Three visible faces give 3 * 6 = 18 triangle indices and 3 * 4 * 2 = 24 wire indices.
        // None is subdivided, so there are no lines inside.
        EXPECT_THAT(GetInts(data.GetOverlayIndices(MeshOverlayKind::Triangles)), SizeIs(18));
        EXPECT_THAT(GetInts(data.GetOverlayIndices(MeshOverlayKind::Wires)), SizeIs(24));
        EXPECT_FALSE(data.GetOverlayIndices(MeshOverlayKind::GridLines));

        // Nothing is built again until something changes.
        const uint64_t build = data.GetBuildNumber();
        data.Update(mesh, materials);
        EXPECT_EQ(data.GetBuildNumber(), build);
        // The number of faces stays 3 while the second batch grows from one face to two.
        EXPECT_EQ(data.Update(mesh, materials, {.overrideMaterial = 1}), 3);
        EXPECT_EQ(data.GetBatches()[1].faceCount, 2);
        // The face that asks for material 7 is drawn now as well; the two hidden ones stay out, 6
        // - 2 = 4.
        EXPECT_EQ(data.Update(mesh, {materials, 1}), 4); // one material does for all
        // Mesh and list of materials stay the same here. A change in what the shader reads must be
        // enough for new buffers, or the old layout would be drawn with the new shader.
        host.materials[0].inputs = host.materials[1].inputs;
        data.Update(mesh, {materials, 1});
        EXPECT_EQ(data.GetBatches()[0].streams[0].stride, 20);

        for (Vector& p : MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values) p = {};
        // The data still holds the cube as it was, until the next update.
        EXPECT_FALSE(data.IsOf(mesh));
        CUtlVector<FaceHandle_t> failed;
        data.Update(mesh, materials, {}, &failed);
        // Faces without area are reported, but only those that would be drawn: the same three as
        // above.
        EXPECT_THAT(failed, SizeIs(3));
    }
    EXPECT_EQ(host.renderer.GetMemory().buffers, 0);
}

TEST(PolygonMeshRenderData, WaitsForMaterialsButNotForEver) {
    Host host;
    const MeshRenderMaterial_t material{&host.resources[0]};
    const CPolygonMesh mesh = MakeCube(4);
    CPolygonMeshRenderData data;
    // One update has to work off all three steps, since its batch must not have failed when it
    // returns.
    host.materials[0].pendingWork = 3;
    EXPECT_EQ(data.Update(mesh, {&material, 1}), 6);
    EXPECT_FALSE(data.GetBatches()[0].hasFailed);

    // This material never gets ready and the host reports no work for it, so the update has to
    // give up instead of waiting on.
    host.materials[0].pendingWork = -1;
    EXPECT_EQ(data.Update(mesh, {&material, 1}), 6); // with the error material
    EXPECT_TRUE(data.GetBatches()[0].hasFailed);
    // A failed material must not cause a new build at each update.
    const uint64_t build = data.GetBuildNumber();
    data.Update(mesh, {&material, 1});
    EXPECT_EQ(data.GetBuildNumber(), build);

    // The mesh and the list are unchanged, so the update has to look at the readiness of failed
    // materials again.
    host.materials[0].pendingWork = 0; // somebody mended it
    data.Update(mesh, {&material, 1});
    EXPECT_FALSE(data.GetBatches()[0].hasFailed);
}

TEST(PolygonMeshRenderData, GivesBuffersOfSomeFaces) {
    Host host;
    const MeshRenderMaterial_t material{&host.resources[0]};
    CPolygonMesh mesh = MakeCube(4);
    const CUtlVector<FaceHandle_t> faces = mesh.GetAllFaces();
    SetFaceSubdivisionLevel(mesh, faces[5], 1);
    CPolygonMeshRenderData data;
    // With subdivision off the sixth face is flat like the others: 6 * 2 * 3 = 36 indices.
    data.Update(mesh, {&material, 1}, {.useSubdivision = false});
    EXPECT_THAT(GetInts(data.GetOverlayIndices(MeshOverlayKind::Triangles)), SizeIs(36));
    data.Update(mesh, {&material, 1});
    EXPECT_THAT(GetInts(data.GetOverlayIndices(MeshOverlayKind::GridLines)), SizeIs(16));

    // The empty handle in the middle must be skipped without an effect on the faces around it.
    const FaceHandle_t some[] = {faces[5], {}, faces[1]};
    const auto buffers = data.BuildBuffersForFaces(mesh, some, MeshOverlayKind::Wires);
    ASSERT_TRUE(buffers);
    EXPECT_EQ(buffers->vertices->GetDesc().count, 16 + 5); // the flat one has a point more beside the other
    const std::vector<int> indices = GetInts(buffers->indices);
    // Both faces share one vertex buffer, so the indices of the second start after the vertices of
    // the first: 16 + 5 vertices end at index 20.
    EXPECT_EQ(std::ranges::max(indices), buffers->vertices->GetDesc().count - 1);
    // Only the empty handle is left in this span, and no faces means no buffers.
    EXPECT_FALSE(data.BuildBuffersForFaces(mesh, std::span(some).subspan(1, 1), MeshOverlayKind::Wires));

    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    const CSceneObject* object = CreateMeshOverlay(data, *buffers, MeshOverlayKind::Wires, {}, world, 8);
    ASSERT_TRUE(object);
    EXPECT_EQ(object->draws[0].primitive, RENDER_LINES);
    EXPECT_EQ(object->draws[0].count, int(indices.size()));
    EXPECT_EQ(object->flags, 8u);
    EXPECT_TRUE(CreateMeshOverlay(data, MeshOverlayKind::Triangles, {}, world));
    // From here on the data has nothing to make overlays from, though it still knows the mesh it
    // was built for.
    data.ReleaseBuffers();
    EXPECT_FALSE(CreateMeshOverlay(data, MeshOverlayKind::Triangles, {}, world));
    EXPECT_GT(host.renderer.GetMemory().buffers, 0); // the objects still draw theirs
}

TEST(PolygonMeshRenderData, IsTracedByDevicesThatCan) {
    Host host;
    // Passes buffers and layouts on to the device that was there before, and keeps the
    // descriptions of ray tracing structures in the order they were asked for.
    struct Device final : IRenderDevice {
        Vector GetTextureColor(const ResourceBinding_t*) override { return {}; }
        RenderBufferPtr CreateBuffer(const RenderBufferDesc_t& desc, std::span<const std::byte> data) override {
            return device.CreateBuffer(desc, data);
        }
        const RenderInputLayout_t* CreateInputLayout(const char* name,
                                                     std::span<const PackedInputLayoutField_t> fields) override {
            return device.CreateInputLayout(name, fields);
        }
        bool HasCapability(RenderCapability) const override { return canTrace; }
        RenderRayTracingPtr CreateRayTracing(const RenderRayTracingDesc_t& desc) override {
            seen.push_back(desc);
            return std::make_shared<IRenderRayTracing>();
        }
        // Bound when the object is made, so the global may be replaced only after that. The other
        // way round the device would call itself.
        IRenderDevice& device = *g_pRenderDevice;
        std::vector<RenderRayTracingDesc_t> seen;
        bool canTrace = true;
    } device;
    g_pRenderDevice = &device;

    CPolygonMesh mesh = MakeCube(4);
    // One face of six gets a batch of its own: 5 * 2 = 10 triangles for the first and 2 for the
    // second.
    MeshStreamWriter<int>(mesh.m_FaceData, MeshSemantic::MaterialIndex).values[0] = 1;
    const MeshRenderMaterial_t materials[] = {{&host.resources[0]}, {&host.resources[1]}};
    // Returns a copy, because the next model replaces the host's meshes.
    const auto getDraws = [&](const CPolygonMeshRenderData& data, const CPolygonMeshInstanceRenderData* instance) {
        CreateMeshRenderModel(data, instance);
        return host.model.at(0).draws;
    };
    CPolygonMeshRenderData data;
    data.Update(mesh, materials);
    ASSERT_THAT(device.seen, SizeIs(2));
    EXPECT_EQ(device.seen[0].triangleCount, 10);
    EXPECT_EQ(device.seen[1].triangleCount, 2);
    EXPECT_EQ(device.seen[1].vertexCount, 4);
    EXPECT_EQ(device.seen[0].vertices, data.GetBatches()[0].streams[0].vertices);
    EXPECT_EQ(device.seen[0].name, "PolygonMeshBLASTriangleDesc");
    const std::vector<SceneObjectDraw_t> before = getDraws(data, nullptr);
    ASSERT_THAT(before, SizeIs(2));
    EXPECT_TRUE(before[0].rayTracing && before[1].rayTracing && before[0].rayTracing != before[1].rayTracing);
    // An update without changes asks for no new structures, so there are still two.
    data.Update(mesh, materials);
    EXPECT_THAT(device.seen, SizeIs(2));
    // Moving one vertex renews the structures of both batches, 2 + 2 = 4, as old ones would be hit
    // where the mesh no longer is.
    MeshStreamWriter<Vector>(mesh.m_VertexData, MeshSemantic::Position).values[0] = Vector(9, 9, 9);
    data.Update(mesh, materials);
    EXPECT_THAT(device.seen, SizeIs(4));
    EXPECT_NE(getDraws(data, nullptr)[0].rayTracing, before[0].rayTracing);

    // An instance that is bent is met as it is bent.
    CMeshInstanceStreamData streams;
    const PolygonMeshStreamId_t position = mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position);
    // The highest sample that any batch reads, plus one, is the least number of elements that
    // covers them all.
    const int samples = std::max(data.GetBatches()[0].maxSource, data.GetBatches()[1].maxSource) + 1;
    streams.SetElementCount(samples);
    CPolygonMeshInstanceRenderData instance;
    instance.UpdateRenderData(mesh, data, streams);
    // The streams have a size but no values yet, so the instance shares the structure of the mesh.
    EXPECT_EQ(getDraws(data, &instance)[0].rayTracing, data.GetBatches()[0].rayTracing);
    // Three words for each position, all zero, which puts every vertex in one place.
    ASSERT_TRUE(streams.SetValues(position, MESH_INSTANCE_VERTEX_DATA, CUtlVector<uint32_t>(size_t(samples) * 3)));
    instance.UpdateRenderData(mesh, data, streams);
    const SceneObjectDraw_t bent = getDraws(data, &instance)[0];
    EXPECT_NE(bent.rayTracing, data.GetBatches()[0].rayTracing);
    // The fifth description is the instance's own, and it must read the same vertices that are
    // drawn.
    EXPECT_EQ(device.seen[4].vertices, bent.vertices);

    device.canTrace = false;
    device.seen.clear();
    CPolygonMeshRenderData other;
    other.Update(mesh, materials);
    EXPECT_THAT(device.seen, IsEmpty());
    EXPECT_FALSE(getDraws(other, nullptr)[0].rayTracing);
    // The local device goes away at the end of this test, before the host and its renderer, so the
    // global must not be left pointing to it.
    g_pRenderDevice = &device.device;
}

TEST(PolygonMeshInstanceRenderData, ReplacesWhatAnInstanceHasOfItsOwn) {
    Host host;
    const MeshRenderMaterial_t material{&host.resources[0]};
    CPolygonMesh mesh = MakeCube(4);
    const PolygonMeshStreamId_t paint = mesh.m_FaceVertexData.CreateStream(MeshValueKind::Float, [] {
        PolygonMeshStreamDesc_t desc;
        desc.name = "paint";
        desc.semanticIndex = 0;
        desc.parameter = 1; // a vertex buffer of its own
        desc.changeClasses = MESH_CHANGES_RENDERING;
        return desc;
    }());
    // Besides samples taken as they are, this gives the flat neighbours vertices in the middle of
    // a side, which have to be blended from two samples.
    SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[0], 1);
    CPolygonMeshRenderData data;
    data.Update(mesh, {&material, 1});

    const int samples = int(GetStreamSamples(mesh, SubdivisionPatchData::OfCorners, paint)->size());
    CMeshInstanceStreamData streams;
    streams.SetElementCount(samples);
    CUtlVector<uint32_t> values;
    // Each sample holds its own number, so a value in the buffer tells which samples it was made
    // from.
    for (int i = 0; i < samples; ++i) values.push_back(std::bit_cast<uint32_t>(float(i)));
    ASSERT_TRUE(streams.SetValues(paint, MESH_INSTANCE_CORNER_DATA, values));

    CPolygonMeshInstanceRenderData instance;
    instance.UpdateRenderData(mesh, data, streams);
    const RenderBufferPtr own = instance.GetVertices(data, 0, 1);
    ASSERT_TRUE(own);
    EXPECT_FALSE(instance.GetVertices(data, 0, 0)); // positions are those of the mesh
    const CUtlVector<SubdivisionStitchVertex_t>& sources = data.GetBatches()[0].sources;
    const std::vector<float> floats = GetFloats(own);
    ASSERT_EQ(floats.size(), sources.size());
    // A vertex lies between samples a and b at t. With a = 4, b = 5 and t = 0.5 the buffer must
    // hold 4.5.
    for (int i = 0; i < sources.Count(); ++i)
        EXPECT_FLOAT_EQ(floats[i], std::lerp(float(sources[i].a), float(sources[i].b), sources[i].t));
    instance.UpdateRenderData(mesh, data, streams);
    // The same streams and data keep the buffer instead of filling another.
    EXPECT_EQ(instance.GetVertices(data, 0, 1), own);

    instance.SetMaterialOverride(0, &host.resources[1]);
    CUtlVector<int> drawOfBatch;
    EXPECT_TRUE(CreateMeshRenderModel(data, &instance, &drawOfBatch));
    // Tells for each batch which draw of the model is its own; here batch 0 has draw 0.
    EXPECT_THAT(drawOfBatch, ElementsAre(0));
    const SceneObjectDraw_t& draw = host.model.at(0).draws.at(0);
    // The instance's paint goes beside the vertices of the mesh, which it goes on sharing.
    EXPECT_EQ(draw.moreVertices, own);
    EXPECT_EQ(draw.vertices, data.GetBatches()[0].streams[0].vertices);
    EXPECT_EQ(draw.material.Get(), &host.resources[1]);

    instance.UpdateRenderData(mesh, data, {}); // the paint was undone
    EXPECT_FALSE(instance.GetVertices(data, 0, 1));
    instance.UpdateRenderData(mesh, data, streams);
    EXPECT_TRUE(instance.GetVertices(data, 0, 1));

    // After the mesh has changed, the old values stay until they fit again, and aren't drawn.
    SetFaceSubdivisionLevel(mesh, mesh.GetAllFaces()[0], 2);
    // At level 2 the face has 4 * 9 = 36 samples instead of 16, so the mesh has 56 while the
    // streams still hold 36.
    data.Update(mesh, {&material, 1});
    instance.UpdateRenderData(mesh, data, streams);
    EXPECT_FALSE(instance.GetVertices(data, 0, 1));

    const MeshRenderMaterial_t hidden{&host.resources[0], 1 | MESHMATERIAL_MARKED};
    data.Update(mesh, {&hidden, 1});
    // The only material is hidden, so no draws are left and no model is made.
    EXPECT_FALSE(CreateMeshRenderModel(data));
    host.materials[0].attribute = CUtlStringToken("mapbuilder.nodraw");
    // The mark comes from the list of materials, and isNoDraw from the attribute of the material
    // itself.
    const MeshBatchRenderFlags_t flags = GetBatchMaterialRenderFlags(data, 0);
    EXPECT_TRUE(flags.isNoDraw && flags.isMarked && !flags.hidesForBuild);
    // There is one material, so index 1 is past the end and must give flags without the mark.
    EXPECT_FALSE(GetBatchMaterialRenderFlags(data, 1).isMarked);
}
