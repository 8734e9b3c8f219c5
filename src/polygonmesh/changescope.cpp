/*
 * Collects what happens to faces between the beginning and the end of a change. Touched faces sit
 * in a list in the order of their first change, and a map leads from a face to its place there.
 * The mesh opens the scope and feeds it, and the guard ties beginning and end to a C++ scope.
 */
#include "polygonmesh/changescope.h"

#include "polygonmesh/polygonmesh.h"

CPolygonMeshChangeScope::CPolygonMeshChangeScope(TextView name, bool keepSubdivision, bool record)
    : m_Name(name.substr(0, 63)), m_bRecord(record), m_bKeepSubdivision(keepSubdivision) {}

CPolygonMeshChangeScope::~CPolygonMeshChangeScope() = default;

CPolygonMeshChangeScope::TouchedFace& CPolygonMeshChangeScope::Touch(FaceHandle_t face) {
    // The reference that is returned holds only until the next new face, which may move the list.
    auto [entry, isFirst] = m_IndexOfFace.try_emplace(face, m_TouchedFaces.Count());
    if (isFirst) m_TouchedFaces.AddToTail({face, 0, false, {}});
    return m_TouchedFaces[entry->second];
}

bool CPolygonMeshChangeScope::MarkFace(FaceHandle_t face, int32_t bits) {
    if (!m_bOpen) return false;
    TouchedFace& touched = Touch(face);
    // After 4, the bits 6 are news because of the 2; after 6, the bits 4 are not.
    const bool isNews = touched.bits == 0 || (bits & ~touched.bits) != 0;
    touched.bits |= bits;
    return isNews;
}

// If B is made from A and then C from B, C gets A as its origin. This is settled at once, so B may
// be removed later.
void CPolygonMeshChangeScope::SetFaceOrigin(FaceHandle_t face, FaceHandle_t source) {
    if (!m_bOpen) return;
    // Those that are only made within the change may be gone at its end.
    if (const auto made = m_IndexOfFace.find(source); made != m_IndexOfFace.end())
        if (const TouchedFace& between = m_TouchedFaces[made->second]; between.isNew) source = between.origin;
    TouchedFace& touched = Touch(face);
    touched.isNew = true;
    touched.origin = source;
}

void CPolygonMeshChangeScope::NoteRemovedFace(FaceHandle_t face) {
    if (!m_bOpen) return;
    if (auto entry = m_IndexOfFace.find(face); entry != m_IndexOfFace.end()) {
        // The entry is blanked, not erased, as the map holds positions in the list. With no bits
        // and isNew false, both collecting functions pass over it.
        m_TouchedFaces[entry->second] = {};
        m_IndexOfFace.erase(entry);
    }
    m_RemovedFaces.push_back(face);
}

CUtlVector<FaceHandle_t> CPolygonMeshChangeScope::CollectChangedFaces(int32_t bits, int32_t except) const {
    CUtlVector<FaceHandle_t> faces;
    // One common bit is enough: asking for MESH_FACE_RESHAPED, which is 6, also finds faces that
    // only have MESH_FACE_MOVED, which is 4.
    for (const TouchedFace& touched : m_TouchedFaces)
        if ((touched.bits & bits) && !(touched.bits & except)) faces.push_back(touched.face);
    return faces;
}

CUtlVector<std::pair<FaceHandle_t, FaceHandle_t>> CPolygonMeshChangeScope::GetFaceOrigins() const {
    CUtlVector<std::pair<FaceHandle_t, FaceHandle_t>> origins;
    for (const TouchedFace& touched : m_TouchedFaces)
        if (touched.isNew) origins.push_back({touched.face, touched.origin});
    return origins;
}

CPolygonMeshChangeGuard::CPolygonMeshChangeGuard(CPolygonMesh& mesh, TextView name, bool keepSubdivision, bool record)
    : m_Mesh(mesh), m_Scope(name, keepSubdivision, record) {
    m_Mesh.BeginChange(&m_Scope);
}

CPolygonMeshChangeGuard::~CPolygonMeshChangeGuard() { m_Mesh.EndChange(&m_Scope); }
