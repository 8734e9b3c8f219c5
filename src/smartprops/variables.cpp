/*
 * Registers the parameter classes with their labels and data types, and answers questions about a
 * variable from that class information. The variable classes override nothing here: the shared
 * methods look up fields such as m_DefaultValue by name in the class's field table and save them
 * as KV3 values. Parameter descriptions for editors are built from these lookups, while a choice
 * describes itself from its own list of options. Values set by a user are found by element ID and
 * take precedence over the defaults.
 */
#include "smartprops/variables.h"

#include "morv0/text.h"
#include "schemalib/serialize.h"
#include "smartprops/nodemetadata.h"

#include <algorithm>

CLASS(CSmartPropParameter, void, .metadata = {NODE_METADATA})
CLASS(CSmartPropVariable, CSmartPropParameter,
      .metadata = {NODE_METADATA, {"MKDataOutlinerNameExpr", "m_VariableName"}})

#define TYPE(type) .flags = uint32_t(SmartPropDataType_t::type)
CLASS(CSmartPropVariable_String, CSmartPropVariable, .label = "String", TYPE(STRING))
CLASS(CSmartPropVariable_Bool, CSmartPropVariable, .label = "Boolean", TYPE(BOOL))
CLASS(CSmartPropVariable_Int, CSmartPropVariable, .label = "Integer", TYPE(INTEGER))
CLASS(CSmartPropVariable_Float, CSmartPropVariable, .label = "Float", TYPE(FLOAT))
CLASS(CSmartPropVariable_Vector2D, CSmartPropVariable, .label = "Vector 2D", TYPE(VECTOR2))
CLASS(CSmartPropVariable_Vector3D, CSmartPropVariable, .label = "Vector 3D", TYPE(VECTOR3))
CLASS(CSmartPropVariable_Vector4D, CSmartPropVariable, .label = "Vector 4D", TYPE(VECTOR4))
CLASS(CSmartPropVariable_Color, CSmartPropVariable, .label = "Color", TYPE(COLOR))
CLASS(CSmartPropVariable_Angles, CSmartPropVariable, .label = "Angles", TYPE(ANGLES))
CLASS(CSmartPropVariable_MaterialGroup, CSmartPropVariable, .label = "Material Group", TYPE(STRING))
CLASS(CSmartPropVariable_Model, CSmartPropVariable, .label = "Model", TYPE(STRING))

#define DEFINE_MODE_VARIABLE(Enum, Attribute, Variable, name, description)                                             \
    CLASS(Variable,                                                                                                    \
          CSmartPropVariable,                                                                                          \
          .label = name,                                                                                               \
          .help = description,                                                                                         \
          TYPE(STRING),                                                                                                \
          .metadata = {{"MKDataClassGroup", "Enumerator Types"}})
SMARTPROP_MODES(DEFINE_MODE_VARIABLE)

CLASS(CSmartPropChoiceOption, void)
CLASS(CSmartPropChoice, CSmartPropParameter, .label = "Choice",
      .metadata = {{"MKDataAnonymousNode"}, {"MKDataOutlinerNameExpr", "m_Name"}})

// --- Variables ------------------------------------------------------------------------------------------

static const FieldInfo& FindDefaultValue(const CSmartPropVariable& variable) {
    // The result of find is dereferenced without a test for the end, so each variable class must
    // list a field of exactly this name. Comparing with a string_view compares the characters, not
    // the pointers.
    return *std::ranges::find(variable.GetClassInfo().fields, std::string_view("m_DefaultValue"), &FieldInfo::name);
}

SmartPropDataType_t CSmartPropVariable::GetDataType() const {
    // Reads back what the TYPE macro stored in the class options. A new variable class needs TYPE
    // in its CLASS line for this to be right.
    return SmartPropDataType_t(GetClassInfo().options.flags);
}

SmartPropParameterKind_t CSmartPropVariable::GetParameterKind() const {
    // Must come before the switch: the default of a material group is a plain string, which the
    // switch would report as PARAMETER_VALUE. Comparing addresses works because a class has a
    // single s_classInfo.
    if (&GetClassInfo() == &CSmartPropVariable_MaterialGroup::s_classInfo)
        return SmartPropParameterKind_t::PARAMETER_MATERIAL_GROUP;
    // The type of the default value decides, not the data type: modes, models and strings all have
    // the data type STRING, but give OPTIONS, MODEL and VALUE.
    switch (FindDefaultValue(*this).type->kind) {
    case TypeKind::Enum: return SmartPropParameterKind_t::PARAMETER_OPTIONS;
    case TypeKind::Resource: return SmartPropParameterKind_t::PARAMETER_MODEL;
    default: return SmartPropParameterKind_t::PARAMETER_VALUE;
    }
}

static KeyValues3 SaveMember(const CSmartPropVariable& variable, const char* name) {
    // Stays null when the class has no field of that name. Callers rely on this to ask for members
    // that only some classes have.
    KeyValues3 value;
    CKV3TransferSaveContext context;
    const ObjectRef object(variable);
    for (const FieldInfo& field : object.info->fields)
        if (field.name == std::string_view(name))
            SaveValue(*field.type, static_cast<const char*>(object.object) + field.offset, value, context);
    return value;
}

CUtlString CSmartPropVariable::GetParameterTypeName() const {
    // Only enumerations have an enumInfo. Classes with neither that nor m_sModelName get a null
    // value from SaveMember, which reads as "".
    if (const EnumInfo* modes = FindDefaultValue(*this).type->enumInfo) return modes->Name();
    return SaveMember(*this, "m_sModelName").GetString();
}

KeyValues3 CSmartPropVariable::GetDefaultValue() const {
    KeyValues3 value = SaveMember(*this, "m_DefaultValue");
    // Vectors and angles are all arrays of numbers, so the specific type is what tells a Vector
    // from a QAngle, both of three numbers. The types under default keep the form in which they
    // were saved.
    switch (GetDataType()) {
    case SmartPropDataType_t::STRING:
        if (!value.IsString()) value.SetString(""); // a mode without a name
        break;
    case SmartPropDataType_t::VECTOR2: value.ConvertTo(KV3BasicType::Array, KV3SpecificType::Vector2D); break;
    case SmartPropDataType_t::VECTOR3: value.ConvertTo(KV3BasicType::Array, KV3SpecificType::Vector); break;
    case SmartPropDataType_t::VECTOR4: value.ConvertTo(KV3BasicType::Array, KV3SpecificType::Vector4D); break;
    case SmartPropDataType_t::ANGLES: value.ConvertTo(KV3BasicType::Array, KV3SpecificType::QAngle); break;
    default: break;
    }
    return value;
}

KeyValues3 CSmartPropVariable::GetParameterValue(const CSmartPropParameterValues& values) const {
    // Found by ID and not by name, so renaming a variable keeps what the user set, while a changed
    // m_nElementID loses it.
    const KeyValues3* value = values.Find(m_nElementID, GetDataType());
    return value ? *value : GetDefaultValue();
}

SmartPropParameterDesc_t CSmartPropVariable::DescribeParameter() const {
    SmartPropParameterDesc_t parameter;
    parameter.kind = GetParameterKind();
    parameter.dataType = GetDataType();
    parameter.parameterID = m_nElementID;
    parameter.name = m_VariableName;
    parameter.displayName = m_DisplayName;
    parameter.defaultValue = GetDefaultValue();
    // Integer limits have other member names than float limits. All other types ask for the float
    // names too, find no such field and so get null limits. The spelling "Paramater" must match
    // the declared fields, or the limits would silently be null.
    const bool isInteger = parameter.dataType == SmartPropDataType_t::INTEGER;
    parameter.minimum = SaveMember(*this, isInteger ? "m_nParamaterMinValue" : "m_flParamaterMinValue");
    parameter.maximum = SaveMember(*this, isInteger ? "m_nParamaterMaxValue" : "m_flParamaterMaxValue");
    // Limited to this kind because GetParameterTypeName gives the name of the enumeration for
    // modes, which is no model.
    if (parameter.kind == SmartPropParameterKind_t::PARAMETER_MATERIAL_GROUP)
        parameter.modelName = GetParameterTypeName();
    if (const EnumInfo* modes = FindDefaultValue(*this).type->enumInfo)
        for (const EnumRow& mode : modes->rows) {
            // Skipped before either list grows, so that entry i of the display names always
            // belongs to entry i of the values.
            if (mode.suppressed) continue;
            parameter.optionValues.push_back(mode.name);
            // A mode without a label is shown under its name.
            parameter.optionDisplayNames.push_back(mode.label ? mode.label : mode.name);
        }
    return parameter;
}

// --- Choices --------------------------------------------------------------------------------------------

SmartPropParameterDesc_t CSmartPropChoice::DescribeParameter() const {
    // The data type stays INVALID and the display name empty, as a choice has neither; the kind
    // and the option lists describe it.
    SmartPropParameterDesc_t parameter;
    parameter.kind = SmartPropParameterKind_t::PARAMETER_OPTIONS;
    parameter.parameterID = m_nElementID;
    parameter.name = m_Name;
    parameter.defaultValue.SetString(m_DefaultOption);
    for (const CSmartPropChoiceOption& option : m_Options) {
        // An option is selected by its name, so one without a name isn't offered. Its display name
        // is passed on as it stands, even when empty.
        if (option.m_Name.IsEmpty()) continue;
        parameter.optionValues.push_back(option.m_Name);
        parameter.optionDisplayNames.push_back(option.m_DisplayName);
    }
    return parameter;
}

const CSmartPropChoiceOption* CSmartPropChoice::GetSelectedOption(const CSmartPropParameterValues& values) const {
    const KeyValues3* selected = values.Find(m_nElementID, SmartPropDataType_t::STRING);
    // The default counts only when nothing was set. With the options Red and Blue and the default
    // Red, a set "blue" gives Blue, but a set "Green" gives null, not Red.
    const char* name = selected ? selected->GetString() : m_DefaultOption.Get();
    // Ignores case, and the first match wins when names repeat. The result points into m_Options,
    // so it is valid only until that list changes or the choice is destroyed.
    for (const CSmartPropChoiceOption& option : m_Options)
        if (K_stricmp_fast(option.m_Name, name) == 0) return &option;
    return nullptr;
}
