// The faces of tile meshes in map files.

#include "mapdoc/instances/storedplaces.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/tilemesh/tilemesh.h"

// Converts between the face table a tile mesh works with and the flat arrays kept in the map file.
// SaveFaces and LoadFaces must agree on the layout of those arrays, and the element holding them
// is filled before a save and destroyed after a save or a load. Faces are written by their record
// index, and that number also begins the stored place of each tile part, so places are renamed
// when faces get other numbers. Groups from older maps are converted through the same LoadFaces,
// once a tile mesh has taken over the old mesh's IDs, children and references.
CLASS(CDmeTileMesh, CDmElement)
CLASS(CMapTileMeshGroup, CMapGroup)

void CMapTileMesh::SaveFaces(CDmeTileMesh& element) const {
    // Sorting by record index makes the output independent of the order in the unordered m_Faces.
    // Entries whose face is no longer in the mesh are left out.
    std::map<int, const TileMeshFace_t*> faces; // in the order of their numbers
    for (const auto& [face, data] : m_Faces)
        if (m_Mesh.IsValid(face)) faces.emplace(m_Mesh.GetFaceRecordIndex(face), &data);

    std::vector<int> ids, tileSets, materialSets, tiles, names, values;
    std::vector<Color> tints;
    std::vector<CUtlSymbolLarge> strings;
    std::unordered_map<std::string, int> places;
    // Names and values share one table, and each distinct text is stored once. With a=b on one
    // face and c=b on the next, the strings are a, b, c, the names 0, -1, 2, -1 and the values 1,
    // -1, 1, -1.
    const auto findString = [&](const CUtlString& text) {
        const auto [found, isNew] = places.emplace(text, int(strings.size()));
        if (isNew) strings.push_back(g_pDataModel->GetSymbol(text));
        return found->second;
    };
    for (const auto& [id, face] : faces) {
        ids.push_back(id);
        tileSets.push_back(face->tileSet);
        materialSets.push_back(face->materialSet);
        tints.push_back(face->tint);
        AppendRun(tiles, face->tiles.WriteInstancePaths());
        for (const TilePropertyPair_t& property : face->properties) {
            names.push_back(findString(property.name));
            values.push_back(findString(property.value));
        }
        // Written even for a face without properties, because LoadFaces finds the owner of a pair
        // by counting these ends.
        names.push_back(-1);
        values.push_back(-1);
    }
    element.m_FaceIds.CopyArray(ids);
    element.m_TileSetAssignments.CopyArray(tileSets);
    element.m_MaterialSetAssignments.CopyArray(materialSets);
    element.m_FaceTintColors.CopyArray(tints);
    element.m_TileConfiguration.CopyArray(tiles);
    element.m_PropertyNames.CopyArray(names);
    element.m_PropertyValues.CopyArray(values);
    element.m_PropertyStrings.CopyArray(strings);
}

void CMapTileMesh::LoadFaces(const CDmeTileMesh& element) {
    // The face IDs decide how many faces there are. Where another array is shorter, the remaining
    // faces keep the defaults of TileMeshFace_t, such as tile set 0 and a white tint.
    const size_t count = size_t(element.m_FaceIds.Count());
    std::vector<TileMeshFace_t> faces(count);
    const auto runs = SplitRuns(element.m_TileConfiguration, count);
    for (size_t i = 0; i < count; ++i) {
        const int index = int(i);
        if (index < element.m_TileSetAssignments.Count()) faces[i].tileSet = element.m_TileSetAssignments[index];
        if (index < element.m_MaterialSetAssignments.Count())
            faces[i].materialSet = element.m_MaterialSetAssignments[index];
        if (index < element.m_FaceTintColors.Count()) faces[i].tint = element.m_FaceTintColors[index];
        if (!runs.empty()) faces[i].tiles.ReadInstancePaths(runs[i]);
    }
    const std::span<const CUtlSymbolLarge> strings = element.m_PropertyStrings;
    const auto isString = [&](int index) { return index >= 0 && size_t(index) < strings.size(); };
    size_t face = 0;
    for (int i = 0; i < std::min(element.m_PropertyNames.Count(), element.m_PropertyValues.Count()) && face < count;
         ++i) {
        const int name = element.m_PropertyNames[i], value = element.m_PropertyValues[i];
        // A negative number in either array moves on to the next face. A pair that points outside
        // the strings is skipped without ending its face, so later pairs still reach the right
        // one.
        if (name < 0 || value < 0)
            ++face;
        else if (isString(name) && isString(value))
            faces[face].SetProperty(strings[size_t(name)].String(), strings[size_t(value)].String());
    }
    // Numbers that match no face of the mesh are dropped, and if one occurs twice the later entry
    // wins. Faces that aren't listed keep what m_Faces has for them.
    for (size_t i = 0; i < count; ++i)
        if (const FaceHandle_t handle = m_Mesh.GetFaceByRecordIndex(element.m_FaceIds[int(i)]); m_Mesh.IsValid(handle))
            m_Faces[handle] = std::move(faces[i]);
    // Without an edit, this shows the stored choice instead of picking new tiles.
    UpdateFaces(m_Mesh.GetAllFaces());
}

void CMapTileMesh::PreSaveToFile() {
    CMapMesh::PreSaveToFile();
    if (!m_TileMeshData) m_TileMeshData = g_pDataModel->CreateElement<CDmeTileMesh>("tileMesh", GetFileId());
    SaveFaces(*m_TileMeshData);
}

void CMapTileMesh::PostSaveToFile() {
    CMapMesh::PostSaveToFile();
    const DmElementHandle_t element = m_TileMeshData.GetHandle();
    // The handle is taken first and the member cleared, so that it doesn't refer to a destroyed
    // element.
    m_TileMeshData = nullptr;
    g_pDataModel->DestroyElement(element);
}

void CMapTileMesh::PostLoadFromFile() {
    CMapMesh::PostLoadFromFile();
    if (!m_TileMeshData) return;
    // Needs the faces of m_Mesh, as the stored numbers are looked up there.
    LoadFaces(*m_TileMeshData);
    const DmElementHandle_t element = m_TileMeshData.GetHandle();
    m_TileMeshData = nullptr;
    g_pDataModel->DestroyElement(element);
}

// --- Names of places ------------------------------------------------------------------------------------

std::optional<CMapInstance*> CMapTileMesh::FindTilePart(std::span<const int> placeAndProxies, int shown) const {
    // The first number is the face's record and the rest is the path to the part: 12, 40 with
    // shown 7 means node 7 under path 40 in the tile of face 12.
    if (placeAndProxies.empty()) return {};
    const FaceHandle_t face = m_Mesh.GetFaceByRecordIndex(placeAndProxies[0]);
    const std::vector<TileInstance_t>& parts = GetShownTiles(face).instances;
    const auto part = std::ranges::find_if(parts, [&](const TileInstance_t& candidate) {
        return candidate.nodeID == shown && std::ranges::equal(candidate.path, placeAndProxies.subspan(1));
    });
    // No value means that the face has no such part. A null pointer means that the part was chosen
    // but no tile is there to supply its node.
    if (part == parts.end()) return {};
    const CTileInstanceSet* tiles = GetTiles(face);
    return tiles && !tiles->IsEmpty() ? tiles->GetNodes()[int(part - parts.begin())] : nullptr;
}

std::vector<int> CMapTileMesh::GetTilePartIDs(int set, int item) const {
    // Here the set is the value of the face handle, while the result starts with the record index,
    // which is what FindTilePart expects.
    const FaceHandle_t face{uint32_t(set)};
    std::vector<int> ids{m_Mesh.GetFaceRecordIndex(face)};
    const std::vector<TileInstance_t>& parts = GetShownTiles(face).instances;
    // A negative item becomes a huge size_t and fails this test too, leaving just the record and
    // the closing -1.
    if (size_t(item) < parts.size())
        ids.insert(ids.end(), parts[size_t(item)].path.begin(), parts[size_t(item)].path.end());
    ids.push_back(-1);
    return ids;
}

// Whether a place below the mesh begins with a face, and not with a child, which may have tiles as well.
static bool IsOnFace(const CMapTileMesh& mesh, std::string_view below) {
    // GetTilePartIDs ends its numbers with -1, so a place without one can't lie in a tile.
    if (below.find(".-1.") == std::string_view::npos) return false;
    const CMapWorld* world = mesh.GetOwningWorld();
    // The leading number may be a face's record or a child's node ID. If it is also the ID of a
    // direct child, the place counts as the face's only when neither that child nor anything below
    // it can own tiles.
    CMapNode* child = world ? world->FindNodeByID(K_atoi(below.substr(1))) : nullptr;
    if (!child || child->GetParent() != &mesh) return true;
    const auto hasTiles = [](const CMapNode* node) { return dynamic_cast<const IMapTileOwner*>(node); };
    return !hasTiles(child) && std::ranges::none_of(child->GetAllChildren(), hasTiles);
}

// Where a face goes, another one takes its number. What maps keep for its tile follows it, and that of the first one
// has no place any more.
void CMapTileMesh::RenameStoredPlaces(std::span<const FaceHandle_t> before) const {
    std::vector<StoredPlace_t> places = FindStoredPlaces(*this);
    std::erase_if(places, [this](const StoredPlace_t& place) { return !IsOnFace(*this, place.below); });
    for (StoredPlace_t& place : places) {
        const size_t face = size_t(K_atoi(place.below.substr(1)));
        // The old number is an index into the handles from before the change, and the handle gives
        // the present number.
        const int now = face < before.size() ? m_Mesh.GetFaceRecordIndex(before[face]) : -1;
        // Replaces just the digits between the first two dots: if face 12 is now 5, ".12.40.-1.7"
        // becomes ".5.40.-1.7".
        place.below.replace(1, place.below.find('.', 1) - 1, std::to_string(now));
    }
    MoveStoredPlaces(places, *this);
}

// --- Older maps -----------------------------------------------------------------------------------------

// Tools that only rewrite a map leave it as it is.
void CMapTileMeshGroup::OnAddedToMapDoc(CMapDoc* document) {
    CMapGroup::OnAddedToMapDoc(document);
    if (!document->HasFlag(MAPDOC_NO_PREFABS)) RequestProceduralUpdate();
}

// Takes the place of the mesh below that parent, and for all that belongs to it or refers to it.
static CMapTileMesh* ReplaceByTileMesh(CMapMesh& mesh, CMapNode& parent) {
    auto* made = g_pDataModel->CreateElement<CMapTileMesh>(mesh.GetName(), mesh.GetFileId());
    made->CopyFrom(mesh, 0);
    // Keeping both IDs lets whatever names the mesh by number find the new one, including
    // "meshNodeId" in the group's data.
    made->m_nNodeID = int(mesh.m_nNodeID);
    made->m_nReferenceID = uint64_t(mesh.m_nReferenceID);
    // Collected while the old mesh is still in the tree, and moved once the new one has its
    // children and parent.
    const std::vector<StoredPlace_t> places = FindStoredPlaces(mesh);
    mesh.GetParent()->RemoveChild(&mesh);
    for (CMapNode* child : mesh.GetChildNodes()) made->AddChild(child);
    parent.AddChild(made);
    MoveStoredPlaces(places, *made);

    const DmElementHandle_t old = mesh.GetHandle();
    // Gathered before any is changed, since setting a value alters the list of referrers being
    // walked.
    std::vector<CDmAttribute*> referrers;
    for (CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(old)) referrers.push_back(&attribute);
    for (CDmAttribute* attribute : referrers) {
        if (attribute->GetType() == DmAttributeType_t::Element) {
            attribute->SetValue(made->GetHandle());
            continue;
        }
        CDmArrayRef<DmElementHandle_t> elements(attribute);
        for (int i = 0; i < elements.Count(); ++i)
            if (elements[i] == old) elements.Set(i, made->GetHandle());
    }
    g_pDataModel->DestroyElement(old); // left here, it would be made into another one each time the map is opened
    return made;
}

void CMapTileMeshGroup::CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>&) {
    const CDisableUndo disableUndo; // the user has done nothing
    // Collected first, because the conversion takes children out of this group. The work is done
    // right here and no job is added.
    std::vector<CMapMesh*> meshes;
    std::vector<const CMapTileObject*> objects;
    ForEachChildNode([&](CMapNode& child) {
        if (auto* mesh = ElementCast<CMapMesh>(&child)) meshes.push_back(mesh);
        const auto* object = ElementCast<CMapTileObject>(&child);
        if (object && object->m_nTileSetMapIndex >= 0) objects.push_back(object);
    });
    for (CMapMesh* mesh : meshes) {
        // The new mesh goes beside the group, not into it. As it is a CMapMesh too, it would
        // otherwise be picked up again by a later run.
        CMapTileMesh* made = ReplaceByTileMesh(*mesh, *GetParent());
        // The tile sets come before the faces, because LoadFaces ends by showing tiles from them.
        for (const CMapTileObject* object : objects)
            made->SetTileSetFile(object->m_nTileSetMapIndex, object->GetTargetMapPath());
        // Runs backwards so that removing an entry doesn't shift those still to be visited.
        for (int i = m_TileMeshData.Count() - 1; i >= 0; --i) {
            const CDmeTileMesh* data = m_TileMeshData.GetElement(i);
            if (!data || data->GetValue<int>("meshNodeId", -1) != made->m_nNodeID) continue;
            made->LoadFaces(*data);
            m_TileMeshData.Remove(i);
        }
    }
}
