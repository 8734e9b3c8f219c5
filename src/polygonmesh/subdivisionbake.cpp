#include "polygonmesh/subdivisionbake.h"

#include "displacement.h"
#include "morv0/containers.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/queries.h"

#include <cstring>

namespace {

// --- Cutting faces ---

// The vertex halfway along the face from a to b, which may lie several edges apart. One that is there already is used,
// so that faces on both sides share it.
VertexHandle_t FindOrAddMiddleVertex(CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t a, VertexHandle_t b) {
    const HalfEdgeHandle_t first = mesh.GetNextHalfEdge(mesh.FindHalfEdgeOfFaceAtVertex(a, face));
    CUtlVector<HalfEdgeHandle_t> path;
    float length = 0;
    auto lengthOf = [&mesh](HalfEdgeHandle_t h) {
        return (mesh.GetPosition(mesh.GetHalfEdgeVertex(h)) - mesh.GetPosition(mesh.GetHalfEdgeStart(h))).Length();
    };
    for (HalfEdgeHandle_t h : mesh.Cycle(first)) {
        path.push_back(h);
        length += lengthOf(h);
        if (mesh.GetHalfEdgeVertex(h) == b) break;
    }
    const bool hasLength = length > 0; // without one, all edges count the same
    float left = (hasLength ? length : float(path.Count())) / 2;
    for (HalfEdgeHandle_t h : path) {
        const float along = hasLength ? lengthOf(h) : 1;
        if (left > along || along == 0) {
            left -= along;
            continue;
        }
        const float t = left / along;
        const auto [start, end] = mesh.GetEdgeVertices(h);
        if (t < 0.01f) return start;
        return t > 0.99f ? end : AddVertexToEdge(mesh, start, end, t);
    }
    return {};
}

// A square of a corner's grid: its vertices are grid points, from (row, column) on around the face.
struct Square {
    FaceHandle_t face;
    std::array<VertexHandle_t, 4> vertices;
};

// Cuts a face between the middles of its sides into one square for each corner: the corner, the middle after it, the
// centre, the middle before it. Nothing when that can't be done.
CUtlVector<Square> CutIntoSquares(CPolygonMesh& mesh, FaceHandle_t face, std::span<const VertexHandle_t> corners) {
    const int count = int(corners.size());
    CUtlVector<VertexHandle_t> middles;
    for (int i = 0; i < count; ++i) {
        middles.push_back(FindOrAddMiddleVertex(mesh, face, corners[i], corners[(i + 1) % count]));
        if (!middles.back()) return {};
    }
    // The first cut takes off a corner. Its middle becomes the centre, from which the other cuts lead.
    if (!AddEdgeToFace(mesh, face, middles.back(), middles[0])) return {};
    const VertexHandle_t center = AddVertexToEdge(mesh, middles.back(), middles[0], 0.5f);
    for (int i = 1; i < count - 1; ++i)
        AddEdgeToFace(mesh, FindFaceBetweenVertices(mesh, center, middles[i]), center, middles[i]);

    CUtlVector<Square> squares;
    for (int i = 0; i < count; ++i)
        squares.push_back({FindFaceBetweenVertices(mesh, corners[i], center),
                           {corners[i], middles[i], center, middles[(i + count - 1) % count]}});
    return squares;
}

// Cuts a square until it has the size of the grid's squares, and calls visit(square, row, column) for each of those.
template <class Visit>
void CutToGrid(CPolygonMesh& mesh, const Square& square, int size, int row, int column, const Visit& visit) {
    if (size == 1) {
        visit(square, row, column);
        return;
    }
    const int half = size / 2;
    const std::pair<int, int> places[] = {{0, 0}, {0, half}, {half, half}, {half, 0}};
    CUtlVector<Square> parts = CutIntoSquares(mesh, square.face, square.vertices);
    for (int i = 0; i < parts.Count(); ++i) {
        // Every part begins with its own corner of the square, but its first grid point lies elsewhere.
        std::ranges::rotate(parts[i].vertices, parts[i].vertices.begin() + (4 - i) % 4);
        CutToGrid(mesh, parts[i], half, row + places[i].first, column + places[i].second, visit);
    }
}

// --- Data ---

class RecordWriter {
public:
    explicit RecordWriter(CPolygonMeshStreamTable& table) : m_Table(table) { m_Record.Bind(&table.GetLayout()); }
    void Write(int element, const CUtlVector<std::byte>& records, int index) {
        const CPolygonMeshStreamLayout& layout = m_Table.GetLayout();
        const std::byte* record = records.data() + size_t(index) * layout.GetPackedSize();
        for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds())
            std::memcpy(m_Record.GetValue(id),
                        record + layout[id].byteOffset,
                        size_t(StreamDataTypeComponentCount(id.kind)) * 4);
        m_Table.SetElementData(m_Record, element);
    }

private:
    CPolygonMeshStreamTable& m_Table;
    CPolygonMeshRecordBuffer m_Record;
};

// What a face was before it is cut.
struct FaceToBake {
    struct Corner {
        VertexHandle_t vertex;
        CUtlVector<std::byte> vertexRecords, cornerRecords;
        CUtlVector<VertexHandle_t> vertices; // that came to lie at the grid points
    };
    FaceHandle_t face;
    int level;
    CUtlVector<Corner> corners;
};

FaceToBake RecordFace(const CPolygonMesh& mesh, FaceHandle_t face) {
    FaceToBake record{face, mesh.GetFaceSubdivisionLevel(face), {}};
    for (HalfEdgeHandle_t h : mesh.Loop(face))
        record.corners.push_back({mesh.GetHalfEdgeVertex(h),
                                  SampleSubdivisionPatch(mesh, h, SubdivisionPatchData::OfVertices),
                                  SampleSubdivisionPatch(mesh, h, SubdivisionPatchData::OfCorners),
                                  {}});
    return record;
}

// Cuts the face and fills the new corners. The vertices get their data last, since neighbours measure along them.
void BakeFace(CPolygonMesh& mesh, FaceToBake& record, bool triangulate, BakedSubdivision& baked) {
    CUtlVector<VertexHandle_t> vertices;
    for (const FaceToBake::Corner& corner : record.corners) vertices.push_back(corner.vertex);
    const int segments = SubdivisionSegments(record.level), width = segments + 1;
    RecordWriter cornerData(mesh.m_FaceVertexData);
    CUtlVector<Square> squares;

    const CUtlVector<Square> parts = CutIntoSquares(mesh, record.face, vertices);
    for (int i = 0; i < parts.Count(); ++i) {
        FaceToBake::Corner& corner = record.corners[i];
        corner.vertices.resize(size_t(width) * width);
        CutToGrid(mesh, parts[i], segments, 0, 0, [&](const Square& square, int row, int column) {
            const int first = row * width + column;
            const int points[] = {first, first + 1, first + width + 1, first + width};
            for (int k = 0; k < 4; ++k) {
                corner.vertices[points[k]] = square.vertices[k];
                const HalfEdgeHandle_t h = mesh.FindHalfEdgeOfFaceAtVertex(square.vertices[k], square.face);
                cornerData.Write(mesh.GetFaceVertexDataIndex(h), corner.cornerRecords, points[k]);
            }
            squares.push_back(square);
        });
    }

    CUtlVector<FaceHandle_t> faces;
    for (const Square& square : squares) faces.push_back(square.face);
    CUtlVector<int> counts;
    const CUtlVector<HalfEdgeHandle_t> edges = FindEdgesOfFaces(mesh, faces, &counts);
    for (int i = 0; i < edges.Count(); ++i)
        if (counts[i] == 2) baked.edges.push_back(edges[i]);
    for (const Square& square : squares) {
        if (!triangulate) break;
        const HalfEdgeHandle_t diagonal = AddEdgeToFace(mesh, square.face, square.vertices[0], square.vertices[2]);
        if (!diagonal) continue;
        baked.edges.push_back(diagonal);
        faces.push_back(mesh.GetOtherFaceOfEdge(diagonal, square.face));
    }
    baked.faces.insert(baked.faces.end(), faces.begin(), faces.end());
}

} // namespace

BakedSubdivision BakeSubdivisionFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, bool triangulate) {
    CPolygonMeshChangeGuard change(mesh, "BakeSubdivisionFaces");
    // Coarse faces come first: finer neighbours find the vertices in their place.
    CUtlOrderedSet<FaceHandle_t> toBake;
    for (int level = 1; level <= kMaxSubdivisionLevel; ++level)
        for (FaceHandle_t face : faces)
            if (mesh.GetFaceSubdivisionLevel(face) == level) toBake.Add(face);

    // Subdivided faces beside them get new corners, and keep their surface.
    CUtlVector<FaceHandle_t> neighbours =
        FindFacesOfVertices(mesh, FindVerticesOfFaces(mesh, {toBake.begin(), toBake.end()}));
    std::erase_if(neighbours, [&](FaceHandle_t face) {
        return toBake.HasElement(face) || mesh.GetFaceSubdivisionLevel(face) == 0;
    });
    const std::shared_ptr<CSubdivisionRemapContext> neighbourData = CreateSubdivisionRemapContext(mesh);
    for (FaceHandle_t face : neighbours) CaptureSubdivisionFace(mesh, face, *neighbourData);

    CUtlVector<FaceToBake> records;
    for (FaceHandle_t face : toBake) records.push_back(RecordFace(mesh, face));
    for (FaceHandle_t face : toBake) SetFaceSubdivisionLevel(mesh, face, 0);
    BakedSubdivision baked;
    for (FaceToBake& record : records) BakeFace(mesh, record, triangulate, baked);
    if (!neighbours.IsEmpty()) RemapSubdivisionFaces(mesh, neighbours, *neighbourData);

    const DisplacedSurface neighbourSurface(mesh, neighbours);
    RecordWriter vertexData(mesh.m_VertexData);
    for (const FaceToBake& record : records)
        for (const FaceToBake::Corner& corner : record.corners) {
            for (int point = 0; point < corner.vertices.Count(); ++point)
                if (VertexHandle_t vertex = corner.vertices[point])
                    vertexData.Write(mesh.GetVertexDataIndex(vertex), corner.vertexRecords, point);
            mesh.MarkFacesOfVerticesChanged(corner.vertices, MESH_FACE_MOVED); // neighbours, too
        }
    neighbourSurface.PutBack(mesh);
    std::ranges::sort(baked.faces, [](FaceHandle_t a, FaceHandle_t b) { return a.Index() < b.Index(); });
    return baked;
}
