/*
 * Tells the reflection editor how to name, list, add and remove motion parameters, and presents
 * the manager's list to code that knows it as a parameter provider. The manager owns the
 * parameters and gives each new one an id that is free within its own list.
 */
#include "animgraphdoclib/motionmatching/motionparameters.h"

#include "animgraph/attributes.h"

static void ReflectParameter(Reflection::CTypeInfo& type) {
    using Parameter = CAnimGraphDoc_MotionParameter;
    type.AddAttribute(Attribute::ObjectName({&Parameter::GetName, &Parameter::SetName}));
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
}
REFLECTED_CLASS(CAnimGraphDoc_MotionParameter, Reflection::Object, .label = "Parameter",
                KEEPS_STORED_FORM(CAnimGraphDoc_MotionParameter), .reflect = ReflectParameter)

static void ReflectManager(Reflection::CTypeInfo& type) {
    using Manager = CAnimGraphDoc_MotionParameterManager;
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    // The name has to match `.published` of m_params, since the result is used straight away.
    Reflection::CField& field = *type.FindField("params");
    field.AddAttribute(Attribute::Icon({"game:tools/images/animgraph_editor/animgraph_icon_parameter.png"}));
    field.AddAttribute(
        Attribute::ArrayOperator({&Manager::GetParameterTypes, &Manager::AddParameter, &Manager::RemoveParameter}));
}
REFLECTED_CLASS(CAnimGraphDoc_MotionParameterManager, Reflection::Object, .storesClassName = true,
                .bases = BASES(CAnimGraphDoc_MotionParameterManager, Reflection::Object,
                               IAnimGraphDoc_ParameterProvider),
                .reflect = ReflectManager)

CAnimGraphDoc_MotionParameter* CAnimGraphDoc_MotionParameterManager::AddParameter(const char*) {
    CSmartPtr<CAnimGraphDoc_MotionParameter> parameter(new CAnimGraphDoc_MotionParameter);
    // The test reports ids that a parameter here already has. The list then keeps the parameter
    // alive, so the returned pointer is good until it is removed.
    parameter->m_id = NewAnimID<AnimParamID>([this](AnimParamID id) { return GetParameterIndex(id) != -1; });
    m_params.push_back(parameter);
    return parameter.Get();
}

std::vector<const Reflection::CTypeInfo*> CAnimGraphDoc_MotionParameterManager::GetParameterTypes(bool) const {
    return {&Reflection::GetTypeInfo(CAnimGraphDoc_MotionParameter::s_classInfo)};
}

// A null entry gives an empty name, and below a default id, so callers can walk the whole list.
// The index itself must be in range.
CUtlString CAnimGraphDoc_MotionParameterManager::GetParameterName(int index) const {
    return m_params[index] ? m_params[index]->m_name : CUtlString();
}
AnimParamID CAnimGraphDoc_MotionParameterManager::GetParameterID(int index) const {
    return m_params[index] ? m_params[index]->m_id : AnimParamID();
}
