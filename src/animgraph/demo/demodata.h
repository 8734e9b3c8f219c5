#pragma once
// A recording of a character's animation: what was captured, and blocks of about three seconds with the tracks of its
// bones and chains of bones, its tags and its events.
//
// In a stream of bits, a header is followed by the blocks, to the end. Times are seconds in memory and ticks there.

#include "animgraph/demo/democapture.h"
#include "animgraph/demo/tracks.h"
#include "morv0/keyvalues3.h"

struct DemoBoneInfo_t {
    CUtlString m_name;
    int32_t m_nBoneIndex = -1; // in the current model, and not in the stream; -1 when it has no such bone
};

// The bones of a chain are the first, the one where it bends, and the end, which reaches for a target.
struct DemoIKChainInfo_t {
    Vector m_vHingeAxis;
    DemoBoneInfo_t m_parent; // that the target moves with
    DemoBoneInfo_t m_first, m_middle, m_end;
    IKChannelMode m_eMode = {};
};

struct DemoBoneTracks_t {
    RotationTrack_t m_rotation;
    TranslationTrack_t m_translation;
    ScaleTrack_t m_scale;
};
struct DemoIKTracks_t {
    RotationTrack_t m_rotation;
    TranslationTrack_t m_translation;
};
struct DemoTagSpan_t {
    float m_flStart = 0, m_flEnd = 0;
};
struct DemoTagSpans_t {
    uint32_t m_nTagId = 0;
    std::vector<DemoTagSpan_t> m_spans;
};
struct DemoEvent_t {
    uint32_t m_nEventId = 0;
    float m_flTime = 0;
    uint32_t m_nFlags = 0;
    KeyValues3 m_data;
};

struct DemoFrame_t {
    std::vector<DemoBoneTracks_t> m_boneTracks; // one for each captured bone
    std::vector<DemoIKTracks_t> m_ikTracks;     // and for each chain
    std::vector<DemoTagSpans_t> m_tagSpans;
    std::vector<DemoEvent_t> m_events;
    uint32_t m_nStartTick = 0, m_nEndTick = 0;
    float m_flStartTime = 0, m_flEndTime = 0;

    // The settings say how exactly.
    void Write(BitBufferWriter& writer, const CAnimDemoCaptureSettings& settings) const;
};

struct DemoData_t {
    std::vector<DemoFrame_t> m_frames;
    std::vector<DemoBoneInfo_t> m_boneInfos;
    std::vector<DemoIKChainInfo_t> m_ikChainInfos;
    uint32_t m_nVersion = 1;
    int32_t m_nSourceId = -1; // what the host calls the character
    float m_flTickInterval = 0;

    int32_t TimeToTick(float time) const;
    void WriteHeader(BitBufferWriter& writer) const;
    // False when the stream is damaged or was cut; the blocks before that place are there.
    bool Read(BitBufferReader& reader);

private:
    bool ReadHeader(BitBufferReader& reader);
    bool ReadFrame(BitBufferReader& reader, DemoFrame_t& frame) const;
};
