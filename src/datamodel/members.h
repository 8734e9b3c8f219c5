#pragma once
// Attributes as members of element classes.
//
//     FIELD(CDmMemberVar<float>, m_flWeight, 1, .key = "weight")
//
// A member is read like the value it holds, and every assignment is a change of the attribute. What a constructor
// assigns is the default value.

#include "datamodel/array.h"
#include "datamodel/datamodel.h"
#include "schemalib/decl.h"

template <class T> class CDmMemberVar {
public:
    CDmMemberVar() : m_Value(DmValueType<T>::Default()) {}
    CDmMemberVar(const T& value) : m_Value(value) {}
    CDmMemberVar(const char* text) requires std::is_same_v<T, CUtlSymbolLarge>
        : m_Value(g_pDataModel->GetSymbol(text)) {}
    CDmMemberVar(const CDmMemberVar&) = delete;

    const T& Get() const { return m_Value; }
    operator const T&() const { return m_Value; }
    const T* operator->() const { return &m_Value; }
    void Set(const T& value) { m_pAttribute ? m_pAttribute->SetValue(value) : void(m_Value = value); }
    void Set(const char* text) requires std::is_same_v<T, CUtlSymbolLarge> { Set(g_pDataModel->GetSymbol(text)); }
    CDmMemberVar& operator=(const T& value) { return Set(value), *this; }
    CDmMemberVar& operator=(const CDmMemberVar& other) { return Set(other.m_Value), *this; }

    CDmAttribute* GetAttribute() const { return m_pAttribute; }

private:
    template <class> friend struct DmMemberBinder;
    T m_Value;
    CDmAttribute* m_pAttribute = nullptr;
};

// A reference to an element of a class.
template <class Class = CDmElement> class CDmMemberElement {
public:
    CDmMemberElement() = default;
    CDmMemberElement(const CDmMemberElement&) = delete;

    DmElementHandle_t GetHandle() const { return m_Value.value; }
    Class* Get() const; // null when there is none, or one of another class
    operator Class*() const { return Get(); }
    Class* operator->() const { return Get(); }
    void Set(DmElementHandle_t element) {
        m_pAttribute ? m_pAttribute->SetValue(element) : void(m_Value.value = element);
    }
    void Set(const CDmElement* element);
    CDmMemberElement& operator=(DmElementHandle_t element) { return Set(element), *this; }
    CDmMemberElement& operator=(const CDmElement* element) { return Set(element), *this; }
    CDmMemberElement& operator=(const CDmMemberElement& other) { return Set(other.GetHandle()), *this; }

    CDmAttribute* GetAttribute() const { return m_pAttribute; }

private:
    template <class> friend struct DmMemberBinder;
    DmElementStorage_t m_Value;
    CDmAttribute* m_pAttribute = nullptr;
};

template <class T> class CDmMemberArray : public CDmArrayRef<T> {
public:
    CDmMemberArray() { this->m_pArray = &m_Value; }
    CDmMemberArray(const CDmMemberArray&) = delete;
    CDmMemberArray& operator=(const CDmMemberArray& other) { return this->CopyArray(other), *this; }

    // For classes that don't declare the member. Null when the owner has an attribute of that name already.
    CDmAttribute* Init(CDmElement* owner, TextView name, uint32_t flags = 0);

private:
    template <class> friend struct DmMemberBinder;
    DmStorage<CUtlVector<T>> m_Value;
};

template <class Class = CDmElement> class CDmMemberElementArray : public CDmMemberArray<DmElementHandle_t> {
public:
    using CDmMemberArray::operator=;
    Class* GetElement(int index) const; // null when it is gone, or of another class
};

// --- How declared members become attributes -------------------------------------------------------------

enum DmMemberFlags_t : uint32_t { // for .flags of a FIELD
    DMMEMBER_NEW_ELEMENT = 1,     // a new owner gets a new element here, unless it is read from a document
};

// The TypeInfo of such members.
struct DmMemberTypeInfo : TypeInfo {
    const ClassInfo* elementClass;                                            // that references are to
    CDmAttribute* (*bind)(void* member, CDmElement& owner, const char* name); // makes the attribute
};
// The same for all of them, which tells them from other declared members.
extern const CustomFunctions dmMemberFunctions;
inline const DmMemberTypeInfo* GetDmMemberType(const FieldInfo& field) {
    return field.type->custom == &dmMemberFunctions ? static_cast<const DmMemberTypeInfo*>(field.type) : nullptr;
}

CDmAttribute* AddMemberAttribute(CDmElement& owner, const char* name, DmAttributeType_t type, void* storage);

template <class Member> struct DmMemberBinder {
    template <DmAttributeType_t Type> static CDmAttribute* Bind(void* address, CDmElement& owner, const char* name) {
        auto& member = *static_cast<Member*>(address);
        return member.m_pAttribute = AddMemberAttribute(owner, name, Type, &member.m_Value);
    }
    template <DmAttributeType_t Type>
    static constexpr DmMemberTypeInfo Make(const char* name, const ClassInfo* elementClass = nullptr) {
        return {{.kind = TypeKind::Custom,
                 .size = sizeof(Member),
                 .alignment = alignof(Member),
                 .name = name,
                 .custom = &dmMemberFunctions},
                elementClass,
                &Bind<Type>};
    }
};

template <class T> struct TypeOf<CDmMemberVar<T>> {
    static constexpr DmMemberTypeInfo type =
        DmMemberBinder<CDmMemberVar<T>>::template Make<DmValueType<T>::type>(DmValueType<T>::name);
};
template <class T> struct TypeOf<CDmMemberArray<T>> {
    static constexpr DmMemberTypeInfo type =
        DmMemberBinder<CDmMemberArray<T>>::template Make<ArrayTypeOf(DmValueType<T>::type)>(DmValueType<T>::arrayName);
};
template <class Class> struct TypeOf<CDmMemberElement<Class>> {
    static constexpr DmMemberTypeInfo type =
        DmMemberBinder<CDmMemberElement<Class>>::template Make<DmAttributeType_t::Element>("element",
                                                                                           &Class::s_classInfo);
};
template <class Class> struct TypeOf<CDmMemberElementArray<Class>> {
    static constexpr DmMemberTypeInfo type =
        DmMemberBinder<CDmMemberElementArray<Class>>::template Make<DmAttributeType_t::ElementArray>(
            "element_array", &Class::s_classInfo);
};
