#include "formatupdaters/welding.h"

#include "morv0/parse.h"

#include <unordered_map>

// Positions by the cells of a grid: whatever is close to a position lies in its cell or a neighbouring one.
namespace {

constexpr float kLeastDistanceSqr = 0.001f;
constexpr double kCellSize = 0.032; // a little more than the distance

struct Cell {
    uint64_t x, y, z;
    bool operator==(const Cell&) const = default;
};
struct CellHash {
    size_t operator()(const Cell& cell) const {
        uint64_t hash = cell.x * 0x9e3779b97f4a7c15u;
        hash = (hash ^ hash >> 32 ^ cell.y) * 0x9e3779b97f4a7c15u;
        return (hash ^ hash >> 32 ^ cell.z) * 0x9e3779b97f4a7c15u >> 16;
    }
};
Cell CellOf(const Vector& position) {
    const auto index = [](float value) { return uint64_t(TruncateTo<int64_t>(std::floor(value / kCellSize))); };
    return {index(position.x), index(position.y), index(position.z)};
}

} // namespace

MergedPositions WeldPositions(std::span<const Vector> positions) {
    MergedPositions welded;
    std::unordered_map<Cell, std::vector<int32_t>, CellHash> cells;
    for (const Vector& position : positions) {
        const Cell cell = CellOf(position);
        int32_t nearest = -1; // the earliest that is close enough
        for (uint64_t i = 0; i < 27; ++i) {
            const auto found = cells.find({cell.x + i % 3 - 1, cell.y + i / 3 % 3 - 1, cell.z + i / 9 - 1});
            if (found == cells.end()) continue;
            for (const int32_t other : found->second)
                if ((position - welded.positions[other]).LengthSqr() < kLeastDistanceSqr &&
                    (nearest < 0 || other < nearest))
                    nearest = other;
        }
        if (nearest < 0) {
            nearest = int32_t(welded.positions.size());
            welded.positions.push_back(position);
            if (position.IsValid()) cells[cell].push_back(nearest); // nothing is close to a broken one
        }
        welded.newIndices.push_back(nearest);
    }
    return welded;
}
