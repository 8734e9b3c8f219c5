#pragma once
// The declared members of nodes, in documents and in copies.

#include "modeldoc/node.h"

// By code, files and copies: see toolattr/writemember.h. The object is the node as the class that declares the member.
bool WriteModelNodeMember(CModelDocNode& node, const FieldInfo& field, void* object, void* value);

// To and from the context's current table. What it lacks gets the default of the node's type.
void SaveModelNodeMembers(const CModelDocNode& node, CKV3TransferSaveContext& context);
std::string GetModelNodeMembersText(const CModelDocNode& node); // with the exact values
void LoadModelNodeMembers(CModelDocNode& node, CKV3TransferLoadContext& context);
bool HasDefaultMembers(const CModelDocNode& node);
// Brings members within their limits that were changed directly.
void LimitModelNodeMembers(CModelDocNode& node);

// Copies what both types declare.
void CopyModelNodeMembers(CModelDocNode& to, const CModelDocNode& from);
