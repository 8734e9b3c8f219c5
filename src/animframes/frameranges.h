#pragma once
// Parts of an animation, frames that are held for a while, and one animation that runs into another.
//
// Each replaces the streams and frames of `destination`, which may be one of the sources. It keeps its frame rate and
// settings.

#include "animframes/animframes.h"

#include <map>

// Takes the frames from `start` to `end`, both included. A negative start is 0, and a negative end is the last frame.
// Beyond the last frame it is repeated, as far as an animation may be long.
constexpr int kMaxAnimFrames = 1000000;
void ExtractFrameRange(CAnimFrameData& destination, const CAnimFrameData& source, int start, int end);

// The same with some frames repeated: for the number of a source frame, how often it comes again. What can't be done is
// told in the error text, unless that is null.
using AnimHoldFrames = std::map<int, int>;
void ExtractFrameRangeWithHolds(CAnimFrameData& destination, const CAnimFrameData& source, int start, int end,
                                const AnimHoldFrames& holds, CBufferString* errorText);
// The source's frame for each frame of the result; none when there is nothing to take, or far too much.
CUtlVector<int> BuildAnimFrameRemap(int sourceFrameCount, int start, int end, const AnimHoldFrames& holds,
                                    CBufferString* errorText);

// Blends the last frames of A into the first frames of B. The side with fewer frames stands still for the rest. `full`
// puts what comes before and after around it. Nothing happens unless both have the same streams, in order, and the same
// space for their bones.
void Crossfade(CAnimFrameData& destination, const CAnimFrameData& a, int framesFromEndOfA, const CAnimFrameData& b,
               int framesFromStartOfB, bool full);
