/*
 * Keeps selected vertices, edges and faces in an element as two arrays of equal length, part
 * numbers and their meshes. While a map is open the numbers are handles of the mesh. PreSaveToFile
 * swaps them for places in the order of the mesh, and PostSaveToFile must follow to put the
 * handles back. StoreItems merges items into a set and creates the element with the first of them;
 * GetStoredItems reads back parts or nodes, whichever the set holds.
 */
#include "mapdoc/selection/meshselectiondata.h"

CLASS(CMeshSelectionSetDataElement, CSelectionSetDataElement)
CLASS(CVertexSelectionSetDataElement, CMeshSelectionSetDataElement)
CLASS(CEdgeSelectionSetDataElement, CMeshSelectionSetDataElement)
CLASS(CFaceSelectionSetDataElement, CMeshSelectionSetDataElement)

MapItems_t CMeshSelectionSetDataElement::GetItems() const {
    MapItems_t items = GetAllItems();
    std::erase_if(items, [](const MapItem_t& item) { return !item.Exists(); });
    return items;
}

MapItems_t CMeshSelectionSetDataElement::GetAllItems() const {
    const CDmMemberArray<int>& parts = const_cast<CMeshSelectionSetDataElement*>(this)->GetParts();
    MapItems_t items;
    if (parts.Count() != m_Meshes.Count()) return items; // of a damaged file
    for (int i = 0; i < parts.Count(); ++i) {
        MapItem_t item;
        item.node = m_Meshes[i];
        item.kind = GetKind();
        item.part = uint32_t(parts[i]);
        // A file may name the other half of an edge.
        if (item.kind == MapItemKind::Edge && item.Exists()) item = {*item.GetMesh(), HalfEdgeHandle_t{item.part}};
        items.push_back(item);
    }
    return items;
}

// The kind isn't stored, as GetKind tells it on reading, so the items must be of this element's
// kind. Both arrays get one entry per item in the same order.
void CMeshSelectionSetDataElement::SetItems(std::span<const MapItem_t> items) {
    CUtlVector<int> parts;
    CUtlVector<DmElementHandle_t> meshes;
    for (const MapItem_t& item : items) {
        parts.push_back(int(item.part));
        meshes.push_back(item.node);
    }
    GetParts().CopyArray(parts);
    m_Meshes.CopyArray(meshes);
}

// A list of the handles 3, 7 and 9 gives 3 the place 0, 7 the place 1 and 9 the place 2.
template <class Handle> static std::unordered_map<uint32_t, uint32_t> FindPlaces(const CUtlVector<Handle>& all) {
    std::unordered_map<uint32_t, uint32_t> places;
    for (int i = 0; i < all.Count(); ++i) places.emplace(all[i].id, uint32_t(i));
    return places;
}

// Elements get their places in the order of the mesh, and have them again when the file is read.
void CMeshSelectionSetDataElement::PreSaveToFile() {
    CSelectionSetDataElement::PreSaveToFile();
    m_All = GetAllItems();
    std::unordered_map<DmElementHandle_t, std::unordered_map<uint32_t, uint32_t>> places;
    // Parts that are gone must be left out here: their mesh may be null, and at() below throws for
    // a handle that the mesh no longer lists.
    MapItems_t saved = GetItems();
    for (MapItem_t& item : saved) {
        const CPolygonMesh& mesh = item.GetMesh()->GetPolyMesh();
        // A mesh is numbered once, at its first item, however many of its parts are selected.
        const auto [ofMesh, isNew] = places.try_emplace(item.node);
        if (isNew)
            ofMesh->second = item.kind == MapItemKind::Vertex ? FindPlaces(mesh.GetAllVertices())
                             : item.kind == MapItemKind::Edge ? FindPlaces(mesh.GetAllHalfEdges())
                                                              : FindPlaces(mesh.GetAllFaces());
        // For an edge this is the place of its canonical half-edge among all half-edges, not a
        // count of edges.
        item.part = ofMesh->second.at(item.part);
    }
    SetItems(saved);
}

void CMeshSelectionSetDataElement::PostSaveToFile() {
    SetItems(std::exchange(m_All, {}));
    CSelectionSetDataElement::PostSaveToFile();
}

// --- Sets of any kind -----------------------------------------------------------------------------------

MapItems_t GetStoredItems(const CMapSelectionSet& set) {
    if (const auto* parts = ElementCast<CMeshSelectionSetDataElement>(set.m_Data)) return parts->GetItems();
    MapItems_t items;
    for (const CMapNode* node : set.GetNodes()) items.emplace_back(*node);
    return items;
}

bool StoreItems(CMapSelectionSet& set, std::span<const MapItem_t> items, SelectionOp_t mode) {
    if (items.empty()) return false;
    const MapItemKind kind = items[0].kind;
    if (std::ranges::any_of(items, [kind](const MapItem_t& item) { return item.kind != kind; })) return false;
    if (kind == MapItemKind::Node) return set.SelectNodes(GetNodes(items), mode);
    if (kind > MapItemKind::Face) return false; // files have no tiles and nothing of tools

    // The mode is applied to a temporary selection, so a refusal further down leaves the stored
    // items as they were.
    CSelectionSet<MapItem_t> selection;
    selection.Select(GetStoredItems(set), SELECT_ADD);
    const bool isNew = !set.m_Data;
    if ((isNew && mode == SELECT_REMOVE) || !selection.Select(items, mode)) return false;
    static constexpr const char* kTypes[][2] = {{},
                                                {"CVertexSelectionSetDataElement", "vertexSelectionSetData"},
                                                {"CEdgeSelectionSetDataElement", "edgeSelectionSetData"},
                                                {"CFaceSelectionSetDataElement", "faceSelectionSetData"}};
    const auto& [type, name] = kTypes[int(kind)];
    CDmElement* element =
        isNew ? g_pDataModel->GetElement(g_pDataModel->CreateElement(type, name, set.GetFileId())) : set.m_Data.Get();
    auto* data = ElementCast<CMeshSelectionSetDataElement>(element);
    // A set that holds vertices refuses faces here, before anything is written.
    if (!data || data->GetKind() != kind) return false;
    data->SetItems(selection.GetItems());
    if (isNew) set.m_Data.Set(data);
    return true;
}
