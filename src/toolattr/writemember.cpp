/*
 * Copies and stores one member of an object, through its property's functions where it has one and
 * otherwise at the field's offset.
 */
#include "toolattr/writemember.h"

static void* MemberOf(const FieldInfo& field, const void* object) {
    return static_cast<char*>(const_cast<void*>(object)) + field.offset;
}

TypeInfo GetStoredType(const FieldInfo& field) {
    TypeInfo type = *field.type;
    if (field.options.names) type.enumInfo = field.options.names;
    return type;
}

std::shared_ptr<void> CopyMember(const FieldInfo& field, const void* object) {
    std::shared_ptr<void> value = MakeValue(*field.type);
    if (field.property)
        field.property->get(object, value.get());
    else
        CopyValue(*field.type, value.get(), MemberOf(field, object));
    return value;
}

bool WriteMember(const FieldInfo& field, void* object, void* value, MemberChange kind,
                 const std::function<void()>& changing) {
    // A property without .set can only be read.
    if (field.property && !field.options.set) return false;
    // Comes before the comparison, so that a value corrected to the present one counts as no
    // change.
    if (field.options.accept) field.options.accept(object, value);
    const std::shared_ptr<void> present = field.property ? CopyMember(field, object) : nullptr;
    if (ValuesAreEqual(*field.type, value, present ? present.get() : MemberOf(field, object))) return false;
    // Called before the store, while the object still has its old value.
    changing();
    if (field.property || (field.options.set && kind == MemberChange::Edit))
        field.options.set(object, value);
    else
        CopyValue(*field.type, MemberOf(field, object), value);
    return true;
}
