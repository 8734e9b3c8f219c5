/*
 * Keeps in the map's root what meshes looked like when they were painted, and the light baked for
 * their vertices. Update compares hashes of the file's vertices: an empty snapshot is filled at
 * once, while one that differs is only marked, so that the old vertices remain until the caller
 * has carried its paint over and calls Rebuild. The users of a snapshot are no element fields and
 * last only while the map is open; Update and Rebuild set their states. Baked colours are packed
 * into bytes by SetLighting and unpacked by GetLighting.
 */
#include "mapdoc/snapshots/meshsnapshot.h"

#include "mapdoc/mapdoc.h"
#include "morv0/hash.h"

CLASS(CDmeDrawCallSnapshot, CDmElement)
CLASS(CDmeReferencedMeshSnapshot, CDmElement)
CLASS(CDmeNodeInstanceData, CDmElement)

// --- Models ---------------------------------------------------------------------------------------------

static int HashVertices(const MeshDrawCallVertices_t& drawCall) { return int(MurmurHash2(drawCall.bytes)); }

bool CDmeReferencedMeshSnapshot::IsOutdated(std::span<const MeshDrawCallVertices_t> drawCalls) const {
    // Draw calls are compared by their index, so the same ones in another order count as a change
    // too.
    if (m_DrawCalls.Count() != int(drawCalls.size())) return true;
    for (int i = 0; i < m_DrawCalls.Count(); ++i)
        if (const auto* stored = m_DrawCalls.GetElement(i);
            !stored || stored->m_nHash != HashVertices(drawCalls[size_t(i)]))
            return true;
    return false;
}

MeshSnapshotState CDmeReferencedMeshSnapshot::Update(std::span<const MeshDrawCallVertices_t> drawCalls,
                                                     const CMapDoc* document) {
    // IsOutdated would also be true for an empty snapshot, but that one has no old vertices to
    // keep, so it goes on to be filled below.
    if (m_DrawCalls.Count() > 0 && IsOutdated(drawCalls)) {
        // Marks every user, whichever draw call differs, since Rebuild replaces all of them
        // together.
        for (MeshSnapshotUser_t& user : m_Users) user.state = MeshSnapshotState::Outdated;
        if (document) document->FireEvent(kMeshSnapshotUpdated, this);
        return MeshSnapshotState::Outdated;
    }
    // Older ones have no materials.
    const auto* first = m_DrawCalls.GetElement(0);
    // Either nothing is stored yet or the hashes match. In the second case the rebuild only adds
    // what is missing, judged by the first draw call alone.
    if (!drawCalls.empty() && (!first || !*first->m_Material->String())) Rebuild(drawCalls);
    return MeshSnapshotState::Current;
}

void CDmeReferencedMeshSnapshot::Rebuild(std::span<const MeshDrawCallVertices_t> drawCalls) {
    // A copy, because the list is overwritten below and its former elements still have to be
    // destroyed after that.
    const CUtlVector<DmElementHandle_t> old = m_DrawCalls.Get();
    CUtlVector<DmElementHandle_t> snapshots;
    for (const MeshDrawCallVertices_t& drawCall : drawCalls) {
        auto* snapshot = g_pDataModel->CreateElement<CDmeDrawCallSnapshot>("", GetFileId());
        // The list hasn't been touched yet, so the old vertices and the users' states stay.
        if (!snapshot) return;
        snapshot->m_Positions.CopyArray(drawCall.positions);
        snapshot->m_Normals.CopyArray(drawCall.normals);
        snapshot->m_Texcoords.CopyArray(drawCall.texcoords);
        snapshot->m_Material = g_pDataModel->GetSymbol(drawCall.material);
        snapshot->m_nHash = HashVertices(drawCall);
        snapshots.push_back(snapshot->GetHandle());
    }
    m_DrawCalls.CopyArray(snapshots);
    for (MeshSnapshotUser_t& user : m_Users) user.state = MeshSnapshotState::Current;
    // Last, when the list no longer refers to them.
    for (const DmElementHandle_t handle : old) g_pDataModel->DestroyElement(handle);
}

bool CDmeReferencedMeshSnapshot::SetUser(const void* user, std::span<const int> drawCalls) {
    // The draw calls given are the user's whole set. If 0 and 1 are known, {1, 2} drops 0, keeps 1
    // with its state, adds 2 as Current and returns true. An empty set drops them all and returns
    // false.
    std::erase_if(m_Users, [&](const MeshSnapshotUser_t& known) {
        return known.user == user && !std::ranges::count(drawCalls, known.drawCall);
    });
    // Counted after the removal, so that one lost and one gained still tells of a new one.
    const size_t before = m_Users.size();
    for (const int drawCall : drawCalls)
        if (std::ranges::none_of(m_Users, [&](const MeshSnapshotUser_t& known) {
                // Also sees those just added, so a draw call that is named twice is stored once.
                return known.user == user && known.drawCall == drawCall;
            }))
            m_Users.push_back({user, drawCall});
    return m_Users.size() > before;
}

CDmeReferencedMeshSnapshot* FindMeshSnapshot(CMapRootElement& root, TextView model, TextView mesh) {
    const std::string key = std::string(model) + ":" + std::string(mesh);
    const auto find = [&](TextView name) -> CDmeReferencedMeshSnapshot* {
        for (int i = 0; i < root.m_ReferencedMeshSnapshots.Count(); ++i)
            if (auto* snapshot = ElementCast<CDmeReferencedMeshSnapshot>(root.m_ReferencedMeshSnapshots.GetElement(i));
                snapshot && TextView(snapshot->m_MeshResourceName->String()) == name)
                return snapshot;
        return nullptr;
    };
    if (CDmeReferencedMeshSnapshot* snapshot = find(key)) return snapshot;
    CDmeReferencedMeshSnapshot* snapshot = find(mesh); // older files don't name the model
    // So a search can change the map. From then on the full key finds this snapshot, and another
    // model with a mesh of the same name no longer takes it.
    if (snapshot) snapshot->m_MeshResourceName = g_pDataModel->GetSymbol(key);
    return snapshot;
}

CDmeReferencedMeshSnapshot* FindOrCreateMeshSnapshot(CMapRootElement& root, TextView model, TextView mesh) {
    if (CDmeReferencedMeshSnapshot* snapshot = FindMeshSnapshot(root, model, mesh)) return snapshot;
    auto* snapshot = g_pDataModel->CreateElement<CDmeReferencedMeshSnapshot>("", root.GetFileId());
    snapshot->m_MeshResourceName = g_pDataModel->GetSymbol(std::string(model) + ":" + std::string(mesh));
    root.m_ReferencedMeshSnapshots.AddToTail(snapshot->GetHandle());
    return snapshot;
}

// Snapshots and their vertices stay. Users are known by address alone, so an entry left behind
// would pass to a later object at the same address.
void RemoveMeshSnapshotUser(CMapRootElement& root, const void* user) {
    for (int i = 0; i < root.m_ReferencedMeshSnapshots.Count(); ++i)
        if (auto* snapshot = ElementCast<CDmeReferencedMeshSnapshot>(root.m_ReferencedMeshSnapshots.GetElement(i)))
            snapshot->SetUser(user, {});
}

// --- Baked light ----------------------------------------------------------------------------------------

void CDmeNodeInstanceData::SetLighting(const VertexLighting_t& lighting) {
    // Clamped first, as a float outside the range of uint8_t has no defined conversion. The
    // fraction is cut, not rounded: 0.5 gives 127.5 and so 127, and only 1 or more gives 255.
    const auto toByte = [](float value) { return uint8_t(std::clamp(value, 0.0f, 1.0f) * 255); };
    CUtlVector<Color> colors;
    for (const auto& [r, g, b, a] : lighting.colors) colors.push_back({toByte(r), toByte(g), toByte(b), toByte(a)});
    m_Colors.CopyArray(colors);
    m_Positions.CopyArray(lighting.positions);
    m_Normals.CopyArray(lighting.normals);
}

void CDmeNodeInstanceData::OnAttributeChanged(CDmAttribute*) {
    // The element doesn't know its map, so it looks for the roots that refer to it; a root without
    // a document is passed over.
    for (const CDmAttribute& attribute : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (const auto* root = ElementCast<CMapRootElement>(attribute.GetOwner()); root && root->GetMapDoc())
            root->GetMapDoc()->QueueStoredLight();
}

VertexLighting_t CDmeNodeInstanceData::GetLighting() const {
    constexpr float kScale = 1 / 255.0f;
    VertexLighting_t lighting;
    for (const Color& color : m_Colors)
        lighting.colors.push_back(Vector4D(color.r, color.g, color.b, color.a) * kScale);
    // Handed out only when there is one for each colour, so that callers can use the same index;
    // positions and normals are judged separately.
    if (m_Positions.Count() == m_Colors.Count()) lighting.positions = m_Positions.Get();
    if (m_Normals.Count() == m_Colors.Count()) lighting.normals = m_Normals.Get();
    return lighting;
}
