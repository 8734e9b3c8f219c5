// Makes the schema system's records from declarations.

#include "morv0/fatal.h"
#include "morv0/parse.h"
#include "schemalib/class_list.h"
#include "schemalib/class_state.h"
#include "schemalib/classinfo.h"
#include "schemalib/decl.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <array>
#include <deque>
#include <mutex>
#include <unordered_map>
#include <utility>

namespace {

// Metadata entries point to their values, so these need a place that never moves.
struct MetadataList {
    std::deque<const void*> values; // texts and functions
    std::deque<std::string> texts;
    std::vector<SchemaMetadataEntry_t> entries;

    void Add(const char* name) { entries.push_back({name, nullptr}); }
    void AddText(const char* name, const char* text) {
        // The entry holds the address of a pointer to the text, not of the text, hence the slot in
        // values. A deque keeps its elements in place when it grows at the end; a vector could
        // leave earlier entries dangling. The text itself isn't copied, so it has to live as long
        // as the record.
        if (text) entries.push_back({name, &values.emplace_back(text)});
    }
    // Taken by reference because the entry keeps the address of the caller's pointer. It must be
    // one that stays, such as an option of a declaration or an element of kDefaultsFunctions; a
    // local copy would be gone by the time the host reads it.
    template <class Function> void AddFunction(const char* name, Function* const& function) {
        if (function) entries.push_back({name, &function});
    }
    void AddAll(std::span<const Metadata> metadata) {
        for (const Metadata& entry : metadata) {
            if (!entry.name) break;
            // A number wins over a text and a text over a function. The entries point into the
            // declaration's metadata itself, which therefore has to outlive the record.
            if (entry.isNumber)
                entries.push_back({entry.name, &entry.number});
            else if (entry.text)
                entries.push_back({entry.name, &entry.text});
            else if (entry.textOf)
                AddFunction(entry.name, entry.textOf);
            else
                Add(entry.name);
        }
    }
};

struct ClassRecord {
    CSchemaClassInfo info;
    std::vector<SchemaClassField_t> fields;
    std::vector<SchemaStaticField_t> staticFields;
    std::vector<SchemaBaseClass_t> bases;
    std::deque<MetadataList> metadata;
};

struct EnumRecord {
    CSchemaEnumInfo info;
    std::vector<SchemaEnumerator_t> enumerators;
    std::deque<MetadataList> metadata;
};

struct Records {
    std::recursive_mutex mutex; // a class's record needs that of its base
    std::unordered_map<const ClassInfo*, ClassRecord> classes;
    std::unordered_map<const EnumInfo*, EnumRecord> enums;
};

Records& GetRecords() {
    static Records* records = new Records; // the host may ask until the very end
    return *records;
}

void* OperateOnDeclaredClass(const CSchemaClassInfo& info, SchemaClassOperation operation, void* instance,
                             const void* source) {
    const ClassInfo& declaration = *info.m_pDeclaration;
    switch (operation) {
    case SchemaClassOperation::Copy:
        if (declaration.isAbstract) return nullptr;
        // The class's own function takes the source first and the target second, the other way
        // round from CopyClass.
        if (declaration.options.copy) return declaration.options.copy(source, instance);
        return CopyClass(instance, source, declaration), instance;
    // The instance may be a base part of a larger object, so the answer is the record of the class
    // it really has.
    case SchemaClassOperation::Deduce: return &GetSchemaClassInfo(*FindWholeObject(declaration, instance).info);
    // Passed on by number, so these operations need the same values in SchemaClassOperation and
    // ClassOperation.
    default: return declaration.operate(ClassOperation(operation), instance);
    }
}

SchemaMetadata_t DescribeField(const FieldInfo& field, MetadataList& list) {
    const FieldOptions& options = field.options;
    if (options.key) list.AddText("MKV3TransferName", options.key);
    list.AddText("MPropertyFriendlyName", options.label);
    list.AddText("MPropertyDescription", options.help);
    list.AddText("MPropertyGroupName", options.group);
    if (options.hidden) list.Add("MPropertyHideField");
    // Equal bounds, such as 0 and 0, mean that there is no range. The text is made here and
    // nothing else owns it, so it is kept in list.texts, whose strings don't move when more are
    // added.
    if (options.min != options.max)
        list.AddText("MPropertyAttributeRange",
                     list.texts.emplace_back(NumberToString(options.min) + " " + NumberToString(options.max)).c_str());
    list.AddFunction("MPropertyAttrStateCallback", options.state);
    list.AddFunction("MPropertyAttrChangeCallback", options.changed);
    list.AddAll(options.metadata);
    return list.entries;
}

// Hosts ask for the defaults of a class by a function without arguments, so each class takes one of these.
constexpr size_t kMaxClasses = 4096;
const ClassInfo* s_ClassesWithDefaults[kMaxClasses];
template <size_t Index> const KeyValues3* AnswerDefaults() { return GetClassDefaults(*s_ClassesWithDefaults[Index]); }
using DefaultsFunction = const KeyValues3* (*)();
constexpr auto kDefaultsFunctions = []<size_t... Index>(std::index_sequence<Index...>) {
    return std::array<DefaultsFunction, kMaxClasses>{&AnswerDefaults<Index>...};
}
(std::make_index_sequence<kMaxClasses>());

// Gives the next free slot to the class and returns the function for it: the third class gets slot
// 2 and kDefaultsFunctions[2]. The counter has no lock of its own; calls come through
// GetSchemaClassInfo, which holds the mutex and fills each record once, so no class takes two
// slots. The result is a reference into the static array because AddFunction keeps its address.
const DefaultsFunction& TakeDefaultsFunction(const ClassInfo& info) {
    static size_t count = 0;
    if (count == kMaxClasses) Plat_FatalErrorFunc("Too many classes for kMaxClasses");
    s_ClassesWithDefaults[count] = &info;
    return kDefaultsFunctions[count++];
}

SchemaMetadata_t DescribeClass(const ClassInfo& info, MetadataList& list) {
    // Where missing members are loaded as null, the defaults play no part in loading, so such a
    // class gets no function and uses up no slot.
    if (!info.options.missingMembersAreNull) list.AddFunction("MGetKV3ClassDefaults", TakeDefaultsFunction(info));
    list.AddText("MPropertyFriendlyName", info.options.label);
    list.AddText("MPropertyDescription", info.options.help);
    list.AddFunction("MPropertyElementNameFn", info.options.elementLabel);
    list.AddAll(info.options.metadata);
    return list.entries;
}

bool IsPlain(const TypeInfo& type);
bool IsPlain(const ClassInfo& info) {
    return (!info.base || IsPlain(*info.base)) &&
           std::ranges::all_of(info.fields, [](const FieldInfo& field) { return IsPlain(*field.type); });
}
bool IsPlain(const TypeInfo& type) {
    switch (type.kind) {
    case TypeKind::Class: return IsPlain(*type.classInfo);
    case TypeKind::Array: return IsPlain(*type.element);
    case TypeKind::Floats:
    case TypeKind::Color:
    case TypeKind::Enum: return true;
    // Relies on the order of TypeKind: Bool to Float64 come first, as in the builtins of
    // DeclareSchemaType. A new kind placed before Float64 would count as plain and shift that
    // table.
    default: return type.kind <= TypeKind::Float64;
    }
}

// FillRecord and ResolveFieldTypes both go by this, and their positions match only as long as they
// do.
bool IsInRecords(const FieldInfo& field) {
    return !field.property && !IsMarked(field.options.metadata, "not_in_schema"); // properties have no place
}

void FillRecord(const ClassInfo& declaration, ClassRecord& record) {
    for (const FieldInfo& field : declaration.fields) {
        if (!IsInRecords(field)) continue;
        // The type stays null until ResolveFieldTypes, since declaring it takes a scope that isn't
        // at hand here. Each field has a MetadataList of its own, in a deque that leaves the
        // earlier lists in place.
        record.fields.push_back(
            {field.name, nullptr, int32_t(field.offset), DescribeField(field, record.metadata.emplace_back())});
    }
    // The host doesn't know the classes of reflection itself.
    if (declaration.base && !std::string_view(declaration.base->Name()).starts_with("Reflection::")) {
        // Finds the offset of the base without an object. The made-up address must not be null,
        // because null cast to a base stays null, and it is a multiple of the alignment: 8 gives
        // 2048, and if ToBase answers 2064, the offset is 16.
        char* anyObject = reinterpret_cast<char*>(uintptr_t(declaration.alignment) << 8);
        char* basePart = static_cast<char*>(declaration.operate(ClassOperation::ToBase, anyObject));
        record.bases.push_back({uint32_t(basePart - anyObject), &GetSchemaClassInfo(*declaration.base)});
    }
    CSchemaClassInfo& info = record.info;
    info.m_pName = declaration.Name();
    info.m_nSize = int32_t(declaration.size);
    info.m_nAlignment = declaration.isAbstract ? 255 : uint8_t(declaration.alignment);
    // Handed over only now that the lists are complete, since a vector may move its elements when
    // it grows.
    info.m_Fields = record.fields;
    info.m_Bases = record.bases;
    info.m_Metadata = DescribeClass(declaration, record.metadata.emplace_back());
    info.m_pOperate = &OperateOnDeclaredClass;
    info.m_pDeclaration = &declaration;
    info.m_nFlags = SCHEMA_CLASS_ANY_ALIGNMENT; // declared classes are created with `new`, which keeps to all of them
    info.m_nFlags |= declaration.isAbstract ? SCHEMA_CLASS_ABSTRACT : SCHEMA_CLASS_CREATABLE;
    if (declaration.isPolymorphic) info.m_nFlags |= SCHEMA_CLASS_VIRTUAL;
    if (IsPlain(declaration)) info.m_nFlags |= SCHEMA_CLASS_PLAIN;
}

} // namespace

CSchemaClassInfo& GetSchemaClassInfo(const ClassInfo& declaration) {
    Records& records = GetRecords();
    std::lock_guard lock(records.mutex);
    auto [found, isNew] = records.classes.try_emplace(&declaration);
    ClassRecord& record = found->second; // stays where it is when others are added
    if (isNew) FillRecord(declaration, record);
    return record.info;
}

CSchemaEnumInfo& GetSchemaEnumInfo(const EnumInfo& declaration) {
    Records& records = GetRecords();
    std::lock_guard lock(records.mutex);
    auto [found, isNew] = records.enums.try_emplace(&declaration);
    EnumRecord& record = found->second;
    if (!isNew) return record.info;
    for (const EnumRow& row : declaration.rows) {
        MetadataList& list = record.metadata.emplace_back();
        list.AddText("MPropertyFriendlyName", row.label);
        list.AddText("MPropertyDescription", row.help);
        if (row.suppressed) list.Add("MPropertySuppressEnumerator");
        record.enumerators.push_back({row.name, row.value, list.entries});
    }
    record.info.m_pName = declaration.Name();
    record.info.m_nSize = declaration.size;
    record.info.m_Enumerators = record.enumerators;
    return record.info;
}

// Goes through the declaration in step with the record: with a field, a property and another
// field, the second field is at i = 1, not 2. Needs a record already filled by GetSchemaClassInfo.
void ResolveFieldTypes(CSchemaClassInfo& info, ISchemaSystemTypeScope& scope) {
    size_t i = 0;
    for (const FieldInfo& field : info.m_pDeclaration->fields)
        if (IsInRecords(field)) info.m_Fields[i++].m_pType = DeclareSchemaType(*field.type, scope);
}

void DescribeStaticMembers(std::span<const StaticMember> members, ISchemaSystemTypeScope& scope) {
    Records& records = GetRecords();
    std::lock_guard lock(records.mutex);
    for (const StaticMember& member : members) {
        // Comes first because it creates the record that at() below needs; at() throws when there
        // is none.
        CSchemaClassInfo& info = GetSchemaClassInfo(*member.owner);
        std::vector<SchemaStaticField_t>& fields = records.classes.at(member.owner).staticFields;
        // The address of the value identifies a member. Describing the same members again replaces
        // their entries instead of adding them twice.
        std::erase_if(fields, [&](const SchemaStaticField_t& field) { return field.m_pValue == member.value; });
        fields.push_back({member.name, DeclareSchemaType(*member.type, scope), member.value});
        info.m_StaticFields = fields;
    }
}

// Works from the inside out: element types are declared first and go into the type around them.
// Classes and enums are passed by name only, so a class that holds pointers to itself doesn't lead
// to endless recursion.
const CSchemaType* DeclareSchemaType(const TypeInfo& type, ISchemaSystemTypeScope& scope) {
    constexpr int builtins[] = {// in the order of TypeKind
                                SCHEMA_BUILTIN_BOOL,
                                SCHEMA_BUILTIN_INT8,
                                SCHEMA_BUILTIN_INT16,
                                SCHEMA_BUILTIN_INT32,
                                SCHEMA_BUILTIN_INT64,
                                SCHEMA_BUILTIN_UINT8,
                                SCHEMA_BUILTIN_UINT16,
                                SCHEMA_BUILTIN_UINT32,
                                SCHEMA_BUILTIN_UINT64,
                                SCHEMA_BUILTIN_FLOAT32,
                                SCHEMA_BUILTIN_FLOAT64};
    int size = int(type.size), alignment = int(type.alignment);
    switch (type.kind) {
    case TypeKind::Enum: return scope.DeclareEnum(type.enumInfo->Name());
    case TypeKind::Class: return scope.DeclareClass(type.classInfo->Name());
    case TypeKind::Pointer: return scope.GetPointerType(scope.DeclareClass(type.classInfo->Name()));
    case TypeKind::Vector: {
        const CSchemaType* element = DeclareSchemaType(*type.element, scope);
        return scope.DeclareCollectionType(
            "CUtlVector", size, alignment, int(type.element->size), element, type.vector);
    }
    case TypeKind::Array:
        return scope.GetFixedArrayType(
            DeclareSchemaType(*type.element, scope), int(type.count), int(type.element->size), alignment);
    case TypeKind::Map: {
        // The name is put together from the host's names of both parts: types named Key and Item
        // give "CUtlHashtable< Key, Item >".
        std::string name = "CUtlHashtable< " + DeclareSchemaType(*type.key, scope)->name + ", " +
                           DeclareSchemaType(*type.element, scope)->name + " >";
        return scope.DeclareAtomicType(name.c_str(), size, alignment);
    }
    case TypeKind::Custom: // the host may know it as a pointer, a class without members, or a template over another
                           // class
        if (type.element) return scope.GetPointerType(DeclareSchemaType(*type.element, scope));
        if (type.classInfo) {
            const CSchemaType* declared = scope.DeclareClass(type.classInfo->Name());
            const bool isTemplate = type.name && std::string_view(type.name) != type.classInfo->Name();
            return isTemplate ? scope.DeclareAtomicType(type.name, size, alignment, declared) : declared;
        }
        [[fallthrough]];
    case TypeKind::Text:
    case TypeKind::Floats:
    case TypeKind::Color: return scope.DeclareAtomicType(type.name, size, alignment);
    case TypeKind::Resource: {
        // "CStrongHandle< InfoForResourceTypeCModel >" is a template over a class.
        const std::string_view name = type.name, begin = "< ", end = " >";
        // In this name the bracket is at 13, so the argument starts at 15, and cutting the two
        // characters of " >" leaves InfoForResourceTypeCModel. A name without this form is
        // declared without a class.
        const size_t bracket = name.find(begin);
        const CSchemaType* resource = nullptr;
        if (bracket != name.npos && name.ends_with(end)) {
            const std::string_view argument = name.substr(bracket + begin.size());
            resource = scope.DeclareClass(std::string(argument.substr(0, argument.size() - end.size())).c_str());
        }
        return scope.DeclareAtomicType(type.name, size, alignment, resource);
    }
    // A builtin with a name is declared as char whatever its kind; without one the kind is the
    // index, from 0 for Bool to 10 for Float64.
    default: return scope.GetBuiltinType(type.name ? SCHEMA_BUILTIN_CHAR : builtins[size_t(type.kind)]);
    }
}
