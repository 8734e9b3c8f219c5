#pragma once
// What tile sets and their tiles tell each other. Names and values are the same in any letter case.

#include "morv0/strings.h"

#include <array>
#include <span>

// The tile as a whole, its four corners and its four edges.
inline constexpr int kTileComponents = 9;

enum TileComponents_t : uint32_t { TILE_WHOLE = 1, TILE_CORNERS = 2, TILE_EDGES = 4 };
enum TileTargets_t : uint32_t { TILE_OF_GRID = 1, TILE_FACE_OF_MESH = 2 };

// The values that a place has, or asks for: "~value" is any but that one, "*" is any.
struct TilePropertyRecord_t {
    CUtlString name;
    std::array<CUtlString, kTileComponents> values{};
    uint32_t componentTypeFlags = 0, targetTypeFlags = 0;
};
struct TilePropertyPair_t {
    CUtlString name, value;
};

// A child of a tile set that is one of its tiles.
class ITileOfSet {
public:
    static constexpr int NO_VARIATION = 255;

    virtual bool Matches(std::span<const TilePropertyRecord_t> place, int quarterTurns, bool mirrored) const = 0;
    virtual bool MatchesFilter(std::span<const TilePropertyPair_t> values) const = 0;
    virtual std::vector<TilePropertyRecord_t> GetPropertyRecords() const = 0; // its own, as a place would ask for them
    virtual float GetProbability() const = 0;
    virtual int GetVariationId() const = 0;
    virtual void SetVariationId(int id) = 0;
    virtual void OnTileSetChanged() = 0;

protected:
    ~ITileOfSet() = default;
};
