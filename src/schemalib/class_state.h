#pragma once
// What is worked out about a class when it is first used: the hashes of its keys, and a default object.

#include "morv0/keyvalues3.h"
#include "schemalib/decl.h"

#include <vector>

struct StoredField {
    CKV3MemberName key;
    TypeInfo type; // the declared one, with the field's own names of an enumeration
};

struct ClassState {
    std::vector<StoredField> fields;  // as ClassInfo::fields
    void* defaults = nullptr;         // an object that nobody changes; null for abstract classes
    mutable KeyValues3 savedDefaults; // null until somebody asks for it
};

// Callable from any thread. States are never destroyed.
const ClassState& GetClassState(const ClassInfo& info);

// Some metadata is for us: a member marked "not_in_schema" is stored like others, but hosts don't hear of it, and the
// defaults of a class marked "plain_defaults" don't name it, though it has virtual functions.
bool IsMarked(std::span<const Metadata> metadata, TextView mark);
