/*
 * Finds, builds and reads the channels, logs and controls that the update steps work on. Elements
 * hold no link to the channels that animate them, so lookups go backwards through referrers, from
 * an element to its channel and from there to the clip. To read a log, a caller gets the layer
 * from GetSingleLogLayer, lets HasLogTimes bring its times to the current type, and then wraps it
 * in LogKeys, which Interpolate takes.
 */
#include "formatupdaters/movie_parts.h"

// --- Channels -------------------------------------------------------------------------------------------

CDmElement* FindChannel(const CDmElement& element, TextView attribute, ChannelSide side) {
    const bool isFrom = side == ChannelSide::From;
    // Channels in other files count too, and the first match wins.
    for (CDmElement* channel : GetReferrers(element, isFrom ? "fromElement" : "toElement", ReferrerFile::Any))
        if (IsType(channel, "DmeChannel") && GetText(*channel, isFrom ? "fromAttribute" : "toAttribute") == attribute)
            return channel;
    return nullptr;
}

CDmElement* FindChannelsClip(const CDmElement& channel) {
    return FindReferrer(channel, "channels", "DmeChannelsClip", ReferrerFile::Any);
}

CDmElement* CreateChannel(CDmElement& clip, const std::string& type, ChannelMode mode, const ChannelEnds& ends) {
    // For the type "Bool" this gives a "DmeBoolLog" with a "DmeBoolLogLayer", both named "bool
    // log". The layer gets no arrays here; whoever adds keys has to create them, as LogKeys does
    // with addMissing.
    const std::string logName = LowerText(type) + " log";
    CDmElement* channel = CreateElement(clip, "DmeChannel", std::string(ends.toAttribute) + " channel");
    CDmElement* log = CreateElement(clip, "Dme" + type + "Log", logName);
    CDmElement* layer = CreateElement(clip, "Dme" + type + "LogLayer", logName);
    ElementArray(log, "layers", true).AddToTail(layer->GetHandle());
    channel->SetValue("log", log->GetHandle());
    channel->SetValue("mode", int(mode));
    channel->SetValue("toElement", ends.to->GetHandle());
    channel->SetValue("fromElement", ends.from->GetHandle());
    channel->SetValue("toAttribute", ends.toAttribute);
    channel->SetValue("fromAttribute", ends.fromAttribute);
    ElementArray(&clip, "channels", true).AddToTail(channel->GetHandle());
    return channel;
}

// --- Logs -----------------------------------------------------------------------------------------------

const LogType* FindLogType(const CDmElement& element, TextView suffix) {
    using enum DmAttributeType_t;
    static constexpr LogType kTypes[] = {
        {"Int", IntArray},
        {"Float", FloatArray},
        {"Bool", BoolArray},
        {"Color", ColorArray},
        {"Vector2", Vector2Array},
        {"Vector3", Vector3Array},
        {"Vector4", Vector4Array},
        {"QAngle", QAngleArray},
        {"Quaternion", QuaternionArray},
        {"KMatrix", MatrixArray},
        {"String", StringArray},
        {"Time", TimeArray},
    };
    std::string_view type = element.GetTypeString(); // in any case
    // The length check keeps prefix and suffix from sharing characters, and keeps the subtraction
    // below from wrapping around.
    if (!StartsWithNoCase(type, "Dme") || !EndsWithNoCase(type, suffix) || type.size() < 3 + suffix.size())
        return nullptr;
    // "DmeFloatLogLayer" has 16 characters, less 3 and 8 leaves "Float". A bare "DmeLogLayer"
    // leaves nothing, matches no row and gives null.
    type = type.substr(3, type.size() - 3 - suffix.size());
    for (const LogType& row : kTypes)
        if (K_stricmp_fast(type, row.name) == 0) return &row;
    return nullptr;
}

CDmElement* GetSingleLogLayer(const CDmElement* channel) {
    const CDmElement* log = channel ? channel->GetValueElement("log") : nullptr;
    if (!log) return nullptr;
    const CUtlVector<DmElementHandle_t>& layers = log->GetArray<DmElementHandle_t>("layers");
    // A log without layers gives null as well, so callers need one check for all these cases.
    return layers.Count() == 1 ? g_pDataModel->GetElement(layers[0]) : nullptr;
}

bool HasLogTimes(const CDmElement* layer) {
    CDmAttribute* times = layer ? layer->GetAttribute("times") : nullptr;
    // This changes the document: the array itself becomes one of times. It therefore has to run
    // before LogKeys reads the layer.
    return times && IsArrayType(times->GetType()) && times->ChangeType(DmAttributeType_t::TimeArray);
}

float Interpolate(const LogKeys<float>& keys, int next, DmeTime_t time, float none) {
    if (keys.Count() == 0) return none;
    // After the last key its value holds on.
    if (next >= keys.Count()) return keys.values[keys.Count() - 1];
    // Before the first key the value of that key holds, and a time right on a key needs no
    // blending.
    if (next == 0 || keys.times[next] <= time) return keys.values[next];
    const float fraction = time.GetFractionBetween(keys.times[next - 1], keys.times[next], false);
    // Keys at 1000 and 3000 with values 0 and 1 give 0.25 at time 1500.
    return (1 - fraction) * keys.values[next - 1] + fraction * keys.values[next];
}

// --- Controls -------------------------------------------------------------------------------------------

CDmElement* CreateControlGroup(TextView name, CDmElement& parent) {
    CDmElement* group = CreateElement(parent, "DmeControlGroup", name);
    // Both arrays exist from the start, so callers can append to them without asking for missing
    // ones to be created.
    for (const char* array : {"children", "controls"}) group->CreateAttribute(array, DmAttributeType_t::ElementArray);
    for (const char* color : {"groupColor", "controlColor"}) group->SetValue(color, Color{200, 200, 200, 255});
    // Under any other kind of parent the group is linked nowhere, and the caller has to do that.
    if (IsType(&parent, "DmeControlGroup")) ElementArray(&parent, "children").AddToTail(group->GetHandle());
    return group;
}

CDmElement* FindControl(const CDmElement& animationSet, TextView name) {
    for (CDmElement* control : GetElements(&animationSet, "controls"))
        if (K_stricmp_fast(control->GetName(), name) == 0) return control;
    return nullptr;
}
