/*
 * Loads a recording and puts its events and poses in place of what the graph would compute. Bones
 * are found by name in the skeleton of the character that plays, so one with other bones or
 * proportions can use the recording too. A pose starts as the base sequence, then gets the
 * recorded bones of the block that covers the time, and last the chains, which bend toward their
 * recorded targets. Events are handed out as pointers into the loaded data, which therefore has to
 * outlive their use.
 */
#include "animgraph/convars.h"
#include "animgraph/demo/demodata.h"
#include "animgraph/demo/demomanager.h"
#include "animgraph/graph.h"
#include "animgraph/poses/sampling.h"
#include "animgraph/poses/twoboneik.h"

#include <algorithm>
#include <climits>

void CAnimDemoManager::StartPlayback() {
    // Comes first because it writes the last block into the bytes, and because LoadRecordedData
    // refuses to work during a recording.
    StopRecording();
    // From the second block on, memory holds just the latest one, so the earlier ones are read
    // back from the bytes.
    if (!m_bHasAllFrames) LoadRecordedData(m_Bytes);
    m_eState = State::PlayingBack;
}
void CAnimDemoManager::StopPlayback() {
    if (IsPlayingBack()) m_eState = State::Idle;
}

void CAnimDemoManager::FindBones(DemoData_t& data) const {
    const CAnimSkeleton* skeleton = m_Context.GetGraph().GetSkeleton().Get();
    auto find = [&](DemoBoneInfo_t& bone) {
        // An empty name, such as that of the middle bone in a one-bone chain, is not looked up.
        bone.m_nBoneIndex = skeleton && !bone.m_name.IsEmpty() ? skeleton->FindBoneIndex(bone.m_name) : -1;
    };
    std::ranges::for_each(data.m_boneInfos, find);
    for (DemoIKChainInfo_t& chain : data.m_ikChainInfos)
        for (DemoBoneInfo_t* bone : {&chain.m_parent, &chain.m_first, &chain.m_middle, &chain.m_end}) find(*bone);
}

bool CAnimDemoManager::LoadRecordedData(std::span<const uint8_t> bytes) {
    // Positions in the stream are bits in an int, so INT_MAX / 8 bytes are the most that can be
    // addressed.
    if (IsRecording() || bytes.size() > INT_MAX / 8) return false;
    DemoData_t data;
    BitBufferReader reader(bytes.data(), int(bytes.size()));
    // A damaged stream is still taken over as far as it could be read; the caller learns of the
    // damage from the result.
    const bool isWhole = data.Read(reader);
    FindBones(data);
    m_nStartTick = data.m_frames.empty() ? 0 : int(data.m_frames.front().m_nStartTick);
    m_nEndTick = data.m_frames.empty() ? 0 : int(data.m_frames.back().m_nEndTick);
    ReplaceData(std::move(data));
    return isWhole;
}

// The earlier time is excluded and the later one included, so successive updates fire an event
// once: one at 2.0 belongs to the step from 1.9 to 2.0, and not to that from 2.0 to 2.1.
void CAnimDemoManager::PlaybackEvents(float previousTime, float time) {
    for (const DemoFrame_t& frame : m_pData->m_frames)
        for (const DemoEvent_t& event : frame.m_events)
            if (event.m_flTime > previousTime && event.m_flTime <= time)
                m_Context.m_FiredEvents.push_back({event.m_nEventId, event.m_flTime, &event.m_data, event.m_nFlags});
}

// --- Poses ----------------------------------------------------------------------------------------------

// Bends the chain so that its end reaches the target, in the space of the model.
static void SolveChain(CAnimPose& pose, const DemoIKChainInfo_t& chain, const CTransform& target) {
    const int first = chain.m_first.m_nBoneIndex, end = chain.m_end.m_nBoneIndex;
    const bool isOneBone = chain.m_eMode >= IKChannelMode::OneBone;
    // A chain with a missing bone leaves the pose as it is.
    if (first < 0 || end < 0 || (!isOneBone && chain.m_middle.m_nBoneIndex < 0)) return;

    if (isOneBone) {
        CTransform root = pose.GetModelSpaceTransform(first);
        // Turns the first bone so that the end lies in the direction of the target. The distance
        // between them stays, so the end may stop short or go beyond. If either direction has no
        // length, there is nothing to turn by.
        const Vector now = VectorNormalized(pose.GetModelSpaceTransform(end).position - root.position);
        const Vector wanted = VectorNormalized(target.position - root.position);
        if (now != Vector() && wanted != Vector())
            root.orientation = QuaternionMultiply(RotationBetweenVectors(now, wanted), root.orientation);
        pose.SetModelSpaceTransform(first, root);
        // Read again after the root was set, because the end has moved along with it. Just its
        // orientation is replaced.
        CTransform reached = pose.GetModelSpaceTransform(end);
        reached.orientation = target.orientation;
        pose.SetModelSpaceTransform(end, reached);
    } else {
        TwoBoneIKSettings_t settings;
        settings.m_vLsFallbackHingeAxis = chain.m_vHingeAxis;
        settings.m_nFixedBoneIndex = first;
        settings.m_nMiddleBoneIndex = chain.m_middle.m_nBoneIndex;
        settings.m_nEndBoneIndex = end;
        settings.m_bMatchTargetOrientation = true;
        SolveTwoBoneIK(pose, settings, target);
    }

    if (chain.m_eMode != IKChannelMode::TwoBone_Translate && chain.m_eMode != IKChannelMode::OneBone_Translate) return;
    // Moves the whole chain by what is still missing: if the end stopped at 10 and the target is
    // at 12, the first bone moves by 2.
    CTransform root = pose.GetModelSpaceTransform(first);
    root.position += target.position - pose.GetModelSpaceTransform(end).position;
    pose.SetModelSpaceTransform(first, root);
}

void CAnimDemoManager::ApplyToPose(CPoseEvaluationContext& evaluation, CAnimPose& pose, float time) const {
    // Fills the pose first, so that it is complete when no block covers the time, and for bones
    // that weren't recorded.
    SampleSequence(evaluation, pose, m_nBaseSequence, m_flBaseCycle);
    // Neighbouring blocks both contain the time at which they meet; the earlier one is used there.
    const auto frame = std::ranges::find_if(m_pData->m_frames, [&](const DemoFrame_t& each) {
        return each.m_flStartTime <= time && time <= each.m_flEndTime;
    });
    if (frame == m_pData->m_frames.end() || !pose.GetSkeleton()) return;

    const std::span<CTransform> bones = pose.WriteLocalTransforms();
    for (size_t i = 0; i < frame->m_boneTracks.size(); ++i) {
        const int bone = m_pData->m_boneInfos[i].m_nBoneIndex;
        const DemoBoneTracks_t& tracks = frame->m_boneTracks[i];
        if (bone < 0 || tracks.m_rotation.m_keys.empty()) continue; // the recorded model had no such bone
        // The tracks hold the difference from the bind pose, so the bind pose of this skeleton is
        // put back under it. That keeps the proportions of the character that plays.
        const CTransform value{
            tracks.m_translation.Evaluate(time), tracks.m_scale.Evaluate(time), tracks.m_rotation.Evaluate(time)};
        bones[bone] = ConcatCTransforms(value, pose.GetSkeleton()->m_localSpaceTransforms[bone]);
    }
    if (!animgraph_compression_ik_enable.GetOrDefault()) return;
    // After the bones, because targets and chains are computed from the pose made above. A later
    // chain also sees what an earlier one has moved.
    for (size_t i = 0; i < frame->m_ikTracks.size(); ++i) {
        const DemoIKChainInfo_t& chain = m_pData->m_ikChainInfos[i];
        const DemoIKTracks_t& tracks = frame->m_ikTracks[i];
        if (tracks.m_rotation.m_keys.empty()) continue;
        CTransform target{tracks.m_translation.Evaluate(time), 1, tracks.m_rotation.Evaluate(time)};
        if (const int parent = chain.m_parent.m_nBoneIndex; parent >= 0)
            target = ConcatCTransforms(pose.GetModelSpaceTransform(parent), target);
        SolveChain(pose, chain, target);
    }
}
