/*
 * A fixture for tests that select parts of meshes by where they lie. MakeMesh builds a grid with a
 * material, Find turns a place in it into an item to select, and Describe turns selected items
 * back into texts to compare. Both rely on PositionOf, so they agree on where a part is.
 */
#pragma once
// A map with flat meshes of square faces, whose parts have names.

#include "mapdoc/groups/group.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/selection/selection.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

#include <gmock/gmock.h>

struct SelectionTest : MapDocTest {
    SelectionTest() {
        // A static local is initialized once, so the classes are registered by the first test and
        // not again by those that follow.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
    }
    CMapMesh* MakeMesh(const char* name, int columns, int rows, CMapNode* parent = nullptr) {
        auto* mesh = m_Map.CreateNode<CMapMesh>(name, parent);
        mesh->GetPolyMesh() = MakeGrid(columns, rows);
        EnsureStandardStreams(mesh->GetPolyMesh());
        AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "materials/wall.kmat");
        return mesh;
    }
    // Positions in the mesh's space: a face by its centre, an edge by its middle.
    static Vector PositionOf(const MapItem_t& item) {
        const CPolygonMesh& mesh = item.GetMesh()->GetPolyMesh();
        if (item.kind == MapItemKind::Vertex) return mesh.GetPosition({item.part});
        if (item.kind == MapItemKind::Face) return *ComputeFaceCenter(mesh, {item.part});
        const auto [start, end] = GetEdgeEndPositions(mesh, {item.part});
        return (start + end) * 0.5f;
    }
    static MapItem_t Find(CMapMesh* mesh, MapItemKind kind, float x, float y) {
        CMapNode* const nodes[] = {mesh};
        for (const MapItem_t& item : GetPartsOfNodes(nodes, kind))
            if ((PositionOf(item) - Vector(x, y, 0)).Length() < 0.01f) return item;
        // Throws instead of returning an empty item, so that a mistyped place fails at once and
        // not in some later check.
        throw std::runtime_error(CUtlString::CreateFormatted("nothing at %g %g", x, y));
    }
    static std::vector<std::string> Describe(std::span<const MapItem_t> items) {
        std::vector<std::string> texts;
        for (const MapItem_t& item : items) {
            const Vector position = PositionOf(item);
            texts.push_back(CUtlString::CreateFormatted("%g %g", position.x, position.y));
        }
        // Sorting makes the result independent of the order of selection, and unique needs it to
        // find repeats. Two parts at the same place give one text.
        std::ranges::sort(texts);
        texts.erase(std::ranges::unique(texts).begin(), texts.end());
        return texts;
    }
    // Stays open for the whole test, as a member that is made after the base class with its map
    // and destroyed before it.
    const CUndoScope m_Undo{"Test"};
};
