#pragma once
// Works on single values whose type is only known as data.
//
// Documents lose nothing on the way: a value that is saved and loaded is equal to the original, except that floats
// which are no numbers stay no numbers.

#include "schemalib/type.h"

#include <memory>
#include <optional>
#include <string_view>

void SaveValue(const TypeInfo& type, const void* value, KeyValues3& stored, CKV3TransferSaveContext& context);
// Whatever doesn't fit the type becomes 0, empty or null.
void LoadValue(const TypeInfo& type, void* value, const KeyValues3& stored, CKV3TransferLoadContext& context);

// A new value: 0, empty, null, or an object with its defaults. Null for a class that objects can't be made of.
std::shared_ptr<void> MakeValue(const TypeInfo& type);

// Owned objects are copied too, and compared by what they hold.
void CopyValue(const TypeInfo& type, void* to, const void* from);
bool ValuesAreEqual(const TypeInfo& type, const void* value, const void* other);

// Enumerations of every size.
int64_t GetEnumValue(const TypeInfo& type, const void* value);
void SetEnumValue(const TypeInfo& type, void* value, int64_t number);
const char* FindEnumName(const EnumInfo& info, int64_t number); // null when the value has none
std::optional<int64_t> FindEnumNumber(const EnumInfo& info, std::string_view name);

// The elements of a Vector or an Array.
size_t ElementCount(const TypeInfo& type, const void* container);
void* ElementAt(const TypeInfo& type, const void* container, size_t index);
