#pragma once
// Turns the nodes of a cloth, which are only points, into the transforms of what hangs on them.
//
// Each node has a control, and further controls are tied to others. Bones of the model follow the controls. Where a
// node turns follows from its neighbours: those of its surface or its rope, or the nodes around it.

#include "modeldata/clothmodel.h"

#include <span>

// `in` and `out` have an entry for each control of the cloth (m_InitPose), in model space. `in` tells where the nodes
// are; controls that are tied to others are moved there first. What the cloth doesn't decide stays as it is in `out`.
void ReconstructClothControls(const PhysFeModelDesc_t& cloth, float scale, std::span<CTransform> in,
                              std::span<CTransform> out);
