/*
 * Draws a small cube through the drawing calls of tools and looks at the scene objects that come
 * out. The first test makes objects in a world of its own and compares their primitives, counts,
 * flags and layers, then clears the binding that holds them. The second goes through a registered
 * renderable, whose callback updates the mesh data and draws within a transform, and compares the
 * vertex buffers of two draws.
 */
#include "toolrender/meshes/drawmesh.h"

#include "iface/globals.h"
#include "standin_render/renderer.h"
#include "testmeshes.h"
#include "toolrender/renderworld.h"

#include <gtest/gtest.h>

TEST(DrawMesh, ShowsEachMaterialAndOverlaysInTheContextsMaterial) {
    StandInRenderer renderer;
    ResourceBinding_t materials[2];
    const MeshRenderMaterial_t wanted[] = {{&materials[0]}, {&materials[1], MESHMATERIAL_HIDDEN}};
    CPolygonMesh mesh = MakeCube(4);
    CPolygonMeshRenderData data;
    // All faces have material 0, so the hidden second material takes nothing away from the counts
    // below.
    data.Update(mesh, wanted);

    ISceneWorld* world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_TOOLS);
    CRenderableBinding binding;
    // Counted after the update, so the buffers that data holds are already in it.
    const int buffers = renderer.GetMemory().buffers;
    {
        CToolRenderContext context({.world = world, .binding = &binding, .flagsToSet = 2});
        ToolModeScope mode(context, TOOLMODE_WIRE_ON_TOP);
        const FaceHandle_t face = mesh.GetAllFaces()[0];
        EXPECT_TRUE(DrawMesh(context, data, nullptr, 8));
        EXPECT_TRUE(DrawMeshOverlay(context, data, MeshOverlayKind::Wires));
        EXPECT_TRUE(DrawMeshFaces(context, data, mesh, {&face, 1}, MeshOverlayKind::Triangles));
        EXPECT_FALSE(DrawMeshFaces(context, data, mesh, {}, MeshOverlayKind::Triangles));
    }
    // Six faces give 6 * 2 * 3 = 36 triangle indices and 6 * 4 * 2 = 48 line indices, a single
    // face 6. The context's flag 2 is on each object; the 8 passed to DrawMesh joins it as 10.
    const struct {
        RenderPrimitive_t primitive;
        int count;
        uint64_t flags;
        int layer;
    } kExpected[] = {{RENDER_TRIANGLES, 36, 10, TOOLLAYER_NONE},
                     {RENDER_LINES, 48, 2, TOOLLAYER_OPAQUE_ON_TOP},
                     {RENDER_TRIANGLES, 6, 2, TOOLLAYER_OPAQUE_ON_TOP}};
    // The call with no faces must have added no fourth object.
    ASSERT_EQ(world->GetObjects().size(), std::size(kExpected));
    for (size_t i = 0; i < std::size(kExpected); ++i) {
        const CSceneObject& object = *world->GetObjects()[i];
        EXPECT_EQ(object.draws.at(0).primitive, kExpected[i].primitive) << i;
        EXPECT_EQ(object.draws[0].count, kExpected[i].count) << i;
        EXPECT_EQ(object.flags, kExpected[i].flags) << i;
        EXPECT_EQ(FindToolLayer(object.layer), kExpected[i].layer) << i;
    }
    EXPECT_EQ(world->GetObjects()[0]->draws[0].material.Get(), &materials[0]);

    EXPECT_GT(renderer.GetMemory().buffers, buffers); // those of the single face
    binding.Clear();
    EXPECT_EQ(renderer.GetMemory().buffers, buffers);
}

TEST(DrawMesh, FillsNoBufferWhenItsOwnerMoves) {
    struct Owner : IToolRenderCallbacks {
        void Render(CToolRenderContext& context) override {
            data.Update(mesh, {&material, 1});
            ToolTransformScope scope(context, place);
            DrawMesh(context, data);
        }
        ResourceBinding_t resource;
        MeshRenderMaterial_t material{&resource};
        CPolygonMesh mesh = MakeCube(4);
        CPolygonMeshRenderData data;
        matrix3x4_t place;
    };
    StandInRenderer renderer;
    CToolRenderWorld world("Test");
    CToolViewWorlds view(world, "View");
    Owner owner;
    CToolRenderable renderable;
    renderable.Register(&owner, &world);
    const auto draw = [&] {
        // Without this the second update would have no reason to call Render again.
        renderable.Invalidate();
        world.UpdateRenderables();
        return renderer.GetObjects(SCENEWORLD_TOOLS).at(0);
    };
    const RenderBufferPtr vertices = draw()->draws.at(0).vertices;
    // Column 3 is the translation, and the cube reaches from -2 to 2, so its least x becomes 100 -
    // 2 = 98.
    owner.place.SetColumn(3, {100, 0, 0});
    const CSceneObject* moved = draw();
    EXPECT_EQ(moved->bounds.m_vMinBounds, Vector(98, -2, -2));
    EXPECT_EQ(moved->draws.at(0).vertices, vertices);
}
