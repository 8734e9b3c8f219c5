// Merging the layers of a log.
//
// The layers begin and end one after another. Between two such events the merged keys are those of the highest layer
// there. Where that changes, helper keys hold the values on both sides.

#include "curvelog/curvetypes.h"
#include "datamodel/change.h"
#include "keyedits.h"
#include "layerundo.h"
#include "morv0/logging.h"
#include "reduction.h"

#include <algorithm>
#include <set>

namespace {

template <class T> std::string DescribeValue(const T& value) {
    const auto format = CUtlString::CreateFormatted;
    if constexpr (std::is_same_v<T, bool>)
        return value ? "true" : "false";
    else if constexpr (std::is_same_v<T, int32_t>)
        return format("%d", value);
    else if constexpr (std::is_same_v<T, float>)
        return format("%f", value);
    else if constexpr (std::is_same_v<T, DmeTime_t>)
        return format("%d", value.m_nTicks);
    else if constexpr (std::is_same_v<T, Color>)
        return format("%02x%02x%02x%02x", value.a, value.b, value.g, value.r);
    else if constexpr (std::is_same_v<T, Vector2D>)
        return format("%f,%f", value.x, value.y);
    else if constexpr (std::is_same_v<T, Vector4D>)
        return format("%f,%f,%f,%f", value.x, value.y, value.z, value.w);
    else if constexpr (std::is_same_v<T, Vector> || std::is_same_v<T, QAngle>)
        return format("[%f %f %f]", value.x, value.y, value.z);
    else if constexpr (std::is_same_v<T, QuaternionStorage>)
        return format("[%f %f %f %f]", value.x, value.y, value.z, value.w);
    else
        return "GenericType";
}

// The begin or the end of a layer's times.
struct Event {
    DmeTime_t time;
    // An index into m_Ranges, not the number of the layer, since layers can be left out there.
    int range;
    bool isEnd;
    int number;
};

std::vector<Event> SortEvents(std::vector<Event> events, bool trace) {
    // A layer with a single key begins and ends at one time. Run adds the begin first, and the
    // stable sort keeps it there, so that EndRange finds the range in m_Active.
    std::ranges::stable_sort(events, {}, &Event::time);
    if (trace)
        for (const Event& event : events)
            Msg("Event %u layer %i at time %i type %s\n",
                event.number,
                event.range,
                event.time.m_nTicks,
                event.isEnd ? "end" : "start");
    return events;
}

template <class T> class Flattening {
public:
    Flattening(const CDmeLog& log, int flags, int baseLayer)
        : m_bHelperKeys(!(flags & FLATTEN_NO_HELPER_KEYS)), m_bTrace(flags & FLATTEN_TRACE), m_pInfo(log.m_CurveInfo) {
        for (int i = baseLayer; i < log.m_Layers.Count(); ++i) {
            const auto* layer = ElementCast<CDmeTypedLogLayer<T>>(log.GetLayer(i));
            if (!layer) continue;
            Range range{i, layer->GetStartTime(), layer->GetEndTime(), layer, GetLogCurve(*layer)};
            // The base counts as covering all times, even without keys, which is what stops the
            // search in GetStackValue.
            if (i == baseLayer) range.start = kSmallestTime, range.end = kLargestTime;
            if (range.start != kInvalidTime && range.end != kInvalidTime) m_Ranges.push_back(range);
        }
    }

    // With a base and one layer from 10 to 20, this gives base keys before 10, helper keys at 9
    // and 10, layer keys from 10 to before 20, helper keys at 20 and 21, then base keys from 21
    // on.
    CTypedLogLayerSampleData<T> Run() {
        std::vector<Event> events;
        for (int i = 0; i < int(m_Ranges.size()); ++i) {
            events.push_back({m_Ranges[i].start, i, false, int(events.size())});
            events.push_back({m_Ranges[i].end, i, true, int(events.size())});
        }
        events = SortEvents(std::move(events), m_bTrace);
        for (size_t i = 0; i < events.size(); ++i) {
            const DmeTime_t from = events[i].isEnd ? EndRange(events[i]) : StartRange(events[i]);
            // CopyKeys takes nothing from an empty or backward span, as when two events share a
            // time or EndRange returns the tick after it.
            if (i + 1 < events.size() && !m_Active.empty()) CopyTopKeys(from, events[i + 1].time);
        }
        // This empties m_Keys, so Run gives its result once per object.
        return std::move(m_Keys);
    }

    bool m_bLeftInfinite = false, m_bRightInfinite = false; // one of the layers on top was

private:
    struct Range {
        int layerIndex;
        DmeTime_t start, end;
        const CDmeTypedLogLayer<T>* layer;
        LogCurve<T> curve;
    };

    // The value of the highest layer that covers a time. The base covers all.
    T GetStackValue(DmeTime_t time) const {
        // Goes by the times and not by m_Active, because StartRange asks for a tick at which the
        // layer it has just added doesn't hold yet.
        size_t range = m_Ranges.size() - 1;
        while (time < m_Ranges[range].start || time > m_Ranges[range].end) --range;
        return m_Ranges[range].curve.GetValue(time);
    }

    void AddHelperKey(const char* side, DmeTime_t time, const T& value) {
        const int curveType = m_pInfo ? m_pInfo->m_nDefaultCurveType.Get() : 0;
        if (m_bTrace)
            Msg("Adding %s helper key at %d value %s%s\n",
                side,
                time.m_nTicks,
                DescribeValue(value).c_str(),
                m_pInfo ? CUtlString::CreateFormatted(" [curvetype %s]", GetCurveTypeName(curveType).Get()).Get() : "");
        // The tolerance of -1 is also what CopyKeys passes for curves: the key is kept even on a
        // straight line between its neighbours.
        AppendNeededKey(m_Keys, m_pInfo, time, value, curveType, -1);
    }

    // Both return the time from which on keys may follow. Edges below a higher layer don't show.
    DmeTime_t StartRange(const Event& event) {
        const Range& range = m_Ranges[event.range];
        if (m_bTrace) Msg("adding layer %d to stack\n", range.layerIndex);
        m_Active.insert(event.range);
        // The insertion comes first so that the last entry tells whether this layer is on top now.
        // If the base has 0 and the layer 5 from time 10 on, the keys are 0 at 9 and 5 at 10, and
        // the change takes one tick.
        if (m_bHelperKeys && event.range == *m_Active.rbegin() && event.time != kSmallestTime) {
            const DmeTime_t before = AddTicks(event.time, -1);
            AddHelperKey("start", before, GetStackValue(before));
            AddHelperKey("start", event.time, range.curve.GetValue(event.time));
        }
        return event.time;
    }
    DmeTime_t EndRange(const Event& event) {
        const Range& range = m_Ranges[event.range];
        // Must be read before the range is erased below.
        const bool isTop = event.range == *m_Active.rbegin();
        if (m_bTrace) Msg("removing layer %d from stack\n", range.layerIndex);
        m_Active.erase(event.range);
        // When a hidden layer ends, the top layer's keys simply go on from this time, which the
        // previous span left out.
        if (!isTop || event.time == kLargestTime) return event.time;
        // The end time still belongs to the ending layer, so the keys of the one below follow a
        // tick later.
        const DmeTime_t after = AddTicks(event.time, 1);
        if (m_bHelperKeys) {
            AddHelperKey("end", event.time, range.curve.GetValue(event.time));
            AddHelperKey("end", after, GetStackValue(after));
        } else {
            // CopyTopKeys stopped before the end time, so the layer's last key is still due. The
            // span of one tick holds just that key.
            CopyKeys(range, event.time, after);
        }
        return after;
    }

    void CopyTopKeys(DmeTime_t from, DmeTime_t to) {
        const Range& top = m_Ranges[*m_Active.rbegin()];
        CopyKeys(top, from, to);
        // A layer that is on top counts even if it has no key in this span; one that never gets on
        // top doesn't.
        m_bLeftInfinite |= top.layer->m_bLeftInfinite;
        m_bRightInfinite |= top.layer->m_bRightInfinite;
    }

    void CopyKeys(const Range& range, DmeTime_t from, DmeTime_t to) {
        const LogCurve<T>& curve = range.curve;
        // On a straight line, what lies exactly between its neighbours isn't needed. A curve would take another way.
        const float tolerance = curve.IsCurved() ? -1 : 0;
        // Takes keys at `from` but none at `to`, so that adjoining spans don't copy a key twice.
        int key = int(std::ranges::lower_bound(curve.times, from) - curve.times.begin());
        for (; key < curve.Count() && curve.times[key] < to; ++key) {
            const T value = curve.GetKeyValue(key);
            if (m_bTrace)
                Msg("Layer %d:  adding key at time %d [%d -> %d], value %s\n",
                    range.layerIndex,
                    curve.times[key].m_nTicks,
                    range.start.m_nTicks,
                    range.end.m_nTicks,
                    DescribeValue(value).c_str());
            AppendNeededKey(m_Keys, m_pInfo, curve.times[key], value, curve.GetCurveType(key), tolerance);
        }
    }

    const bool m_bHelperKeys, m_bTrace;
    CDmeCurveInfo* const m_pInfo;
    std::vector<Range> m_Ranges; // the lowest first
    std::set<int> m_Active;      // ranges that hold the time, the highest last
    CTypedLogLayerSampleData<T> m_Keys;
};

} // namespace

void CDmeLog::FlattenLayers(float tolerance, int flags, int baseLayer) {
    CDmeLogLayer* base = GetLayer(baseLayer);
    if (!base || baseLayer >= GetTopLayerIndex()) return;
    // Both checks come before the undo record, so that a refusal leaves no record behind.
    if (!CanChange(*m_Layers.GetAttribute()) || !base->CanChangeKeys()) return;
    if (g_pDataModel->UndoEnabledForElement(this))
        g_pDataModel->AddUndoElement(std::make_unique<CUndoFlattenLayers>(*this, tolerance, flags, baseLayer));
    const CDisableUndo disableUndo; // the record stands for all of this
    WithLayer(*base, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        Flattening<T> flattening(*this, flags, baseLayer);
        CTypedLogLayerSampleData<T> keys = flattening.Run();
        // A negative tolerance keeps all merged keys. Up to two keys there is nothing between the
        // ends to leave out.
        if (tolerance >= 0 && keys.m_Times.Count() > 2)
            keys = ReduceKeys(GetLogCurve(keys, m_CurveInfo), true, tolerance);
        // The curves in m_Ranges look into the base's own arrays, so these may only be replaced
        // once Run is through.
        StoreKeys(layer, keys);
        layer.m_bLeftInfinite |= flattening.m_bLeftInfinite;
        layer.m_bRightInfinite |= flattening.m_bRightInfinite;
    });
    while (GetTopLayerIndex() > baseLayer) RemoveTopLayer();
}
