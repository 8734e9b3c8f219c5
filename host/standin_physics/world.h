#pragma once

#include "iface/physics.h"

// Everything falls, collides and comes to rest the same way each time.
std::unique_ptr<IPhysicsWorld> MakePhysicsWorld();
