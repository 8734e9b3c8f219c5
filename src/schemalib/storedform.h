#pragma once
// For documents that lose nothing of a file: brings back into a saved object what the file said about it beyond what
// its class declares.

#include "morv0/keyvalues3.h"
#include "schemalib/decl.h"

// `written` holds the members of an object of the class, and `stored` what the file had for it. Comes back: members
// that nobody knows, marks of references, comments, names of resources that couldn't be found, and the way in which
// unchanged values were written. Left alone are the `known` members, and what pointers own where it has changed.
// `notSavedFlags` are the flags of declared members that documents don't hold.
void KeepStoredMembers(KeyValues3& written, const KeyValues3& stored, const ClassInfo& info,
                       std::span<const CKV3MemberName> known, uint32_t notSavedFlags = 0);
