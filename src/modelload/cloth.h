#pragma once
// The cloth of a loaded model.

#include "modeldata/clothmodel.h"

class CBoneList;
class CModelDoc;
class CModelDocErrorList;

// Nodes with what joins them and what they collide with: of cloth nodes, chains of bones, and shapes. A node that
// stands for a bone has its name. Null when the document has no cloth.
//
// Packed forms, surfaces and effects are the physics library's own, and stay empty.
std::unique_ptr<PhysFeModelDesc_t> MakeCloth(const CModelDoc& document, const CBoneList& bones,
                                             CModelDocErrorList& errors);
