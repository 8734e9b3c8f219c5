/*
 * Checks the step from a raw mesh to drawable geometry with a few vertices written by hand, and
 * the whole way from child meshes to a surface in a map. The second test changes the map, lets
 * FrameUpdate bring the surface up to date and then reads the node's result, so each change needs
 * that call before its check. Bounds are compared with a tolerance, as the surface follows a grid.
 */
#include "mapdoc/isosurface/isosurface.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// From the origin, with sides of that length.
void MakeCube(CTolmerPolyMesh& mesh, float size) {
    const auto positions = mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
    CPolygonMeshTopology& topology = mesh.Topology();
    topology.AddVertices(8);
    const CUtlVector<VertexHandle_t> vertices = mesh.GetAllVertices();
    {
        MeshStreamWriter<Vector> position(mesh.m_VertexData, positions);
        // The bits of i choose the corner: 5 is binary 101, so x and z are at the far side and y
        // is 0.
        for (int i = 0; i < 8; ++i) position.values[i] = Vector(float(i & 1), float(i >> 1 & 1), float(i >> 2)) * size;
    }
    // Each face runs counterclockwise when seen from outside.
    static constexpr int kFaces[6][4] = {
        {0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {1, 3, 7, 5}, {3, 2, 6, 7}, {2, 0, 4, 6}};
    for (const auto& [a, b, c, d] : kFaces)
        topology.AddFace(std::array{vertices[a], vertices[b], vertices[c], vertices[d]});
    EnsureStandardStreams(mesh);
    AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/a.kmat");
}

TEST(IsosurfaceGeometry, IsWhatRenderersTake) {
    IsosurfaceMesh mesh;
    mesh.vertices.resize(4);
    // The same position gets the texcoord (2, 3) or (3, 4), depending on the axis its normal
    // faces.
    mesh.vertices[0] = {.position = {2, 3, 4}, .normal = {0, 0, 1}, .tangent = {}, .texcoord = {}};
    mesh.vertices[1] = {.position = {2, 3, 4}, .normal = {1, 0, 0}, .tangent = {}, .texcoord = {}};
    // The second one has only three vertices and must leave no trace in triangles or lines.
    mesh.quads = {{{0, 1, 2, 3}, 4}, {{0, 1, 2, -1}, 3}};
    const IsosurfaceGeometry_t geometry = MakeIsosurfaceGeometry(mesh);
    EXPECT_THAT(geometry.triangles, ElementsAre(0, 1, 2, 0, 2, 3));
    EXPECT_THAT(geometry.lines, ElementsAre(0, 1, 1, 2, 2, 3, 3, 0));
    EXPECT_EQ(geometry.vertices[0].texcoord, (Vector2D{2, 3}));
    EXPECT_EQ(geometry.vertices[1].texcoord, (Vector2D{3, 4}));
}

TEST_F(MapDocTest, ASurfaceEnclosesItsMeshes) {
    g_pDataModel->AddElementClasses(g_MovieObjectClasses);
    const CUndoScope undo("Test");
    auto* volume = m_Map.CreateNode<CMapIsoSurface>("volume");
    EXPECT_FALSE(volume->AddChild(m_Map.CreateNode<CMapNode>("no mesh")));
    const auto addCube = [&](const Vector& origin) {
        auto* cube = m_Map.CreateNode<CMapMesh>("cube", volume);
        MakeCube(cube->GetPolyMesh(), 20);
        cube->SetOrigin(origin);
        return cube;
    };
    addCube({});
    // Overlaps the first cube, so together they reach from 0 to 30 along x.
    CMapMesh* second = addCube({10, 0, 0});
    m_Map.FrameUpdate();
    const AABB_t& bounds = volume->GetResult().surface.bounds;
    EXPECT_NEAR(bounds.m_vMinBounds.x, 0, 1.5f);
    EXPECT_NEAR(bounds.m_vMaxBounds.x, 30, 1.5f);
    second->SetOrigin({15, 0, 0});
    m_Map.FrameUpdate();
    EXPECT_NEAR(volume->GetResult().surface.bounds.m_vMaxBounds.x, 35, 1.5f);
    m_Map.SetNodesHidden(std::array<CMapNode*, 1>{second}, true);
    // Asks for a rebuild, so the check below sees a surface made while the cube was hidden.
    volume->SetResolution(volume->m_nResolution + 1);
    m_Map.FrameUpdate();
    EXPECT_NEAR(volume->GetResult().surface.bounds.m_vMaxBounds.x, 35, 1.5f) << "whatever is hidden";
    m_Map.SetNodesHidden(std::array<CMapNode*, 1>{second}, false);
    // No option that draws the grid is on yet, so the job didn't keep it.
    EXPECT_TRUE(volume->GetResult().cells.empty());
    volume->SetPropertyValue("Draw cells", "1");
    m_Map.FrameUpdate();
    EXPECT_FALSE(volume->GetResult().cells.empty());
    EXPECT_EQ(volume->GetDisplayName(), "Voxel volume (2 components)");

    // One value below the range and one above it.
    for (const auto& [wanted, expected] : {std::pair(2, 4), {5000, 1024}}) {
        volume->SetResolution(wanted);
        EXPECT_EQ(volume->m_nResolution, expected);
    }
}

} // namespace
