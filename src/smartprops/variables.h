#pragma once
// The variables and choices of a smart prop.
//
// A variable has a value while the smart prop is evaluated: settings and expressions read it, operations change it. A
// choice sets several variables at once. Choices and exposed variables are parameters that a user sets on each placed
// smart prop.

#include "smartprops/instancedata.h"
#include "smartprops/modes.h"

// --- Resource names -------------------------------------------------------------------------------------

// Names a resource of one type; others are refused.
template <uint64_t Type> struct CResourceNameTyped : CResourceName {};
template <uint64_t Type> void GetResourceName(const CResourceNameTyped<Type>& resource, CUtlString& name) {
    name = resource.GetName();
}
template <uint64_t Type> void SetResourceName(CResourceNameTyped<Type>& resource, const char* name) {
    resource.SetWithExtension(name, Type);
}

#define RESOURCE_NAME_TYPE(Name, extension, Info)                                                                      \
    using Name = CResourceNameTyped<ResourceTypeCode(extension)>;                                                      \
    template <> struct TypeOf<Name> {                                                                                  \
        static constexpr TypeInfo type =                                                                               \
            ResourceTypeOf<Name, ResourceTypeCode(extension)>::Named("CResourceNameTyped< CWeakHandle< " Info " > >"); \
    };
RESOURCE_NAME_TYPE(CModelResourceName, "kmdl", "InfoForResourceTypeCModel")
RESOURCE_NAME_TYPE(CSmartPropResourceName, "ksmart", "InfoForResourceTypeCSmartProp")
#undef RESOURCE_NAME_TYPE

// --- Parameters -----------------------------------------------------------------------------------------

enum class SmartPropParameterKind_t : int32_t {
    PARAMETER_VALUE,          // of the data type
    PARAMETER_MATERIAL_GROUP, // of the model named
    PARAMETER_MODEL,
    PARAMETER_OPTIONS, // one of a list
};

// What an editor needs to show a parameter.
struct SmartPropParameterDesc_t {
    SmartPropParameterKind_t kind = SmartPropParameterKind_t::PARAMETER_VALUE;
    SmartPropDataType_t dataType = SmartPropDataType_t::INVALID;
    int32_t parameterID = -1;
    CUtlString name;
    CUtlString displayName;
    KeyValues3 defaultValue;
    KeyValues3 minimum, maximum; // null where there are none
    CUtlString modelName;
    CUtlVector<CUtlString> optionValues;
    CUtlVector<CUtlString> optionDisplayNames;
};

class CSmartPropParameter {
public:
    virtual ~CSmartPropParameter() = default;
    FIELDS(CSmartPropParameter)
    FIELD(int32_t, m_nElementID, -1,
          .metadata = {{"MPropertySuppressField"}, {"MKDataUniqueMonotonicInt", "_editor/next_element_id"}})
    END_ROOT

    virtual SmartPropParameterDesc_t DescribeParameter() const = 0;
};

// --- Variables ------------------------------------------------------------------------------------------

// Derived classes only declare members, m_DefaultValue and what else editors need, and in their options the data type.
class CSmartPropVariable : public CSmartPropParameter {
public:
    FIELDS(CSmartPropVariable)
    FIELD(CUtlString, m_VariableName)
    FIELD(
        bool, m_bExposeAsParameter, false,
        .help =
            "If enabled, this value will be exposed as a parameter that can be set on the smart prop object in tolmer.",
        .metadata = {{"MPropertySortPriority", -1}})
    FIELD(CUtlString, m_DisplayName, {}, .label = "Parameter Display Name",
          .help = "Name of the parameter which will appear as a property in the Tolmer object properties ui when "
                  "selecting an object using this smart prop.",
          .metadata = {{"MPropertySortPriority", -1}, {"MPropertyReadonlyExpr", "m_bExposeAsParameter == false"}})
    END_FIELDS

    SmartPropDataType_t GetDataType() const;
    SmartPropParameterKind_t GetParameterKind() const;
    // The enumeration whose names are its values, or the model whose material groups are; "" for all others.
    CUtlString GetParameterTypeName() const;
    KeyValues3 GetDefaultValue() const;
    // What the user set, or the default.
    KeyValues3 GetParameterValue(const CSmartPropParameterValues& values) const;
    SmartPropParameterDesc_t DescribeParameter() const override;

protected:
    CSmartPropVariable() = default;
};

#define PARAMETER_LIMIT                                                                                                \
    .metadata = {{"MPropertySortPriority", -1}, {"MPropertyReadonlyExpr", "m_bExposeAsParameter == false"}}

struct CSmartPropVariable_String : CSmartPropVariable {
    FIELDS(CSmartPropVariable_String)
    FIELD(CUtlString, m_DefaultValue)
    END_FIELDS
};
struct CSmartPropVariable_Bool : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Bool)
    FIELD(bool, m_DefaultValue)
    END_FIELDS
};
// The limits are for editors; evaluations take every value.
struct CSmartPropVariable_Int : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Int)
    FIELD(int32_t, m_DefaultValue)
    FIELD(int32_t, m_nParamaterMinValue, 0, PARAMETER_LIMIT)
    FIELD(int32_t, m_nParamaterMaxValue, 1, PARAMETER_LIMIT)
    END_FIELDS
};
struct CSmartPropVariable_Float : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Float)
    FIELD(float, m_DefaultValue)
    FIELD(float, m_flParamaterMinValue, 0, PARAMETER_LIMIT)
    FIELD(float, m_flParamaterMaxValue, 1, PARAMETER_LIMIT)
    END_FIELDS
};
#undef PARAMETER_LIMIT
struct CSmartPropVariable_Vector2D : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Vector2D)
    FIELD(Vector2D, m_DefaultValue)
    END_FIELDS
};
struct CSmartPropVariable_Vector3D : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Vector3D)
    FIELD(Vector, m_DefaultValue)
    END_FIELDS
};
struct CSmartPropVariable_Vector4D : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Vector4D)
    FIELD(Vector4D, m_DefaultValue)
    END_FIELDS
};
struct CSmartPropVariable_Color : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Color)
    FIELD(Color, m_DefaultValue)
    END_FIELDS
};
struct CSmartPropVariable_Angles : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Angles)
    FIELD(QAngle, m_DefaultValue)
    END_FIELDS
};
struct CSmartPropVariable_MaterialGroup : CSmartPropVariable {
    FIELDS(CSmartPropVariable_MaterialGroup)
    FIELD(CModelResourceName, m_sModelName, {}, .help = "Model containing the set of material groups to select.",
          .metadata = {{"MPropertyAutoRebuildOnChange"}})
    FIELD(CUtlString, m_DefaultValue, {}, .label = "Default Material Group",
          .help = "Default material group (skin) to assign to the variable value.",
          .metadata = {{"MPropertyAttributeEditor", "KDataModelMaterialGroup( m_sModelName )"}})
    END_FIELDS
};
struct CSmartPropVariable_Model : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Model)
    FIELD(CModelResourceName, m_DefaultValue, {}, .label = "Default Model")
    END_FIELDS
};

// One class for each mode; their values are the modes' names.
template <class Enum> struct CSmartPropVariable_Enum : CSmartPropVariable {
    FIELDS(CSmartPropVariable_Enum)
    FIELD(Enum, m_DefaultValue)
    DECL_END_FIELDS(const ClassInfo& GetClassInfo() const override = 0)
};
#define MODE_VARIABLE(Enum, Attribute, Variable, ...)                                                                  \
    struct Variable : CSmartPropVariable_Enum<Enum> {                                                                  \
        static const ClassInfo s_classInfo;                                                                            \
        const ClassInfo& GetClassInfo() const override;                                                                \
    };
SMARTPROP_MODES(MODE_VARIABLE)
#undef MODE_VARIABLE

// --- Choices --------------------------------------------------------------------------------------------

struct CSmartPropChoiceOption {
    FIELDS(CSmartPropChoiceOption)
    FIELD(CUtlString, m_Name, {}, .label = "Option Value Name")
    FIELD(CUtlString, m_DisplayName, {}, .label = "Option Display Name")
    FIELD(CUtlVector<CSmartPropAttributeVariableValue>, m_VariableValues, {},
          .metadata = {{"MPropertyAutoExpandSelf"},
                       {"MPropertyAttributeEditor", "SmartPropAttributeEditor(VariableValue)"}})
    END_FIELDS
};

class CSmartPropChoice : public CSmartPropParameter {
public:
    FIELDS(CSmartPropChoice)
    FIELD(CUtlString, m_Name, {}, .label = "Choice Name")
    FIELD(CUtlString, m_DefaultOption, {}, .metadata = {{"MPropertyAttributeChoiceName", "smartprop_choice_options"}})
    FIELD(CUtlVector<CSmartPropChoiceOption>, m_Options, {}, .metadata = {{"MPropertyAutoExpandSelf"}})
    END_FIELDS

    SmartPropParameterDesc_t DescribeParameter() const override;
    // The one that the user selected, or the default; null when there is none of that name.
    const CSmartPropChoiceOption* GetSelectedOption(const CSmartPropParameterValues& values) const;
};
