/*
 * Moves labelled, stored members of an object into attributes of an element and back, driven by
 * type information. Write and Read call themselves for structures and array entries, and end at
 * UseAttributeType, which picks the attribute type for a plain value. ReadAs and WriteAs convert
 * in the two directions and must stay each other's counterpart, or values change on the way.
 * Reading goes through a copy of the member, so the object is touched only once the attribute has
 * proved to fit.
 */
#include "mapdoc/memberattributes.h"

#include "mapdoc/kv3elements.h"
#include "mathlib/decl_types.h"
#include "schemalib/valuetext.h"
#include "toolattr/attributetable.h"
#include "toolattr/writemember.h"

namespace {

// The value of a member as one of an attribute, and back. False: it is of no such type.
template <class Use> bool UseAttributeType(const TypeInfo& type, const Use& use) {
    // The value handed to `use` only tells its type. Smaller integers and enums share int, and
    // both 64-bit kinds share uint64_t, so several member types end in one attribute type.
    switch (type.kind) {
    case TypeKind::Bool: return use(bool());
    case TypeKind::Int8:
    case TypeKind::Int16:
    case TypeKind::Int32:
    case TypeKind::UInt8:
    case TypeKind::UInt16:
    case TypeKind::UInt32:
    case TypeKind::Enum: return use(int());
    case TypeKind::Int64:
    case TypeKind::UInt64: return use(uint64_t());
    case TypeKind::Float32:
    case TypeKind::Float64: return use(float());
    case TypeKind::Text:
    case TypeKind::Resource: return use(CUtlSymbolLarge());
    case TypeKind::Color: return use(Color());
    case TypeKind::Floats:
        // The kind Floats covers several types, which are told apart by the address of their type
        // information. Other groups of floats travel as text.
        if (&type == &TypeOf<Vector>::type) return use(Vector());
        if (&type == &TypeOf<Vector2D>::type) return use(Vector2D());
        if (&type == &TypeOf<Vector4D>::type) return use(Vector4D());
        if (&type == &TypeOf<QAngle>::type) return use(QAngle());
        return use(CUtlSymbolLarge());
    default: return false;
    }
}

int64_t ReadInteger(const TypeInfo& type, const void* value) {
    TypeInfo number = type;
    // GetEnumValue goes by isSigned, which is filled in here for plain integers. The comparison
    // relies on the signed kinds standing no later than Int64 in TypeKind.
    number.isSigned = type.kind == TypeKind::Enum ? type.isSigned : type.kind <= TypeKind::Int64;
    return GetEnumValue(number, value);
}

template <class T> T ReadAs(const TypeInfo& type, const void* value) {
    if constexpr (std::is_same_v<T, CUtlSymbolLarge>) {
        // Text, resources and the remaining float groups all take the way through text; WriteAs
        // parses it again.
        return g_pDataModel->GetSymbol(ValueToText(type, value));
    } else if constexpr (std::is_same_v<T, int> || std::is_same_v<T, uint64_t>) {
        // Narrowing keeps the low bits: a UInt32 of 4294967295 is stored as the int -1.
        return T(ReadInteger(type, value));
    } else if constexpr (std::is_same_v<T, float>) {
        // A Float64 loses precision here, as the attribute holds a float.
        return type.kind == TypeKind::Float32 ? *static_cast<const float*>(value)
                                              : float(*static_cast<const double*>(value));
    } else {
        return *static_cast<const T*>(value);
    }
}

template <class T> void WriteAs(const TypeInfo& type, void* value, const T& stored) {
    if constexpr (std::is_same_v<T, CUtlSymbolLarge>) {
        ValueFromText(type, value, stored.String());
    } else if constexpr (std::is_same_v<T, int> || std::is_same_v<T, uint64_t>) {
        SetEnumValue(type, value, int64_t(stored));
    } else if constexpr (std::is_same_v<T, float>) {
        type.kind == TypeKind::Float32 ? void(*static_cast<float*>(value) = stored)
                                       : void(*static_cast<double*>(value) = stored);
    } else {
        *static_cast<T*>(value) = stored;
    }
}

bool IsStored(const FieldInfo& field) {
    // Properties are left out, as are fields marked by either of the two ways to say that they
    // aren't saved.
    return !field.property && !field.options.notStored && !(field.options.flags & TOOLATTR_NOT_SAVED);
}

bool HasAttributeForm(const TypeInfo& type) {
    switch (type.kind) {
    case TypeKind::Class: // with everything that it has
        // One stored member without an attribute form rules out the whole structure, so Write
        // never meets half of one. Members that aren't stored don't count.
        for (const ClassInfo* info = type.classInfo; info; info = info->base)
            for (const FieldInfo& field : info->fields)
                if (IsStored(field) && !HasAttributeForm(*field.type)) return false;
        return true;
    case TypeKind::Vector:
    case TypeKind::Array: return HasAttributeForm(*type.element);
    default: return UseAttributeType(type, [](const auto&) { return true; });
    }
}

const char* AttributeName(const FieldInfo& field) {
    // A "serialization_name" in the metadata goes before the key, for reading, writing and
    // removing alike.
    for (const Metadata& entry : field.options.metadata)
        if (entry.name && TextView(entry.name) == "serialization_name") return entry.text;
    return field.Key();
}

// Used inside structures, where a label isn't asked for, unlike at the top level.
template <class Visit> void ForEachStored(ObjectRef object, const Visit& visit) {
    ForEachMember(object, [&](const FieldInfo& field, char* part) {
        if (IsStored(field)) visit(*field.type, part + field.offset, AttributeName(field));
    });
}

void Write(const TypeInfo& type, const void* value, const char* name, CDmElement& element) {
    const auto make = [&](TextView childName) {
        return g_pDataModel->CreateElement<CDmElement>(childName, element.GetFileId());
    };
    if (type.kind == TypeKind::Class) {
        // The old attribute goes first, together with its elements, which would otherwise be left
        // behind when a new table takes the name.
        RemoveAttributeWithElements(element, name);
        CDmElement* table = make(name);
        ForEachStored(FindWholeObject(*type.classInfo, value),
                      [&](const TypeInfo& t, void* v, const char* n) { Write(t, v, n, *table); });
        element.SetValue(name, table->GetHandle());
    } else if (type.element) {
        RemoveAttributeWithElements(element, name);
        CUtlVector<DmElementHandle_t> items;
        for (size_t i = 0; i < ElementCount(type, value); ++i) {
            // Each entry gets an element of its own with the content under "value". The numbers 5
            // and 7 become "arrayElement_0" with the value 5 and "arrayElement_1" with the value
            // 7.
            CDmElement* item = make(CUtlString::CreateFormatted("arrayElement_%i", int(i)));
            Write(*type.element, ElementAt(type, value, i), "value", *item);
            items.push_back(item->GetHandle());
        }
        element.CreateAttribute(name, DmAttributeType_t::ElementArray);
        CDmArrayRef<DmElementHandle_t>(&element, name).CopyArray(items);
    } else {
        UseAttributeType(type, [&]<class T>(const T&) {
            const CDmAttribute* present = element.GetAttribute(name);
            // An attribute of the same type is simply overwritten; one of another type has to make
            // way first.
            if (present && present->GetType() != DmValueType<T>::type) RemoveAttributeWithElements(element, name);
            return element.SetValue(name, ReadAs<T>(type, value)), true;
        });
    }
}

// False when the attribute is missing or of another type.
bool Read(const TypeInfo& type, void* value, const char* name, CDmElement& element) {
    const CDmAttribute* attribute = element.GetAttribute(name);
    if (!attribute) return false;
    if (type.kind == TypeKind::Class) {
        CDmElement* table = attribute->GetType() == DmAttributeType_t::Element ? attribute->GetValueElement() : nullptr;
        if (!table) return false;
        // Results of the inner reads are ignored: a missing inner attribute leaves that inner
        // member as it was, and the structure still counts as read.
        ForEachStored(FindWholeObject(*type.classInfo, value),
                      [&](const TypeInfo& t, void* v, const char* n) { Read(t, v, n, *table); });
        return true;
    }
    if (type.element) {
        if (attribute->GetType() != DmAttributeType_t::ElementArray) return false;
        const std::span<const DmElementHandle_t> items = attribute->GetReferences();
        // Only vectors take the size of the stored list. A fixed array of 4 given 2 items fills
        // the first two and keeps the others.
        if (type.kind == TypeKind::Vector) type.vector(VECTOR_RESIZE, value, intptr_t(items.size()), 0);
        for (size_t i = 0; i < std::min(items.size(), ElementCount(type, value)); ++i)
            if (CDmElement* item = g_pDataModel->GetElement(items[i]))
                Read(*type.element, ElementAt(type, value, i), "value", *item);
        return true;
    }
    return UseAttributeType(type, [&]<class T>(const T&) {
        // No conversion between attribute types is tried; a mismatch leaves the value alone.
        if (attribute->GetType() != DmValueType<T>::type) return false;
        WriteAs<T>(type, value, attribute->GetValue<T>());
        return true;
    });
}

template <class Visit> void ForEachMemberAttribute(ObjectRef object, const Visit& visit) {
    ForEachMember(object, [&](const FieldInfo& field, char* part) {
        if (IsMemberAttribute(field)) visit(field, part, AttributeName(field));
    });
}

} // namespace

bool IsMemberAttribute(const FieldInfo& field) {
    // The label is checked first, which spares unlabelled members the walk through their types.
    return field.options.label && IsStored(field) && HasAttributeForm(*field.type);
}

void WriteMemberAttributes(ObjectRef object, CDmElement& element) {
    ForEachMemberAttribute(object, [&](const FieldInfo& field, const char* part, const char* name) {
        Write(*field.type, part + field.offset, name, element);
    });
}

void ReadMemberAttributes(ObjectRef object, CDmElement& element) {
    ForEachMemberAttribute(object, [&](const FieldInfo& field, void* part, const char* name) {
        // The copy starts with the present values, so whatever the attribute lacks keeps them. A
        // failed read leaves both the member and the attribute as they are.
        const std::shared_ptr<void> value = CopyMember(field, part);
        if (!Read(*field.type, value.get(), name, element)) return;
        WriteMember(field, part, value.get(), MemberChange::Plain, [] {});
        // Removed only after the member has been written, so a value isn't lost from both places.
        RemoveAttributeWithElements(element, name);
    });
}

void RemoveMemberAttributes(ObjectRef object, CDmElement& element) {
    ForEachMemberAttribute(
        object, [&](const FieldInfo&, void*, const char* name) { RemoveAttributeWithElements(element, name); });
}
