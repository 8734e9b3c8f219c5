#pragma once
// Makes a pose whole of which only some bones are known.

#include "modeldata/model.h"

// Bones that the model's cloth moves hang as it does, and all others keep their place below their parents. `isPosed`
// says which bones are known, none without it, and is set for those that are completed. Transforms are in model space;
// `root` is the parent of the roots. False, and nothing changed, for a model without cloth.
bool CompleteBonePose(const CModel& model, const CTransform& root, std::span<CTransform> bones,
                      std::vector<bool>* isPosed = nullptr);
