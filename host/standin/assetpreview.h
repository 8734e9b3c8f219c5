#pragma once
// Pictures of assets: the image itself, or the icon of its type.

#include "iface/assetpreview.h"

#include <memory>

class StandInHost;

// In the module standin_ui: programs without windows leave it out, and the host then has no such service.
[[gnu::weak]] std::shared_ptr<IAssetPreviewSystem> MakeAssetPreviewSystem(StandInHost& host);
