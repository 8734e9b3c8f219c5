/*
 * Brings lights to a form in which a transform holds their placement and a single colour replaces
 * hue and saturation, along with the animation of both. MoveLightTransforms combines the light's
 * own placement with its transform and converts the keys of the channels in the same way.
 * ConvertLightHueSaturation computes a fixed colour, then AnimateColor builds a chain of three
 * controls, their channels and a packing operator that drives the light's colour. The two work on
 * different attributes, and both read the old ones before removing them.
 */
#include "formatupdaters/movie_parts.h"
#include "formatupdaters/movie_steps.h"
#include "morv0/logging.h"

#include <array>

// --- Placement ------------------------------------------------------------------------------------------

static matrix3x4_t Concat(const matrix3x4_t& outer, const matrix3x4_t& inner) {
    // Inner applies first and outer after it, so the arguments can't be swapped.
    matrix3x4_t result;
    ConcatTransforms(outer, inner, result);
    return result;
}

// Lets the channel at the light's attribute move the transform instead, with all keys converted.
template <class T, class Convert>
static void RetargetChannel(const CDmElement& light, const char* attribute, const CDmElement& transform,
                            Convert&& convert) {
    CDmElement* channel = FindChannel(light, attribute);
    CDmElement* layer = GetSingleLogLayer(channel);
    if (!layer) return;
    CDmArrayRef<T> values(layer, "values");
    CUtlVector<T> converted = values.Get();
    for (T& value : converted) value = convert(value);
    values.CopyArray(converted);
    // Only the element changes, since the attributes are called "position" and "orientation" on
    // the transform too. The key times stay, as one value becomes one value.
    channel->SetValue("toElement", transform.GetHandle());
}

void MoveLightTransforms(CDmElement& light) {
    if (IsType(&light, "DmeHSLGrainFXClip")) RemoveAttributes(light, {"scale", "left", "top", "width", "height"});
    if (!IsType(&light, "DmeDirectionalLight", "DmePointLight", "DmeSpotLight", "DmeProjectedLight")) return;

    const Vector position = light.GetValue<Vector>("position"), direction = light.GetValue<Vector>("direction");
    Quaternion rotation = light.GetValue<QuaternionStorage>("orientation");
    // A direction other than zero replaces the orientation altogether; a zero vector points
    // nowhere and gives no angles.
    if (direction != Vector()) rotation = AngleQuaternion(VectorAngles(direction));

    CDmElement* transform = light.GetValueElement("transform");
    if (!transform) {
        transform = CreateElement(light, "DmeTransform", "transform");
        light.SetValue("transform", transform->GetHandle());
    }
    // Taken before the transform is overwritten below, as the keys need the old one too. With a
    // transform at (10, 0, 0) without rotation and a light at (0, 0, 5), the new position is (10,
    // 0, 5), and a key of (0, 0, 7) becomes (10, 0, 7).
    const matrix3x4_t outer = QuaternionMatrix(transform->GetValue<QuaternionStorage>("orientation"),
                                               transform->GetValue<Vector>("position"));
    const matrix3x4_t placement = Concat(outer, QuaternionMatrix(rotation, position));
    transform->SetValue("position", placement.Position());
    transform->SetValue<QuaternionStorage>("orientation", MatrixQuaternion(placement));

    RetargetChannel<Vector>(
        light, "position", *transform, [&](const Vector& key) { return outer.TransformVector(key); });
    RetargetChannel<QuaternionStorage>(light, "orientation", *transform, [&](const QuaternionStorage& key) {
        return MatrixQuaternion(Concat(outer, QuaternionMatrix(key, {})));
    });
    RemoveAttributes(light, {"position", "direction", "orientation"});
}

// --- Colour ---------------------------------------------------------------------------------------------

namespace {

// Both from 0 to 1, with the channels that animate them, which may be missing.
struct HueAndSaturation {
    // Index 0 is the hue and index 1 the saturation, in both arrays.
    std::array<float, 2> values;
    std::array<CDmElement*, 2> channels;
};

std::array<float, 3> ToRgb(float hue, float saturation) {
    Vector rgb;
    // HSVtoRGB takes the hue in degrees. The value is fixed at 1, so a hue of 0.5 at full
    // saturation gives (0, 1, 1), and a saturation of 0 gives white whatever the hue.
    HSVtoRGB({hue * 360, saturation, 1}, rgb);
    return {rgb.x, rgb.y, rgb.z};
}

// What the animation set needs to know of a new operator.
struct Place {
    CDmElement *clip, *animationSet, *group;
};

// A control for a component of the colour, and its channel.
CDmElement* CreateComponentControl(const Place& place, const CDmElement& packer, const char* component, float value) {
    CDmElement* control = CreateElement(*place.group, "DmElement", std::string("color_") + component);
    control->SetValue("value", value);
    control->SetValue("defaultValue", 1.0f);
    for (CDmElement* owner : {place.animationSet, place.group})
        ElementArray(owner, "controls", true).AddToTail(control->GetHandle());
    CDmElement* channel =
        CreateChannel(*place.clip, "Float", ChannelMode::Play, {control, "value", &packer, component});
    control->SetValue("channel", channel->GetHandle());
    // A single key at time zero holds the fixed component; ResampleColor adds its keys after it.
    LogKeys<float>(GetSingleLogLayer(channel), true).Add({}, value);
    return channel;
}

// Appends a key, which takes the place of the last one where that lies on a straight line to it.
void AddStraightened(CUtlVector<DmeTime_t>& times, CUtlVector<float>& values, DmeTime_t time, float value) {
    const int last = times.Count() - 1;
    // Two earlier keys are needed to judge the last one. With keys of 0.2 and 0.3 a second apart
    // and 0.4 another second later, fraction is 0.5 and straight is 0.3, so the middle key goes.
    if (last >= 1) {
        const float fraction = times[last].GetFractionBetween(times[last - 1], time, false);
        const float straight = (1 - fraction) * values[last - 1] + fraction * value;
        if (std::abs(values[last] - straight) < 0.001f) {
            times.pop_back();
            values.pop_back();
        }
    }
    times.push_back(time);
    values.push_back(value);
}

// The components follow the hue and the saturation every fiftieth of a second.
void ResampleColor(const HueAndSaturation& old, const std::array<CDmElement*, 3>& components) {
    const std::array keys{LogKeys<float>(GetSingleLogLayer(old.channels[0])),
                          LogKeys<float>(GetSingleLogLayer(old.channels[1]))};
    // The range starts out reversed, so that it stays empty and nothing is sampled when neither
    // log has two keys. Hue keys from 0 to 2 seconds and saturation keys from 1 to 5 give 0 to 5.
    int64_t start = INT32_MAX, end = -INT32_MAX;
    for (const LogKeys<float>& log : keys) {
        if (log.Count() < 2) continue;
        start = std::min<int64_t>(start, log.times[0].m_nTicks);
        end = std::max<int64_t>(end, log.times[log.Count() - 1].m_nTicks);
    }
    if (end <= start) return;

    std::array<CUtlVector<DmeTime_t>, 3> times;
    std::array<CUtlVector<float>, 3> values;
    for (int i = 0; i < 3; ++i) {
        const LogKeys<float> component(GetSingleLogLayer(components[i]));
        times[i] = component.times.Get();
        values[i] = component.values.Get();
    }
    // RGB isn't linear in the hue, so converting just the old keys would give wrong colours
    // between them: from red at 0 to blue at 2/3 the hue passes green, a straight line in RGB
    // purple.
    const int step = DmeTime_t::TICKS_PER_SECOND / 50;
    // The index of the first key not before the current time. Time only grows, so neither index
    // has to go back.
    int next[2] = {};
    for (int64_t ticks = start; ticks <= end; ticks += step) {
        const DmeTime_t time{int32_t(ticks)};
        float current[2];
        for (int i = 0; i < 2; ++i) {
            while (next[i] < keys[i].Count() && keys[i].times[next[i]] < time) ++next[i];
            current[i] = Interpolate(keys[i], next[i], time, old.values[i]);
        }
        const std::array<float, 3> rgb = ToRgb(current[0], current[1]);
        for (int i = 0; i < 3; ++i) AddStraightened(times[i], values[i], time, rgb[i]);
    }
    for (int i = 0; i < 3; ++i) {
        LogKeys<float> component(GetSingleLogLayer(components[i]));
        component.times.CopyArray(times[i]);
        component.values.CopyArray(values[i]);
    }
}

// Replaces the controls of hue and saturation by those of red, green and blue. False when the old ones aren't part of
// an animation.
bool AnimateColor(CDmElement& light, const HueAndSaturation& old) {
    const auto& [hueChannel, saturationChannel] = old.channels;
    Place place{};
    for (const CDmElement* channel : old.channels)
        if (channel && !place.clip) place.clip = FindChannelsClip(*channel);
    std::array<CDmElement*, 2> controls{};
    for (int i = 0; i < 2; ++i)
        if (old.channels[i]) controls[i] = old.channels[i]->GetValueElement("fromElement");
    if (const CDmElement* control = controls[0] ? controls[0] : controls[1])
        for (CDmElement* owner : GetReferrers(*control, "controls", ReferrerFile::Any)) {
            if (IsType(owner, "DmeAnimationSet")) place.animationSet = owner;
            if (IsType(owner, "DmeControlGroup")) place.group = owner;
        }
    // Nothing has been created or removed up to here, so a failure leaves the controls and
    // channels as they were.
    if (!place.clip || !place.animationSet || !place.group) return false;

    CDmElement* packer = CreateElement(light, "DmePackColorOperator", "color_pack");
    ElementArray(place.animationSet, "operators", true).AddToTail(packer->GetHandle());
    const std::array<float, 3> rgb = ToRgb(old.values[0], old.values[1]);
    const std::array<CDmElement*, 3> components{CreateComponentControl(place, *packer, "red", rgb[0]),
                                                CreateComponentControl(place, *packer, "green", rgb[1]),
                                                CreateComponentControl(place, *packer, "blue", rgb[2])};
    CreateChannel(*place.clip, "Color", ChannelMode::Pass, {packer, "color", &light, "color"});
    // Samples need both logs; otherwise the components keep their single key.
    if (GetSingleLogLayer(hueChannel) && GetSingleLogLayer(saturationChannel)) ResampleColor(old, components);

    for (CDmElement* channel : old.channels) {
        if (!channel) continue;
        // The handle leaves the list before its element is dropped, or the clip would refer to a
        // dropped element. The keys have been read by now.
        RemoveFromArray(place.clip, "channels", channel->GetHandle());
        DropElement(*channel);
    }
    for (CDmElement* control : controls) {
        if (!control) continue;
        for (CDmElement* owner : {place.animationSet, place.group})
            RemoveFromArray(owner, "controls", control->GetHandle());
        DropElement(*control);
    }
    return true;
}

} // namespace

void ConvertLightHueSaturation(CDmElement& light) {
    if (!IsType(&light,
                "DmeLight",
                "DmeDirectionalLight",
                "DmePointLight",
                "DmeSpotLight",
                "DmeAmbientLight",
                "DmeProjectedLight"))
        return;
    HueAndSaturation old{};
    bool isColored = false;
    static constexpr const char* kNames[] = {"hue", "saturation"};
    for (int i = 0; i < 2; ++i) {
        // A missing value stays 0, so a light with just a hue turns white.
        if (!light.HasAttribute(kNames[i], DmAttributeType_t::Float)) continue;
        isColored = true;
        old.values[i] = light.GetValue<float>(kNames[i]);
    }
    if (!isColored) return;
    for (int i = 0; i < 2; ++i) old.channels[i] = FindChannel(light, kNames[i]);
    RemoveAttributes(light, {"hue", "saturation"});

    Color color{.a = 255};
    // The cast cuts off the fraction: 0.5 gives 127.9995 and so 127, and 1 gives 255, where a
    // factor of 256 would exceed a byte.
    for (int i = 0; const float component : ToRgb(old.values[0], old.values[1]))
        color[i++] = uint8_t(std::clamp(component, 0.0f, 1.0f) * 255.999f);
    light.SetValue("color", color);
    const bool isAnimated = old.channels[0] || old.channels[1];
    // The fixed colour set above remains when AnimateColor gives up.
    if (isAnimated && !AnimateColor(light, old))
        Warning("The colour of light \"%s\" is no longer animated: its controls are in no animation set\n",
                light.GetName());
}
