/*
 * Keeps the settings as one list of rows, which a macro passed in as ROW turns into code. The list
 * is expanded here by CONVARS and in the source file by CONVAR_TABLE, so a row added, renamed or
 * removed changes both together and can't be forgotten in one of them. A row gives the type, the
 * name and the default, and may end with a help text.
 */
#pragma once
// The console variables of maps.

#include "morv0_perproject/convar.h"

// Some are there only for the configurations that set them.
#define MAP_CONVARS(ROW)                                                                                               \
    ROW(bool, tolmer_draw_bounds, false)                                                                               \
    ROW(bool, tolmer_draw_dirty_bounds, false)                                                                         \
    ROW(float, tolmer_tile_border_size, 16)                                                                            \
    ROW(bool, tolmer_bevel_leave_edges, false)                                                                         \
    ROW(bool, tolmer_face_debug_info, false)                                                                           \
    ROW(bool, tolmer_parallel_terrain_update, false)                                                                   \
    ROW(bool, tolmer_world_trace_multisample, true)                                                                    \
    ROW(bool, tolmer_world_trace_pack_rays, false)                                                                     \
    ROW(bool, tolmer_render_model_bounding_spheres, false)                                                             \
    ROW(bool, tolmer_show_light_truncation_error, false)                                                               \
    ROW(int32_t, tolmer_raytrace_debug_draw, 0, "Draw ray tracing environment debug visualization in Tolmer")          \
    ROW(bool, tolmer_isosurface_subtract, false)                                                                       \
    ROW(int32_t, tolmer_nav_attrib_color, 60)                                                                          \
    ROW(int32_t, tolmer_vis_opacity, 32)                                                                               \
    ROW(bool, tolmer_draw_model_raytrace_data, false)                                                                  \
    ROW(bool, tolmer_draw_model_skeleton, false)                                                                       \
    ROW(bool, tolmer_overlay_draw_projection_triangles, false)                                                         \
    ROW(bool, tolmer_draw_overlay_triangles_in_box, false)
// MAP_CONVARS goes in by name, without arguments, so that CONVARS can supply a ROW of its own.
// Such a ROW must accept three arguments as well as four: tolmer_vis_opacity has int32_t, its name
// and 32, while tolmer_raytrace_debug_draw adds a text.
CONVARS(MAP_CONVARS)
