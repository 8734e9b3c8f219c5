#pragma once
// The hand that VR input poses: 31 bones, the same for every model.
//
// Bone 0 is the root and bone 1 the wrist. On that hang the thumb (2 to 5) and the fingers from index to little finger,
// five bones each. Bones 26 to 30, on the root, are again where the last joint of each finger is.

#include "mathlib/transform.h"

#include <span>

inline constexpr int kHandBones = 31;

int GetHandBoneParent(int bone); // -1 for the root
std::span<const int> GetHandBoneChildren(int bone);

// A relaxed hand, relative to its root. Hand 0 is the left one.
std::span<const CTransform> GetHandReferencePose(int hand);
CTransform GetHandBoneLocalTransform(int hand, int bone); // relative to the parent bone
