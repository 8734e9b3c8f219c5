#pragma once
// One layer of a log: keys in the order of their times, each with a value.
//
//     auto* layer = ElementCast<CDmeFloatLogLayer>(log->GetTopLayer());
//     layer->AppendKey(time, 0.5f);
//     float value = layer->GetValue(time);
//
// Whoever doesn't know the type of the values works with CDmeLogLayer, which does all that needs no single value. Edits
// go through the attributes, so that undo takes them back. A layer may hold its values compressed; edits expand it.

#include "curvelog/curveinfo.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <span>

class CDmeLog;

// A value outside the log: that of an attribute, or one of its array.
struct LogAttribute_t {
    CDmAttribute* attribute = nullptr;
    int index = 0; // in an array
};
// False, and the default value, when there is none: no attribute, an index outside the array, or another type.
template <class T> bool ReadLogAttribute(const LogAttribute_t& source, T& value);

// Keys outside of any layer. CTypedLogLayerSampleData<T> has the values.
class CLogLayerSampleData {
public:
    virtual ~CLogLayerSampleData() = default;
    virtual DmAttributeType_t GetDataType() const = 0;

    CUtlVector<DmeTime_t> m_Times;
    CUtlVector<int32_t> m_CurveTypes; // one for each key, or none
};
template <class T> class CTypedLogLayerSampleData final : public CLogLayerSampleData {
public:
    DmAttributeType_t GetDataType() const override { return DmValueType<T>::type; }

    CUtlVector<T> m_Values;
};

// Where reading compressed values can begin: in each of three streams a run of numbers, and the first key that it is
// for.
struct CompressedPlace_t {
    struct {
        uint32_t run;
        int32_t key;
    } streams[3];
};

class CDmeLogLayer : public CDmElement {
    FIELDS(CDmeLogLayer)
    FIELD(CDmMemberArray<DmeTime_t>, m_Times, {}, .key = "times")
    // One for each key while the log has a curve info. 0 is the curve info's default type.
    FIELD(CDmMemberArray<int32_t>, m_CurveTypes, {}, .key = "curvetypes")
    END_FIELDS
    void OnElementUnserialized() override;

    virtual DmAttributeType_t GetDataType() const = 0;
    int GetValueSize() const;

    // The log that holds the layer, or that it was made for.
    CDmeLog* GetOwnerLog() const;
    void SetOwnerLog(const CDmeLog* log);
    CDmeCurveInfo* GetCurveInfo() const; // the log's; null: the keys have no curve types

    // --- Where it has keys ---

    // Changes of single arrays may leave times without a value, and values without a time. These are no keys.
    int GetKeyCount() const { return std::min(m_Times.Count(), GetValueCount()); }
    virtual int GetValueCount() const = 0;
    std::span<const DmeTime_t> GetKeyTimes() const { return std::span(m_Times.Get()).first(GetKeyCount()); }
    // Times that the layer covers. Without an infinite side that is from its first key to its last one.
    bool m_bLeftInfinite = false, m_bRightInfinite = false;
    void SetInfinite(bool left, bool right); // the same, for undo
    DmeTime_t GetStartTime() const;          // kInvalidTime when there is none
    DmeTime_t GetEndTime() const;
    bool CoversTime(DmeTime_t time) const;

    int FindKeyAtOrBefore(DmeTime_t time) const;                         // -1 before the first key
    int FindKeyWithinTolerance(DmeTime_t time, int64_t tolerance) const; // the nearest key, or -1; in ticks

    // --- Values ---

    // Writes the value at a time; nothing where the attribute can't take it.
    void GetValueToAttribute(DmeTime_t time, const LogAttribute_t& target) const;
    // One number of it: a component of a vector, matrix or colour, or seconds. 0 for texts.
    float GetValueComponent(DmeTime_t time, int component) const;
    bool IsConstantValued() const; // fewer than two keys, or two that are equal within the type's tolerance
    uint32_t ComputeKeyCRC() const;

    // The keys from start to end. With end samples there are values at both ends, unless these are open.
    std::unique_ptr<CLogLayerSampleData> GetKeysInRange(DmeTime_t start, DmeTime_t end, bool endSamples) const;
    std::unique_ptr<CLogLayerSampleData> CreateSampleData() const; // all keys
    // Replaces all keys. Keys of another type stay with the caller; else `data` is null afterwards.
    void ApplySampleData(std::unique_ptr<CLogLayerSampleData>& data);

    // --- Single keys ---

    // All return the key's index, or -1 when the layer can't be changed.
    int InsertKeyWithCurveType(DmeTime_t time, int curveType); // with the value that the layer has there
    int InsertKeyFromLayer(DmeTime_t time, const CDmeLogLayer& source, DmeTime_t sourceTime);

    // At the end: keys at the time and after it go, and so does the last key when the new one makes it redundant.
    void AppendKeyFromAttribute(DmeTime_t time, const LogAttribute_t& source, int curveType);
    bool AppendKeyWithCurrentValue(DmeTime_t time); // false without keys, or when the last one is at that time

    void RemoveKeys(int first, int count);
    void RemoveKeysAtOrAfter(DmeTime_t time);
    void ClearKeys();

    // One key with the layer's own value at the time, or without keys that of the first attribute that has one.
    void ResetToSingleKey(DmeTime_t time, std::span<const LogAttribute_t> sources = {});
    // The first key of an empty layer; nothing when it has keys. The second one chooses the time.
    void SeedKey(DmeTime_t time, std::span<const LogAttribute_t> sources = {});
    void SeedFromTimeSelection(const DmeTimeSelectionWindow_t& window, std::span<const LogAttribute_t> sources = {});

    // --- Times ---

    void ShiftKeyTimes(DmeTime_t offset);
    void ScaleKeyTimes(float scale); // keys that come to share a tick move by one, or become one
    void TrimToTimeRange(DmeTime_t start, DmeTime_t end);
    void EnforceIncreasingTimes(int first, int last); // -1: to the last key

    // --- Copies from layers of the same type ---

    void CopyLayer(const CDmeLogLayer& source);
    void CopyReversedLayer(const CDmeLogLayer& source, DmeTime_t pivot); // a key at t comes to pivot - t
    void CopyPartialLayer(const CDmeLogLayer& source, DmeTime_t start, DmeTime_t end, bool shiftToZero);
    // A sample every `step`, without the end.
    void ResampleLayer(const CDmeLogLayer& source, DmeTime_t start, DmeTime_t end, bool shiftToZero, DmeTime_t step);
    // Adds the source's keys as if the ends of [start, end] were moved: what is before moves with the start, what is
    // after with the end, and in between the value goes from one to the other. Components outside the mask stay.
    void CopyShiftedKeys(const CDmeLogLayer& source, DmeTime_t start, DmeTime_t end, DmeTime_t startShift,
                         DmeTime_t endShift, int componentMask = 7);

    // --- Fewer keys, or evenly spaced ones ---

    // Removes keys that the others reproduce within the tolerance, which is the type's own unless given; a
    // negative one removes nothing. Equal values at both ends become one key unless they are kept, as along curves.
    void RemoveRedundantKeys(bool keepFlatEnds, std::optional<float> tolerance = {});
    // Replaces the keys of a range by samples at every `interval` + `offset` seconds and at both ends. `boundedOnly`:
    // nothing without both ends; else an open end is that of the keys. Returns the first and the last new key.
    struct KeyRange {
        int first = 0, last = -1;
    };
    std::optional<KeyRange> ResampleRangeAtInterval(double interval, double offset, bool boundedOnly, DmeTime_t start,
                                                    DmeTime_t end);
    void ResampleAtFrameRate(DmeFramerate_t rate); // from the first key on

    // --- Shaping ---
    // The strength is what the hold span gets. Component masks: 1 is x, 2 y, 4 z, of quaternions pitch, yaw and roll.

    void FilterByKeyWindow(int halfWidth);       // each value becomes the mean of its neighbours
    void FilterByTimeWindow(DmeTime_t distance); // of the values before, at and after it
    void FilterByBinomialKernel(int first, int last, int halfWidth, const DmeTimeSelectionWindow_t& window,
                                float strength); // keys from first to last, without regard to others
    // A smooth way from the value at the start to that at the end, or one of them all the way. False without keys.
    bool InterpolateValuesOverRange(DmeTime_t start, DmeTime_t end, int componentMask, bool holdEnd, bool holdStart);

    // Keys at the four times of the window, which leave straight and held curves as they are. Returns their indices.
    struct TimeSelectionKeys {
        int falloffLeft, holdLeft, holdRight, falloffRight;
    };
    TimeSelectionKeys InsertTimeSelectionKeys(const DmeTimeSelectionWindow_t& window,
                                              std::span<const LogAttribute_t> sources = {});
    // Moves the keys so that the time between them follows the change of the value.
    void SpaceKeysByValueChange(const DmeTimeSelectionWindow_t& window, float strength,
                                std::span<const LogAttribute_t> sources = {});
    // Towards samples, which become keys as well.
    void BlendInSamples(const DmeTimeSelectionWindow_t& window, const CLogLayerSampleData& samples, float strength,
                        int componentMask = 7);
    // Keys from first to before end, towards a smooth curve through the layer's values at some times.
    void BlendKeysTowardSampleCurve(int first, int end, std::span<const DmeTime_t> times,
                                    const DmeTimeSelectionWindow_t& window, float strength, int componentMask = 7);
    // Keys from first to last, towards a curve that leaves the layer's course outside the window smoothly. It is
    // sampled every `step`.
    void BlendKeysTowardBezierRamps(int first, int last, DmeTime_t step, const DmeTimeSelectionWindow_t& window,
                                    float strength, int componentMask = 7);

    // --- Compression ---

    // Vectors and quaternions only; nothing for fewer than three keys, or when too much would be lost.
    void Compress();
    void Decompress(); // nothing happens while its keys can't be changed
    bool IsCompressed() const { return GetCompressedSize() > 0; }
    virtual int GetCompressedSize() const = 0;

    // Whether nobody has made one of its arrays read-only, and the framework allows changes. Else no key may change.
    bool CanChangeKeys() const;
    // The same for whoever is about to change keys, or to read m_Values: these are there then, one for each time.
    bool PrepareForEdit();
    // For whoever adds or removes keys: gives each key a curve type while the log has a curve info, and tells whether
    // it has one. Documents may hold too few.
    bool PrepareCurveTypes();

protected:
    mutable int m_nLastKey = 0; // found last; the next search begins there

private:
    void RemoveHalfKeys();
    DmElementHandle_t m_hOwnerLog;
};

template <class T> class CDmeTypedLogLayer : public CDmeLogLayer {
    FIELDS(CDmeTypedLogLayer)
    FIELD(CDmMemberArray<T>, m_Values, {}, .key = "values") // none while they are compressed
    FIELD(CDmMemberVar<CUtlBinaryBlock>, m_Compressed, {}, .key = "compressed",
          .elementFlags = 0x10000 | DMATTRIBUTE_NOTIFY)
    END_FIELDS
    using Value = VectorElement<T>;
    void OnAttributeChanged(CDmAttribute*) override {
        m_CompressedPlaces.clear();
        m_nCompressedKeys = -1;
    }

    DmAttributeType_t GetDataType() const override { return DmValueType<T>::type; }
    int GetCompressedSize() const override { return m_Compressed.Get().Length(); }
    int GetValueCount() const override;

    // Between keys as the type's values run there; before the first and after the last key their values, and without
    // keys the log's default value.
    T GetValue(DmeTime_t time) const;
    T GetKeyValue(int key) const;
    T GetValueSkippingKey(int key) const; // at the key's time if there were only its neighbours

    // Returns the index. A key within the tolerance, in ticks, stays as it is; a negative one always adds a key.
    int InsertKey(DmeTime_t time, const T& value, int curveType = 0, int64_t tolerance = 0);
    int SetKey(DmeTime_t time, const T& value, int curveType = 0); // adds or replaces it
    void SetKeyValue(int key, const T& value);
    // At the end: see AppendKeyFromAttribute.
    void AppendKey(DmeTime_t time, const T& value, int curveType = 0, bool removeRedundant = true);

    mutable std::vector<CompressedPlace_t> m_CompressedPlaces; // for LogCurve, which finds them when it needs them

private:
    std::vector<std::pair<DmeTime_t, T>> m_Samples; // that were appended, see FindRedundantKey
    mutable int m_nCompressedKeys = -1;             // not counted yet
};

// CDmeFloatLogLayer and so on.
#define LOG_LAYER(T, Word, ...)                                                                                        \
    extern template class CDmeTypedLogLayer<T>;                                                                        \
    using CDme##Word##LogLayer = CDmeTypedLogLayer<T>;
LOG_VALUE_TYPES(LOG_LAYER)
#undef LOG_LAYER
