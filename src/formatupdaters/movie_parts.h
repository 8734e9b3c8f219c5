#pragma once
// What animates movie documents.
//
// A channel carries a value from an attribute of one element to an attribute of another, and a log of the channel holds
// its course: keys with a time and a value, in layers. Channels belong to a channels clip. Animators move controls,
// elements that feed channels, which an animation set shows in a tree of control groups.

#include "formatupdaters/editing.h"

#include <algorithm>

// --- Channels ---

enum class ChannelSide { From, To };
// The channel at that attribute of an element, in any file.
CDmElement* FindChannel(const CDmElement& element, TextView attribute, ChannelSide side = ChannelSide::To);
CDmElement* FindChannelsClip(const CDmElement& channel);

enum class ChannelMode { Pass = 1, Play = 3 };
struct ChannelEnds {
    const CDmElement* from;
    const char* fromAttribute;
    const CDmElement* to;
    const char* toAttribute;
};
// A new channel of the clip, whose log has one layer. The type is that of logs, as in "DmeBoolLog".
CDmElement* CreateChannel(CDmElement& clip, const std::string& type, ChannelMode mode, const ChannelEnds& ends);

// --- Logs ---

struct LogType {
    const char* name; // as in "DmeFloatLog", "DmeFloatLogLayer" and "DmeFloatCurveInfo"
    DmAttributeType_t values;
};
// The type that an element of "DmeFloatLogLayer" has for the suffix "LogLayer", or null.
const LogType* FindLogType(const CDmElement& element, TextView suffix);

// The layer of the channel's log; null when there are several.
CDmElement* GetSingleLogLayer(const CDmElement* channel);
// Times were integers once. False when the layer has none that can be used.
bool HasLogTimes(const CDmElement* layer);

template <class T> struct LogKeys {
    explicit LogKeys(CDmElement* layer, bool addMissing = false)
        : times(layer, "times", addMissing), values(layer, "values", addMissing) {}
    bool IsValid() const { return times.IsValid() && values.IsValid(); }
    int Count() const { return std::min(times.Count(), values.Count()); }
    void Add(DmeTime_t time, const T& value) {
        times.AddToTail(time);
        values.AddToTail(value);
    }

    CDmArrayRef<DmeTime_t> times;
    CDmArrayRef<T> values;
};
// The value at a time that is not after the next key, and after the one before; `none` for a log without keys.
float Interpolate(const LogKeys<float>& keys, int next, DmeTime_t time, float none);

// --- Controls ---

CDmElement* CreateControlGroup(TextView name, CDmElement& parent);
// The first one of that name in any case, or null.
CDmElement* FindControl(const CDmElement& animationSet, TextView name);
