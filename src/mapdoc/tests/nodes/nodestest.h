/*
 * Gives node tests a fixture that holds one undo scope open for its whole life, makes nodes in the
 * shared map and fills meshes with a known grid.
 */
#pragma once

#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

struct MapNodesTest : MapDocTest {
    MapNodesTest() { g_pDataModel->AddElementClasses(g_MovieObjectClasses); }

    template <class Node> Node* Make(const char* name = "", CMapNode* parent = nullptr) {
        return m_Map.CreateNode<Node>(name, parent);
    }
    // A square grid in the XY plane, looking up.
    static void FillMesh(CMapNode& node, int size = 1) {
        auto& mesh = static_cast<CMapMeshBase&>(node).GetPolyMesh();
        // The assignment below replaces the whole mesh, so streams, material and change marks can
        // be set only after it. The guard spans them all.
        const CPolygonMeshChangeGuard change(mesh, "Fill");
        mesh = MakeGrid(size, size);
        EnsureStandardStreams(mesh);
        AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/a.kmat");
        mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
    }
    static void ExpectNear(const Vector& a, const Vector& b, float tolerance = 1e-3f) {
        EXPECT_LT((a - b).Length(), tolerance)
            << a.x << " " << a.y << " " << a.z << ", not " << b.x << " " << b.y << " " << b.z;
    }
    const CUndoScope m_Undo{"Test"};
};
