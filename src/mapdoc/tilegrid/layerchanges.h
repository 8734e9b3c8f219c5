#pragma once
// What differs between two layers, and how one follows another.

#include "mapdoc/tilegrid/layer.h"

struct LayerChanges_t {
    std::vector<bool> cells;   // other tiles may fit
    std::vector<bool> objects; // of all object points
    std::vector<bool> paint;   // of cells
    bool Any() const;
};
LayerChanges_t MarkAll(const TileGridLayer_t& layer);
// For layers of the same size.
LayerChanges_t CompareLayers(const TileGridLayer_t& from, const TileGridLayer_t& to);

// The ground and its objects become those of the base map's layer. Painting, materials and kinds of paths stay. False
// when nothing has changed that one sees.
bool FollowBaseLayer(TileGridLayer_t& layer, const TileGridLayer_t& base);

// The numbers in the layer follow what the tile set map calls its materials, paths and types of objects now. Where
// `names` has none, nothing is known, and all stays.
void FollowTileSetNames(TileGridLayer_t& layer, int tileSetMap, const TileSetMapInfo_t& names);
bool HasTileSetNames(const TileGridLayer_t& layer, int tileSetMap, const TileSetMapInfo_t& names); // nothing to do

// Drops the names that no type refers to, except the first one, and numbers the types anew.
void CompactTypeList(std::vector<CUtlString>& names, std::span<uint8_t* const> types);
// Adds those that are missing. Types are bytes, so that there can't be more than 256.
void AddTypeNames(std::vector<CUtlString>& names, std::span<const CUtlString> added);
// By the name of what a number stood for: 0 when it is gone.
uint8_t RemapByName(uint8_t index, std::span<const CUtlString> from, std::span<const CUtlString> to);
