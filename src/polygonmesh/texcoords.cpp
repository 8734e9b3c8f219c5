/*
 * Finds the streams of texture coordinate sets, groups faces into islands, and reads, writes and
 * moves coordinates. An island grows from a seed face across edges that SeamTest finds continuous,
 * and it can only take faces that are still waiting. The functions for corner values go through
 * the mesh's data indices, so callers can work with lists of half-edges.
 */
#include "polygonmesh/texcoords.h"

#include "remaining.h"

#include <cfloat>

// --- Sets ---

const std::array<MeshSemantic, 4>& GetTextureCoordinateSetSemantics(int set) {
    // Indexed by the set without a check, so it must be 0 or 1. The table is static, and the
    // returned reference stays valid.
    static constexpr std::array<MeshSemantic, 4> kSets[] = {
        {MeshSemantic::Texcoord, MeshSemantic::TextureAxisU, MeshSemantic::TextureAxisV, MeshSemantic::TextureScale},
        {MeshSemantic::Texcoord1,
         MeshSemantic::TextureAxisU1,
         MeshSemantic::TextureAxisV1,
         MeshSemantic::TextureScale1}};
    return kSets[set];
}

PolygonMeshStreamId_t GetTexcoordStreamId(const CPolygonMesh& mesh, int set) {
    // Has to come before the table lookup; other numbers give an id without a stream.
    if (set != 0 && set != 1) return {};
    return mesh.m_FaceVertexData.GetLayout().GetStreamBySemantic(GetTextureCoordinateSetSemantics(set)[0]);
}

CUtlVector<int> GetTextureCoordinateSets(const CPolygonMesh& mesh) {
    CUtlVector<int> sets;
    for (int set : {0, 1})
        if (mesh.HasTexcoordStream(set)) sets.push_back(set);
    return sets;
}

uint32_t GetTextureCoordinateSetChangeFlags(int selection) {
    // Selections 0 to 3 give 32, 64, 0 and 96; anything else gives 0.
    static constexpr uint32_t kFlags[] = {32, 64, 0, 32 | 64};
    return selection >= 0 && selection <= 3 ? kFlags[selection] : 0;
}

// --- Islands ---

namespace {

// Compares the corners on both sides of an edge. It looks up the streams once and then serves many
// edges, but holds only a reference and views, so the mesh must outlive it and its streams must
// stay in place.
class SeamTest {
public:
    SeamTest(const CPolygonMesh& mesh, PolygonMeshStreamId_t texcoords, const TexcoordIslandOptions& options)
        : m_Mesh(mesh), m_Texcoords(mesh.m_FaceVertexData.GetValues<Vector2D>(texcoords)),
          m_bIgnoreWholeUnits(options.ignoreWholeUnits) {
        // Without the option the view stays empty, and flips then play no part.
        if (options.splitMirrored) m_Tangents = mesh.m_FaceVertexData.GetValues<Vector4D>(MeshSemantic::Tangent);
    }
    bool HasTexcoords() const { return !m_Texcoords.empty(); }

    // True only if the coordinates, and the flips if used, agree at both ends. Border edges and a
    // missing stream count as seams.
    bool IsContinuous(HalfEdgeHandle_t edge) const {
        const HalfEdgeHandle_t opposite = m_Mesh.GetOppositeHalfEdge(edge);
        if (!HasTexcoords() || !m_Mesh.GetHalfEdgeFace(edge) || !m_Mesh.GetHalfEdgeFace(opposite)) return false;
        // A corner belongs to the half-edge that ends there. The start of this edge is therefore
        // the corner of the previous half-edge in its own face, but that of the opposite half-edge
        // in the other. Both sides are thus read in the same direction.
        const Side own = GetSide(m_Mesh.GetPrevHalfEdge(edge), edge);
        const Side other = GetSide(opposite, m_Mesh.GetPrevHalfEdge(opposite));
        // The whole edge moves by the same units, even where its ends lie next to a whole number.
        Vector2D units;
        const Vector2D apart = own.start - other.start;
        // Taken at the start and used for the end too. If the sides are 1 unit apart at the start
        // but 2 at the end, the texture is stretched differently, and the edge remains a seam.
        if (m_bIgnoreWholeUnits) units = {std::round(apart.x), std::round(apart.y)};
        // The limit is a squared distance, so ends may be 0.001 apart.
        return (apart - units).LengthSqr() <= 1e-6f && (own.end - other.end - units).LengthSqr() <= 1e-6f &&
               own.startFlip == other.startFlip && own.endFlip == other.endFlip;
    }

private:
    // How one of the faces sees the edge.
    struct Side {
        Vector2D start, end;
        // Equal defaults let the comparison of flips pass when there are no tangents.
        float startFlip = 0, endFlip = 0;
    };
    Side GetSide(HalfEdgeHandle_t startCorner, HalfEdgeHandle_t endCorner) const {
        const int start = m_Mesh.GetFaceVertexDataIndex(startCorner), end = m_Mesh.GetFaceVertexDataIndex(endCorner);
        Side side{m_Texcoords[start], m_Texcoords[end]};
        if (!m_Tangents.empty()) {
            // Only w is used, the sign that tells a mirrored texture.
            side.startFlip = m_Tangents[start].w;
            side.endFlip = m_Tangents[end].w;
        }
        return side;
    }

    const CPolygonMesh& m_Mesh;
    std::span<const Vector2D> m_Texcoords;
    std::span<const Vector4D> m_Tangents;
    bool m_bIgnoreWholeUnits;
};

} // namespace

bool IsTexcoordContinuousAcrossEdge(const CPolygonMesh& mesh, HalfEdgeHandle_t edge, PolygonMeshStreamId_t texcoords,
                                    const TexcoordIslandOptions& options) {
    // Looks up the streams on each call; for whole groups of faces, FindTexcoordIslandsOfFaces
    // does so once.
    return SeamTest(mesh, texcoords, options).IsContinuous(edge);
}

CUtlVector<CUtlVector<FaceHandle_t>> FindTexcoordIslandsOfFaces(const CPolygonMesh& mesh,
                                                                std::span<const FaceHandle_t> faces,
                                                                PolygonMeshStreamId_t texcoords,
                                                                const TexcoordIslandOptions& options) {
    CUtlVector<CUtlVector<FaceHandle_t>> islands;
    const SeamTest seams(mesh, texcoords, options);
    if (!seams.HasTexcoords()) return islands;
    // Holds the faces that no island has taken yet. Faces outside the given list are never in it,
    // so two parts that meet only through such a face become separate islands.
    RemainingElements<FaceHandle_t> remaining(faces);
    for (FaceHandle_t seed : faces) {
        // Skips faces that an earlier island took, which also covers duplicates in the list, and
        // handles that the mesh does not know.
        if (!remaining.HasElement(seed) || !mesh.IsValid(seed)) continue;
        islands.push_back(TakeIsland(remaining, seed, [&](FaceHandle_t face, auto visit) {
            for (HalfEdgeHandle_t h : mesh.Loop(face)) {
                const FaceHandle_t neighbour = mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(h));
                // The cheap lookup goes first and spares comparing corners towards faces that
                // cannot join.
                if (remaining.HasElement(neighbour) && seams.IsContinuous(h)) visit(neighbour);
            }
        }));
    }
    return islands;
}

CUtlVector<CUtlVector<FaceHandle_t>> FindTexcoordIslands(const CPolygonMesh& mesh, PolygonMeshStreamId_t texcoords,
                                                         const TexcoordIslandOptions& options) {
    CUtlVector<FaceHandle_t> faces;
    // Takes the faces in the order of their data, which also sets the order of the islands.
    for (int i = 0; i < mesh.m_FaceData.GetElementCount(); ++i)
        faces.push_back(mesh.m_FaceData.GetOwner<FaceHandle_t>(i));
    return FindTexcoordIslandsOfFaces(mesh, faces, texcoords, options);
}

// --- Values of corners ---

CUtlVector<Vector2D> GetFaceVertexVector2DValues(const CPolygonMesh& mesh, PolygonMeshStreamId_t id,
                                                 std::span<const HalfEdgeHandle_t> corners) {
    CUtlVector<Vector2D> values;
    values.resize(corners.size());
    const std::span<const Vector2D> stream = mesh.m_FaceVertexData.GetValues<Vector2D>(id);
    for (size_t i = 0; i < corners.size(); ++i)
        if (const auto index = size_t(mesh.GetFaceVertexDataIndex(corners[i])); index < stream.size())
            values[i] = stream[index];
    return values;
}

bool SetFaceVertexVector2DValues(CPolygonMesh& mesh, PolygonMeshStreamId_t id,
                                 std::span<const HalfEdgeHandle_t> corners, std::span<const Vector2D> values) {
    if (corners.size() != values.size()) return false;
    MeshStreamWriter<Vector2D> stream(mesh.m_FaceVertexData, id);
    // Comes before the first write, so a failure leaves the values untouched.
    if (!stream || stream.values.empty()) return false;
    for (size_t i = 0; i < corners.size(); ++i)
        if (const int index = mesh.GetFaceVertexDataIndex(corners[i]); index >= 0) stream.values[index] = values[i];
    return true;
}

Bounds2D ComputeBounds2D(std::span<const Vector2D> points) {
    // Starts inside out, so the first point sets both ends. The upper end needs -FLT_MAX, as
    // FLT_MIN is a small positive number.
    Bounds2D bounds{{FLT_MAX, FLT_MAX}, {-FLT_MAX, -FLT_MAX}};
    for (const Vector2D& p : points) {
        bounds.mins = {std::min(bounds.mins.x, p.x), std::min(bounds.mins.y, p.y)};
        bounds.maxs = {std::max(bounds.maxs.x, p.x), std::max(bounds.maxs.y, p.y)};
    }
    return bounds;
}

void RecentreTexcoords(std::span<Vector2D> points) {
    if (points.empty()) return;
    const auto [mins, maxs] = ComputeBounds2D(points);
    // Without this, points that span 0 to 1 would have their middle at 0.5, which rounds to 1, and
    // would move to -1 to 0.
    if (mins.x >= 0 && mins.y >= 0 && maxs.x <= 1 && maxs.y <= 1) return;
    const Vector2D middle = (mins + maxs) * 0.5f;
    // One offset for all points keeps their shape and, on a repeating texture, the place they
    // show. The middle ends up between -0.5 and 0.5 on both axes.
    const Vector2D units(std::round(middle.x), std::round(middle.y));
    for (Vector2D& p : points) p -= units;
}
