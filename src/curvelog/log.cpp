/*
 * Creates logs and their layers, finds the layer that counts at a time, and passes edits on.
 * WithLogType turns the log's run-time type into a template argument wherever a typed layer, curve
 * info or default is needed. Playback goes through FindLayerForTime to one layer; edits of keys go
 * to the top layer, while retiming, resampling and filtering go to all of them. Retiming also
 * takes along the bookmarks and the end of the curve, which may be shared with other logs. A new
 * curve info resets the keys' curve types by way of OnAttributeChanged.
 */
#include "curvelog/log.h"

#include "datamodel/change.h"
#include "layerundo.h"
#include "valuemath.h"
#include "visit.h"

#include <algorithm>

CDmeLog* CreateLogForAttributeType(DmAttributeType_t type, DmFileId_t file) {
    // An array type stands for the type of its elements, so an array of floats gets a float log.
    return WithLogType(IsArrayType(type) ? ValueTypeOf(type) : type, [&]<class T>(std::type_identity<T>) -> CDmeLog* {
        return g_pDataModel->CreateElement<CDmeTypedLog<T>>(LogValueType<T>::elementName, file);
    });
}

// Needs the virtual GetDataType for the layer and the bookmarks, so it can't be done in the
// constructor of CDmeLog, where the typed class doesn't exist yet.
void CDmeLog::OnConstruction() {
    if (!g_pDataModel->IsUnserializing()) AddNewLayer(); // documents have their own
    // One component gives a single "bookmarks"; three give "bookmarksX", "bookmarksY" and
    // "bookmarksZ". Four is the limit, both of the array and of the letters.
    const int components = GetBookmarkComponentCount();
    for (int i = 0; i < components; ++i)
        m_Bookmarks[i].Init(this, components == 1 ? std::string("bookmarks") : std::string("bookmarks") + "XYZW"[i]);
}

int CDmeLog::GetBookmarkComponentCount() const {
    return WithLogType(GetDataType(),
                       []<class T>(std::type_identity<T>) { return LogValueType<T>::bookmarkComponents; });
}

// --- All layers -----------------------------------------------------------------------------------------

template <class Use> static void ForEachLayer(const CDmeLog& log, Use&& use) {
    // Entries without a layer are passed over, so callers get a valid reference but can't count on
    // being called once per index.
    for (int i = 0; i < log.m_Layers.Count(); ++i)
        if (CDmeLogLayer* layer = log.GetLayer(i)) use(*layer);
}

bool CDmeLog::IsEmpty() const {
    int keys = 0;
    ForEachLayer(*this, [&](const CDmeLogLayer& layer) { keys += layer.GetKeyCount(); });
    return keys == 0;
}
// Asks each layer by itself and doesn't compare the values of different layers. A log without
// layers counts as constant.
bool CDmeLog::IsConstantValued() const {
    bool isConstant = true;
    ForEachLayer(*this, [&](const CDmeLogLayer& layer) { isConstant = isConstant && layer.IsConstantValued(); });
    return isConstant;
}

// Asked before anything moves, because keys and bookmarks must stay aligned: one array that
// refuses holds back all of them.
bool CDmeLog::CanChangeTimes() const {
    bool canChange = true;
    ForEachLayer(*this, [&](const CDmeLogLayer& layer) { canChange = canChange && layer.CanChangeKeys(); });
    for (int i = 0; i < GetBookmarkComponentCount(); ++i)
        canChange = canChange && CanChange(*m_Bookmarks[i].GetAttribute());
    return canChange;
}
static void ChangeBookmarks(CDmeLog& log, auto&& change) {
    for (CDmMemberArray<DmeTime_t>& bookmarks : log.m_Bookmarks) {
        // Changed in a copy and written back in one call, instead of one write for each bookmark.
        std::vector<DmeTime_t> times(bookmarks.begin(), bookmarks.end());
        for (DmeTime_t& time : times) change(time);
        bookmarks.SetMultiple(0, times);
    }
}
static void ChangeRightEdge(CDmeLog& log, CDmeLog::MovedCurveInfos* moved, auto&& change) {
    // The insertion fails when another log has already moved this curve info. Without that, two
    // logs sharing an end at 100 would shift it by 10 twice, to 120 instead of 110.
    if (moved && !moved->insert(log.m_CurveInfo.Get()).second) return;
    WithLogType(log.GetDataType(), [&]<class T>(std::type_identity<T>) {
        auto* info = ElementCast<CDmeTypedCurveInfo<T>>(log.m_CurveInfo);
        // Time 0 means that the curve has no end. Shifting it would make one up.
        if (!info || info->m_RightEdgeTime == DmeTime_t()) return;
        info->m_RightEdgeTime = change(info->m_RightEdgeTime.Get());
    });
}
// An end at 50 ticks that is shifted by -50 lands on 0 and is put at 1 tick, so the curve keeps an
// end.
static DmeTime_t AsEnd(DmeTime_t time) { return time == DmeTime_t() ? DmeTime_t{1} : time; } // 0 would be none
void CDmeLog::ShiftTimes(DmeTime_t offset, MovedCurveInfos* moved) {
    // Comes before the first write and before the curve info is noted in `moved`, so a refused log
    // doesn't keep another one from moving the shared end.
    if (!CanChangeTimes()) return;
    ForEachLayer(*this, [&](CDmeLogLayer& layer) { layer.ShiftKeyTimes(offset); });
    ChangeBookmarks(*this, [&](DmeTime_t& time) { time = time + offset; });
    ChangeRightEdge(*this, moved, [&](DmeTime_t time) { return AsEnd(time + offset); });
}
void CDmeLog::ScaleTimes(float scale, MovedCurveInfos* moved) {
    if (scale == 1 || !CanChangeTimes()) return; // late times would be rounded
    ForEachLayer(*this, [&](CDmeLogLayer& layer) { layer.ScaleKeyTimes(scale); });
    ChangeBookmarks(*this, [&](DmeTime_t& time) { time *= scale; });
    // A negative scale turns the times around, and what was the end would lie at the front, so it
    // is dropped. A scale of 0 keeps an end, at 1 tick.
    ChangeRightEdge(*this, moved, [&](DmeTime_t time) { return scale < 0 ? DmeTime_t() : AsEnd(time * scale); });
}

std::optional<CDmeLogLayer::KeyRange> CDmeLog::ResampleRangeAtInterval(double interval, double offset, bool boundedOnly,
                                                                       DmeTime_t start, DmeTime_t end) {
    std::optional<CDmeLogLayer::KeyRange> keys;
    ForEachLayer(*this, [&](CDmeLogLayer& layer) {
        // A layer that returns nothing leaves the result of a lower one in place, so the highest
        // layer with a range wins.
        if (const auto range = layer.ResampleRangeAtInterval(interval, offset, boundedOnly, start, end)) keys = range;
    });
    return keys;
}
void CDmeLog::ResampleAtFrameRate(DmeFramerate_t rate) {
    ForEachLayer(*this, [&](CDmeLogLayer& layer) { layer.ResampleAtFrameRate(rate); });
}
void CDmeLog::FilterByKeyWindow(int halfWidth) {
    ForEachLayer(*this, [&](CDmeLogLayer& layer) { layer.FilterByKeyWindow(halfWidth); });
}
void CDmeLog::FilterByTimeWindow(DmeTime_t distance) {
    ForEachLayer(*this, [&](CDmeLogLayer& layer) { layer.FilterByTimeWindow(distance); });
}

// --- The stack ------------------------------------------------------------------------------------------

int CDmeLog::FindLayerForTime(DmeTime_t time) const {
    // Goes down from the top and stops at 0 without asking whether the base layer covers the time.
    // If only layer 1 of 0 to 2 covers it, the result is 1. An empty stack starts at -1 and skips
    // the loop.
    int layer = GetTopLayerIndex();
    while (layer > 0 && !(GetLayer(layer) && GetLayer(layer)->CoversTime(time))) --layer;
    return layer;
}

CUtlVector<int> CDmeLog::GetLayersForTime(DmeTime_t time) const {
    CUtlVector<int> layers;
    // The base layer is listed even if it doesn't cover the time, so the last entry is the one
    // that FindLayerForTime returns.
    for (int i = 0; i < m_Layers.Count(); ++i)
        if (i == 0 || (GetLayer(i) && GetLayer(i)->CoversTime(time))) layers.push_back(i);
    return layers;
}

static CDmeLogLayer* CreateLayerOf(const CDmeLog& log, DmFileId_t file) {
    return WithLogType(log.GetDataType(), [&]<class T>(std::type_identity<T>) -> CDmeLogLayer* {
        auto* layer = g_pDataModel->CreateElement<CDmeTypedLogLayer<T>>(LogValueType<T>::elementName, file);
        // Set here and not on joining the stack, since CreateLayer hands out layers that are in no
        // log yet, and a layer without an owner log ignores RemoveRedundantKeys.
        if (layer) layer->SetOwnerLog(&log);
        return layer;
    });
}
CDmeLogLayer* CDmeLog::CreateLayer() { return CreateLayerOf(*this, {}); }

// The layer must end up on top, because CUndoLayerAdded::Undo takes away whatever is the top
// layer. If it can't be created, the record is dropped along with the attempt.
CDmeLogLayer* CDmeLog::AddNewLayer(bool noFile) {
    if (!CanChange(*m_Layers.GetAttribute())) return nullptr;
    std::unique_ptr<CUndoLayerAdded> record;
    if (g_pDataModel->UndoEnabledForElement(this)) record = std::make_unique<CUndoLayerAdded>(*this);
    CDmeLogLayer* layer;
    {
        const CDisableUndo disableUndo; // the record stands for all of this
        layer = CreateLayerOf(*this, noFile ? DmFileId_t() : GetFileId());
        if (layer) AddLayer(layer);
    }
    // Undo was only off within the block above. The record is null here when undo isn't enabled
    // for this log.
    if (layer) g_pDataModel->AddUndoElement(std::move(record));
    return layer;
}

void CDmeLog::AddLayer(const CDmeLogLayer* layer) {
    // Null adds an entry without a layer. It counts in the indices, but lookups by time pass over
    // it unless it is at index 0.
    m_Layers.AddToTail(layer ? layer->GetHandle() : DmElementHandle_t());
}
void CDmeLog::RemoveTopLayer() { m_Layers.Remove(GetTopLayerIndex()); }

// --- Curve info -----------------------------------------------------------------------------------------

CDmeCurveInfo* CDmeLog::GetOrCreateCurveInfo() {
    if (CDmeCurveInfo* info = m_CurveInfo) return info;
    // Of the log's own value type, as ChangeRightEdge casts to that and leaves the end alone if
    // the cast fails. Going through SetCurveInfo also gives existing keys their curve types.
    SetCurveInfo(WithLogType(GetDataType(), [&]<class T>(std::type_identity<T>) -> CDmeCurveInfo* {
        return g_pDataModel->CreateElement<CDmeTypedCurveInfo<T>>("curveinfo", GetFileId());
    }));
    return m_CurveInfo;
}
void CDmeLog::SetCurveInfo(const CDmeCurveInfo* curveInfo) {
    // Setting the same curve info again still resets the types, here directly; another one gets
    // there through OnAttributeChanged.
    if (m_CurveInfo.Get() == curveInfo) return ResetCurveTypes();
    m_CurveInfo = curveInfo;
}

void CDmeLog::OnAttributeChanged(CDmAttribute* attribute) {
    // The list of layers notifies as well, and a new layer must not reset the curve types of the
    // others.
    if (attribute != m_CurveInfo.GetAttribute()) return;
    // Undo brings back the keys' own curve types by itself, and a copy may share its layers with the original.
    if (!g_pDataModel->IsUnserializing() && !g_pDataModel->IsUndoing() && !DmCopyScope::IsOpen()) ResetCurveTypes();
}

void CDmeLog::ResetCurveTypes() {
    const CDmeCurveInfo* info = m_CurveInfo;
    ForEachLayer(*this, [&](CDmeLogLayer& layer) {
        // One type for each key, or an empty list without a curve info: five keys and default type
        // 2 give five times 2. The parentheses matter, as braces would make a list of the two
        // numbers.
        const std::vector<int32_t> types(info ? layer.GetKeyCount() : 0, info ? info->m_nDefaultCurveType.Get() : 0);
        layer.m_CurveTypes.CopyArray(types);
    });
}

// --- Values ---------------------------------------------------------------------------------------------

template <class T> T CDmeTypedLog<T>::GetValue(DmeTime_t time) const {
    const CDmeTypedLogLayer<T>* layer = GetLayer(FindLayerForTime(time));
    // Without a layer, the type's default counts and not m_DefaultValue, which GetEmptyValue
    // returns if m_bUseDefaultValue is set.
    return layer ? layer->GetValue(time) : DmValueType<T>::Default();
}
#define INSTANTIATE(T, ...) template class CDmeTypedLog<T>;
// GetValue is defined only in this file and the header declares the templates extern, so each
// value type has to be instantiated here.
LOG_VALUE_TYPES(INSTANTIATE)

void CDmeLog::GetValueToAttribute(DmeTime_t time, const LogAttribute_t& target) const {
    if (const CDmeLogLayer* layer = GetLayer(FindLayerForTime(time))) return layer->GetValueToAttribute(time, target);
    // Without a layer the target gets the type's default, provided that it has an attribute and
    // IsValueType accepts the type of it.
    WithLogType(GetDataType(), [&]<class T>(std::type_identity<T>) {
        if (target.attribute && IsValueType(target.attribute->GetType()))
            target.attribute->SetValue(DmValueType<T>::Default());
    });
}

void CDmeLog::GetValueSkippingTopLayer(DmeTime_t time, const LogAttribute_t& target) const {
    CUtlVector<int> layers = GetLayersForTime(time);
    // With layers 0 and 2 at this time and 2 on top, layer 0 is used. If the top layer doesn't
    // cover the time, nothing is skipped, and a lone base layer stays although it is the top one.
    if (layers.Count() > 1 && layers.back() == GetTopLayerIndex()) layers.pop_back();
    const CDmeLogLayer* layer = layers.empty() ? nullptr : GetLayer(layers.back());
    layer ? layer->GetValueToAttribute(time, target) : GetValueToAttribute(time, target);
}

float CDmeLog::GetValueComponent(DmeTime_t time, int component) const {
    const CDmeLogLayer* layer = GetLayer(FindLayerForTime(time));
    if (layer) return layer->GetValueComponent(time, component);
    return WithLogType(GetDataType(), [&]<class T>(std::type_identity<T>) {
        return GetComponent(DmValueType<T>::Default(), component);
    });
}

// --- Keys of the top layer ------------------------------------------------------------------------------

int CDmeLog::FindKeyWithinTolerance(DmeTime_t time, int64_t tolerance) const {
    const CDmeLogLayer* layer = GetTopLayer();
    return layer ? layer->FindKeyWithinTolerance(time, tolerance) : -1;
}
DmeTime_t CDmeLog::GetKeyTime(int key) const {
    const CDmeLogLayer* layer = GetTopLayer();
    // A key outside the top layer's range gives kSmallestTime too, so the result alone doesn't
    // tell whether there is a layer.
    return layer && layer->m_Times.Get().IsValidIndex(key) ? layer->m_Times[key] : kSmallestTime;
}
void CDmeLog::SetKeyTime(int key, DmeTime_t time) {
    // The key keeps its index, so the caller has to choose a time between those of its neighbours.
    // RemoveRedundantKeys goes through the keys in order, and AppendNeededKey drops those that
    // aren't before the one it adds.
    if (CDmeLogLayer* layer = GetTopLayer()) layer->m_Times.Set(key, time);
}
void CDmeLog::AppendKeyFromAttribute(DmeTime_t time, const LogAttribute_t& source, int curveType) {
    if (CDmeLogLayer* layer = GetTopLayer()) layer->AppendKeyFromAttribute(time, source, curveType);
}
bool CDmeLog::AppendKeyWithCurrentValue(DmeTime_t time) {
    CDmeLogLayer* layer = GetTopLayer();
    return layer && layer->AppendKeyWithCurrentValue(time);
}
int CDmeLog::InsertKeyWithCurveType(DmeTime_t time, int curveType) {
    CDmeLogLayer* layer = GetTopLayer();
    return layer ? layer->InsertKeyWithCurveType(time, curveType) : -1;
}
void CDmeLog::RemoveKeys(int first, int count) {
    if (CDmeLogLayer* layer = GetTopLayer()) layer->RemoveKeys(first, count);
}
void CDmeLog::ClearKeys() {
    if (CDmeLogLayer* layer = GetTopLayer()) layer->ClearKeys();
}
void CDmeLog::ResetToSingleKey(DmeTime_t time, std::span<const LogAttribute_t> sources) {
    if (CDmeLogLayer* layer = GetTopLayer()) layer->ResetToSingleKey(time, sources);
}
// Without a tolerance, the layer takes the one of its value type. A negative one removes nothing,
// and fewer than three keys are left as they are.
void CDmeLog::RemoveRedundantKeys(bool keepFlatEnds, std::optional<float> tolerance) {
    if (CDmeLogLayer* layer = GetTopLayer()) layer->RemoveRedundantKeys(keepFlatEnds, tolerance);
}
bool CDmeLog::InterpolateValuesOverRange(DmeTime_t start, DmeTime_t end, int componentMask, bool holdEnd,
                                         bool holdStart) {
    CDmeLogLayer* layer = GetTopLayer();
    return layer && layer->InterpolateValuesOverRange(start, end, componentMask, holdEnd, holdStart);
}
