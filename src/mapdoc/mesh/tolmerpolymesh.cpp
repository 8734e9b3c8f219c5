/*
 * Keeps a polygon mesh, its table of loaded materials and its listeners in step. When a change
 * completes, normals and subdivision data are renewed, the slots are rebuilt if faces went away,
 * and the listeners are told last, so they see a finished mesh. ListMaterials drops unused
 * materials before it makes one slot for each that is left, so the faces' material indices fit the
 * slots. Giving faces another material doesn't rebuild the slots by itself; UpdateMaterialTable
 * has to be called for that.
 */
#include "mapdoc/mesh/tolmerpolymesh.h"

#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/mesh/meshsubdivision.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "polygonmesh/materialfaces.h"
#include "polygonmesh/subdivision.h"

#include <numeric>

CTolmerPolyMesh& CTolmerPolyMesh::operator=(const CTolmerPolyMesh& other) {
    if (this == &other) return *this;
    CPolygonMesh::operator=(other);
    m_OverrideMaterial = other.m_OverrideMaterial;
    m_bTextureAxesDirty = other.m_bTextureAxesDirty;
    m_bHasLostFaces = other.m_bHasLostFaces;
    // The slots are built anew by this mesh's own m_bLoadMaterials, which isn't taken over. False
    // keeps FitStreamsToMaterials from removing data that came with the copy.
    ListMaterials(false);
    return *this;
}

CTolmerPolyMesh& CTolmerPolyMesh::operator=(const CPolygonMesh& other) {
    CPolygonMesh::operator=(other);
    ListMaterials(false);
    return *this;
}

// --- Listeners ------------------------------------------------------------------------------------------

void CTolmerPolyMesh::AddListener(ITolmerMeshChangeListener* listener) {
    if (!std::ranges::count(m_Listeners, listener)) m_Listeners.push_back(listener);
}

void CTolmerPolyMesh::RemoveListener(ITolmerMeshChangeListener* listener) { std::erase(m_Listeners, listener); }

template <class Call> void CTolmerPolyMesh::TellListeners(const Call& call) {
    // The loop runs over a copy, so a listener may add or remove listeners while it is called. One
    // removed meanwhile is left out, as it may be gone already; one added meanwhile hears of the
    // next event.
    for (ITolmerMeshChangeListener* listener : std::vector(m_Listeners.begin(), m_Listeners.end()))
        if (std::ranges::count(m_Listeners, listener)) call(*listener);
}

void CTolmerPolyMesh::OnBeginChange(CPolygonMeshChangeScope& change) {
    TellListeners([&](ITolmerMeshChangeListener& listener) { listener.OnMeshBeginChange(change); });
}

void CTolmerPolyMesh::OnChangeComplete(CPolygonMeshChangeScope& change) {
    const CUtlVector<FaceHandle_t> shaped =
        change.CollectChangedFaces(MESH_FACE_ADDED | MESH_FACE_MOVED | MESH_FACE_SMOOTHING);
    if (!shaped.empty()) RecomputeNormalsOfFaces(*this, shaped);
    if (HasSubdivisionLevels()) {
        EnsureSubdivisionStreams(*this);
        StitchSubdivisionPatches(*this, change.CollectChangedFaces(MESH_FACE_ADDED | MESH_FACE_MOVED));
    }
    if (!change.GetRemovedFaces().empty()) UpdateMaterialTable();
    TellListeners([&](ITolmerMeshChangeListener& listener) { listener.OnMeshChangeComplete(change); });
}

// --- Materials ------------------------------------------------------------------------------------------

CMaterialHandle CTolmerPolyMesh::GetMaterialResource(int index) const {
    return m_MaterialSlots.IsValidIndex(index) ? m_MaterialSlots[index].material : CMaterialHandle();
}

int CTolmerPolyMesh::FindMaterialResourceIndex(const CMaterialHandle& material) const {
    for (int i = 0; i < m_MaterialSlots.Count(); ++i)
        if (m_MaterialSlots[i].material == material) return i;
    return -1;
}

bool CTolmerPolyMesh::AnyMaterialHasIntAttribute(CUtlStringToken attribute, int value) const {
    return std::ranges::any_of(m_MaterialSlots, [&](const MaterialSlot& slot) {
        // A slot without a loaded material doesn't match even a value of 0, unlike a loaded one
        // that lacks the attribute.
        return slot.material && GetMaterialInt(slot.material, attribute) == value;
    });
}

void CTolmerPolyMesh::ListMaterials(bool fitStreams) {
    RemoveUnusedMaterials();
    // The old ones are given back last, so that what stays in use stays loaded.
    const CUtlVector<MaterialSlot> before = std::exchange(m_MaterialSlots, {});
    for (int i = 0; i < GetMaterialCount(); ++i) {
        MaterialSlot& slot = m_MaterialSlots.emplace_back();
        slot.name = m_OverrideMaterial.IsEmpty() ? CUtlString(GetMaterialName(i)) : m_OverrideMaterial;
        if (m_bLoadMaterials) slot.material = LoadMaterial(slot.name);
        slot.flags = GetMapMaterialFlags(slot.material);
    }
    if (fitStreams) FitStreamsToMaterials();

    const auto isNew = [&](const MaterialSlot& slot) {
        return std::ranges::none_of(before, [&](const MaterialSlot& old) { return old.name == slot.name; });
    };
    // Names are compared but not their order: from {a, b} to {b, a} nobody is told, from {a, b} to
    // {a, c} or {a} they are.
    if (before.Count() != m_MaterialSlots.Count() || std::ranges::any_of(m_MaterialSlots, isNew))
        TellListeners([](ITolmerMeshChangeListener& listener) { listener.OnMeshMaterialsChanged(); });
}

// The last material takes the place of a removed one, so faces get new numbers.
void CTolmerPolyMesh::RemoveUnusedMaterials() {
    const int count = GetMaterialCount();
    std::vector<bool> isUsed(size_t(count), false);
    const auto indexOf = [&](int stored) { return stored >= 0 && stored < count ? stored : 0; }; // files say anything
    // A number out of range counts as 0 here and in renumber below, so material 0 is kept for such
    // faces and they get a valid number.
    for (const int stored : m_FaceData.GetValues<int>(MeshSemantic::MaterialIndex))
        if (count > 0) isUsed[size_t(indexOf(stored))] = true;

    std::vector<int> order(static_cast<size_t>(count)); // which of the old ones stands where
    std::iota(order.begin(), order.end(), 0);
    for (int old = 0; old < count; ++old) {
        if (isUsed[size_t(old)]) continue;
        // Earlier removals may have moved this one, so its present place is looked up. With four
        // materials of which 0 and 3 are unused, removing 0 puts 3 there; 3 is then removed at 0
        // and 2 takes its place. The order ends as {2, 1}: faces with 2 get 0, those with 1 keep
        // it.
        const auto place = std::ranges::find(order, old);
        RemoveMaterial(int(place - order.begin()));
        *place = order.back();
        order.pop_back();
    }
    std::vector<int> newIndex(size_t(count), 0);
    for (size_t i = 0; i < order.size(); ++i) newIndex[size_t(order[i])] = int(i);

    const std::span<const int> stored = std::as_const(m_FaceData).GetValues<int>(MeshSemantic::MaterialIndex);
    const auto renumber = [&](int index) { return count > 0 ? newIndex[size_t(indexOf(index))] : index; };
    // The writer is opened only if some number changes, so the face data isn't touched for
    // nothing.
    if (std::ranges::all_of(stored, [&](int index) { return renumber(index) == index; })) return;
    if (const MeshStreamWriter<int> indices{m_FaceData, MeshSemantic::MaterialIndex})
        for (int& index : indices.values) index = renumber(index);
}

void CTolmerPolyMesh::FitStreamsToMaterials() {
    // One material whose inputs aren't known, or no slots at all, makes isAllKnown false, and then
    // nothing is removed. To add data, one known reader is enough.
    bool isAllKnown = !m_MaterialSlots.empty(), readsSecondSet = false;
    std::array<bool, size_t(ExtraMeshStream::Count)> reads{};
    const auto addInputs = [&](const CMaterialHandle& material) {
        const auto inputs = GetMaterialVertexInputs(material);
        isAllKnown &= inputs.has_value();
        for (const TextView input : inputs.value_or(std::span<const char* const>())) {
            readsSecondSet |= K_stricmp_fast(input, "uv1") == 0 || K_stricmp_fast(input, "lowprecisionuv1") == 0;
            for (size_t i = 0; i < reads.size(); ++i)
                reads[i] = reads[i] || K_stricmp_fast(input, GetExtraMeshStreamInfo(ExtraMeshStream(i)).name) == 0;
        }
    };
    for (int i = 0; i < m_MaterialSlots.Count(); ++i) {
        addInputs(m_MaterialSlots[i].material);
        if (!m_OverrideMaterial.IsEmpty()) addInputs(LoadMaterial(GetMaterialName(i))); // which may be seen again
    }
    // With a reader the second set is turned on; with none and all inputs known it is turned off;
    // otherwise it stays as it is.
    if (readsSecondSet || isAllKnown) SetSecondTexcoordSet(*this, readsSecondSet);
    for (size_t i = 0; i < reads.size(); ++i) {
        const auto stream = ExtraMeshStream(i);
        if (!GetExtraMeshStreamInfo(stream).followsMaterials) continue;
        const bool isThere = GetExtraAttributeStreamId(*this, stream).IsValid();
        if (reads[i] && !isThere) AddExtraAttributeStream(*this, stream);
        if (!reads[i] && isThere && isAllKnown) RemoveExtraAttributeStream(*this, stream);
    }
}

void CTolmerPolyMesh::SetWholeMeshOverrideMaterial(const char* name) {
    if (K_stricmp_fast(m_OverrideMaterial, name) == 0) return;
    m_OverrideMaterial = name;
    // The slots are renewed before the change opens, so whoever hears of the change finds the new
    // materials.
    UpdateMaterialTable();
    CPolygonMeshChangeGuard change(*this, "SetWholeMeshOverrideMaterial");
    change.Scope().SetUserMode(MAPMESH_OVERRIDE_MATERIAL);
    MarkAllFacesChanged(MAPFACE_MATERIAL);
}

// --- Bounds ---------------------------------------------------------------------------------------------

const AABB_t& CTolmerPolyMesh::GetDisplacedPatchBounds() const {
    const uint64_t stamp = GetChangeStamps()[1];
    // The exchange stores the new stamp and compares the old one in one step; equal means that the
    // box still fits. Both members are mutable, so even this const call writes and must not run on
    // two threads at once.
    if (std::exchange(m_nPatchBoundsStamp, stamp) == stamp) return m_PatchBounds;
    m_PatchBounds = {};
    if (HasSubdivisionLevels())
        for (const HalfEdgeHandle_t corner : GetAllHalfEdges())
            for (const Vector& point : GetDisplacedPatchPositions(*this, corner)) m_PatchBounds.AddPoint(point);
    return m_PatchBounds;
}
