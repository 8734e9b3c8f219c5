#pragma once
// A number of a node or state that is fixed, or follows a parameter of the graph.

#include "animgraphdoclib/documentobject.h"

#define ANIM_FLOAT_SOURCES(ROW) ROW(Constant, 0, "Constant") ROW(Parameter, 1, "Parameter")
ENUM(EAnimValueSource, int32_t, ANIM_FLOAT_SOURCES)

class CFloatAnimValue : public Reflection::Object {
public:
    FIELDS(CFloatAnimValue)
    FIELD(float, m_flConstValue, 0, .published = "constVal", .metadata = {{"MPropertyHideField"}})
    FIELD(AnimParamID, m_paramID, {}, .published = "param", .metadata = {{"MPropertyHideField"}})
    FIELD(EAnimValueSource, m_eSource, {}, .published = "valueSource", .metadata = {{"MPropertyHideField"}})
    END_FIELDS

    bool IsConstant() const { return m_eSource == EAnimValueSource::Constant; }
    bool IsParameter() const { return m_eSource == EAnimValueSource::Parameter; }
};
