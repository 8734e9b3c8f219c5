#pragma once
// The members of an object as attributes of an element, as map files have them. Structures and the elements of arrays
// become elements.

#include "datamodel/element.h"
#include "schemalib/serialize.h"

// Whether the member is there as an attribute: it has a label, is stored, and is of a type that attributes can hold.
bool IsMemberAttribute(const FieldInfo& field);

void WriteMemberAttributes(ObjectRef object, CDmElement& element);
// What was read is taken out of the element. Attributes of other types stay there, and the members as they are.
void ReadMemberAttributes(ObjectRef object, CDmElement& element);
void RemoveMemberAttributes(ObjectRef object, CDmElement& element);

// Each declared member of the object's class and its bases, theirs first. `part` is the part of the object that has it.
template <class Visit> void ForEachMember(ObjectRef object, const Visit& visit) {
    const auto forClass = [&](auto& self, const ClassInfo& info) -> void {
        if (info.base) self(self, *info.base);
        auto* part = static_cast<char*>(CastToBase(object.object, *object.info, info));
        for (const FieldInfo& field : info.fields) visit(field, part);
    };
    forClass(forClass, *object.info);
}
