/*
 * Writes two maps: a small one that holds a tile set with a single tile, then the large one, whose
 * tile grid names the first. WriteLargeMap makes most kinds of node in shares of the requested
 * number, and Maker places them with one generator of fixed seed. Each draw moves that generator
 * on, so a draw that is added, dropped or reordered changes the random places after it. Terrain,
 * tile grid and a named mesh come once at any size, beside the square that the others fill.
 */
#include "largemap.h"

#include "mapdoc/entities/entity.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshpositions.h"
#include "mapdoc/mesh/meshstreams.h"

#include "mapdoc/groups/group.h"
#include "mapdoc/overlays/staticoverlay.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/terrain/ground.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/tilegrid/treltilegrid.h"
#include "mapdoc/tiles/tile.h"
#include "polygonmesh/tests/testmesh.h"

#include <cmath>
#include <random>

namespace {

constexpr const char* kTileMap = "maps/largemap_tiles.kmap";

struct Maker {
    CMapDoc& map;
    const float size;
    std::mt19937 random{1}; // its numbers are the same everywhere, other than those of distributions

    // Goes in steps of 1/65536 of the range: a draw of 16384 in Between(0, 360) gives 90. The
    // fraction stays below 1, so high itself is left out.
    float Between(float low, float high) { return low + (high - low) * float(random() % 65536) / 65536; }
    // Braces evaluate from left to right, so x, y and z are drawn in this order with every
    // compiler.
    Vector Place() { return {Between(0, size), Between(0, size), Between(0, 128)}; }

    // The number alone decides kind, model and name: 15 is a prop with the model "well" (15 % 4 =
    // 3) called entity15, and 35 is a light called entity35. Only the angle is drawn.
    void Entity(int number, const Vector& place, CMapNode* parent = nullptr) {
        constexpr const char* kModels[] = {"crate", "barrel", "lantern", "well"};
        auto* entity = map.CreateNode<CMapEntity>("", parent);
        if (number % 12 == 11) {
            entity->SetGameClassName("light_omni");
        } else {
            entity->SetGameClassName("prop_static");
            entity->SetKeyValue("model", (std::string("models/village/") + kModels[number % 4] + ".kmdl").c_str());
        }
        if (number % 5 == 0) entity->SetKeyValue("targetname", ("entity" + std::to_string(number)).c_str());
        entity->SetOriginAndAngles(place, {0, Between(0, 360), 0});
    }
    template <class Node> Node* Mesh(const Vector& place, int faces, float faceSize, CMapNode* parent = nullptr) {
        auto* node = map.CreateNode<Node>("", parent);
        CTolmerPolyMesh& mesh = node->GetPolyMesh();
        {
            const CPolygonMeshChangeGuard change(mesh, "Make");
            // Replaces the whole mesh, so streams, material and scale have to come after it.
            mesh = MakeGrid(faces, faces);
            EnsureStandardStreams(mesh);
            AssignMaterialToFaces(mesh, mesh.GetAllFaces(), "materials/village/plaster.kmat");
            matrix3x4_t scale;
            SetScaleMatrix(faceSize, faceSize, 1, scale);
            TransformGeometry(mesh, scale);
            mesh.MarkAllFacesChanged(MESH_FACE_ADDED);
        }
        node->SetOrigin(place);
        return node;
    }
};

void WriteTiles() {
    CMapDoc tiles;
    tiles.NewMap(kTileMap);
    auto* set = tiles.CreateNode<CMapTileSet>("Ground");
    for (const auto& [name, value] : {std::pair("height", "0"), std::pair("path", "no")}) {
        auto* property = g_pDataModel->CreateElement<CTileSetProperty>(name, set->GetFileId());
        property->m_Values.AddToTail(g_pDataModel->GetSymbol(value));
        property->m_nComponentTypeFlags = TILE_CORNERS | TILE_EDGES;
        set->m_Properties.AddToTail(property->GetHandle());
    }
    // A size of 0 does here, since Mesh takes its place from the caller and draws nothing.
    Maker{tiles, 0}.Mesh<CMapMesh>({}, 2, 128, tiles.CreateNode<CMapTile>("flat", set));
    tiles.SaveMapFile();
}

} // namespace

void WriteLargeMap(const char* path, int nodes) {
    const CDisableUndo disableUndo;
    WriteTiles();
    CMapDoc map;
    map.NewMap(path);
    Maker make{map, std::sqrt(float(nodes)) * kLargeMapNodeSize};

    std::vector<CMapNode*> groups;
    // 10,000 nodes give 555 groups, which with eight members each are 4995 nodes.
    for (int i = 0; i < nodes / 18; ++i) { // half of the nodes, with their members
        groups.push_back(map.CreateNode<CMapGroup>("group"));
        const Vector place = make.Place();
        for (int j = 0; j < 8; ++j)
            make.Entity(i * 8 + j, place + Vector(make.Between(0, 256), make.Between(0, 256), 0), groups.back());
    }
    // Numbers start at 0 again, so a name such as entity5 occurs both here and in a group.
    for (int i = 0; i < nodes / 5; ++i) make.Entity(i, make.Place());
    for (int i = 0; i < nodes / 5; ++i) make.Mesh<CMapMesh>(make.Place(), 1 + i % 3, 32);
    for (int i = 0; i < nodes * 3 / 100; ++i) {
        auto* instance = map.CreateNode<CMapInstance>("instance");
        // The first instance is made at 34 nodes and the first group at 18, so the remainder never
        // divides by zero.
        instance->SetTarget(groups[make.random() % groups.size()]);
        instance->SetOrigin(make.Place());
    }
    for (int i = 0; i < nodes / 200; ++i) {
        auto* prop = map.CreateNode<CMapSmartProp>("prop");
        prop->SetPropertyValue("smartPropFilename", "smartprops/village/cargo.ksmart");
        prop->SetOrigin(make.Place());
    }
    for (int i = 0; i < nodes / 500; ++i) {
        auto* prefab = map.CreateNode<CMapPrefab>("prefab");
        prefab->SetTargetMapPath("maps/prefabs/market_square.kmap");
        prefab->SetOrigin(make.Place());
        auto* line = map.CreateNode<CMapPath>("path");
        const Vector place = make.Place();
        for (int j = 0; j < 4; ++j) line->AddPathNode()->SetOrigin(place + Vector(float(j) * 100, 0, 0));
    }

    // Places are lower than 128, so 130 more puts each overlay above the origins of the small
    // meshes.
    for (int i = 0; i < nodes / 200; ++i) make.Mesh<CMapStaticOverlay>(make.Place() + Vector(0, 0, 130), 1, 64);
    auto* terrain = map.CreateNode<CMapTerrain>("terrain");
    terrain->SetScales({2048, 2048, 100});
    terrain->SetOrigin({-3000, 0, 0});
    map.CreateNode<CMapTerrainGround>("ground", terrain);
    auto* grid = map.CreateNode<CMapTrelTileGrid>("grid");
    grid->ResizeGrid(32, 32);
    grid->SetActiveLayer(grid->AddLayer("ground"));
    grid->SetTileSetMap(0, kTileMap);
    grid->SetOrigin({-10000, 0, 0});
    // 10,000 nodes give 75 faces a side, 5625 in all, so the faces grow in step with the nodes.
    const int faces = int(std::lround(0.75 * std::sqrt(double(nodes)))); // along each side
    // The benchmark finds the mesh by this name.
    make.Mesh<CMapMesh>({0, -10000, 0}, faces, 16)->SetNodeName("large mesh");
    map.SaveMapFile();
}
