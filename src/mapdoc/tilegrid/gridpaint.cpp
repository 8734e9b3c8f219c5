// What is painted on a game's tile grid, as data of its tiles' meshes, grass and textures.

#include "iface/globals.h"
#include "iface/renderdevice.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mesh/meshcorners.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/tilegrid/grasstile.h"
#include "mapdoc/tilegrid/objectpoints.h"
#include "mapdoc/tilegrid/tileconvars.h"
#include "mapdoc/tilegrid/treltilegrid.h"
#include "mapdoc/worldraytrace.h"
#include "toolrender/meshes/samples.h"

void CMapTrelTileGrid::RemovePaint(int cell) {
    // A negative cell becomes a huge number in the cast, so one comparison catches both ends.
    if (size_t(cell) >= m_IsPainted.size() || !m_IsPainted[size_t(cell)]) return;
    GetCell(cell).instances.ForgetLook();
    m_IsPainted[size_t(cell)] = false;
}

// --- Paths ----------------------------------------------------------------------------------------------

// What the cell shows in place of its tiles' materials.
struct MaterialChange_t {
    const CTileSetMaterialSet *from = nullptr, *to = nullptr; // nothing, unless there are both
    explicit operator bool() const { return from && to; }
    // The result is a place in the first set that is then used in the other one, so the two sets
    // correspond by position. Without a change it is -1, and callers need no check of their own.
    int Find(const CUtlString& material) const { return *this ? from->FindMaterial(material.c_str()) : -1; }
};
static MaterialChange_t FindMaterialChange(const CMapTileSet* ground, int materialSet) {
    // Set 0 is the one that the others replace, so choosing it changes nothing. A number beyond
    // the tile set's last one has no effect either.
    if (!ground || !materialSet || materialSet >= ground->m_MaterialSets.Count()) return {};
    return {ground->m_MaterialSets.GetElement(0), ground->m_MaterialSets.GetElement(materialSet)};
}

static TileGridPathSettings_t GetPathSettings(std::span<const ShownMesh_t> meshes, const MaterialChange_t& change) {
    // The console variables give the values to start from, and materials override those that they
    // name. The search ends at the first material that sets the falloff, opacity or width.
    TileGridPathSettings_t settings;
    settings.brush = {tolmer_trel_path_falloff.GetOrDefault(), tolmer_trel_path_opacity.GetOrDefault()};
    settings.width = tolmer_trel_path_width.GetOrDefault();
    settings.layerSharpness.fill(tolmer_trel_path_sharpness.GetOrDefault());
    if (!tolmer_trel_path_use_material_settings.GetOrDefault()) return settings;
    for (const ShownMesh_t& mesh : meshes)
        for (const CTolmerPolyMesh::MaterialSlot& slot : mesh.mesh->GetPolyMesh().GetMaterialSlots()) {
            // A material that is being replaced doesn't count. The one shown in its place does.
            const int replaced = change.Find(slot.name);
            const CMaterialHandle material = replaced < 0 ? slot.material : change.to->GetMaterial(replaced);
            // Writes the number to all the values given, but only if the material has it, and
            // returns whether it does.
            const auto read = [&](const char* name, auto&... values) {
                const auto value = GetMaterialNumber(material, CUtlStringToken(name));
                if (value) ((values = *value), ...);
                return value.has_value();
            };
            auto& [sharp1, sharp2, sharp3] = settings.layerSharpness;
            auto& [opacity1, opacity2, opacity3] = settings.layerOpacity;
            // The single bars are needed: with || the reading would stop at the first number that
            // is found.
            const bool isFound = read("trel.tile_path.falloff", settings.brush.falloff) |
                                 read("trel.tile_path.opacity", settings.brush.opacity) |
                                 read("trel.tile_path.width", settings.width);
            // The common sharpness is read before those of the layers, so that the latter win.
            // With 0.5 for all and 0.8 for layer 2, the result is 0.5, 0.8, 0.5.
            read("trel.tile_path.sharpness", sharp1, sharp2, sharp3);
            read("trel.tile_path.layer1_sharpness", sharp1);
            read("trel.tile_path.layer2_sharpness", sharp2);
            read("trel.tile_path.layer3_sharpness", sharp3);
            read("trel.tile_path.layer1_opacity", opacity1);
            read("trel.tile_path.layer2_opacity", opacity2);
            read("trel.tile_path.layer3_opacity", opacity3);
            if (isFound) return settings;
        }
    return settings;
}

// The sides of a cell that a path crosses. Where tiles know water, it ends there.
static std::array<bool, 4> FindPaths(const TileGridLayer_t& layer, int cell, bool waterEndsPaths) {
    std::array<bool, 4> paths{};
    if (!tolmer_trel_path_fixup.GetOrDefault()) return paths;
    const CTileGridDimensions grid = layer.GetGrid();
    const std::array<int, 4> edges = grid.GetCellEdges(cell);
    // In the order of GetCellEdges: bottom, right, top, left. Water at either end makes an edge
    // wet.
    for (size_t i = 0; i < 4; ++i) {
        const auto ends = grid.GetEdgeVertices(edges[i]);
        const bool isWet = std::ranges::any_of(ends, [&](int v) { return layer.vertices[size_t(v)].hasWater != 0; });
        paths[i] = layer.edges[size_t(edges[i])] & TILE_EDGE_PATH && !(waterEndsPaths && isWet);
    }
    return paths;
}

std::unique_ptr<RayTracingEnvironment> CMapTrelTileGrid::MakeGround(int cell) const {
    auto ground = std::make_unique<RayTracingEnvironment>();
    // Adds the meshes of one cell. The neighbours are needed as well, since rays for samples on
    // the border start beside it. Those outside of the grid come as -1 and add nothing.
    const auto add = [&](int at) {
        if (at < 0) return;
        for (const ShownMesh_t& shown : GetCell(at).instances.GetMeshes()) {
            RayTracingEnvironment* mesh = shown.mesh->UpdateRayTraceGeometry({});
            // Cast first, because a void pointer has to be read back as the very type it was made
            // from.
            mesh->m_pUserData = static_cast<CMapNode*>(shown.mesh);
            ground->AddInstance(mesh, shown.toWorld);
        }
    };
    add(cell);
    for (const int neighbor : m_Grid.GetCellNeighbors(cell)) add(neighbor);
    // Built once, after all instances are in.
    ground->UpdateAccelerationStructure();
    return ground;
}

// Where the samples of a cell lie, and the steepest ground under each.
static std::pair<std::vector<Vector>, std::vector<Vector>> TraceSamples(const CMapTrelTileGrid& grid, int cell,
                                                                        const RayTracingEnvironment& ground) {
    // Four rays go straight down around each sample, 10 units off on both axes, so that a slope
    // right beside it counts too.
    constexpr float kTop = 16384, kBeside = 10;
    const auto [x, y] = grid.GetGrid().GetCellCoords(cell);
    const matrix3x4_t toWorld = grid.GetTransformMatrix();
    std::vector<Vector> positions, starts;
    for (int j = 0; j < CellBlend_t::WIDTH; ++j)
        for (int i = 0; i < CellBlend_t::WIDTH; ++i) {
            constexpr float kStep = kCellSize / kBlendPerCell;
            positions.push_back(toWorld.TransformVector(
                {float(x * kBlendPerCell + i) * kStep, float(y * kBlendPerCell + j) * kStep, 0}));
            for (const float dx : {-kBeside, kBeside})
                for (const float dy : {-kBeside, kBeside})
                    starts.push_back({positions.back().x + dx, positions.back().y + dy, kTop});
        }
    const auto hits = TraceRaysAlongDirection(ground, {0, 0, -1}, starts, 0.01f);
    // Ground that no ray meets counts as flat. Rays 4 i to 4 i + 3 belong to sample i, so hit 9
    // goes to sample 2. The smallest z is the steepest: of 0.9 and 0.7, the normal with 0.7 stays.
    std::vector<Vector> normals(positions.size(), Vector(0, 0, 1));
    for (size_t i = 0; i < hits.size(); ++i)
        if (!hits[i].empty() && hits[i][0].normal.z < normals[i / 4].z) normals[i / 4] = hits[i][0].normal;
    return {std::move(positions), std::move(normals)};
}

// --- A cell ---------------------------------------------------------------------------------------------

// Whether one of the new materials fades into those of other cells.
static bool ReplaceMaterials(const CTolmerPolyMesh& mesh, const MaterialChange_t& change, MeshInstanceData_t& data) {
    constexpr CUtlStringToken kFadesIntoOthers{0x58CBBE44u};
    bool fades = false;
    for (const CTolmerPolyMesh::MaterialSlot& slot : mesh.GetMaterialSlots()) {
        const int index = change.Find(slot.name);
        // The index comes from the first set, and the other one may have fewer names. Such a slot
        // keeps its own material.
        if (index < 0 || index >= change.to->m_MaterialNames.Count()) continue;
        // Kept under the name of the mesh's own slot, for this instance alone.
        data.materials[slot.name] = change.to->m_MaterialNames[index].String();
        fades |= GetMaterialInt(change.to->GetMaterial(index), kFadesIntoOthers) != 0;
    }
    return fades;
}

static void StoreCorners(MeshInstanceData_t& data, PolygonMeshStreamId_t stream, int key, const auto& values) {
    // The streams take 32-bit words, so the count is in words too: ten vectors of three floats are
    // 30 words. An empty stream is left unset.
    const auto* words = reinterpret_cast<const uint32_t*>(values.data());
    if (!values.empty()) data.cornerStreams.SetValues(stream, key, {words, values.size() * sizeof(values[0]) / 4});
}

static void PaintMesh(const ShownMesh_t& seen, const CellCorners_t& cell, const CellBlend_t& blend,
                      const TileGridPathSettings_t& settings, bool fades, MeshInstanceData_t& data) {
    const CTolmerPolyMesh& mesh = seen.mesh->GetPolyMesh();
    // The corners begin with the mesh's own values, PaintCorners changes them, and the result goes
    // to the instance's data. The mesh itself stays as it is for its other instances.
    PaintedCorners_t corners{.positions = GetMeshCornerPositions(mesh)};
    // The references lead into corners, so the same table serves to fill the values before
    // painting and to store them afterwards.
    const struct {
        ExtraMeshStream stream;
        std::vector<Vector4D>& values;
    } streams[] = {{ExtraMeshStream::TintColor, corners.tints},
                   {ExtraMeshStream::BlendParams, corners.blendParams},
                   {ExtraMeshStream::BlendParams1, corners.blendParams1}};
    for (const auto& [stream, values] : streams)
        values = GetMeshCornerValues(mesh, GetExtraAttributeStreamId(mesh, stream));
    PaintCorners(corners, seen.toWorld, cell, blend, settings, fades, !GetEditorGameConfig().m_bTileGridBlendOrderBGRA);
    data.cornerStreams.SetElementCount(int(corners.positions.size()));
    for (const auto& [stream, values] : streams) StoreCorners(data, GetExtraAttributeStreamId(mesh, stream), 0, values);
    // Without painted heights, the positions and normals remain those of the mesh.
    if (!blend.HasHeights() || seen.mesh->m_bDisableHeightDisplacement) return;

    // Positions belong to vertices and not to the corners of faces, hence the other key.
    StoreCorners(data,
                 mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position),
                 MESH_INSTANCE_VERTEX_DATA,
                 corners.positions);
    // Raised on a copy, of which only the normals are kept.
    CPolygonMesh raised = mesh; // its light follows the new ground
    SetMeshCornerPositions(raised, corners.positions);
    const PolygonMeshStreamId_t normals = raised.m_FaceVertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Normal);
    if (const std::span<const Vector> values = raised.m_FaceVertexData.GetValues<Vector>(normals);
        values.size() == corners.positions.size()) // else there are patches, which have normals of their own
        StoreCorners(data, normals, 0, values);
}

// Brings everything shown on a cell up to date with its record. What the new paint depends on is
// gathered first, then the old paint goes, and the meshes get their new data. Those who show or
// trace the cell are told, and the grass comes last, since it needs to know whether any material
// fades into its neighbours.
void CMapTrelTileGrid::UpdatePaint(int cell) {
    const TileGridLayer_t& layer = *GetActiveLayer();
    const TileGridCell_t& record = layer.cells[size_t(cell)];
    const CMapTileSet* ground = FindGround(cell);
    // Water ends paths only where the tile set has a water property that applies to tiles of the
    // grid.
    const auto* water = ground ? ground->FindProperty("water") : nullptr;
    const bool hasWater = water && water->m_nTargetTypeFlags & TILE_OF_GRID;
    const std::array<bool, 4> paths = FindPaths(layer, cell, hasWater);
    // A cell that had paint or grass must pass the early return below once more, even with nothing
    // left to show, or the old look would stay.
    const bool mayHavePath = std::ranges::count(paths, true) > 0,
               hadPaint = m_IsPainted[size_t(cell)] || m_Grass.contains(cell);
    CellBlend_t blend = GetCellBlend(layer, cell);
    // Comes before the early return, because a cell whose flow or fog was set back has to write
    // its texels again.
    UpdateTexels(cell, blend);
    if (!blend.HasOverrides() && !mayHavePath && !record.materialSet && !hadPaint)
        return; // as most cells of a large grid

    const std::vector<ShownMesh_t> meshes = GetCell(cell).instances.GetMeshes();
    const MaterialChange_t materials = FindMaterialChange(ground, record.materialSet);
    const TileGridPathSettings_t settings = GetPathSettings(meshes, materials);
    // Tracing the ground is the costly part, so it is left out for paths that wouldn't show.
    const bool hasPath = mayHavePath && settings.brush.opacity > 0;
    if (hasPath) {
        // The ground lives only until the end of this statement. The positions and normals are
        // vectors of their own and outlast it.
        const auto [positions, normals] = TraceSamples(*this, cell, *MakeGround(cell));
        blend.paths.resize(positions.size());
        DrawCellPaths({positions, normals, blend.paths}, layer, cell, paths, hasWater, settings, GetTransformMatrix());
    }

    // The old data goes before GetOrCreateInstanceData below, so that nothing of it mixes with the
    // new.
    RemovePaint(cell);
    const bool isPainted = blend.HasOverrides() || hasPath;
    // Replaced materials count as well, or RemovePaint would pass over the cell later and leave
    // them there.
    m_IsPainted[size_t(cell)] = isPainted || materials;
    const std::vector<Vector> corners = GetVertexPositions(m_Grid.GetCellVertices(cell));
    bool transitions = false;
    for (const ShownMesh_t& seen : meshes) {
        // When the paint was only to be removed, nothing new is stored.
        if (!m_IsPainted[size_t(cell)]) break;
        MeshInstanceData_t& data = seen.mesh->GetOrCreateInstanceData(seen.id);
        const bool fades = ReplaceMaterials(seen.mesh->GetPolyMesh(), materials, data);
        // GetCellVertices goes around the cell, so 0, 1 and 3 are the bottom left, bottom right
        // and top left corners, which give its origin and both of its axes.
        if (isPainted) PaintMesh(seen, {corners[0], corners[1], corners[3]}, blend, settings, fades, data);
        transitions |= fades;
    }
    TellOfPaint(cell, meshes);
    if (isPainted || record.materialSet)
        UpdateGrass(cell, blend, settings, transitions);
    else
        RemoveGrass(cell); // as on a cell that nobody has painted yet
}

// Has to come after the meshes have got their data, or those who are told would take up the old
// look again.
void CMapTrelTileGrid::TellOfPaint(int cell, std::span<const ShownMesh_t> meshes) {
    if (m_IsPainted[size_t(cell)])
        for (const ShownMesh_t& seen : meshes) seen.mesh->InvalidateRenderables();
    for (const CMapPrefabSubInstance* tile : GetCell(cell).instances.GetNodes())
        if (tile) GetTileWorld()->GetRayTracing().MarkChanged(*tile); // rays report other materials
    if (IMapDocSimulation* simulation = GetMapDoc() ? GetMapDoc()->GetSimulation() : nullptr)
        for (const ShownMesh_t& seen : meshes) simulation->OnNodeChanged(*seen.mesh); // things lie on the new ground
    InvalidateRenderables();
}

// --- Grass ----------------------------------------------------------------------------------------------

std::vector<GrassExclusion_t> CMapTrelTileGrid::GetGrassExclusions(int cell) const {
    std::vector<GrassExclusion_t> circles;
    const auto collect = [&](const CTileInstanceSet& tiles) {
        for (const CMapPrefabSubInstance* tile : tiles.GetNodes()) {
            CMapNode* target = tile ? tile->GetTarget() : nullptr;
            if (!target) continue;
            CUtlVector<CMapNode*> nodes = target->GetAllChildren();
            // The target may itself be the entity with the radius, and GetAllChildren lists what
            // is below it.
            nodes.push_back(target);
            for (CMapNode* node : nodes) {
                const auto* entity = ElementCast<CMapGameDataNode>(node);
                const float radius = entity ? entity->GetKeyValueFloat("grass_exclusion_radius") : 0;
                // A node that is no entity has a radius of 0 here and is passed over.
                if (radius <= 0) continue;
                // The entity's origin is in the space of the tile's content, and the circles are
                // in the world's, seen from above without a height. The radius is kept squared, 9
                // for 3, so that distances can be compared without a root.
                const Vector center = tile->GetContentTransform().TransformVector(entity->GetOrigin());
                circles.push_back({{center.x, center.y}, radius * radius});
            }
        }
    };
    collect(GetCell(cell).instances);
    for (const int point : GetObjectPointsOfCell(*GetActiveLayer(), cell))
        if (const CTileInstanceSet* tiles = GetObjectTiles(point)) collect(*tiles);
    return circles;
}

void CMapTrelTileGrid::RemoveGrass(int cell) {
    const auto found = m_Grass.find(cell);
    if (found == m_Grass.end()) return;
    // Copied before erase, which leaves the iterator invalid. The tile leaves its parent before
    // the element is destroyed.
    const DmElementHandle_t handle = found->second;
    m_Grass.erase(found);
    auto* tile = g_pDataModel->GetElement<CMapGrassTile>(handle);
    if (tile && tile->GetParent()) tile->GetParent()->RemoveChild(tile);
    g_pDataModel->DestroyElement(handle);
}

void CMapTrelTileGrid::UpdateGrass(int cell, const CellBlend_t& blend, const TileGridPathSettings_t& settings,
                                   bool transitions) {
    const TileGridCell_t& record = GetActiveLayer()->cells[size_t(cell)];
    const CMapTileSet* ground = FindGround(cell);
    // Set 0 counts here, unlike in FindMaterialChange, since it can have grass of its own. A
    // number beyond the last set gives none, and the cell's grass is removed.
    const CTileSetMaterialSet* set = ground && record.materialSet < ground->m_MaterialSets.Count()
                                         ? ground->m_MaterialSets.GetElement(record.materialSet)
                                         : nullptr;
    const CTileSetGrassParameters* parameters = set ? set->m_GrassParams.Get() : nullptr;
    if (!parameters || record.isHidden) return RemoveGrass(cell);

    const Vector2D center = m_Grid.GetCellCenter(cell);
    const Vector place = GetTransformMatrix().TransformVector({center.x, center.y, 0});
    const std::array<CUtlString, 4> materials{parameters->m_MaterialName0->String(),
                                              parameters->m_MaterialName1->String(),
                                              parameters->m_MaterialName2->String(),
                                              parameters->m_MaterialName3->String()};
    std::vector<GrassExclusion_t> exclusions = GetGrassExclusions(cell);
    // A circle around something in a neighbouring cell can reach across the border.
    for (const int neighbor : m_Grid.GetCellNeighbors(cell)) {
        const auto around = neighbor >= 0 ? GetGrassExclusions(neighbor) : std::vector<GrassExclusion_t>();
        exclusions.insert(exclusions.end(), around.begin(), around.end());
    }
    const GrassRaster_t grass =
        MakeGrassRaster(cell, blend, settings, transitions, *parameters, {place.x, place.y}, exclusions);
    // Without a named material or a density above nothing, there is no tile at all instead of an
    // empty one.
    const bool hasMaterial = std::ranges::any_of(materials, [](const CUtlString& name) { return !name.IsEmpty(); });
    const bool hasGrass = hasMaterial && std::ranges::any_of(grass.densities, [](const Vector4D& density) {
                              return density != Vector4D(0, 0, 0, 0);
                          });
    if (!hasGrass) return RemoveGrass(cell);
    // A new cell gets an entry with a default handle here, for which no tile is found. The
    // reference lets the handle of the new tile go straight into the map, and later updates use
    // that tile again.
    DmElementHandle_t& handle = m_Grass[cell];
    auto* tile = g_pDataModel->GetElement<CMapGrassTile>(handle);
    if (!tile) {
        tile = g_pDataModel->CreateElement<CMapGrassTile>("", GetTileWorld()->GetFileId());
        handle = tile->GetHandle();
        tile->HideFrame();
        GetTileWorld()->AddChild(tile);
    }
    constexpr float kReach = 32768; // the ground may be anywhere
    tile->SetOriginAndAngles(place, GetAngles());
    tile->SetScales({CMapGrassTile::SIZE, CMapGrassTile::SIZE, kReach});
    tile->UpdateHeights(*MakeGround(cell), true);
    tile->SetGrass(materials, grass);
}

// --- Textures -------------------------------------------------------------------------------------------

static constexpr struct {
    const char* name;
    // What a texture holds wherever no cell has written yet.
    Color empty;
    CellTexels_t (*make)(const CellBlend_t& blend);
} kTextures[] = {{"WaterFlowMap.ktex", {10, 20, 0, 0}, MakeFlowTexels},
                 {"FogFlowMap.ktex", {10, 20, 0, 0}, MakeFogFlowTexels},
                 {"FogOpacity.ktex", {255, 255, 255, 255}, MakeFogOpacityTexels}};

void CMapTrelTileGrid::CreateTextures() {
    // The textures are square and as large as the longer side needs: a grid of 4 by 2 gets 4 *
    // kTexelsPerCell both ways and uses the lower half of the rows.
    const int size = std::max(GetGridWidth(), GetGridHeight()) * kTexelsPerCell;
    for (size_t i = 0; i < m_Textures.size(); ++i) {
        // A texture is kept as long as its size fits. A new one replaces the whole entry, and its
        // texels start out empty.
        if (!g_pRenderDevice || (m_Textures[i].texture && m_Textures[i].texture->GetDesc().width == size)) continue;
        const std::vector<Color> texels(size_t(size) * size_t(size), kTextures[i].empty);
        m_Textures[i] = {g_pRenderDevice->CreateTexture({.width = size, .height = size, .name = kTextures[i].name},
                                                        std::as_bytes(std::span(texels)))};
    }
}

void CMapTrelTileGrid::UpdateTexels(int cell, const CellBlend_t& blend) {
    constexpr uint32_t kBrekhold = 1 << 6; // has no fog and no flow
    if (GetActiveLayer()->cells[size_t(cell)].isHidden || GetEditorGameConfig().IsFeatureAvailable(kBrekhold)) return;
    const TileGridBlendSample_t fresh;
    const bool isFresh = std::ranges::all_of(blend.samples, [&](const TileGridBlendSample_t& sample) {
        return sample.flow == fresh.flow && sample.fogFlow == fresh.fogFlow && sample.fogOpacity == fresh.fogOpacity;
    });
    const GridPoint_t place = m_Grid.GetCellCoords(cell);
    // The entries of m_Textures and kTextures belong together by index, here as in CreateTextures.
    for (size_t i = 0; i < m_Textures.size(); ++i) {
        Texture_t& image = m_Textures[i];
        // As long as nobody has painted flow or fog, no texels are kept in memory. Once there are
        // some, cells with fresh values are written too, which is how a cleared cell gets them
        // back.
        if (!image.texture || (isFresh && image.texels.empty())) continue;
        const auto size = size_t(image.texture->GetDesc().width);
        if (image.texels.empty()) image.texels.assign(size * size, kTextures[i].empty);
        const CellTexels_t texels = kTextures[i].make(blend);
        // The cell's rows lie apart in the image, so each is copied by itself. Row 0 of cell (2,
        // 1) begins at kTexelsPerCell * size + 2 * kTexelsPerCell.
        for (size_t row = 0; row < kTexelsPerCell; ++row)
            std::copy_n(texels.begin() + ptrdiff_t(row * kTexelsPerCell),
                        kTexelsPerCell,
                        image.texels.begin() + ptrdiff_t((size_t(place.y) * kTexelsPerCell + row) * size +
                                                         size_t(place.x) * kTexelsPerCell));
        image.isOutdated = true;
    }
}

void CMapTrelTileGrid::WriteTextures() {
    // The flag is cleared as it is read, so many changed cells cost one upload. It is only set
    // where there is a texture to write to.
    for (Texture_t& image : m_Textures)
        if (std::exchange(image.isOutdated, false)) image.texture->Write(std::as_bytes(std::span(image.texels)));
}
