/*
 * Fills a pose from one compressed clip, at a cycle or at a frame with a fraction towards the
 * next. A cycle becomes a frame first; the frame picks a block of segments, and each segment that
 * the pose's level of detail needs is decoded into the channel its clip maps it to. Clips in which
 * bones change their parent take a longer way: two whole frames are fetched into poses of their
 * own and blended, then the bones concerned are placed again. A segment that can't be read is
 * logged and skipped, and the others still count.
 */
#include "animgraph/bonesetup/elements.h"
#include "animgraph/bonesetup/logchannel.h"
#include "animgraph/bonesetup/modeltransforms.h"
#include "animgraph/bonesetup/operations.h"

namespace PoseOperations {

// Null without animation data or for an index out of range. Callers then return before they clear
// anything, so the pose keeps what it had.
static const AnimationClip_t* FindClip(const CBoneSetupPose& pose, int clip) {
    const CModelAnimationData* data = pose.GetAnimationData();
    return data && data->m_Clips.IsValidIndex(clip) ? &data->m_Clips[clip] : nullptr;
}

// --- Segments -------------------------------------------------------------------------------------------

static const CompressedForm_t* FindForm(const AnimationDataBlock_t& data, int form) {
    if (!data.m_Forms.IsValidIndex(form)) {
        LoggingSystem_Log(g_BoneSetupLog,
                          LogSeverity::Warning,
                          "Resource \"%s\" requested out of bounds animation decompressor \"%d\"\n",
                          data.m_sName.Get(),
                          form);
        return nullptr;
    }
    // A form can be listed by name and still have no decoder. That is logged here and null is
    // returned, so the caller skips the segment just as for a bad number.
    if (!data.m_Forms[form].m_pForm)
        LoggingSystem_Log(g_BoneSetupLog,
                          LogSeverity::Warning,
                          "Resource \"%s\" requested unknown animation decompressor \"%s\"\n",
                          data.m_sName.Get(),
                          data.m_Forms[form].m_sName.Get());
    return data.m_Forms[form].m_pForm;
}

// False when the segment ends too early.
static bool WriteSegment(PoseChannel_t& channel, const AnimationClip_t& clip, const CCompressedSegment& segment,
                         const CompressedForm_t& form, int frame, float fraction) {
    bool isWhole = true;
    PoseElement::Visit(channel.m_nType, [&]<class T>(T) {
        // Decoding goes through small arrays on the stack: 150 elements are done as 64, 64 and 22.
        // When a chunk fails, nothing of it is written, but the chunks before it stay in the
        // channel.
        constexpr int kChunk = 64;
        T values[kChunk], next[kChunk];
        T* const elements = reinterpret_cast<T*>(channel.m_pData);
        for (int first = 0, all = segment.GetElementCount(); first < all && isWhole; first += kChunk) {
            const int count = std::min(kChunk, all - first);
            isWhole = segment.Decode(form, frame, first, count, values);
            // The next frame is asked of the same segment, which works because a block also holds
            // the first frame of the block after it.
            if (isWhole && fraction > 0) isWhole = segment.Decode(form, frame + 1, first, count, next);
            for (int i = 0; i < count && isWhole; ++i) {
                const int number = segment.GetElement(first + i);
                // The segment numbers elements in the clip's way, and the map turns that into the
                // place in the model's channel. Those without a place there are decoded but
                // dropped.
                const int element = clip.m_ElementMap.IsValidIndex(number) ? clip.m_ElementMap[number] : -1;
                if (element < 0 || element >= channel.m_nElementCount) continue;
                if (fraction > 0) PoseElement::Blend(values[i], next[i], fraction);
                elements[element] = values[i];
            }
        }
    });
    return isWhole;
}

void FetchFrame(CBoneSetupPose& pose, int index, int frame, float fraction) {
    const AnimationClip_t* clip = FindClip(pose, index);
    if (!clip) return;
    // From here on the old contents are gone, even if the block turns out not to exist; the pose
    // then has no channel present.
    pose.ClearPresence();
    pose.m_Statistics = {};

    const int last = std::max(clip->m_nFrameCount - 1, 0), perBlock = clip->m_nFramesPerBlock;
    // The negated comparison also catches a fraction that is no number. Outside the clip, and on
    // its last frame, there is no next frame to blend with.
    if (!(fraction > 0) || frame < 0 || frame >= last) fraction = 0;
    fraction = std::min(fraction, 1.0f);
    frame = std::clamp(frame, 0, last);
    int block = 0;
    if (perBlock > 0) {
        // Each block ends with the first frame of the next, so that one is enough. The last frame has its own, which
        // comes after all others.
        const bool isLast = clip->m_nFrameCount > perBlock && frame == last;
        // With 25 frames and 10 per block, frame 19 is frame 9 of block 1, and its successor is
        // frame 10 of that block. Frame 24, the last, is frame 0 of block 25 / 10 + 1 = 3.
        block = isLast ? clip->m_nFrameCount / perBlock + 1 : frame / perBlock;
        frame = isLast ? 0 : frame % perBlock;
    }
    if (!clip->m_FrameBlocks.IsValidIndex(block)) return;

    const AnimationDataBlock_t& data = *clip->m_pData;
    const CBoneSetupPose::Start start =
        clip->m_bStartsFromIdentity ? CBoneSetupPose::Start::Identity : CBoneSetupPose::Start::Default;
    for (int number : clip->m_FrameBlocks[block]) {
        const AnimationDataBlock_t::Segment_t& stored = data.m_Segments[number];
        const int channel = clip->m_ChannelMap[stored.m_nChannel];
        if (!(stored.m_nUsageMask & clip->m_LODMasks[pose.GetLOD()]) || channel < 0) continue;
        const CCompressedSegment segment(stored.m_Bytes);
        const CompressedForm_t* form = FindForm(data, segment.GetForm());
        if (!form) continue;

        const PoseChannelType_t type = pose.GetChannel(channel).m_nType;
        // A factor is stored as a single float, so float forms can fill such channels too. Other
        // types have to match exactly, as the decoded values are written straight into the
        // channel's memory.
        const bool fits =
            form->m_nType == type || (form->m_nType == PoseChannelType_t::Float && type == PoseChannelType_t::Factor);
        const float blend = form->m_bAnimated ? fraction : 0;
        pose.m_Statistics.m_nFetched += segment.GetElementCount() * (blend > 0 ? 2 : 1);
        // A segment of the wrong type never reaches Write, so it doesn't make its channel present.
        // One that ends too early does, and leaves the start values where nothing was decoded.
        if (!fits || !WriteSegment(pose.Write(channel, start), *clip, segment, *form, frame, blend))
            LoggingSystem_Log(g_BoneSetupLog,
                              LogSeverity::Warning,
                              "Resource \"%s\" has a damaged segment %d of animation \"%s\"\n",
                              data.m_sName.Get(),
                              number,
                              clip->m_sName.Get());
    }
}

// --- Bones that change their parent ---------------------------------------------------------------------

static bool Applies(const AnimationClip_t::LocalHierarchy_t& entry, float frame, int lastFrame) {
    if (entry.m_nTail - entry.m_nPeak >= lastFrame) return true;
    // An entry from 25 to 35 in a clip whose last frame is 30 runs on into the next round: frame 3
    // counts as 33 and is inside, frame 6 counts as 36 and is not.
    if (entry.m_nEnd > lastFrame && frame < entry.m_nStart) frame += lastFrame; // over the end of a loop
    return frame >= entry.m_nStart && frame < entry.m_nEnd;
}

static void FetchWithLocalHierarchy(CBoneSetupPose& pose, const AnimationClip_t& clip, int index, int frame,
                                    float fraction) {
    const CModel& model = *pose.GetModel();
    const CModelAnimationData& data = *pose.GetAnimationData();
    // Both frames are fetched at the last level of detail, whatever the pose's own is, since a new
    // parent may be a bone that the pose's level leaves out.
    CBoneSetupPose from(&model, data.m_LODs.Count() - 1), to(&model, data.m_LODs.Count() - 1);
    FetchFrame(from, index, frame, 0);
    FetchFrame(to, index, frame + 1, 0);
    pose.ClearPresence();
    Copy(pose, from);
    Slerp(pose, &data.m_WeightLists[0], to, fraction);

    const auto read = [&](const CBoneSetupPose& source) {
        std::vector<CTransform> transforms(model.GetNumBones());
        source.GetBoneTransforms(transforms);
        return transforms;
    };
    // Read before the loop changes the pose, so each entry is worked out from the plain blend and
    // doesn't see bones that earlier entries have moved.
    const std::vector<CTransform> localFrom = read(from), localTo = read(to), localNow = read(pose);
    ModelTransforms modelFrom(model, localFrom), modelTo(model, localTo), modelNow(model, localNow);
    for (const AnimationClip_t::LocalHierarchy_t& entry : clip.m_LocalHierarchy) {
        const int bone = model.FindBoneIndex(entry.m_sBone.Get());
        if (!data.m_Bones.IsValidIndex(bone) || !Applies(entry, frame + fraction, clip.m_nFrameCount - 1)) continue;
        const CModelAnimationData::Bone_t& elements = data.m_Bones[bone];
        // The whole transform of the bone is replaced below, so it needs a place for position,
        // rotation and scale alike.
        if (!elements.m_Position.Exists() || !elements.m_Rotation.Exists() || !elements.m_Scale.Exists()) continue;

        // What is between the two frames is blended as the new parent sees it.
        const int newParent = model.FindBoneIndex(entry.m_sNewParent.Get()), parent = model.GetBoneParent(bone);
        const auto relative = [&](ModelTransforms& transforms) {
            return newParent < 0 ? transforms[bone]
                                 : ConcatCTransforms(InvertCTransform(transforms[newParent]), transforms[bone]);
        };
        CTransform result;
        CTransformSlerpApprox(result, relative(modelFrom), relative(modelTo), fraction);
        // Back from the new parent into the model, then into the space of the real parent, which
        // is what the pose stores. Along one axis: if the bone is 2 from its new parent in both
        // frames and that parent is now at 15, the bone is at 17; with its own parent at 5, 12 is
        // stored.
        if (newParent >= 0) result = ConcatCTransforms(modelNow[newParent], result);
        if (parent >= 0) result = ConcatCTransforms(InvertCTransform(modelNow[parent]), result);
        pose.SetBoneTransform(bone, result);
    }
}

void FetchCycle(CBoneSetupPose& pose, int index, float cycle) {
    const AnimationClip_t* clip = FindClip(pose, index);
    if (!clip) return;
    const float last = float(std::max(clip->m_nFrameCount - 1, 0));
    // The order of arguments matters: std::min returns its first one when the comparison fails.
    // With 31 frames, cycle 0.55 gives 16.5, so frame 16 and fraction 0.5; cycles outside 0 to 1
    // stop at the ends and don't wrap.
    const float frame = std::max(0.0f, std::min(last, last * cycle)); // no number is the last frame
    const int whole = int(frame);
    if (clip->m_LocalHierarchy.empty())
        FetchFrame(pose, index, whole, frame - float(whole));
    else
        FetchWithLocalHierarchy(pose, *clip, index, whole, frame - float(whole));
}

} // namespace PoseOperations
