#pragma once
// Bounds of a model that its author gives, instead of those of its hulls and meshes.

#include "mathlib/decl_types.h"
#include "modeldoc/placement.h"

class CModelDocBounds : public CModelDocNode {
public:
    FIELDS(CModelDocBounds)
    FIELD(Vector, m_vMinBounds, Vector(-1, -1, 0), .key = "mins", .label = "Bounds Mins")
    FIELD(Vector, m_vMaxBounds, Vector(1, 1, 1), .key = "maxs", .label = "Bounds Maxs")
    END_FIELDS

    void CreateHelpers(IModelDocHelperFactory& factory) override;
    ModelDocPlaces_t GetPlaces() override { return {.m_Points = {&m_vMinBounds, &m_vMaxBounds}, .m_bIsBox = true}; }
};
