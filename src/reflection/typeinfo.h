#pragma once
// What editors and tools can find out about types while the program runs: their bases, the members that they publish,
// the values of enumerations, and attributes that say how to show all this.
//
// Every declared class and enumeration has such a record, made of its declaration (schemalib/decl.h) at first use:
//
//     struct CSpan : Reflection::Object {
//         FIELDS(CSpan)
//         FIELD(float, m_flStartCycle, 0, .label = "Start Cycle", .max = 1, .published = "startCycle")
//         END_FIELDS
//         CUtlString GetTitle() const;
//     };
//
//     static void Reflect(Reflection::CTypeInfo& type) { // for what the declaration can't say
//         type.AddAttribute(Attribute::ObjectName(&CSpan::GetTitle));
//     }
//     REFLECTED_CLASS(CSpan, Reflection::Object, .label = "Span", .reflect = Reflect)
//
//     Reflection::GetTypeInfo<CSpan>().GetFriendlyName(); // "Span"
//
// attributes.h lists the attributes, README.md shows more.

#include "morv0/stringtoken.h"
#include "schemalib/decl.h"

#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

class CSchemaClassInfo;

// CLASS for classes whose objects reflection may copy whole, with =.
#define REFLECTED_CLASS(Class, Base, ...)                                                                              \
    CLASS(Class, Base, __VA_ARGS__ __VA_OPT__(, ).copy = &Reflection::CopyWhole<Class>)

namespace Reflection {

class CAttribute;
class CTypeInfo;
class CValueRef;

// Types are the same when their tokens are, which stand for their names without regard to case.
struct TypeID {
    uint32_t m_nToken = 0;
    const char* m_pName = nullptr;

    constexpr TypeID() = default;
    constexpr explicit TypeID(const char* name) : m_nToken(CUtlStringToken(name).m_nHashCode), m_pName(name) {}
    constexpr bool operator==(const TypeID& other) const { return m_nToken == other.m_nToken; }
};

// --- Attributes -----------------------------------------------------------------------------------------

class CAttributeContainer {
public:
    // Of each class, the first that is added stays.
    template <class Attribute> void AddAttribute(Attribute attribute) {
        Insert(std::make_shared<Attribute>(std::move(attribute)));
    }

    // An attribute of exactly that class, else the first whose class derives from it, else null. Types ask their bases
    // too, after themselves.
    virtual const CAttribute* FindAttribute(TypeID id) const;
    // All that are of the class or derive from it.
    virtual void CollectAttributes(std::vector<const CAttribute*>& attributes, TypeID id) const;

    template <class Attribute> const Attribute* FindAttribute() const {
        return static_cast<const Attribute*>(FindAttribute(TypeID(Attribute::s_classInfo.Name())));
    }
    bool HasAttribute(TypeID id) const { return FindAttribute(id); }
    template <class Attribute> bool HasAttribute() const { return FindAttribute<Attribute>(); }

    CAttributeContainer() = default;
    CAttributeContainer(const CAttributeContainer&) = delete;

protected:
    ~CAttributeContainer() = default;

private:
    void Insert(std::shared_ptr<const CAttribute> attribute);

    std::vector<std::shared_ptr<const CAttribute>> m_Attributes;
};

// --- Types ----------------------------------------------------------------------------------------------

enum TypeFlags_t : uint32_t {
    TYPEFLAG_INTEGRAL = 0x01, // and bools
    TYPEFLAG_FLOAT = 0x02,
    TYPEFLAG_ENUM = 0x04,
    TYPEFLAG_CLASS = 0x08,
    TYPEFLAG_CONTAINER = 0x10,
    TYPEFLAG_POINTER = 0x20,
    TYPEFLAG_ABSTRACT = 0x40,
    TYPEFLAG_REFLECTED_OBJECT = 0x80, // derives from Reflection::Object
};

// A member that a class publishes.
class CField final : public CAttributeContainer {
public:
    CField(const CTypeInfo& owner, const FieldInfo& declaration);

    // The member inside the owner, or the value that its getter returns. Empty when the owner is read-only or no such
    // object.
    CValueRef Get(const CValueRef& owner) const;
    // False when something doesn't fit or is read-only.
    bool Set(const CValueRef& owner, const CValueRef& value) const;

    const char* const m_pName;
    const CTypeInfo& m_Type;
    const CTypeInfo& m_Owner;
    const FieldInfo& m_Declaration;
};

// A value of an enumeration.
class CConstant final : public CAttributeContainer {
public:
    CConstant(const CTypeInfo& type, int64_t value, const char* name);
    CValueRef GetValue() const; // read-only

    const char* const m_pName;
    const CTypeInfo& m_Type;
    const int64_t m_nValue;
};

class CTypeInfo final : public CAttributeContainer {
public:
    const char* GetName() const { return m_Name.c_str(); }
    TypeID GetTypeID() const { return m_Id; }
    uint32_t GetFlags() const { return m_nFlags; }
    const ClassInfo* GetClass() const { return m_Type.classInfo; } // null for other types
    const CTypeInfo* GetElementType() const { return m_pElement; } // what a container holds or a pointer points to

    bool IsA(TypeID id) const; // is that type, or has it as a base at any level
    // The part of an object of this type that is of the other one; null when there is none. The first base that leads
    // there counts.
    void* CastTo(void* object, TypeID id) const;

    std::span<const std::unique_ptr<CField>> GetFields() const { return m_Fields; }
    CField* FindField(std::string_view name) const; // null when there is none
    // For a class's `.reflect`: editors show these before the others, which stand in the order of the declaration.
    void ShowFirst(std::initializer_list<std::string_view> fields);
    std::span<const std::unique_ptr<CConstant>> GetConstants() const { return m_Constants; }
    const CConstant* FindConstant(int64_t value) const;

    // Null when a class and its bases have no such attribute.
    using CAttributeContainer::FindAttribute;
    const CAttribute* FindAttribute(TypeID id) const override;
    void CollectAttributes(std::vector<const CAttribute*>& attributes, TypeID id) const override;
    const char* GetFriendlyName() const; // else the type's name
    const char* GetIconAttribute(const char* fallback) const;

    // Copies a value of this type. False, and nothing changes, when one is of another type or the target is read-only.
    bool Assign(const CValueRef& to, const CValueRef& from) const;
    // Empty for a text that gives no such value, and for most classes.
    CValueRef FromText(TextView text) const;
    // "True" or "False", enumerations as their number, and the name of a class that has no Attribute::ValueText.
    std::string ToText(const void* value) const;

    const TypeInfo m_Type;

private:
    friend struct TypeRegistry;
    explicit CTypeInfo(const TypeInfo& type);
    void Fill();
    void FillClass(const ClassInfo& info);
    void FillEnum(const EnumInfo& info);

    struct Base {
        const CTypeInfo* type;
        void* (*cast)(void* object); // null: the base of the declaration
    };

    std::string m_Name;
    TypeID m_Id;
    uint32_t m_nFlags = 0;
    const CTypeInfo* m_pElement = nullptr;
    std::vector<Base> m_Bases;
    std::vector<std::unique_ptr<CField>> m_Fields;
    std::vector<std::unique_ptr<CConstant>> m_Constants;
};

// Always the same record for a type. Any thread may ask.
const CTypeInfo& GetTypeInfo(const TypeInfo& type);
const CTypeInfo& GetTypeInfo(const ClassInfo& info);
template <class T> const CTypeInfo& GetTypeInfo() { return GetTypeInfo(TypeOf<T>::type); }
template <class T> TypeID GetTypeID() { return GetTypeInfo<T>().GetTypeID(); }

// --- Objects --------------------------------------------------------------------------------------------

// The base of classes whose objects know their type. An object that has it twice is cast to one of them first.
class Object {
public:
    virtual ~Object() = default;
    FIELDS(Object)
    END_ROOT

    const CTypeInfo& GetTypeInfo() const { return Reflection::GetTypeInfo(GetClassInfo()); }
    const CSchemaClassInfo* GetSchemaClassBinding() const;
    bool IsA(TypeID id) const { return GetTypeInfo().IsA(id); }

    void* GetCompleteObject() const { return const_cast<void*>(dynamic_cast<const void*>(this)); }
    // Null when it is none. Programs that don't link this library may call it.
    virtual void* CastTo(TypeID id) const { return GetTypeInfo().CastTo(GetCompleteObject(), id); }
    // A new object, as a pointer to that type; null when this object isn't of the type or can't be copied.
    void* Clone(TypeID id) const;
};

// Objects that belong to another one for good can be copied, but not become another's.
template <class T> void* CopyWhole(const void* from, void* to) {
    auto& source = *static_cast<const T*>(from);
    if constexpr (std::is_abstract_v<T>)
        return nullptr;
    else if (!to)
        return new T(source);
    else if constexpr (!std::is_copy_assignable_v<T>)
        return nullptr;
    else
        return *static_cast<T*>(to) = source, to;
}

class CAttribute : public Object {
public:
    FIELDS(CAttribute)
    END_FIELDS
};

// --- Values ---------------------------------------------------------------------------------------------

// Refers to a value of any type.
class CValueRef {
public:
    CValueRef() = default; // empty
    // Owns the value: a copy of the reference refers to a copy.
    CValueRef(const CTypeInfo& type, std::shared_ptr<void> value)
        : m_pType(&type), m_pData(value.get()), m_bOwnsValue(true), m_Holder(std::move(value)) {}
    CValueRef(const CTypeInfo& type, void* data, bool readOnly = false, std::shared_ptr<void> holder = {})
        : m_pType(&type), m_pData(data), m_bReadOnly(readOnly), m_Holder(std::move(holder)) {}
    CValueRef(const CValueRef& other);
    CValueRef(CValueRef&&) = default;
    CValueRef& operator=(const CValueRef& other) { return *this = CValueRef(other); }
    CValueRef& operator=(CValueRef&&) = default;
    // Objects that know their type are referred to as what they are.
    template <class T> static CValueRef To(T& value) {
        constexpr bool readOnly = std::is_const_v<T>;
        auto* data = const_cast<std::remove_const_t<T>*>(&value);
        if constexpr (std::is_base_of_v<Object, T>)
            return {value.GetTypeInfo(), value.GetCompleteObject(), readOnly};
        else
            return {Reflection::GetTypeInfo<std::remove_const_t<T>>(), data, readOnly};
    }

    bool IsValid() const { return m_pType; }
    bool IsConst() const { return m_bReadOnly; }
    const CTypeInfo* GetTypeInfo() const { return m_pType; }
    TypeID GetTypeID() const { return m_pType ? m_pType->GetTypeID() : TypeID(); }
    const std::shared_ptr<void>& GetHolder() const { return m_Holder; }

    // The value as that type; null when it is none. Only for reading when IsConst.
    void* As(TypeID id) const { return m_pType ? m_pType->CastTo(m_pData, id) : nullptr; }
    template <class T> const T* Read() const { return static_cast<const T*>(As(Reflection::GetTypeID<T>())); }
    template <class T> T* Write() const { // null for a read-only value too
        return m_bReadOnly ? nullptr : static_cast<T*>(As(Reflection::GetTypeID<T>()));
    }

    std::string ToText() const { return m_pType ? m_pType->ToText(m_pData) : std::string(); }
    CValueRef Dereference() const; // what a pointer points to; empty for null and for other values

private:
    friend class CArrayRef;
    const CTypeInfo* m_pType = nullptr;
    void* m_pData = nullptr;
    bool m_bReadOnly = false;
    bool m_bOwnsValue = false;
    std::shared_ptr<void> m_Holder; // keeps the value alive, where nothing else does
};

// The elements of a CUtlVector behind a reference.
class CArrayRef {
public:
    explicit CArrayRef(const CValueRef& value); // empty when the value is no such array

    bool IsValid() const { return m_Value.IsValid(); }
    int GetCount() const;
    bool SetCount(int count) const;        // new elements are null or have their defaults
    CValueRef GetElement(int index) const; // an owned object as what it is; empty for null
    // Stores a copy of the value, or null for an empty one where elements are objects. False when it doesn't fit.
    bool SetElement(int index, const CValueRef& value) const;
    int AddElement() const; // its index
    bool RemoveElement(int index) const;

private:
    void* Operate(int operation, intptr_t i = 0, intptr_t j = 0) const;
    CValueRef m_Value;
};

} // namespace Reflection
