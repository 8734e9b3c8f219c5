#pragma once
// The tree that finds the instances near a ray: boxes around boxes around instances.

#include "raytrace/raytrace.h"

struct RayTracingInstanceNode_t {
    Vector mins, maxs;
    int second = 0;                                 // the other child, while the first one comes next; 0 for a leaf
    const RayTracingInstance_t* instance = nullptr; // of a leaf
};

std::vector<RayTracingInstanceNode_t>
BuildInstanceTree(const CUtlVector<std::unique_ptr<RayTracingInstance_t>>& instances);
