/*
 * Shows tiles on the faces of a mesh and keeps them up to date. m_Faces holds the lasting data of
 * a face, such as its tile set, tint and chosen tiles; m_Tiles holds the instances built from it.
 * Changes lead to UpdateFaces, where UpdateFace describes the face, matches tiles and shows one,
 * and PlaceFace bends it to the surface. An edit passes a TilePick and stores the outcome, while a
 * refresh passes none and leaves an earlier choice alone. Tile set maps are opened by
 * OnAttributeChanged, one for each name. All this needs m_TileWorld, which opens with the
 * document.
 */
#include "mapdoc/tilemesh/tilemesh.h"

#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/gameconfig.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/mapfilemanager.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshmerge.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "mapdoc/resources.h"
#include "mapdoc/tiles/tile.h"
#include "mapdoc/worldraytrace.h"
#include "polygonmesh/texcoords.h"

CLASS(CMapTileMesh, CMapMesh, .label = "Tile Mesh", .metadata = {{"attribute_base", "CMapNode"}})

CLASS(CTileMeshFace, void)

static constexpr const char* kTileSet = "base";

// --- What a face asks for -------------------------------------------------------------------------------

static auto FindPair(auto& properties, const char* name) {
    // Names are compared without regard to case. Since the list's type is deduced, the iterator is
    // constant for GetProperty and can be written through for SetProperty.
    return std::ranges::find_if(properties,
                                [&](const TilePropertyPair_t& pair) { return K_stricmp_fast(pair.name, name) == 0; });
}

// The pointer leads into the stored string, so it holds no longer than the property stays
// unchanged.
const char* TileMeshFace_t::GetProperty(const char* name) const {
    const auto found = FindPair(properties, name);
    return found == properties.end() ? nullptr : found->value.c_str();
}

// A null value removes the property. An existing one keeps the spelling of its name and its place
// in the list.
void TileMeshFace_t::SetProperty(const char* name, const char* value) {
    const auto found = FindPair(properties, name);
    if (!value) {
        if (found != properties.end()) properties.erase(found);
    } else if (found != properties.end()) {
        found->value = value;
    } else {
        properties.push_back({name, value});
    }
}

const TileMeshFace_t& CMapTileMesh::GetFace(FaceHandle_t face) const {
    // Faces without data share this default, so readers needn't check and no entry is made. Code
    // that writes uses m_Faces[face] instead, which does make one.
    static const TileMeshFace_t none;
    const auto found = m_Faces.find(face);
    return found == m_Faces.end() ? none : found->second;
}

const CTileInstanceSet* CMapTileMesh::GetTiles(FaceHandle_t face) const {
    const auto found = m_Tiles.find(face);
    return found == m_Tiles.end() ? nullptr : &found->second;
}

// The undo scope opens and the node is marked before any data changes, so that undo has the
// earlier state. The scope lasts to the end and covers the update of the tiles, too.
void CMapTileMesh::ChangeFaces(std::span<const FaceHandle_t> faces,
                               const std::function<void(TileMeshFace_t&)>& change) {
    const CUndoScope undo("Change Tiles");
    MarkModified();
    for (const FaceHandle_t face : faces) {
        if (!m_Mesh.IsValid(face)) continue;
        TileMeshFace_t& data = m_Faces[face];
        const int tileSet = data.tileSet;
        change(data);
        // The number counts within one tile set's list, so it means nothing in another.
        if (data.tileSet != tileSet) data.materialSet = 0;
    }
    UpdateFaces(faces, TilePick::KeepOrRandom);
}

// Changes no settings of the faces, just picks tiles anew in the given way; UpdateFace stores the
// result.
void CMapTileMesh::ChooseTiles(std::span<const FaceHandle_t> faces, TilePick how) {
    const CUndoScope undo("Choose Tiles");
    MarkModified();
    UpdateFaces(faces, how);
}

void CMapTileMesh::HighlightTile(FaceHandle_t face, int part) {
    const auto tiles = m_Tiles.find(face);
    if (tiles != m_Tiles.end()) tiles->second.SetHighlightedInstance(part);
}

void CMapTileMesh::OnFaceSelected(FaceHandle_t face, bool selected) {
    // The selection is noted even for a face that shows no tiles. The casts to void give both
    // branches the same type.
    selected ? void(m_SelectedFaces.insert(face)) : void(m_SelectedFaces.erase(face));
    const auto tiles = m_Tiles.find(face);
    if (tiles != m_Tiles.end()) tiles->second.SetSelectionState(GetTileSelectionState(face));
}

// --- The properties of a face ---------------------------------------------------------------------------

CTileMeshFace::CTileMeshFace(CMapTileMesh& mesh, FaceHandle_t face) : m_hMesh(mesh.GetHandle()), m_Face(face) {}

// Looks the mesh up by its handle at each call, so this object may outlive the mesh or the face.
// Callers must expect null.
CMapTileMesh* CTileMeshFace::GetMesh() const {
    auto* mesh = g_pDataModel->GetElement<CMapTileMesh>(m_hMesh);
    return mesh && mesh->GetPolyMesh().IsValid(m_Face) ? mesh : nullptr;
}

ToolAttrPath CTileMeshFace::GetPath() { return {GetMesh(), s_classInfo.cppName, this}; }

Color CTileMeshFace::GetTintColor() const {
    const CMapTileMesh* mesh = GetMesh();
    return mesh ? mesh->GetFace(m_Face).tint : TileMeshFace_t().tint;
}

// Goes through ChangeFaces as a list of one face, which brings undo and the update of the tiles
// with it.
void CTileMeshFace::SetTintColor(const Color& color) {
    if (CMapTileMesh* mesh = GetMesh())
        mesh->ChangeFaces({&m_Face, 1}, [&color](TileMeshFace_t& data) { data.tint = color; });
}

void CTileMeshFace::GetAttributes(const ToolAttrPath&, CUtlVector<IBaseToolAttr*>& attributes) {
    const std::span<IBaseToolAttr* const> own = GetToolAttributes(s_classInfo, g_MapNodeAttributes);
    attributes.insert(attributes.end(), own.begin(), own.end());
}

// --- Maps with tile sets --------------------------------------------------------------------------------

const char* CMapTileMesh::GetTileSetFile(int index) const {
    return index >= 0 && index < m_TileSetMapNames.Count() ? m_TileSetMapNames[index].String() : "";
}

// Compares the full content path with the slot's present one and does nothing when they are equal
// or the index is negative. Only faces that use this slot pick tiles again here.
void CMapTileMesh::SetTileSetFile(int index, const char* typed) {
    std::string path = GetContentPathOfMap(typed);
    if (index < 0 || K_stricmp_fast(GetTileSetFile(index), path) == 0) return;
    const CUndoScope undo("Choose Tile Set Map");
    CTileSetMapUse map; // kept until the faces use it
    if (m_TileWorld.Get()) map.Use(*this, path.c_str());
    const CMapTileObject* object = map.GetTileObject();
    // The path is read back from the map that was opened, so the name stored is the one the file
    // manager knows.
    if (const CMapRootElement* root = object ? object->GetTargetRoot() : nullptr) // it may be known in other letters
        path = GetContentPathOfMap(g_pMapFileManager->GetFilePath(*root->GetHolder()));
    MarkModified(); // the faces take tiles of the other map
    // Slots skipped by a larger index come into being without a name.
    m_TileSetMapNames.EnsureCount(index + 1);
    m_TileSetMapNames.Set(index, g_pDataModel->GetSymbol(path));
    std::vector<FaceHandle_t> faces;
    std::ranges::copy_if(m_Mesh.GetAllFaces(), std::back_inserter(faces), [&](FaceHandle_t face) {
        return GetFace(face).tileSet == index;
    });
    UpdateFaces(faces, TilePick::KeepOrRandom);
}

// Returns null for a slot without an opened map, also for numbers that a face still holds but the
// list lacks.
CMapTileObject* CMapTileMesh::GetTileObject(int index) const {
    return index >= 0 && size_t(index) < m_TileSetMaps.size() ? m_TileSetMaps[size_t(index)]->GetTileObject() : nullptr;
}

CMapTileSet* CMapTileMesh::GetTileSet(int index) const {
    const CMapTileObject* object = GetTileObject(index);
    return object ? object->FindTileSet(kTileSet) : nullptr;
}

void CMapTileMesh::ProcessResources(IMapResourceReplacementTable& table) {
    CMapMesh::ProcessResources(table);
    // Many faces may show the same node, and this lists its resources once.
    std::unordered_set<CMapNode*> listed;
    for (const FaceHandle_t face : GetPolyMesh().GetAllFaces())
        if (const CTileInstanceSet* tiles = GetTiles(face))
            for (const CMapPrefabSubInstance* part : tiles->GetNodes())
                if (CMapNode* shown = part->GetTarget(); shown && listed.insert(shown).second)
                    ListShownResources(table, *shown);
    for (int i = 0; i < m_TileSetMapNames.Count(); ++i) {
        CUtlString path = m_TileSetMapNames[i].String();
        // Works on a copy of the name and writes it back only when the call returns true.
        if (!path.IsEmpty() && ProcessResourceText(table, MAPRESOURCE_NEEDED_FIRST, path))
            m_TileSetMapNames.Set(i, g_pDataModel->GetSymbol(path));
    }
}

// --- Choosing and placing tiles -------------------------------------------------------------------------

const TileInstanceList_t& CMapTileMesh::GetShownTiles(FaceHandle_t face) const {
    // Prefers what is on screen, which can differ from the stored choice after a refresh.
    const CTileInstanceSet* shown = GetTiles(face);
    return shown ? shown->GetList() : GetFace(face).tiles;
}

// Without an edit this is a refresh: tiles are shown anew, but a choice that was already stored
// stays as it is.
void CMapTileMesh::UpdateFaces(std::span<const FaceHandle_t> faces, std::optional<TilePick> edit) {
    if (!m_TileWorld.Get()) return;
    if (RefreshAfterUndo()) return; // faces and maps don't belong together yet
    const CDisableUndo disableUndo; // the node's state has been kept
    std::vector<FaceHandle_t> covered, bare;
    for (const FaceHandle_t face : faces) {
        if (!m_Mesh.IsValid(face)) continue;
        UpdateFace(face, edit);
        const CTileInstanceSet* tiles = GetTiles(face);
        const CMapTile* tile = tiles ? tiles->GetTile() : nullptr;
        const bool isCovered = tile && !tile->GetDisplayBaseFace();
        // Collects just the faces whose flag differs from what it should be, so that the mesh
        // isn't changed when nothing is new. Both groups are set in one go after the loop.
        if (isCovered != ((GetFaceFlags(m_Mesh, face) & MAPFACE_HIDDEN_FOR_BUILD) != 0))
            (isCovered ? covered : bare).push_back(face);
    }
    if (!covered.empty()) SetFaceFlags(m_Mesh, covered, MAPFACE_HIDDEN_FOR_BUILD, true);
    if (!bare.empty()) SetFaceFlags(m_Mesh, bare, MAPFACE_HIDDEN_FOR_BUILD, false);
    GetMapDoc()->QueueStoredLight();
    if (CMapWorld* world = GetParentWorld()) world->GetRayTracing().MarkChanged(*this); // rays meet other tiles
}

// Runs in a fixed order: fill in missing properties, describe the face, choose a match, show it,
// store it, then place it and exchange its materials. The last two work on what ShowList has put
// there.
void CMapTileMesh::UpdateFace(FaceHandle_t face, std::optional<TilePick> edit) {
    TileMeshFace_t& data = m_Faces[face];
    const TilePick how = edit.value_or(TilePick::KeepOrRandom);
    const bool isKept = how == TilePick::KeepOrRandom;
    // The stream is made from the mesh and the face's record index, and is handed on for
    // KeepOrRandom alone. Other picks pass null.
    CUniformRandomStreamImpl stream = MakeTileStream(*this, m_Mesh.GetFaceRecordIndex(face));
    CUniformRandomStreamImpl* const random = isKept ? &stream : nullptr;
    CMapTileObject* object = GetTileObject(data.tileSet);
    const CMapTileSet* set = object ? object->FindTileSet(kTileSet) : nullptr;
    if (!set) { // it may come back
        m_Tiles.erase(face);
        return;
    }
    // Gives each property that the user can set a value before the matching, where these values
    // join the records.
    for (const CTileSetProperty* property : set->GetProperties(TILE_WHOLE, 0, CMapTileSet::Procedural::No))
        if (!data.GetProperty(property->GetName())) data.SetProperty(property->GetName(), property->GetFirstValue());

    const std::optional<TileFaceQuad_t> quad = GetTileFaceQuad(m_Mesh, face);
    TileMatch_t match;
    TilePlace_t place;
    if (quad) {
        const matrix3x4_t toWorld = GetTransformMatrix();
        place.properties = DescribeTileFace(m_Mesh, *quad, toWorld, *set, [&](FaceHandle_t a, FaceHandle_t b) {
            return GetFace(a).tileSet != GetFace(b).tileSet;
        });
        // What was set on the face comes after what DescribeTileFace found out.
        for (const CTileSetProperty* property : set->GetProperties(0, 0, CMapTileSet::Procedural::Any))
            if (const char* value = data.GetProperty(property->GetName()))
                place.properties.push_back({property->GetName(),
                                            {CUtlString(value)},
                                            uint32_t(property->m_nComponentTypeFlags),
                                            uint32_t(property->m_nTargetTypeFlags)});
        const std::vector<TileMatch_t> matches = FitTilesToFace(
            set->FindMatchingTiles(place.properties, GetEditorGameConfig().m_bSupportsFFD), *quad, toWorld);
        const TileInstanceList_t& old = isKept ? data.tiles : GetShownTiles(face); // the user goes on with what he sees
        // Node ID 0 stands for no tile. If no fitting match has this ID, the choice below starts
        // from an empty match.
        const int shown = old.instances.empty() ? 0 : old.instances[0].nodeID;
        const auto current =
            std::ranges::find_if(matches, [&](const TileMatch_t& m) { return m.tile->m_nNodeID == shown; });
        match = CMapTileSet::ChooseTileMatch(matches, current == matches.end() ? TileMatch_t() : *current, how, random);
    }
    // Also reached when the face has no quad, since match then has no tile. An edit forgets the
    // stored tiles; a refresh keeps them, so that they return once they fit again.
    if (!match.tile) {
        m_Tiles.erase(face);
        if (edit) data.tiles = {};
        return;
    }
    // Stored on a refresh as well, because PlaceFace reads both from the face's data when it is
    // called later by itself.
    place.rotation = data.rotation = match.rotation;
    place.isMirrored = data.isMirrored = match.mirrored;
    const bool isChosen = !data.tiles.instances.empty();
    TileInstanceList_t wanted = data.tiles;
    // The first test guards instances[0]. A new tile, or a random pick of the same one, starts
    // from a list with nothing but the tile's ID, so choices made inside the old one are gone.
    if (!isChosen || wanted.instances[0].nodeID != match.tile->m_nNodeID || how == TilePick::Random)
        wanted.instances = {{.nodeID = match.tile->m_nNodeID}}, wanted.nameChoices.clear();
    CTileInstanceSet& tiles = m_Tiles[face];
    tiles.Init(m_TileWorld.Get(), *this, int(face.id));
    tiles.SetTintColor(data.tint);
    tiles.SetVisible(AreTilesVisible(face));
    tiles.SetSelectionState(GetTileSelectionState(face));
    tiles.ForgetLook();
    tiles.ShowList(wanted, object, place, random);
    // A refresh stores the list only if there was none. Otherwise a tile that stands in for the
    // chosen one would replace the choice for good.
    if (edit || !isChosen) data.tiles = tiles.GetList();
    PlaceFace(face);
    ApplyMaterialSet(data, tiles);
}

// That the face is hidden under its tile doesn't count.
bool CMapTileMesh::AreTilesVisible(FaceHandle_t face) const {
    return IsVisible() && AreCoveredFacesHidden() && IsFaceVisible(m_Mesh, face, MAPFACE_HIDDEN | MAPFACE_HIDDEN_TOO);
}

// Bends the present tile to the face without choosing again, which is enough after a move or a new
// height scale. It doesn't add to or remove from m_Tiles, so callers may loop over that map.
void CMapTileMesh::PlaceFace(FaceHandle_t face) {
    const auto tiles = m_Tiles.find(face);
    const CMapTile* tile = tiles == m_Tiles.end() ? nullptr : tiles->second.GetTile();
    const std::optional<TileFaceQuad_t> quad = tile ? GetTileFaceQuad(m_Mesh, face) : std::nullopt;
    // Without tiles there is no tile and so no quad, which means the iterator can be used below.
    if (!quad) return;
    const TileMeshFace_t& data = GetFace(face);
    const TileFacePlace_t place = PlaceTileOnFace(
        m_Mesh, *quad, {nullptr, data.rotation, data.isMirrored}, tile->m_vBaseSize, m_flTileHeightScale);
    matrix3x4_t toWorld;
    // The frame's space goes to the mesh's and then to the world's, and the tiles are placed
    // there.
    ConcatTransforms(GetTransformMatrix(), place.matrix, toWorld);
    tiles->second.Place(toWorld, toWorld, &place.frame);
    InvalidateBounds();
}

// The materials of the tile set's first set become those of the face's.
void CMapTileMesh::ApplyMaterialSet(const TileMeshFace_t& face, const CTileInstanceSet& tiles) const {
    const CMapTileSet* set = GetTileSet(face.tileSet);
    // Set 0 holds the materials that the tiles come with, so there is nothing to exchange. Numbers
    // beyond the list are ignored.
    if (!set || face.materialSet <= 0 || face.materialSet >= set->m_MaterialSets.Count()) return;
    const CTileSetMaterialSet *from = set->m_MaterialSets.GetElement(0),
                              *to = set->m_MaterialSets.GetElement(face.materialSet);
    if (!from || !to) return;
    for (const ShownMesh_t& shown : tiles.GetMeshes()) {
        MeshInstanceData_t& data = shown.mesh->GetOrCreateInstanceData(shown.id);
        for (const CTolmerPolyMesh::MaterialSlot& slot : shown.mesh->GetPolyMesh().GetMaterialSlots()) {
            // Materials correspond by their position: a slot with the third material of the first
            // set gets the third of the chosen one. A slot whose material isn't listed, or has no
            // partner, is left alone.
            const int index = from->FindMaterial(slot.name.c_str());
            if (index >= 0 && index < to->m_MaterialNames.Count())
                data.materials[slot.name] = to->m_MaterialNames[index].String();
        }
        shown.mesh->InvalidateRenderables();
    }
    const std::vector<ShownModel_t> models = tiles.GetModels();
    if (models.empty()) return;
    // Models take one list of pairs instead, built once for all of them. Pairs that wouldn't
    // change anything are left out.
    MapReplacedMaterials_t materials;
    for (int i = 0; i < std::min(from->m_MaterialNames.Count(), to->m_MaterialNames.Count()); ++i)
        if (from->GetMaterial(i) != to->GetMaterial(i))
            materials.emplace_back(from->GetMaterial(i), to->GetMaterial(i));
    for (const ShownModel_t& shown : models) shown.model->SetReplacedMaterials(shown.view.c_str(), materials);
}

// --- The mesh changes -----------------------------------------------------------------------------------

void CMapTileMesh::OnMeshBeginChange(CPolygonMeshChangeScope& change) {
    CMapMesh::OnMeshBeginChange(change);
    // The list must be taken before the change, since RenameStoredPlaces needs the faces as they
    // were.
    m_FacesBefore = m_Mesh.GetAllFaces();
}

void CMapTileMesh::OnMeshChangeComplete(CPolygonMeshChangeScope& change) {
    if (!change.GetRemovedFaces().empty()) RenameStoredPlaces(m_FacesBefore);
    std::vector<FaceHandle_t> made;
    // New faces take over the settings of the face they came from. This has to come before the
    // removed faces are erased, since a source may be among them.
    for (const auto& [face, source] : change.GetFaceOrigins()) {
        const auto data = m_Faces.find(source);
        if (!m_Mesh.IsValid(face) || data == m_Faces.end()) continue;
        TileMeshFace_t copy = data->second;
        // The copy gets no tiles, so that the random pick at the end starts afresh.
        copy.tiles = {};
        m_Faces[face] = std::move(copy);
        made.push_back(face);
    }
    for (const FaceHandle_t face : change.GetRemovedFaces()) { // whose places others may have taken
        m_Tiles.erase(face);
        m_Faces.erase(face);
        m_SelectedFaces.erase(face);
    }
    CMapMesh::OnMeshChangeComplete(change); // tiles lie along the textures that the faces have now
    // A change of flags alone affects only whether tiles show, so nothing is chosen here.
    for (const FaceHandle_t face : change.CollectChangedFaces(MAPFACE_FLAGS))
        if (const auto tiles = m_Tiles.find(face); tiles != m_Tiles.end())
            tiles->second.SetVisible(AreTilesVisible(face));
    // What changes at a face may matter to those around it.
    std::vector<FaceHandle_t> touched;
    // Starting with the new faces keeps them out of touched. They get a random pick below, where a
    // second update would be wasted.
    std::unordered_set<FaceHandle_t> seen(made.begin(), made.end());
    const auto retextured = int32_t(GetTextureCoordinateSetChangeFlags(kAllTexcoordSets));
    for (const FaceHandle_t face : change.CollectChangedFaces(MESH_FACE_RESHAPED | MESH_FACE_ADDED |
                                                              MESH_FACE_MIRRORED | MAPFACE_MATERIAL | retextured)) {
        if (!m_Mesh.IsValid(face)) continue;
        // Takes all faces at each vertex and not just those across an edge, because the height and
        // the directions at a corner depend on the faces around it. The changed face is among
        // them.
        for (const HalfEdgeHandle_t edge : m_Mesh.Loop(face))
            for (const FaceHandle_t near : m_Mesh.GetFacesConnectedToVertex(m_Mesh.GetHalfEdgeVertex(edge)))
                if (seen.insert(near).second) touched.push_back(near);
    }
    UpdateFaces(touched, TilePick::KeepOrRandom);
    UpdateFaces(made, TilePick::Random);
}

// The other mesh's faces are added in their order, and keep their tiles.
bool CMapTileMesh::MergeMesh(const CMapMesh& other, bool weld) {
    const auto* tiles = ElementCast<CMapTileMesh>(const_cast<CMapMesh*>(&other));
    // A plain mesh has no tiles to bring along.
    if (!tiles) return CMapMesh::MergeMesh(other, weld);
    const CUndoScope undo("Merge Meshes");
    MarkModified();
    // Both lists are taken before the merge. Afterwards the faces that aren't in the old one are
    // the added ones, and entry i of these belongs to entry i of theirs.
    const CUtlVector<FaceHandle_t> before = m_Mesh.GetAllFaces(), theirs = other.GetPolyMesh().GetAllFaces();
    const std::unordered_set<FaceHandle_t> old(before.begin(), before.end());
    // Welding waits, since it might join faces and break that pairing.
    if (!CMapMesh::MergeMesh(other, false)) return false;
    std::vector<FaceHandle_t> added;
    for (const FaceHandle_t face : m_Mesh.GetAllFaces())
        if (!old.contains(face)) added.push_back(face);

    std::unordered_set<int> taken; // also by faces without tiles, which get none
    for (const FaceHandle_t face : before) taken.insert(GetFace(face).tileSet);
    std::unordered_map<int, int> tileSets; // theirs among ours
    // Finds our slot for one of theirs and remembers it. A map that we have already keeps its
    // slot; another goes to the first slot that has no name and no face. If ours are a and b and
    // theirs b and c, their slot 0 becomes 1 and their slot 1 becomes 2, provided no face of ours
    // uses 2.
    const auto takeTileSet = [&](int slot) {
        const auto [entry, isNew] = tileSets.try_emplace(slot);
        if (!isNew) return entry->second;
        const char* path = tiles->GetTileSetFile(slot);
        int found = 0;
        while (found < m_TileSetMapNames.Count() && K_stricmp_fast(GetTileSetFile(found), path) != 0) ++found;
        if (found == m_TileSetMapNames.Count())
            for (found = 0; *GetTileSetFile(found) || taken.contains(found);) ++found;
        SetTileSetFile(found, path);
        taken.insert(found);
        return entry->second = found;
    };
    // Doing this for the whole list first carries over maps that no face uses, and gives them
    // slots in their old order.
    for (int i = 0; i < tiles->m_TileSetMapNames.Count(); ++i) takeTileSet(i);
    for (size_t i = 0; i < added.size(); ++i) {
        TileMeshFace_t data = tiles->GetFace(theirs[int(i)]);
        // Takes what the other mesh shows, so that the merged faces look the same.
        data.tiles = tiles->GetShownTiles(theirs[int(i)]);
        data.tileSet = takeTileSet(data.tileSet);
        m_Faces[added[i]] = std::move(data);
    }
    // KeepOrRandom holds on to these tiles where they still fit, and picks others where they
    // don't.
    UpdateFaces(added, TilePick::KeepOrRandom);
    if (weld) { // now that each face has what it had, since some may become one
        CPolygonMeshChangeGuard change(m_Mesh, "MergeMesh");
        change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
        MergeAllVerticesWithinDistance(m_Mesh, kMergedVertexDistance);
    }
    return true;
}

void CMapTileMesh::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapMesh::CopyFrom(source, flags);
    const auto* mesh = dynamic_cast<const CMapTileMesh*>(&source);
    if (!mesh || mesh == this) return;
    m_Faces = mesh->m_Faces;
    // Outside an opened document the data is all there is to copy.
    if (!m_TileWorld.Get()) return;
    // The mesh was replaced by the base class, so some tiles may belong to faces that are gone.
    // The update below visits the faces there are and wouldn't reach these.
    std::erase_if(m_Tiles, [&](const auto& entry) { return !m_Mesh.IsValid(entry.first); });
    UpdateFaces(m_Mesh.GetAllFaces());
}

void CMapTileMesh::PostCloneFixup(CMapNode& clone, const CloneMap& clones) const {
    CMapMesh::PostCloneFixup(clone, clones); // shows all faces, also those under tiles
    auto* mesh = ElementCast<CMapTileMesh>(&clone);
    if (!mesh) return;
    // Looks up the tiles in the source node and writes them to the clone, which relies on both
    // having the same face handles.
    for (auto& [face, data] : mesh->m_Faces) data.tiles = GetShownTiles(face); // else others might stand in for them
    mesh->RefreshAfterLoadOrUndo();
}

void CMapTileMesh::RefreshAfterLoadOrUndo() {
    CMapMesh::RefreshAfterLoadOrUndo();
    // Passes no pick, so loading and undo don't alter the stored choices.
    UpdateFaces(m_Mesh.GetAllFaces());
}

// --- In the document ------------------------------------------------------------------------------------

void CMapTileMesh::OnAddedToMapDoc(CMapDoc* document) {
    CMapMesh::OnAddedToMapDoc(document);
    // Without a tile world the functions that show tiles return early, and the mesh acts like a
    // plain one.
    if (document->HasFlag(MAPDOC_NO_PREFABS)) return;
    m_TileWorld.Open(document);
    // Noted before UpdateTileWorld runs, which would otherwise take the first position for a move.
    m_PlacedAt = GetTransformMatrix();
    UpdateTileWorld();
    m_bIsInTile = FindAncestorOfType<CMapTile>();
    // Called directly to open the maps and update the faces, as if the names had just changed.
    OnAttributeChanged(m_TileSetMapNames.GetAttribute());
}

void CMapTileMesh::OnInstancePathsChanged() { // the user may have put it into a tile
    CMapMesh::OnInstancePathsChanged();
    const bool isInTile = FindAncestorOfType<CMapTile>();
    // The maps are used anew only when the mesh has really gone into a tile or out of one.
    if (std::exchange(m_bIsInTile, isInTile) != isInTile) OnAttributeChanged(m_TileSetMapNames.GetAttribute());
}

void CMapTileMesh::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapMesh::OnRemovedFromMapDoc(document);
    CloseTiles();
}

// The tiles go first, since they were set up in the world that is closed last.
void CMapTileMesh::CloseTiles() {
    m_Tiles.clear();
    m_TileSetMaps.clear();
    m_TileWorld.Close();
}

void CMapTileMesh::OnAttributeChanged(CDmAttribute* attribute) {
    CMapMesh::OnAttributeChanged(attribute);
    if (!m_TileWorld.Get()) return;
    if (attribute == m_flTileHeightScale.GetAttribute()) {
        // The height scale has no part in which tiles fit, so placing them again is enough.
        for (const auto& [face, tiles] : m_Tiles) PlaceFace(face);
        if (CMapWorld* world = GetParentWorld()) world->GetRayTracing().MarkChanged(*this);
    }
    if (attribute != m_TileSetMapNames.GetAttribute()) return;
    // Shrinking the list releases the maps of dropped slots. Slots that remain keep their object
    // and are just pointed to the present name.
    m_TileSetMaps.resize(size_t(m_TileSetMapNames.Count()));
    for (int i = 0; i < m_TileSetMapNames.Count(); ++i) {
        std::unique_ptr<CTileSetMapUse>& map = m_TileSetMaps[size_t(i)];
        // The callback refers to this mesh, which owns the object that holds it. It updates all
        // faces, as no one slot is told to it.
        if (!map) map = std::make_unique<CTileSetMapUse>([this] { UpdateFaces(m_Mesh.GetAllFaces()); });
        map->Use(*this, GetTileSetFile(i));
    }
    UpdateFaces(m_Mesh.GetAllFaces());
}

// Brings visibility, selection and tint of the tiles in line with the node, and follows it when it
// moves. Also runs each time the renderables are invalidated, so choosing tiles is left out unless
// the mesh has turned.
void CMapTileMesh::UpdateTileWorld() {
    CMapWorld* world = m_TileWorld.Get();
    if (!world) return;
    world->SetVisible(IsVisible());
    const matrix3x4_t before = std::exchange(m_PlacedAt, GetTransformMatrix());
    // Two axes are enough to notice a turn, as the third follows from them.
    const bool hasMoved = before != m_PlacedAt,
               hasTurned = before.Column(0) != m_PlacedAt.Column(0) || before.Column(2) != m_PlacedAt.Column(2);
    for (auto& [face, tiles] : m_Tiles) {
        const bool isVisible = AreTilesVisible(face);
        if (tiles.IsVisible() != isVisible) InvalidateBounds();
        tiles.SetVisible(isVisible);
        tiles.SetSelectionState(GetTileSelectionState(face));
        tiles.ApplyTint();
        // When the mesh has turned, UpdateFaces below places the tiles anyway.
        if (hasMoved && !hasTurned) PlaceFace(face);
    }
    // Must stay outside the loop, since UpdateFace can add entries to m_Tiles or erase them.
    if (hasTurned) UpdateFaces(m_Mesh.GetAllFaces()); // some tiles face upwards, or along an axis of the world
}

void CMapTileMesh::InvalidateRenderables() {
    CMapMesh::InvalidateRenderables();
    UpdateTileWorld();
}

bool CMapTileMesh::AreCoveredFacesHidden() const {
    const CMapDoc* document = GetMapDoc();
    // Documents that aren't interactive show tiles whatever the user's view option says.
    return GetEditorOptions().m_View3D.m_bShowMeshTiles || (document && document->HasFlag(MAPDOC_NOT_INTERACTIVE));
}

// Turns the shown tiles into ordinary nodes under this node's parent. That must happen before
// CloseTiles, which drops the instances they are copied from.
void CMapTileMesh::PrepareForCompile() {
    const CUndoScope undo("Prepare Tile Mesh");
    const CUtlVector<FaceHandle_t> faces = m_Mesh.GetAllFaces();
    const bool buildsTiles = !GetEditorOptions().m_BuildMap.m_bBuildOnlyBaseTileGometry;
    for (const FaceHandle_t face : faces)
        if (const CTileInstanceSet* tiles = buildsTiles ? GetTiles(face) : nullptr)
            tiles->CollapseToGroup(*GetParent());
    CloseTiles(); // else rays would meet them beside their copies, and their lamps would shine twice
    // No tiles were copied in this case, so the faces that they covered have to be built
    // themselves.
    if (!buildsTiles) SetFaceFlags(m_Mesh, faces, MAPFACE_HIDDEN_FOR_BUILD, false);
}

void CMapTileMesh::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    CMapMesh::ComputeOwnBounds(world, local);
    // Tiles may reach beyond the faces they lie on, so the mesh's own bounds aren't enough.
    m_TileWorld.AddBounds(*this, world, local);
}

void CMapTileMesh::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    CMapMesh::HitTestOwnContent(query, transform);
    m_TileWorld.HitTest(*this, query, transform);
}

RayTracingEnvironment* CMapTileMesh::UpdateRayTraceGeometry(const CMapInstancePath& view) {
    RayTracingEnvironment* mesh = CMapMesh::UpdateRayTraceGeometry(view);
    // Null when tiles aren't shown, and then the mesh alone is returned.
    RayTracingEnvironment* tiles = AreCoveredFacesHidden() ? m_TileWorld.UpdateRayTraceGeometry(*this) : nullptr;
    if (!tiles) return mesh;
    mesh->AddInstance(tiles, g_MatrixIdentity); // which is this view's alone, since covered faces are missing there
    // Has to follow AddInstance, so that the structure includes the tiles.
    mesh->UpdateAccelerationStructure();
    return mesh;
}
