#include "modelload/sequences.h"

#include "animframes/bonespaces.h"
#include "animgraph/bonesetup.h"
#include "modeldata/activities.h"
#include "modeldoc/animation/animevents.h"
#include "modeldoc/animation/animsettings.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/weightlist.h"
#include "modeldoc/meshnodes/skeletons.h"
#include "modelload/clips.h"
#include "modelload/framemarkup.h"

#include <algorithm>

namespace {

using Animations = CUtlVector<CModelDocAnim*>;

// Those that "AnimOrder" names come first.
Animations GetAnimationsInOrder(const CModelDoc& document) {
    const CModelDocNode& root = *document.GetRootNode();
    Animations animations = root.GetChildrenOfType<CModelDocAnim>(ModelDocDepth::All, FIND_ENABLED);
    auto next = animations.begin();
    for (const auto* order : root.GetChildrenOfType<CModelDocAnimOrder>(ModelDocDepth::All, FIND_ENABLED))
        for (const CUtlString& name : order->m_animOrder) {
            const auto found = std::find_if(next, animations.end(), [&](const CModelDocAnim* animation) {
                return K_stricmp_fast(animation->GetName(), name.c_str()) == 0;
            });
            if (found != animations.end()) std::rotate(next, found, found + 1), ++next;
        }
    return animations;
}

// Makes animations in the target that have a stream for each bone.
void CompleteAnimations(Animations animations, const CBoneList& bones, CModelDoc& target, CModelDocErrorList& errors) {
    // Crossfades look for the animations that they blend.
    std::ranges::stable_partition(
        animations, [](const auto* animation) { return !dynamic_cast<const CModelDocAnimCrossfade*>(animation); });
    Animations complete;
    for (CModelDocAnim* animation : animations)
        if (auto* made = animation->CreateFilteredAnim(animation->GetName(), &bones, target, errors, nullptr))
            complete.push_back(made);
    for (CModelDocAnim* animation : complete) animation->FinishFilteredAnim(1);
    for (CModelDocAnim* animation : complete) ConvertToLocalSpace(animation->m_Frames);
}

void ReportMissing(const CModelDoc& document, CModelDocErrorList& errors) {
    for (const auto* node :
         document.GetRootNode()->GetChildrenOfType<CModelDocAnimBase>(ModelDocDepth::All, FIND_ENABLED))
        if (!dynamic_cast<const CModelDocAnim*>(node))
            errors.ReportWarning(
                node, "%s \"%s\" doesn't become part of loaded models yet", node->GetTypeName(), node->GetName());
}

template <class Node> CUtlVector<Node*> GetMarkup(const CModelDocAnim& animation) {
    return animation.GetChildrenOfType<Node>(ModelDocDepth::Folders, FIND_ENABLED);
}

SequenceInfo_t GetInfo(const CModelDocAnim& animation, const CAnimFrameData& frames) {
    const int last = std::max(frames.GetFrameCount() - 1, 0);
    SequenceInfo_t info{.m_sName = animation.GetName(),
                        .m_nFrameCount = frames.GetFrameCount(),
                        .m_flDuration = frames.GetFrameRate() > 0 ? float(last) / frames.GetFrameRate() : 0,
                        .m_flFadeInTime = animation.m_flFadeInTime,
                        .m_flFadeOutTime = animation.m_flFadeOutTime,
                        .m_bLooping = animation.m_bLooping,
                        .m_bHidden = animation.m_bHidden};
    if (!animation.m_sActivityName.empty()) {
        info.m_Activities.push_back({animation.m_sActivityName, float(animation.m_nActivityWeight)});
        for (const auto* modifier : GetMarkup<CModelDocActivityModifier>(animation))
            info.m_Activities.push_back({modifier->m_sActivityName, float(modifier->m_nActivityWeight)});
    }
    for (const auto* event : GetMarkup<CModelDocAnimEvent>(animation))
        info.m_Events.push_back({.m_flCycle = last ? float(event->m_nFrame) / float(last) : 0,
                                 .m_data = event->m_EventKeys,
                                 .m_sName = event->m_EventClass});
    ResolveSequenceEvents(info.m_Events);
    return info;
}

void AddWeightLists(const CModelDoc& document, const CModel& model, CModelAnimationData& data) {
    for (const auto* node :
         document.GetRootNode()->GetChildrenOfType<CModelDocWeightList>(ModelDocDepth::All, FIND_ENABLED)) {
        CUtlVector<float> weights(model.GetNumBones(), node->m_flDefaultWeight);
        for (const auto& [bone, weight] : node->m_BoneWeights.m_Weights)
            if (const int index = model.FindBoneIndex(bone.c_str()); index >= 0) weights[index] = weight;
        AddWeightList(node->GetName(), weights, data);
    }
}

} // namespace

void AddSequences(const CModelDoc& document, const CBoneList& bones, CModel& model, CModelDocErrorList& errors) {
    ReportMissing(document, errors);
    const Animations animations = GetAnimationsInOrder(document);
    CModelDoc complete(MODELDOC_NO_UNDO);
    CompleteAnimations(animations, bones, complete, errors);
    auto data = std::make_shared<CModelAnimationData>(MakeAnimationData(model));
    AddWeightLists(document, model, *data);
    for (const CModelDocAnim* animation : animations) {
        const CModelDocAnim* made = FindAnimation(&complete, animation->GetName());
        if (!made) continue; // there is an error
        CAnimFrameData frames;
        frames.CopyFrom(made->m_Frames);
        const CUtlVector<PositionAndYaw_t> motion = ApplyFrameMarkup(*animation, complete, frames, errors);
        SequenceInfo_t info = GetInfo(*animation, frames);
        info.m_RootMotion = motion;
        const int clip =
            data->m_Clips.AddToTail(CompressClip(info.m_sName, frames, model, animation->m_bDisableCompression));
        model.m_Sequences.push_back(CSmartPtr<ISequence>(new CClipSequence(std::move(info), clip)));
    }
    model.SetAnimationData(data);
}
