#pragma once
// What the geometry of a node is, by which rays through the map leave it out: RayTracingEnvironment::m_nFlags.

#include <cstdint>

enum MapRayFlags_t : uint32_t {
    MAPRAY_BAKED_ON_BOTH_SIDES = 0x2,
    MAPRAY_DETAIL = 0x8,
    MAPRAY_OCCLUDER = MAPRAY_DETAIL, // a mesh
    MAPRAY_HIDDEN = 0x20,
    MAPRAY_NOT_IN_LOW_QUALITY = 0x80,
    MAPRAY_NO_BAKED_SHADOWS = 0x2000,
    MAPRAY_OF_ENTITY = 0x4000,
    MAPRAY_NO_SHADOWS = 0xA000,
    MAPRAY_IN_TILE_SET = 0x1000000,
    MAPRAY_DRAGGED = 0x2000000, // with a transform state of 1; the next bit is for 2
    MAPRAY_MODEL = 0x8000000,
};
