/*
 * Samples poses, events and tags into a block, makes tracks from each finished block and appends
 * them to a stream of bits. StartRecording writes the header, RecordEvents and RecordPose fill the
 * block, and FinishBlock turns it into a frame with a key for every usable sample.
 * UpdateProcessing then reduces one bone or chain per call and writes the frame after the last of
 * them. Memory has room for one frame during a recording, so a frame has to be written before the
 * next block is finished.
 */
#include "animgraph/components/demosettings.h"
#include "animgraph/demo/demodata.h"
#include "animgraph/demo/demomanager.h"
#include "animgraph/graph.h"
#include "animgraph/ik/ikchain.h"
#include "animgraph/tags/tagtypes.h"
#include "modeldata/model.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>
#include <map>

CLASS(IAnimDemoManager, Reflection::Object)
REFLECTED_CLASS(CAnimDemoManager, IAnimDemoManager)

struct CAnimDemoManager::Block {
    // Grows and shrinks together with the bones: there is one pose of the whole skeleton for each
    // time, in rising order.
    std::vector<float> times;
    std::vector<CTransform> bones; // of the whole skeleton for each time, relative to the parent bones
    std::vector<DemoEvent_t> events;
    std::map<uint32_t, std::vector<DemoTagSpan_t>> tagSpans; // by the tag's id

    std::span<const CTransform> GetPose(size_t sample) const {
        // The number of bones follows from the sizes: 120 transforms for 3 times are 40 bones, and
        // sample 1 starts at 40. There has to be at least one sample.
        const size_t count = bones.size() / times.size();
        return std::span(bones).subspan(sample * count, count);
    }
    void DropLast() {
        // The bones go first, since the size of a pose is computed from the number of times that
        // still includes the last one.
        bones.resize(bones.size() - bones.size() / times.size());
        times.pop_back();
    }
};

CAnimDemoManager::CAnimDemoManager(CAnimUpdateContext& context)
    : m_Context(context), m_pData(std::make_unique<DemoData_t>()), m_pBlock(std::make_unique<Block>()) {
    const auto* component = context.GetGraph().FindComponentOfClass<CDemoSettingsComponentUpdater>();
    // The lists of bones and chains then stay empty, and StartRecording returns false.
    if (!component) return;
    m_Settings = component->m_settings;
    FindBaseSequence();
}
CAnimDemoManager::~CAnimDemoManager() = default;

void CAnimDemoManager::FindBaseSequence() {
    m_nBaseSequence = -1;
    m_flBaseCycle = 0;
    const CModel* model = m_Context.GetModel();
    if (!model || m_Settings.m_baseSequence.IsEmpty()) return;
    m_nBaseSequence = model->LookupSequence(m_Settings.m_baseSequence);
    const int frames =
        model->IsValidSequence(m_nBaseSequence) ? model->GetSequence(m_nBaseSequence).GetFrameCount() : 0;
    // The frame becomes a fraction of the sequence: frame 15 of 60 gives 0.25. Frames outside the
    // sequence are clamped to its ends.
    if (frames > 0) m_flBaseCycle = std::clamp(float(m_Settings.m_nBaseSequenceFrame) / float(frames), 0.0f, 1.0f);
}

// The other constructor comes first because it makes the data and the block that the assignment
// writes into.
CAnimDemoManager::CAnimDemoManager(const CAnimDemoManager& other) : CAnimDemoManager(other.m_Context) { *this = other; }

CAnimDemoManager& CAnimDemoManager::operator=(const CAnimDemoManager& other) {
    if (this == &other) return *this;
    // The indices in the copy belong to the other character's skeleton, so the bones are looked up
    // anew before the data is put in place.
    DemoData_t data = *other.m_pData;
    FindBones(data);
    ReplaceData(std::move(data));
    m_Settings = other.m_Settings;
    // Needs the settings from the line above; the index of the sequence is that of this
    // character's model.
    FindBaseSequence();
    m_Bytes = other.m_Bytes;
    m_nBits = other.m_nBits;
    m_nStartTick = other.m_nStartTick;
    m_nEndTick = other.m_nEndTick;
    // An open block has poses of the whole skeleton, and poses of another one can't be added to
    // it. When the recording can't go on, the bytes written so far are kept and the open block is
    // dropped.
    const bool goesOn = !other.IsRecording() || (m_Context.GetModel() == other.m_Context.GetModel() &&
                                                 &m_Context.GetGraph() == &other.m_Context.GetGraph());
    // Copied after ReplaceData, which sets it to true.
    m_bHasAllFrames = other.m_bHasAllFrames;
    m_eState = goesOn ? other.m_eState : State::Idle;
    *m_pBlock = goesOn ? *other.m_pBlock : Block();
    m_nNextEntry = goesOn ? other.m_nNextEntry : -1;
    return *this;
}

// --- The stream -----------------------------------------------------------------------------------------

// Makes room until everything fits.
template <class Function> void CAnimDemoManager::AppendBits(Function write) {
    const int64_t used = (int64_t(m_nBits) + 7) / 8;
    // A writer without enough room just reports an overflow, so the same bits are written again
    // with four times the room: 10000 bytes, then 40000, then 160000. The function can thus run
    // several times and must change nothing but the writer. The limit keeps the number of bits
    // within an int.
    for (int64_t room = 10000; used + room < INT_MAX / 8; room *= 4) {
        m_Bytes.resize((used + room + 3) & ~3); // whole words
        // Made after the resize, which can move the bytes. It starts at m_nBits, so that a block
        // goes on within the last byte of the one before.
        BitBufferWriter writer(m_Bytes.data(), int(m_Bytes.size()), m_nBits);
        write(writer);
        if (writer.IsOverflowed()) continue;
        m_nBits = writer.GetNumBitsWritten();
        m_Bytes.resize((m_nBits + 7) / 8);
        return;
    }
    // Goes back to the size before this call, so the blocks written earlier can still be played.
    m_Bytes.resize(used);
    m_eState = State::Idle;
    Warning("The animation recording of %s is full and ends here\n", m_Context.m_sDebugName.Get());
}

// --- Start and end --------------------------------------------------------------------------------------

static DemoBoneInfo_t FindBone(const CAnimSkeleton* skeleton, const CUtlString& name) {
    // The name is kept even if this skeleton has no such bone, because the one that plays the
    // recording may have it.
    return {name, skeleton ? skeleton->FindBoneIndex(name) : -1};
}

// A chain that can't be found is returned without its bones rather than left out. It then gets
// empty tracks, and the chains stay in the order of the settings.
static DemoIKChainInfo_t FindChain(const IKDemoCaptureSettings_t& settings, const CAnimSkeleton* skeleton,
                                   const CModel* model) {
    DemoIKChainInfo_t chain;
    chain.m_eMode = settings.m_eMode;
    chain.m_parent = FindBone(skeleton, settings.m_parentBoneName);
    if (settings.IsOneBone()) {
        chain.m_first = FindBone(skeleton, settings.m_oneBoneStart);
        chain.m_end = FindBone(skeleton, settings.m_oneBoneEnd);
        return chain;
    }
    if (!model) return chain;
    const CUtlVector<IKChainData>& chains = GetIKChains(*model);
    const auto found = std::ranges::find(chains, settings.m_ikChainName, &IKChainData::m_Name);
    // A two-bone chain needs a first, a middle and an end joint; joints beyond the third are not
    // used.
    if (found == chains.end() || found->m_Joints.Count() < 3) return chain;
    chain.m_vHingeAxis = found->GetPoleVectorAxis();
    chain.m_first = FindBone(skeleton, found->m_Joints[0].m_Bone.m_Name);
    chain.m_middle = FindBone(skeleton, found->m_Joints[1].m_Bone.m_Name);
    chain.m_end = FindBone(skeleton, found->m_Joints[2].m_Bone.m_Name);
    return chain;
}

bool CAnimDemoManager::StartRecording() {
    // Tested before anything changes, so a failed start keeps the previous recording.
    // UpdateProcessing also relies on there being at least one bone or chain.
    if (m_Settings.m_bones.empty() && m_Settings.m_ikChains.empty()) return false;
    const CAnimSkeleton* skeleton = m_Context.GetGraph().GetSkeleton().Get();
    DemoData_t data;
    data.m_nSourceId = int32_t(m_Context.m_nOwnerId);
    data.m_flTickInterval = m_Context.GetSettings().m_flInstanceParam;
    for (const BoneDemoCaptureSettings_t& bone : m_Settings.m_bones)
        data.m_boneInfos.push_back(FindBone(skeleton, bone.m_boneName));
    for (const IKDemoCaptureSettings_t& chain : m_Settings.m_ikChains)
        data.m_ikChainInfos.push_back(FindChain(chain, skeleton, m_Context.GetModel()));
    ReplaceData(std::move(data));

    m_eState = State::Recording;
    // No block is written yet. UpdateProcessing sets the start with the first one and moves the
    // end with each.
    m_nStartTick = m_nEndTick = -1;
    m_Bytes.clear();
    m_nBits = 0;
    // The header can be written right away, as its lists stay the same for the whole recording.
    AppendBits([&](BitBufferWriter& writer) { m_pData->WriteHeader(writer); });
    StartBlock();
    return true;
}

int CAnimDemoManager::StopRecording() {
    if (IsRecording()) {
        // The previous frame may still be in the works, and FinishBlock would discard it, so it is
        // written first. The second call writes the last block, however short it is.
        FinishProcessing();
        if (!m_pBlock->times.empty()) FinishBlock();
        FinishProcessing();
        *m_pBlock = {};
        m_eState = State::Idle;
    }
    return int(m_Bytes.size());
}

void CAnimDemoManager::ReplaceData(DemoData_t data) {
    // Events that were played point to the old data.
    for (const DemoFrame_t& frame : m_pData->m_frames)
        for (const DemoEvent_t& event : frame.m_events)
            std::erase_if(m_Context.m_FiredEvents, [&](const auto& fired) { return fired.data == &event.m_data; });
    *m_pData = std::move(data);
    // What is put in place counts as complete, with nothing left to reduce.
    m_bHasAllFrames = true;
    m_nNextEntry = -1;
}

// --- Samples --------------------------------------------------------------------------------------------

// These two only speak to the game's code.
static bool IsRecorded(const CAnimTagBase* tag) {
    return tag && &tag->GetClassInfo() != &CStringAnimTag::s_classInfo &&
           &tag->GetClassInfo() != &CTaskStatusAnimTag::s_classInfo;
}

void CAnimDemoManager::StartBlock() {
    // Cleared one by one because FinishBlock has moved the events and spans out of the block.
    m_pBlock->times.clear();
    m_pBlock->bones.clear();
    m_pBlock->events.clear();
    m_pBlock->tagSpans.clear();
    // A tag that is already active gets no start event in this block, so its span is opened here.
    // FLT_MAX stands for an end that isn't known yet.
    const CAnimTagManagerUpdater* tags = m_Context.GetGraph().m_pTagManagerUpdater.Get();
    for (int i = 0; tags && i < tags->GetCount(); ++i)
        if (IsRecorded(tags->GetTag(i)) && tags->GetStatus(m_Context, i).m_eState == TagState::Active)
            m_pBlock->tagSpans[tags->GetTag(i)->m_tagID.m_id] = {{m_Context.GetPreviousTime(), FLT_MAX}};
}

void CAnimDemoManager::RecordEvents(float previousTime, float time) {
    static constexpr uint32_t kRecorded = 16;
    // An update that goes back in time replaces what was recorded after its start: after an update
    // up to 5.0, one that starts at 4.0 first removes the events later than 4.0. Otherwise they
    // would be in the block twice.
    std::erase_if(m_pBlock->events, [&](const DemoEvent_t& event) { return event.m_flTime > previousTime; });
    // The data is copied, since a fired event has just a pointer to it. The flag has to be set for
    // an event to be recorded.
    for (const AnimFiredEvent_t& event : m_Context.m_FiredEvents)
        if (event.flags & kRecorded && event.time > previousTime && event.time <= time)
            m_pBlock->events.push_back({event.id, event.time, event.flags, event.data ? *event.data : KeyValues3()});

    const CAnimTagManagerUpdater* tags = m_Context.GetGraph().m_pTagManagerUpdater.Get();
    if (!tags) return;
    for (const auto& [index, event] : tags->GetChanges(m_Context)) {
        const CAnimTagBase* tag = tags->GetTag(index);
        if (!IsRecorded(tag)) continue;
        std::vector<DemoTagSpan_t>& spans = m_pBlock->tagSpans[tag->m_tagID.m_id];
        // A start opens a span, a pulse is a span without length, and an end closes the latest
        // span. An end without a span means that the tag was active before the block, so the span
        // begins with the first sample, or with the previous time if there is none.
        const float at = event.m_flTagTime;
        if (event.m_eKind == AnimTagEvent_t::Started)
            spans.push_back({at, FLT_MAX});
        else if (event.m_eKind == AnimTagEvent_t::Pulsed)
            spans.push_back({at, at});
        else if (spans.empty())
            spans.push_back({m_pBlock->times.empty() ? previousTime : m_pBlock->times[0], at});
        else
            spans.back().m_flEnd = at;
    }
}

void CAnimDemoManager::RecordPose(const CAnimPose& pose, float time) {
    const CAnimSkeleton* skeleton = m_Context.GetGraph().GetSkeleton().Get();
    // GetPose divides the transforms evenly among the times, so a pose with another number of
    // bones would shift all the others.
    if (!skeleton || pose.GetBoneCount() != skeleton->m_parents.Count() || pose.GetBoneCount() == 0) return;
    // Who goes back in time records that time anew.
    while (!m_pBlock->times.empty() && m_pBlock->times.back() >= time) m_pBlock->DropLast();
    auto add = [&] {
        const std::span<const CTransform> bones = pose.GetLocalTransforms();
        m_pBlock->times.push_back(time);
        m_pBlock->bones.insert(m_pBlock->bones.end(), bones.begin(), bones.end());
    };
    add();
    // Three seconds, if there is a pose for every tick: an interval of 1/64 gives 192 samples. At
    // least two are needed to get from one pose to another, and the upper limit also catches the
    // infinity from an interval of zero.
    const float samplesPerBlock = std::clamp(3.0f / m_pData->m_flTickInterval, 2.0f, 10000.0f);
    if (m_pBlock->times.size() < size_t(samplesPerBlock)) return;
    // The order matters: the previous frame is written before FinishBlock clears it, and the
    // samples are dropped after the new frame is made from them.
    FinishProcessing();
    FinishBlock();
    StartBlock();
    // Without it, no block would cover the time between the last sample of one and the first of
    // the next, and playback would fall back to the base pose there.
    add(); // blocks share the pose between them
}

// --- From samples to tracks -----------------------------------------------------------------------------

void CAnimDemoManager::FinishBlock() {
    // Has to be asked before the frames are cleared. It is true for the first block; from the
    // second on, the earlier ones are in the bytes alone.
    m_bHasAllFrames = m_pData->m_frames.empty();
    m_pData->m_frames.clear();
    DemoFrame_t& frame = m_pData->m_frames.emplace_back();
    // Needs at least one sample, which both callers make sure of.
    frame.m_flStartTime = m_pBlock->times.front();
    frame.m_flEndTime = m_pBlock->times.back();
    frame.m_nStartTick = uint32_t(m_pData->TimeToTick(frame.m_flStartTime));
    frame.m_nEndTick = uint32_t(m_pData->TimeToTick(frame.m_flEndTime));
    AddBoneTracks(frame);
    AddIKTracks(frame);
    for (auto& [tag, spans] : m_pBlock->tagSpans) {
        // Limits spans to the block. In one from 3 to 6 seconds, a tag that was active since 2.9
        // and hasn't ended goes from 2.9 to FLT_MAX, and is stored as 3 to 6.
        for (DemoTagSpan_t& span : spans)
            for (float* time : {&span.m_flStart, &span.m_flEnd})
                *time = std::clamp(*time, frame.m_flStartTime, frame.m_flEndTime);
        frame.m_tagSpans.push_back({tag, std::move(spans)});
    }
    frame.m_events = std::move(m_pBlock->events);
    // From here on IsProcessing is true. The entries are the bones, followed by the chains.
    m_nNextEntry = 0;
}

void CAnimDemoManager::AddBoneTracks(DemoFrame_t& frame) const {
    for (const DemoBoneInfo_t& bone : m_pData->m_boneInfos) {
        // Added even for a bone that this skeleton lacks, as tracks and names are matched by
        // position.
        DemoBoneTracks_t& tracks = frame.m_boneTracks.emplace_back();
        if (bone.m_nBoneIndex < 0) continue;
        const CAnimSkeleton& skeleton = *m_Context.GetGraph().GetSkeleton();
        // A bone that stands in its bind pose is recorded as no change at all, whatever the
        // proportions of the skeleton.
        const CTransform fromBindPose = InvertCTransform(skeleton.m_localSpaceTransforms[bone.m_nBoneIndex]);
        for (size_t i = 0; i < m_pBlock->times.size(); ++i) {
            const CTransform value = ConcatCTransforms(m_pBlock->GetPose(i)[bone.m_nBoneIndex], fromBindPose);
            // Leaves the sample out of all three tracks, so that their keys still belong together
            // by index, as ReduceTracks expects.
            if (!IsFinite(value)) continue;
            const float time = m_pBlock->times[i];
            // Counted from the start of the block: at a start of 192, tick 200 is stored as 8.
            const uint32_t tick = uint32_t(m_pData->TimeToTick(time)) - frame.m_nStartTick;
            tracks.m_rotation.m_keys.push_back({value.orientation, time, tick});
            tracks.m_translation.m_keys.push_back({value.position, time, tick});
            tracks.m_scale.m_keys.push_back({value.scale, time, tick});
        }
    }
}

static CTransform GetModelSpaceTransform(const CAnimSkeleton& skeleton, std::span<const CTransform> bones, int bone) {
    // Goes up through the parents and puts each in front, until the root, whose parent is
    // negative.
    CTransform transform = bones[bone];
    while ((bone = skeleton.m_parents[bone]) >= 0) transform = ConcatCTransforms(bones[bone], transform);
    return transform;
}

void CAnimDemoManager::AddIKTracks(DemoFrame_t& frame) const {
    for (const DemoIKChainInfo_t& chain : m_pData->m_ikChainInfos) {
        DemoIKTracks_t& tracks = frame.m_ikTracks.emplace_back();
        // The end alone is needed here: the first and middle bones matter when the chain is solved
        // in playback.
        if (chain.m_end.m_nBoneIndex < 0) continue;
        const CAnimSkeleton& skeleton = *m_Context.GetGraph().GetSkeleton();
        for (size_t i = 0; i < m_pBlock->times.size(); ++i) {
            const std::span<const CTransform> bones = m_pBlock->GetPose(i);
            // Where the end is relative to the parent, or in the space of the model if there is
            // none. This takes all bones up to the root, which is why a block keeps whole poses.
            CTransform target = GetModelSpaceTransform(skeleton, bones, chain.m_end.m_nBoneIndex);
            if (const int parent = chain.m_parent.m_nBoneIndex; parent >= 0)
                target = ConcatCTransforms(InvertCTransform(GetModelSpaceTransform(skeleton, bones, parent)), target);
            if (!IsFinite(target)) continue;
            const float time = m_pBlock->times[i];
            const uint32_t tick = uint32_t(m_pData->TimeToTick(time)) - frame.m_nStartTick;
            tracks.m_rotation.m_keys.push_back({target.orientation, time, tick});
            tracks.m_translation.m_keys.push_back({target.position, time, tick});
        }
    }
}

// A bone turns about its parent, and its translation comes on top. So the translations make up for what the rotations
// and scales lose: the farther a bone is from its parent, the more that would move it.
static void ReduceTracks(DemoBoneTracks_t& tracks, const Vector& bindPosition,
                         const CAnimDemoCaptureSettings& settings) {
    const DemoBoneTracks_t exact = tracks; // with a key of each track for every time
    tracks.m_rotation.Reduce(settings.m_flMaxSplineErrorRotation);
    // Rounded before the translations are computed, so that they make up for the rounding as well.
    RoundTrack(tracks.m_rotation, settings.m_flMaxQuantizationErrorRotation);
    tracks.m_scale.Reduce(settings.m_flMaxSplineErrorScale);
    // The translations are reduced last, so here they still have a key for each key of the exact
    // tracks.
    for (size_t i = 0; i < exact.m_translation.m_keys.size(); ++i) {
        DemoTrackKey_t<Vector>& key = tracks.m_translation.m_keys[i];
        const CTransform wanted{key.m_value, exact.m_scale.m_keys[i].m_value, exact.m_rotation.m_keys[i].m_value};
        // The new translation is the gap between where the exact transform puts the bone and where
        // the reduced rotation and scale put it. With a bind position of 10 along one axis, no
        // rotation or translation, and a scale of 1 that was reduced to 0.99, the points are 10
        // and 9.9, so the translation becomes 0.1.
        const CTransform kept{{}, tracks.m_scale.Evaluate(key.m_flTime), tracks.m_rotation.Evaluate(key.m_flTime)};
        key.m_value = wanted.TransformPoint(bindPosition) - kept.TransformPoint(bindPosition);
    }
    tracks.m_translation.Reduce(settings.m_flMaxSplineErrorTranslation);
}

void CAnimDemoManager::UpdateProcessing() {
    if (!IsProcessing()) return;
    DemoFrame_t& frame = m_pData->m_frames.back();
    // The entry is advanced at once, so no track is reduced twice.
    const size_t boneCount = frame.m_boneTracks.size(), entry = size_t(m_nNextEntry++);
    // With 3 bones and 2 chains, entries 0 to 2 are bones and 3 and 4 are chains; the call for
    // entry 4 also writes the frame. A bone that wasn't found takes up a call without any work.
    if (entry < boneCount) {
        const int bone = m_pData->m_boneInfos[entry].m_nBoneIndex;
        if (bone >= 0)
            ReduceTracks(frame.m_boneTracks[entry],
                         m_Context.GetGraph().GetSkeleton()->m_localSpaceTransforms[bone].position,
                         m_Settings);
    } else {
        DemoIKTracks_t& chain = frame.m_ikTracks[entry - boneCount];
        chain.m_rotation.Reduce(m_Settings.m_flIkRotation_MaxSplineError);
        chain.m_translation.Reduce(m_Settings.m_flIkTranslation_MaxSplineError);
    }
    if (entry + 1 < boneCount + frame.m_ikTracks.size()) return;
    m_nNextEntry = -1;
    AppendBits([&](BitBufferWriter& writer) { frame.Write(writer, m_Settings); });
    // The ticks change when a frame is written and not when its block ends, so they describe what
    // the bytes contain.
    if (m_nStartTick < 0) m_nStartTick = int(frame.m_nStartTick);
    m_nEndTick = int(frame.m_nEndTick);
}

void CAnimDemoManager::FinishProcessing() {
    while (IsProcessing()) UpdateProcessing();
}
