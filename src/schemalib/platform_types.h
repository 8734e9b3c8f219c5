#pragma once
// Include this where declared classes have documents, blocks of bytes, string tokens or symbols as members.

#include "morv0/buffer.h"
#include "morv0/keyvalues3.h"
#include "morv0/stringtoken.h"
#include "morv0/symbols.h"
#include "schemalib/member_types.h"

void ChangeValue(KeyValues3& tree);
CUSTOM_TYPE(KeyValues3)

void ChangeValue(CUtlBinaryBlock& bytes);
CUSTOM_TYPE(CUtlBinaryBlock)

void ChangeValue(CGlobalSymbol& symbol);
CUSTOM_TYPE(CGlobalSymbol)

template <> struct TypeOf<CUtlStringToken> : SimpleType<CUtlStringToken, TypeKind::UInt32> {};
