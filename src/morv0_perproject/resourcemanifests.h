#pragma once
// The resources that our code names, as the host learns of them. It loads them while the module is connected.

#include "iface/resourcemanifest.h"

#include <cstdint>
#include <string_view>

// Exported: the manifests from the `first` on, at most `maxCount`. Returns how many there were.
extern "C" [[gnu::visibility("default")]] int GetResourceManifestCount();
extern "C" [[gnu::visibility("default")]] int GetResourceManifests(int first, ResourceManifest_t** out,
                                                                   uint64_t maxCount);

// Registers those that aren't registered yet, at each connect and reconnect; and withdraws them all.
void ConnectResourceManifests();
void DisconnectResourceManifests();

// What the host loaded for a resource of the manifests; null before it has done so, and for any other name.
void* GetManifestResource(std::string_view name);
