#pragma once
// The animations of a loaded model.

#include "modeldata/model.h"

class CBoneList;
class CModelDoc;
class CModelDocAnimCrossfade;
class CModelDocErrorList;

// Gives a crossfade the frames that it has when it plays, but for its markup. Others may be made of them.
void BlendCrossfade(CModelDocAnimCrossfade& crossfade);

// What the animations change in the model's materials.
void AddMaterialAttributes(const CModelDoc& document, CModel& model, PermModelData_t& data);

// Gives the model, which has its bones, its pose parameters and a sequence for each animation, in the order that the
// document asks for.
void AddSequences(const CModelDoc& document, const CBoneList& bones, CModel& model, CModelDocErrorList& errors);
