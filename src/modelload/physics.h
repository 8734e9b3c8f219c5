#pragma once
// The bodies and joints of a loaded model.

#include "modeldata/physicsaggregate.h"

class CBoneList;
class CModelDoc;
class CModelDocErrorList;

// A part for each bone that has shapes, and the joints between them. Parts are numbered as the bones are, and that of
// shapes without a bone comes first. Hulls and meshes are made by the host's physics: without it, parts have none.
void AddPhysics(const CModelDoc& document, const CBoneList& bones, KPhysXAggregateData_t& physics,
                CModelDocErrorList& errors);
