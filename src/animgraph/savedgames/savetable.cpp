/*
 * Builds the field tables by which a save system can walk a declared record, from the type
 * information of its members. Get collects the stored fields of a class, and Describe turns one
 * member into an entry, calling Get again for a nested class. Both maps keep what was built, since
 * entries and returned spans point into it.
 */
#include "animgraph/savedgames/savetable.h"

#include "animgraph/savedgames/instancedata.h"

// The math types are told by identity before the kind is looked at, as the kind alone wouldn't
// tell a Vector from other types like it.
static FieldType_t GetFieldType(const TypeInfo& type) {
    if (&type == &TypeOf<AnimMoment_t>::type) return FIELDTYPE_TIME;
    if (&type == &TypeOf<Vector>::type) return FIELDTYPE_VECTOR;
    if (&type == &TypeOf<Quaternion>::type) return FIELDTYPE_QUATERNION;
    if (&type == &TypeOf<Vector2D>::type) return FIELDTYPE_VECTOR2D;
    if (&type == &TypeOf<QAngle>::type) return FIELDTYPE_QANGLE;
    switch (type.kind) {
    case TypeKind::Bool: return FIELDTYPE_BOOLEAN;
    case TypeKind::UInt8: return FIELDTYPE_UINT8;
    case TypeKind::Int32: return FIELDTYPE_INTEGER;
    case TypeKind::UInt32: return FIELDTYPE_UINT32;
    case TypeKind::Int64: return FIELDTYPE_INT64;
    case TypeKind::UInt64: return FIELDTYPE_UINT64;
    case TypeKind::Enum: return type.size == 4 ? FIELDTYPE_INTEGER : FIELDTYPE_CHARACTER;
    case TypeKind::Float32:
    case TypeKind::Floats: return FIELDTYPE_FLOAT;
    case TypeKind::Class: return FIELDTYPE_EMBEDDED;
    default: return FIELDTYPE_CHARACTER; // its bytes
    }
}

SaveRestoreField_t CSaveTables::Describe(const char* name, const TypeInfo& type, uint32_t offset) {
    if (type.kind == TypeKind::Array) {
        SaveRestoreField_t field = Describe(name, *type.element, offset);
        // Arrays multiply: 4 elements of 3 floats each give a count of 12.
        field.count *= int(type.count);
        return field;
    }
    SaveRestoreField_t field{GetFieldType(type), name, offset, type.size};
    if (type.kind == TypeKind::Class) {
        const std::span<const SaveRestoreField_t> fields = Get(*type.classInfo);
        field.fields = fields.data();
        field.fieldCount = int(fields.size());
    } else if (field.type == FIELDTYPE_FLOAT || field.type == FIELDTYPE_CHARACTER) {
        // A run of floats or bytes becomes a count of small elements: 12 bytes of floats are 3 of
        // size 4.
        field.size = field.type == FIELDTYPE_FLOAT ? sizeof(float) : 1;
        field.count = int(type.size / field.size);
    }
    return field;
}

std::span<const SaveRestoreField_t> CSaveTables::Get(const ClassInfo& record) {
    const auto known = m_Records.find(&record);
    if (known != m_Records.end()) return known->second;
    std::vector<SaveRestoreField_t> fields;
    for (const FieldInfo& field : record.fields)
        if (!field.options.notStored) fields.push_back(Describe(field.Key(), *field.type, field.offset));
    // Moving the vector keeps its buffer, and map nodes don't move, so spans handed out earlier
    // stay valid.
    return m_Records[&record] = std::move(fields);
}

// A value gets a table of one entry at offset 0; a later call writes the same entry in the same
// place.
std::span<const SaveRestoreField_t> CSaveTables::GetForArray(const TypeInfo& element) {
    if (element.kind == TypeKind::Class) return Get(*element.classInfo);
    return {&(m_Elements[&element] = Describe("value", element, 0)), 1};
}
