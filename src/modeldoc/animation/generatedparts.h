#pragma once
// What the nodes of generators.h make animations of.

#include "modeldoc/animation/animationfiles.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/layers.h"
#include "modeldoc/animation/motion.h"
#include "modeldoc/compile.h"
#include "modeldoc/folders.h"

class KeyValues;

// A new node below another one, whose members may be changed as long as nobody else knows it. Null, and an error, when
// the document can't have it; so it is with all functions here.
template <class Node> Node* AddPart(ModelDocCompileExpansion& out, CModelDocNode& parent, const char* name = "") {
    auto* node = out.Create<Node>(parent, name, &parent);
    if (node) node->MarkModified();
    return node;
}

// Frames of a file as an animation that only others play.
CModelDocAnimFile* AddHiddenFile(ModelDocCompileExpansion& out, CModelDocNode& folder, const char* name,
                                 const CUtlString& file, int start, int end);

// Markup of such a part.
CModelDocNode* AddSubtraction(ModelDocCompileExpansion& out, CModelDocAnimFile& part,
                              const CModelDocAnimFile& reference); // of its first frame
CModelDocNode* AddSplineDelta(ModelDocCompileExpansion& out, CModelDocAnimFile& part);
CModelDocNode* AddAutoCycle(ModelDocCompileExpansion& out, CModelDocAnimFile& part);
CModelDocNode* AddSmoothLoop(ModelDocCompileExpansion& out, CModelDocAnimFile& part);

struct BlendRange_t {
    int start, peak, tail, end;
    bool isSpline = false, isCrossfade = false;
};
CModelDocNode* AddBlendLayer(ModelDocCompileExpansion& out, CModelDocEmptyAnim& animation,
                             const CModelDocAnimFile& part, const BlendRange_t& range);
bool AddFootLock(ModelDocCompileExpansion& out, CModelDocEmptyAnim& animation, const char* ikChain);
CModelDocNode* AddGesturonKeys(ModelDocCompileExpansion& out, CModelDocEmptyAnim& animation,
                               const KeyValues& keys); // for the facial-animation tool

// The frames of the only animation in the file; nothing, with a message, when it can't be read.
std::optional<int> CountFramesOfFile(IModelDocMeshFileLoader& context, const CUtlString& file,
                                     CModelDocErrorList& errors);

// What all generators answer the host and ask the user about their file.
int ReferToAnimationFile(const CUtlString& name, CUtlString* out);
void AddAnimationFileWizardStep(CUtlVector<ModelDocWizardStep_t>& steps);
