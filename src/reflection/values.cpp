/*
 * Reads, writes, copies and converts C++ values at run time through CValueRef, which pairs a
 * pointer with its type, a read-only flag and a holder. References into an existing object carry
 * on the holder of the value they were reached from. Plain writes end in CTypeInfo::Assign, while
 * field setters and arrays of pointers take their own path. Access that fails gives an empty
 * reference, false or -1, so callers have to check the result.
 */
#include "morv0/parse.h"
#include "reflection/attributes.h"
#include "schemalib/serialize.h"
#include "schemalib/valuetext.h"

namespace Reflection {

// --- Published members and constants -------------------------------------------------------------------

CValueRef CField::Get(const CValueRef& owner) const {
    // The reference made below for a plain member isn't marked read-only, so a const owner is
    // refused even for reading.
    auto* object = owner.IsConst() ? nullptr : static_cast<char*>(owner.As(m_Owner.GetTypeID()));
    if (!object) return {};
    if (!m_Declaration.property) return {m_Type, object + m_Declaration.offset, false, owner.GetHolder()};
    // The getter fills a fresh value, so the caller gets a snapshot: changing it leaves the object
    // alone until it is passed to Set.
    std::shared_ptr<void> value = MakeValue(*m_Declaration.type);
    m_Declaration.property->get(object, value.get());
    return {m_Type, value};
}

bool CField::Set(const CValueRef& owner, const CValueRef& value) const {
    auto* object = owner.IsConst() ? nullptr : static_cast<char*>(owner.As(m_Owner.GetTypeID()));
    void* source = value.As(m_Type.GetTypeID());
    if (!object || !source) return false;
    // A setter comes before everything else, so it makes a property writable and also replaces the
    // direct write to a plain member. Whatever it does with the value, the result is true.
    if (auto* set = m_Declaration.options.set) return set(object, source), true;
    if (m_Declaration.property) return false; // read-only
    return m_Type.Assign({m_Type, object + m_Declaration.offset}, value);
}

// The reference points into the constant itself and has no holder, so it must not outlive the
// constant. The read-only flag makes up for the const_cast: Assign refuses such a target.
CValueRef CConstant::GetValue() const { return {m_Type, const_cast<int64_t*>(&m_nValue), true}; }

// --- Values --------------------------------------------------------------------------------------------

bool CTypeInfo::Assign(const CValueRef& to, const CValueRef& from) const {
    // Both sides must be viewable as this type; a read-only target counts as no target.
    void* target = to.IsConst() ? nullptr : to.As(m_Id);
    const void* source = from.As(m_Id);
    if (!target || !source) return false;
    // These can be copied, but not changed.
    if (m_Id == Reflection::GetTypeID<Attribute::Color>() ||
        m_Id == Reflection::GetTypeID<Attribute::UI::EditTextBox>())
        return false;
    // The order matters for classes: a copy function of their own is asked first, so a polymorphic
    // class can be assigned if it has one. Only classes with neither trait are copied by their
    // declaration.
    if (m_Type.kind != TypeKind::Class)
        CopyValue(m_Type, target, source);
    else if (m_Type.classInfo->options.copy)
        return m_Type.classInfo->options.copy(source, target);
    else if (m_Type.classInfo->isPolymorphic)
        return false; // it may hold more than it declares
    else
        CopyClass(target, source, *m_Type.classInfo);
    return true;
}

std::string CTypeInfo::ToText(const void* value) const {
    if (m_Type.kind == TypeKind::Bool) return *static_cast<const bool*>(value) ? "True" : "False";
    if (m_Type.kind == TypeKind::Enum) {
        // An enumeration is written as its number, not its name: 3 becomes "3" if a constant has
        // that value. FromText expects the same form.
        const int64_t number = GetEnumValue(m_Type, value);
        return FindConstant(number) ? std::to_string(number) : "Unknown";
    }
    // The type's own text form wins over the built-in one. With neither, the text is just the
    // type's name. Floats get six decimals, so 0.5 reads "0.500000".
    if (auto* form = FindAttribute<Attribute::ValueText>()) return form->m_Value.toText(value);
    return HasValueText(m_Type) ? ValueToText(m_Type, value, {.floatFormat = "%f"}) : m_Name;
}

CValueRef CTypeInfo::FromText(TextView text) const {
    if (m_Type.kind == TypeKind::Enum) {
        bool isNumber = false;
        const int64_t number = K_StringToInt64(text, 0, &isNumber);
        // Only numbers of declared constants are accepted, and the result is a read-only reference
        // to the constant, not a new value.
        const CConstant* constant = isNumber ? FindConstant(number) : nullptr;
        return constant ? constant->GetValue() : CValueRef();
    }
    constexpr NoCaseEqual isSame;
    // Checked before any parser runs, so "1" is no Bool here, whatever the parser would make of
    // it.
    if (m_Type.kind == TypeKind::Bool && !isSame(text, "True") && !isSame(text, "False")) return {};
    auto* form = FindAttribute<Attribute::ValueText>();
    if (!form && !HasValueText(m_Type)) return {};
    // Parsing goes into a fresh value that is dropped on failure, so a half-read value never
    // reaches the caller.
    std::shared_ptr<void> value = MakeValue(m_Type);
    const bool isValue = form ? form->m_Value.fromText(value.get(), text) : ValueFromText(m_Type, value.get(), text);
    return isValue ? CValueRef(*this, value) : CValueRef();
}

// Starts out sharing the other's memory. Only a value that the other reference owns is then
// duplicated, so that changing one copy leaves the other alone; a reference into an object goes on
// pointing into that object.
CValueRef::CValueRef(const CValueRef& other)
    : m_pType(other.m_pType), m_pData(other.m_pData), m_bReadOnly(other.m_bReadOnly), m_Holder(other.m_Holder) {
    if (!other.m_bOwnsValue) return;
    CValueRef copy(*m_pType, MakeValue(m_pType->m_Type));
    if (m_pType->Assign(copy, other)) *this = std::move(copy); // else they share it
}

CValueRef CValueRef::Dereference() const {
    if (!m_pType || m_pType->m_Type.kind != TypeKind::Pointer) return {};
    void* part = m_pType->m_Type.pointer->get(m_pData);
    if (!part) return {};
    // The pointer may lead to a base part inside a larger object. The result takes the address and
    // class of the whole object, so its type can be more derived than the pointer declares.
    const ObjectRef whole = FindWholeObject(*m_pType->m_Type.classInfo, part);
    return {Reflection::GetTypeInfo(*whole.info), whole.object, m_bReadOnly, m_Holder};
}

// --- Arrays --------------------------------------------------------------------------------------------

CArrayRef::CArrayRef(const CValueRef& value) {
    if (value.IsValid() && value.GetTypeInfo()->m_Type.kind == TypeKind::Vector)
        m_Value = {*value.m_pType, value.m_pData, value.m_bReadOnly, value.m_Holder}; // the array itself, not a copy
}

// One function serves every element type, so its void* result depends on the operation: an address
// for VECTOR_ELEMENT, the number itself for VECTOR_COUNT. The array must be valid, as the type is
// used unchecked.
void* CArrayRef::Operate(int operation, intptr_t i, intptr_t j) const {
    return m_Value.m_pType->m_Type.vector(operation, m_Value.m_pData, i, j);
}

int CArrayRef::GetCount() const { return IsValid() ? int(reinterpret_cast<intptr_t>(Operate(VECTOR_COUNT))) : 0; }

bool CArrayRef::SetCount(int count) const {
    if (!IsValid() || m_Value.IsConst() || count < 0) return false;
    Operate(VECTOR_RESIZE, count);
    return true;
}

CValueRef CArrayRef::GetElement(int index) const {
    // An invalid array has a count of 0, so this check also keeps Operate from being called on
    // one.
    if (index < 0 || index >= GetCount()) return {};
    const CTypeInfo& type = *m_Value.m_pType->GetElementType();
    const CValueRef element(type, Operate(VECTOR_ELEMENT, index), m_Value.m_bReadOnly, m_Value.m_Holder);
    // Arrays of pointers give the object, not the pointer. A null pointer therefore looks the same
    // as an index out of range: an empty reference.
    return type.m_Type.kind == TypeKind::Pointer ? element.Dereference() : element;
}

bool CArrayRef::SetElement(int index, const CValueRef& value) const {
    if (index < 0 || index >= GetCount() || m_Value.IsConst()) return false;
    const CTypeInfo& type = *m_Value.m_pType->GetElementType();
    void* element = Operate(VECTOR_ELEMENT, index);
    if (type.m_Type.kind != TypeKind::Pointer) return type.Assign({type, element}, value);
    void* object = value.As(type.GetElementType()->GetTypeID());
    // An empty value is allowed and stores null. A valid value of an unsuitable class gives a null
    // object too, so it has to be told apart here.
    if (value.IsValid() && !object) return false;
    // The array gets its own clone, and the caller keeps the original. Cloning comes before the
    // element is touched, so a failure leaves the old pointer in place.
    void* copy = object ? CloneObject(*type.m_Type.classInfo, object) : nullptr;
    if (object && !copy) return false;
    type.m_Type.pointer->set(element, copy);
    return true;
}

// With three elements, SetCount(4) succeeds and the new index is 3.
int CArrayRef::AddElement() const { return SetCount(GetCount() + 1) ? GetCount() - 1 : -1; }

bool CArrayRef::RemoveElement(int index) const {
    if (index < 0 || index >= GetCount() || m_Value.IsConst()) return false;
    Operate(VECTOR_REMOVE, index, 1);
    return true;
}

// --- Attributes of a value's type ----------------------------------------------------------------------

template <class Attribute> static const Attribute* Find(const CValueRef& value) {
    return value.IsValid() ? value.GetTypeInfo()->FindAttribute<Attribute>() : nullptr;
}

::Color GetColorAttribute(const CValueRef& value, ::Color fallback) {
    auto* color = Find<Attribute::Color>(value);
    return color ? color->m_Value : fallback;
}

::Color GetObjectColor(const CValueRef& value, ::Color fallback) {
    auto* color = Find<Attribute::ObjectColor>(value);
    // The attribute is given the value as well, so the color can depend on the object, unlike the
    // fixed one of GetColorAttribute.
    return color ? color->m_Value.Get(value, fallback) : fallback;
}

const char* GetObjectIcon(const CValueRef& value) {
    auto* icon = Find<Attribute::ObjectIcon>(value);
    return icon ? icon->m_Value.Get(value) : nullptr;
}

const char* GetFriendlyName(const CValueRef& value) {
    return value.IsValid() ? value.GetTypeInfo()->GetFriendlyName() : "";
}

const char* GetIconAttribute(const CValueRef& value, const char* fallback) {
    return value.IsValid() ? value.GetTypeInfo()->GetIconAttribute(fallback) : fallback;
}

} // namespace Reflection
