#pragma once
// What moves, turns or changes all bones of an animation.

#include "animframes/animframes.h"

struct CScaleAndMirrorSettings;

// Between placing bones in the model and placing them relative to their parents. Nothing happens when it is so already.
void ConvertToModelSpace(CAnimFrameData& animation);
void ConvertToLocalSpace(CAnimFrameData& animation);

// Makes every stream relative to a frame of the reference, found by type and name; streams without a match stay. Beyond
// its frames the nearest one counts. False, and nothing changes, when bones of either are placed in the model.
bool SubtractFrame(CAnimFrameData& animation, const CAnimFrameData& reference, int frame);
// The same with each frame of the reference for that of its number.
bool SubtractFrames(CAnimFrameData& animation, const CAnimFrameData& reference);

// Moves and turns the whole animation. Root bones with SKIP_IN_WHOLE_TRANSFORMS stay, unless bones are placed in the
// model.
void TransformRootBones(CAnimFrameData& animation, const CTransform& transform);
// Scales and mirrors the animation as the skeleton is. Leaves out bones with SKIP_IN_WHOLE_TRANSFORMS.
void TransformBones(CAnimFrameData& animation, const CScaleAndMirrorSettings& settings);
