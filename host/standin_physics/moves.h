#pragma once
// What happens around a floor, a table or a shelf that its owner moves: what lies on it goes along, and what stands in
// its way is pushed, each with what lies or hangs on it.

#include <BulletDynamics/Dynamics/btDynamicsWorld.h>

// Before the bodies are updated.
void MoveOthersAlong(btDynamicsWorld& world);
