#pragma once
// The faces of a mesh as places for tiles: which corner is the tile's first one, what lies around the face, which tiles
// fit it, and how they bend to its shape.

#include "mapdoc/mesh/tolmerpolymesh.h"
#include "mapdoc/tiles/tileset.h"
#include "mathlib/tiledeform.h"

struct TileFaceQuad_t {
    FaceHandle_t face;
    std::array<VertexHandle_t, 4> vertices; // along the face; others lie on straight edges between them
    std::array<Vector, 4> corners;
    Vector center, normal;
    int startCorner = 0; // where a tile begins that isn't turned: its bottom follows the face's texture

    int GetCorner(int tileCorner, int rotation = 0) const { return (startCorner + rotation + tileCorner) % 4; }
};
std::optional<TileFaceQuad_t> GetTileFaceQuad(const CPolygonMesh& mesh, FaceHandle_t face); // nothing for triangles

// What tile sets may ask about a face: which way it looks, and how the surface goes on at its edges. Only properties
// that the tile set has are there. `isOfOtherTileSet` says whether two faces have different ones.
std::vector<TilePropertyRecord_t>
DescribeTileFace(const CPolygonMesh& mesh, const TileFaceQuad_t& quad, const matrix3x4_t& toWorld,
                 const CMapTileSet& tiles, const std::function<bool(FaceHandle_t, FaceHandle_t)>& isOfOtherTileSet);

// The tiles that lie on the face as they want to, each once.
std::vector<TileMatch_t> FitTilesToFace(std::span<const TileMatch_t> matches, const TileFaceQuad_t& quad,
                                        const matrix3x4_t& toWorld);

struct TileFacePlace_t {
    matrix3x4_t matrix; // from the frame's space to the mesh's
    TileDeformFrame_t frame;
};
TileFacePlace_t PlaceTileOnFace(const CPolygonMesh& mesh, const TileFaceQuad_t& quad, const TileMatch_t& tile,
                                const Vector2D& tileSize, float heightScale);
