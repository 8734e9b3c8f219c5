#pragma once
// Settings that the author of a smart prop may bind to data.
//
// A setting is a value, takes that of a variable, or is computed by an expression; each component of a vector or a
// colour may have another source. Elements declare them with their default and read them anew in every evaluation:
//
//     FIELD(CSmartPropAttributeVector, m_vUpDirection, Vector(0, 0, 1))
//
//     Vector up = m_vUpDirection.GetVector(context);
//
// Expressions may draw random numbers, so the order in which settings are read is part of what an element does.

#include "common/resourcename.h"
#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"
#include "schemalib/platform_types.h"

#include <array>

#define SMARTPROP_DATA_TYPES(ROW)                                                                                      \
    ROW(INVALID, 0, "Invalid")                                                                                         \
    ROW(STRING, 1, "String")                                                                                           \
    ROW(BOOL, 2, "Bool")                                                                                               \
    ROW(INTEGER, 3, "Int")                                                                                             \
    ROW(FLOAT, 4, "Float")                                                                                             \
    ROW(VECTOR2, 5, "Vec2")                                                                                            \
    ROW(VECTOR3, 6, "Vec3")                                                                                            \
    ROW(VECTOR4, 7, "Vec4")                                                                                            \
    ROW(COLOR, 8, "Color")                                                                                             \
    ROW(ANGLES, 9, "Angles")
ENUM(SmartPropDataType_t, int32_t, SMARTPROP_DATA_TYPES)
int GetComponentCount(SmartPropDataType_t type);

// What settings are read from.
class IAttributeEvaluationContext {
public:
    // The null value for a name that no variable has. Letter case makes no difference.
    virtual const KeyValues3& FindVariableValue(const char* name) const = 0;
    // 0 for a text that is no expression.
    virtual float EvaluateFloatExpression(const char* text) = 0;

    bool EvaluateBoolExpression(const char* text) { return std::abs(EvaluateFloatExpression(text)) > 0.0001f; }

protected:
    ~IAttributeEvaluationContext() = default;
};

class CEvaluatedAttribute {
public:
    // --- In an evaluation -------------------------------------------------------------------------------
    // Each is meant for its own data type. What can't be read that way is 0, false, empty or opaque black.

    CUtlString GetString(IAttributeEvaluationContext& context) const; // expressions have no texts
    CResourceName GetResourceName(IAttributeEvaluationContext& context) const;
    bool GetBool(IAttributeEvaluationContext& context) const;
    int32_t GetInt(IAttributeEvaluationContext& context) const;
    float GetFloat(IAttributeEvaluationContext& context) const;
    Vector2D GetVector2D(IAttributeEvaluationContext& context) const;
    Vector GetVector(IAttributeEvaluationContext& context) const;
    Vector4D GetVector4D(IAttributeEvaluationContext& context) const;
    Color GetColor(IAttributeEvaluationContext& context) const;
    QAngle GetAngles(IAttributeEvaluationContext& context) const;
    // The value of whatever type it is. Nothing is written for INVALID, except the plain value that it may hold.
    void EvaluateToKV3(IAttributeEvaluationContext& context, KeyValues3& out) const;

    // --- For editors and documents ----------------------------------------------------------------------

    SmartPropDataType_t GetDataType() const { return m_DataType; }
    const char* GetSourceVariableName() const; // empty unless the whole value is that of a variable
    // What comes from variables and expressions counts as 0.
    void GetLiteralValue(KeyValues3& out) const;
    void SetLiteralValue(const KeyValues3& value);
    // Takes over value and sources. Does nothing for another data type.
    void AssignValue(const CEvaluatedAttribute& other);

    // A value, { m_SourceName = "variable" }, { m_Expression = "text" } or { m_Components = [ any of these ] }.
    void LoadValueKV3(const KeyValues3& value);
    void SaveValueKV3(KeyValues3& value) const;

    bool IsEqual(const CEvaluatedAttribute& other) const;

    FIELDS(CEvaluatedAttribute)
    END_FIELDS

protected:
    explicit CEvaluatedAttribute(SmartPropDataType_t type, uint64_t resourceType = 0);
    // The value is kept as a number here, and as a name in documents and variables.
    CEvaluatedAttribute(const EnumInfo& names, int32_t literal);
    int32_t GetEnumNumber(IAttributeEvaluationContext& context) const;
    void SetDataType(SmartPropDataType_t type);

private:
    enum class Source : uint8_t { Literal, Variable, Expression };
    enum class Mode : uint8_t { Literal, Variable, Expression, Components };
    struct Component {
        KeyValues3 value; // or the name of the variable, or the text of the expression
        Source source = Source::Literal;
    };

    const KeyValues3& ReadVariable(IAttributeEvaluationContext& context) const;
    const KeyValues3& ReadComponent(int i, IAttributeEvaluationContext& context, KeyValues3& scratch) const;
    int32_t ReadInt(int i, IAttributeEvaluationContext& context) const;
    float ReadFloat(int i, IAttributeEvaluationContext& context) const;
    void WriteValue(IAttributeEvaluationContext& context, KeyValues3& out) const;

    SmartPropDataType_t m_DataType;
    Mode m_nValueMode = Mode::Literal;
    const EnumInfo* m_pNames = nullptr;
    uint64_t m_nResourceType = 0;
    std::array<Component, 4> m_Components; // the data type tells how many count
};
void ChangeValue(CEvaluatedAttribute& attribute);
void SaveValue(const CEvaluatedAttribute& attribute, KeyValues3& stored, CKV3TransferSaveContext& context);
void LoadValue(CEvaluatedAttribute& attribute, const KeyValues3& stored, CKV3TransferLoadContext& context);

// --- One class for each kind of setting -----------------------------------------------------------------

// Typed as variables and documents have them.
void SetKV3(KeyValues3& out, const char* value);
void SetKV3(KeyValues3& out, bool value);
void SetKV3(KeyValues3& out, int32_t value);
void SetKV3(KeyValues3& out, float value);
void SetKV3(KeyValues3& out, const Vector2D& value);
void SetKV3(KeyValues3& out, const Vector& value);
void SetKV3(KeyValues3& out, const Vector4D& value);
void SetKV3(KeyValues3& out, const Color& value);
void SetKV3(KeyValues3& out, const QAngle& value);

template <SmartPropDataType_t Type, class Literal> class CEvaluatedAttributeOf : public CEvaluatedAttribute {
public:
    CEvaluatedAttributeOf(const Literal& literal = Literal()) : CEvaluatedAttribute(Type) {
        KeyValues3 value;
        SetKV3(value, literal);
        SetLiteralValue(value);
    }
};
using CEvaluatedAttributeString = CEvaluatedAttributeOf<SmartPropDataType_t::STRING, const char*>;
using CEvaluatedAttributeBool = CEvaluatedAttributeOf<SmartPropDataType_t::BOOL, bool>;
using CEvaluatedAttributeInt = CEvaluatedAttributeOf<SmartPropDataType_t::INTEGER, int32_t>;
using CEvaluatedAttributeFloat = CEvaluatedAttributeOf<SmartPropDataType_t::FLOAT, float>;
using CEvaluatedAttributeVector2D = CEvaluatedAttributeOf<SmartPropDataType_t::VECTOR2, Vector2D>;
using CEvaluatedAttributeVector = CEvaluatedAttributeOf<SmartPropDataType_t::VECTOR3, Vector>;
using CEvaluatedAttributeVector4D = CEvaluatedAttributeOf<SmartPropDataType_t::VECTOR4, Vector4D>;
using CEvaluatedAttributeColor = CEvaluatedAttributeOf<SmartPropDataType_t::COLOR, Color>;
using CEvaluatedAttributeAngles = CEvaluatedAttributeOf<SmartPropDataType_t::ANGLES, QAngle>;

class CEvaluatedAttributeModelName : public CEvaluatedAttribute {
public:
    CEvaluatedAttributeModelName() : CEvaluatedAttribute(SmartPropDataType_t::STRING, ResourceType("kmdl")) {}
};

template <class Enum> class CEvaluatedAttributeEnum : public CEvaluatedAttribute {
public:
    CEvaluatedAttributeEnum(Enum literal = Enum(0))
        : CEvaluatedAttribute(*GetEnumInfo(static_cast<const Enum*>(nullptr)), int32_t(literal)) {}
    Enum GetEnumValue(IAttributeEvaluationContext& context) const { return Enum(GetEnumNumber(context)); }
};

// Classes of their own, by which editors know what they edit. The last column is the editor.
#define SMARTPROP_ATTRIBUTES(ROW)                                                                                      \
    ROW(CSmartPropAttributeString, CEvaluatedAttributeString, "string")                                                \
    ROW(CSmartPropAttributeModelName, CEvaluatedAttributeModelName, "model")                                           \
    ROW(CSmartPropAttributeLocatorName, CEvaluatedAttributeString, "locator")                                          \
    ROW(CSmartPropAttributeStateName, CEvaluatedAttributeString, "savedState")                                         \
    ROW(CSmartPropAttributeBool, CEvaluatedAttributeBool, "bool")                                                      \
    ROW(CSmartPropAttributeInt, CEvaluatedAttributeInt, "integer")                                                     \
    ROW(CSmartPropAttributeFloat, CEvaluatedAttributeFloat, "float")                                                   \
    ROW(CSmartPropAttributeVector2D, CEvaluatedAttributeVector2D, "vector2")                                           \
    ROW(CSmartPropAttributeVector, CEvaluatedAttributeVector, "vector3")                                               \
    ROW(CSmartPropAttributeVector4D, CEvaluatedAttributeVector4D, "vector4")                                           \
    ROW(CSmartPropAttributeColor, CEvaluatedAttributeColor, "color")                                                   \
    ROW(CSmartPropAttributeAngles, CEvaluatedAttributeAngles, "angles")

// For .copy in their declarations.
template <class Attribute> void* CopyAttribute(const void* from, void* to) {
    const auto& source = *static_cast<const Attribute*>(from);
    return to ? &(*static_cast<Attribute*>(to) = source) : new Attribute(source);
}

#define ATTRIBUTE_CLASS(Class, BaseClass, ...)                                                                         \
    class Class : public BaseClass {                                                                                   \
    public:                                                                                                            \
        using Base = BaseClass;                                                                                        \
        using Base::Base;                                                                                              \
        static const ClassInfo s_classInfo;                                                                            \
        const ClassInfo& GetClassInfo() const;                                                                         \
    };                                                                                                                 \
    ATTRIBUTE_TYPE(Class)
#define ATTRIBUTE_TYPE(Class)                                                                                          \
    template <> struct TypeOf<Class> : CustomType<Class> {                                                             \
        static constexpr TypeInfo type = AttributeType<Class>(#Class);                                                 \
    };
template <class Class> constexpr TypeInfo AttributeType(const char* name) {
    TypeInfo type = CustomType<Class>::Named(name);
    type.classInfo = &Class::s_classInfo;
    return type;
}

SMARTPROP_ATTRIBUTES(ATTRIBUTE_CLASS)
ATTRIBUTE_CLASS(CSmartPropAttributeMaterialGroup, CEvaluatedAttributeString)

// Assigns its value, of whatever type, to a variable.
class CSmartPropAttributeVariableValue : public CEvaluatedAttribute {
public:
    CSmartPropAttributeVariableValue() : CEvaluatedAttribute(SmartPropDataType_t::INVALID) {}

    // { m_TargetName, m_DataType, m_Value }
    void LoadValueKV3(const KeyValues3& value);
    void SaveValueKV3(KeyValues3& value) const;
    bool IsEqual(const CSmartPropAttributeVariableValue& other) const;

    CUtlString m_TargetName;

    FIELDS(CSmartPropAttributeVariableValue)
    END_FIELDS
};
void ChangeValue(CSmartPropAttributeVariableValue& attribute);
void SaveValue(const CSmartPropAttributeVariableValue& attribute, KeyValues3& stored, CKV3TransferSaveContext& context);
void LoadValue(CSmartPropAttributeVariableValue& attribute, const KeyValues3& stored, CKV3TransferLoadContext& context);
ATTRIBUTE_TYPE(CSmartPropAttributeVariableValue)
