#pragma once
// The morphs of a loaded model: what people move, and how the shapes of its meshes follow.

#include "modeldata/morphset.h"

class CModelDoc;
class CModelDocErrorList;

// Controllers in the order of the document's controls, two for each stereo control. Null when there are none.
CSmartPtr<CMorphSetData> MakeMorphSet(const CModelDoc& document, CModelDocErrorList& errors);
