/*
 * Turns a recording into a stream of bits and back. The header lists the bones and chains by name,
 * and the blocks that follow hold tracks in the same order, so a track finds its bone by position
 * alone. Nothing marks where a field begins, so each reading function has to take the fields
 * exactly as its writing counterpart puts them. Reading goes on until less than a byte is left, or
 * until a block fails.
 */
#include "animgraph/demo/demodata.h"

#include "morv0/kv3text.h"
#include "morv0/logging.h"

#include <algorithm>
#include <cmath>

// Rounds to the nearest tick for times from zero up: with an interval of 0.25, a time of 0.7 gives
// 2.8 + 0.5 = 3.3, so tick 3.
int32_t DemoData_t::TimeToTick(float time) const {
    const float tick = time / m_flTickInterval + 0.5f;
    // The limit is 2 to the 31st. Larger values, and the infinity or NaN that an interval of zero
    // gives, fail the comparison and become 0, as their conversion to int32_t would be undefined.
    return std::abs(tick) < 2147483648.0f ? int32_t(tick) : 0;
}

// --- Header ---------------------------------------------------------------------------------------------

static constexpr int kAxisBits = 16;
// For the least size of an entry, which goes to ReadCount along with the reader. A chain has three
// axis numbers, a mode and four names with at least a terminator: 4 * 6 + 4 * 8 = 56 bits.
static constexpr int kMinNumberBits = 6;

void DemoData_t::WriteHeader(BitBufferWriter& writer) const {
    WriteUBitVar(writer, m_nVersion);
    WriteUBitVar(writer, uint32_t(m_boneInfos.size()));
    WriteUBitVar(writer, uint32_t(m_ikChainInfos.size()));
    writer.WriteBits(&m_nSourceId, 32);
    writer.WriteFloat(m_flTickInterval);
    for (const DemoBoneInfo_t& bone : m_boneInfos) writer.WriteString(bone.m_name.Get());
    for (const DemoIKChainInfo_t& chain : m_ikChainInfos) {
        for (int i = 0; i < 3; ++i) WriteQuantizedFloat(writer, chain.m_vHingeAxis[i], 1, kAxisBits);
        for (const DemoBoneInfo_t* bone : {&chain.m_parent, &chain.m_first, &chain.m_middle, &chain.m_end})
            writer.WriteString(bone->m_name.Get());
        WriteUBitVar(writer, uint32_t(chain.m_eMode));
    }
}

static void ReadName(BitBufferReader& reader, CUtlString& name) {
    CBufferString text;
    reader.ReadString(&text);
    name = text.Get();
}

bool DemoData_t::ReadHeader(BitBufferReader& reader) {
    m_nVersion = ReadUBitVar(reader);
    const int boneCount = ReadCount(reader, 8), chainCount = ReadCount(reader, 4 * kMinNumberBits + 4 * 8);
    m_nSourceId = int32_t(reader.ReadUBits(32));
    m_flTickInterval = reader.ReadFloat();
    // Both lists get their size before any name is read, because the two counts stand ahead of all
    // entries.
    m_boneInfos.resize(boneCount);
    m_ikChainInfos.resize(chainCount);
    for (DemoBoneInfo_t& bone : m_boneInfos) ReadName(reader, bone.m_name);
    for (DemoIKChainInfo_t& chain : m_ikChainInfos) {
        for (int i = 0; i < 3; ++i) chain.m_vHingeAxis[i] = ReadQuantizedFloat(reader, 1, kAxisBits);
        for (DemoBoneInfo_t* bone : {&chain.m_parent, &chain.m_first, &chain.m_middle, &chain.m_end})
            ReadName(reader, bone->m_name);
        const uint32_t mode = ReadUBitVar(reader);
        // Tested before the cast, since the solver compares modes by their order.
        if (mode > uint32_t(IKChannelMode::OneBone_Translate)) return false;
        chain.m_eMode = IKChannelMode(mode);
    }
    // One test for overflow covers all reads above. An interval that is negative or not finite
    // would spoil the times that ReadFrame computes from ticks; zero is accepted.
    return !reader.IsOverflowed() && std::isfinite(m_flTickInterval) && m_flTickInterval >= 0;
}

// --- Blocks ---------------------------------------------------------------------------------------------

static void WriteEvent(BitBufferWriter& writer, const DemoEvent_t& event) {
    // Stays empty for an event without data. The size is then written as 0, and ReadEvent doesn't
    // touch m_data.
    std::string payload;
    CUtlString error;
    if (event.m_data.GetType() != KV3BasicType::Null &&
        !SaveKV3(g_KV3Encoding_BinaryBC, g_KV3Format_Generic, event.m_data, &error, &payload))
        Warning("The data of animation event %u is not recorded: %s\n", event.m_nEventId, error.Get());
    WriteUBitVar(writer, event.m_nEventId);
    writer.WriteFloat(event.m_flTime);
    WriteUBitVar(writer, event.m_nFlags);
    WriteUBitVar(writer, uint32_t(payload.size()));
    writer.WriteBytes(payload.data(), int(payload.size()));
}

static bool ReadEvent(BitBufferReader& reader, DemoEvent_t& event) {
    event.m_nEventId = ReadUBitVar(reader);
    event.m_flTime = reader.ReadFloat();
    event.m_nFlags = ReadUBitVar(reader);
    std::string payload(ReadCount(reader, 8), '\0');
    reader.ReadBytes(payload.data(), int(payload.size()));
    // Only a stream that ends too early fails the event. The payload has a size of its own, so
    // when it can't be parsed the reader already stands at the next event, and a warning is
    // enough.
    if (reader.IsOverflowed()) return false;
    CUtlString error;
    if (!payload.empty() && !LoadKV3(&event.m_data, &error, payload))
        Warning("The recorded data of animation event %u can't be read: %s\n", event.m_nEventId, error.Get());
    return true;
}

// The settings have to be those the tracks were reduced with, as ReduceTracks has already rounded
// the rotations to the same limit.
void DemoFrame_t::Write(BitBufferWriter& writer, const CAnimDemoCaptureSettings& settings) const {
    for (size_t count : {m_boneTracks.size(), m_ikTracks.size(), m_tagSpans.size(), m_events.size()})
        WriteUBitVar(writer, uint32_t(count));
    WriteUBitVar(writer, m_nStartTick);
    WriteUBitVar(writer, m_nEndTick);
    for (const DemoBoneTracks_t& bone : m_boneTracks) {
        WriteTrack(writer, bone.m_rotation, settings.m_flMaxQuantizationErrorRotation);
        WriteTrack(writer, bone.m_translation, settings.m_flMaxQuantizationErrorTranslation);
        WriteTrack(writer, bone.m_scale, settings.m_flMaxQuantizationErrorScale);
    }
    for (const DemoIKTracks_t& chain : m_ikTracks) {
        WriteTrack(writer, chain.m_rotation, settings.m_flIkRotation_MaxQuantizationError);
        WriteTrack(writer, chain.m_translation, settings.m_flIkTranslation_MaxQuantizationError);
    }
    for (const DemoTagSpans_t& tag : m_tagSpans) {
        WriteUBitVar(writer, tag.m_nTagId);
        WriteUBitVar(writer, uint32_t(tag.m_spans.size()));
        for (const DemoTagSpan_t& span : tag.m_spans)
            writer.WriteFloat(span.m_flStart), writer.WriteFloat(span.m_flEnd);
    }
    for (const DemoEvent_t& event : m_events) WriteEvent(writer, event);
}

bool DemoData_t::ReadFrame(BitBufferReader& reader, DemoFrame_t& frame) const {
    const uint32_t boneCount = ReadUBitVar(reader), chainCount = ReadUBitVar(reader);
    // Playback uses the index of a track for the lists of the header, so there can't be more
    // tracks than names. Fewer are accepted.
    if (boneCount > m_boneInfos.size() || chainCount > m_ikChainInfos.size()) return false;
    // A tag has at least an id and a number of spans, 12 bits; an event has three numbers and a
    // time, 3 * 6 + 32 = 50 bits.
    const int tagCount = ReadCount(reader, 2 * kMinNumberBits), eventCount = ReadCount(reader, 3 * kMinNumberBits + 32);
    // The ticks of the keys count from the start of the block, so ReadTrack needs the start to
    // place them in time.
    const uint32_t start = frame.m_nStartTick = ReadUBitVar(reader);
    frame.m_nEndTick = ReadUBitVar(reader);
    frame.m_flStartTime = float(frame.m_nStartTick) * m_flTickInterval;
    frame.m_flEndTime = float(frame.m_nEndTick) * m_flTickInterval;

    frame.m_boneTracks.resize(boneCount);
    for (DemoBoneTracks_t& bone : frame.m_boneTracks)
        if (!ReadTrack(reader, bone.m_rotation, m_flTickInterval, start) ||
            !ReadTrack(reader, bone.m_translation, m_flTickInterval, start) ||
            !ReadTrack(reader, bone.m_scale, m_flTickInterval, start))
            return false;
    frame.m_ikTracks.resize(chainCount);
    for (DemoIKTracks_t& chain : frame.m_ikTracks)
        if (!ReadTrack(reader, chain.m_rotation, m_flTickInterval, start) ||
            !ReadTrack(reader, chain.m_translation, m_flTickInterval, start))
            return false;
    frame.m_tagSpans.resize(tagCount);
    for (DemoTagSpans_t& tag : frame.m_tagSpans) {
        tag.m_nTagId = ReadUBitVar(reader);
        tag.m_spans.resize(ReadCount(reader, 64));
        for (DemoTagSpan_t& span : tag.m_spans) span.m_flStart = reader.ReadFloat(), span.m_flEnd = reader.ReadFloat();
    }
    frame.m_events.resize(eventCount);
    for (DemoEvent_t& event : frame.m_events)
        if (!ReadEvent(reader, event)) return false;
    return !reader.IsOverflowed();
}

bool DemoData_t::Read(BitBufferReader& reader) {
    *this = {};
    // A header that fails may have filled some of the lists, so everything goes back to the
    // defaults.
    if (!ReadHeader(reader)) return *this = {}, false;
    // At most seven bits can be padding. A block is longer than that, since it begins with six
    // numbers.
    while (reader.GetNumBitsLeft() >= 8) { // the last byte is filled up
        if (ReadFrame(reader, m_frames.emplace_back())) continue;
        m_frames.pop_back();
        return false;
    }
    return true;
}
