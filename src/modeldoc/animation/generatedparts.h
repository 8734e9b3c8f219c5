#pragma once
// What the nodes of generators.h make animations of.

#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/layers.h"
#include "modeldoc/animation/motion.h"
#include "modeldoc/folders.h"

class KeyValues;

// A new node below another one. Its members may be changed as long as nobody else knows it.
template <class Node> Node& AddPart(CModelDocNode& parent, const char* name = "") {
    auto* node = parent.GetDocument()->Create<Node>(name, &parent);
    node->MarkModified();
    return *node;
}

// Frames of a file as an animation that only others play.
CModelDocAnimFile& AddHiddenFile(CModelDocNode& folder, const char* name, const CUtlString& file, int start, int end);

// Markup of such a part.
void AddSubtraction(CModelDocAnimFile& part, const CModelDocAnimFile& reference); // of its first frame
void AddSplineDelta(CModelDocAnimFile& part);
void AddAutoCycle(CModelDocAnimFile& part);
void AddSmoothLoop(CModelDocAnimFile& part);

struct BlendRange_t {
    int start, peak, tail, end;
    bool isSpline = false, isCrossfade = false;
};
void AddBlendLayer(CModelDocEmptyAnim& animation, const CModelDocAnimFile& part, const BlendRange_t& range);
void AddFootLock(CModelDocEmptyAnim& animation, const char* ikChain);
void AddGesturonKeys(CModelDocEmptyAnim& animation, const KeyValues& keys); // for the facial-animation tool

// The frames of the only animation in the file; nothing, with a message, when it can't be read.
std::optional<int> CountFramesOfFile(IModelDocCompileContext& context, const CUtlString& file,
                                     CModelDocErrorList& errors);

// What all generators answer the host and ask the user about their file.
int ReferToAnimationFile(const CUtlString& name, CUtlString* out);
void AskForAnimationFile(KeyValues3& prompts);
