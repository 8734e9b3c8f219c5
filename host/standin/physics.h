#pragma once
// The physics library: collision shapes, what it knows of models, and worlds in which bodies fall.

#include "iface/physics.h"

#include <memory>

class StandInHost;

// In the module standin_physics: programs that have no models leave it out, and the host then has no such service.
[[gnu::weak]] std::shared_ptr<IPhysics2Interface> MakePhysics(StandInHost& host);
