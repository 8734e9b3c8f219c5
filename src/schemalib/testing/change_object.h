/*
 * Walks the declared members of an object, those of its bases first, and gives them fixed other
 * values, so that tests can tell whether a member gets through saving, loading and copying.
 * ChangeObject changes a copy of each member and puts it back; ChangeValue picks the new value by
 * kind and comes back to ChangeObject for nested classes and, through ChangePointer, for new
 * objects. The nesting depth is the only state that changes on the way.
 */
#pragma once
// Gives every member of an object another value, for tests.

#include "mathlib/color.h"
#include "schemalib/class_list.h"
#include "schemalib/serialize.h"

#include <span>

// Holds the list by reference, so the list has to outlive it.
class ObjectChanger {
public:
    // Pointers to abstract classes get objects of classes of the list.
    explicit ObjectChanger(const ClassList& list) : m_List(list) {}

    void ChangeObject(void* object, const ClassInfo& info) {
        // A base needn't lie at the start of the object, so the pointer is moved before the
        // offsets of the base's fields are added to it.
        if (info.base) ChangeObject(info.operate(ClassOperation::ToBase, object), *info.base);
        for (const FieldInfo& field : info.fields) {
            if (field.options.notStored) continue;
            TypeInfo type = *field.type;
            // A field may have enumerator names of its own. They go into the copy of the type,
            // which only ChangeValue uses.
            if (field.options.names) type.enumInfo = field.options.names;
            void* member = static_cast<char*>(object) + field.offset;
            const std::shared_ptr<void> value = MakeValue(*field.type);
            // Properties have no memory to change in place. Working on a copy serves both kinds,
            // and lets `accept` see the new value before the object gets it.
            field.property ? field.property->get(object, value.get()) : CopyValue(*field.type, value.get(), member);
            ChangeValue(type, value.get());
            if (field.options.accept) field.options.accept(object, value.get());
            field.property ? field.options.set(object, value.get()) : CopyValue(*field.type, member, value.get());
        }
    }

    void ChangeValue(const TypeInfo& type, void* value) {
        switch (type.kind) {
        case TypeKind::Bool: return Toggle<bool>(value, true, false);
        case TypeKind::Int8: return Toggle<int8_t>(value, -3, 4);
        case TypeKind::Int16: return Toggle<int16_t>(value, -300, 4);
        // Too large for 16 bits, as the 64-bit value below is for 32. The unsigned values don't
        // fit the signed type of their size, so a member that passes through the wrong type is
        // noticed.
        case TypeKind::Int32: return Toggle<int32_t>(value, -70000, 4);
        case TypeKind::Int64: return Toggle<int64_t>(value, -1ll << 40, 4);
        case TypeKind::UInt8: return Toggle<uint8_t>(value, 250, 4);
        case TypeKind::UInt16: return Toggle<uint16_t>(value, 65000, 4);
        case TypeKind::UInt32: return Toggle<uint32_t>(value, 4000000000, 4);
        case TypeKind::UInt64: return Toggle<uint64_t>(value, 1ull << 63, 4);
        case TypeKind::Float32: return Toggle<float>(value, 0.1f, 0.75f); // shares and positions stay below 1
        case TypeKind::Float64: return Toggle<double>(value, 0.1, 2.5);
        // Quotes, a line break and a backslash all need care in a text format.
        case TypeKind::Text: return Toggle<CUtlString>(value, "a \"text\"\nin \\ two lines", "b");
        case TypeKind::Floats:
            for (uint32_t i = 0; i < type.count; ++i) Toggle<float>(static_cast<float*>(value) + i, 0.1f + i, 9.5f);
            return;
        case TypeKind::Color: return Toggle<Color>(value, {1, 2, 3, 4}, {5, 6, 7, 255});
        case TypeKind::Enum: return ChangeEnum(type, value);
        case TypeKind::Class: return ChangeObject(value, *type.classInfo);
        case TypeKind::Pointer: return ChangePointer(type, value);
        case TypeKind::Vector:
            if (!ElementCount(type, value)) type.vector(VECTOR_RESIZE, value, 2, 0);
            [[fallthrough]];
        case TypeKind::Array:
            // For two int32 that are 0, the first is changed once, to -70000, and the second
            // twice, to -70000 and then 4.
            for (size_t i = 0; i < ElementCount(type, value); ++i)
                for (size_t times = 0; times <= i % 2; ++times) // neighbours differ
                    ChangeValue(*type.element, ElementAt(type, value, i));
            return;
        case TypeKind::Map:
            return WithNewValue(type.map->withKey, [&](void* key) {
                // The same key is changed again for the second entry, which gives two different
                // keys, such as -70000 and 4.
                for (int i = 0; i < 2; ++i) {
                    ChangeValue(*type.key, key);
                    ChangeValue(*type.element, type.map->insert(value, key));
                }
            });
        case TypeKind::Resource:
            if (type.resource->setName) type.resource->setName(value, "folder/other");
            return;
        case TypeKind::Custom:
            if (type.custom->change) type.custom->change(value);
            return;
        case TypeKind::Count: return;
        }
    }

private:
    template <class T>
    static void Toggle(void* value, const std::type_identity_t<T>& one, const std::type_identity_t<T>& other) {
        T& current = *static_cast<T*>(value);
        // Anything but `one` becomes `one`, so a single call always makes a difference while the
        // two differ.
        current = current == one ? other : one;
    }

    static void ChangeEnum(const TypeInfo& type, void* value) {
        int64_t current = GetEnumValue(type, value);
        // Takes the first row with another value; an enum without one keeps its value.
        for (const EnumRow& row : type.enumInfo->rows)
            if (row.value != current) return SetEnumValue(type, value, row.value);
    }

    void ChangePointer(const TypeInfo& type, void* value) {
        if (type.pointer->get(value)) return type.pointer->set(value, nullptr);
        const ClassInfo* info = type.classInfo;
        // Goes on until a concrete class is found; rows without a class are skipped.
        for (const ClassListRow& row : m_List.classes)
            if (info->isAbstract && row.Get() && row.Get()->DerivesFrom(*type.classInfo)) info = row.Get();
        // Two new objects may be nested through pointers; a null pointer in the second one stays
        // null.
        if (info->isAbstract || m_nDepth == 2) return; // classes may hold objects of their own class
        void* object = info->operate(ClassOperation::Allocate, nullptr);
        ++m_nDepth;
        ChangeObject(object, *info);
        --m_nDepth;
        // The object was changed as its real class, but the pointer needs the address of its
        // declared part.
        type.pointer->set(value, CastToBase(object, *info, *type.classInfo));
    }

    const ClassList& m_List;
    int m_nDepth = 0;
};
