#pragma once
// The one way in which declared members of document objects change, for editors, files, copies and undo alike: a member
// has the same limits for everybody, and who writes what is there already changes nothing.
//
//     std::shared_ptr<void> value = CopyMember(field, node);
//     LoadValue(*field.type, value.get(), stored, context);
//     WriteMember(field, node, value.get(), MemberChange::Plain, [&] { node->MarkModified(); });

#include "schemalib/decl.h"
#include "schemalib/values.h"

#include <functional>

// The .set function of a FIELD changes other members along with it. Only a user's edits run it: whoever else writes the
// member, such as a file or a copy, brings the others, too.
enum class MemberChange { Edit, Plain };

TypeInfo GetStoredType(const FieldInfo& field); // with the names that documents have for an enumeration's values

// The object is one of the class that declares the member.
std::shared_ptr<void> CopyMember(const FieldInfo& field, const void* object);

// Corrects the value as the member's .accept says. Unless the object has it already, calls `changing` and stores it.
// Whether it did.
bool WriteMember(const FieldInfo& field, void* object, void* value, MemberChange kind,
                 const std::function<void()>& changing);
