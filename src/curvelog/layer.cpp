// Keys and values of a layer.

#include "curvelog/layer.h"

#include "compression.h"
#include "curve.h"
#include "datamodel/change.h"
#include "layerundo.h"
#include "morv0/hash.h"
#include "reduction.h"
#include "valuemath.h"
#include "visit.h"

// --- The log --------------------------------------------------------------------------------------------

CDmeLog* CDmeLogLayer::GetOwnerLog() const {
    // A log with an attribute that refers to this layer wins over the remembered handle, which
    // counts only while no log holds the layer.
    for (const CDmAttribute& referrer : g_pDataModel->GetReferringAttributes(GetHandle()))
        if (CDmeLog* log = ElementCast<CDmeLog>(referrer.GetOwner())) return log;
    return g_pDataModel->GetElement<CDmeLog>(m_hOwnerLog);
}
void CDmeLogLayer::SetOwnerLog(const CDmeLog* log) { m_hOwnerLog = log ? log->GetHandle() : DmElementHandle_t(); }

CDmeCurveInfo* CDmeLogLayer::GetCurveInfo() const {
    const CDmeLog* log = GetOwnerLog();
    return log ? log->m_CurveInfo.Get() : nullptr;
}

bool CDmeLogLayer::CanChangeKeys() const {
    // An edit touches times, values, the compressed block and curve types together, so one array
    // that can't change stops it before the others get out of step.
    return CanChange(*m_Times.GetAttribute()) && CanChange(*m_CurveTypes.GetAttribute()) &&
           WithLayer(*this, [](const auto& layer) {
               return CanChange(*layer.m_Values.GetAttribute()) && CanChange(*layer.m_Compressed.GetAttribute());
           });
}

bool CDmeLogLayer::PrepareForEdit() {
    if (!CanChangeKeys()) return false;
    // Expanding comes first: a compressed layer has no entries in m_Values, and RemoveHalfKeys
    // would otherwise fill that array up to the key count.
    Decompress();
    RemoveHalfKeys();
    return true;
}

void CDmeLogLayer::RemoveHalfKeys() {
    // The count is taken once, before either array changes. With 5 times and 3 values it is 3, and
    // the last two times go. An array that already fits isn't touched.
    const int count = GetKeyCount();
    WithLayer(*this, [&](auto& layer) {
        if (m_Times.Count() != count) m_Times.SetCount(count);
        if (layer.m_Values.Count() != count) layer.m_Values.SetCount(count);
    });
}

bool CDmeLogLayer::PrepareCurveTypes() {
    const bool hasCurveTypes = GetCurveInfo();
    // This sizes the array to the present number of keys, so callers run it before they insert or
    // remove anything. Afterwards one index fits times, values and curve types alike.
    if (hasCurveTypes) m_CurveTypes.SetCount(GetKeyCount());
    return hasCurveTypes;
}

// Damaged documents may hold times without a value, or values without a time.
void CDmeLogLayer::OnElementUnserialized() {
    // A compressed layer is left alone here because its m_Values is rightly empty. PrepareForEdit
    // trims it once it is expanded.
    if (!IsCompressed()) RemoveHalfKeys();
}

int CDmeLogLayer::GetValueSize() const {
    return WithLogType(GetDataType(), []<class T>(std::type_identity<T>) { return int(sizeof(T)); });
}

// --- Where it has keys ----------------------------------------------------------------------------------

DmeTime_t CDmeLogLayer::GetStartTime() const {
    // An infinite side needs no keys: an empty layer that is infinite to the left still starts at
    // kSmallestTime.
    return m_bLeftInfinite ? kSmallestTime : GetKeyCount() == 0 ? kInvalidTime : m_Times[0];
}
DmeTime_t CDmeLogLayer::GetEndTime() const {
    // The last time comes from GetKeyTimes and not from m_Times, which may end with times that
    // have no value.
    return m_bRightInfinite ? kLargestTime : GetKeyCount() == 0 ? kInvalidTime : GetKeyTimes().back();
}
void CDmeLogLayer::SetInfinite(bool left, bool right) {
    if (left == m_bLeftInfinite && right == m_bRightInfinite) return;
    // The sides are plain members and no attributes, so undo needs an element of its own. It is
    // built from the layer while that still has the old sides.
    if (g_pDataModel->UndoEnabledForElement(this))
        g_pDataModel->AddUndoElement(std::make_unique<CUndoLayerSides>(*this));
    m_bLeftInfinite = left;
    m_bRightInfinite = right;
}
bool CDmeLogLayer::CoversTime(DmeTime_t time) const {
    const DmeTime_t start = GetStartTime(), end = GetEndTime();
    // An empty layer with one infinite side covers nothing, as its other end is kInvalidTime. With
    // both sides infinite it covers every time in between, even without keys.
    return start != kInvalidTime && end != kInvalidTime && start <= time && time <= end;
}

int CDmeLogLayer::FindKeyAtOrBefore(DmeTime_t time) const {
    const int key = ::FindKeyAtOrBefore(GetKeyTimes(), time, m_nLastKey);
    // Only a real index is remembered as the place to start next time; a time before the first key
    // leaves the earlier one.
    if (key >= 0) m_nLastKey = key;
    return key;
}

int CDmeLogLayer::FindKeyWithinTolerance(DmeTime_t time, int64_t tolerance) const {
    // The difference is taken in 64 bits, because two times far apart may differ by more than 32
    // bits hold.
    const auto distance = [&](int key) { return std::abs(int64_t(m_Times[key].m_nTicks) - time.m_nTicks); };
    int key = FindKeyAtOrBefore(time);
    // The nearest key is the one at or before the time or the one after it, and a tie stays with
    // the earlier. With keys at 10 and 20, time 15 gives key 0 and time 16 gives key 1.
    if (key + 1 < GetKeyCount() && (key < 0 || distance(key + 1) < distance(key))) ++key;
    // An exact hit counts even when the tolerance is negative. In the example above, time 16 is 4
    // ticks from key 1, so a tolerance of 3 gives -1.
    return key >= 0 && (distance(key) == 0 || distance(key) <= tolerance) ? key : -1;
}

// --- Values ---------------------------------------------------------------------------------------------

template <class T> int CDmeTypedLogLayer<T>::GetValueCount() const {
    if (!IsCompressed()) return m_Values.Count();
    // For types that have no compressed form there is nothing to count in the block, so the times
    // decide.
    if constexpr (!kIsCompressible<T>) return m_Times.Count();
    // Counting is done once and kept; -1 means not counted yet, and OnAttributeChanged sets it
    // back to that.
    if (m_nCompressedKeys < 0) m_nCompressedKeys = CountCompressedKeys(m_Compressed);
    return m_nCompressedKeys;
}
template <class T> T CDmeTypedLogLayer<T>::GetValue(DmeTime_t time) const {
    return GetLogCurve(*this).GetValue(time, &m_nLastKey);
}
template <class T> T CDmeTypedLogLayer<T>::GetKeyValue(int key) const {
    return IsCompressed() ? GetLogCurve(*this).GetKeyValue(key) : T(m_Values[key]);
}
template <class T> T CDmeTypedLogLayer<T>::GetValueSkippingKey(int key) const {
    return GetLogCurve(*this).GetValueSkippingKey(key, m_Times[key]);
}

template <class T> bool ReadLogAttribute(const LogAttribute_t& source, T& value) {
    // The default goes in first, so that each way out with false leaves a defined value behind.
    value = DmValueType<T>::Default();
    if (!source.attribute) return false;
    // An attribute with a single value ignores the index, which matters for arrays only.
    if (IsValueType(source.attribute->GetType())) return value = source.attribute->GetValue<T>(), true;
    const CDmArrayRef<T> array(source.attribute);
    if (!array.Get().IsValidIndex(source.index)) return false;
    return value = array[source.index], true;
}
// The header only declares the template, so each log value type is instantiated here for other
// sources to link to.
#define READ(T, ...) template bool ReadLogAttribute(const LogAttribute_t&, T&);
LOG_VALUE_TYPES(READ)

void CDmeLogLayer::GetValueToAttribute(DmeTime_t time, const LogAttribute_t& target) const {
    if (!target.attribute) return;
    WithLayer(*this, [&]<class T>(const CDmeTypedLogLayer<T>& layer) {
        if (IsValueType(target.attribute->GetType()))
            target.attribute->SetValue(layer.GetValue(time));
        else
            CDmArrayRef<T>(target.attribute).Set(target.index, layer.GetValue(time));
    });
}

float CDmeLogLayer::GetValueComponent(DmeTime_t time, int component) const {
    return WithLayer(*this, [&](const auto& layer) { return GetComponent(layer.GetValue(time), component); });
}

bool CDmeLogLayer::IsConstantValued() const {
    return WithLayer(*this, []<class T>(const CDmeTypedLogLayer<T>& layer) {
        const int count = layer.GetKeyCount();
        // Three or more keys give false even when all their values are equal; nothing but the
        // count is looked at then.
        return count < 2 ||
               (count == 2 && AreWithin(layer.GetKeyValue(0), layer.GetKeyValue(1), LogValueType<T>::tolerance));
    });
}

uint32_t CDmeLogLayer::ComputeKeyCRC() const {
    // The state starts with all bits set and is inverted at the end, as usual for CRC-32. Times go
    // in before values, and that order is part of the result.
    uint32_t state = ~0u;
    CRC32_ProcessBuffer(&state, m_Times.Get().data(), m_Times.Count() * sizeof(DmeTime_t));
    WithLayer(*this, [&]<class T>(const CDmeTypedLogLayer<T>& layer) {
        CRC32_ProcessBuffer(&state, layer.m_Values.Get().data(), layer.m_Values.Count() * sizeof(T));
    });
    return ~state;
}

// --- Adding keys ----------------------------------------------------------------------------------------

template <class T>
int CDmeTypedLogLayer<T>::InsertKey(DmeTime_t time, const T& value, int curveType, int64_t tolerance) {
    if (!PrepareForEdit()) return -1;
    // A negative tolerance skips the search, which is how a second key can come to the same time.
    if (tolerance >= 0)
        if (const int key = FindKeyWithinTolerance(time, tolerance); key >= 0) return key;
    const bool hasCurveTypes = PrepareCurveTypes();
    // The new key goes behind those at or before its time. With keys at 10 and 20, time 15 finds
    // key 0 and inserts at 1; before the first key, -1 + 1 gives 0.
    const int key = m_Times.InsertBefore(FindKeyAtOrBefore(time) + 1, time);
    // When the time wasn't taken, leaving here keeps the values and curve types in step with the
    // times.
    if (key < 0) return -1;
    m_Values.InsertBefore(key, value);
    if (hasCurveTypes) m_CurveTypes.InsertBefore(key, curveType);
    return key;
}

template <class T> int CDmeTypedLogLayer<T>::SetKey(DmeTime_t time, const T& value, int curveType) {
    const int key = InsertKey(time, value, curveType);
    // InsertKey returns a key that is already at this time without changing it, so the value and
    // the curve type are written once more here.
    m_Values.Set(key, value);
    if (GetCurveInfo()) m_CurveTypes.Set(key, curveType);
    return key;
}

template <class T> void CDmeTypedLogLayer<T>::SetKeyValue(int key, const T& value) {
    if (PrepareForEdit()) m_Values.Set(key, value);
}

template <class T>
void CDmeTypedLogLayer<T>::AppendKey(DmeTime_t time, const T& value, int curveType, bool removeRedundant) {
    if (!PrepareForEdit()) return;
    const T copy = value; // which may be in this layer
    // With these keys gone the new one can go to the tail and the times still increase.
    RemoveKeysAtOrAfter(time);
    // This has to follow the removal, since it sizes the curve types to the keys that are left.
    const bool hasCurveTypes = PrepareCurveTypes();
    m_Times.AddToTail(time);
    m_Values.AddToTail(copy);
    if (hasCurveTypes) m_CurveTypes.AddToTail(curveType);

    if (!removeRedundant) return;
    // The search gets the samples kept in m_Samples from call to call, so that it can judge by
    // more than the keys that remain.
    const int redundant = FindRedundantKey(GetLogCurve(*this), LogValueType<T>::tolerance, m_Samples);
    if (redundant >= 0) RemoveKeys(redundant, 1);
}

#define INSTANTIATE(T, ...) template class CDmeTypedLogLayer<T>;
LOG_VALUE_TYPES(INSTANTIATE)

int CDmeLogLayer::InsertKeyWithCurveType(DmeTime_t time, int curveType) {
    // The value is read before the key is set, so the new key starts out on the layer's own curve.
    // A key that is already there gets the new curve type.
    return WithLayer(*this, [&](auto& layer) { return layer.SetKey(time, layer.GetValue(time), curveType); });
}
int CDmeLogLayer::InsertKeyFromLayer(DmeTime_t time, const CDmeLogLayer& source, DmeTime_t sourceTime) {
    if (source.GetDataType() != GetDataType()) return -1;
    return WithLayers(
        *this, source, [&](auto& layer, auto& from) { return layer.SetKey(time, from.GetValue(sourceTime)); });
}

void CDmeLogLayer::AppendKeyFromAttribute(DmeTime_t time, const LogAttribute_t& source, int curveType) {
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        T value;
        // When nothing can be read AppendKey doesn't run, so the keys from this time on stay as
        // well.
        if (ReadLogAttribute(source, value)) layer.AppendKey(time, value, curveType);
    });
}

bool CDmeLogLayer::AppendKeyWithCurrentValue(DmeTime_t time) {
    // PrepareForEdit has to come first: after it m_Times holds whole keys only, and the test for
    // emptiness keeps the index from being -1.
    if (!PrepareForEdit() || m_Times.IsEmpty() || m_Times[GetKeyCount() - 1] == time) return false;
    // The time may lie before the last key. The value is read before AppendKey cuts the keys from
    // there on.
    WithLayer(*this, [&](auto& layer) { layer.AppendKey(time, layer.GetValue(time)); });
    return true;
}

template <class T> static T ReadFirst(std::span<const LogAttribute_t> sources) {
    // This default is for an empty list; after a failed read the value is the default again
    // anyway.
    T value = DmValueType<T>::Default();
    for (const LogAttribute_t& source : sources)
        if (ReadLogAttribute(source, value)) break;
    return value;
}

void CDmeLogLayer::SeedKey(DmeTime_t time, std::span<const LogAttribute_t> sources) {
    if (GetKeyCount() > 0) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) { layer.SetKey(time, ReadFirst<T>(sources)); });
}
void CDmeLogLayer::SeedFromTimeSelection(const DmeTimeSelectionWindow_t& window,
                                         std::span<const LogAttribute_t> sources) {
    // The first bounded side gives the time, the left before the right; a window open on both
    // sides falls back to the default time.
    SeedKey(!window.IsOpenLeft()    ? window.m_holdLeft
            : !window.IsOpenRight() ? window.m_holdRight
                                    : DmeTime_t(),
            sources);
}
void CDmeLogLayer::ResetToSingleKey(DmeTime_t time, std::span<const LogAttribute_t> sources) {
    if (!PrepareForEdit()) return;
    WithLayer(*this, [&]<class T>(CDmeTypedLogLayer<T>& layer) {
        // The value must be read before ClearKeys, after which the layer's curve is gone.
        const T value = m_Times.IsEmpty() ? ReadFirst<T>(sources) : layer.GetValue(time);
        layer.ClearKeys();
        layer.AppendKey(time, value);
    });
}

CDmeLogLayer::TimeSelectionKeys CDmeLogLayer::InsertTimeSelectionKeys(const DmeTimeSelectionWindow_t& window,
                                                                      std::span<const LogAttribute_t> sources) {
    if (!PrepareForEdit()) return {-1, -1, -1, -1};
    // Without keys the insertions below would take the log's default value; the seed gives them
    // the value of the sources instead.
    SeedFromTimeSelection(window, sources);
    // Where two times are the same, one key goes a tick earlier.
    const auto insertPair = [this](DmeTime_t first, DmeTime_t second) {
        // Two keys can't both be found by one time: 100 and 100 become 99 and 100. The times used
        // are returned, because the lookup further down is exact.
        if (first == second) first = AddTicks(first, -1);
        InsertKeyWithCurveType(first, 0);
        InsertKeyWithCurveType(second, 0);
        return std::pair(first, second);
    };
    std::pair<DmeTime_t, DmeTime_t> left, right;
    if (!window.IsOpenLeft()) left = insertPair(window.m_falloffLeft, window.m_holdLeft);
    if (!window.IsOpenRight()) right = insertPair(window.m_holdRight, window.m_falloffRight);
    // All keys are there now, so that the indices stay.
    TimeSelectionKeys keys{0, 0, GetKeyCount() - 1, GetKeyCount() - 1};
    if (!window.IsOpenLeft())
        keys.falloffLeft = FindKeyWithinTolerance(left.first, 0),
        keys.holdLeft = FindKeyWithinTolerance(left.second, 0);
    if (!window.IsOpenRight())
        keys.holdRight = FindKeyWithinTolerance(right.first, 0),
        keys.falloffRight = FindKeyWithinTolerance(right.second, 0);
    return keys;
}

// --- Removing keys --------------------------------------------------------------------------------------

void CDmeLogLayer::RemoveKeys(int first, int count) {
    if (!PrepareForEdit()) return;
    // The curve types are completed while the keys still exist, so that the same range can be cut
    // from all arrays.
    const bool hasCurveTypes = PrepareCurveTypes();
    m_Times.RemoveMultiple(first, count);
    WithLayer(*this, [&](auto& layer) { layer.m_Values.RemoveMultiple(first, count); });
    if (hasCurveTypes) m_CurveTypes.RemoveMultiple(first, count);
}

void CDmeLogLayer::RemoveKeysAtOrAfter(DmeTime_t time) {
    if (!PrepareForEdit()) return;
    // This is the first key after the time; the loop then goes back over all keys exactly at it.
    // Times 10, 20, 20, 30 cut at 20 leave only the 10.
    int first = FindKeyAtOrBefore(time) + 1;
    while (first > 0 && m_Times[first - 1] == time) --first;
    if (first < GetKeyCount()) RemoveKeys(first, GetKeyCount() - first);
}

void CDmeLogLayer::ClearKeys() {
    if (!PrepareForEdit()) return;
    m_Times.RemoveAll();
    WithLayer(*this, [](auto& layer) { layer.m_Values.RemoveAll(); });
    m_CurveTypes.RemoveAll();
}

// --- Compression ----------------------------------------------------------------------------------------

static constexpr int kCompressionChain = 256; // steps of undo that follow one another are one

void CDmeLogLayer::Compress() {
    // Half keys go before compression, so that the block gets exactly one entry for each time.
    if (IsCompressed() || !PrepareForEdit()) return;
    WithLayer(*this, []<class T>(CDmeTypedLogLayer<T>& layer) {
        if constexpr (kIsCompressible<T>) {
            std::vector<Vector> channels;
            for (const T& value : layer.m_Values) channels.push_back(ToChannels(value));
            const float smallestRange = std::is_same_v<T, Vector> ? 128 : 0.39269909f;
            const CUtlBinaryBlock block = CompressChannels(channels, smallestRange, 0.1f);
            // An empty block means that the values couldn't be compressed; they stay as they are,
            // and no undo step is opened.
            if (block.empty()) return;
            const CUndoScope undo("CDmeTypedLogLayer::Compress", nullptr, kCompressionChain);
            layer.m_Compressed = block;
            // The plain values go only once the block is really stored, as until then they are the
            // only copy.
            if (layer.IsCompressed()) layer.m_Values.RemoveAll();
        }
    });
}

void CDmeLogLayer::Decompress() {
    // This asks CanChangeKeys and not PrepareForEdit, which calls this method itself.
    if (!IsCompressed() || !CanChangeKeys()) return;
    const CUndoScope undo("CDmeTypedLogLayer::Decompress", nullptr, kCompressionChain);
    WithLayer(*this, []<class T>(CDmeTypedLogLayer<T>& layer) {
        // All values are read while the block is still there. Only after they are in m_Values is
        // it emptied, which makes GetValueCount count the plain values again.
        CUtlVector<T> values = GetLogCurve(layer).GetKeyValues();
        layer.m_Values.SwapArray(values);
        layer.m_Compressed = CUtlBinaryBlock();
    });
}
