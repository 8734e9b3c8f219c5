#pragma once
// The meshes, bones and animations that nodes of a document stand for.

#include "modeldoc/compile.h"

// Makes them in the document, which has to be a copy, and disables what they stand for. When nodes are asked is a
// column of their types (ModelDocStage_t). False when a file for the shape of the model can't be used: the last error
// is its own. Other errors tell what the model lacks. `path` is that of the model; files that it is made of join the
// dependencies.
bool ExpandNodes(CModelDoc& document, const char* path, IModelDocMeshFileLoader& files,
                 CUtlVector<CUtlString>& dependencies, CModelDocErrorList& errors);
