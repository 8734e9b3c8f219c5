#pragma once
// The physics library: collision shapes, and what it knows of models. Nothing falls in this host.

#include "iface/physics.h"

#include <memory>

class StandInHost;

// In the module standin_physics: programs that have no models leave it out, and the host then has no such service.
[[gnu::weak]] std::shared_ptr<IPhysics2Interface> MakePhysics(StandInHost& host);
