/*
 * Provides a test fixture that writes a small tile set map to disk, and helpers to make tile
 * meshes and to ask what they show. The constructor builds the tiles in a document of its own and
 * saves it, so tests reach them only through the file name, as a user's map would.
 */
#pragma once
// Meshes with tiles, for tests.

#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/tests/testmap.h"
#include "mapdoc/tilemesh/tilemesh.h"
#include "mapdoc/tiles/tests/testtileset.h"
#include "mapdoc/tiles/tile.h"
#include "movieobjects/movieobjects.h"
#include "polygonmesh/tests/testmesh.h"

// With maps/tiles.kmap, which has two brick tiles and a wooden one.
struct TileMeshTest : MapDocTest {
    TileMeshTest() {
        // Runs once per process, however many tests construct the fixture, since a static local is
        // initialized a single time.
        static const bool isFirst = (g_pDataModel->AddElementClasses(g_MovieObjectClasses), true);
        (void)isFirst;
        const CUndoScope undo("Tiles");
        CMapDoc tiles;
        EXPECT_TRUE(tiles.NewMap("maps/tiles.kmap"));
        auto* set = tiles.CreateNode<CMapTileSet>("base");
        AddTileProperty(*set, "style", {"brick", "wood"});
        AddTileProperty(*set, "mesh_edge_connectivity", {"open", "closed"}, TILE_EDGES).m_bProcedural = true;
        const struct {
            const char *name, *style, *edge;
        } rows[] = {{"wall", "brick", "*"}, {"arch", "brick", "*"}, {"fence", "wood", "*"}};
        for (const auto& row : rows) {
            auto* tile = tiles.CreateNode<CMapTile>(row.name, set);
            tile->SetBaseWidth(1);
            tile->SetBaseHeight(1);
            tile->GetPropertyValues().SetValue("style", 0, row.style);
            for (int edge = 5; edge < 9; ++edge)
                tile->GetPropertyValues().SetValue("mesh_edge_connectivity", edge, row.edge);
            tiles.CreateNode<CMapNode>("stone", tile);
            tiles.CreateNode<CMapGameDataNode>("", tile)->SetGameClassName("light_lamp");
            auto* mesh = tiles.CreateNode<CMapMesh>("", tile);
            mesh->GetPolyMesh() = MakeGrid(1, 1);
            // Each tile has a material named after it, so a test can tell from
            // "materials/fence.kmat" which tile it met.
            AssignMaterialToFaces(mesh->GetPolyMesh(),
                                  mesh->GetPolyMesh().GetAllFaces(),
                                  ("materials/" + std::string(row.name) + ".kmat").c_str());
        }
        EXPECT_TRUE(tiles.SaveMapFile());
    }
    // Makes a row of `width` faces, still without a tile set. The tests call it within an undo
    // scope.
    CMapTileMesh* MakeMesh(CMapDoc& map, int width) {
        auto* mesh = map.CreateNode<CMapTileMesh>("mesh");
        mesh->GetPolyMesh() = MakeGrid(width, 1);
        EnsureStandardStreams(mesh->GetPolyMesh());
        AssignMaterialToFaces(mesh->GetPolyMesh(), mesh->GetPolyMesh().GetAllFaces(), "materials/wall.kmat");
        return mesh;
    }
    static size_t CountLamps(const CMapDoc& map) { // at all places where one sees them
        size_t count = 0;
        for (const CMapNode* lamp : map.GetWorld()->FindEntitiesByClass("light_lamp", CMapWorld::FIND_IN_PREFABS))
            count += lamp->GetInstancePaths(MapPaths::Visible).size();
        return count;
    }
    // Takes a position in GetAllFaces(), not a face id. A face without tiles gives "".
    static std::string GetTileName(const CMapTileMesh& mesh, int face) {
        const CTileInstanceSet* tiles = mesh.GetTiles(mesh.GetPolyMesh().GetAllFaces()[face]);
        return tiles && tiles->GetTile() ? tiles->GetTile()->GetName() : "";
    }
};
