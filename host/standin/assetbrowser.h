#pragma once
// A list of the workspace's assets.

#include "iface/assetbrowser.h"

#include <memory>

class StandInHost;

// In the module standin_ui: programs without windows leave it out, and the host then has no such service.
[[gnu::weak]] std::shared_ptr<IAssetBrowserSystem> MakeAssetBrowserSystem(StandInHost& host);
