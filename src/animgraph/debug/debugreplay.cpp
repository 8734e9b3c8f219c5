/*
 * Keeps the latest updates of a graph in a ring of frames and puts them back into an instance. For
 * each recorded update BeginFrame takes a slot and stores the inputs, then CaptureInstanceState
 * completes the same frame with the resulting data, transform and time. ApplyInstanceData brings
 * back the result of the current frame, while ApplyInputs brings back only what went into it, so
 * that the graph can run again. AdvancePlayback moves the current frame along by the recorded
 * times. The mode decides which events listeners get, but BeginFrame and CaptureInstanceState
 * don't check it: that is up to their caller.
 */
#include "animgraph/debug/debugreplay.h"

#include "animgraph/graphinstance.h"
#include "morv0/logging.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <cmath>

CLASS(CAnimReplayFrame, void)
CLASS(CAnimGraphDebugReplay, void)

// --- Frames ---------------------------------------------------------------------------------------------

void CAnimGraphDebugReplay::SetFrameCapacity(int capacity) {
    // All frames are dropped and any recording or playback ends here without an event. A negative
    // capacity counts as zero, and BeginFrame then stores nothing.
    m_eMode = Mode::Idle;
    m_frameList.clear();
    m_frameList.resize(std::max(capacity, 0));
    m_startIndex = m_writeIndex = m_frameCount = 0;
}

CAnimReplayFrame* CAnimGraphDebugReplay::GetFrame(int frame) const {
    if (frame < 0 || frame >= GetFrameCount() || m_startIndex < 0) return nullptr;
    // Frames count from the oldest, slots from the start of the list: with capacity 4 and start 3,
    // frame 2 is in slot (3 + 2) % 4 = 1. The sum has 64 bits because a start index from a file
    // can be near the limit of an int. The check above also rules out a capacity of zero, by which
    // % can't divide.
    return m_frameList[(int64_t(m_startIndex) + frame) % GetFrameCapacity()].Get();
}

void CAnimGraphDebugReplay::SetCurrentFrame(int frame) {
    // The number is kept even if there is no such frame; the clock then stays where it was.
    m_nCurrentFrame = frame;
    if (const CAnimReplayFrame* found = GetFrame(frame)) m_flClock = found->m_timeStamp;
}

float CAnimGraphDebugReplay::GetFrameTime(int frame) const {
    const CAnimReplayFrame* found = GetFrame(frame);
    return found ? found->m_timeStamp : 0;
}

float CAnimGraphDebugReplay::GetDuration() const {
    const int count = GetFrameCount();
    // Can be negative when the times of a file aren't in order, which AdvancePlayback allows for.
    return count < 2 ? 0 : GetFrameTime(count - 1) - GetFrameTime(0);
}

CTransform CAnimGraphDebugReplay::GetCurrentTransform() const {
    const CAnimReplayFrame* frame = GetFrame(m_nCurrentFrame);
    return frame ? frame->m_localToWorldTransform : CTransform();
}

void CAnimGraphDebugReplay::SetCurrentTransform(const CTransform& transform) {
    CAnimReplayFrame* frame = GetFrame(m_nCurrentFrame);
    if (IsRecording() && frame) frame->m_localToWorldTransform = transform;
}

bool CAnimGraphDebugReplay::SaveKV3(KeyValues3& value) const {
    CUtlString error;
    if (SaveObject(*this, value, &error)) return true;
    Warning("The replay of an animation graph can't be saved: %s\n", error.Get());
    return false;
}

bool CAnimGraphDebugReplay::LoadKV3(const KeyValues3& value) {
    CUtlString error = "It has no frames";
    // Without the member LoadObject isn't called and the text above is the reason that gets
    // logged. The indices are taken as they come; GetFrame, GetFrameCount and BeginFrame check
    // them when they are used.
    if (value.FindMember("m_frameList") && LoadObject(*this, value, &error)) return true;
    Warning("This is no replay of an animation graph: %s\n", error.Get());
    return false;
}

// --- Between the frames and the graph -------------------------------------------------------------------

// Into the memory that the block has: frames of the ring are written again and again.
static void Keep(CUtlBinaryBlock& block, std::span<const std::byte> bytes) {
    const auto* first = reinterpret_cast<const uint8_t*>(bytes.data());
    block.assign(first, first + bytes.size());
}

void CAnimGraphDebugReplay::BeginFrame(CAnimationGraphInstance& instance) {
    if (m_frameList.empty()) return;
    const bool isRing = m_frameList.IsValidIndex(m_startIndex) && m_frameList.IsValidIndex(m_writeIndex);
    if (!isRing || m_frameCount != GetFrameCount()) m_startIndex = m_writeIndex = m_frameCount = 0; // a damaged file's
    CSmartPtr<CAnimReplayFrame>& frame = m_frameList[m_writeIndex];
    // A slot that was used before keeps its frame object, so whoever still holds that frame sees
    // it change.
    if (!frame) frame = new CAnimReplayFrame;
    m_writeIndex = (m_writeIndex + 1) % GetFrameCapacity();
    // When the ring is full, the slot just taken was that of the oldest frame, so the next slot
    // becomes the start. With capacity 3 and both indices at 0, slot 0 is written, both indices
    // become 1, and the new frame is number 2: (1 + 2) % 3 = 0.
    if (m_frameCount < GetFrameCapacity())
        ++m_frameCount;
    else
        m_startIndex = m_writeIndex;
    m_nCurrentFrame = m_frameCount - 1;

    const std::span<const std::byte> data = instance.GetContext().GetInstanceData().GetBytes();
    const std::span<const CAnimUpdateSharedData::DataRange> ranges = instance.GetGraph().GetReplayInputRanges();
    frame->m_inputDataBlocks.resize(ranges.size());
    for (size_t i = 0; i < ranges.size(); ++i)
        Keep(frame->m_inputDataBlocks[i], data.subspan(ranges[i].offset, ranges[i].size));
    frame->m_startingLocalToWorldTransform = instance.GetSettings().m_startingLocalToWorld;
}

void CAnimGraphDebugReplay::CaptureInstanceState(const CAnimationGraphInstance& instance) {
    // Takes the newest frame and not the current one, which a tool may have moved since.
    // BeginFrame must have run for this update, or the frame of an earlier one is overwritten.
    CAnimReplayFrame* frame = GetFrame(GetFrameCount() - 1);
    if (!frame) return;
    Keep(frame->m_instanceData, instance.GetContext().GetInstanceData().GetBytes());
    frame->m_localToWorldTransform = instance.GetSettings().m_finalLocalToWorld;
    frame->m_timeStamp = instance.GetContext().GetTime();
}

bool CAnimGraphDebugReplay::ApplyInstanceData(CAnimationGraphInstance& instance, std::optional<float> time) const {
    const CAnimReplayFrame* frame = GetFrame(m_nCurrentFrame);
    return frame && instance.RestoreInstanceData(std::as_bytes(std::span(frame->m_instanceData)), time);
}

bool CAnimGraphDebugReplay::ApplyInputs(CAnimationGraphInstance& instance) const {
    const CAnimReplayFrame* frame = GetFrame(m_nCurrentFrame);
    const std::span<const CAnimUpdateSharedData::DataRange> ranges = instance.GetGraph().GetReplayInputRanges();
    // Everything that can refuse the frame is checked before the first write, so that false leaves
    // the instance as it was. The stored instance data serves to tell whether the frame belongs to
    // this graph's layout.
    if (!frame || frame->m_inputDataBlocks.size() != ranges.size() ||
        !instance.GetGraph().GetInstanceLayout()->IsOfThisLayout(std::as_bytes(std::span(frame->m_instanceData))))
        return false;
    const std::span<std::byte> data = instance.GetContext().GetInstanceData().GetBytes();
    for (size_t i = 0; i < ranges.size(); ++i) {
        const CUtlBinaryBlock& block = frame->m_inputDataBlocks[i];
        if (block.size() == ranges[i].size) // else the file is damaged
            std::ranges::copy(std::as_bytes(std::span(block)), data.subspan(ranges[i].offset).begin());
    }
    PerTickSettings_t& settings = instance.GetSettings();
    // Has to come before the next line, which overwrites the value that is saved here.
    settings.m_prevLocalToWorld = settings.m_startingLocalToWorld; // the data is that of the frame before
    settings.m_startingLocalToWorld = frame->m_startingLocalToWorldTransform;
    instance.GetContext().BringIntoOrder();
    return true;
}

// --- Recording and playback -----------------------------------------------------------------------------

void CAnimGraphDebugReplay::StartRecording() {
    if (IsRecording()) return;
    // Sent before the mode changes, so listeners still see IsPlaying as true.
    if (IsPlaying()) Notify(&IAnimReplayListener::OnPlaybackStopped);
    m_eMode = Mode::Recording;
    Notify(&IAnimReplayListener::OnRecordingStarted);
}

void CAnimGraphDebugReplay::StartPlayback() {
    if (IsPlaying()) return;
    m_eMode = Mode::Playing;
    // Choosing the same frame again sets the clock to its time, so that playback starts from there
    // and not from where the clock last stood.
    SetCurrentFrame(m_nCurrentFrame);
    Notify(&IAnimReplayListener::OnPlaybackStarted);
}

void CAnimGraphDebugReplay::Stop() {
    if (m_eMode == Mode::Idle) return;
    // The mode tells which event to send, so it is reset only afterwards.
    Notify(IsRecording() ? &IAnimReplayListener::OnRecordingStopped : &IAnimReplayListener::OnPlaybackStopped);
    m_eMode = Mode::Idle;
}

void CAnimGraphDebugReplay::AdvancePlayback(float elapsed) {
    const int count = GetFrameCount();
    if (m_bPaused || m_nCurrentFrame < 0 || count == 0) return;
    m_flClock += elapsed;
    const float duration = GetDuration(), end = GetFrameTime(count - 1);
    // Written this way round so that a duration that is NaN also ends here.
    if (!(duration > 0)) { // all frames are of the same moment: there is nowhere to go on to
        if (m_flClock > end) SetCurrentFrame(count - 1);
        return;
    }
    // With frames at 10, 11 and 12 the duration is 2. A clock of 17 is 5 past the end, and fmod
    // leaves 1 of that, so it becomes 13.
    if (m_flClock - end > duration) m_flClock = end + std::fmod(m_flClock - end, duration); // whole rounds
    // Two rounds at most are left, also when the times of a damaged file go up and down.
    int next = (m_nCurrentFrame + 1) % count;
    // A frame becomes current once the clock is past its time, not when it is equal. In the
    // example above, 13 passes all three frames and drops to 11 at the wrap; then it passes 10 but
    // not 11, and frame 0 is current.
    for (int steps = 0; steps < 2 * count && m_flClock > GetFrameTime(next); ++steps) {
        m_nCurrentFrame = next++;
        if (next < count) continue;
        next = 0;
        m_flClock -= duration;
    }
}

// --- Listeners ------------------------------------------------------------------------------------------

AnimReceipt CAnimGraphDebugReplay::RegisterListener(IAnimReplayListener* listener) {
    if (!listener) return nullptr;
    m_Listeners.push_back(listener);
    // The function holds a reference to the replay, so the list is still there when it runs. It
    // removes one entry, so a listener that registered twice stays until both receipts are gone.
    return {this, [self = CSmartPtr(this), listener](void*) {
                auto found = std::ranges::find(self->m_Listeners, listener);
                if (found != self->m_Listeners.end()) self->m_Listeners.erase(found);
            }};
}

template <class... Arguments>
void CAnimGraphDebugReplay::Notify(void (IAnimReplayListener::*event)(Arguments...), Arguments... arguments) {
    const CSmartPtr self(this);                                      // listeners may let go of the replay,
    const std::vector<IAnimReplayListener*> listeners = m_Listeners; // and go themselves
    // The last to register hears it first. Who was removed by an earlier call is skipped, and who
    // was added meanwhile isn't in the copy.
    for (size_t i = listeners.size(); i-- > 0;)
        if (std::ranges::count(m_Listeners, listeners[i])) (listeners[i]->*event)(arguments...);
}

void CAnimGraphDebugReplay::NotifyPlaybackFrameChanged() {
    if (m_nNotifiedFrame == m_nCurrentFrame) return;
    // Remembered also when nothing is playing, so that a move made then isn't announced later as
    // one of the playback.
    m_nNotifiedFrame = m_nCurrentFrame;
    if (IsPlaying()) Notify(&IAnimReplayListener::OnPlaybackFrameChanged, m_nCurrentFrame);
}
