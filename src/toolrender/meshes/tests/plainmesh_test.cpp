#include "toolrender/meshes/plainmesh.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "standin_render/renderer.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

struct OneMaterial final : IMaterialSystem2, IMaterial2 {
    // MakeMeshBuffers is given no material system, so the global has to be set before it is
    // called.
    OneMaterial() { g_pMaterialSystem2 = this; }
    ~OneMaterial() { g_pMaterialSystem2 = nullptr; }
    const IMaterial2* GetMaterial(const ResourceBinding_t*) override { return this; }
    bool GetInt(CUtlStringToken, int32_t*) const override { return false; }
    bool GetFloat(CUtlStringToken, float*) const override { return false; }
    bool GetVector(CUtlStringToken, Vector*) const override { return false; }
    bool GetTexture(CUtlStringToken, const ResourceBinding_t**) const override { return false; }
    std::span<const ShaderVertexInput_t> GetShaderInputs() const override { return inputs; }
    std::vector<ShaderVertexInput_t> inputs;
};

} // namespace

TEST(PlainMesh, HasWhatTheMaterialReads) {
    const StandInRenderer renderer;
    OneMaterial material;
    ResourceBinding_t resource;
    CMesh mesh;
    const MeshVertexAttribute_t attributes[] = {{},
                                                {.m_Name = "color", .m_nOffset = 3, .m_nFloatCount = 4},
                                                {.m_Name = "texcoord", .m_nOffset = 7, .m_nFloatCount = 2}};
    mesh.AllocateMesh(3, 3, 9, attributes);
    // Float k of vertex v is 9 * v + k, which tells where each value came from. The third vertex
    // starts at 18, hence the upper bound (18, 19, 20).
    for (int i = 0; i < 27; ++i) mesh.m_Vertices[i] = float(i);
    mesh.m_Indices = {0, 1, 2};
    const MeshSceneObjectDesc_t all = MakeMeshBuffers(mesh, &resource);
    EXPECT_EQ(all.draw.vertices->GetDesc().stride, 36);
    EXPECT_EQ(all.draw.count, 3);
    EXPECT_EQ(all.bounds.m_vMaxBounds, Vector(18, 19, 20));

    for (const char* name : {"position", "texcoord"}) {
        ShaderVertexInput_t& input = material.inputs.emplace_back();
        std::strcpy(input.inputName, name);
        std::strcpy(input.semanticName, name);
    }
    const RenderBufferPtr some = MakeMeshBuffers(mesh, &resource).draw.vertices;
    // Three floats of position and two of texcoord make 20 bytes. The second vertex keeps 9 to 11,
    // skips the colour at 12 to 15 and goes on with 9 + 7 = 16.
    ASSERT_EQ(some->GetDesc().stride, 20);
    float second[5];
    std::memcpy(second, some->GetBytes().data() + 20, sizeof second);
    EXPECT_EQ(std::vector<float>(second, second + 5), (std::vector<float>{9, 10, 11, 16, 17}));

    // Without indices there is nothing to draw, and no vertex buffer is made though the vertices
    // remain.
    mesh.m_Indices.clear();
    EXPECT_FALSE(MakeMeshBuffers(mesh, &resource).draw.vertices);
}
