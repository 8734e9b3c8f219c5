/*
 * Turns mesh streams into bytes at the grid points of one subdivided corner: either one record per
 * point holding the used streams, or a single stream packed tightly. Both entry points size their
 * buffer from the corner's subdivision level and pass it to the same routine. For a stream, that
 * routine tries the shape of the surface first, then the patch stored for the corner, and last the
 * plain values spread over the patch. One sampler serves a whole call, so that normals found for
 * one stream can be used again for tangents.
 */
#include "polygonmesh/subdivisionbake.h"

#include "patchvalues.h"
#include "polygonmesh/subdivisionnormals.h"

#include <cstring>

namespace {

// The link kinds of a stream, for values that come from the shape of the surface.
enum SurfaceValue : uint32_t { NoSurfaceValue, SurfacePosition, SurfaceNormal, SurfaceTangent };

uint32_t GetSurfaceValue(const CPolygonMeshStreamLayout& layout, PolygonMeshStreamId_t id) {
    // A link wins over the semantic: a linked position stream is sampled as what its link says.
    if (layout[id].HasLink()) return layout[id].linkKind;
    if (id == layout.GetStreamBySemantic(MeshSemantic::Position)) return SurfacePosition;
    if (id == layout.GetStreamBySemantic(MeshSemantic::Normal)) return SurfaceNormal;
    if (id == layout.GetStreamBySemantic(MeshSemantic::Tangent)) return SurfaceTangent;
    return NoSurfaceValue;
}

// What only some meshes need is computed when a stream asks for it.
class SurfaceSampler {
public:
    SurfaceSampler(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionPatchCache* cache)
        : m_Mesh(mesh), m_Corner(corner), m_pCache(cache) {}

    // Empty when the surface has no such value of the type.
    template <class T> SubdivisionGrid<T> Get(uint32_t value) {
        // Value and type must agree. A position stream that doesn't hold Vector gets an empty grid
        // here and falls back to its stored data.
        if constexpr (std::is_same_v<T, Vector>) {
            if (value == SurfacePosition) return GetDisplacedPatchPositions(m_Mesh, m_Corner, m_pCache);
            if (value == SurfaceNormal) return GetNormals();
        }
        if constexpr (std::is_same_v<T, Vector4D>)
            if (value == SurfaceTangent) return ComputeSubdivisionGridTangents(m_Mesh, m_Corner, GetNormals());
        return {};
    }

private:
    const SubdivisionGrid<Vector>& GetNormals() {
        // Empty means not computed yet, so a normal and a tangent stream in the same call share
        // one computation.
        if (m_Normals.IsEmpty()) m_Normals = ComputeDisplacedPatchNormals(m_Mesh, m_Corner, m_pCache);
        return m_Normals;
    }

    const CPolygonMesh& m_Mesh;
    HalfEdgeHandle_t m_Corner;
    SubdivisionPatchCache* m_pCache;
    SubdivisionGrid<Vector> m_Normals;
};

const CPolygonMeshStreamTable& GetTable(const CPolygonMesh& mesh, SubdivisionPatchData data) {
    if (data == SubdivisionPatchData::OfVertices) return mesh.m_VertexData;
    return mesh.m_FaceVertexData;
}

// Writes the stream's value at each grid point, `stride` bytes apart.
void SampleStream(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionPatchData data,
                  PolygonMeshStreamId_t id, SurfaceSampler& surface, std::byte* out, int stride) {
    const bool isOfVertices = data == SubdivisionPatchData::OfVertices;
    const CPolygonMeshStreamTable& table = GetTable(mesh, data);
    const CPolygonMeshStreamLayout& layout = table.GetLayout();
    VisitMeshValueKind(id.kind, [&]<class T>() {
        SubdivisionGrid<T> grid = surface.Get<T>(GetSurfaceValue(layout, id));
        // A linked stream for which the surface has nothing skips this step and goes straight to
        // the spread values.
        if (grid.IsEmpty() && layout[id].linkKind == NoSurfaceValue) {
            // Patches lie in the corner table even when the stream belongs to vertices, hence
            // m_FaceVertexData and not `table`. An empty patch leaves the grid empty, which leads
            // on to the next source.
            const std::span<const T> patch =
                mesh.m_FaceVertexData.GetPatch<T>(layout[id].subdivisionStream, mesh.GetFaceVertexDataIndex(corner));
            grid = SubdivisionGrid<T>(int(patch.size()));
            std::ranges::copy(patch, grid.begin());
        }
        if (grid.IsEmpty()) {
            const std::span<const T> values = table.GetValues<T>(id);
            grid = SpreadOverPatch<T>(mesh, corner, [&](HalfEdgeHandle_t h) {
                // Corners that meet at a vertex read the same vertex record, but each has its own
                // corner record.
                return values[isOfVertices ? mesh.GetVertexDataIndex(mesh.GetHalfEdgeVertex(h))
                                           : mesh.GetFaceVertexDataIndex(h)];
            });
        }
        for (const T& value : grid) {
            // Copied as bytes, because a place in a packed record need not suit the alignment of
            // T.
            std::memcpy(out, &value, sizeof value);
            out += stride;
        }
    });
}

} // namespace

CUtlVector<std::byte> SampleSubdivisionPatch(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                             SubdivisionPatchData data, SubdivisionPatchCache* cache) {
    const CPolygonMeshStreamLayout& layout = GetTable(mesh, data).GetLayout();
    const int stride = layout.GetPackedSize();
    CUtlVector<std::byte> records;
    // A half edge on the open side has no face and so no patch; the result stays empty.
    if (!mesh.GetHalfEdgeFace(corner)) return records;
    records.resize(size_t(SubdivisionPointCount(GetSubdivisionLevel(mesh, corner))) * stride);
    SurfaceSampler surface(mesh, corner, cache);
    // Each stream starts at its own offset and steps by whole records. With a stride of 24 and an
    // offset of 12, the value of point 2 begins at byte 2 * 24 + 12 = 60.
    for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds())
        SampleStream(mesh, corner, data, id, surface, records.data() + layout[id].byteOffset, stride);
    return records;
}

CUtlVector<std::byte> SampleSubdivisionPatch(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                             SubdivisionPatchData data, PolygonMeshStreamId_t stream,
                                             SubdivisionPatchCache* cache) {
    CUtlVector<std::byte> values;
    if (!mesh.GetHalfEdgeFace(corner) || !GetTable(mesh, data).GetLayout().HasStream(stream)) return values;
    // Components take 4 bytes each, so a Vector takes 12. The size is also the stride, which
    // leaves no gaps between values.
    const int size = StreamDataTypeComponentCount(stream.kind) * 4;
    values.resize(size_t(SubdivisionPointCount(GetSubdivisionLevel(mesh, corner))) * size);
    SurfaceSampler surface(mesh, corner, cache);
    SampleStream(mesh, corner, data, stream, surface, values.data(), size);
    return values;
}
