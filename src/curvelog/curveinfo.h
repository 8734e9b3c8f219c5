#pragma once
// What the layers of a log share when their keys have curve types: the type of keys without one, the range of values,
// and where the curve comes from and goes to beyond its keys.

#include "curvelog/timeselection.h"
#include "curvelog/valuetypes.h"
#include "datamodel/element.h"

class CDmeCurveInfo : public CDmElement {
    FIELDS(CDmeCurveInfo)
    FIELD(CDmMemberVar<int32_t>, m_nDefaultCurveType, 0, .key = "defaultCurveType")
    FIELD(CDmMemberVar<float>, m_flMinValue, 0, .key = "minvalue") // of the curves of floats
    FIELD(CDmMemberVar<float>, m_flMaxValue, 1, .key = "maxvalue")
    END_FIELDS

    virtual DmAttributeType_t GetDataType() const = 0;
};

template <class T> class CDmeTypedCurveInfo : public CDmeCurveInfo {
    FIELDS(CDmeTypedCurveInfo)
    // Without it, the curve comes from 0 and goes to 0. With it, an edge that isn't active has the zero value.
    FIELD(CDmMemberVar<bool>, m_bUseEdgeInfo, false, .key = "useEdgeInfo")
    FIELD(CDmMemberVar<T>, m_DefaultEdgeZeroValue, {}, .key = "defaultEdgeZeroValue")
    // The left edge is at time 0. No time: the last key's value stays.
    FIELD(CDmMemberVar<DmeTime_t>, m_RightEdgeTime, {}, .key = "rightEdgeTime")
    FIELD(CDmMemberVar<bool>, m_bLeftEdgeActive, false, .key = "leftEdgeActive")
    FIELD(CDmMemberVar<T>, m_LeftEdgeValue, {}, .key = "leftEdgeValue")
    FIELD(CDmMemberVar<int32_t>, m_nLeftEdgeCurveType, 0, .key = "leftEdgeCurveType")
    FIELD(CDmMemberVar<bool>, m_bRightEdgeActive, false, .key = "rightEdgeActive")
    FIELD(CDmMemberVar<T>, m_RightEdgeValue, {}, .key = "rightEdgeValue")
    FIELD(CDmMemberVar<int32_t>, m_nRightEdgeCurveType, 0, .key = "rightEdgeCurveType")
    END_FIELDS

    DmAttributeType_t GetDataType() const override { return DmValueType<T>::type; }
};

// CDmeFloatCurveInfo and so on.
#define LOG_CURVE_INFO(T, Word, ...)                                                                                   \
    extern template class CDmeTypedCurveInfo<T>;                                                                       \
    using CDme##Word##CurveInfo = CDmeTypedCurveInfo<T>;
LOG_VALUE_TYPES(LOG_CURVE_INFO)
#undef LOG_CURVE_INFO
