/*
 * Brings film tool documents of versions 1 to 9 up to date by running a chain of steps over them.
 * GetFilmToolFormats pairs each old format name with an UpdateFrom function, which runs the steps
 * from that version to the end of kSteps, and each step walks the whole document before the next
 * one starts. The steps share nothing but the document, and their order matters: later ones look
 * for types and attributes that earlier ones wrote. The steps here return nothing, so unexpected
 * data leads to a warning, a default or no change, but doesn't refuse the document.
 */
#include "formatupdaters/filmtool_steps.h"

#include "formatupdaters/movie_parts.h"
#include "morv0/logging.h"

// Callers leave out the final punctuation, since the exclamation mark and line break are added
// here. The attribute lets the compiler check the arguments against the format.
[[gnu::format(printf, 1, 2)]] static void ReportProblem(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Warning("*** Problem in file encountered!\n*** %s!\n", FormatText(format, arguments).c_str());
    va_end(arguments);
}

// --- Versions 1 to 3: times and logs --------------------------------------------------------------------

static void ConvertTimes(CDmElement& element) {
    static constexpr std::pair<const char*, const char*> kTimes[] = {
        {"start", "startTime"}, {"duration", "durationTime"}, {"offset", "offsetTime"}};
    if (IsType(&element, "DmeTimeFrame"))
        for (const auto& [oldName, newName] : kTimes) {
            // Stays 0 when the old attribute is missing or isn't a float, so the new one is set in
            // every case. An old attribute of another type is kept beside it.
            float seconds = 0;
            if (!element.HasAttribute(oldName)) {
                ReportProblem("TimeFrame \"%s\" is missing attribute \"%s\"", element.GetName(), oldName);
                Warning("*** Setting new attribute \"%s\" to 0\n", newName);
            } else if (!element.HasAttribute(oldName, DmAttributeType_t::Float)) {
                ReportProblem("TimeFrame \"%s\" has attribute \"%s\" with an unexpected type (expected float)",
                              element.GetName(),
                              oldName);
            } else {
                seconds = element.GetValue<float>(oldName);
                element.RemoveAttribute(oldName);
            }
            CDmAttribute* time = element.GetOrCreateAttribute(newName, DmAttributeType_t::Int);
            if (time) time->SetValue(DmeTime_t::FromSeconds(seconds).m_nTicks);
        }
    // Besides the typed logs, a plain "DmeLog" has its times converted too, though the later log
    // steps look for typed ones only.
    if (!FindLogType(element, "Log") && !IsType(&element, "DmeLog")) return;
    CDmArrayRef<int32_t> times(&element, "times"); // in milliseconds until now
    // Tells a missing array from one of another type, which the array reference alone would both
    // show as invalid.
    if (!element.HasAttribute("times"))
        return ReportProblem("Log \"%s\" is missing attribute \"times\"", element.GetName());
    if (!times.IsValid())
        return ReportProblem("Log \"%s\" has attribute \"times\" with an unexpected type (expected int array)",
                             element.GetName());
    CUtlVector<int32_t> ticks = times.Get();
    // A tick is a tenth of a millisecond, so 1500 ms become 15000 ticks. The product is taken
    // unsigned because signed overflow would be undefined; a time too large wraps around instead.
    for (int32_t& time : ticks) time = int32_t(uint32_t(time) * 10);
    times.CopyArray(ticks);
}

// Adds the first count values of the log's array behind those that the layer already has. The
// log's array must hold at least that many. With 2 values in the layer and a count of 3, the layer
// grows to 5 and the copy starts at index 2.
static void AppendValues(CDmElement& log, CDmElement& layer, const char* name, DmAttributeType_t type, int count) {
    CDmAttribute* from = log.GetAttribute(name);
    CDmAttribute* to = layer.GetOrCreateAttribute(name, type);
    if (!to || !from || from->GetType() != type) return;
    CDmGenericArrayRef values(to);
    const CDmGenericArrayRef oldValues(from);
    const int end = to->GetElementCount();
    values.SetCount(end + count);
    // An empty array has no element 0 whose address could be taken.
    if (count > 0) values.SetMultiple(end, count, ValueTypeOf(type), oldValues.GetElementAddress(0));
}

// Moves the keys of a typed log into its first layer, which is made when there is none.
// ConvertTimes has already turned the times into ticks, so they are copied as they are.
static void MoveLogDataToLayer(CDmElement& log) {
    const LogType* type = FindLogType(log, "Log");
    // Without a log type the owner is null and the array invalid, so the next line also leaves
    // elements that aren't typed logs.
    ElementArray layers(type ? &log : nullptr, "layers", true);
    if (!layers.IsValid()) return;
    // Returns before anything is moved, so the log keeps its keys. Missing values are no problem
    // and simply count as 0 keys.
    if (log.HasAttribute("values") && !log.HasAttribute("values", type->values))
        return ReportProblem("Log \"%s\" has values of an unexpected type", log.GetName());
    const bool hasCurveTypes = log.GetValue<bool>("usecurvetypes");
    if (!log.HasAttribute("usecurvetypes")) log.SetValue("usecurvetypes", false);
    CDmElement* layer = layers.IsEmpty() ? nullptr : g_pDataModel->GetElement(layers[0]);
    if (!layer) {
        const std::string name = std::string("Dme") + type->name + "LogLayer";
        layer = CreateElement(log, name, name);
        layers.AddToTail(layer->GetHandle());
    }
    // Keys whose parts aren't all there are none.
    const auto count = [&](const char* name) {
        const CDmAttribute* attribute = log.GetAttribute(name);
        return attribute ? attribute->GetElementCount() : 0;
    };
    // The arrays run in parallel, one entry per key, so the shortest decides: 5 times and 4 values
    // make 4 keys, and with 3 curve types only 3 are moved.
    int keys = std::min(count("times"), count("values"));
    if (hasCurveTypes) keys = std::min(keys, count("curvetypes"));
    AppendValues(log, *layer, "times", DmAttributeType_t::IntArray, keys);
    AppendValues(log, *layer, "values", type->values, keys);
    if (hasCurveTypes) AppendValues(log, *layer, "curvetypes", DmAttributeType_t::IntArray, keys);
    // Lasts only until the next step, which removes it from layers again.
    layer->SetValue("ownerlog", log.GetHandle());
    // Has to come after the copies above, which read from these arrays.
    RemoveAttributes(log, {"times", "values", "curvetypes"});
}

// Moves the curve settings of a typed log into a curve info element of their own, under new names.
// Only logs that use curve types get one; for the others the settings are dropped.
static void MoveCurveSettingsToCurveInfo(CDmElement& element) {
    using enum DmAttributeType_t;
    static constexpr struct {
        const char *oldName, *newName;
        DmAttributeType_t type; // unknown: that of the log's values
    } kSettings[] = {
        {"defaultcurvetype", "defaultCurveType", Int},
        {"defaultedgezerovalue", "defaultEdgeZeroValue", Unknown},
        {"useedgeinfo", "useEdgeInfo", Bool},
        {"rightedgetime", "rightEdgeTime", Int},
        {"left_edge_active", "leftEdgeActive", Bool},
        {"right_edge_active", "rightEdgeActive", Bool},
        {"left_edge_curvetype", "leftEdgeCurveType", Int},
        {"right_edge_curvetype", "rightEdgeCurveType", Int},
        {"left_edge_value", "leftEdgeValue", Unknown},
        {"right_edge_value", "rightEdgeValue", Unknown},
    };
    if (FindLogType(element, "LogLayer")) element.RemoveAttribute("ownerlog");
    const LogType* type = FindLogType(element, "Log");
    if (!type) return;
    CDmElement* info = nullptr;
    // Read before the attribute is removed below. The previous step sets it to false where it was
    // missing, so such logs get no curve info.
    if (element.GetValue<bool>("usecurvetypes")) {
        info = CreateElement(element, std::string("Dme") + type->name + "CurveInfo", "curve info");
        element.SetValue("curveinfo", info->GetHandle());
    }
    element.RemoveAttribute("usecurvetypes");
    for (const auto& [oldName, newName, settingType] : kSettings) {
        const CDmAttribute* old = element.GetAttribute(oldName);
        // A setting of the wrong type is reported and then lost, since the removal below applies
        // to it as well. The edge values take part in no check, because their type differs from
        // log to log.
        if (info && old && settingType != Unknown && old->GetType() != settingType)
            ReportProblem("Element \"%s\" has attribute \"%s\" with an unexpected type", element.GetName(), oldName);
        else if (info && old)
            info->CreateAttribute(newName, old->GetType())->SetValueFromAttribute(*old);
        element.RemoveAttribute(oldName);
    }
}

// --- Versions 4 to 9: cameras, lights and animation sets ------------------------------------------------

// Some documents of these versions write types in another case.
static bool HasType(const CDmElement& element, std::initializer_list<const char*> types) {
    return IsOneOf(element.GetTypeString(), types);
}

// The old tone map scale becomes the bloom scale, and the tone map scale starts again at 1. A
// camera with 0.5 ends with a bloom scale of 0.5; one without the attribute has 1 for both.
static void AddBloomScale(CDmElement& camera) {
    if (!HasType(camera, {"DmeCamera"})) return;
    // Must come first, as the next line overwrites the value that is read here.
    camera.SetValue("bloomScale", camera.GetValue<float>("toneMapScale", 1));
    camera.SetValue("toneMapScale", 1.0f);
}

// The next step turns directions into orientations for projected lights only, so spot lights have
// to be renamed before it runs.
static void TurnSpotLightIntoProjectedLight(CDmElement& light) {
    if (HasType(light, {"DmeSpotLight"})) light.SetType("DmeProjectedLight");
}

// Builds a rotation from three axes: the direction, a left axis perpendicular to it, and their
// cross product as up.
static void TurnDirectionIntoOrientation(CDmElement& light) {
    if (!HasType(light, {"DmeProjectedLight"})) return;
    const Vector forward = light.GetValue<Vector>("direction");
    light.RemoveAttribute("direction");
    // A zero direction gives no axis to build on, so the light gets the default orientation.
    if (forward == Vector()) return light.SetValue("orientation", QuaternionStorage());
    // False when the horizontal part is shorter than about 0.001, that is, when the light points
    // almost straight up or down.
    const bool isLevel = forward.x * forward.x + forward.y * forward.y >= 1.0000001e-6f;
    // The usual left axis is horizontal: forward (1, 0, 0) gives left (0, 1, 0) and up (0, 0, 1).
    // For a vertical direction it would have no length to normalize, so the other formula is used:
    // forward (0, 0, 1) gives left (0, -1, 0) and up (1, 0, 0).
    const Vector left = VectorNormalized(isLevel ? Vector{-forward.y, forward.x, 0} : Vector{0, -forward.z, forward.y});
    matrix3x4_t rotation;
    MatrixInitialize(rotation, {}, forward, left, CrossProduct(forward, left));
    light.SetValue<QuaternionStorage>("orientation", MatrixQuaternion(rotation));
}

// Puts the presets of an animation set into one new group, in their old order. An empty list still
// makes a group.
static void GroupPresets(CDmElement& animationSet) {
    if (!HasType(animationSet, {"DmeAnimationSet"})) return;
    if (animationSet.HasAttribute("presets", DmAttributeType_t::ElementArray)) {
        CDmElement* group = CreateElement(animationSet, "DmePresetGroup", "custom");
        ElementArray presets(group, "presets", true);
        for (CDmElement* preset : GetElements(&animationSet, "presets")) {
            preset->SetType("DmePreset");
            presets.AddToTail(preset->GetHandle());
        }
        ElementArray(&animationSet, "presetGroups", true).AddToTail(group->GetHandle());
    }
    // Runs after the presets have been read, and also removes an attribute of another type, from
    // which no group was made.
    animationSet.RemoveAttribute("presets");
}

static void AddControlDefaults(CDmElement& animationSet) {
    if (!HasType(animationSet, {"DmeAnimationSet"})) return;
    for (CDmElement* control : GetElements(&animationSet, "controls")) {
        // Transform controls get no defaults and keep their midpoint.
        if (control->GetValue<bool>("transform")) continue;
        for (const char* name : {"defaultBalance", "defaultMultilevel"})
            if (!control->HasAttribute(name)) control->SetValue(name, 0.5f);
        control->RemoveAttribute("midpoint");
    }
}

// Turns a color of four floats into one of four bytes. Lights whose color has another type, or
// that have none, stay as they are.
static void ConvertLightColor(CDmElement& light) {
    if (!HasType(light,
                 {"DmeLight",
                  "DmeDirectionalLight",
                  "DmeProjectedLight",
                  "DmePointLight",
                  "DmeSpotLight",
                  "DmeAmbientLight"}) ||
        !light.HasAttribute("color", DmAttributeType_t::Vector4))
        return;
    const Vector4D old = light.GetValue<Vector4D>("color");
    Color color;
    // Fractions are cut off before clamping: 127.9 becomes 127, 300.5 becomes 255 and -5 becomes
    // 0.
    for (int i = 0; const float component : {old.x, old.y, old.z, old.w})
        color[i++] = uint8_t(std::clamp(TruncateTo<int32_t>(component), 0, 255));
    // Frees the name first, since the new attribute has another type.
    light.RemoveAttribute("color");
    light.SetValue("color", color);
}

// --- From a version to the last -------------------------------------------------------------------------

static constexpr DmUpdateStep_t kSteps[] = {
    ForEachElement<ConvertTimes>, // version 1
    ForEachElement<MoveLogDataToLayer>,
    ForEachElement<MoveCurveSettingsToCurveInfo>,
    ForEachElement<AddBloomScale>,
    ForEachElement<TurnSpotLightIntoProjectedLight>,
    ForEachElement<TurnDirectionIntoOrientation>,
    ForEachElement<GroupPresets>,
    ForEachElement<AddControlDefaults>,
    ForEachElement<ConvertLightColor>, // version 9
};

// The version is a template argument because the format table holds plain functions that take only
// the root.
template <int Version> static bool UpdateFrom(CDmElement* root) {
    // Version 1 runs all nine steps, version 3 skips the first two, and version 9 runs only the
    // last. A step that returned false would end the chain.
    return std::ranges::all_of(std::span(kSteps).subspan(Version - 1), [&](DmUpdateStep_t step) { return step(root); });
}

std::span<const DmLegacyFormat_t> GetFilmToolFormats() {
    // Static, so that the returned span stays valid after the call.
    static constexpr DmLegacyFormat_t kFormats[] = {
        {"tqm_v1", UpdateFrom<1>},
        {"tqm_v2", UpdateFrom<2>},
        {"tqm_v3", UpdateFrom<3>},
        {"tqm_v4", UpdateFrom<4>},
        {"tqm_v5", UpdateFrom<5>},
        {"tqm_v6", UpdateFrom<6>},
        {"tqm_v7", UpdateFrom<7>},
        {"tqm_v8", UpdateFrom<8>},
        {"tqm_v9", UpdateFrom<9>},
    };
    return kFormats;
}
