#pragma once
// Keeps the values of console variables.

#include "iface/cvar.h"

#include <memory>

class StandInHost;

std::shared_ptr<IEngineCVar> MakeEngineCVar(StandInHost& host);
