#pragma once
// Assets as a scan of the mods' folders finds them. References are found by looking for asset names in the files.

#include "iface/assetsystem.h"

#include <memory>

class StandInHost;

std::shared_ptr<IAssetSystem> MakeAssetSystem(StandInHost& host);
