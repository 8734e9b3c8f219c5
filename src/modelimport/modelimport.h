#pragma once
// Imports scene files into model documents: element files (dmx), FBX, SMD and Alembic.
//
//     const CModelDocCompileSource source(GetMeshFileLoader(), "models/crate.fbx", MODELDOC_LOAD_MESHES, &errors);
//     if (const CModelDoc* scene = source.GetDocument()) …

#include "iface/modeldocutils.h"

// The host's loader, or ours when the host has none.
IModelDocMeshFileLoader& GetMeshFileLoader();
// Ours, which several threads may use at once.
IModelDocMeshFileLoader& GetOwnMeshFileLoader();
