#pragma once
// Descriptions of types, classes and enumerations at run time. Each module pours its own into the system and finds
// those of all modules by name.

#include "morv0/strings.h"

#include <cstdint>
#include <span>

class CSchemaClassInfo;
class CSchemaEnumInfo;

// The element operations of a vector type: 0 count, 1 and 2 address of element i, 3 swap i and j, 4 insert j elements
// before i, 5 remove j elements from i on, 6 set the count to i.
using SchemaCollectionFn = void* (*)(int operation, void* vector, intptr_t i, intptr_t j);

enum class SchemaTypeKind : uint8_t { Builtin, Atomic, Pointer, FixedArray, Collection, Class, Enum };

// One object for each type of a scope, so that types are compared by address.
struct CSchemaType {
    SchemaTypeKind kind;
    CUtlString name;
    int size = 0; // 0 while a class or an enumeration is only known by name
    int alignment = 0;
    int count = 0;                      // elements of a fixed array
    const CSchemaType* inner = nullptr; // element, target of the pointer, or argument of a template
    SchemaCollectionFn collection = nullptr;
    CSchemaClassInfo* classInfo = nullptr; // null until the class is installed
    CSchemaEnumInfo* enumInfo = nullptr;
};

// The built-in types by number.
enum SchemaBuiltin_t : int {
    SCHEMA_BUILTIN_VOID,
    SCHEMA_BUILTIN_CHAR = 2,
    SCHEMA_BUILTIN_INT8,
    SCHEMA_BUILTIN_UINT8,
    SCHEMA_BUILTIN_INT16,
    SCHEMA_BUILTIN_UINT16,
    SCHEMA_BUILTIN_INT32,
    SCHEMA_BUILTIN_UINT32,
    SCHEMA_BUILTIN_INT64,
    SCHEMA_BUILTIN_UINT64,
    SCHEMA_BUILTIN_FLOAT32,
    SCHEMA_BUILTIN_FLOAT64,
    SCHEMA_BUILTIN_BOOL,
    SCHEMA_BUILTIN_COUNT,
};

// The types as one module sees them. Asking for a type twice gives the same object.
class ISchemaSystemTypeScope {
public:
    virtual CSchemaType* GetBuiltinType(int number) = 0;
    virtual CSchemaType* GetPointerType(const CSchemaType* target) = 0;
    virtual CSchemaType* GetFixedArrayType(const CSchemaType* element, int count, int elementSize, int alignment) = 0;
    // `argument` is that of a template, such as the resource class of a handle.
    virtual CSchemaType* DeclareAtomicType(const char* name, int size, int alignment,
                                           const CSchemaType* argument = nullptr) = 0;
    virtual CSchemaType* DeclareCollectionType(const char* name, int size, int alignment, int elementSize,
                                               const CSchemaType* element, SchemaCollectionFn collection) = 0;
    // Declare: a name that nobody has installed yet gives a type that is filled in later. Find: null instead.
    virtual CSchemaType* DeclareClass(const char* name) = 0;
    virtual CSchemaType* DeclareEnum(const char* name) = 0;
    virtual CSchemaClassInfo* FindClass(const char* name) = 0;
    virtual CSchemaEnumInfo* FindEnum(const char* name) = 0;

protected:
    ~ISchemaSystemTypeScope() = default;
};

// A template or the like: a value that the host knows by its name alone.
struct SchemaAtomicType_t {
    const char* name;
    const char* metadata = nullptr; // what documents do with it
};

class ISchemaSystem {
public:
    static constexpr const char* VERSION = "SchemaSystem_001";

    virtual bool IsReady() = 0;
    // `module` is a module's file name.
    virtual ISchemaSystemTypeScope* GetTypeScope(const char* module) = 0;

    // `library` names the part of the module that declares them. The records stay the module's own.
    virtual void InstallAtomicTypes(const char* module, const char* library,
                                    std::span<const SchemaAtomicType_t> types) = 0;
    virtual void InstallEnums(const char* module, const char* library, std::span<CSchemaEnumInfo* const> enums) = 0;
    // False, with the reason, when a base class isn't installed yet; the caller tries again later.
    virtual bool InstallClasses(const char* module, const char* library, std::span<CSchemaClassInfo* const> classes,
                                CBufferString* error) = 0;
    virtual void FinishClasses(std::span<CSchemaClassInfo* const> classes) = 0;
    // The module has installed everything.
    virtual void OnModuleInstalled(const char* module) = 0;

protected:
    ~ISchemaSystem() = default;
};
