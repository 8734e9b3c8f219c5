/*
 * Creates a property in the file of the given tile set and adds it to that set; the order of the
 * values matters, as the first one is the default.
 */
#pragma once
// For tests with tiles: properties that these may have.

#include "mapdoc/tiles/tileset.h"

inline CTileSetProperty& AddTileProperty(CMapTileSet& set, const char* name, std::initializer_list<const char*> values,
                                         int components = TILE_WHOLE) {
    auto* property = g_pDataModel->CreateElement<CTileSetProperty>(name, set.GetFileId());
    for (const char* value : values) property->m_Values.AddToTail(g_pDataModel->GetSymbol(value));
    property->m_nComponentTypeFlags = components;
    set.m_Properties.AddToTail(property->GetHandle());
    return *property;
}
