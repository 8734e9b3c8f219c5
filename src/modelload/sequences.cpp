/*
 * Turns the animation nodes of a document into the sequences of a model. Frames are fitted to the
 * model's bones, changed by markup and compressed into clips, which blends and layers then
 * combine. AddSequences gathers pose parameters and weight lists first, because the builder looks
 * both up by name. SequenceBuilder works in passes over arrays that share one index per animation,
 * and blends and layers refer to each other by that index. BlendCrossfade runs the same fitting
 * step for a single crossfade and what it blends, while AddMaterialAttributes registers the
 * animated parameters of materials.
 */
#include "modelload/sequences.h"

#include "animframes/bonespaces.h"
#include "iface/globals.h"
#include "modeldata/activities.h"
#include "modeldoc/animation/animevents.h"
#include "modeldoc/animation/animsettings.h"
#include "modeldoc/animation/blends.h"
#include "modeldoc/animation/derivedanimations.h"
#include "modeldoc/animation/layers.h"
#include "modeldoc/animation/materialattributes.h"
#include "modeldoc/animation/weightlist.h"
#include "modeldoc/constraints/feet.h"
#include "modeldoc/constraints/footcycles.h"
#include "modeldoc/constraints/ikchains.h"
#include "modeldoc/meshnodes/localhierarchy.h"
#include "modeldoc/meshnodes/skeletons.h"
#include "modelload/clips.h"
#include "modelload/composedsequence.h"
#include "modelload/footmotions.h"
#include "modelload/markup/framemarkup.h"
#include "modelload/nodes.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

namespace {

using Animation = CModelDocAnimBaseParams;

template <class Node> CUtlVector<Node*> GetMarkup(const Animation& animation) {
    return animation.GetChildrenOfType<Node>(ModelDocDepth::Folders, FIND_ENABLED);
}

// Those that "AnimOrder" names come first.
CUtlVector<Animation*> GetAnimationsInOrder(const CModelDoc& document) {
    CUtlVector<Animation*> animations = GetNodes<Animation>(document);
    // Everything before this position has its final place, and the search starts here. The
    // rotation moves one animation forward and keeps the order of those it passes: A B C D with
    // the order D, B becomes D A B C and then D B A C. A name that isn't found changes nothing.
    auto next = animations.begin();
    for (const auto* order : GetNodes<CModelDocAnimOrder>(document))
        for (const CUtlString& name : order->m_animOrder) {
            const auto found = std::find_if(next, animations.end(), [&](const Animation* animation) {
                return K_stricmp_fast(animation->GetName(), name.c_str()) == 0;
            });
            if (found != animations.end()) std::rotate(next, found, found + 1), ++next;
        }
    return animations;
}

// Makes animations in the target that have a stream for each bone, relative to its parent there, and no markup that
// changes frames. By the animations that they are made of; some may be missing, with an error.
using CompleteAnimations_t = std::unordered_map<const Animation*, CModelDocAnim*>;
CompleteAnimations_t CompleteAnimations(std::span<Animation* const> all, const CBoneList& bones, CModelDoc& target,
                                        CModelDocErrorList& errors) {
    CUtlVector<CModelDocAnim*> animations;
    CompleteAnimations_t complete;
    for (Animation* animation : all)
        if (auto* withFrames = dynamic_cast<CModelDocAnim*>(animation)) animations.push_back(withFrames);
    // Crossfades look for the animations that they blend.
    std::ranges::stable_partition(
        animations, [](const auto* animation) { return !dynamic_cast<const CModelDocAnimCrossfade*>(animation); });
    // Ready means that the target already holds all that this one refers to by name. An animation
    // without references is ready at once.
    const auto isReady = [&](const CModelDocAnim* animation) {
        CUtlVector<CUtlString> names;
        animation->GetReferencedAnimationNames(names);
        return std::ranges::all_of(names, [&](const CUtlString& name) { return FindAnimation(&target, name.Get()); });
    };
    // Each turn settles one animation, so the loop ends even when names are missing or form a
    // circle. If A refers to B and stands before it, B is rotated to the front and made first, and
    // A follows on the next turn.
    for (auto next = animations.begin(); next != animations.end(); ++next) {
        const auto ready = std::find_if(next, animations.end(), isReady);
        if (ready != animations.end()) std::rotate(next, ready, ready + 1); // otherwise the next one says what it lacks
        CModelDocAnim* animation = *next;
        ConvertToModelSpace(animation->m_Frames); // bones may have other parents there
        if (auto* made = animation->CreateFilteredAnim(animation->GetName(), &bones, target, errors, nullptr)) {
            // Animations that refer to this one look for it in the target under this name.
            target.GiveName(made, animation->GetName());
            // Undoes the conversion above, now with the parents that the bones have in the target.
            ConvertToLocalSpace(made->m_Frames);
            made->FinishFilteredAnim(1);
            if (dynamic_cast<CModelDocAnimCrossfade*>(made)) ApplyUserAnimations(*animation, made->m_Frames);
            complete.emplace(animation, made);
        }
    }
    return complete;
}

// --- One sequence for each animation --------------------------------------------------------------------

class SequenceBuilder {
public:
    SequenceBuilder(const CModelDoc& document, CModel& model, CModelDocErrorList& errors)
        : m_Document(document), m_Model(model), m_Errors(errors), m_Animations(GetAnimationsInOrder(document)),
          m_Infos(m_Animations.Count()), m_Parts(m_Animations.Count()), m_Motions(m_Animations.Count()),
          m_States(m_Animations.Count()) {
        // When there are several such nodes, the first one counts.
        if (const auto feet = GetNodes<CModelDocFeet>(document); !feet.empty()) m_pFeet = feet[0];
    }

    // The order of the passes matters. Markup looks up other animations by number, so all numbers
    // come first. Clips are made from frames that markup has finished with. AddClip overwrites the
    // whole info of a sequence, so it has to be through with all of them before Describe adds to
    // any, and blends copy what AddClip wrote for their parts.
    void Run(const CBoneList& bones, CModelAnimationData& data) {
        // The animations in m_Complete are made in this local document, so that map is of no use
        // once this method has returned.
        CModelDoc complete(MODELDOC_NO_UNDO);
        m_Complete = CompleteAnimations(m_Animations, bones, complete, m_Errors);
        for (int i = 0; i < m_Animations.Count(); ++i) m_Numbers.emplace(m_Animations[i], i);
        for (int i = 0; i < m_Animations.Count(); ++i) ApplyMarkup(i, complete);
        for (int i = 0; i < m_Animations.Count(); ++i) AddClip(i, data);
        CUtlVector<int> autoLayers;
        for (int i = 0; i < m_Animations.Count(); ++i)
            if (PlaysOnEverything(*m_Animations[i])) autoLayers.push_back(i);
        for (int i = 0; i < m_Animations.Count(); ++i) Describe(i, data);
        for (int i = 0; i < m_Animations.Count(); ++i) {
            // Those that play on everything get no such layers themselves, or they would play on
            // themselves and on one another.
            if (!PlaysOnEverything(*m_Animations[i])) m_Parts[i].m_AutoLayers = autoLayers;
            ISequence* sequence =
                m_Parts[i].IsOneClip()
                    ? static_cast<ISequence*>(new CClipSequence(m_Infos[i], m_Parts[i].m_Parts[0].m_nNumber))
                    : new CComposedSequence(m_Infos[i], m_Parts[i]);
            // An animation without frames gets its sequence too. Leaving one out would shift those
            // after it, and the numbers stored in blends and layers would point at the wrong ones.
            m_Model.m_Sequences.push_back(CSmartPtr<ISequence>(sequence));
        }
    }

private:
    int FindNumber(const CUtlString& name) const { // -1: there is none
        // The keys are the animations of this builder. Whatever else the name leads to, null
        // included, isn't among them and gives -1.
        const auto found = m_Numbers.find(m_Document.FindNodeByName(NAMES_ANIM, name.c_str()));
        return found == m_Numbers.end() ? -1 : found->second;
    }
    // -1, and a warning, when there is none.
    int FindSequence(const Animation& user, const CUtlString& name) {
        const int found = FindNumber(name);
        if (found < 0) Warn(user, "animation", name);
        return found;
    }
    int FindParameter(const Animation& user, const CUtlString& name) {
        const int found = FindByName(m_Model.m_PoseParameters, name, &CModel::PoseParameter_t::m_sName);
        if (found < 0) Warn(user, "pose parameter", name);
        return found;
    }
    void Warn(const Animation& user, const char* what, const CUtlString& name) {
        m_Errors.ReportWarning(&user, "There is no %s \"%s\" for \"%s\"", what, name.c_str(), user.GetName());
    }

    // --- Frames ------------------------------------------------------------------------------------------

    // After that of the animations that it is compared with. In a circle, the first one is taken as it is.
    void ApplyMarkup(int sequence, const CModelDoc& complete) {
        const Animation& animation = *m_Animations[sequence];
        // Marking it before the recursion is what ends a circle. If A and B are compared with each
        // other and A comes first, A is marked, B finds it marked and uses its frames while they
        // are still unchanged, and then A is compared with the finished B.
        if (!m_HasMarkup.insert(&animation).second) return;
        const auto* withFrames = dynamic_cast<const CModelDocAnim*>(&animation);
        if (!withFrames)
            for (const auto* markup : GetMarkup<CModelDocAnimMarkupBase>(animation))
                if (ChangesFrames(*markup) || markup->IsA("AnimMarkupUserAnimation"))
                    m_Errors.ReportWarning(&animation,
                                           "%s does nothing below \"%s\", which has no frames of its own",
                                           markup->GetTypeName(),
                                           animation.GetName());
        const auto made = m_Complete.find(&animation);
        if (made == m_Complete.end()) return;
        for (const CUtlString& name : GetComparedAnimations(*withFrames))
            if (const int other = FindNumber(name); other >= 0) ApplyMarkup(other, complete);
        // Changes the frames in place, inside the target document. Animations that are compared
        // with this one later therefore see the result.
        m_Motions[sequence] = ApplyFrameMarkup(*withFrames, complete, made->second->m_Frames, m_Errors);
    }

    void AddClip(int sequence, CModelAnimationData& data) {
        const Animation& animation = *m_Animations[sequence];
        const auto made = m_Complete.find(&animation);
        // Blends and animations that couldn't be completed go on with zero frames, which makes the
        // last frame below -1.
        const CAnimFrameData& frames = made == m_Complete.end() ? m_NoFrames : made->second->m_Frames;
        const CUtlVector<PositionAndYaw_t>& motion = m_Motions[sequence];
        int frameCount = frames.GetFrameCount();
        float frameRate = frames.GetFrameRate();
        // Its length comes from its settings, so it can last for some time without a clip.
        if (const auto* empty = dynamic_cast<const CModelDocEmptyAnim*>(&animation))
            frameCount = empty->m_nFrameCount, frameRate = float(empty->m_nFrameRate);
        const int last = frames.GetFrameCount() - 1, loopStart = GetLoopStart(animation, last);
        m_Infos[sequence] = GetInfo(animation, frameCount, frameRate, loopStart);
        m_Infos[sequence].m_RootMotion = motion;
        // Name, activities, events and length are set by now, which is all that a sequence without
        // frames gets here. A blend takes its length from its first part later, in AddBlend.
        if (!frames.GetFrameCount()) return;
        // AddLayers works out the ranges of layers in frames as they were numbered before the loop
        // start moved to the front. The distance is kept as a share of the loop: a start at frame
        // 10 with the last frame 30 gives a third.
        if (loopStart > 0) m_Parts[sequence].m_flLayerOffset = float(loopStart) / float(last);
        m_Infos[sequence].m_FootMotions = MakeFootMotions(m_Model.m_Feet, animation, m_pFeet, frames, motion);
        for (const auto* markup : GetMarkup<CModelDocFootCycleOverride>(animation))
            if (!markup->GetChildrenOfType<CModelDocInsertFootCycle>(ModelDocDepth::Folders, FIND_ENABLED).IsEmpty())
                m_Errors.ReportWarning(&animation,
                                       "Insert Foot Cycle does nothing below \"%s\": Foot Cycle marks a whole step",
                                       animation.GetName());
        AnimationClip_t clip = CompressClip(animation.GetName(), frames, m_Model, animation.m_bDisableCompression);
        for (const auto* markup : GetMarkup<CModelDocLocalHierarchy>(animation)) {
            // All four frames move by the same amount, which keeps their distances. With the loop
            // start at 10 and the last frame 30, a range from 12 to 18 becomes 2 to 8. One from 5
            // to 15 starts before the loop does, so it moves by 20 and becomes 25 to 35.
            int moved = -loopStart;
            if (loopStart > 0 && markup->m_nStartFrame < loopStart) moved += last; // it may end in the next loop
            clip.m_LocalHierarchy.push_back({markup->m_BoneName,
                                             markup->m_NewParentBoneName,
                                             markup->m_nStartFrame + moved,
                                             markup->m_nPeakFrame + moved,
                                             markup->m_nTailFrame + moved,
                                             markup->m_nEndFrame + moved});
        }
        // The number of a CLIP part counts in the clips of the data. For the other kinds it is the
        // number of a sequence.
        m_Parts[sequence].m_Parts = {{SequencePart_t::CLIP, data.m_Clips.AddToTail(clip)}};
        m_Parts[sequence].m_bHasFrames = true;
    }

    SequenceInfo_t GetInfo(const Animation& animation, int frameCount, float frameRate, int loopStart) {
        // Time passes between frames, so there is one step fewer than there are frames: 31 frames
        // at 30 a second last one second. One frame, or none, lasts no time.
        const int last = std::max(frameCount - 1, 0);
        SequenceInfo_t info{.m_sName = animation.GetName(),
                            .m_nFrameCount = frameCount,
                            .m_flDuration = frameRate > 0 ? float(last) / frameRate : 0,
                            .m_flFadeInTime = animation.m_flFadeInTime,
                            .m_flFadeOutTime = animation.m_flFadeOutTime,
                            .m_bLooping = animation.m_bLooping,
                            .m_bHidden = animation.m_bHidden};
        // Modifiers follow the activity that they belong to in the same list; without an activity
        // they are left out.
        if (!animation.m_sActivityName.empty()) {
            info.m_Activities.push_back({animation.m_sActivityName, float(animation.m_nActivityWeight)});
            for (const auto* modifier : GetMarkup<CModelDocActivityModifier>(animation))
                info.m_Activities.push_back({modifier->m_sActivityName, float(modifier->m_nActivityWeight)});
        }
        for (const auto* event : GetMarkup<CModelDocAnimEvent>(animation)) {
            int frame = event->m_nFrame;
            // The warning doesn't drop the event, which keeps its frame. With no more than one
            // frame there is nothing to compare with, and the event gets cycle 0.
            if (last && (frame < 0 || frame > last))
                m_Errors.ReportWarning(event,
                                       "The event \"%s\" never happens: \"%s\" has no frame %d",
                                       event->m_EventClass.c_str(),
                                       animation.GetName(),
                                       frame);
            // Follows the frames to where the loop start is the first one. With the last frame 30
            // and the loop start 10, frame 10 becomes 0 and frame 9 becomes 29. Frames 0 and 30,
            // the two ends of the loop, both become 20.
            if (loopStart > 0 && frame >= 0 && frame <= last) frame = (frame + last - loopStart) % last;
            info.m_Events.push_back({.m_flCycle = last ? float(frame) / float(last) : 0,
                                     .m_data = event->m_EventKeys,
                                     .m_sName = event->m_EventClass});
        }
        ResolveSequenceEvents(info.m_Events);
        return info;
    }

    // --- Blends ------------------------------------------------------------------------------------------

    // What plays in it, after the same was said of what it blends.
    void Describe(int sequence, const CModelAnimationData& data) {
        // Goes depth first through the blends, so that each sequence is described once, however
        // many blends use it. One that is still BEGUN when a blend meets it is further up in the
        // same chain of calls.
        if (m_States[sequence] != NEW) return;
        m_States[sequence] = BEGUN;
        // Comes before the layers, because a blend has no frame count until it has copied that of
        // its first part, and AddLayers divides by it.
        AddBlend(sequence, data);
        DescribePlaying(*m_Animations[sequence], data, m_Parts[sequence]);
        AddLayers(*m_Animations[sequence], m_Infos[sequence], m_Parts[sequence]);
        m_States[sequence] = DESCRIBED;
    }

    // A blend lasts as long as its first animation, moves like it and has its events.
    void AddBlend(int sequence, const CModelAnimationData& data) {
        const Animation& animation = *m_Animations[sequence];
        CUtlVector<CUtlString> names; // row by row
        SequenceParts_t& parts = m_Parts[sequence];
        bool hasAllEvents = false;
        if (const auto* line = dynamic_cast<const CModelDoc1DBlend*>(&animation)) {
            // Sorts a copy by weight, which leaves the node as it is. Items of equal weight stay
            // in their order. Names and values are then added together, so that each column keeps
            // its animation.
            CUtlVector<ModelDocBlendItem_t> items = line->m_BlendList;
            std::ranges::stable_sort(items, {}, &ModelDocBlendItem_t::m_flWeight);
            parts.m_Columns = {FindParameter(animation, line->m_sPoseParamName), {}};
            for (const ModelDocBlendItem_t& item : items) {
                names.push_back(item.m_Name);
                parts.m_Columns.m_Values.push_back(item.m_flWeight);
            }
            hasAllEvents = line->m_bBlendAnimEvents;
        } else if (const auto* grid = dynamic_cast<const CModelDoc2DBlend*>(&animation)) {
            parts.m_Rows = {FindParameter(animation, grid->m_sRowPoseParamName), grid->m_RowWeights};
            parts.m_Columns = {FindParameter(animation, grid->m_sColumnPoseParamName), grid->m_ColumnWeights};
            for (int row = 0; row < grid->m_RowWeights.Count(); ++row)
                for (int column = 0; column < grid->m_ColumnWeights.Count(); ++column) {
                    // The weights decide the size of the grid. A cell that the table lacks still
                    // adds an empty name, so that the later ones keep their places: with 2 rows of
                    // 3 columns, the first cell of the second row is the name at index 3.
                    const CUtlVector<CUtlVector<CUtlString>>& all = grid->m_BlendAnims;
                    const bool isThere = all.IsValidIndex(row) && all[row].IsValidIndex(column);
                    names.push_back(isThere ? all[row][column] : CUtlString());
                }
            hasAllEvents = grid->m_bBlendAnimEvents;
        } else {
            return;
        }

        for (const CUtlString& name : names) {
            const int blended = FindSequence(animation, name);
            // Has to come first, since the mode, the layers, the locks and the length of the part
            // are read below.
            if (blended >= 0) Describe(blended, data);
            // Describe returned at once because that sequence is waiting for this one. If A blends
            // B and B blends A, B finds A begun and gives up its parts.
            const bool isWithin = blended >= 0 && m_States[blended] == BEGUN; // it blends itself
            // Layers alone are enough to play, so a part needs either those or parts of its own.
            if (blended < 0 || isWithin || (m_Parts[blended].m_Parts.empty() && m_Parts[blended].m_Layers.empty())) {
                if (blended >= 0)
                    m_Errors.ReportWarning(
                        &animation, "\"%s\" has no frames for \"%s\" to blend", name.c_str(), animation.GetName());
                // One part that can't be used takes the others with it, because the parts have to
                // match the grid of values cell by cell.
                parts.m_Parts.clear(); // it can't play
                return;
            }
            const SequenceInfo_t& part = m_Infos[blended];
            SequenceInfo_t& info = m_Infos[sequence];
            if (parts.m_Parts.empty()) {
                info.m_nFrameCount = part.m_nFrameCount;
                info.m_flDuration = part.m_flDuration;
                info.m_RootMotion = part.m_RootMotion;
                info.m_FootMotions = part.m_FootMotions;
            }
            // This has to be asked before the part is added below, as an empty list marks the
            // first one. Events are stored as cycles, so those of a longer or shorter part need no
            // conversion: one in the middle of its part happens in the middle of the blend. They
            // follow the events that the blend has itself.
            if (parts.m_Parts.empty() || hasAllEvents)
                for (const SequenceEvent_t& event : part.m_Events) info.m_Events.push_back(event);
            // A sequence that is nothing but a clip is replaced by that clip. Others stay
            // sequences, and the kind says how their result enters the blend.
            parts.m_Parts.push_back(m_Parts[blended].HasOnlyClip()
                                        ? m_Parts[blended].m_Parts[0]
                                        : SequencePart_t{GetKind(m_Parts[blended], animation.m_bDelta), blended});
            parts.m_bHasFrames |= m_Parts[blended].m_bHasFrames;
        }
        parts.m_CommonLocks = GetCommonLocks(parts.m_Parts);
    }

    // Its own weight list, and that it is a difference, count where it plays alone.
    static SequencePart_t::Kind GetKind(const SequenceParts_t& blended, bool isInDifference) {
        // Whether there are frames is asked before the mode, so a part of nothing but layers
        // counts as a CHANGE just in a blend that is a difference. With frames, one that adds is a
        // CHANGE in either blend. One that doesn't add becomes a DIFFERENCE in such a blend and
        // stays a SEQUENCE in others.
        if (!blended.m_bHasFrames) return isInDifference ? SequencePart_t::CHANGE : SequencePart_t::SEQUENCE;
        if (blended.m_nMode == SequenceParts_t::ADD) return SequencePart_t::CHANGE;
        return isInDifference ? SequencePart_t::DIFFERENCE : SequencePart_t::SEQUENCE;
    }

    // Of all parts of a blend, each bone once.
    CUtlVector<SequenceIKLock_t> GetCommonLocks(std::span<const SequencePart_t> parts) const {
        const auto has = [](const CUtlVector<SequenceIKLock_t>& locks, const SequenceIKLock_t& lock) {
            return std::ranges::find(locks, lock.m_nBone, &SequenceIKLock_t::m_nBone) != locks.end();
        };
        // Starts with the locks of the first part and strikes out those whose bone another part
        // doesn't lock. Bones 3 and 7 in the first and 7 and 9 in the second leave 7, with the
        // weights of the first.
        CUtlVector<SequenceIKLock_t> common;
        for (size_t i = 0; i < parts.size(); ++i) {
            // A clip carries no locks, so nothing can be common to all parts.
            if (parts[i].m_nKind == SequencePart_t::CLIP) return {};
            const SequenceParts_t& part = m_Parts[parts[i].m_nNumber];
            CUtlVector<SequenceIKLock_t> locks = part.m_IKLocks;
            // When the part is a blend itself, what its own parts have in common counts as well.
            // Its own lock on the same bone goes first.
            for (const SequenceIKLock_t& lock : part.m_CommonLocks) // its layers may move the limb
                if (part.m_Layers.empty() && !has(locks, lock)) locks.push_back(lock);
            if (i == 0) common = locks;
            std::erase_if(common, [&](const SequenceIKLock_t& lock) { return !has(locks, lock); });
        }
        return common;
    }

    // --- How it is played --------------------------------------------------------------------------------

    static bool PlaysOnEverything(const Animation& animation) {
        return std::ranges::any_of(GetMarkup<CModelDocAnimMarkupBase>(animation),
                                   [](const CModelDocNode* markup) { return markup->IsExactClass("AnimAutoLayer"); });
    }

    void DescribePlaying(const Animation& animation, const CModelAnimationData& data, SequenceParts_t& parts) {
        // Being a difference wins over world space when both are set.
        if (animation.m_bDelta)
            parts.m_nMode = SequenceParts_t::ADD;
        else if (animation.m_bWorldSpace)
            parts.m_nMode = SequenceParts_t::WORLD_SPACE;
        if (!animation.m_sWeightListName.empty()) {
            const int list = FindByName(
                data.m_WeightLists, animation.m_sWeightListName, &CModelAnimationData::WeightList_t::m_sName);
            if (list < 0) Warn(animation, "weight list", animation.m_sWeightListName);
            // An unknown list falls back to number 0 after the warning, so that -1 is never used
            // as an index.
            parts.m_nWeightList = std::max(list, 0);
        }
        // When there are several, the last one decides where the cycle comes from.
        for (const auto* markup : GetMarkup<CModelDocAnimCycleOverride>(animation)) {
            const bool isAutomatic = markup->m_eCycleType == AnimCycleType_t::AutoCycle;
            parts.m_nCycle = isAutomatic ? SequenceParts_t::FROM_TIME : SequenceParts_t::FROM_PARAMETER;
            if (!isAutomatic) parts.m_nCycleParameter = FindParameter(animation, markup->m_sPoseParamName);
        }
        for (const auto* markup : GetMarkup<CModelDocAnimIkLockLocal>(animation)) {
            const auto* chain = dynamic_cast<CModelDocIKChain*>(
                m_Document.FindNodeByName(NAMES_IK_CHAIN, markup->m_sIkChainName.Get()));
            const auto joints = chain ? chain->GetJoints() : CUtlVector<CModelDocIKChainJoint*>();
            // The lock is on the last joint of the chain. An unknown chain, one without joints and
            // a bone that the model lacks all end in -1 and the same warning, so the chain can't
            // be null where the lock is added.
            const int bone = joints.empty() ? -1 : m_Model.FindBoneIndex(joints.back()->m_BoneName.Get());
            if (bone < 0)
                Warn(animation, "IK chain", markup->m_sIkChainName);
            else
                parts.m_IKLocks.push_back({bone,
                                           markup->m_flTranslationWeight,
                                           markup->m_flRotationWeight,
                                           chain->m_bDoBonesOrientAlongPositiveX});
        }
    }

    void AddLayers(const Animation& animation, const SequenceInfo_t& info, SequenceParts_t& parts) {
        for (const auto* markup : GetMarkup<CModelDocAnimLayerBase>(animation)) {
            SequenceLayer_t layer{.m_nSequence = FindSequence(animation, markup->m_sAnimName)};
            // FindSequence has warned already, and the other layers still count.
            if (layer.m_nSequence < 0) continue;
            const auto setRange = [&](float start, float peak, float tail, float end) {
                layer.m_flStart = start, layer.m_flPeak = peak, layer.m_flTail = tail, layer.m_flEnd = end;
            };
            if (const auto* blend = dynamic_cast<const CModelDocAnimBlendLayerBase*>(markup)) {
                layer.m_bSpline = blend->m_bSpline;
                layer.m_bCrossfade = blend->m_bXFade;
                layer.m_bFullWeight = blend->m_bNoBlend;
                layer.m_bLocal = blend->m_bLocalSpace;
            }
            if (const auto* range = dynamic_cast<const CModelDocAnimBlendLayer*>(markup)) {
                // At least 1, since it divides the frames below, and a sequence may have one frame
                // or none.
                const float last = float(std::max(info.m_nFrameCount - 1, 1));
                const auto getCycle = [&](int frame, float unset) { return frame < 0 ? unset : float(frame) / last; };
                // A negative frame means that it isn't set. The range then reaches to that end of
                // the sequence, and an unset peak or tail falls on the start or end, which leaves
                // no ramp. With 31 frames, a start at 6, an end at 24 and no more, the four values
                // are 0.2, 0.2, 0.8 and 0.8.
                const float start = getCycle(range->m_nStartFrame, 0), end = getCycle(range->m_nEndFrame, 1);
                setRange(start, getCycle(range->m_nPeakFrame, start), getCycle(range->m_nTailFrame, end), end);
            } else if (const auto* driven = dynamic_cast<const CModelDocAnimBlendLayerPoseParam*>(markup)) {
                layer.m_nParameter = FindParameter(animation, driven->m_sPoseParamName);
                // Without its parameter nothing would drive the layer, so it is left out. The
                // values below are cycles already and need no frame count.
                if (layer.m_nParameter < 0) continue;
                setRange(driven->m_flStartCycle, driven->m_flPeakCycle, driven->m_flTailCycle, driven->m_flEndCycle);
            }
            parts.m_Layers.push_back(layer);
        }
    }

    // Ignores case and takes the first match. The member says which field holds the name, so that
    // one search serves pose parameters and weight lists alike.
    template <class T> static int FindByName(const CUtlVector<T>& list, const CUtlString& name, CUtlString T::*member) {
        for (int i = 0; i < list.Count(); ++i)
            if (K_stricmp_fast((list[i].*member).c_str(), name.c_str()) == 0) return i;
        return -1;
    }

    const CModelDoc& m_Document;
    CModel& m_Model;
    CModelDocErrorList& m_Errors;
    // Has to stay above the arrays that follow. Members are initialized in the order of their
    // declaration, and those arrays take their length from this one.
    const CUtlVector<Animation*> m_Animations;
    CUtlVector<SequenceInfo_t> m_Infos; // one each
    CUtlVector<SequenceParts_t> m_Parts;
    CUtlVector<CUtlVector<PositionAndYaw_t>> m_Motions; // that markup has taken out of the frames
    enum State { NEW, BEGUN, DESCRIBED };
    CUtlVector<State> m_States;
    const CModelDocFeet* m_pFeet = nullptr;
    CompleteAnimations_t m_Complete;
    std::unordered_map<const CModelDocNode*, int> m_Numbers;
    std::unordered_set<const Animation*> m_HasMarkup; // applied to its frames
    // A member, so that AddClip has something to refer to when there are no frames.
    const CAnimFrameData m_NoFrames;
};

void AddWeightLists(const CModelDoc& document, const CModel& model, CModelAnimationData& data) {
    for (const auto* node : GetNodes<CModelDocWeightList>(document)) {
        // Each bone starts at the default, and the named ones then replace it. A bone that the
        // model doesn't have is passed over without a warning. A bone gets nothing from its parent
        // here.
        CUtlVector<float> weights(model.GetNumBones(), node->m_flDefaultWeight);
        for (const auto& [bone, weight] : node->m_BoneWeights.m_Weights)
            if (const int index = model.FindBoneIndex(bone.c_str()); index >= 0) weights[index] = weight;
        // Below 0, the list says nothing of morphs.
        const float master = node->m_flMasterMorphWeight;
        CUtlVector<float> morphWeights(model.m_Morphs.Count(), master < 0 ? 1 : master);
        for (const auto& [morph, weight] : node->m_MorphWeights.m_Weights)
            if (const int index = model.FindMorphIndex(morph); index >= 0) morphWeights[index] = weight;
        AddWeightList(node->GetName(), weights, morphWeights, data);
    }
}

} // namespace

void AddMaterialAttributes(const CModelDoc& document, CModel& model, PermModelData_t& data) {
    for (const auto* markup : GetNodes<CModelDocAnimatedMaterialAttribute>(document)) {
        CUtlVector<CUtlString> channels;
        markup->GetUserAnimationChannelNames(channels);
        if (channels.empty()) continue;
        const CUtlStringToken name(markup->m_MaterialAttributeName);
        auto& attributes = model.m_AnimatedMaterialAttributes;
        // Several animations may drive the same attribute, and they share one entry. The lists in
        // the model and in the data grow together, so that one index serves both.
        auto attribute = std::ranges::find(attributes, name, &CModel::AnimatedMaterialAttribute_t::m_Name);
        if (attribute == attributes.end()) {
            attribute = attributes.insert(attributes.end(), {name});
            data.m_AnimatedMaterialAttributes.emplace_back().m_AttributeName = markup->m_MaterialAttributeName;
        }
        // Adds just the channels that the attribute lacks so far. If one animation has 2 and a
        // later one 3, the later one adds its third, and the names of the first two stay.
        for (int i = attribute->m_Parameters.Count(); i < channels.Count(); ++i) {
            // Counted in bytes, with one float for each parameter: the third one of the model
            // starts at 8.
            const uint32_t offset = uint32_t(model.m_AnimParameters.size() * sizeof(float));
            attribute->m_Parameters.push_back(
                model.m_AnimParameters.AddToTail({offset, CModel::kFloatParameter, channels[i]}));
        }
        data.m_AnimatedMaterialAttributes[int(attribute - attributes.begin())].m_nNumChannels =
            attribute->m_Parameters.Count();
    }
}

void BlendCrossfade(CModelDocAnimCrossfade& crossfade) {
    const CModelDoc& document = *crossfade.GetDocument();
    CUtlVector<Animation*> all{&crossfade};
    // The list grows while it is walked, so this goes by index: an iterator might not survive the
    // growth. Crossfades within crossfades are followed, while the references of other animations
    // are not. The check for known elements keeps a circle from running on.
    for (int i = 0; i < all.Count(); ++i) {
        CUtlVector<CUtlString> names;
        if (dynamic_cast<CModelDocAnimCrossfade*>(all[i])) all[i]->GetReferencedAnimationNames(names);
        for (const CUtlString& name : names)
            if (CModelDocAnim* part = FindAnimation(&document, name.Get()); part && !all.HasElement(part))
                all.push_back(part);
    }
    CModelDoc complete(MODELDOC_NO_UNDO);
    CModelDocErrorList errors; // which are reported when the sequences are made
    const CompleteAnimations_t made = CompleteAnimations(all, GatherSkeleton(document), complete, errors);
    if (const auto found = made.find(&crossfade); found != made.end())
        crossfade.m_Frames.CopyFrom(found->second->m_Frames);
}

void AddSequences(const CModelDoc& document, const CBoneList& bones, CModel& model, CModelDocErrorList& errors) {
    for (const auto* node : GetNodes<CModelDocPoseParam>(document))
        model.m_PoseParameters.push_back({node->GetName(), node->m_flMin, node->m_flMax});
    // Weight lists have to be in the data before the builder runs, as an animation finds its list
    // there by name. The model gets the data last, when all clips have been added.
    auto data = std::make_shared<CModelAnimationData>(MakeAnimationData(model));
    AddWeightLists(document, model, *data);
    SequenceBuilder(document, model, errors).Run(bones, *data);
    model.SetAnimationData(data);
}
