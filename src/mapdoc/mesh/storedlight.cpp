/*
 * Carries a mesh's stored corner colours through an edit. The constructor notes the corners before
 * the edit if there are colours to keep; Follow lists them again afterwards and refills each list
 * face by face through CLight. Colours belong to corners just by their position in the list, so a
 * single face that can't be filled empties the whole list instead of shifting what comes after it.
 */
#include "mapdoc/mesh/storedlight.h"

#include "mapdoc/instances/storedplaces.h"
#include "mapdoc/mesh/mapmesh.h"
#include "mapdoc/snapshots/meshsnapshot.h"

#include <map>

static std::vector<CDmeNodeInstanceData*> FindStoredLight(const CMapMesh& node) {
    std::vector<CDmeNodeInstanceData*> found;
    for (const StoredPlace_t& place : FindStoredPlaces(node))
        if (auto* light = place.below.empty() ? ElementCast<CDmeNodeInstanceData>(place.data) : nullptr)
            if (light->m_Colors.Count() > 0) found.push_back(light);
    return found;
}

// The order here is the order of the stored colours. Follow also relies on the corners of a face
// being next to each other.
std::vector<CStoredMeshLight::Corner_t> CStoredMeshLight::GetCorners(const CPolygonMesh& mesh) {
    std::vector<Corner_t> corners;
    for (const FaceHandle_t face : mesh.GetAllFaces())
        for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
            const int level = mesh.m_FaceVertexData.GetSubdivisionLevel(mesh.GetFaceVertexDataIndex(corner));
            corners.push_back({face, mesh.GetHalfEdgeVertex(corner), std::max(SubdivisionPointCount(level), 1)});
        }
    return corners;
}

CStoredMeshLight::CStoredMeshLight(const CMapMesh& node) {
    if (!FindStoredLight(node).empty()) m_Corners = GetCorners(node.GetPolyMesh());
}

// The colours of one list, by corner.
class CStoredMeshLight::CLight {
public:
    // Keeps views into `colors`, so that list must outlive this object.
    CLight(std::span<const Corner_t> corners, std::span<const Color> colors) {
        size_t count = 0, next = 0;
        for (const Corner_t& corner : corners) count += size_t(corner.values);
        // With nothing known, TakeFace fails at the first face and Follow leaves the list empty.
        if (count != colors.size()) return; // it has never been shown
        for (const Corner_t& corner : corners) {
            const std::span values = colors.subspan(next, size_t(corner.values));
            m_Known[{corner.face.id, corner.vertex.id}] = values;
            // The first corner met at a vertex sets its colour; later ones don't replace it.
            m_AtVertices.try_emplace(corner.vertex.id, values[0]);
            next += values.size();
        }
    }
    void AddFace(FaceHandle_t face, FaceHandle_t origin) { m_Origins[face.id] = origin.id; }

    // Appends those of a face. False: there is nothing to go by.
    bool TakeFace(const CPolygonMesh& mesh, std::span<const Corner_t> corners, std::vector<Color>& colors) const {
        std::vector<std::span<const Color>> found;
        for (const Corner_t& corner : corners) found.push_back(Find(corner));
        const auto isKnown = [](std::span<const Color> values) { return !values.empty(); };
        // The colours of other faces at these vertices are a last resort. They are taken when no
        // corner of this face is known, for otherwise blending along its own rim is closer.
        if (std::ranges::none_of(found, isKnown))
            for (size_t i = 0; i < corners.size(); ++i)
                if (const auto other = m_AtVertices.find(corners[i].vertex.id); other != m_AtVertices.end())
                    found[i] = {&other->second, 1};
        if (std::ranges::none_of(found, isKnown)) return false;
        const size_t count = corners.size();
        for (size_t i = 0; i < count; ++i) {
            if (found[i].size() == size_t(corners[i].values)) {
                colors.insert(colors.end(), found[i].begin(), found[i].end());
                continue;
            }
            if (corners[i].values != 1 || isKnown(found[i])) return false;
            // A new corner lies between two others.
            size_t before = i, after = i;
            float way[2] = {};
            // Walks around the face to the next known corner and adds up the lengths on the way.
            // It ends because at least one corner is known; if there is just one, both walks
            // arrive there.
            const auto step = [&](size_t& at, size_t by, float& length) {
                do {
                    const size_t next = (at + by) % count;
                    length += (mesh.GetPosition(corners[next].vertex) - mesh.GetPosition(corners[at].vertex)).Length();
                    at = next;
                } while (!isKnown(found[at]));
            };
            step(before, count - 1, way[0]);
            step(after, 1, way[1]);
            // Known corners with 100 at distance 1 before and 200 at distance 3 after give t =
            // 0.25, and so 125. With all lengths 0 the one before counts alone.
            const float t = way[0] + way[1] > 0 ? way[0] / (way[0] + way[1]) : 0;
            const Color &a = found[before][0], &b = found[after][0];
            const auto blend = [t](uint8_t from, uint8_t to) { return uint8_t(std::lrint(from + (to - from) * t)); };
            colors.push_back({blend(a.r, b.r), blend(a.g, b.g), blend(a.b, b.b), blend(a.a, b.a)});
        }
        return true;
    }

private:
    std::span<const Color> Find(const Corner_t& corner) const {
        auto found = m_Known.find({corner.face.id, corner.vertex.id});
        // A face's own entry comes first; the face it was made from is asked when there is none.
        if (const auto origin = m_Origins.find(corner.face.id); found == m_Known.end() && origin != m_Origins.end())
            found = m_Known.find({origin->second, corner.vertex.id});
        return found == m_Known.end() ? std::span<const Color>() : found->second;
    }

    std::map<std::pair<uint32_t, uint32_t>, std::span<const Color>> m_Known;
    std::unordered_map<uint32_t, Color> m_AtVertices;
    std::unordered_map<uint32_t, uint32_t> m_Origins; // of new faces
};

void CStoredMeshLight::Follow(CMapMesh& node, const CPolygonMeshChangeScope& change) const {
    const CPolygonMesh& mesh = node.GetPolyMesh();
    // When nothing was noted this is an empty copy, which compares equal below, and the mesh isn't
    // walked.
    const std::vector<Corner_t> corners = m_Corners.empty() ? m_Corners : GetCorners(mesh);
    if (corners == m_Corners) return;
    for (CDmeNodeInstanceData* stored : FindStoredLight(node)) {
        // A copy for the views in CLight, which must not point into the list that is replaced
        // below.
        const std::vector<Color> before(stored->m_Colors.begin(), stored->m_Colors.end());
        CLight light(m_Corners, before);
        for (const auto& [face, origin] : change.GetFaceOrigins()) light.AddFace(face, origin);
        CUtlVector<Color> colors;
        for (size_t first = 0, last; first < corners.size(); first = last) {
            last = first + 1;
            while (last < corners.size() && corners[last].face == corners[first].face) ++last;
            if (light.TakeFace(mesh, std::span(corners).subspan(first, last - first), colors)) continue;
            colors.clear();
            break;
        }
        stored->m_Colors.CopyArray(colors);
        stored->m_Positions.RemoveAll(); // it was computed for others
        stored->m_Normals.RemoveAll();
    }
}
