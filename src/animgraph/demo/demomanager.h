#pragma once
// Records the animation of one character into a small stream of bytes, and plays it on any character that has bones of
// the same names.
//
//     CAnimDemoManager& demo = instance->GetDemoManager();
//     demo.StartRecording(); // what the graph's demo settings component names, in each update and pose
//     demo.StopRecording();
//     Save(demo.GetRecordedData(), demo.GetStartTick(), demo.GetEndTick());
//
//     if (!demo.LoadRecordedData(bytes)) …
//     demo.StartPlayback(); // instead of the graph, as long as it lasts

#include "animgraph/demo/democapture.h"
#include "animgraph/updatecontext.h"

struct DemoData_t;
struct DemoFrame_t;
struct DemoTagSpan_t;

class CAnimDemoManager : public IAnimDemoManager {
public:
    explicit CAnimDemoManager(CAnimUpdateContext& context);
    CAnimDemoManager(const CAnimDemoManager& other); // of the same character
    // Takes the recording over, for the character that this one has. Only one of the same graph and model goes on with
    // a recording that hasn't ended.
    CAnimDemoManager& operator=(const CAnimDemoManager& other);
    ~CAnimDemoManager() override;
    FIELDS(CAnimDemoManager)
    END_FIELDS

    bool IsRecording() const override { return m_eState == State::Recording; }
    bool StartRecording() override;
    int StopRecording() override;
    bool IsPlayingBack() const override { return m_eState == State::PlayingBack; }
    void StartPlayback() override;
    void StopPlayback() override;
    int GetStartTick() const override { return m_nStartTick; } // of what was recorded or loaded
    int GetEndTick() const override { return m_nEndTick; }
    std::span<const uint8_t> GetRecordedData() const override { return m_Bytes; }
    bool LoadRecordedData(std::span<const uint8_t> bytes) override;

    // A finished block is compressed bone by bone, so that no update takes long. The host calls this when it has time;
    // what is left when the next block ends is done then.
    bool IsProcessing() const override { return m_nNextEntry >= 0; }
    void UpdateProcessing() override;

    // --- For the graph instance --------------------------------------------------------------------------

    void RecordEvents(float previousTime, float time); // after an update
    void RecordPose(const CAnimPose& pose, float time);
    void PlaybackEvents(float previousTime, float time); // instead of an update
    void ApplyToPose(CPoseEvaluationContext& evaluation, CAnimPose& pose, float time) const;

private:
    enum class State { Idle, Recording, PlayingBack };
    struct Block; // what was sampled since the last one ended

    void FindBaseSequence();
    void FindBones(DemoData_t& data) const;
    void ReplaceData(DemoData_t data);
    void StartBlock();
    void FinishBlock(); // into a new frame, whose tracks are to be reduced
    void FinishProcessing();
    void AddBoneTracks(DemoFrame_t& frame) const;
    void AddIKTracks(DemoFrame_t& frame) const;
    template <class Function> void AppendBits(Function write);

    CAnimUpdateContext& m_Context;
    CAnimDemoCaptureSettings m_Settings;
    int m_nBaseSequence = -1; // the pose under the recorded bones; -1 is the bind pose
    float m_flBaseCycle = 0;

    State m_eState = State::Idle;
    std::unique_ptr<DemoData_t> m_pData;
    std::unique_ptr<Block> m_pBlock;
    bool m_bHasAllFrames = true; // else only the bytes tell what came before the last block
    std::vector<uint8_t> m_Bytes;
    int m_nBits = 0;       // of them, the last byte may have fewer
    int m_nNextEntry = -1; // of the last frame, to be reduced; -1: nothing is left to do
    int m_nStartTick = -1, m_nEndTick = -1;
};
