/*
 * Holds attribute values that are either fixed or worked out when asked for: a literal, one
 * variable, one expression, or components that each have a source of their own. A value has up to
 * four components, and the mode says how they are read. The typed getters fetch a variable as a
 * whole in variable mode and go component by component otherwise, asking the caller's context for
 * variables and expressions. Loading from a document sets the mode and the sources, and saving
 * writes them back in the same forms. The type decides how many components count, so it must be
 * set before a value is loaded.
 */
#include "smartprops/attribute.h"

#include "morv0/text.h"
#include "schemalib/transfer.h"
#include "schemalib/values.h"

ENUM_ROWS(SmartPropDataType_t, SMARTPROP_DATA_TYPES, .anyCase = true, .fallback = int(SmartPropDataType_t::STRING))

#define DEFINE_ATTRIBUTE(Class, BaseClass, editor)                                                                     \
    CLASS(Class,                                                                                                       \
          void,                                                                                                        \
          .metadata = {{"MPropertyCustomEditor", "SmartPropAttributeEditor(" editor ")"}},                             \
          .copy = &CopyAttribute<Class>)
SMARTPROP_ATTRIBUTES(DEFINE_ATTRIBUTE)
CLASS(CSmartPropAttributeMaterialGroup, void, .metadata = {{"MPropertyCustomFGDType", "string"}},
      .copy = &CopyAttribute<CSmartPropAttributeMaterialGroup>)
CLASS(CSmartPropAttributeVariableValue, void,
      .metadata = {{"MPropertyCustomEditor", "SmartPropAttributeEditor(VariableValue)"}},
      .copy = &CopyAttribute<CSmartPropAttributeVariableValue>)

int GetComponentCount(SmartPropDataType_t type) {
    // Indexed by the number of the type, so the order must follow the enumeration. INVALID counts
    // none, though its value is kept whole in the first component.
    constexpr int counts[] = {0, 1, 1, 1, 1, 2, 3, 4, 4, 3};
    // The cast turns a negative number into a huge one, so one comparison covers both ends.
    return size_t(type) < std::size(counts) ? counts[size_t(type)] : 0;
}

// --- Values ---------------------------------------------------------------------------------------------

void SetKV3(KeyValues3& out, const char* value) { out.SetString(value); }
void SetKV3(KeyValues3& out, bool value) { out.SetBool(value); }
void SetKV3(KeyValues3& out, int32_t value) { out.SetInt(value); }
void SetKV3(KeyValues3& out, float value) { out.SetFloat(value); }
void SetKV3(KeyValues3& out, const Color& value) { out.SetColor(value); }
// The vector overloads pass the address of x and a count, which needs the members to lie one after
// the other as floats. The specific type tells apart what has the same count, such as Vector and
// QAngle.
void SetKV3(KeyValues3& out, const Vector2D& value) { out.SetFloatArray({&value.x, 2}, KV3SpecificType::Vector2D); }
void SetKV3(KeyValues3& out, const Vector& value) { out.SetFloatArray({&value.x, 3}, KV3SpecificType::Vector); }
void SetKV3(KeyValues3& out, const Vector4D& value) { out.SetFloatArray({&value.x, 4}, KV3SpecificType::Vector4D); }
void SetKV3(KeyValues3& out, const QAngle& value) { out.SetFloatArray({&value.x, 3}, KV3SpecificType::QAngle); }

// An unknown name gives 0, which can't be told from a row that has the number 0.
static int32_t FindNumber(const EnumInfo& names, const char* name) {
    return int32_t(FindEnumNumber(names, name).value_or(0));
}

// --- Construction ---------------------------------------------------------------------------------------

CEvaluatedAttribute::CEvaluatedAttribute(SmartPropDataType_t type, uint64_t resourceType)
    : m_DataType(type), m_nResourceType(resourceType) {}

// The type is STRING, but the component holds the number of the name. Only the pointer to the
// table is kept, so the table must outlive the attribute.
CEvaluatedAttribute::CEvaluatedAttribute(const EnumInfo& names, int32_t literal)
    : m_DataType(SmartPropDataType_t::STRING), m_pNames(&names) {
    m_Components[0].value.SetInt(literal);
}

void CEvaluatedAttribute::SetDataType(SmartPropDataType_t type) {
    m_DataType = type;
    // Resets the components that the new type doesn't use, since IsEqual compares all four. Going
    // from VECTOR3 to VECTOR2 keeps the first two and clears the others. The first one always
    // stays, because INVALID uses it in spite of its count of 0.
    for (int i = std::max(GetComponentCount(type), 1); i < 4; ++i) m_Components[i] = Component();
}

// --- Evaluation -----------------------------------------------------------------------------------------

const char* CEvaluatedAttribute::GetSourceVariableName() const {
    // In component mode the first component may name a variable as well, but that isn't the source
    // of the whole value, so the result is empty then.
    const bool isVariable = m_nValueMode == Mode::Variable && m_Components[0].source == Source::Variable;
    return isVariable ? m_Components[0].value.GetString() : "";
}

const KeyValues3& CEvaluatedAttribute::ReadVariable(IAttributeEvaluationContext& context) const {
    return context.FindVariableValue(GetSourceVariableName());
}

// The result may refer to the context, to this attribute or to scratch, so the caller must keep
// scratch alive while it uses the result. For variables and expressions, the component's own value
// is their name or their text.
const KeyValues3& CEvaluatedAttribute::ReadComponent(int i, IAttributeEvaluationContext& context,
                                                     KeyValues3& scratch) const {
    const Component& component = m_Components[i];
    switch (component.source) {
    case Source::Variable: return context.FindVariableValue(component.value.GetString());
    case Source::Expression:
        scratch.SetDouble(context.EvaluateFloatExpression(component.value.GetString()));
        return scratch;
    default: return component.value;
    }
}

int32_t CEvaluatedAttribute::ReadInt(int i, IAttributeEvaluationContext& context) const {
    KeyValues3 scratch;
    return ReadComponent(i, context, scratch).GetInt();
}

float CEvaluatedAttribute::ReadFloat(int i, IAttributeEvaluationContext& context) const {
    KeyValues3 scratch;
    return ReadComponent(i, context, scratch).GetFloat();
}

// Returns a string of its own, because the text may belong to scratch, which ends with this call.
CUtlString CEvaluatedAttribute::GetString(IAttributeEvaluationContext& context) const {
    if (m_nValueMode == Mode::Variable) return ReadVariable(context).GetString();
    KeyValues3 scratch;
    return ReadComponent(0, context, scratch).GetString();
}

CResourceName CEvaluatedAttribute::GetResourceName(IAttributeEvaluationContext& context) const {
    CResourceName name;
    name.Set(GetString(context));
    return name;
}

bool CEvaluatedAttribute::GetBool(IAttributeEvaluationContext& context) const {
    if (m_nValueMode == Mode::Variable) return ReadVariable(context).GetBool();
    const Component& component = m_Components[0];
    // Conditions have an evaluator of their own in the context; ReadComponent would work them out
    // as a float.
    if (component.source == Source::Expression) return context.EvaluateBoolExpression(component.value.GetString());
    KeyValues3 scratch;
    return ReadComponent(0, context, scratch).GetBool();
}

// Literal and expression mode need no case of their own: the source of component 0 leads
// ReadComponent to the right place. The other getters rely on this too.
int32_t CEvaluatedAttribute::GetInt(IAttributeEvaluationContext& context) const {
    return m_nValueMode == Mode::Variable ? ReadVariable(context).GetInt() : ReadInt(0, context);
}

float CEvaluatedAttribute::GetFloat(IAttributeEvaluationContext& context) const {
    return m_nValueMode == Mode::Variable ? ReadVariable(context).GetFloat() : ReadFloat(0, context);
}

// Braces read the components in their order.
Vector2D CEvaluatedAttribute::GetVector2D(IAttributeEvaluationContext& context) const {
    if (m_nValueMode == Mode::Variable) return ReadVariable(context).GetVector2D({});
    return Vector2D{ReadFloat(0, context), ReadFloat(1, context)};
}

Vector CEvaluatedAttribute::GetVector(IAttributeEvaluationContext& context) const {
    if (m_nValueMode == Mode::Variable) return ReadVariable(context).GetVector({});
    return Vector{ReadFloat(0, context), ReadFloat(1, context), ReadFloat(2, context)};
}

Vector4D CEvaluatedAttribute::GetVector4D(IAttributeEvaluationContext& context) const {
    if (m_nValueMode == Mode::Variable) return ReadVariable(context).GetVector4D({});
    return Vector4D{ReadFloat(0, context), ReadFloat(1, context), ReadFloat(2, context), ReadFloat(3, context)};
}

Color CEvaluatedAttribute::GetColor(IAttributeEvaluationContext& context) const {
    // A variable that can't be read as a colour gives opaque black.
    if (m_nValueMode == Mode::Variable) return ReadVariable(context).GetColor({0, 0, 0, 255});
    Color color;
    // For example, 300 becomes 44 and -1 becomes 255.
    for (int i = 0; i < 4; ++i) color[i] = uint8_t(ReadInt(i, context)); // the low 8 bits
    return color;
}

// Angles are kept like a vector of three, so both modes work through GetVector.
QAngle CEvaluatedAttribute::GetAngles(IAttributeEvaluationContext& context) const {
    const Vector angles = GetVector(context);
    return {angles.x, angles.y, angles.z};
}

// Only for attributes that were made with a table of names, as the pointer isn't checked. A
// variable holds the name, which is looked up here, while a component holds the number already.
int32_t CEvaluatedAttribute::GetEnumNumber(IAttributeEvaluationContext& context) const {
    if (m_nValueMode == Mode::Variable) return FindNumber(*m_pNames, ReadVariable(context).GetString());
    return ReadInt(0, context);
}

// Picks the getter by the data type, and the overload of SetKV3 then stores the matching kind of
// value. INVALID leaves the output as it was.
void CEvaluatedAttribute::WriteValue(IAttributeEvaluationContext& context, KeyValues3& out) const {
    switch (m_DataType) {
    case SmartPropDataType_t::INVALID: break;
    case SmartPropDataType_t::STRING: SetKV3(out, GetString(context).Get()); break;
    case SmartPropDataType_t::BOOL: SetKV3(out, GetBool(context)); break;
    case SmartPropDataType_t::INTEGER: SetKV3(out, GetInt(context)); break;
    case SmartPropDataType_t::FLOAT: SetKV3(out, GetFloat(context)); break;
    case SmartPropDataType_t::VECTOR2: SetKV3(out, GetVector2D(context)); break;
    case SmartPropDataType_t::VECTOR3: SetKV3(out, GetVector(context)); break;
    case SmartPropDataType_t::VECTOR4: SetKV3(out, GetVector4D(context)); break;
    case SmartPropDataType_t::COLOR: SetKV3(out, GetColor(context)); break;
    case SmartPropDataType_t::ANGLES: SetKV3(out, GetAngles(context)); break;
    }
}

// Literals go their own way because names, resources and values of type INVALID need a form that
// WriteValue doesn't give them.
void CEvaluatedAttribute::EvaluateToKV3(IAttributeEvaluationContext& context, KeyValues3& out) const {
    if (m_nValueMode == Mode::Literal)
        GetLiteralValue(out);
    else
        WriteValue(context, out);
}

// --- Literal values -------------------------------------------------------------------------------------

void CEvaluatedAttribute::GetLiteralValue(KeyValues3& out) const {
    // The getters ask for a context, though a literal has no need of one. This one answers
    // variables with an empty value and expressions with 0.
    struct NoContext final : IAttributeEvaluationContext {
        const KeyValues3& FindVariableValue(const char*) const override { return nothing; }
        float EvaluateFloatExpression(const char*) override { return 0; }
        KeyValues3 nothing;
    } none;
    // The order matters: WriteValue would write nothing for INVALID, and an attribute with names
    // has the type STRING but must give the name that belongs to its number.
    if (m_DataType == SmartPropDataType_t::INVALID)
        out = m_Components[0].value;
    else if (m_pNames)
        out.SetString(FindEnumName(*m_pNames, ReadInt(0, none)));
    else if (m_nResourceType)
        out.SetString(GetString(none), KV3SpecificType::ResourceName);
    else
        WriteValue(none, out);
}

void CEvaluatedAttribute::SetLiteralValue(const KeyValues3& value) {
    m_nValueMode = Mode::Literal;
    // Writes just as many numbers as the type has, so ANGLES and VECTOR3 fill three components and
    // leave the fourth.
    auto setComponents = [this](const auto& numbers) {
        for (int i = 0; i < GetComponentCount(m_DataType); ++i) m_Components[i].value.SetFloat(numbers[i]);
    };
    // A source left over from before would have the new value taken for the name of a variable or
    // the text of an expression.
    for (Component& component : m_Components) component.source = Source::Literal;
    KeyValues3& first = m_Components[0].value;
    switch (m_DataType) {
    case SmartPropDataType_t::INVALID: first = value; break;
    case SmartPropDataType_t::STRING:
        // The reverse of GetLiteralValue: the name comes in and its number is stored, 0 if the
        // name is unknown.
        if (m_pNames)
            first.SetInt(FindNumber(*m_pNames, value.GetString()));
        else
            first.SetString(value.GetString());
        break;
    case SmartPropDataType_t::BOOL: first.SetBool(value.GetBool()); break;
    case SmartPropDataType_t::INTEGER: first.SetInt(value.GetInt()); break;
    case SmartPropDataType_t::FLOAT: first.SetFloat(value.GetFloat()); break;
    case SmartPropDataType_t::VECTOR2: setComponents(value.GetVector2D({})); break;
    case SmartPropDataType_t::VECTOR3:
    case SmartPropDataType_t::ANGLES: setComponents(value.GetVector({})); break;
    case SmartPropDataType_t::VECTOR4: setComponents(value.GetVector4D({})); break;
    case SmartPropDataType_t::COLOR: {
        const Color color = value.GetColor({0, 0, 0, 255});
        // Colours are stored as whole numbers from 0 to 255, unlike the floats of the vectors, and
        // GetColor reads them back as such.
        for (int i = 0; i < 4; ++i) m_Components[i].value.SetInt(color[i]);
        break;
    }
    }
}

// Does nothing when the types differ, and the caller isn't told. The table of names and the
// resource type stay those of this attribute.
void CEvaluatedAttribute::AssignValue(const CEvaluatedAttribute& other) {
    if (m_DataType != other.m_DataType) return;
    m_nValueMode = other.m_nValueMode;
    m_Components = other.m_Components;
}

// Compares how the values are stored, not what they come to: the literal 3 and the expression "3"
// are different. The context isn't needed for that.
bool CEvaluatedAttribute::IsEqual(const CEvaluatedAttribute& other) const {
    return m_DataType == other.m_DataType && m_nValueMode == other.m_nValueMode &&
           std::ranges::equal(m_Components, other.m_Components, [](const Component& a, const Component& b) {
               return a.source == b.source && a.value.IsEqual(b.value);
           });
}

// --- Documents ------------------------------------------------------------------------------------------

void CEvaluatedAttribute::LoadValueKV3(const KeyValues3& value) {
    // Anything but a table is a plain literal; a table says where the value comes from.
    if (!value.IsTable()) return SetLiteralValue(value);

    // True when the table names a variable or an expression.
    auto loadSource = [](const KeyValues3& table, Component& component) {
        const KeyValues3 *variable = table.FindMember("m_SourceName"), *expression = table.FindMember("m_Expression");
        if (!variable && !expression) return false;
        // If a table has both members, the variable wins.
        component.source = variable ? Source::Variable : Source::Expression;
        component.value.SetString((variable ? variable : expression)->GetString());
        return true;
    };
    m_nValueMode = Mode::Literal;
    if (const KeyValues3* components = value.FindMember("m_Components")) {
        m_nValueMode = Mode::Components;
        // Surplus elements are ignored: of three stored for a VECTOR2, two are read. Components
        // for which there is no element keep what they had.
        const int count = std::min(components->GetArrayElementCount(), GetComponentCount(m_DataType));
        for (int i = 0; i < count; ++i) {
            KeyValues3 scratch;
            const KeyValues3& stored = components->ReadArrayElement(i, scratch);
            // Has to come first, since loadSource changes nothing when the table names no source,
            // and the old one would remain.
            m_Components[i] = Component();
            if (!stored.IsTable())
                m_Components[i].value = stored;
            else
                loadSource(stored, m_Components[i]);
        }
    } else if (loadSource(value, m_Components[0])) {
        // The mode must agree with the source of the first component, because
        // GetSourceVariableName looks at both.
        m_nValueMode = m_Components[0].source == Source::Variable ? Mode::Variable : Mode::Expression;
    } else if (m_DataType == SmartPropDataType_t::INVALID) {
        SetLiteralValue(value); // whatever it is, it is kept
    }
}

// Writes what LoadValueKV3 can read: a plain value, a table with m_SourceName or m_Expression, or
// a table with the array m_Components, in which literals stand as plain elements.
void CEvaluatedAttribute::SaveValueKV3(KeyValues3& value) const {
    auto saveSource = [](const Component& component, KeyValues3& out) {
        switch (component.source) {
        case Source::Literal: out = component.value; break;
        case Source::Variable: out.SetMemberString("m_SourceName", component.value.GetString()); break;
        case Source::Expression: out.SetMemberString("m_Expression", component.value.GetString()); break;
        }
    };
    switch (m_nValueMode) {
    case Mode::Literal: GetLiteralValue(value); break;
    case Mode::Variable:
    case Mode::Expression: saveSource(m_Components[0], value); break;
    case Mode::Components: {
        KeyValues3& components = *value.AddMember("m_Components");
        components.SetToEmptyArray();
        for (int i = 0; i < std::max(GetComponentCount(m_DataType), 1); ++i)
            saveSource(m_Components[i], *components.ArrayAddToTail());
        break;
    }
    }
}

// Gives the attribute a value that differs from its present one in the saved form. A literal 5
// becomes the expression "1 + 2"; if that is what it has already, it becomes "2 + 3". One that
// reads a variable gets "2 * 3".
void ChangeValue(CEvaluatedAttribute& attribute) {
    KeyValues3 value, present;
    attribute.SaveValueKV3(present);
    value.SetMemberString("m_Expression", *attribute.GetSourceVariableName() ? "2 * 3" : "1 + 2");
    if (present.IsEqual(value)) value.SetMemberString("m_Expression", "2 + 3");
    attribute.LoadValueKV3(value);
}
void SaveValue(const CEvaluatedAttribute& attribute, KeyValues3& stored, CKV3TransferSaveContext&) {
    attribute.SaveValueKV3(stored);
}
void LoadValue(CEvaluatedAttribute& attribute, const KeyValues3& stored, CKV3TransferLoadContext&) {
    attribute.LoadValueKV3(stored);
}

// --- Values for variables -------------------------------------------------------------------------------

void CSmartPropAttributeVariableValue::LoadValueKV3(const KeyValues3& value) {
    m_TargetName = value.GetMemberString("m_TargetName");
    SmartPropDataType_t type = SmartPropDataType_t::INVALID;
    // Goes through the rows itself, so that an unknown name ends as INVALID and not as the STRING
    // that the table has for a fallback. Letter case is ignored.
    for (const EnumRow& row : enumInfo_SmartPropDataType_t.rows)
        if (K_stricmp_fast(row.name, value.GetMemberString("m_DataType")) == 0) type = SmartPropDataType_t(row.value);
    // The value below is read by this type: [1, 2] fills two components of a VECTOR2, while
    // INVALID keeps the array whole in the first.
    SetDataType(type);
    // Loaded in place of a missing m_Value.
    static const KeyValues3 nothing;
    CEvaluatedAttribute::LoadValueKV3(*value.FindMember("m_Value", nullptr, &nothing));
}

void CSmartPropAttributeVariableValue::SaveValueKV3(KeyValues3& value) const {
    value.SetMemberString("m_TargetName", m_TargetName);
    // The type is stored by its name, which LoadValueKV3 looks up again before it reads m_Value.
    value.SetMemberString("m_DataType", FindEnumName(enumInfo_SmartPropDataType_t, int32_t(GetDataType())));
    CEvaluatedAttribute::SaveValueKV3(*value.AddMember("m_Value"));
}

// The base compares the data type along with the value.
bool CSmartPropAttributeVariableValue::IsEqual(const CSmartPropAttributeVariableValue& other) const {
    return m_TargetName == other.m_TargetName && CEvaluatedAttribute::IsEqual(other);
}

// The longer target name alone makes the result different, whatever type and value were there
// before. It all goes through LoadValueKV3, so the type becomes VECTOR2 before the two numbers are
// read.
void ChangeValue(CSmartPropAttributeVariableValue& attribute) {
    KeyValues3 value;
    value.SetMemberString("m_TargetName", attribute.m_TargetName + "x");
    value.SetMemberString("m_DataType", "VECTOR2");
    SetKV3(*value.AddMember("m_Value"), Vector2D(1, 2));
    attribute.LoadValueKV3(value);
}
// For this class the overload is a closer match than the one for CEvaluatedAttribute, so the
// target name and the type are saved with the value.
void SaveValue(const CSmartPropAttributeVariableValue& attribute, KeyValues3& stored, CKV3TransferSaveContext&) {
    attribute.SaveValueKV3(stored);
}
void LoadValue(CSmartPropAttributeVariableValue& attribute, const KeyValues3& stored, CKV3TransferLoadContext&) {
    attribute.LoadValueKV3(stored);
}
