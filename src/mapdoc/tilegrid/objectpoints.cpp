/*
 * Works out, for points on a lattice finer than the cells of a tile grid, where an object there
 * stands, what the ground around it is like and which nodes of a tile set fit. A point index is
 * first split into a cell and quarters of it, from which weights for the nearby vertices and edges
 * follow. Positions, water, level ground and marked edges all come from these weights. Open ground
 * is found separately, by looking at the cells and trees around the point.
 */
#include "mapdoc/tilegrid/objectpoints.h"

// The first type that isn't zero wins, so an object with both a prop and a tree type is a prop.
TileObjectKind GetObjectKind(const TileGridObject_t& object) {
    return object.propType    ? TileObjectKind::Prop
           : object.treeType  ? TileObjectKind::Tree
           : object.plantType ? TileObjectKind::Plant
                              : TileObjectKind::None;
}

// --- Places ---------------------------------------------------------------------------------------------

namespace {

// A share of a point that belongs to one vertex or edge; the shares of a point add up to 1.
struct Weighted {
    int index; // of a vertex or an edge
    float weight;
};

// Splits a point index into a cell and the steps inside it. With 17 points in a row, point 20 is
// at column 3 of row 1: cell (0, 0), subX 3, subY 1. Points on the right or upper border of the
// grid get a cell just beyond it, with 0 as the step in that direction.
struct PointPlace {
    int x, y;       // of the cell at its upper right
    int subX, subY; // quarters of that cell
    PointPlace(const TileGridLayer_t& layer, int point)
        : x(point % layer.GetObjectWidth() / kObjectsPerCell), y(point / layer.GetObjectWidth() / kObjectsPerCell),
          subX(point % layer.GetObjectWidth() % kObjectsPerCell),
          subY(point / layer.GetObjectWidth() % kObjectsPerCell) {}
};

// Bilinear weights of the cell's corners. For subX 1 and subY 2 they are 0.375, 0.125, 0.125 and
// 0.375, counterclockwise from the lower left.
std::vector<Weighted> GetVertices(const TileGridLayer_t& layer, int point) {
    const PointPlace place(layer, point);
    const float right = float(place.subX) / kObjectsPerCell, up = float(place.subY) / kObjectsPerCell;
    const CTileGridDimensions grid = layer.GetGrid();
    std::vector<Weighted> vertices;
    const auto add = [&](int x, int y, float weight) {
        // Corners without weight are left out: a point on a vertex has one entry, one on a side
        // two, one inside four. This also keeps border points from asking for vertices beyond the
        // grid.
        if (weight > 0) vertices.push_back({grid.GetVertexIndex(place.x + x, place.y + y), weight});
    };
    add(0, 0, (1 - right) * (1 - up));
    add(1, 0, right * (1 - up));
    add(1, 1, right * up);
    add(0, 1, (1 - right) * up);
    return vertices;
}

// Spreads a point over the edges near it. Indices can be negative, so callers must check them
// before they look up an edge.
std::vector<Weighted> GetEdges(const TileGridLayer_t& layer, int point) {
    const auto [x, y, subX, subY] = PointPlace(layer, point);
    const CTileGridDimensions grid = layer.GetGrid();
    std::vector<Weighted> edges;
    if (subX == 0 && subY == 0) {
        // On a vertex, each edge that meets there has an equal share.
        for (const int edge : grid.GetVertexEdges(grid.GetVertexIndex(x, y))) edges.push_back({edge, 0.25f});
    } else if (subX == 0 || subY == 0) {
        // On a side of the cell the point belongs to that edge alone: side 0 when it is on the
        // lower one, side 3 when it is on the left one.
        edges.push_back({grid.GetEdgeIndex({x, y, subY == 0 ? 0 : 3}), 1});
    } else {
        const std::array<int, 4> sides = grid.GetCellEdges(grid.GetCellIndex(x, y));
        // Both steps are 1 to 3 here, so no share is negative and the four add up to 4 quarters.
        // Steps (1, 1) give 2, 0, 0, 2: half for the lower side and half for the left one. The
        // middle (2, 2) gives each side one quarter.
        const int quarters[4] = {3 - subY, subX - 1, subY - 1, 3 - subX};
        for (size_t i = 0; i < 4; ++i) edges.push_back({sides[i], float(quarters[i]) / kObjectsPerCell});
    }
    return edges;
}

// The height of the ground if the point is on level ground, or so near to it that it counts as level.
std::optional<int> GetLevelHeight(const TileGridLayer_t& layer, std::span<const Weighted> vertices) {
    const auto heightOf = [&](const Weighted& vertex) {
        return layer.vertices[size_t(vertex.index)].GetGroundHeight();
    };
    // Tries the height of each vertex as the level one and adds up the weight of those that share
    // it.
    for (const Weighted& vertex : vertices) {
        int count = 0;
        float weight = 0;
        std::optional<int> other;
        bool hasOneOther = true;
        for (const Weighted& each : vertices)
            if (heightOf(each) == heightOf(vertex))
                ++count, weight += each.weight;
            else
                hasOneOther &= !std::exchange(other, heightOf(each)).has_value();
        // With four vertices, one may differ if the other three hold at least 0.75 of the weight.
        // In the middle of a cell they hold exactly that, so it counts as level. At steps (1, 1)
        // the nearest corner alone weighs 0.5625, so if that is the odd one, the point is uneven.
        if (count == int(vertices.size()) || (count == 3 && hasOneOther && weight >= 0.75f)) return heightOf(vertex);
    }
    return {};
}

// Stricter than GetLevelHeight: all four corners must have the same ground height. A cell whose
// first vertex index is negative isn't flat.
bool IsFlat(const TileGridLayer_t& layer, int cell) {
    const CTileGridDimensions grid = layer.GetGrid();
    const std::array<int, 4> vertices = grid.GetCellVertices(cell);
    return vertices[0] >= 0 && std::ranges::all_of(vertices, [&](int vertex) {
               return layer.vertices[size_t(vertex)].GetGroundHeight() ==
                      layer.vertices[size_t(vertices[0])].GetGroundHeight();
           });
}

// Needs flat cells around the point and, to its left, its right or below it, a block of 3 by 3
// points without trees.
bool HasOpenGround(const TileGridLayer_t& layer, int point) {
    const int width = layer.GetObjectWidth(), height = layer.height * kObjectsPerCell + 1;
    const int x = point % width, y = point / width;
    // A point counts to the cell at its upper right, so the negative steps bring in the cells to
    // the left and below. A point at column 8 is in cell column 2, the one at column 7 in cell
    // column 1.
    constexpr GridPoint_t around[] = {{0, 0}, {1, 0}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {0, -2}, {-1, -2}};
    for (const auto& [dx, dy] : around) { // beyond the border, the ground goes on as it is there
        const int near = std::clamp(y + dy, 0, height - 1) * width + std::clamp(x + dx, 0, width - 1);
        if (!IsFlat(layer, GetCellOfObjectPoint(layer, near))) return false;
    }
    const auto isFree = [&](int centerX, int centerY) {
        // The whole block has to lie on the grid. Unlike the ground above, it isn't clamped, so a
        // side that runs over the border doesn't count as free.
        if (centerX < 1 || centerY < 1 || centerX > width - 2 || centerY > height - 2) return false;
        for (int j = centerY - 1; j <= centerY + 1; ++j)
            for (int i = centerX - 1; i <= centerX + 1; ++i) {
                const int other = j * width + i;
                const auto tiles = layer.objectTiles.find(other);
                // A tree that is suppressed takes no room.
                const bool isSuppressed = tiles != layer.objectTiles.end() && tiles->second.isSuppressed;
                if (!isSuppressed && GetObjectKind(layer.objects[size_t(other)]) == TileObjectKind::Tree) return false;
            }
        return true;
    };
    // The centres are 2 away and the blocks reach 1 further, so trees at a distance of 1 to 3
    // matter. FindObjectsNear relies on this reach.
    return isFree(x - 2, y) || isFree(x + 2, y) || isFree(x, y - 2);
}

} // namespace

// Points on the right and upper border have no cell at their upper right, so they get the last one
// of their row or column.
int GetCellOfObjectPoint(const TileGridLayer_t& layer, int point) {
    const PointPlace place(layer, point);
    return std::min(place.y, layer.height - 1) * layer.width + std::min(place.x, layer.width - 1);
}

// Goes row by row from the lower left. With four steps in a cell that makes 5 by 5 points, and
// those on a shared side are also returned for the neighbour.
std::vector<int> GetObjectPointsOfCell(const TileGridLayer_t& layer, int cell) {
    const auto [x, y] = layer.GetGrid().GetCellCoords(cell);
    std::vector<int> points;
    for (int j = 0; j <= kObjectsPerCell; ++j)
        for (int i = 0; i <= kObjectsPerCell; ++i)
            points.push_back((y * kObjectsPerCell + j) * layer.GetObjectWidth() + x * kObjectsPerCell + i);
    return points;
}

// Blends the places and heights of the vertices by their weights.
Vector GetObjectPointPosition(const TileGridLayer_t& layer, int point) {
    const std::vector<Weighted> vertices = GetVertices(layer, point);
    const CTileGridDimensions grid = layer.GetGrid();
    Vector position(0, 0, 0);
    for (const auto& [vertex, weight] : vertices) {
        const Vector2D place = grid.GetVertexPosition(vertex);
        position +=
            Vector(place.x, place.y, float(layer.vertices[size_t(vertex)].GetGroundHeight()) * kHeightStep) * weight;
    }
    // On ground that counts as level, the blended height gives way to the level one. In the middle
    // of a cell with one corner a step higher, the blend would be a quarter step up, while the
    // object stands at the height of the other three.
    if (const auto level = GetLevelHeight(layer, vertices)) position.z = float(*level) * kHeightStep;
    return position;
}

ObjectPointState_t GetObjectPointState(const TileGridLayer_t& layer, int point) {
    ObjectPointState_t state;
    const std::vector<Weighted> vertices = GetVertices(layer, point);
    state.isUneven = !GetLevelHeight(layer, vertices);
    float water = 0, marked = 0;
    for (const auto& [vertex, weight] : vertices) water += layer.vertices[size_t(vertex)].hasWater ? weight : 0;
    // Half is enough: in the middle of a side, one wet vertex of the two puts the point in water.
    state.isInWater = water >= 0.5f;
    const std::vector<Weighted> edges = GetEdges(layer, point);
    const PointPlace place(layer, point);
    const bool isVertex = place.subX == 0 && place.subY == 0;
    bool areAllMarked = true;
    for (const auto& [edge, weight] : edges) {
        const bool isMarked = edge >= 0 && layer.edges[size_t(edge)];
        marked += isMarked ? weight : 0;
        // Edges that don't exist are no obstacle, so a vertex on the border needs just its real
        // edges marked.
        areAllMarked &= isMarked || edge < 0;
    }
    // On a vertex every existing edge must be marked, as half of them would be true of any path
    // that passes through. Elsewhere half the weight is enough: at steps (1, 1) the lower edge
    // alone does it.
    state.isOnMarkedEdge = isVertex ? areAllMarked : marked >= 0.5f;
    state.hasOpenGround = HasOpenGround(layer, point);
    return state;
}

// Marks a square of 7 by 7 points around each given one, cut off at the border, and then collects
// the objects in it. The marks are kept in a list of their own so that an object near several
// points is returned once, in rising order. `points` needs one entry for each point of the grid.
std::vector<int> FindObjectsNear(const TileGridLayer_t& layer, const std::vector<bool>& points) {
    constexpr int kReach = 3; // of HasOpenGround
    const int width = layer.GetObjectWidth(), height = layer.height * kObjectsPerCell + 1;
    std::vector<bool> isNear(points.size());
    for (int point = 0; point < int(points.size()); ++point)
        for (int y = -kReach; points[size_t(point)] && y <= kReach; ++y)
            for (int x = -kReach; x <= kReach; ++x)
                if (const int i = point % width + x, j = point / width + y; i >= 0 && i < width && j >= 0 && j < height)
                    isNear[size_t(j * width + i)] = true;
    std::vector<int> objects;
    for (int point = 0; point < int(points.size()); ++point)
        if (isNear[size_t(point)] && GetObjectKind(layer.objects[size_t(point)]) != TileObjectKind::None)
            objects.push_back(point);
    return objects;
}

// --- What fits ------------------------------------------------------------------------------------------

std::vector<CMapNode*> FindObjectsForPoint(const CMapTileSet& tiles, const TileGridObject_t& object,
                                           const TileSetMapInfo_t& types, bool isInWater, bool respectVariation) {
    // A type beyond the end of the list is looked up as "none" rather than read out of range.
    const auto nameOf = [](const std::vector<CUtlString>& names, uint8_t type) {
        return type < names.size() ? names[type] : CUtlString("none");
    };
    // For trees the order of the pairs matters, as the last one is given up first.
    std::vector<TilePropertyPair_t> wanted;
    const TileObjectKind kind = GetObjectKind(object);
    switch (kind) {
    case TileObjectKind::Prop: wanted = {{"type", nameOf(types.propTypes, object.propType)}}; break;
    case TileObjectKind::Plant:
        wanted = {{"type", nameOf(types.plantTypes, object.plantType)}, {"water", isInWater ? "yes" : "no"}};
        break;
    case TileObjectKind::Tree: {
        static constexpr const char* kSizes[] = {"small", "medium", "large"};
        wanted = {{"size", kSizes[std::min<int>(object.treeSize, 2)]},
                  {"type", nameOf(types.treeTypes, object.treeType)}};
        break;
    }
    case TileObjectKind::None: return {};
    }
    CUtlVector<CMapNode*> found = tiles.GetTiles(wanted);
    while (kind == TileObjectKind::Tree && found.empty() && !wanted.empty()) { // another tree is better than none
        // The type goes first, so a missing large oak becomes a large tree of another type; if
        // there is none, the size goes too and the search runs without any condition.
        wanted.pop_back();
        found = tiles.GetTiles(wanted);
    }
    std::vector<CMapNode*> objects(found.begin(), found.end());
    const auto isOther = [&](const CMapNode* node) {
        // The result of the cast is used unchecked, so whatever GetTiles finds must be an
        // ITileOfSet.
        return dynamic_cast<const ITileOfSet*>(node)->GetVariationId() != object.variationId;
    };
    // The variation is a wish: if no candidate has it, all of them stay. An empty list stays
    // empty, since all_of is true for it.
    if (respectVariation && object.variationId != kNoVariation && !std::ranges::all_of(objects, isOther))
        std::erase_if(objects, isOther);
    return objects;
}
