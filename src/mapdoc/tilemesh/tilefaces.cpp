/*
 * Finds out how a tile lies on a mesh face. GetTileFaceQuad reduces the outline to four corners
 * and picks the one where an unturned tile begins; the other public functions take its result.
 * DescribeTileFace turns the surroundings into property records, FitTilesToFace filters and turns
 * candidate matches, and PlaceTileOnFace builds the matrix and corner frames that bend a tile to
 * the surface. Corners count along the face from startCorner, and side n runs from tile corner n
 * to n + 1. Nothing is kept between calls.
 */
#include "mapdoc/tilemesh/tilefaces.h"

#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/tiles/tile.h"
#include "polygonmesh/texcoords.h"

// --- The shape ------------------------------------------------------------------------------------------

std::optional<TileFaceQuad_t> GetTileFaceQuad(const CPolygonMesh& mesh, FaceHandle_t face) {
    std::vector<HalfEdgeHandle_t> edges; // each ends at its corner
    std::vector<Vector> points;
    // Entry i of both lists belongs to the vertex where half-edge i ends, so one index later finds
    // position, vertex and texture coordinate.
    for (const HalfEdgeHandle_t edge : mesh.Loop(face)) {
        edges.push_back(edge);
        points.push_back(mesh.GetPosition(mesh.GetHalfEdgeVertex(edge)));
    }
    const size_t count = edges.size();
    if (count < 4) return {};

    // The corners are where the outline turns most sharply.
    struct Corner {
        size_t index;
        float straightness; // 0 for a right angle, 1 for none
    };
    // Holds at most four corners in the order of the outline, since a new one goes to the end. The
    // normal and the sides are taken from neighbors in this list, so the order must stay.
    std::vector<Corner> corners;
    for (size_t i = 0; i < count; ++i) {
        // Both directions lead away from the point. At a right angle their dot product is 0; in
        // the middle of a straight edge they are opposite, which gives -1 and a straightness of 1.
        // A square with one such extra point thus keeps its four real corners.
        const Vector back = VectorNormalized(points[(i + count - 1) % count] - points[i]);
        const Vector ahead = VectorNormalized(points[(i + 1) % count] - points[i]);
        const Corner corner{i, std::abs(DotProduct(back, ahead))};
        if (corners.size() == 4) {
            const auto worst = std::ranges::max_element(corners, {}, &Corner::straightness);
            if (corner.straightness >= worst->straightness) continue;
            corners.erase(worst);
        }
        corners.push_back(corner);
    }

    TileFaceQuad_t quad;
    quad.face = face;
    quad.normal = {0, 0, 0};
    quad.center = {0, 0, 0};
    for (size_t i = 0; i < 4; ++i) {
        quad.corners[i] = points[corners[i].index];
        quad.vertices[i] = mesh.GetHalfEdgeVertex(edges[corners[i].index]);
        quad.center += quad.corners[i] * 0.25f;
    }
    // Summing over the four triangles around the center gives a normal even when the corners don't
    // lie in one plane.
    for (size_t i = 0; i < 4; ++i)
        quad.normal += CrossProduct(quad.corners[i] - quad.center, quad.corners[(i + 1) % 4] - quad.center);
    quad.normal = VectorNormalized(quad.normal);

    // The tile's bottom is the edge that runs most nearly along the texture.
    const std::span<const Vector2D> uvs = mesh.m_FaceVertexData.GetValues<Vector2D>(GetTexcoordStreamId(mesh, 0));
    float best = -1;
    for (size_t i = 0; i < 4 && !uvs.empty(); ++i) {
        const size_t before = (i + 3) % 4;
        const auto uvOf = [&](size_t corner) {
            // Texture coordinates belong to a face's corner and not to the vertex, so the
            // half-edge gives the index.
            return uvs[size_t(mesh.GetFaceVertexDataIndex(edges[corners[corner].index]))];
        };
        const Vector2D along = uvOf(i) - uvOf(before);
        // This is the cosine between the side and the texture's u axis. With coordinates (0,0),
        // (1,0), (1,1), (0,1) the sides ending at corners 0 to 3 give 0, 1, 0 and -1, so the one
        // ending at corner 1 wins and startCorner becomes 0.
        const float length = std::hypot(along.x, along.y), u = length > 0 ? along.x / length : 0;
        if (u > best) best = u, quad.startCorner = int(before);
    }
    return quad;
}

// --- What lies around -----------------------------------------------------------------------------------

namespace {

// Bundles what the functions in kFaceProperties need, so that they share one signature. It holds
// references and must not outlive the arguments of DescribeTileFace.
struct FaceContext {
    const CPolygonMesh& mesh;
    const TileFaceQuad_t& quad;
    const matrix3x4_t& toWorld;
    const CMapTileSet& tiles;
    const std::function<bool(FaceHandle_t, FaceHandle_t)>& isOfOtherTileSet;

    // The half-edge of the face that begins at the tile's corner.
    HalfEdgeHandle_t GetEdge(int side) const {
        // The half-edge that is found ends at the corner, so the one after it begins there. Where
        // more vertices lie on the side, this is its first piece.
        return mesh.GetNextHalfEdge(
            mesh.FindHalfEdgeOfFaceAtVertex(quad.vertices[size_t(quad.GetCorner(side))], quad.face));
    }
    FaceHandle_t GetNeighbor(int side) const { return mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(GetEdge(side))); }
};

// 0.5 is the cosine of 60 degrees, so a face tilted by less than that from level is "up" or
// "down", and a steeper one is a "side".
const char* GetFacing(const FaceContext& context, int) {
    const float z = context.toWorld.RotateVector(ComputeFaceNormal(context.mesh, context.quad.face)).z;
    return z > 0.5f ? "up" : z < -0.5f ? "down" : "side";
}

const char* GetConnectivity(const FaceContext& context, int side) {
    return context.GetNeighbor(side) ? "closed" : "open";
}

// Needs a neighbor that exists; callers check for open edges first.
const char* GetFold(const FaceContext& context, int side, FaceHandle_t other) {
    const Vector own = ComputeFaceNormal(context.mesh, context.quad.face),
                 next = ComputeFaceNormal(context.mesh, other);
    // The tile set gives degrees. At 30 the limit is about 0.87, so normals that differ by 20
    // degrees (0.94) still count as flat.
    const float flat = std::cos(float(context.tiles.m_flConvexityAngle) * std::numbers::pi_v<float> / 180);
    if (DotProduct(own, next) > flat) return "flat";
    const Vector edge = context.quad.corners[size_t(context.quad.GetCorner(side + 1))] -
                        context.quad.corners[size_t(context.quad.GetCorner(side))];
    // Corners run counterclockwise around the normal. With the own normal along z, the edge along
    // y and the neighbor's normal along x, the cross product is y and points along the edge:
    // convex. A neighbor facing -x gives -y: concave.
    return DotProduct(CrossProduct(own, next), edge) > 0 ? "convex" : "concave";
}
const char* GetConvexity(const FaceContext& context, int side) {
    const FaceHandle_t other = context.GetNeighbor(side);
    return other ? GetFold(context, side, other) : "open";
}
const char* GetConvexityInTileSet(const FaceContext& context, int side) {
    const FaceHandle_t other = context.GetNeighbor(side);
    // The neighbor is tested first, so the callback doesn't get a null face.
    const bool goesOn = other && !context.isOfOtherTileSet(context.quad.face, other);
    return goesOn ? GetFold(context, side, other) : "open_or_different_tileset";
}

// A new property takes a function and a row here. DescribeTileFace needs no change as long as the
// property is for the whole face or for its edges.
constexpr struct {
    const char* name;
    uint32_t components;
    const char* (*get)(const FaceContext& context, int side);
} kFaceProperties[] = {
    {"mesh_face_world_z", TILE_WHOLE, GetFacing},
    {"mesh_edge_connectivity", TILE_EDGES, GetConnectivity},
    {"mesh_edge_convexity", TILE_EDGES, GetConvexity},
    {"mesh_edge_convexity_or_tileset", TILE_EDGES, GetConvexityInTileSet},
};

} // namespace

std::vector<TilePropertyRecord_t>
DescribeTileFace(const CPolygonMesh& mesh, const TileFaceQuad_t& quad, const matrix3x4_t& toWorld,
                 const CMapTileSet& tiles, const std::function<bool(FaceHandle_t, FaceHandle_t)>& isOfOtherTileSet) {
    const FaceContext context{mesh, quad, toWorld, tiles, isOfOtherTileSet};
    std::vector<TilePropertyRecord_t> records;
    for (const auto& row : kFaceProperties) {
        const CTileSetProperty* declared = tiles.FindProperty(row.name);
        if (!declared) continue;
        TilePropertyRecord_t& record = records.emplace_back();
        record.name = row.name;
        record.componentTypeFlags = row.components;
        record.targetTypeFlags = uint32_t(declared->m_nTargetTypeFlags);
        // The value for a whole face goes to slot 0, those for sides 0 to 3 go to slots 5 to 8.
        if (row.components == TILE_WHOLE) record.values[0] = row.get(context, 0);
        for (int side = 0; side < 4 && row.components == TILE_EDGES; ++side)
            record.values[size_t(5 + side)] = row.get(context, side);
    }
    return records;
}

// --- Which tiles fit ------------------------------------------------------------------------------------

// The quarter turns after which the tile's axis points that way in the world.
static int FindAlignedRotation(const TileFaceQuad_t& quad, const matrix3x4_t& toWorld, const Vector& axis) {
    // The tile's up direction is the side from its corner 0 to its corner 3, and each turn moves
    // that on by one side. The score starts at 0, so an axis square to the face leaves rotation 0,
    // and of equal rotations the lowest wins.
    int best = 0;
    float score = 0;
    for (int rotation = 0; rotation < 4; ++rotation) {
        const Vector& from = quad.corners[size_t(quad.GetCorner(0, rotation))];
        const Vector& to = quad.corners[size_t(quad.GetCorner(3, rotation))];
        const float along = DotProduct(axis, toWorld.RotateVector(VectorNormalized(to - from)));
        if (along > score) score = along, best = rotation;
    }
    return best;
}

// Points from the center to the middle of the highest side. Where all four are equally high,
// max_element takes the first, which lies between corners 3 and 0.
static Vector GetSlope(const TileFaceQuad_t& quad, const matrix3x4_t& toWorld) {
    Vector middles[4];
    for (size_t i = 0; i < 4; ++i)
        middles[i] = toWorld.TransformVector((quad.corners[(i + 3) % 4] + quad.corners[i]) * 0.5f);
    return VectorNormalized(*std::ranges::max_element(middles, {}, &Vector::z) - toWorld.TransformVector(quad.center));
}

// Replaces open rotations by definite ones and drops matches whose fixed rotation goes against the
// tile's axis. Every rotation in the result is from 0 to 3, which FitTilesToFace counts on when it
// swaps sizes.
static std::vector<TileMatch_t> AlignTiles(std::span<const TileMatch_t> matches, const TileFaceQuad_t& quad,
                                           const matrix3x4_t& toWorld) {
    std::vector<TileMatch_t> aligned;
    // Goes from the last match to the first, so the result is in reverse order.
    for (size_t i = matches.size(); i-- > 0;) {
        const TileMatch_t& match = matches[i];
        const int alignment = static_cast<const CMapTile*>(match.tile)->m_nAlignToAxis;
        if (alignment == TILE_NOT_ALIGNED) {
            for (int rotation = 0; rotation < 4; ++rotation)
                if (match.rotation == rotation || match.rotation == TileMatch_t::ANY_ROTATION)
                    aligned.push_back({match.tile, rotation, match.mirrored});
            continue;
        }
        // The comparisons become 0 or 1, so TILE_ALIGN_Z gives (0, 0, 1).
        const Vector axis = alignment == TILE_ALIGN_SLOPE ? GetSlope(quad, toWorld)
                                                          : Vector(float(alignment == TILE_ALIGN_X),
                                                                   float(alignment == TILE_ALIGN_Y),
                                                                   float(alignment == TILE_ALIGN_Z));
        const int rotation = FindAlignedRotation(quad, toWorld, axis);
        if (match.rotation == rotation || match.rotation == TileMatch_t::ANY_ROTATION)
            aligned.push_back({match.tile, rotation, match.mirrored});
    }
    return aligned;
}

std::vector<TileMatch_t> FitTilesToFace(std::span<const TileMatch_t> matches, const TileFaceQuad_t& quad,
                                        const matrix3x4_t& toWorld) {
    constexpr float kTolerance = 0.01f;
    const std::vector<TileMatch_t> aligned = AlignTiles(matches, quad, toWorld);
    const auto sideLength = [&](int side) {
        return (quad.corners[size_t(quad.GetCorner(side + 1))] - quad.corners[size_t(quad.GetCorner(side))]).Length();
    };
    // Opposite sides are averaged, so a trapezoid counts with its middle width. Both are measured
    // in the mesh's space and for an unturned tile.
    const float width = (sideLength(0) + sideLength(2)) / 2, height = (sideLength(1) + sideLength(3)) / 2;
    const auto sizeOf = [](const TileMatch_t& match) {
        const Vector2D size = static_cast<const CMapTile*>(match.tile)->m_vBaseSize;
        // An odd number of quarter turns lays the tile's width along the face's height: 64 by 128
        // at rotation 1 is compared as 128 by 64.
        return match.rotation % 2 ? Vector2D(size.y, size.x) : size;
    };
    const auto misfit = [&](const TileMatch_t& match) {
        const Vector2D size = sizeOf(match);
        const float du = std::abs(size.x - width), dv = std::abs(size.y - height);
        // Equals (du + 1) * (dv + 1) - 1, so being off both ways costs more: 2 and 3 give 11, but
        // 5 and 0 give 5.
        return du * (dv + 1) + dv;
    };
    float best = std::numeric_limits<float>::max();
    for (const TileMatch_t& match : aligned) best = std::min(best, misfit(match));

    std::vector<TileMatch_t> fitting;
    for (const TileMatch_t& match : aligned) {
        const auto& tile = static_cast<const CMapTile&>(*match.tile);
        const Vector2D size = sizeOf(match);
        const float scaleU = width / size.x, scaleV = height / size.y;
        // A limit of 0 or less means none. A face of 128 by 64 has scales 2 and 1 for a 64 by 64
        // tile, so a maximum of 1.5 rejects it.
        if (tile.m_flMinScale > 0 && std::min(scaleU, scaleV) < tile.m_flMinScale - kTolerance) continue;
        if (tile.m_flMaxScale > 0 && std::max(scaleU, scaleV) > tile.m_flMaxScale + kTolerance) continue;
        if (tile.m_bPickBySize && misfit(match) >= best + 1) continue;
        // Not mirrored is better, and then the lowest rotation.
        const auto same = std::ranges::find(fitting, match.tile, &TileMatch_t::tile);
        if (same == fitting.end())
            fitting.push_back(match);
        else if (std::pair(match.mirrored, match.rotation) < std::pair(same->mirrored, same->rotation))
            *same = match;
    }
    return fitting;
}

// --- How they bend --------------------------------------------------------------------------------------

namespace {

struct Around { // a corner of a face
    HalfEdgeHandle_t in, out;
    VertexHandle_t previous, next;
};
Around GetAround(const CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t vertex) {
    const HalfEdgeHandle_t in = mesh.FindHalfEdgeOfFaceAtVertex(vertex, face), out = mesh.GetNextHalfEdge(in);
    return {in, out, mesh.GetHalfEdgeStart(in), mesh.GetHalfEdgeVertex(out)};
}

struct Direction {
    Vector value;
    bool isSmooth; // it goes on behind the vertex
};

// From the vertex along the face to the next one. Where the surface flows on behind the vertex, the direction does,
// too.
Direction GetDirectionOnFace(const CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t vertex, VertexHandle_t far) {
    // The vertex far must be next to this one on the face. The face across the other edge at the
    // vertex tells how the surface goes on behind it.
    const Around around = GetAround(mesh, face, vertex);
    const bool isNext = far == around.next;
    const HalfEdgeHandle_t side = isNext ? around.in : around.out;
    const VertexHandle_t beside = isNext ? around.previous : around.next;
    const FaceHandle_t other = mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(side));
    Vector start = mesh.GetPosition(vertex);
    const bool isSmooth = other && GetEdgeSmoothingMode(mesh, side) & MESH_EDGE_SOFT;
    if (isSmooth) {
        const Around behind = GetAround(mesh, other, vertex);
        // One neighbor of the vertex on the face behind lies on the shared edge, so the other is
        // the point further back. With the vertex at (0,0,0), far at (1,0,0) and that point at
        // (-1,0,-1), the direction follows (2,0,1) instead of (1,0,0).
        start = mesh.GetPosition(behind.previous == beside ? behind.next : behind.previous);
    }
    return {VectorNormalized(mesh.GetPosition(far) - start), isSmooth};
}

// The same for both faces at the edge, so that tiles meet there.
Vector GetDirection(const CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t vertex, VertexHandle_t far) {
    const Around around = GetAround(mesh, face, vertex);
    const HalfEdgeHandle_t edge = far == around.next ? around.out : around.in;
    const Direction own = GetDirectionOnFace(mesh, face, vertex, far);
    const FaceHandle_t other = mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(edge));
    if (!other) return own.value;
    const Direction across = GetDirectionOnFace(mesh, other, vertex, far);
    if ((own.isSmooth && across.isSmooth) || GetEdgeSmoothingMode(mesh, edge) & MESH_EDGE_SOFT)
        return VectorNormalized(own.value + across.value);
    // At a hard edge a single smooth direction wins, whichever face asks. If neither is smooth,
    // both lead from the vertex straight to far and are equal.
    return across.isSmooth ? across.value : own.value;
}

Vector GetCornerNormal(const CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t vertex) {
    const Around around = GetAround(mesh, face, vertex);
    const Vector normal = VectorNormalized(
        CrossProduct(GetDirection(mesh, face, vertex, around.next), GetDirection(mesh, face, vertex, around.previous)));
    // A unit vector has a squared length of 1. Less than a half means that both directions lie on
    // one line and span no plane.
    return normal.LengthSqr() < 0.5f ? ComputeFaceNormal(mesh, face) : normal;
}

// The way up from a corner that gets equally far from all faces which flow into one another there.
Vector GetCornerUp(const CPolygonMesh& mesh, FaceHandle_t face, VertexHandle_t vertex) {
    std::vector<FaceHandle_t> faces{face};
    // Walks both ways around the vertex until an open edge, an edge without smoothing, or a face
    // that is already listed. If the first way goes full circle, the second stops at once.
    for (const bool forward : {true, false})
        for (FaceHandle_t at = face;;) {
            const Around around = GetAround(mesh, at, vertex);
            const HalfEdgeHandle_t edge = forward ? around.out : around.in;
            at = mesh.GetHalfEdgeFace(mesh.GetOppositeHalfEdge(edge));
            if (!at || !GetEdgeSmoothingMode(mesh, edge) || std::ranges::count(faces, at)) break;
            faces.push_back(at);
        }
    std::vector<Vector> normals;
    AABB_t box;
    for (const FaceHandle_t each : faces) {
        normals.push_back(GetCornerNormal(mesh, each, vertex));
        box.AddPoint(normals.back());
    }
    constexpr float kLongest = 4;
    // The middle of the normals' box is taken instead of their average, so several faces with the
    // same normal don't pull the result towards them.
    Vector up = VectorNormalized((box.m_vMinBounds + box.m_vMaxBounds) * 0.5f) * kLongest;
    // For normals (0,0,1) and (1,0,0) up starts as about (2.83,0,2.83) and ends as (1,0,1), which
    // rises by 1 over both faces. kLongest keeps it from growing without bound where faces meet
    // very sharply.
    for (const Vector& normal : normals)
        if (const float along = DotProduct(up, normal); along > 1) up = up * (1 / along);
    return up;
}

} // namespace

// Reads the rotation and mirroring of the match but not its tile, so that pointer may be null. The
// tangents of all corners are found first, since each side needs those at both of its ends.
TileFacePlace_t PlaceTileOnFace(const CPolygonMesh& mesh, const TileFaceQuad_t& quad, const TileMatch_t& tile,
                                const Vector2D& tileSize, float heightScale) {
    const auto cornerOf = [&](int tileCorner) {
        return size_t(quad.GetCorner(tileCorner, std::max(tile.rotation, 0) % 4));
    };
    TileFacePlace_t place;
    const Vector bottom = VectorNormalized(quad.corners[cornerOf(1)] - quad.corners[cornerOf(0)]);
    // On a bent face the bottom side needn't be square to the normal. Two cross products give
    // square axes: normal z and bottom x make up y, and up cross normal is x again.
    const Vector up = VectorNormalized(CrossProduct(quad.normal, bottom));
    MatrixInitialize(place.matrix, quad.center, VectorNormalized(CrossProduct(up, quad.normal)), up, quad.normal);
    place.frame.size = tileSize;
    place.frame.isMirrored = tile.mirrored;

    // Tangents lead from left to right and from bottom to top at all corners.
    Vector right[4], top[4];
    for (int i = 0; i < 4; ++i) {
        const VertexHandle_t vertex = quad.vertices[cornerOf(i)];
        const Around around = GetAround(mesh, quad.face, vertex);
        const Vector ahead = GetDirection(mesh, quad.face, vertex, around.next);
        const Vector back = GetDirection(mesh, quad.face, vertex, around.previous);
        // Row i holds right and top for tile corner i, from the bottom left around. At corner 1
        // ahead leads up and back leads left, so right is -back and top is ahead.
        const Vector along[4][2] = {{ahead, back}, {-back, ahead}, {-ahead, -back}, {back, -ahead}};
        right[i] = along[i][0];
        top[i] = along[i][1];
    }
    for (int i = 0; i < 4; ++i) {
        const Vector &from = quad.corners[cornerOf(i)], &to = quad.corners[cornerOf(i + 1)];
        const Vector edge = VectorNormalized(to - from);
        const Vector* tangents = i % 2 == 0 ? right : top;
        // Sides 2 and 3 run against their tangents, hence the absolute values. 1 means that the
        // surface follows the side straight at both ends.
        const float flatness =
            std::min(std::abs(DotProduct(edge, tangents[i])), std::abs(DotProduct(edge, tangents[(i + 1) % 4])));
        Vector normal = VectorNormalized(CrossProduct(right[i], top[i]));
        if (normal.LengthSqr() < 0.5f) normal = ComputeFaceNormal(mesh, quad.face);

        TileDeformFrame_t::Corner_t& corner = place.frame.corners[i];
        const auto toFace = [&](const Vector& direction) { return place.matrix.InverseRotateVector(direction); };
        corner.x = toFace(right[i]);
        corner.y = toFace(top[i]);
        // This height is shared with the faces that flow into one another here, while the normal
        // below belongs to this corner alone.
        corner.z = toFace(GetCornerUp(mesh, quad.face, quad.vertices[cornerOf(i)]) * heightScale);
        corner.normal = toFace(normal * heightScale);
        corner.origin = place.matrix.InverseTransformVector(from);
        // A side of 128 under a tile 64 wide gives 2 when it is flat. A strong bend lowers that,
        // but to no less than half, here 1.
        corner.edgeScale = (to - from).Length() * std::max(flatness, 0.5f) / (i % 2 == 0 ? tileSize.x : tileSize.y);
    }
    return place;
}
