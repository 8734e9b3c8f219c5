// Keys that come from other layers, and keys outside of layers.

#include "keyedits.h"

// The data is a copy with the values unpacked, even if the layer is compressed, so it can be
// edited apart from the layer and handed back to ApplySampleData.
std::unique_ptr<CLogLayerSampleData> CDmeLogLayer::CreateSampleData() const {
    return WithLayer(*this, []<class T>(const CDmeTypedLogLayer<T>& layer) -> std::unique_ptr<CLogLayerSampleData> {
        auto data = std::make_unique<CTypedLogLayerSampleData<T>>();
        data->m_Times = layer.m_Times.Get();
        data->m_CurveTypes = layer.m_CurveTypes.Get();
        data->m_Values = GetLogCurve(layer).GetKeyValues();
        return data;
    });
}

void CDmeLogLayer::ApplySampleData(std::unique_ptr<CLogLayerSampleData>& data) {
    // The cast below relies on this comparison of types. Data of another type stays with the
    // caller, while data of the right type is used up and the pointer is null afterwards.
    if (!data || data->GetDataType() != GetDataType()) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        StoreKeys(layer, static_cast<CTypedLogLayerSampleData<T>&>(*data));
    });
    data.reset();
}

// Both ends belong to the range. With endSamples, an end without a key of its own gets the curve's
// value there: of keys at 0, 10 and 20, the range from 5 to 20 gives 5, 10 and 20. Open ends get
// no sample. Curve types are not passed on.
std::unique_ptr<CLogLayerSampleData> CDmeLogLayer::GetKeysInRange(DmeTime_t start, DmeTime_t end,
                                                                  bool endSamples) const {
    return WithLayer(*this, [&]<class T>(const CDmeTypedLogLayer<T>& layer) -> std::unique_ptr<CLogLayerSampleData> {
        auto data = std::make_unique<CTypedLogLayerSampleData<T>>();
        const auto add = [&](DmeTime_t time, const T& value) {
            data->m_Times.push_back(time);
            data->m_Values.push_back(value);
        };
        int key = int(std::ranges::lower_bound(m_Times, start) - m_Times.begin());
        // Guards the reads of m_Times around the loop: if it holds, key is in range before the
        // loop, and key - 1 is the last key in range after it.
        const bool hasKeys = key < GetKeyCount() && m_Times[key] <= end;
        if (endSamples && start != kSmallestTime && !(hasKeys && m_Times[key] == start))
            add(start, layer.GetValue(start));
        for (; key < GetKeyCount() && m_Times[key] <= end; ++key) add(m_Times[key], layer.GetKeyValue(key));
        if (endSamples && end != kLargestTime && !(hasKeys && m_Times[key - 1] == end)) add(end, layer.GetValue(end));
        return data;
    });
}

// --- Copies of layers -----------------------------------------------------------------------------------

void CDmeLogLayer::CopyLayer(const CDmeLogLayer& source) {
    // A compressed layer is copied as its block, without unpacking, so no precision is lost.
    if (&source == this || !CanChangeKeys()) return;
    WithLayers(*this, source, [](auto& layer, const auto& from) {
        layer.m_Times = from.m_Times;
        layer.m_Values = from.m_Values;
        layer.m_CurveTypes = from.m_CurveTypes;
        layer.m_Compressed = from.m_Compressed;
        layer.SetInfinite(from.m_bLeftInfinite, from.m_bRightInfinite);
    });
}

// The keys of a layer from first to before end, with their curve types.
template <class T>
static CTypedLogLayerSampleData<T> CopyKeys(const CDmeTypedLogLayer<T>& layer, int first, int end, DmeTime_t offset) {
    CTypedLogLayerSampleData<T> keys;
    const LogCurve<T> curve = GetLogCurve(layer);
    const CUtlVector<T> values = curve.GetKeyValues();
    // Curve types are copied only if the layer has one for each key and its log has curve info.
    // Otherwise the list stays empty.
    const bool hasCurveTypes = curve.info && layer.m_CurveTypes.Count() == layer.GetKeyCount();
    for (int key = first; key < std::min(end, values.Count()); ++key) {
        keys.m_Times.push_back(curve.times[key] + offset);
        keys.m_Values.push_back(values[key]);
        if (hasCurveTypes) keys.m_CurveTypes.push_back(curve.curveTypes[key]);
    }
    return keys;
}

void CDmeLogLayer::CopyReversedLayer(const CDmeLogLayer& source, DmeTime_t pivot) {
    if (!CanChangeKeys()) return;
    WithLayers(*this, source, [&](auto& layer, const auto& from) {
        // Read before StoreKeys, because the source may be this very layer. The keys are a copy
        // for the same reason.
        const bool isCompressed = from.IsCompressed();
        auto keys = CopyKeys(from, 0, from.GetKeyCount(), {});
        // With a pivot of 10, keys at 2 and 5 move to 8 and 5. The times now fall, so all three
        // lists are turned round to rise again and stay in step.
        for (DmeTime_t& time : keys.m_Times) time = pivot - time;
        std::ranges::reverse(keys.m_Times);
        std::ranges::reverse(keys.m_Values);
        std::ranges::reverse(keys.m_CurveTypes);
        StoreKeys(layer, keys);
        layer.SetInfinite(from.m_bLeftInfinite, from.m_bRightInfinite);
        if (isCompressed) layer.Compress();
    });
}

void CDmeLogLayer::CopyPartialLayer(const CDmeLogLayer& source, DmeTime_t start, DmeTime_t end, bool shiftToZero) {
    WithLayers(*this, source, [&](auto& layer, const auto& from) {
        // Keys at start and at end are both included. If all keys are later than end,
        // FindKeyAtOrBefore gives -1, the end index is 0 and nothing is copied.
        const int first = int(std::ranges::lower_bound(from.m_Times, start) - from.m_Times.begin());
        auto keys =
            CopyKeys(from, first, from.FindKeyAtOrBefore(end) + 1, shiftToZero ? DmeTime_t() - start : DmeTime_t());
        StoreKeys(layer, keys);
    });
}

// Moves what lies up to start by startShift and what lies from end on by endShift, and joins the
// two with a blend from the start's value to the end's. Components outside the mask keep the
// source's curve.
void CDmeLogLayer::CopyShiftedKeys(const CDmeLogLayer& source, DmeTime_t start, DmeTime_t end, DmeTime_t startShift,
                                   DmeTime_t endShift, int componentMask) {
    const DmeTime_t movedStart = start + startShift, movedEnd = end + endShift;
    WithLayers(*this, source, [&]<class T>(CDmeTypedLogLayer<T>& layer, const CDmeTypedLogLayer<T>& from) {
        const T startValue = from.GetValue(start), endValue = from.GetValue(end);
        // The moved curve.
        const auto movedValue = [&](DmeTime_t time) {
            if (movedStart < time && time < movedEnd)
                return BlendValues(startValue, endValue, time.GetFractionBetween(movedStart, movedEnd, false));
            // Looks up where this time came from: with a startShift of -2, the moved curve at 4 is
            // the source at 6.
            return from.GetValue(time - (time <= movedStart ? startShift : endShift));
        };
        std::vector<std::pair<DmeTime_t, T>> keys;
        const auto add = [&](DmeTime_t time, const T& moved, const T& unmoved) {
            keys.push_back({time, SelectComponents(moved, unmoved, componentMask)});
        };
        for (int key = 0; key < from.GetKeyCount(); ++key) {
            const DmeTime_t time = from.m_Times[key];
            const T value = from.GetKeyValue(key);
            const DmeTime_t shift = time <= start ? startShift : time >= end ? endShift : DmeTime_t();
            const bool isInside = start < time && time < end;
            if (!isInside && shift == DmeTime_t()) {
                add(time, value, value);
                continue;
            }
            // A key that moves leaves two keys. With a startShift of -2, the key at 4 gives one at
            // 2 for the moved components and one at 4, where the others still need it. Each also
            // takes the other curve's value at its time, so neither curve loses its shape there.
            // The list is therefore not in order of time.
            if (!isInside) add(time + shift, value, from.GetValue(time + shift));
            add(time, movedValue(time), value);
        }
        SetKeys(layer, std::move(keys));
    });
}
