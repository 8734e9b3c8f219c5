// Blends of layers within a time selection.

#include "datamodel/framework.h"
#include "keyedits.h"

namespace {

template <class T> using Keys = std::vector<std::pair<DmeTime_t, T>>;

// Between keys the value is that of the curve.
template <class T> T GetKeyOrValue(const CDmeTypedLogLayer<T>& layer, DmeTime_t time) {
    const int key = layer.FindKeyWithinTolerance(time, 0);
    return key >= 0 ? layer.GetKeyValue(key) : layer.GetValue(time);
}

// Keys at the times of the source's keys within the window.
template <class T>
void AddKeysWithin(const CDmeTypedLogLayer<T>& source, const DmeTimeSelectionWindow_t& window, DmeTime_t windowOffset,
                   Keys<T>& keys, DmeTime_t offset, auto&& blendedValue) {
    // One offset moves a key's time into the window, the other to its place in the output. With
    // both at 20 and a window from 100 to 200, a key at 90 is tested and weighted at 110, takes
    // its values from 90 and is written at 110.
    for (const DmeTime_t time : source.m_Times)
        if (const DmeTime_t inWindow = time + windowOffset; window.Contains(inWindow))
            keys.push_back({time + offset, blendedValue(time, inWindow)});
}

// Components outside the mask are those of the base layer.
template <class T> void RestoreComponents(CDmeTypedLogLayer<T>& out, const CDmeTypedLogLayer<T>* base, int mask) {
    constexpr bool hasComponents = std::is_same_v<T, Vector> || std::is_same_v<T, QuaternionStorage>;
    // Only the three low bits count, and with all of them set there is nothing to restore. The
    // same goes for types without components and for a log without a base layer.
    if (!hasComponents || !base || (mask & 7) == 7) return;
    EditValues(out, 0, out.GetKeyCount(), [&](int key, const T& value) {
        // The base is read at the time of the output's key, so it needs no key of its own there.
        return SelectComponents(value, base->GetValue(out.m_Times[key]), mask);
    });
}

// Writes new keys into a layer and removes the redundant ones. The first keys go to its end: those that are there from
// their times on go.
template <class T>
void WriteKeys(CDmeTypedLogLayer<T>& out, Keys<T> keys, bool cutFirst, const TimeSelectionBlend_t& blend,
               const CDmeTypedLogLayer<T>* base) {
    // The cut is asked for only when the first layer gave keys, so the list isn't empty here. Its
    // front is the earliest of them, since that layer's keys come in the order of their times.
    if (cutFirst) out.RemoveKeysAtOrAfter(keys.front().first);
    SetKeys(out, std::move(keys));
    RestoreComponents(out, base, blend.componentMask); // first: they may need keys that the others don't
    // Outside the edit phase redundant keys stay.
    if (g_pDmElementFramework->GetPhase() == DmFrameworkPhase_t::Edit) out.RemoveRedundantKeys(false, blend.threshold);
}

} // namespace

void CDmeLog::BlendLayersOverTimeSelection(CDmeLogLayer* first, CDmeLogLayer* second, CDmeLogLayer* out,
                                           const TimeSelectionBlend_t& blend, const LayerBlendOptions_t& options) {
    WithLogType(GetDataType(), [&]<class T>(std::type_identity<T>) {
        using Layer = CDmeTypedLogLayer<T>;
        const Layer *a = ElementCast<Layer>(first), *b = ElementCast<Layer>(second);
        Layer* result = ElementCast<Layer>(out);
        // A missing layer, or one of another type than the log's, ends the blend before anything
        // is written.
        if (!a || !b || !result) return;
        // There are two times: the first picks the values in both layers, the second only the
        // weight within the window.
        const auto blendedValue = [&](DmeTime_t time, DmeTime_t weightTime) {
            const float weight = options.useFalloff ? GetTimeSelectionWeight(blend, weightTime) : 1;
            // The intensity scales the falloff: 0.5 at a weight of 0.5 blends by 0.25. Without
            // falloff the intensity alone counts.
            return BlendValues(GetKeyOrValue(*a, time), GetKeyOrValue(*b, time), blend.intensity * weight);
        };
        Keys<T> keys;
        if (options.copyFirst) AddKeysWithin(*a, blend, {}, keys, options.offset, blendedValue);
        // This is noted before the second layer's keys join the list; these alone must not cut the
        // output.
        const bool hasFirst = !keys.empty();
        AddKeysWithin(*b, blend, options.offset, keys, options.offset, blendedValue);
        const Layer* base = ElementCast<Layer>(GetLayer(0));
        WriteKeys(*result, std::move(keys), hasFirst, blend, base);
        if (options.addSelectionKeys) {
            // The list was moved from, so it is emptied before it is used again.
            keys.clear();
            for (const DmeTime_t time :
                 {blend.m_falloffLeft, blend.m_holdLeft, blend.m_holdRight, blend.m_falloffRight})
                keys.push_back({time, blendedValue(time - options.offset, time)});
            // These keys come after WriteKeys, whose removal of redundant keys therefore can't
            // take them. As they hold blended values in all components, the mask is applied once
            // more.
            SetKeys(*result, std::move(keys));
            RestoreComponents(*result, base, blend.componentMask);
        }
    });
}

void CDmeLog::BlendMixedLayersOverTimeSelection(CDmeLogLayer* first, CDmeLogLayer* second, CDmeLogLayer* third,
                                                CDmeLogLayer* out, const TimeSelectionBlend_t& blend, bool copyFirst,
                                                DmeTime_t offset) {
    WithLogType(GetDataType(), [&]<class T>(std::type_identity<T>) {
        using Layer = CDmeTypedLogLayer<T>;
        const Layer *a = ElementCast<Layer>(first), *b = ElementCast<Layer>(second), *c = ElementCast<Layer>(third);
        Layer* result = ElementCast<Layer>(out);
        if (!a || !b || !c || !result) return;
        const auto blendedValue = [&](DmeTime_t time, DmeTime_t weightTime) {
            // Here the intensity chooses between the second and the third layer, and the falloff
            // alone decides how far the result leaves the first one.
            const T mix = BlendValues(GetKeyOrValue(*b, time), GetKeyOrValue(*c, time), blend.intensity);
            return BlendValues(GetKeyOrValue(*a, time), mix, GetTimeSelectionWeight(blend, weightTime));
        };
        Keys<T> keys;
        if (copyFirst) AddKeysWithin(*a, blend, {}, keys, offset, blendedValue);
        const bool hasFirst = !keys.empty();
        // Where both layers have a key at the same time the two entries agree, because the blended
        // value depends only on the times.
        for (const Layer* layer : {b, c}) AddKeysWithin(*layer, blend, offset, keys, offset, blendedValue);
        WriteKeys(*result, std::move(keys), hasFirst, blend, ElementCast<Layer>(GetLayer(0)));
    });
}

void CDmeLog::BlendTopLayerWithLayer(const TimeSelectionBlend_t& blend, int layer) {
    CDmeLogLayer *top = GetTopLayer(), *lower = GetLayer(layer);
    // The other layer has to lie below the top one, and a negative guard turns the blend off.
    if (!top || !lower || layer >= GetTopLayerIndex() || blend.guard < 0) return;
    // The result is built in a layer of its own, because the top layer is still being read as a
    // source meanwhile.
    CDmeLogLayer* result = CreateLayer();
    if (!result) return;
    result->SetOwnerLog(nullptr); // keeps redundant keys
    BlendLayersOverTimeSelection(lower, top, result, blend);
    top->CopyLayer(*result);
    // The result had no owner log to give it curve types, so the top layer completes its own after
    // the copy.
    top->PrepareCurveTypes();
    g_pDataModel->DestroyElement(result->GetHandle());
}
