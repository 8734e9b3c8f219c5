#pragma once
// The classes and enumerations of a module, in the order in which the module registers them.
//
// The list is a file of its own, for example modeldata/classes.inc:
//
//     ENUM_ROW(PieceShape_t)
//     ROW(CGameDataNode)
//     ROW(CBreakPiece)
//
// One source file of the module turns it into a ClassList:
//
//     #define CLASS_LIST g_ModelDataClasses
//     #define CLASS_LIST_FILE "modeldata/classes.inc"
//     #include "schemalib/make_class_list.h"
//
// The list names the classes without their headers. A row without its class is an error when the program is linked.

#include "iface/schemasystem.h"
#include "schemalib/decl.h"

#include <string_view>
#include <vector>

struct ClassListRow {
    const char* name = nullptr;
    const ClassInfo* const* info = nullptr;

    const ClassInfo* Get() const { return info ? *info : nullptr; } // null when the class isn't there
};

struct EnumListRow {
    const char* name = nullptr;
    const EnumInfo* info = nullptr; // null when the enumeration isn't there
};

// A static member that the host sees, too: {CClock::s_classInfo, "s_flTime", &CClock::s_flTime}.
struct StaticMember {
    const ClassInfo* owner;
    const char* name;
    const TypeInfo* type;
    void* value;

    template <class T>
    constexpr StaticMember(const ClassInfo& owner, const char* name, T* value)
        : owner(&owner), name(name), type(&TypeOf<T>::type), value(value) {}
};

struct ClassList {
    std::span<const ClassListRow> classes;
    std::span<const EnumListRow> enums;
    std::span<const SchemaAtomicType_t> atomicTypes = {};
    std::span<const StaticMember> statics = {};
};

// Adds the static members to the records of their classes (classinfo.h).
void DescribeStaticMembers(std::span<const StaticMember> members, ISchemaSystemTypeScope& scope);

// Makes the classes known by name: documents name the classes of what pointers hold. Doing it twice changes nothing.
void RegisterClasses(const ClassList& list);

// The class of that name, as documents write it: `base` itself or a registered class that derives from it; else null.
const ClassInfo* FindClass(std::string_view name, const ClassInfo& base);
// All registered classes of that name. Families of classes may have one each.
std::vector<const ClassInfo*> FindClasses(std::string_view name);
