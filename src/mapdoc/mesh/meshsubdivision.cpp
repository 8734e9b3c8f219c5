/*
 * Spreads texture coordinates over displaced patches, closes the seams between patches and bakes
 * them into ordinary faces. Each corner of a subdivided face has a square patch, stored row by
 * row: point 0 lies at the vertex, row 0 runs towards the next corner, column 0 towards the
 * previous one, and the last point is the centre of the face. Stitching goes from the seams inside
 * faces to the vertices and then to the borders along edges. The stitching inside faces and at
 * vertices works on stored displacements, that along borders on positions.
 */
#include "mapdoc/mesh/meshsubdivision.h"

#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshtexturing.h"
#include "mapdoc/mesh/tolmerpolymesh.h"
#include "polygonmesh/edits.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/subdivisionbake.h"

namespace {

// Opens the values of one stream of patches, for as long as it lives.
struct PatchWriter {
    // The members are initialised in the order of their declaration, and isOpen uses the two
    // before it, so that order must stay.
    PatchWriter(CPolygonMesh& mesh, SubdivisionSemantic semantic)
        : corners(mesh.m_FaceVertexData), id(corners.GetSubdivisionLayout().GetStreamBySemantic(semantic)),
          isOpen(corners.AcquireSubdivisionStream(id)) {}
    ~PatchWriter() {
        if (isOpen) corners.ReleaseSubdivisionStream(id);
    }
    // A copy would release the same stream a second time.
    PatchWriter(const PatchWriter&) = delete;

    CPolygonMeshFaceVertexStreamTable& corners;
    const PolygonMeshStreamId_t id;
    const bool isOpen;
};

template <class T> T Lerp(const T& a, const T& b, float t) { return a + (b - a) * t; }

} // namespace

// --- Texture coordinates --------------------------------------------------------------------------------

PatchCornerUVs ComputePatchCornerUVs(const CPolygonMesh& mesh, HalfEdgeHandle_t corner) {
    const std::span<const Vector2D> texcoords = mesh.m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
    const auto uvOf = [&](HalfEdgeHandle_t h) {
        const auto index = size_t(mesh.GetFaceVertexDataIndex(h));
        // A negative index becomes a huge one in the cast, so it also ends up with the default.
        return index < texcoords.size() ? texcoords[index] : Vector2D();
    };
    const auto lengthOf = [&](HalfEdgeHandle_t h, SubdivisionLine line, int index) {
        return GetDisplacedPatchLineLength(mesh, h, line, index);
    };
    // The middle of an edge lies where the displaced surface has it.
    const auto split = [&](HalfEdgeHandle_t from, SubdivisionLine line, HalfEdgeHandle_t to, SubdivisionLine toLine) {
        // The edge consists of two half lines, one from each corner's patch. With lengths 3 and 1
        // the middle gets t = 3/4, so the texture isn't stretched on the longer half. If both are
        // zero, the coordinates of the first corner are taken.
        const float length = lengthOf(from, line, 0), sum = length + lengthOf(to, toLine, 0);
        return Lerp(uvOf(from), uvOf(to), sum > 0 ? length / sum : 0);
    };
    using enum SubdivisionLine;
    const HalfEdgeHandle_t previous = mesh.GetPrevHalfEdge(corner);
    PatchCornerUVs uvs{uvOf(corner),
                       split(corner, Row, mesh.GetNextHalfEdge(corner), Column),
                       split(corner, Column, previous, Row),
                       {}};
    // The centre, by how near the middles of the edges are.
    float weights = 0;
    for (const HalfEdgeHandle_t h : mesh.Cycle(corner)) {
        const Vector2D middle = split(h, Row, mesh.GetNextHalfEdge(h), Column);
        // The last column of a patch runs from the middle of the edge to the centre of the face,
        // so its length is the distance wanted here.
        const float distance = lengthOf(h, Column, SubdivisionSegments(GetSubdivisionLevel(mesh, h)));
        // The centre lies on this middle and takes its coordinates; dividing by the distance would
        // fail. The negated test also catches a length that is no number.
        if (!(distance > 0)) return uvs.center = middle, uvs;
        uvs.center += middle / distance;
        weights += 1 / distance;
    }
    // Nearer middles count more: distances 1 and 3 give weights 1 and 1/3, which is 3/4 and 1/4
    // after this division.
    if (weights > 0) uvs.center /= weights;
    return uvs;
}

static void UpdatePatchTexcoords(const CPolygonMesh& mesh, HalfEdgeHandle_t corner, std::span<Vector2D> out) {
    const SubdivisionGrid<Vector> points = GetDisplacedPatchPositions(mesh, corner);
    // The sizes differ if the patch has another level than the surface or is missing; writing by
    // the index of a point needs them equal.
    if (points.size() != out.size()) return;
    const int side = SubdivisionSegments(GetSubdivisionLevel(mesh, corner)) + 1;
    const PatchCornerUVs uvs = ComputePatchCornerUVs(mesh, corner);
    // How far along its row and its column each point lies.
    const auto walk = [&](int first, int step, auto&& set) {
        float length = 0;
        for (int i = 1; i < side; ++i) length += (points[first + i * step] - points[first + (i - 1) * step]).Length();
        float walked = 0;
        for (int i = 0; i < side; ++i) {
            if (i > 0) walked += (points[first + i * step] - points[first + (i - 1) * step]).Length();
            set(first + i * step, length > 0 ? walked / length : 0);
        }
    };
    // Sized for the highest level, so that no memory is allocated per corner; lower levels use the
    // front part.
    std::array<float, SubdivisionPointCount(kMaxSubdivisionLevel)> alongRow{}, alongColumn{};
    for (int i = 0; i < side; ++i) {
        walk(i * side, 1, [&](int point, float t) { alongRow[size_t(point)] = t; });
        walk(i, side, [&](int point, float t) { alongColumn[size_t(point)] = t; });
    }
    // Blends between the four corners of the patch: along the column from the vertex to the middle
    // towards the previous corner, likewise on the opposite side, and then along the row between
    // these two.
    for (size_t i = 0; i < out.size(); ++i)
        out[i] = Lerp(Lerp(uvs.vertex, uvs.previousMiddle, alongColumn[i]),
                      Lerp(uvs.nextMiddle, uvs.center, alongColumn[i]),
                      alongRow[i]);
}

void UpdatePatchTexcoordsOfFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    if (!mesh.HasSubdivisionLevels() || !mesh.HasTexcoordStream(0)) return;
    // Held open for the whole loop, because the patches are written through it. The corner
    // coordinates that are read meanwhile belong to another stream.
    const PatchWriter texcoords(mesh, SubdivisionSemantic::Texcoord);
    if (!texcoords.isOpen) return;
    for (const FaceHandle_t face : faces) {
        if (mesh.GetFaceSubdivisionLevel(face) == 0) continue;
        for (const HalfEdgeHandle_t corner : mesh.Loop(face))
            UpdatePatchTexcoords(
                mesh,
                corner,
                texcoords.corners.GetOrCreatePatch<Vector2D>(texcoords.id, mesh.GetFaceVertexDataIndex(corner)));
    }
}

// --- Seams ----------------------------------------------------------------------------------------------

void StitchFacePatches(CPolygonMesh& mesh, FaceHandle_t face) {
    const int last = SubdivisionSegments(mesh.GetFaceSubdivisionLevel(face)), side = last + 1;
    if (last == 0) return;
    const PatchWriter writer(mesh, SubdivisionSemantic::Displacement);
    if (!writer.isOpen) return;
    const auto patchOf = [&](HalfEdgeHandle_t corner) {
        return writer.corners.GetPatch<Vector>(writer.id, mesh.GetFaceVertexDataIndex(corner));
    };
    Vector center;
    int count = 0;
    for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
        const std::span<Vector> a = patchOf(corner), b = patchOf(mesh.GetNextHalfEdge(corner));
        if (a.size() != size_t(side * side) || b.size() != a.size()) return;
        // The last column of one patch lies on the last row of the next. With 3 points a side,
        // a[2] and a[5] meet b[6] and b[7]. The shared centre, index 8, is left out, as all
        // corners of the face have a say in it.
        for (int k = 0; k < last; ++k) {
            Vector &ofA = a[size_t(k * side + last)], &ofB = b[size_t(last * side + k)];
            ofA = ofB = (ofA + ofB) * 0.5f;
        }
        center += a.back();
        ++count;
    }
    // A second pass, since the mean is known only after every corner has been added.
    for (const HalfEdgeHandle_t corner : mesh.Loop(face)) patchOf(corner).back() = center / float(count);
}

void StitchVertexPatches(CPolygonMesh& mesh, VertexHandle_t vertex) {
    const PatchWriter writer(mesh, SubdivisionSemantic::Displacement);
    if (!writer.isOpen) return;
    struct Corner {
        Vector* displacement;
        matrix3x4_t frame;
    };
    std::vector<Corner> corners;
    bool meetsFlatFace = false;
    Vector sum;
    for (const HalfEdgeHandle_t outgoing : mesh.Ring(vertex)) {
        // A corner is the half-edge that ends at the vertex, hence the opposite of the outgoing
        // one. On an open border it has no face and is skipped.
        const HalfEdgeHandle_t corner = mesh.GetOppositeHalfEdge(outgoing);
        if (!mesh.GetHalfEdgeFace(corner)) continue;
        const std::span<Vector> patch = writer.corners.GetPatch<Vector>(writer.id, mesh.GetFaceVertexDataIndex(corner));
        const std::optional<SubdivisionPatch_t> place = GetSubdivisionPatch(mesh, corner);
        if (patch.empty() || !place) {
            meetsFlatFace = true;
            continue;
        }
        corners.push_back({&patch[0], place->frame});
        // Displacements are stored in the frame of their patch, so they are turned into a common
        // space before they are added.
        sum += place->frame.RotateVector(patch[0]);
    }
    // The mean is turned back into each patch's own frame. One flat face at the vertex is enough
    // to set all of them to zero, because that face can't follow.
    for (const Corner& corner : corners)
        *corner.displacement = meetsFlatFace ? Vector() : corner.frame.InverseRotateVector(sum / float(corners.size()));
}

void StitchPatchBorders(CPolygonMesh& mesh, HalfEdgeHandle_t a, HalfEdgeHandle_t b) {
    using enum SubdivisionLine;
    SubdivisionGrid<Vector> ofA = GetDisplacedPatchLine(mesh, a, Row, 0),
                            ofB = GetDisplacedPatchLine(mesh, b, Column, 0);
    if (ofA.IsEmpty() && ofB.IsEmpty()) return;
    if (ofA.IsEmpty() || ofB.IsEmpty()) { // the other face is flat
        const HalfEdgeHandle_t corner = ofA.IsEmpty() ? b : a;
        const SubdivisionLine line = ofA.IsEmpty() ? Column : Row;
        // The undisplaced line of the patch replaces the displaced one, which puts the border onto
        // the straight edge of the flat neighbour.
        SetDisplacedPatchLine(mesh, corner, line, 0, GetSubdivisionPatchLine(mesh, corner, line, 0));
        return;
    }
    // References, so the changes below land in ofA and ofB, whichever of them is the finer.
    SubdivisionGrid<Vector>&coarse = ofA.Count() <= ofB.Count() ? ofA : ofB, &fine = &coarse == &ofA ? ofB : ofA;
    // The segments of the finer line must be a multiple of those of the coarser: 5 and 3 points
    // give 4 / 2 = 2, so coarse[1] meets fine[2].
    const int ratio = (fine.Count() - 1) / (coarse.Count() - 1);
    for (int i = 0; i < coarse.Count(); ++i) coarse[i] = fine[i * ratio] = (coarse[i] + fine[i * ratio]) * 0.5f;
    // The points in between are laid on the straight segments of the coarser line, or gaps would
    // open there. With a ratio of 2, fine[1] goes halfway between coarse[0] and coarse[1]. With a
    // ratio of 1 there are none.
    for (int i = 0; i < fine.Count() - 1; ++i)
        if (i % ratio != 0) fine[i] = Lerp(coarse[i / ratio], coarse[i / ratio + 1], float(i % ratio) / float(ratio));
    SetDisplacedPatchLine(mesh, a, Row, 0, ofA);
    SetDisplacedPatchLine(mesh, b, Column, 0, ofB);
}

void StitchSubdivisionPatches(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    if (faces.empty() || !mesh.HasSubdivisionLevels()) return;
    // Comes first, so that both patches of a face agree on the middle of an edge before the
    // borders are averaged across it.
    for (const FaceHandle_t face : faces) StitchFacePatches(mesh, face);
    const CUtlVector<VertexHandle_t> vertices = FindVerticesOfFaces(mesh, faces);
    for (const VertexHandle_t vertex : vertices) StitchVertexPatches(mesh, vertex);
    // The half of each edge that begins there, also where it lies between other faces: their corners have moved, too.
    for (const VertexHandle_t vertex : vertices)
        for (const HalfEdgeHandle_t outgoing : mesh.Ring(vertex))
            if (!IsOpenEdge(mesh, outgoing))
                StitchPatchBorders(mesh, mesh.GetPrevHalfEdge(outgoing), mesh.GetOppositeHalfEdge(outgoing));
}

// --- Baking ---------------------------------------------------------------------------------------------

CUtlVector<FaceHandle_t> BakeSubdivisionForFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                                 bool triangulate) {
    CPolygonMeshChangeGuard change(mesh, "BakeSubdivisionForFaces");
    change.Scope().SetUserMode(MAPMESH_WHOLE_EDIT);
    BakedSubdivision baked = BakeSubdivisionFaces(mesh, faces, triangulate);
    // Joins points that patches have in common but that may differ by rounding. It precedes the
    // normals, which are computed around shared vertices.
    MergeVerticesWithinDistance(
        mesh, FindVerticesOfFaces(mesh, baked.faces), {.distance = 1e-6f, .mergeToCentroid = true});
    // Set before the normals are computed, since RecomputeNormals reads the flags of the edges.
    AssignSmoothingModeToEdges(mesh, baked.edges, MESH_EDGE_SOFT);
    RecomputeNormalsOfFaces(mesh, baked.faces);
    // A member of a local object isn't moved by itself on return, so without std::move the list
    // would be copied.
    return std::move(baked.faces);
}
