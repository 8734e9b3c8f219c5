// Animations with exactly the streams that a model has.

#include "meshprocessing/bonelist.h"
#include "modeldoc/animation/animation.h"
#include "modeldoc/animation/materialattributes.h"
#include "modeldoc/animation/morphs.h"
#include "modeldoc/constraints/specialbones.h"

#include <algorithm>
#include <map>

template <class Node>
static CUtlVector<Node*> GetNodesBelow(const CModelDoc* document, const char* list, uint32_t findFlags = 0) {
    // A missing document or list gives an empty result, so callers can loop without a check. The
    // children may be at any depth, and without flags no filter is asked for.
    const CModelDocNode* singleton = document ? document->FindSingletonNode(list) : nullptr;
    return singleton ? singleton->GetChildrenOfType<Node>(ModelDocDepth::All, findFlags) : CUtlVector<Node*>();
}

// --- Bones ----------------------------------------------------------------------------------------------

// Where a bone is in each frame when it doesn't move relative to its parent.
static CUtlVector<CTransform> GetRestingFrames(const CAnimFrameData& frames, int parentStream,
                                               const CTransform& relativeToParent, const CTransform& inModel) {
    // Relative to the parent, a resting bone has the same value in every frame. In model space it
    // has to follow its parent, which the rest of the function works out.
    if (!frames.m_bModelSpace) return CUtlVector<CTransform>(frames.GetFrameCount(), relativeToParent);
    // The model transform is the start value and stays wherever the parent supplies no frames, as
    // for a root bone.
    CUtlVector<CTransform> values(frames.GetFrameCount(), inModel);
    const std::span<const CTransform> parent = frames.GetStream(parentStream).GetValues<CTransform>();
    // With a parent at x = 10 in this frame and an offset of 2 along x, without rotation or scale,
    // the bone is at 12.
    for (size_t i = 0; i < parent.size(); ++i) values[i] = ConcatCTransforms(parent[i], relativeToParent);
    return values;
}

static void PinToBindPose(std::span<CTransform> values, std::span<const CTransform> bindPose,
                          const CModelDocBoneMarkup& markup) {
    // The three flags are independent, so a bone can keep its rotation while its position is
    // pinned. bindPose needs an entry for each frame in values.
    for (size_t i = 0; i < values.size(); ++i) {
        if (markup.m_bIgnoreTranslation) values[i].position = bindPose[i].position;
        if (markup.m_bIgnoreRotation) values[i].orientation = bindPose[i].orientation;
        if (markup.m_bIgnoreScale) values[i].scale = bindPose[i].scale;
    }
}

// Gives frames one stream for each distinct bone of the skeleton and returns how many were added.
// The values come from the source if it animates the bone, and from the resting pose otherwise. A
// parent has to come before its children in the skeleton, because its finished stream is looked up
// and read for them.
static int AddBones(const CModelDocAnim& source, const CBoneList& skeleton, CAnimFrameData& frames,
                    CModelDocErrorList& errors) {
    // The first of several counts.
    std::map<std::string_view, const CModelDocBone*, NoCaseLess> bones;
    // The keys are views of strings that the nodes own, so the nodes must not be renamed or
    // removed while the maps are in use. Lookups ignore case. Disabled bones are left out.
    for (const auto* bone : GetNodesBelow<CModelDocBone>(source.GetDocument(), "Skeleton", FIND_ENABLED))
        bones.try_emplace(bone->GetName(), bone);
    std::map<std::string_view, const CModelDocBoneMarkup*, NoCaseLess> markups;
    for (const auto* markup : GetNodesBelow<CModelDocBoneMarkup>(source.GetDocument(), "BoneMarkupList"))
        markups.try_emplace(markup->m_TargetBone, markup);

    int count = 0;
    for (int i = 0; i < skeleton.Count(); ++i) {
        const CBoneList::Bone_t& bone = skeleton[i];
        const char* parentName = bone.parent >= 0 ? skeleton[bone.parent].name.Get() : "";
        // -1 stands for no parent. A parent that is named but has no stream is an error, yet the
        // loop goes on so that further bones are reported too.
        const int parent = *parentName ? frames.FindStream(parentName, MeshStreamType::Transform) : -1;
        if (*parentName && parent < 0)
            errors.ReportError(
                &source, "Cannot Find Bone Parent Stream For Bone :: %s, Parent :: %s", bone.name.Get(), parentName);
        const int index = frames.AddStream(bone.name, MeshStreamType::Transform);
        // A negative index means that the name is already taken. The first stream stays, and the
        // repeated bone isn't counted.
        if (index < 0) {
            errors.ReportWarning(&source, "Ignoring duplicate bone anim channel :: %s", bone.name.Get());
            continue;
        }
        ++count;
        frames.SetStreamParent(index, parent);
        CAnimFrameStream& stream = frames.GetStream(index);
        const std::span<CTransform> values = stream.GetValues<CTransform>();
        // Built only on demand, as many bones may need no resting pose. It reads the parent's
        // stream in the result, so a parent that was pinned is followed at its new place.
        const auto bindPose = [&] {
            return GetRestingFrames(frames, parent, bone.transform, skeleton.GetModelTransform(i));
        };

        if (const int own = source.m_Frames.FindStream(bone.name, MeshStreamType::Transform); own >= 0) {
            stream.CopyValuesFrom(0, source.m_Frames.GetStream(own));
            // What hangs on a pinned bone goes along.
            const int before = parent < 0 ? -1 : source.m_Frames.FindStream(parentName, MeshStreamType::Transform);
            // Needed only in model space, since values relative to the parent follow it by
            // themselves. It is skipped if the source has no stream for the parent.
            if (frames.m_bModelSpace && before >= 0) {
                const std::span<const CTransform> from = source.m_Frames.GetStream(before).GetValues<CTransform>();
                const std::span<const CTransform> to = frames.GetStream(parent).GetValues<CTransform>();
                // The old parent is taken off and the new one put on. If pinning moved the parent
                // from x = 10 to 7, a bone at 12 is 2 from it and lands at 9. Frames in which the
                // parent hasn't changed are left alone, which spares them rounding errors.
                for (size_t f = 0; f < values.size(); ++f)
                    if (!(from[f] == to[f]))
                        values[f] = ConcatCTransforms(to[f], ConcatCTransforms(InvertCTransform(from[f]), values[f]));
            }
            // Comes after the correction for the parent, which would otherwise shift the
            // components pinned here.
            if (const auto markup = markups.find(bone.name); markup != markups.end())
                PinToBindPose(values, bindPose(), *markup->second);
            continue;
        }
        // The source doesn't animate this bone. If the document has no such node either, that is
        // an error, but the stream still gets its resting values below.
        const auto node = bones.find(bone.name);
        if (node == bones.end())
            errors.ReportError(&source, "No bone named :: %s in modeldoc, CSkeletonpose mismatch?", bone.name.Get());
        else if (node->second->IsExactClass("DriverBone"))
            stream.m_nAnimFlags = CAnimFrameStream::SKIP_IN_WHOLE_TRANSFORMS;
        // Animations that are added to others have nothing to add here.
        std::ranges::copy(frames.m_bAuxiliary ? GetRestingFrames(frames, parent, {}, {}) : bindPose(), values.begin());
    }
    return count;
}

// --- Everything else ------------------------------------------------------------------------------------

static int AddMorphs(const CModelDocAnim& source, CAnimFrameData& frames, CModelDocErrorList& errors) {
    // A control that the source doesn't animate still gets a stream and is counted, but no values
    // are copied into it.
    int count = 0;
    for (const auto* control : GetNodesBelow<CModelDocMorphControl>(source.GetDocument(), "MorphControlList")) {
        const int index = frames.AddStream(control->GetName(), MeshStreamType::Morph);
        if (index < 0) {
            errors.ReportWarning(&source, "Ignoring duplicate morph anim channel :: %s", control->GetName());
            continue;
        }
        ++count;
        if (const int own = source.m_Frames.FindStream(control->GetName(), MeshStreamType::Morph); own >= 0)
            frames.GetStream(index).CopyValuesFrom(0, source.m_Frames.GetStream(own));
    }
    return count;
}

// Each animation has those of all animations, so that the game can blend them.
static int AddUserAnimations(const CModelDocAnim& source, CAnimFrameData& frames) {
    CUtlVector<CModelDocNode*> nodes;
    // Searches the whole document and not just the children of the source.
    if (source.GetDocument()) source.GetDocument()->FindNodesOfClass("AnimMarkupUserAnimation", &nodes);
    CUtlVector<CUtlString> names;
    int count = 0;
    for (const CModelDocNode* node : nodes) {
        dynamic_cast<const CModelDocAnimMarkupUserAnimation&>(*node).GetUserAnimationChannelNames(names);
        // A name that already has a stream gives a negative index and adds 0, so a channel shared
        // by two animations counts once.
        for (const CUtlString& name : names) count += frames.AddStream(name, MeshStreamType::UserAnimationFloat) >= 0;
    }
    // Has to follow the loop, so that the streams of all channels exist when the source's own user
    // animations are applied.
    ApplyUserAnimations(source, frames);
    return count;
}

// Makes a copy of this animation in the target whose streams are set by the skeleton, the morph
// controls and the user animations of the document, not by what the source happens to have.
// Returns null, after an error, only if the copy can't be created; the problems found while adding
// streams are just reported.
CModelDocAnim* CModelDocAnim::CreateFilteredAnim(const char* name, const CBoneList* skeleton, CModelDoc& target,
                                                 CModelDocErrorList& errors, AnimStreamCounts_t* counts) {
    auto* animation = target.Create<CModelDocAnim>(name);
    if (!animation) return errors.ReportError(this, "Couldn't create filtered anim"), nullptr;
    // Takes over settings without the source's streams, which the Add functions then build.
    // AddBones relies on the settings for model space and auxiliary animations.
    animation->CopyFromAnim(*this, 0, CAnimFrameData::COPY_SETTINGS);
    CAnimFrameData& frames = animation->m_Frames;
    // Comes before any stream is added, because the resting frames take their length from this
    // count.
    frames.SetFrameCount(m_Frames.GetFrameCount());
    // Initializers in braces run in the order written, so bones come first, then morphs, then user
    // animations. A null skeleton adds no bones and counts as 0.
    const AnimStreamCounts_t added{.bones = skeleton ? AddBones(*this, *skeleton, frames, errors) : 0,
                                   .morphs = AddMorphs(*this, frames, errors),
                                   .userAnimations = AddUserAnimations(*this, frames)};
    if (counts) *counts = added;
    return animation;
}
