#pragma once
// Records everything that a running graph knows, update by update, so that tools can show it again, stop at any frame,
// and run that one once more to look into it.
//
//     CSmartPtr<CAnimGraphDebugReplay> replay(new CAnimGraphDebugReplay);
//     instance->SetDebugReplay(replay);
//     replay->StartRecording(); // the instance records in its updates,
//     replay->StartPlayback();  // and now shows the frames instead of running the graph
//
// One thread at a time uses a replay. It can be saved as a document. A frame that another graph has recorded, or an
// earlier version of this one, isn't shown.

#include "animgraph/igraphinstance.h"
#include "mathlib/decl_types.h"
#include "schemalib/platform_types.h"

#include <algorithm>

class CAnimationGraphInstance;

class CAnimReplayFrame : public CRefMT {
public:
    FIELDS(CAnimReplayFrame)
    FIELD(CUtlVector<CUtlBinaryBlock>, m_inputDataBlocks) // what the game told the graph before the update
    FIELD(CUtlBinaryBlock, m_instanceData)                // after it
    FIELD(CTransform, m_startingLocalToWorldTransform)    // that the update got
    FIELD(CTransform, m_localToWorldTransform)            // that the pose was made for
    FIELD(float, m_timeStamp)                             // of the graph, in seconds
    END_ROOT
};

// Holds the latest frames. Frame 0 is the oldest of them.
class CAnimGraphDebugReplay : public IAnimGraphDebugReplay {
public:
    CAnimGraphDebugReplay() { SetFrameCapacity(6000); }

    FIELDS(CAnimGraphDebugReplay)
    FIELD(CUtlString, m_animGraphFileName)                      // for tools
    FIELD(CUtlVector<CSmartPtr<CAnimReplayFrame>>, m_frameList) // a ring; null where nothing was written yet
    FIELD(int32_t, m_startIndex)                                // where the oldest frame is
    FIELD(int32_t, m_writeIndex)                                // where the next one goes
    FIELD(int32_t, m_frameCount)
    END_ROOT

    [[nodiscard]] AnimReceipt RegisterListener(IAnimReplayListener* listener) override;
    const CUtlString& GetAnimGraphFileName() const override { return m_animGraphFileName; }
    void SetAnimGraphFileName(const CUtlString& name) override { m_animGraphFileName = name; }

    bool IsRecording() const override { return m_eMode == Mode::Recording; }
    void StartRecording() override;
    void StopRecording() override { Stop(); }
    bool IsPlaying() const override { return m_eMode == Mode::Playing; }
    void StartPlayback() override;
    void StopPlayback() override { Stop(); }
    bool IsPaused() const override { return m_bPaused; }
    void SetPaused(bool paused) override { m_bPaused = paused; }

    int GetFrameCapacity() const override { return m_frameList.Count(); }
    void SetFrameCapacity(int capacity) override;
    // A file may say anything.
    int GetFrameCount() const override { return std::clamp(m_frameCount, 0, GetFrameCapacity()); }
    int GetCurrentFrame() const override { return m_nCurrentFrame; }
    void SetCurrentFrame(int frame) override;
    float GetFrameTime(int frame) const override;
    float GetDuration() const override;
    CTransform GetCurrentTransform() const override;
    void SetCurrentTransform(const CTransform& transform) override; // while recording
    bool SaveKV3(KeyValues3& value) const override;
    bool LoadKV3(const KeyValues3& value) override;

    // The next update of the instance is that of the current frame once more. The first frame can't be run again.
    void RequestFrameResimulation() override {
        m_bResimulationRequested = m_bResimulationRequested || m_nCurrentFrame > 0;
    }

    // --- For the graph instance --------------------------------------------------------------------------

    void BeginFrame(CAnimationGraphInstance& instance);                 // before the graph runs
    void CaptureInstanceState(const CAnimationGraphInstance& instance); // after it, and after its pose was made
    // False when there is no such frame of this graph; then nothing has changed. With a time, the clock stands there
    // now.
    bool ApplyInstanceData(CAnimationGraphInstance& instance, std::optional<float> time = {}) const;
    bool ApplyInputs(CAnimationGraphInstance& instance) const;
    void AdvancePlayback(float elapsed);
    bool IsFrameResimulationRequested() const { return m_bResimulationRequested; }
    void ClearFrameResimulationRequest() { m_bResimulationRequested = false; }
    void NotifyFrameRecorded() { Notify(&IAnimReplayListener::OnFrameRecorded); }
    void NotifyPlaybackFrameChanged();

private:
    enum class Mode { Idle, Recording, Playing };

    void Stop(); // either
    template <class... Arguments> void Notify(void (IAnimReplayListener::*event)(Arguments...), Arguments... arguments);
    CAnimReplayFrame* GetFrame(int frame) const; // null when there is none

    std::vector<IAnimReplayListener*> m_Listeners;
    Mode m_eMode = Mode::Idle;
    float m_flClock = 0; // of the playback, in the time of the graph
    int m_nCurrentFrame = 0;
    int m_nNotifiedFrame = 0;
    bool m_bPaused = false;
    bool m_bResimulationRequested = false;
};
