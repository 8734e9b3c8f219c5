// Before a map is built, ordinary nodes take the place of a game's tile grid.

#include "basemap.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/groups/groups.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/materials.h"
#include "mapdoc/resources.h"
#include "mapdoc/tilegrid/globalmaps.h"
#include "mapdoc/tilegrid/grasstile.h"
#include "mapdoc/tilegrid/gridregions.h"
#include "mapdoc/tilegrid/objectpoints.h"
#include "mapdoc/tilegrid/seamstitching.h"

using Nodes = std::vector<CMapNode*>;

// Nodes come in the order of the parents, and a parent that is listed twice gives its nodes twice.
template <class Node> static std::vector<Node*> FindNodes(std::span<CMapNode* const> parents) {
    std::vector<Node*> found;
    for (const CMapNode* parent : parents)
        for (Node* node : parent->GetAllChildrenOfType<Node>()) found.push_back(node);
    return found;
}

// --- Between the tiles ----------------------------------------------------------------------------------

static void StitchCells(const CTileGridDimensions& grid, std::span<const Nodes> cells) {
    constexpr float kTolerance = 1;
    std::vector<std::vector<CMapMeshBase*>> meshes;
    // Gathered once for each cell, since a cell's meshes are needed again for its neighbours.
    for (const Nodes& nodes : cells) meshes.push_back(FindNodes<CMapMeshBase>(nodes));
    for (int cell = 0; cell < int(cells.size()); ++cell) {
        const std::vector<CMapMeshBase*>& own = meshes[size_t(cell)];
        // Tiles within one cell are stitched to each other first, each pair once.
        for (size_t i = 0; i < own.size(); ++i)
            for (size_t j = i + 1; j < own.size(); ++j) StitchMeshes(*own[i], *own[j], kTolerance);
        // A neighbour outside of the grid is -1, which is never larger than the cell, so the test
        // below passes over it as well.
        for (const int neighbor : grid.GetCellNeighbors(cell))
            if (neighbor > cell) // each pair once
                for (CMapMeshBase* a : own)
                    for (CMapMeshBase* b : meshes[size_t(neighbor)]) StitchMeshes(*a, *b, kTolerance);
    }
}

// Each body of water becomes one mesh. A mesh in a cell between two of them belongs to the first one.
static void MergeWater(CMapDoc& document, const TileGridLayer_t& layer, std::span<const Nodes> cells) {
    std::vector<const CMapMesh*> done;
    for (const std::vector<int>& body : FindWaterBodies(layer)) {
        CMapMesh* whole = nullptr;
        for (const int cell : body)
            for (CMapMesh* mesh : FindNodes<CMapMesh>(cells[size_t(cell)])) {
                // Skips meshes without a material that merges, the mesh that the others are merged
                // into, and those that earlier bodies have already become.
                if (!mesh->GetPolyMesh().AnyMaterialHasIntAttribute(kMaterialMergesAlone, 1) || mesh == whole ||
                    std::ranges::count(done, mesh))
                    continue;
                // The first mesh found takes in the others. One that can't be merged stays in the
                // document as it is.
                if (!whole)
                    whole = mesh;
                else if (whole->MergeMesh(*mesh, true))
                    document.DeleteNode(mesh, false);
            }
        if (whole) done.push_back(whole);
    }
}

// Entities of a group that stand close together fade as one.
static void ShareFadeOrigins(const TileGridLayer_t& layer, std::span<const Nodes> cells) {
    // The distinct fade groups in each cell. Entities without the key count as -1 and are left
    // out.
    std::vector<std::vector<int>> ids(cells.size());
    for (size_t cell = 0; cell < cells.size(); ++cell)
        for (const CMapGameDataNode* entity : FindNodes<CMapGameDataNode>(cells[cell]))
            if (const int id = entity->GetKeyValueInt("fade_group_id", -1);
                id >= 0 && !std::ranges::count(ids[cell], id))
                ids[cell].push_back(id);
    for (const GridFadeGroup_t& group : FindFadeGroups(layer.GetGrid(), ids)) {
        std::vector<CMapGameDataNode*> members;
        Vector sum(0, 0, 0);
        for (const int cell : group.cells)
            for (CMapGameDataNode* entity : FindNodes<CMapGameDataNode>(cells[size_t(cell)])) {
                // An object on a border is listed in several cells. Without the check for members
                // it would weigh more than once in the mean.
                if (K_stricmp_fast(entity->GetGameClassName(), "prop_dynamic_client_fadeout") != 0 ||
                    entity->GetKeyValueInt("fade_group_id", -1) != group.id || std::ranges::count(members, entity))
                    continue;
                members.push_back(entity);
                sum += entity->GetTransformMatrix().TransformVector(entity->GetKeyValueVector("fade_origin_offset"));
            }
        // Each member gets the mean of all their points: two at x = 0 and x = 100 both get 50.
        // Without members this loop doesn't run, so nothing is divided by zero.
        for (CMapGameDataNode* entity : members) {
            const Vector origin = sum * (1 / float(members.size()));
            const CUtlString text =
                CUtlString::CreateFormatted("%f %f %f", double(origin.x), double(origin.y), double(origin.z));
            SetOwnKey(*entity, "fade_origin", text.c_str());
        }
    }
}

// --- Layers ---------------------------------------------------------------------------------------------

void CMapTrelTileGrid::ExportLayer(int index) {
    // Layer 0 goes into a plain group, and the others each into a world layer with their name. The
    // tiles of the cells are placed first, then stitched and merged, and only then do objects join
    // them for the fade origins.
    CMapDoc& document = *GetMapDoc();
    CMapNode* target = nullptr;
    if (index == 0) {
        target = document.CreateNode<CMapGroup>("", GetParent());
    } else {
        auto* worldLayer = document.CreateNode<CMapWorldLayer>("", GetParent());
        if (worldLayer) worldLayer->SetOwnLayerName(GetLayer(index).name);
        target = worldLayer;
    }
    if (!target) return;
    target->SetOriginAndAngles(GetOrigin(), GetAngles());
    // The cells, grass and object tiles read below are those of the active layer, so it has to be
    // switched first. PrepareForCompile exports the layer that was active last for this reason.
    SetActiveLayer(index);
    const TileGridLayer_t& layer = *GetActiveLayer();

    std::vector<Nodes> cells(layer.cells.size()); // what each one has got, with the objects on its border
    // Puts the tiles' content below the target and returns the nodes that came of it, so that
    // later steps can find them by cell.
    const auto place = [&](const CTileInstanceSet& tiles) {
        CUtlVector<CMapNode*> parts;
        tiles.CollapseToGroup(*target, &parts);
        return Nodes(parts.begin(), parts.end());
    };
    for (size_t cell = 0; cell < cells.size(); ++cell) {
        cells[cell] = place(GetCell(int(cell)).instances);
        // The grass hangs below the tile world and not in the document, so the map gets a copy.
        // The copy isn't listed in cells, and stitching and merging leave it alone.
        const auto grass = m_Grass.find(int(cell));
        const auto* tile = grass == m_Grass.end() ? nullptr : g_pDataModel->GetElement<CMapGrassTile>(grass->second);
        CMapNode* copy = tile ? tile->CreateCopy(GetFileId()) : nullptr;
        if (copy) document.AddNode(copy, target);
    }
    // Stitching goes before merging. Afterwards a body of water would be listed in just one cell,
    // and the pairs of neighbours would miss it elsewhere.
    StitchCells(m_Grid, cells);
    MergeWater(document, layer, cells);

    // Objects are placed after stitching and merging, so their meshes take no part in either.
    std::unordered_map<int, Nodes> objects;
    for (int point = 0; point < int(layer.objects.size()); ++point) { // always in the same order
        const CTileInstanceSet* tiles = GetObjectTiles(point);
        if (!tiles) continue;
        const Nodes& parts = objects[point] = place(*tiles);
        // The point's position is in the grid's space, while SetOrigin below gets it in the
        // world's.
        const Vector origin = GetTransformMatrix().TransformVector(GetObjectPointPosition(layer, point));
        for (CMapEntity* entity : FindNodes<CMapEntity>(parts)) // the game finds trees by where they stand
            if (K_stricmp_fast(entity->GetGameClassName(), "ent_trel_tree") == 0) entity->SetOrigin(origin);
    }
    // An object is added to every cell that lists its point, hence the checks for repeated nodes
    // in ShareFadeOrigins.
    for (size_t cell = 0; cell < cells.size(); ++cell)
        for (const int point : GetObjectPointsOfCell(layer, int(cell)))
            if (const auto found = objects.find(point); found != objects.end())
                cells[cell].insert(cells[cell].end(), found->second.begin(), found->second.end());
    ShareFadeOrigins(layer, cells);
    ExportGlobalMaps(*target);
}

void CMapTrelTileGrid::ExportGlobalMaps(const CMapNode& parent) const {
    const int width = GetGridWidth() * kTexelsPerCell, height = GetGridHeight() * kTexelsPerCell;
    // One byte for each texel of opacity and three for each of the flows. The opacity must be
    // declared first, as the others take their size from it.
    std::vector<uint8_t> opacity(size_t(width) * size_t(height)), flow(opacity.size() * 3), fogFlow(opacity.size() * 3);
    for (int cell = 0; cell < m_Grid.GetCellCount(); ++cell) {
        const CellBlend_t blend = GetCellBlend(*GetActiveLayer(), cell);
        const CellTexels_t flows = MakeFlowTexels(blend), fogFlows = MakeFogFlowTexels(blend);
        const CellTexels_t opacities = MakeFogOpacityTexels(blend);
        const auto [x, y] = m_Grid.GetCellCoords(cell);
        for (int texel = 0; texel < int(flows.size()); ++texel) {
            // The cell's first texel plus the place within the cell, in rows as wide as the whole
            // map. Texel 0 of cell (1, 0) lands in row 0 at column kTexelsPerCell.
            const size_t to = size_t((y * kTexelsPerCell + texel / kTexelsPerCell) * width + x * kTexelsPerCell +
                                     texel % kTexelsPerCell);
            opacity[to] = opacities[size_t(texel)].g;
            for (int i = 0; i < 3; ++i) {
                flow[to * 3 + size_t(i)] = flows[size_t(texel)][i];
                fogFlow[to * 3 + size_t(i)] = fogFlows[size_t(texel)][i];
            }
        }
    }
    // One for the whole map, whichever grid comes first.
    const CMapWorld* world = GetParentWorld();
    // ExportLayer calls this for each layer, so a later one normally finds the node that the first
    // has made and merges into it.
    const auto found = world->GetAllChildrenOfType<CMapGlobalTileGridMaps>(MAPWALK_SKIP_WORLDS);
    CMapGlobalTileGridMaps* maps =
        found.empty() ? GetMapDoc()->CreateNode<CMapGlobalTileGridMaps>("", const_cast<CMapNode*>(&parent)) : found[0];
    if (!maps) return;
    maps->MergeOpacity(width, height, opacity);
    maps->MergeFlowMap(width, height, flow);
    maps->MergeFogFlowMap(width, height, fogFlow);
}

// --- Skyboxes -------------------------------------------------------------------------------------------

void CMapTrelTileGrid::PlaceSkyboxMaps() {
    // Each skybox map goes to a corner of its own, far out and below the origin. The index of the
    // tile set map picks the corner, so kPlaces needs as many entries as TILE_SET_MAPS.
    constexpr float kFar = 12288;
    static constexpr Vector kPlaces[] = {
        {kFar, kFar, -kFar}, {-kFar, kFar, -kFar}, {-kFar, -kFar, -kFar}, {kFar, -kFar, -kFar}};
    static constexpr const char* kClasses[] = {"sky_camera", "env_global_light", "ent_trel_lightinfo"};
    for (int i = 0; i < TILE_SET_MAPS; ++i) {
        // GetSkyboxPath gives a pointer to a member, which is read from this grid. A tile set map
        // with an empty path gets no skybox.
        const CUtlString path = (this->*GetSkyboxPath(i)).Get().String();
        auto* skybox = path.IsEmpty() ? nullptr : GetMapDoc()->CreateNode<CMapPrefab>("");
        if (!skybox) continue;
        skybox->SetOrigin(kPlaces[i]);
        skybox->SetTargetMapPath(path);
        // The slot ties the camera and lights of a skybox to its tile set map: those of map 2 get
        // TileSet_Skybox2.
        const CUtlString slot = CUtlString::CreateFormatted("TileSet_Skybox%i", i);
        if (const CMapWorld* world = skybox->GetTargetWorld())
            for (const char* gameClass : kClasses)
                for (CMapGameDataNode* entity : world->FindEntitiesByClass(gameClass))
                    entity->SetKeyValue("SkyboxSlot", slot.c_str());
        const CMapTileObject* tiles = GetTileObject(i);
        const CMapWorld* tileWorld = tiles ? tiles->GetTargetWorld() : nullptr;
        if (!tileWorld) continue;
        // The meshes of the tile map get the material with the same number as the slot, so those
        // of map 2 show tools_tileset_skybox3d_2.
        CMapResourceReplacementTable table;
        const CUtlString material = CUtlString::CreateFormatted("materials/tools/tools_tileset_skybox3d_%i.kmat", i);
        table.AddReplacement("materials/tools/tools_tileset_skybox3d.kmat", material);
        for (CMapMeshBase* mesh : tileWorld->GetAllChildrenOfType<CMapMeshBase>()) mesh->ProcessResources(table);
    }
}

void CMapTrelTileGrid::PrepareForCompile() {
    CMapDoc* document = GetMapDoc();
    if (!document) return;
    const CUndoScope undo("Prepare Tile Grid");
    // This changes the meshes of the tile maps, so it comes before the layers are exported.
    PlaceSkyboxMaps();
    // ExportLayer switches the active layer, so the index is kept here. With layer 1 active out of
    // three, the order is 0, 2, 1, and the grid ends on the layer it began with. With none active,
    // the loop exports them all.
    const int active = m_nActiveLayer;
    for (int i = 0; i < GetLayerCount(); ++i)
        if (i != active) ExportLayer(i);
    if (active >= 0) ExportLayer(active);
    CloseTiles(); // else rays would meet them beside their copies, and their lamps would shine twice
    if (m_bCompileAsOverride && !GetBaseMap().IsEmpty()) // which has the markup
        return document->GetWorld()->SetOverriddenMap(GetBaseMap());
    auto* markup = document->CreateNode<CMapTrelGridnavMarkup>("");
    if (!markup) return;
    markup->SetOriginAndAngles(GetOrigin(), GetAngles());
    markup->SetGridNavData(m_NavData);
}
