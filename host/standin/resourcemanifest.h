#pragma once
// Keeps the registered manifests.

#include "iface/resourcemanifest.h"

#include <memory>

class StandInHost;

std::shared_ptr<IResourceManifestRegistry> MakeResourceManifestRegistry(StandInHost& host);
