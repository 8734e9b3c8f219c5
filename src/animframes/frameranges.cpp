/*
 * Builds animations out of the frames of others. A range, with or without holds, becomes a list
 * with one source frame for each frame of the result, and TakeFrames copies the values by that
 * list. Crossfade writes its frames directly, blending where the two overlap. Both fill a separate
 * result first and hand it over with COPY_FRAMES, so the destination may be a source and keeps its
 * rate and settings.
 */
#include "animframes/frameranges.h"

// The source's streams without values.
static CAnimFrameData MakeLike(const CAnimFrameData& source) {
    CAnimFrameData result;
    for (int i = 0; i < source.GetStreamCount(); ++i)
        result.AddStream(source.GetStreamName(i), source.GetStreamType(i));
    // A second pass, because SetStreamParent refuses a parent that doesn't exist yet, and a child
    // may come before its parent.
    for (int i = 0; i < source.GetStreamCount(); ++i) result.SetStreamParent(i, source.GetStream(i).m_nParent);
    return result;
}

static void TakeFrames(CAnimFrameData& destination, const CAnimFrameData& source, std::span<const int> frames) {
    CAnimFrameData result;
    // With nothing to take, the result has no streams either, and the destination loses those it
    // had.
    if (source.GetFrameCount() > 0 && !frames.empty()) result = MakeLike(source);
    result.SetFrameCount(int(frames.size()));
    for (int i = 0; i < result.GetStreamCount(); ++i)
        result.GetStream(i).CopyValuesFrom(0, source.GetStream(i), frames);
    destination.CopyFrom(result, CAnimFrameData::COPY_FRAMES);
}

void ExtractFrameRange(CAnimFrameData& destination, const CAnimFrameData& source, int start, int end) {
    const int last = source.GetFrameCount() - 1;
    if (end < 0) end = last;
    start = std::max(start, 0);
    // Cuts the range to kMaxAnimFrames. The sum needs 64 bits, as a large start would overflow an
    // int.
    end = int(std::min<int64_t>(end, int64_t(start) + kMaxAnimFrames - 1));
    CUtlVector<int> frames;
    for (int64_t frame = start; frame <= end; ++frame) frames.push_back(int(std::min<int64_t>(frame, last)));
    TakeFrames(destination, source, frames);
}

CUtlVector<int> BuildAnimFrameRemap(int sourceFrameCount, int start, int end, const AnimHoldFrames& holds,
                                    CBufferString* errorText) {
    if (sourceFrameCount < 1) return {};
    const int last = sourceFrameCount - 1;
    start = std::max(start, 0);
    // Only an open end is an error here. A given end may lie beyond the source, whose last frame
    // is then repeated.
    if (end < 0 && last < start) {
        if (errorText)
            errorText->Format("Start frame :: %d > End frame :: %d, will result in an empty animation", start, last);
        return {};
    }
    end = end < 0 ? last : std::max(end, start);

    AnimHoldFrames usable;
    for (const auto& [frame, count] : holds) {
        // Of holds that are out of range or empty, only the first is told, and only if the text is
        // still empty. The flag is also false without a text, which guards the two branches below.
        const bool isInRange = frame >= start && frame <= end, isFirstProblem = errorText && errorText->IsEmpty();
        if (isInRange && count > 0) {
            // A hold beyond the source but within the range still counts: it repeats the last
            // frame.
            usable.emplace(frame, count);
            if (frame > last && errorText)
                errorText->AppendFormat(
                    "Hold Frame %d Remapped To Last Frame Of Source Anim, Valid Range: [ %d, %d ]", frame, start, last);
        } else if (!isInRange && isFirstProblem) {
            errorText->AppendFormat("Hold Frame %d Out Of Range, Valid Range: [ %d, %d ]", frame, start, end);
        } else if (isFirstProblem) {
            errorText->AppendFormat("Ignoring Empty Hold Frame :: %d, Count :: %d, Count Must Be > 0", frame, count);
        }
    }
    // Counted in 64 bits and checked before the list is built, so that a huge hold is refused
    // without asking for its memory.
    int64_t length = int64_t(end) - start + 1;
    for (const auto& [frame, count] : usable) length += count;
    if (length > kMaxAnimFrames) {
        if (errorText)
            errorText->Format(
                "The animation would have %lld frames, the limit is %d", (long long)length, kMaxAnimFrames);
        return {};
    }
    CUtlVector<int> frames;
    for (int64_t frame = start; frame <= end; ++frame) { // the last one may be the largest number
        const auto hold = usable.find(int(frame));
        // Each frame comes once, plus its hold: frame 3 held 2 times gives 3, 3, 3. Clamping comes
        // after the lookup, so holds go by the number in the range. From ten frames, 7 to 11 with
        // 9 and 11 held once gives 7, 8 and then five times 9.
        frames.insert(
            frames.end(), 1 + size_t(hold == usable.end() ? 0 : hold->second), int(std::min<int64_t>(frame, last)));
    }
    return frames;
}

void ExtractFrameRangeWithHolds(CAnimFrameData& destination, const CAnimFrameData& source, int start, int end,
                                const AnimHoldFrames& holds, CBufferString* errorText) {
    const CUtlVector<int> frames = BuildAnimFrameRemap(source.GetFrameCount(), start, end, holds, errorText);
    // Even without holds the list is needed first, for its errors: a range above the limit is
    // refused here, where ExtractFrameRange alone would cut it.
    if (holds.empty() && !frames.empty())
        ExtractFrameRange(destination, source, start, end);
    else
        TakeFrames(destination, source, frames);
}

// --- Crossfades ---

static bool HaveSameStreams(const CAnimFrameData& a, const CAnimFrameData& b) {
    // Crossfade pairs streams by index alone, so their order has to match too.
    if (a.GetStreamCount() != b.GetStreamCount()) return false;
    for (int i = 0; i < a.GetStreamCount(); ++i)
        if (a.GetStreamType(i) != b.GetStreamType(i) || K_stricmp_fast(a.GetStreamName(i), b.GetStreamName(i)) != 0)
            return false;
    return true;
}

static void BlendFrame(CAnimFrameStream& out, int frame, const CAnimFrameStream& a, int frameOfA,
                       const CAnimFrameStream& b, int frameOfB, float weight) {
    alignas(16) std::byte value[sizeof(CTransform)];
    if (out.GetBaseDataType() == MeshValueType::Int) { // these count up, other than those of a mesh
        const int32_t from = a.GetFrame<int32_t>(frameOfA), to = b.GetFrame<int32_t>(frameOfB);
        // The difference of two ints may not fit an int, so it is taken as a double. The step is
        // cut towards 0: halfway from 1 to 4 is 2.
        const int32_t between = int32_t(from + int64_t((double(to) - from) * weight));
        out.SetValue(frame, &between);
    } else if (BlendMeshValue(out.GetBaseDataType(), value, a.GetValue(frameOfA), b.GetValue(frameOfB), weight)) {
        out.SetValue(frame, value);
    }
}

void Crossfade(CAnimFrameData& destination, const CAnimFrameData& a, int framesFromEndOfA, const CAnimFrameData& b,
               int framesFromStartOfB, bool full) {
    if (a.m_bModelSpace != b.m_bModelSpace || !HaveSameStreams(a, b)) return;
    CAnimFrameData result = MakeLike(a);
    const int countA = a.GetFrameCount(), countB = b.GetFrameCount();
    // If either side has no frames, the destination gets A's streams without frames.
    if (countA > 0 && countB > 0) {
        const int fadeOut = std::clamp(framesFromEndOfA, 0, countA), fadeIn = std::clamp(framesFromStartOfB, 0, countB);
        // The longer side sets the length of the blend. Fading 3 frames of 4 into 3 of 4, in full,
        // gives 1 before, 3 blended and 1 after.
        const int blendCount = std::max(fadeOut, fadeIn), before = full ? countA - fadeOut : 0;
        result.SetFrameCount(before + blendCount + (full ? countB - fadeIn : 0));
        for (int i = 0; i < result.GetStreamCount(); ++i) {
            CAnimFrameStream& out = result.GetStream(i);
            const CAnimFrameStream &fromA = a.GetStream(i), &fromB = b.GetStream(i);
            for (int frame = 0; frame < before; ++frame) out.CopyValueFrom(frame, fromA, frame);
            for (int frame = 0; frame < blendCount; ++frame) {
                // Runs from 0 to 1 over the blend; a single frame has no span to divide by and is
                // an even mix. The weight made from it below starts and ends gently: a third of
                // the way it is 7/27.
                const float t = blendCount > 1 ? float(frame) * (1.0f / float(blendCount - 1)) : 0.5f;
                BlendFrame(out,
                           before + frame,
                           fromA,
                           std::min(countA - fadeOut + frame, countA - 1),
                           fromB,
                           std::min(frame, std::max(fadeIn - 1, 0)),
                           t * t * (3 - 2 * t));
            }
            // Goes on in B right after the frames that the blend used up.
            for (int frame = before + blendCount; frame < result.GetFrameCount(); ++frame)
                out.CopyValueFrom(frame, fromB, fadeIn + frame - before - blendCount);
        }
    }
    destination.CopyFrom(result, CAnimFrameData::COPY_FRAMES);
}
