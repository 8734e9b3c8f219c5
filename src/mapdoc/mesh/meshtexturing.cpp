/*
 * Computes normals and tangents of face corners and keeps texture coordinates and texture axes in
 * step. The axes of a face describe its coordinates as a projection: position along a direction,
 * divided by the scale, plus a shift in pixels, all divided by the texture size.
 * ProjectTextureCoordinates goes from axes to coordinates and RefitTextureAxes goes back, and both
 * must use the same world transform and material sizes to agree. Tangents depend on normals and
 * coordinates, so they are to be recomputed after these. Most functions return or skip a set when
 * a stream they need is missing.
 */
#include "mapdoc/mesh/meshtexturing.h"

#include "mapdoc/mesh/tolmerpolymesh.h"
#include "mathlib/geometry.h"
#include "polygonmesh/facepolygon.h"
#include "polygonmesh/facepolygons.h"
#include "polygonmesh/normals.h"
#include "polygonmesh/queries.h"
#include "polygonmesh/texcoords.h"
#include "polygonmesh/textureframes.h"

// --- Normals --------------------------------------------------------------------------------------------

void RecomputeNormals(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices) {
    const MeshStreamWriter<Vector> normals{mesh.m_FaceVertexData, MeshSemantic::Normal};
    if (!normals) return;
    const std::span<const uint32_t> smoothing = std::as_const(mesh.m_EdgeData).GetValues<uint32_t>(MeshSemantic::Flags);
    // Visits the corners of every face around these vertices, so RecomputeNormalsOfFaces also
    // updates the corners that neighbouring faces have there. Half-edges without corner data are
    // passed over.
    for (const HalfEdgeHandle_t corner : FindIncomingHalfEdgesOfVertices(mesh, vertices))
        if (const int index = mesh.GetFaceVertexDataIndex(corner); index >= 0)
            normals.values[size_t(index)] = ComputeVertexNormal(mesh, corner, smoothing);
}

void RecomputeNormalsOfFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    RecomputeNormals(mesh, FindVerticesOfFaces(mesh, faces));
}

// --- Tangents -------------------------------------------------------------------------------------------

static bool AreSameTexcoords(const Vector2D& a, const Vector2D& b) { return (a - b).LengthSqr() < 5.9604645e-8f; }

std::optional<CornerTangentFrame> ComputeCornerTangentFrame(const CPolygonMesh& mesh, HalfEdgeHandle_t corner) {
    const std::span<const Vector2D> texcoords = mesh.m_FaceVertexData.GetValues<Vector2D>(MeshSemantic::Texcoord);
    // Gives nothing for a half-edge on an open border or a mesh without coordinates or positions,
    // so the lookups below can index without further checks.
    if (!mesh.GetHalfEdgeFace(corner) || texcoords.empty() || mesh.GetPositions().empty()) return {};
    const auto positionOf = [&](HalfEdgeHandle_t h) { return mesh.GetPosition(mesh.GetHalfEdgeVertex(h)); };
    const auto uvOf = [&](HalfEdgeHandle_t h) { return texcoords[size_t(mesh.GetFaceVertexDataIndex(h))]; };

    const HalfEdgeHandle_t previous = mesh.GetPrevHalfEdge(corner);
    const Vector position = positionOf(corner);
    const Vector incoming = VectorNormalized(position - positionOf(previous));
    // The next corner that isn't on a line with the previous one.
    static const float kCosOfOneDegree = std::cos(0.0174533f);
    HalfEdgeHandle_t next = corner;
    // Skips corners that continue the incoming edge in a straight line, as a triangle without area
    // has no tangent. From (0,0) to the corner (1,0), a next corner at (2,0) gives a cosine of 1
    // and is skipped; one at (2,2) gives 0.71 and is taken. Coming round to the corner itself ends
    // the search, if all of them are on one line.
    for (const HalfEdgeHandle_t h : mesh.Cycle(mesh.GetNextHalfEdge(corner))) {
        next = h;
        if (h == corner || DotProduct(VectorNormalized(positionOf(h) - position), incoming) < kCosOfOneDegree) break;
    }
    CornerTangentFrame frame;
    TriangleTangentSpace(position,
                         positionOf(previous),
                         positionOf(next),
                         uvOf(corner),
                         uvOf(previous),
                         uvOf(next),
                         frame.tangent,
                         frame.bitangent);
    return frame;
}

void RecomputeTangents(CPolygonMesh& mesh, std::span<const VertexHandle_t> vertices) {
    const std::span<const Vector> normals =
        std::as_const(mesh.m_FaceVertexData).GetValues<Vector>(MeshSemantic::Normal);
    const std::span<const Vector2D> texcoords =
        std::as_const(mesh.m_FaceVertexData).GetValues<Vector2D>(MeshSemantic::Texcoord);
    // Reads the normals as they are, so after a change of shape RecomputeNormals has to run first.
    if (normals.empty() || texcoords.empty()) return;
    const MeshStreamWriter<Vector4D> tangents{mesh.m_FaceVertexData, MeshSemantic::Tangent};
    if (!tangents) return;

    struct Corner {
        size_t index;
        CornerTangentFrame frame;
    };
    std::vector<Corner> corners; // around one vertex
    for (const VertexHandle_t vertex : vertices) {
        corners.clear();
        for (const HalfEdgeHandle_t outgoing : mesh.Ring(vertex)) {
            const HalfEdgeHandle_t corner = mesh.GetOppositeHalfEdge(outgoing);
            // All frames around the vertex are gathered before any tangent is computed, as each
            // corner is compared with the others. Border half-edges yield no frame and drop out.
            if (const auto frame = ComputeCornerTangentFrame(mesh, corner))
                corners.push_back({size_t(mesh.GetFaceVertexDataIndex(corner)), *frame});
        }
        for (const Corner& corner : corners) {
            const Vector& normal = normals[corner.index];
            // Mirrored coordinates turn the frame to the other hand. Corners of different hands
            // must not be added up, as their tangents would work against each other.
            const auto isRightHanded = [&](const CornerTangentFrame& frame) {
                return DotProduct(CrossProduct(frame.tangent, frame.bitangent), normal) >= 0;
            };
            Vector tangent, bitangent;
            // Corners share a tangent if their coordinates, normals and handedness agree and
            // neither axis points the other way. Coordinates count as equal up to a distance of
            // about 0.00024, a quarter of a pixel at 1024 pixels.
            for (const Corner& other : corners) {
                const bool belongsTogether =
                    &other == &corner || (AreSameTexcoords(texcoords[other.index], texcoords[corner.index]) &&
                                          DotProduct(normals[other.index], normal) >= 0.99999f &&
                                          isRightHanded(other.frame) == isRightHanded(corner.frame) &&
                                          DotProduct(other.frame.tangent, corner.frame.tangent) >= 0 &&
                                          DotProduct(other.frame.bitangent, corner.frame.bitangent) >= 0);
                if (belongsTogether) tangent += other.frame.tangent, bitangent += other.frame.bitangent;
            }
            const Vector4D result = ComputeTangentAndFlip(tangent, bitangent, normal);
            // Coordinates without extent can lead to values that are no numbers; a default is
            // stored instead, so that they don't spread.
            const bool isNumber = Vector(result.x, result.y, result.z).IsValid();
            tangents.values[corner.index] = isNumber ? result : Vector4D();
        }
    }
}

void RecomputeTangentsOfFaces(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces) {
    RecomputeTangents(mesh, FindVerticesOfFaces(mesh, faces));
}

// --- Texture axes ---------------------------------------------------------------------------------------

namespace {

struct SetStreams {
    explicit SetStreams(int set) : semantics(GetTextureCoordinateSetSemantics(set)) {}
    const std::array<MeshSemantic, 4>& semantics; // texcoord, textureAxisU, textureAxisV, textureScale
};

Vector2D GetSizeOfFaceMaterial(const CPolygonMesh& mesh, int faceIndex, std::span<const Vector2D> sizes) {
    const std::span<const int> materials = mesh.m_FaceData.GetValues<int>(MeshSemantic::MaterialIndex);
    // A missing material stream, a face without data and a negative or too large material index
    // all lead past the end of the sizes, and so to a size of 1 by 1.
    const size_t material = size_t(faceIndex) < materials.size() ? size_t(materials[size_t(faceIndex)]) : sizes.size();
    return material < sizes.size() ? sizes[material] : Vector2D(1, 1);
}

} // namespace

void ProjectTextureCoordinates(CPolygonMesh& mesh, std::span<const FaceHandle_t> faces, int set,
                               const MeshTexturePlacement& placement) {
    // Each set has axes of its own. With kAllTexcoordSets every one is projected, otherwise just
    // the one asked for.
    for (const int k : GetTextureCoordinateSets(mesh)) {
        if (set != kAllTexcoordSets && set != k) continue;
        const SetStreams streams(k);
        const MeshStreamWriter<Vector4D> axesU{mesh.m_FaceData, streams.semantics[1]};
        const MeshStreamWriter<Vector4D> axesV{mesh.m_FaceData, streams.semantics[2]};
        const auto scales = std::as_const(mesh.m_FaceData).GetValues<Vector2D>(streams.semantics[3]);
        if (!axesU || !axesV || scales.empty()) continue;
        const MeshStreamWriter<Vector2D> texcoords{mesh.m_FaceVertexData, streams.semantics[0]};
        if (!texcoords) continue;
        for (const FaceHandle_t face : faces) {
            const int index = mesh.GetFaceDataIndex(face);
            if (index < 0) continue;
            const Vector2D size = GetSizeOfFaceMaterial(mesh, index, placement.materialSizes);
            // The axis is taken by reference, because one branch writes its shift back to the
            // face.
            const auto project = [&](float& texcoord, const Vector& p, Vector4D& axis, float scale, float textureSize) {
                const Vector direction(axis.x, axis.y, axis.z);
                // A scale of zero or one that isn't finite can't be divided by, so the default of
                // the placement steps in.
                const float usable = std::isfinite(scale) && scale != 0 ? scale : placement.defaultScale;
                const float pixels = std::max(textureSize, 1.0f);
                // A zero direction with a scale other than zero is how FitTextureAxis marks a face
                // of one colour. Its coordinate stays, and the shift is worked out anew for the
                // present size: 0.5 needs a shift of 256 at 512 pixels, but 128 at 256.
                if (placement.keepsColours && direction == Vector() && scale != 0)
                    axis.w = texcoord * pixels; // the texture may be another one
                else
                    texcoord = (DotProduct(p, direction) / usable + axis.w) / pixels;
            };
            const Vector2D scale = scales[size_t(index)];
            for (const HalfEdgeHandle_t corner : mesh.Loop(face)) {
                // The axes are held in world space, so positions are transformed before they are
                // projected.
                const Vector p = placement.toWorld.TransformVector(mesh.GetPosition(mesh.GetHalfEdgeVertex(corner)));
                Vector2D& texcoord = texcoords.values[size_t(mesh.GetFaceVertexDataIndex(corner))];
                project(texcoord.x, p, axesU.values[size_t(index)], scale.x, size.x);
                project(texcoord.y, p, axesV.values[size_t(index)], scale.y, size.y);
            }
        }
    }
}

// For faces that show a line of their texture or a single place of it, as with palettes: each coordinate by itself.
static TextureAxis_t FitTextureAxis(const Vector (&corners)[3], float a, float b, float c, float textureSize) {
    const Vector edge1 = corners[1] - corners[0], edge2 = corners[2] - corners[0], normal = CrossProduct(edge1, edge2);
    // The gradient lies in the plane of the triangle and is built so that its product with edge1
    // is b - a and with edge2 is c - a. It thus gives the three corners exactly their coordinates.
    const Vector gradient =
        ((b - a) * CrossProduct(edge2, normal) + (c - a) * CrossProduct(normal, edge1)) / normal.LengthSqr();
    // The scale is the number of units per pixel. If the coordinate rises by 1 over 64 units of a
    // 256 pixel texture, the gradient is 1/64 long and the scale 64 / 256 = 0.25.
    const float length = gradient.Length(), scale = 1 / (textureSize * length);
    // A face may also show a tiny piece of its texture, stretched: one colour as well, unless the face is as tiny.
    const float change = std::max(std::abs(b - a), std::abs(c - a));
    // The limit is coarser above four units per pixel, where a change below 0.001 counts as one
    // colour. A gradient of zero or one that is no number counts as well, which also keeps the
    // infinite scale from being used.
    const bool isOneColour = !(length > 0) || change < (scale > 4 ? 0.001f : 1e-6f);
    // No direction, and a shift that alone yields a: projecting gives a * textureSize /
    // textureSize. The scale of 1 tells this case from an axis that was never filled in, where it
    // is zero.
    if (isOneColour) return {{}, a * textureSize, 1};
    // The shift is chosen so that the first corner gets exactly a when it is projected.
    return {gradient / length, (a - DotProduct(gradient, corners[0])) * textureSize, scale};
}

// The axes that give the face the texture coordinates that it has.
static FaceTextureAxes FitTextureAxes(const CPolygonMesh& mesh, FaceHandle_t face, std::span<const Vector2D> texcoords,
                                      const MeshTexturePlacement& placement) {
    const CUtlVector<Vector> positions = GetFaceVertexPositions(mesh, face, placement.toWorld);
    CUtlVector<Vector2D> uvs;
    for (const HalfEdgeHandle_t corner : mesh.Loop(face))
        uvs.push_back(texcoords[size_t(mesh.GetFaceVertexDataIndex(corner))]);
    std::optional<TextureAxes> axes;
    if (const int count = positions.Count(); count >= 3 && uvs.Count() == count) {
        // The best corner and its two neighbours stand for the whole face. Adding count keeps the
        // index from going negative: with 4 corners and best = 0, previous is 3.
        const int best = FindBestTextureCorner(positions), previous = (best + count - 1) % count,
                  next = (best + 1) % count;
        // Corner, previous, next: the coordinates below must come in the same order.
        const Vector corners[] = {positions[best], positions[previous], positions[next]};
        const Vector2D cornerUVs[] = {uvs[best], uvs[previous], uvs[next]};
        const Vector2D size = GetSizeOfFaceMaterial(mesh, mesh.GetFaceDataIndex(face), placement.materialSizes);
        axes = ComputeTextureAxes(corners, cornerUVs, size);
        // Coordinates that are all zero say nothing about a texture, so such a face gets the plain
        // axes at the end unless ComputeTextureAxes finds some.
        const bool isTextured = std::ranges::any_of(uvs, [](const Vector2D& uv) { return uv != Vector2D(); });
        const Vector edge1 = corners[1] - corners[0], edge2 = corners[2] - corners[0];
        // Compares the sine of the angle between the edges with 0.001, so the size of the face
        // doesn't matter. FitTextureAxis divides by the squared normal and needs this.
        const bool hasArea = CrossProduct(edge1, edge2).Length() > 0.001f * edge1.Length() * edge2.Length();
        if (!axes && isTextured && hasArea)
            axes = {FitTextureAxis(corners, cornerUVs[0].x, cornerUVs[1].x, cornerUVs[2].x, size.x),
                    FitTextureAxis(corners, cornerUVs[0].y, cornerUVs[1].y, cornerUVs[2].y, size.y)};
    }
    // Plain axes along x and y with a scale of 1, for faces with fewer than three corners or
    // without a usable fit.
    if (!axes) return {{1, 0, 0, 0}, {0, 1, 0, 0}, {1, 1}};
    const auto pack = [](const TextureAxis_t& axis) {
        return Vector4D(axis.direction.x, axis.direction.y, axis.direction.z, axis.shift);
    };
    return {pack(axes->u), pack(axes->v), {axes->u.scale, axes->v.scale}};
}

void RefitTextureAxes(CTolmerPolyMesh& mesh, std::span<const FaceHandle_t> faces,
                      const MeshTexturePlacement& placement) {
    // Cleared before the early return, so a mesh without positions isn't left marked as having
    // axes to refit.
    mesh.SetTextureAxesDirty(false);
    if (mesh.GetPositions().empty()) return;
    for (const int set : GetTextureCoordinateSets(mesh)) {
        const SetStreams streams(set);
        const auto texcoords = std::as_const(mesh.m_FaceVertexData).GetValues<Vector2D>(streams.semantics[0]);
        const MeshStreamWriter<Vector4D> axesU{mesh.m_FaceData, streams.semantics[1]};
        const MeshStreamWriter<Vector4D> axesV{mesh.m_FaceData, streams.semantics[2]};
        const MeshStreamWriter<Vector2D> scales{mesh.m_FaceData, streams.semantics[3]};
        // The four streams belong together; a set that lacks one is skipped whole, so that no axis
        // is written without its scale.
        if (texcoords.empty() || !axesU || !axesV || !scales) continue;
        for (const FaceHandle_t face : faces) {
            const int index = mesh.GetFaceDataIndex(face);
            if (index < 0) continue;
            const FaceTextureAxes axes = FitTextureAxes(mesh, face, texcoords, placement);
            axesU.values[size_t(index)] = axes.u;
            axesV.values[size_t(index)] = axes.v;
            scales.values[size_t(index)] = axes.scale;
        }
    }
}

std::optional<FaceTextureAxes> GetFaceTextureAxes(const CPolygonMesh& mesh, FaceHandle_t face, int set) {
    const int index = mesh.GetFaceDataIndex(face);
    // An empty result means that there are no axes to show: the face has no data, the set isn't
    // there or one of its streams is missing.
    if (index < 0 || !mesh.HasTexcoordStream(set)) return {};
    const SetStreams streams(set);
    const auto u = mesh.m_FaceData.GetValues<Vector4D>(streams.semantics[1]);
    const auto v = mesh.m_FaceData.GetValues<Vector4D>(streams.semantics[2]);
    const auto scales = mesh.m_FaceData.GetValues<Vector2D>(streams.semantics[3]);
    if (u.empty() || v.empty() || scales.empty()) return {};
    return FaceTextureAxes{u[size_t(index)], v[size_t(index)], scales[size_t(index)]};
}

// --- Islands --------------------------------------------------------------------------------------------

void RecenterUVIslands(CPolygonMesh& mesh) {
    for (const int set : GetTextureCoordinateSets(mesh)) {
        const PolygonMeshStreamId_t id = GetTexcoordStreamId(mesh, set);
        // An island is handled as one piece, so that faces that hang together in the texture stay
        // together.
        for (const CUtlVector<FaceHandle_t>& island : FindTexcoordIslands(mesh, id)) {
            const CUtlVector<HalfEdgeHandle_t> corners = FindHalfEdgesOfFaces(mesh, island);
            // The values come in the order of the corners and go back by the same list, so
            // RecentreTexcoords must keep their order and number.
            CUtlVector<Vector2D> uvs = GetFaceVertexVector2DValues(mesh, id, corners);
            RecentreTexcoords(uvs);
            SetFaceVertexVector2DValues(mesh, id, corners, uvs);
        }
    }
}

bool HasTexcoordsOutsideRange(const CPolygonMesh& mesh, float minimum, float maximum) {
    const auto isInside = [&](float x) { return x >= minimum && x <= maximum; }; // a value that is no number isn't
    // Both limits count as inside, and one value beyond them in any set is enough. A mesh without
    // coordinates gives false.
    for (const int set : GetTextureCoordinateSets(mesh))
        for (const Vector2D& uv : mesh.m_FaceVertexData.GetValues<Vector2D>(GetTexcoordStreamId(mesh, set)))
            if (!isInside(uv.x) || !isInside(uv.y)) return true;
    return false;
}
