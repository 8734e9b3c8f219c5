#pragma once
// The records by which the host's schema system knows our classes and enumerations, and what editors and documents
// do with them. They are made from the declarations of decl.h when a module installs its classes.

#include "iface/schemasystem.h"
#include "morv0/strings.h"
#include "morv0/vector.h"

#include <cstdint>
#include <span>

class CSchemaClassInfo;
struct ClassInfo;
struct EnumInfo;
struct TypeInfo;

struct SchemaMetadataEntry_t {
    const char* m_pName;
    const void* m_pValue; // null for names that stand alone; a text's value points to a const char*, a number's to it
};
using SchemaMetadata_t = std::span<const SchemaMetadataEntry_t>; // exact names

bool HasSchemaMetadata(SchemaMetadata_t metadata, const char* name);
const void* FindSchemaMetadataValue(SchemaMetadata_t metadata, const char* name);

// --- Classes --------------------------------------------------------------------------------------------

struct SchemaClassField_t {
    const char* m_pName;
    const CSchemaType* m_pType; // null until the class is installed
    int32_t m_nOffset;
    SchemaMetadata_t m_Metadata;
};

struct SchemaStaticField_t {
    const char* m_pName;
    const CSchemaType* m_pType; // null until the class is installed
    void* m_pValue;
};

struct SchemaBaseClass_t {
    uint32_t m_nOffset;
    const CSchemaClassInfo* m_pClass;
};

enum class SchemaClassOperation : int { Copy = 2, Allocate = 3, Delete = 4, Construct = 5, Destruct = 6, Deduce = 7 };
// Null when the class can't do it.
using SchemaClassFn = void* (*)(const CSchemaClassInfo& info, SchemaClassOperation operation, void* instance,
                                const void* source);

enum SchemaClassFlags_t : uint32_t {
    SCHEMA_CLASS_VIRTUAL = 0x01,
    SCHEMA_CLASS_ABSTRACT = 0x02,
    SCHEMA_CLASS_PLAIN = 0x08,     // only numbers and the like: can be copied byte by byte
    SCHEMA_CLASS_CREATABLE = 0x80, // documents may name it in "_class"
    SCHEMA_CLASS_ANY_ALIGNMENT = 0x2000,
};

class CSchemaClassInfo {
public:
    // Each ends the program with the class's name when the class can't do it.
    void* AllocateInstance() const;
    void* CopyInstance(const void* source) const; // a new one
    void* ConstructInstance(void* memory) const;
    void* DestructInstance(void* instance) const;
    const CSchemaClassInfo* DeduceClass(const void* instance) const; // what the object really is

    [[noreturn]] void ReportClassError(const char* message) const;

    // Whether a pointer to this class is also one to `base`, unchanged.
    bool IsBaseAtZeroOffset(const CSchemaClassInfo* base) const;
    bool InheritsThroughFirstBases(const CSchemaClassInfo* base) const;

    // Looks in the class itself (mode 0), in its first bases too (1) or in all bases (any other).
    bool HasMetadataInHierarchy(const char* name, int mode, const CSchemaClassInfo* exclude = nullptr) const;

    const char* m_pName = "";
    int32_t m_nSize = 0;
    uint8_t m_nAlignment = 0; // 255 for abstract classes
    std::span<SchemaClassField_t> m_Fields;
    std::span<SchemaStaticField_t> m_StaticFields;
    std::span<const SchemaBaseClass_t> m_Bases; // the first is the primary one
    SchemaMetadata_t m_Metadata;
    uint32_t m_nFlags = 0;
    SchemaClassFn m_pOperate = nullptr; // may be null for abstract classes
    const ClassInfo* m_pDeclaration = nullptr;

private:
    void CheckAllocation() const;
};

// Walks the fields of a class: only its own (mode 0), with those of the first base of each class (1) or of all
// bases (2), or the same with the bases' fields first (3, 4).
class CSchemaClassFieldIterator {
public:
    CSchemaClassFieldIterator(const CSchemaClassInfo* info, int mode);
    bool IsValid() const { return m_nEntry < m_Entries.size(); }
    void Advance();

    const SchemaClassField_t* GetField() const; // null at the end
    const CSchemaType* GetFieldType() const;    // null at the end
    void* GetFieldAddress(void* instance) const;

private:
    struct Entry {
        const CSchemaClassInfo* info;
        uint32_t offset;
    };
    void AddEntries(const CSchemaClassInfo* info, uint32_t offset, bool allBases, bool basesFirst);
    void SkipEmptyEntries();

    std::vector<Entry> m_Entries;
    size_t m_nEntry = 0;
    size_t m_nField = 0;
};

// --- Enumerations ---------------------------------------------------------------------------------------

struct SchemaEnumerator_t {
    const char* m_pName;
    int64_t m_nValue;
    SchemaMetadata_t m_Metadata;
};

class CSchemaEnumInfo {
public:
    // The first that matches, or null. The range's text must be the whole name.
    const SchemaEnumerator_t* FindEnumeratorByName(const char* name) const;
    const SchemaEnumerator_t* FindEnumeratorByNameRange(const char* begin, const char* end) const;
    const SchemaEnumerator_t* FindEnumeratorByValue(int64_t value) const;

    const char* m_pName = "";
    uint8_t m_nSize = 4;
    std::span<const SchemaEnumerator_t> m_Enumerators;
};

// For lists to choose from. Every output may be null; friendly names fall back to the names.
void GetSchemaEnumeratorNames(const CSchemaEnumInfo* info, bool skipSuppressed, CUtlVector<CUtlString>* names,
                              CUtlVector<CUtlString>* friendlyNames, CUtlVector<CUtlString>* descriptions);

// --- From declarations ----------------------------------------------------------------------------------

// The one record of a declared class or enumeration, made at first use. It has all but the types of its fields.
CSchemaClassInfo& GetSchemaClassInfo(const ClassInfo& declaration);
CSchemaEnumInfo& GetSchemaEnumInfo(const EnumInfo& declaration);

// Declares the types of the class's fields in the module's scope. To be called before the class is installed.
void ResolveFieldTypes(CSchemaClassInfo& info, ISchemaSystemTypeScope& scope);
const CSchemaType* DeclareSchemaType(const TypeInfo& type, ISchemaSystemTypeScope& scope);
