#pragma once
// Subdivided faces: surfaces finer than the mesh, which artists sculpt without touching its vertices.
//
// Each corner of such a face is a patch between its vertex, the middles of the two edges beside it and the centre of
// the face. Level 1 to 5 puts 1 to 16 segments on each side of its grid. Row 0 runs from the vertex along the face to
// the middle of the next edge, column 0 back to the middle of the corner's own edge. Every grid point has a
// displacement that lifts it off the face.
//
//   for (HalfEdgeHandle_t corner : mesh.Loop(face))
//       for (const Vector& point : GetDisplacedPatchPositions(mesh, corner)) Draw(point);

#include "polygonmesh/polygonmesh.h"

#include "mathlib/matrix.h"

#include <optional>

// --- Patches ----------------------------------------------------------------------------------------------------

struct SubdivisionPatch_t {
    Vector vertex, nextMiddle, ownMiddle, center; // grid points (0, 0), (0, last), (last, 0) and (last, last)
    matrix3x4_t frame;                            // leads from displacements to space; no position
};
// Nothing without a face or without positions in the mesh. Who asks for many patches of a mesh keeps a cache, which has
// to be reset when the mesh changes.
using SubdivisionPatchCache = CUtlVector<std::optional<SubdivisionPatch_t>>;
std::optional<SubdivisionPatch_t> GetSubdivisionPatch(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                      SubdivisionPatchCache* cache = nullptr);
void ResetSubdivisionPatchCache(SubdivisionPatchCache& cache, const CPolygonMesh& mesh);

// The grid points of a patch, row by row, or one line of them. Empty when there is no patch.
template <class T> class SubdivisionGrid {
public:
    using value_type = T;
    using const_iterator = const T*;

    SubdivisionGrid() = default;
    explicit SubdivisionGrid(int count) : m_nCount(count) {}
    int Count() const { return m_nCount; }
    bool IsEmpty() const { return m_nCount == 0; }
    T& operator[](int i) { return m_Points[i]; }
    const T& operator[](int i) const { return m_Points[i]; }
    T* begin() { return m_Points.data(); }
    T* end() { return m_Points.data() + m_nCount; }
    const T* begin() const { return m_Points.data(); }
    const T* end() const { return m_Points.data() + m_nCount; }
    T* data() { return m_Points.data(); }
    const T* data() const { return m_Points.data(); }
    size_t size() const { return size_t(m_nCount); }

private:
    int m_nCount = 0;
    std::array<T, SubdivisionPointCount(kMaxSubdivisionLevel)> m_Points;
};

int GetSubdivisionLevel(const CPolygonMesh& mesh, HalfEdgeHandle_t corner);

// The patch's own points, as flat as the face, and those of the displaced surface.
SubdivisionGrid<Vector> GetSubdivisionPatchGrid(const SubdivisionPatch_t& patch, int level);
SubdivisionGrid<Vector> GetDisplacedPatchPositions(const CPolygonMesh& mesh, HalfEdgeHandle_t corner,
                                                   SubdivisionPatchCache* cache = nullptr);
// By face-vertex data index; none for flat corners.
CUtlVector<CUtlVector<Vector>> GetAllDisplacedPositions(const CPolygonMesh& mesh);
// The vertex on the displaced surface. Nothing for a vertex without faces.
std::optional<Vector> GetDisplacedVertexPosition(const CPolygonMesh& mesh, VertexHandle_t vertex);

// A row or a column of the grid. Nothing when it lies outside.
enum class SubdivisionLine { Row, Column };
SubdivisionGrid<Vector> GetSubdivisionPatchLine(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line,
                                                int index);
SubdivisionGrid<Vector> GetDisplacedPatchLine(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line,
                                              int index, SubdivisionPatchCache* cache = nullptr);
float GetDisplacedPatchLineLength(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line, int index,
                                  SubdivisionPatchCache* cache = nullptr);

// Moves the displaced surface through the positions, the first of the grid or of the line. False without displacements,
// or while someone else writes them.
bool SetDisplacedPatchPositions(CPolygonMesh& mesh, HalfEdgeHandle_t corner, std::span<const Vector> positions);
bool SetDisplacedPatchLine(CPolygonMesh& mesh, HalfEdgeHandle_t corner, SubdivisionLine line, int index,
                           std::span<const Vector> positions);

// --- Triangles --------------------------------------------------------------------------------------------------

// Neighbours may be finer than a face. The functions that take `levels`, as GetSubdivisionLevels of the corners' data
// gives them, fit the face to its neighbours; without them it is as if all were alike.

int GetSubdivisionTriangleCount(const CPolygonMesh& mesh, FaceHandle_t face, std::span<const uint8_t> levels = {});
// The level beyond the half-edge; 0 on an open edge.
int GetOppositeSubdivisionLevel(const CPolygonMesh& mesh, HalfEdgeHandle_t h, std::span<const uint8_t> levels);

// Three grid points for each triangle of a patch.
std::span<const int> GetSubdivisionGridIndices(int level);

// A point between two others: a at t = 0, b at t = 1.
struct SubdivisionStitchVertex_t {
    int a = 0, b = 0;
    float t = 0;
};
// Three points for each triangle of a patch whose row 0 and column 0 meet finer neighbours: so many of their segments
// lie at each of the patch's own.
CUtlVector<SubdivisionStitchVertex_t> GetSubdivisionStitchIndices(int level, int segmentsAtRow, int segmentsAtColumn);
// That number for the edge from the corner to the next one.
int GetSubdivisionStitchRatio(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, std::span<const uint8_t> levels);

// --- Changes ----------------------------------------------------------------------------------------------------

// All corners of a face have the same level. Flat faces become finer without changing their look; 0 makes them flat.
// A sculpted face fits its neighbours again at the end of a change that also marks it as MESH_FACE_MOVED.
void SetFaceSubdivisionLevel(CPolygonMesh& mesh, FaceHandle_t face, int level);
void ApplyFaceSubdivisionLevels(CPolygonMesh& mesh); // the first corner's, for every face

// Moves the faces' vertices onto the displaced surface, which stays where it is.
void AdaptFacesToDisplacement(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces);

// After all faces were flipped: turns the patches around, and puts the displaced surface where it was before.
void TransposeSubdivisionData(CPolygonMesh& mesh, const CUtlVector<CUtlVector<Vector>>& displaced);

// What subdivided faces looked like before a change. The change's end fits the faces that came out of it to this.
class CSubdivisionRemapContext;
std::shared_ptr<CSubdivisionRemapContext> CreateSubdivisionRemapContext(const CPolygonMesh& mesh);
void CaptureSubdivisionFace(const CPolygonMesh& mesh, FaceHandle_t face, CSubdivisionRemapContext& context);
void RemapSubdivisionFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, CSubdivisionRemapContext& context);
