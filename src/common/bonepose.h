#pragma once
// Makes a pose whole of which only some bones are known.

#include "mathlib/transform.h"

#include <functional>
#include <span>
#include <vector>

// What a model's cloth has to do with its bones. There is an entry for each node of the cloth.
struct ClothPose_t {
    std::span<const int> m_Bones;           // the bone that the node follows, or -1
    std::span<const CTransform> m_Defaults; // where a node without a bone stands
    int m_nFirstDriving = 0;                // from this node on, they move their bones
    // Finds where the nodes hang. `out` begins as a copy of `in`.
    std::function<void(std::span<const CTransform> in, std::span<CTransform> out)> m_Evaluate;
};

// Bones that cloth moves hang as it does, and all others keep their place below their parents. `isPosed` says which
// bones are known, none without it, and is set for those that are completed. A bone's parent, -1 for a root, comes
// before it. Transforms are in model space; `root` is the parent of the roots. False, and nothing changed, without
// cloth.
bool CompleteBonePose(const ClothPose_t* cloth, std::span<const int> parents, const CTransform& root,
                      std::span<CTransform> bones, std::vector<bool>* isPosed = nullptr);
