#pragma once
// Keeps the cloth of a model at the bones that hold it.

#include "iface/physics.h"
#include "mapdoc/buildrecords.h"

class CModel;

// The model stands there, with these bones posed in it. What the cloth moves itself only goes to its bones when it
// begins anew.
void SyncClothState(IPhysicsCloth& cloth, const CModel& model, const CTransform& place, const Vector& scale,
                    std::span<const MapBone_t> bones, bool beginsAnew);
