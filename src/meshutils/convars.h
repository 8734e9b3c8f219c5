#pragma once
// The console variables of the mesh utilities.

#include "morv0_perproject/convar.h"

// The first three belong to whoever computes the curvature of a mesh.
#define MESH_UTILS_CONVARS(ROW)                                                                                        \
    ROW(bool, mesh_calculate_curvature_smooth_invert, false, "", 0x6000)                                               \
    ROW(int32_t, mesh_calculate_curvature_smooth_pass_count, 3, "", 0x6000)                                            \
    ROW(float, mesh_calculate_curvature_smooth_weight, 1.0f, "", 0x6000)                                               \
    ROW(float, tolmer_isosurface_merge_tolerance, 1e-7f, nullptr, 0x2000)                                              \
    ROW(float, tolmer_isosurface_sample_offset, 0.0001f, nullptr, 0x2000)                                              \
    ROW(bool, tolmer_isosurface_remove_interior, true, nullptr, 0x2000)
CONVARS(MESH_UTILS_CONVARS)

// The default until the host knows the variable.
template <class T> T GetValueOrDefault(const ConVar<T>& variable) {
    return variable.IsRegistered() ? variable.Get() : variable.m_Default;
}
