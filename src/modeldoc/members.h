#pragma once
// The declared members of nodes, in documents and in copies.

#include "modeldoc/node.h"

// To and from the context's current table. What it lacks gets the default of the node's type.
void SaveModelNodeMembers(const CModelDocNode& node, CKV3TransferSaveContext& context);
void LoadModelNodeMembers(CModelDocNode& node, CKV3TransferLoadContext& context);
bool HasDefaultMembers(const CModelDocNode& node);

// Copies what both types declare. Returns what has to be marked dirty.
uint32_t CopyModelNodeMembers(CModelDocNode& to, const CModelDocNode& from);
