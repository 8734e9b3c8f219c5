#pragma once
// Logs record how a value changes over time.
//
//     CDmeLog* log = CreateLogForAttributeType(DmAttributeType_t::Float, file);
//     log->AppendKeyFromAttribute(time, {attribute}, 0); // records
//     log->GetValueToAttribute(time, {attribute});       // plays back
//
// A log is a stack of layers. At each time, its value is that of the highest layer that covers the time; edits go to
// the top layer. The layer at index 0, the base layer, stands for all times that no other covers.

#include "curvelog/layer.h"

#include <set>

enum LogFlattenFlags_t : int {
    FLATTEN_NO_HELPER_KEYS = 1, // no keys beside the first and the last one of each layer
    FLATTEN_TRACE = 2,          // prints each step
};

// How layers are blended. The window applies with the shapes of its edges.
struct TimeSelectionBlend_t : DmeTimeSelectionWindow_t {
    int guard = 0;         // negative: BlendTopLayerWithLayer does nothing
    float intensity = 1;   // times the weight
    float threshold = 0;   // for the removal of redundant keys
    int componentMask = 7; // other components come from the base layer
};
struct LayerBlendOptions_t {
    bool copyFirst = true;        // keys at the times of the first layer's keys
    bool useFalloff = true;       // else the whole window has full weight
    bool addSelectionKeys = true; // keys at the window's times
    DmeTime_t offset = {};        // of the new keys to those of the layers
};

class CDmeLog : public CDmElement {
    FIELDS(CDmeLog)
    FIELD(CDmMemberElementArray<CDmeLogLayer>, m_Layers, {}, .key = "layers",
          .elementFlags = DMATTRIBUTE_NOTIFY | DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberElement<CDmeCurveInfo>, m_CurveInfo, {}, .key = "curveinfo",
          .elementFlags = DMATTRIBUTE_NOTIFY | DMATTRIBUTE_MUST_FOLLOW)
    FIELD(CDmMemberVar<bool>, m_bUseDefaultValue, false, .key = "usedefaultvalue") // for layers without keys
    END_FIELDS
    void OnConstruction() override; // a new log has one layer
    void OnAttributeChanged(CDmAttribute* attribute) override;

    virtual DmAttributeType_t GetDataType() const = 0;
    bool IsEmpty() const; // no layer has a key
    bool IsConstantValued() const;

    // --- Layers ---

    CDmeLogLayer* GetLayer(int index) const { return m_Layers.GetElement(index); } // null outside the stack
    CDmeLogLayer* GetTopLayer() const { return GetLayer(GetTopLayerIndex()); }
    int GetTopLayerIndex() const { return m_Layers.Count() - 1; }
    int FindLayerForTime(DmeTime_t time) const;             // the highest that covers it, else 0; -1 without layers
    CUtlVector<int> GetLayersForTime(DmeTime_t time) const; // with the base layer, the lowest first

    CDmeLogLayer* AddNewLayer(bool noFile = false); // null when "layers" can't be changed now
    CDmeLogLayer* CreateLayer();                    // of the log's type; it is in no file, and not in the log yet
    void AddLayer(const CDmeLogLayer* layer);
    void RemoveTopLayer(); // out of the log; it isn't destroyed

    // Merges the layers above one into it: straight and held curves keep every value, smooth ones nearly do. Then
    // removes redundant keys within the tolerance, unless it is negative.
    void FlattenLayers(float tolerance, int flags = 0, int baseLayer = 0);

    // Writes keys into `out`: the first layer, blended towards the second one or towards a mix of two by the window's
    // weight. With a mix, the intensity is the third layer's share of it. All are layers of the log's type.
    void BlendLayersOverTimeSelection(CDmeLogLayer* first, CDmeLogLayer* second, CDmeLogLayer* out,
                                      const TimeSelectionBlend_t& blend, const LayerBlendOptions_t& options = {});
    void BlendMixedLayersOverTimeSelection(CDmeLogLayer* first, CDmeLogLayer* second, CDmeLogLayer* third,
                                           CDmeLogLayer* out, const TimeSelectionBlend_t& blend, bool copyFirst = true,
                                           DmeTime_t offset = {});
    // The top layer becomes a blend of a lower one towards it, within the window only.
    void BlendTopLayerWithLayer(const TimeSelectionBlend_t& blend, int layer);

    // --- Curve info ---

    CDmeCurveInfo* GetOrCreateCurveInfo();
    void SetCurveInfo(const CDmeCurveInfo* curveInfo); // all keys get its default type; null: they have none

    // --- Values: as those of a layer ---

    void GetValueToAttribute(DmeTime_t time, const LogAttribute_t& target) const;
    void GetValueSkippingTopLayer(DmeTime_t time, const LogAttribute_t& target) const;
    float GetValueComponent(DmeTime_t time, int component) const;

    // --- Times of bookmarks, for each component that has its own ---

    int GetBookmarkComponentCount() const;
    CDmMemberArray<DmeTime_t> m_Bookmarks[4];

    // --- All layers ---

    // The bookmarks move along, and so does the end of the curve. When one of the times can't be changed, all stay.
    // Several logs may share a curve info: who moves them together says which ones have moved.
    using MovedCurveInfos = std::set<const CDmeCurveInfo*>;
    void ShiftTimes(DmeTime_t offset, MovedCurveInfos* moved = nullptr);
    void ScaleTimes(float scale, MovedCurveInfos* moved = nullptr); // below 0, the curve loses its end
    // Returns the new keys of the last layer that was changed.
    std::optional<CDmeLogLayer::KeyRange> ResampleRangeAtInterval(double interval, double offset, bool boundedOnly,
                                                                  DmeTime_t start, DmeTime_t end);
    void ResampleAtFrameRate(DmeFramerate_t rate);
    void FilterByKeyWindow(int halfWidth);
    void FilterByTimeWindow(DmeTime_t distance);

    // --- Keys of the top layer: as those of a layer. Without one they do nothing and return -1 or false ---

    int FindKeyWithinTolerance(DmeTime_t time, int64_t tolerance) const;
    DmeTime_t GetKeyTime(int key) const; // kSmallestTime without a layer
    void SetKeyTime(int key, DmeTime_t time);
    void AppendKeyFromAttribute(DmeTime_t time, const LogAttribute_t& source, int curveType);
    bool AppendKeyWithCurrentValue(DmeTime_t time);
    int InsertKeyWithCurveType(DmeTime_t time, int curveType);
    void RemoveKeys(int first, int count);
    void ClearKeys();
    void ResetToSingleKey(DmeTime_t time, std::span<const LogAttribute_t> sources = {});
    void RemoveRedundantKeys(bool keepFlatEnds, std::optional<float> tolerance = {});
    bool InterpolateValuesOverRange(DmeTime_t start, DmeTime_t end, int componentMask, bool holdEnd, bool holdStart);

private:
    bool CanChangeTimes() const;
    void ResetCurveTypes();
};

template <class T> class CDmeTypedLog : public CDmeLog {
    FIELDS(CDmeTypedLog)
    FIELD(CDmMemberVar<T>, m_DefaultValue, {}, .key = "defaultvalue")
    END_FIELDS

    DmAttributeType_t GetDataType() const override { return DmValueType<T>::type; }
    CDmeTypedLogLayer<T>* GetLayer(int index) const {
        return ElementCast<CDmeTypedLogLayer<T>>(CDmeLog::GetLayer(index));
    }
    CDmeTypedLogLayer<T>* GetTopLayer() const { return GetLayer(GetTopLayerIndex()); }

    T GetValue(DmeTime_t time) const;
    T GetEmptyValue() const { return m_bUseDefaultValue ? m_DefaultValue.Get() : DmValueType<T>::Default(); }
};

// CDmeFloatLog and so on.
#define LOG(T, Word, ...)                                                                                              \
    extern template class CDmeTypedLog<T>;                                                                             \
    using CDme##Word##Log = CDmeTypedLog<T>;
LOG_VALUE_TYPES(LOG)
#undef LOG

// For the values of an attribute, or of an array of them. Null when there are no logs of that type.
CDmeLog* CreateLogForAttributeType(DmAttributeType_t type, DmFileId_t file = {});

// For AddElementClasses.
extern const ClassList g_CurveLogClasses;
