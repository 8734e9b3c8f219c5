#pragma once
// Loads compiled resources from the mods' game folders.

#include "iface/resourcesystem.h"

#include <memory>

class StandInHost;

std::shared_ptr<IResourceSystem> MakeResourceSystem(StandInHost& host);
std::shared_ptr<IResourceHandleUtils> MakeResourceHandleUtils(StandInHost& host);
