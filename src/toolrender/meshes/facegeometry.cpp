/*
 * Turns one face at a time into vertex records, triangles and lines. The constructor works out
 * where each stream of the mesh lies in a record; Build then goes the flat or the subdivided way,
 * depending on the level of the face. Both append through AddVertex or fill the lists together, so
 * records and sources have one entry for each vertex, in the same order. Results and work lists
 * are members that the next call fills again.
 */
#include "toolrender/meshes/facegeometry.h"

#include "polygonmesh/meshtriangles.h"
#include "polygonmesh/patchvalues.h"
#include "polygonmesh/triangulation.h"

#include <bit>
#include <cstring>

namespace {

// A patch of the face: where its vertices begin, and how many segments of the neighbours lie at each of its own.
struct Patch {
    // The points of the grid come first, row by row, then those put in on the row side, then those
    // on the column side.
    int first;
    // A ratio of 1 puts no points in; 4 puts three into each segment.
    int ratioAtRow, ratioAtColumn;
};

// Finds the number of a point in a patch. This depends on the order in which BuildSubdivided adds
// vertices, so both must change together.
class PatchLayout {
public:
    PatchLayout(int level) : m_nSegments(SubdivisionSegments(level)), m_nPoints(SubdivisionPointCount(level)) {}

    // Points on the sides, counted from the corner in steps of the neighbour.
    int AtRow(const Patch& patch, int step) const { return AtSide(patch.first, step, patch.ratioAtRow, 1, m_nPoints); }
    // One step of the grid goes a whole row further here. The points in between follow those of
    // the row side, which has ratioAtRow - 1 in each segment.
    int AtColumn(const Patch& patch, int step) const {
        return AtSide(
            patch.first, step, patch.ratioAtColumn, m_nSegments + 1, m_nPoints + m_nSegments * (patch.ratioAtRow - 1));
    }
    // A point of GetSubdivisionStitchIndices.
    int At(const Patch& patch, const SubdivisionStitchVertex_t& point) const {
        if (point.a == point.b || point.t == 0) return patch.first + point.a;
        // Ends one apart lie on the row, ends a whole row apart on the column. Rounding is needed
        // because t times the ratio may miss the whole step slightly. With 4 segments and a ratio
        // of 2, a = 10, b = 15 and t = 0.5 give step 10 / 5 * 2 + 1 = 5 of the column.
        if (point.b == point.a + 1)
            return AtRow(patch, point.a * patch.ratioAtRow + int(std::lround(point.t * float(patch.ratioAtRow))));
        return AtColumn(patch,
                        point.a / (m_nSegments + 1) * patch.ratioAtColumn +
                            int(std::lround(point.t * float(patch.ratioAtColumn))));
    }

private:
    static int AtSide(int first, int step, int ratio, int stride, int inserted) {
        // Whole segments end on points of the grid, the rest were put in. Ratio 4 and step 6 give
        // segment 1 and between 2, so the point is inserted + 1 * 3 + 2 - 1 = inserted + 4,
        // counted from first.
        const int segment = step / ratio, between = step % ratio;
        return first + (between == 0 ? segment * stride : inserted + segment * (ratio - 1) + between - 1);
    }

    int m_nSegments, m_nPoints;
};

} // namespace

CMeshFaceBuilder::CMeshFaceBuilder(const CPolygonMesh& mesh, bool useSubdivision)
    : m_Mesh(mesh), m_SampleOffsets(GetCornerSampleOffsets(mesh)),
      m_nVertexWords(mesh.m_VertexData.GetLayout().GetPackedSize() / 4),
      m_nCornerWords(mesh.m_FaceVertexData.GetLayout().GetPackedSize() / 4) {
    // Otherwise m_Levels stays empty, GetLevel gives 0 for every face, and the patch cache is
    // never used.
    if (useSubdivision && mesh.HasSubdivisionLevels()) {
        m_Levels = mesh.m_FaceVertexData.GetSubdivisionLevels();
        ResetSubdivisionPatchCache(m_PatchCache, mesh);
    }
    m_IsFloat.resize(size_t(GetRecordWords()), true);
    for (SubdivisionPatchData data : {SubdivisionPatchData::OfVertices, SubdivisionPatchData::OfCorners}) {
        const bool isOfVertices = data == SubdivisionPatchData::OfVertices;
        const auto& layout = isOfVertices ? mesh.m_VertexData.GetLayout() : mesh.m_FaceVertexData.GetLayout();
        for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
            const int to = GetRecordWord(data, id);
            if (MeshValueKind(id.kind) == MeshValueKind::Int) m_IsFloat[to] = false;
            const CPolygonMeshStreamTable& table = isOfVertices ? mesh.m_VertexData : mesh.m_FaceVertexData;
            VisitMeshValueKind(id.kind, [&]<class T>() {
                // Raw pointers into the tables let BuildFlat copy values by number, without
                // looking at their types again.
                const auto* values = reinterpret_cast<const std::byte*>(table.GetValues<T>(id).data());
                m_Columns.push_back({values, isOfVertices, int(sizeof(T)) / 4, to});
            });
        }
    }
    const PolygonMeshStreamId_t position = mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position);
    if (position.IsValid() && MeshValueKind(position.kind) == MeshValueKind::Vector)
        m_nPositionWord = GetRecordWord(SubdivisionPatchData::OfVertices, position);
}

int CMeshFaceBuilder::GetRecordWord(SubdivisionPatchData data, PolygonMeshStreamId_t stream) const {
    if (data == SubdivisionPatchData::OfVertices) return m_Mesh.m_VertexData.GetLayout()[stream].byteOffset / 4;
    // The data of the corner follows all that of the vertex.
    return m_nVertexWords + m_Mesh.m_FaceVertexData.GetLayout()[stream].byteOffset / 4;
}

const MeshFaceGeometry& CMeshFaceBuilder::Build(FaceHandle_t face) {
    for (auto* list : {&m_Face.triangles, &m_Face.wire, &m_Face.grid}) list->clear();
    m_Face.records.clear();
    m_Face.sources.clear();
    // A face that has gone gives empty lists, but doesn't count as failed.
    m_Face.hasTriangles = true;
    if (!m_Mesh.IsValid(face)) return m_Face;
    if (const int level = GetLevel(face); level > 0)
        BuildSubdivided(face, level);
    else
        BuildFlat(face);
    return m_Face;
}

// The caller fills the record before the next call, which may move all records and leave the
// pointer dangling.
uint32_t* CMeshFaceBuilder::AddVertex(const SubdivisionStitchVertex_t& source) {
    m_Face.sources.push_back(source);
    m_Face.records.resize(m_Face.records.size() + size_t(GetRecordWords()));
    return m_Face.records.data() + m_Face.records.size() - GetRecordWords();
}

// --- Flat faces ---

void CMeshFaceBuilder::BuildFlat(FaceHandle_t face) {
    const int words = GetRecordWords();
    m_Corners.clear();
    m_CornerSamples.clear();
    m_CornerSegments.clear();
    bool hasFinerNeighbours = false;
    for (HalfEdgeHandle_t corner : m_Mesh.Loop(face)) {
        const int indices[] = {m_Mesh.GetFaceVertexDataIndex(corner),
                               m_Mesh.GetVertexDataIndex(m_Mesh.GetHalfEdgeVertex(corner))};
        m_Corners.resize(m_Corners.size() + size_t(words));
        uint32_t* record = m_Corners.data() + m_Corners.size() - words;
        for (const Column& column : m_Columns) {
            const std::byte* value = column.values + size_t(indices[column.isOfVertices]) * column.words * 4;
            for (int word = 0; word < column.words; ++word) std::memcpy(record + column.to + word, value + word * 4, 4);
        }
        m_CornerSamples.push_back(m_SampleOffsets[indices[0]]);
        // The points that a subdivided neighbour has on the edge to the next corner.
        const int level =
            m_Levels.empty() ? 0 : GetOppositeSubdivisionLevel(m_Mesh, m_Mesh.GetNextHalfEdge(corner), m_Levels);
        // Level 0 gives one segment, so nothing comes in between; level 2 gives four, with points
        // at 1/4, 1/2 and 3/4.
        m_CornerSegments.push_back(1 << level);
        hasFinerNeighbours |= level > 0;
    }

    const int corners = m_CornerSamples.Count();
    // The corners are all the vertices there are. Swapping saves a copy, and what m_Corners gets
    // is cleared in the next call.
    if (!hasFinerNeighbours) {
        std::swap(m_Face.records, m_Corners);
        for (int sample : m_CornerSamples) m_Face.sources.push_back({sample, sample, 0});
    }
    // Each edge gives its first corner and the points before the next one, which the next edge
    // brings. A triangle with 4 segments at one edge and 1 at the others gets 4 + 1 + 1 = 6
    // vertices.
    for (int i = 0; i < corners && hasFinerNeighbours; ++i) {
        const int next = (i + 1) % corners, from = m_CornerSamples[i], to = m_CornerSamples[next];
        for (int k = 0; k < m_CornerSegments[i]; ++k) {
            const float t = float(k) / float(m_CornerSegments[i]);
            uint32_t* out = AddVertex({from, k == 0 ? from : to, t});
            Blend(&m_Corners[i * words], &m_Corners[next * words], t, out);
        }
    }

    const int count = m_Face.sources.Count();
    for (int k = 0; k < count; ++k)
        for (int point : {(k > 0 ? k : count) - 1, k}) m_Face.wire.push_back(point);

    m_Polygon.clear();
    // Points on the edges belong to the polygon too, so that triangles meet those of the finer
    // neighbour.
    for (int k = 0; k < count && m_nPositionWord >= 0; ++k) {
        const uint32_t* position = &m_Face.records[k * words + m_nPositionWord];
        m_Polygon.push_back(Vector(
            std::bit_cast<float>(position[0]), std::bit_cast<float>(position[1]), std::bit_cast<float>(position[2])));
    }
    m_Face.triangles.resize(size_t(MaxTriangulationSize(size_t(count))));
    m_Face.hasTriangles = !m_Face.triangles.IsEmpty() &&
                          TriangulatePolygonWithOwnNormal(m_Polygon, m_Face.triangles) == m_Face.triangles.Count();
    // Zeros keep the length of the list, while its triangles cover nothing.
    if (!m_Face.hasTriangles) std::ranges::fill(m_Face.triangles, 0);
}

// At t = 0 words are copied as they are, so a vertex on a corner equals it bit by bit. Between 2
// and 6, t = 0.25 gives 3.
void CMeshFaceBuilder::Blend(const uint32_t* a, const uint32_t* b, float t, uint32_t* out) const {
    for (int word = 0; word < GetRecordWords(); ++word) {
        const float from = std::bit_cast<float>(a[word]), to = std::bit_cast<float>(b[word]);
        // Whole numbers are names here, and can't be blended.
        out[word] = t == 0 || !m_IsFloat[word] ? a[word] : std::bit_cast<uint32_t>(from + (to - from) * t);
    }
}

// --- Subdivided faces ---

void CMeshFaceBuilder::BuildSubdivided(FaceHandle_t face, int level) {
    const int segments = SubdivisionSegments(level), width = segments + 1, points = SubdivisionPointCount(level);
    const int words = GetRecordWords();
    const PatchLayout layout(level);
    CUtlVector<Patch> patches;
    for (HalfEdgeHandle_t corner : m_Mesh.Loop(face)) {
        const Patch patch{m_Face.sources.Count(),
                          GetSubdivisionStitchRatio(m_Mesh, corner, m_Levels),
                          GetSubdivisionStitchRatio(m_Mesh, m_Mesh.GetPrevHalfEdge(corner), m_Levels)};
        patches.push_back(patch);
        // The samples of a patch follow each other, so grid point n has sample + n.
        const int sample = m_SampleOffsets[m_Mesh.GetFaceVertexDataIndex(corner)];
        const auto ofVertices = SampleSubdivisionPatch(m_Mesh, corner, SubdivisionPatchData::OfVertices, &m_PatchCache);
        const auto ofCorners = SampleSubdivisionPatch(m_Mesh, corner, SubdivisionPatchData::OfCorners, &m_PatchCache);
        for (int point = 0; point < points; ++point) {
            uint32_t* out = AddVertex({sample + point, sample + point, 0});
            std::memcpy(out, ofVertices.data() + size_t(point) * m_nVertexWords * 4, size_t(m_nVertexWords) * 4);
            std::memcpy(out + m_nVertexWords,
                        ofCorners.data() + size_t(point) * m_nCornerWords * 4,
                        size_t(m_nCornerWords) * 4);
        }
        // Where neighbours are finer, their points come in between.
        for (const auto& [ratio, step] : {std::pair(patch.ratioAtRow, 1), std::pair(patch.ratioAtColumn, width)})
            for (int k = 0; k < segments; ++k)
                for (int q = 1; q < ratio; ++q) {
                    // The step is 1 along the row and width down the column. The row comes first,
                    // as AtColumn expects.
                    const int a = k * step, b = a + step;
                    const float t = float(q) / float(ratio);
                    uint32_t* out = AddVertex({sample + a, sample + b, t});
                    // Looked up after AddVertex, which may have moved the records.
                    const uint32_t* first = m_Face.records.data() + size_t(patch.first) * words;
                    Blend(first + a * words, first + b * words, t, out);
                }
        for (const SubdivisionStitchVertex_t& point : GetStitch(level, patch.ratioAtRow, patch.ratioAtColumn))
            m_Face.triangles.push_back(layout.At(patch, point));

        // Lines that don't lie on the border of the face.
        for (int line = 1; line <= segments; ++line)
            for (int k = 0; k < segments; ++k)
                for (int point : {line * width + k, line * width + k + 1, k * width + line, (k + 1) * width + line})
                    m_Face.grid.push_back(patch.first + point);
    }

    // Every edge consists of a corner's row and the next one's column.
    for (int i = 0; i < patches.Count(); ++i) {
        // The row of one and the column of the other take their ratio from the same half-edge, so
        // they have equally many steps and meet in the middle of the edge.
        const Patch &patch = patches[i], &next = patches[(i + 1) % patches.Count()];
        for (int step = 0; step < segments * patch.ratioAtRow; ++step)
            for (int end : {step, step + 1}) m_Face.wire.push_back(layout.AtRow(patch, end));
        // The column counts away from the next corner; going backwards keeps the lines in one
        // direction around the face.
        for (int step = segments * next.ratioAtColumn; step > 0; --step)
            for (int end : {step, step - 1}) m_Face.wire.push_back(layout.AtColumn(next, end));
    }
}

const CUtlVector<SubdivisionStitchVertex_t>& CMeshFaceBuilder::GetStitch(int level, int segmentsAtRow,
                                                                         int segmentsAtColumn) {
    // Faces with the same level and ratios share one list. A ratio has 8 bits in the key, so it
    // must stay below 256: level 3 with ratios 2 and 1 has the key 0x30201.
    auto& stitch = m_Stitches[(level << 16) | (segmentsAtRow << 8) | segmentsAtColumn];
    if (stitch.IsEmpty()) stitch = GetSubdivisionStitchIndices(level, segmentsAtRow, segmentsAtColumn);
    return stitch;
}
