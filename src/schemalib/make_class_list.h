// Defines `const ClassList CLASS_LIST` from the rows of CLASS_LIST_FILE: see class_list.h. No #pragma once: a source
// file may make several. With ONLY_LINKED_CLASSES defined, rows of classes that aren't in the program stay empty: for
// tests that link some modules of a family. CLASS_LIST_ATOMIC_TYPES and CLASS_LIST_STATICS may name arrays of the
// others.

#include "schemalib/class_list.h"

#ifdef ONLY_LINKED_CLASSES
#define CLASS_LIST_REFERENCE [[gnu::weak]]
#else
#define CLASS_LIST_REFERENCE
#endif
#define CLASS_LIST_JOIN_(a, b) a##b
#define CLASS_LIST_JOIN(a, b) CLASS_LIST_JOIN_(a, b)

#define ROW(Class) CLASS_LIST_REFERENCE extern const ClassInfo* const classInfo_##Class;
#define ENUM_ROW(Enum) CLASS_LIST_REFERENCE extern const EnumInfo enumInfo_##Enum;
#include CLASS_LIST_FILE
#undef ROW
#undef ENUM_ROW

// An empty row at the end, since there are no empty arrays.
static constinit const ClassListRow CLASS_LIST_JOIN(classRows_, CLASS_LIST)[] = {
#define ROW(Class) {#Class, &classInfo_##Class},
#define ENUM_ROW(Enum)
#include CLASS_LIST_FILE
#undef ROW
#undef ENUM_ROW
    {}};

static constinit const EnumListRow CLASS_LIST_JOIN(enumRows_, CLASS_LIST)[] = {
#define ROW(Class)
#define ENUM_ROW(Enum) {#Enum, &enumInfo_##Enum},
#include CLASS_LIST_FILE
#undef ROW
#undef ENUM_ROW
    {}};

#ifndef CLASS_LIST_ATOMIC_TYPES
#define CLASS_LIST_ATOMIC_TYPES std::span<const SchemaAtomicType_t>()
#endif
#ifndef CLASS_LIST_STATICS
#define CLASS_LIST_STATICS std::span<const StaticMember>()
#endif

extern const ClassList CLASS_LIST;
constinit const ClassList CLASS_LIST{
    {CLASS_LIST_JOIN(classRows_, CLASS_LIST), std::size(CLASS_LIST_JOIN(classRows_, CLASS_LIST)) - 1},
    {CLASS_LIST_JOIN(enumRows_, CLASS_LIST), std::size(CLASS_LIST_JOIN(enumRows_, CLASS_LIST)) - 1},
    CLASS_LIST_ATOMIC_TYPES,
    CLASS_LIST_STATICS};

#undef CLASS_LIST
#undef CLASS_LIST_FILE
#undef CLASS_LIST_ATOMIC_TYPES
#undef CLASS_LIST_STATICS
#undef CLASS_LIST_REFERENCE
