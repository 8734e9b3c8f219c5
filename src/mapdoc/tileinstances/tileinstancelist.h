#pragma once
// What of a tile is placed somewhere: the tile itself, and what the proxies in it have chosen. The map keeps these
// choices, so that a place looks the same after loading, and as far as possible after changes of the tile set.

#include "mapdoc/tiles/tileproperties.h"
#include "mathlib/angles.h"
#include "mathlib/vector.h"

#include <cstdint>
#include <map>
#include <vector>

class CMapNode;
class CMapProxy;
class CUniformRandomStreamImpl;

struct TileInstance_t {
    std::vector<int> path{}; // the ids of the instances and proxies that lead to it; empty for the tile itself
    int nodeID = 0;          // what is shown; 0: the proxy has chosen nothing
    // Up to the first proxy that doesn't let its content bend, relative to the tile, and the rest relative to that.
    Vector bendingOrigin{}, rigidOrigin{};
    QAngle bendingAngles{}, rigidAngles{};
    bool bends = true; // with the face that the tile lies on
    bool staysUpright = false;
    bool operator==(const TileInstance_t&) const = default;
};

// The same choice by names, which outlasts other ids.
struct TileNameChoice_t {
    static constexpr uint32_t NOTHING = 0x54F7772A;

    std::vector<uint32_t> proxies; // tokens of the names on the path
    uint32_t target = NOTHING;
    bool operator==(const TileNameChoice_t&) const = default;
};

struct TileInstanceList_t {
    bool isSuppressed = false;               // nothing is shown for now
    int tileSetMapIndex = -1;                // of the tile object
    std::vector<TileInstance_t> instances{}; // in the order of their paths
    std::vector<TileNameChoice_t> nameChoices{};
    bool operator==(const TileInstanceList_t&) const = default;

    // Whatever the places inside of the tile are, which follow from the rest.
    bool HasSameChoices(const TileInstanceList_t& other) const;

    // As maps keep them. What can't be read is left out.
    std::vector<int> WriteInstancePaths() const;
    std::vector<int> WriteNameChoices() const;
    void ReadInstancePaths(std::span<const int> words);
    void ReadNameChoices(std::span<const int> words);
};

// What a place asks of the proxies in its tile.
struct TilePlace_t {
    std::vector<TilePropertyRecord_t> properties;
    int rotation = 0; // quarter turns of the tile
    bool isMirrored = false;
};

// The choices of the previous list are made again where they can be.
TileInstanceList_t BuildTileInstanceList(CMapNode& tile, const TilePlace_t& place,
                                         const TileInstanceList_t& previous = {},
                                         CUniformRandomStreamImpl* random = nullptr); // null: other ones each time
// Stands in for choices that can't be made again, as long as nobody has chosen anew: every copy of the map shows the
// same at this place of the node.
CUniformRandomStreamImpl MakeTileStream(const CMapNode& node, int place);

// Lists of all places of a grid stand in one array, each after its length.
void AppendRun(std::vector<int>& runs, std::span<const int> run);
std::vector<std::span<const int>> SplitRuns(std::span<const int> runs, size_t count); // empty when they aren't `count`
