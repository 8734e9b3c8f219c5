/*
 * Implements the queries and object operations on the schema records of classes and enumerations.
 * Work on instances goes through the class's m_pOperate function, and a missing function or a null
 * result ends in ReportClassError. Questions about inheritance recurse through m_Bases, whereas
 * the field iterator flattens the hierarchy into a list first and then walks it. Metadata and
 * enumerators are found by linear search, and the first match wins.
 */
#include "schemalib/classinfo.h"

#include "morv0/fatal.h"

#include <algorithm>
#include <cstring>

// --- Metadata -------------------------------------------------------------------------------------------

static const SchemaMetadataEntry_t* FindEntry(SchemaMetadata_t metadata, const char* name) {
    auto found = std::ranges::find_if(metadata, [&](auto& entry) { return strcmp(entry.m_pName, name) == 0; });
    return found == metadata.end() ? nullptr : &*found;
}

bool HasSchemaMetadata(SchemaMetadata_t metadata, const char* name) { return FindEntry(metadata, name); }

// Null can mean that the entry is missing or that it stands alone without a value;
// HasSchemaMetadata tells the two apart.
const void* FindSchemaMetadataValue(SchemaMetadata_t metadata, const char* name) {
    const SchemaMetadataEntry_t* entry = FindEntry(metadata, name);
    return entry ? entry->m_pValue : nullptr;
}

// --- Classes --------------------------------------------------------------------------------------------

void CSchemaClassInfo::CheckAllocation() const {
    if (!m_pOperate) ReportClassError("Cannot allocate abstract class");
    // Only a size that is a multiple of 16 is taken to get 16-byte alignment. A class of 48 bytes
    // may thus need an alignment of 16, while one of 24 bytes may need at most 8, unless its flags
    // allow any alignment.
    int guaranteed = m_nSize % 16 == 0 ? 16 : 8;
    if (m_nAlignment > guaranteed && !(m_nFlags & SCHEMA_CLASS_ANY_ALIGNMENT))
        ReportClassError("Not safe to 'new' this class due to alignment requirements");
}

void* CSchemaClassInfo::AllocateInstance() const {
    CheckAllocation();
    void* instance = m_pOperate(*this, SchemaClassOperation::Allocate, nullptr, nullptr);
    // Having a function isn't enough: it may still answer null for this operation.
    if (!instance) ReportClassError("Cannot allocate abstract class");
    return instance;
}

void* CSchemaClassInfo::CopyInstance(const void* source) const {
    void* copy = AllocateInstance();
    if (!m_pOperate(*this, SchemaClassOperation::Copy, copy, source)) ReportClassError("Cannot copy abstract class");
    return copy;
}

void* CSchemaClassInfo::ConstructInstance(void* memory) const {
    void* instance = m_pOperate ? m_pOperate(*this, SchemaClassOperation::Construct, memory, nullptr) : nullptr;
    if (!instance) ReportClassError("Cannot construct abstract class");
    return instance;
}

void* CSchemaClassInfo::DestructInstance(void* instance) const {
    // Here the returned pointer only signals success; null means that the class can't do it.
    void* result = m_pOperate ? m_pOperate(*this, SchemaClassOperation::Destruct, instance, nullptr) : nullptr;
    if (!result) ReportClassError("Cannot destruct abstract class");
    return result;
}

const CSchemaClassInfo* CSchemaClassInfo::DeduceClass(const void* instance) const {
    // For Deduce the function returns a class record, not an instance, hence the cast below. The
    // const_cast is there because all operations share one signature.
    void* result =
        m_pOperate ? m_pOperate(*this, SchemaClassOperation::Deduce, const_cast<void*>(instance), nullptr) : nullptr;
    if (!result) ReportClassError("Cannot deduce for class");
    return static_cast<const CSchemaClassInfo*>(result);
}

// Must not return: the callers go on to use the result they have just found to be null.
void CSchemaClassInfo::ReportClassError(const char* message) const {
    Plat_FatalErrorFunc("%s: %s\n", message, m_pName);
}

bool CSchemaClassInfo::IsBaseAtZeroOffset(const CSchemaClassInfo* base) const {
    if (this == base) return true;
    // Every step down must be a first base at offset 0. A base that comes second, or a first one
    // at offset 8, ends the search with false, since a pointer to it would need adjusting.
    return !m_Bases.empty() && m_Bases[0].m_nOffset == 0 && m_Bases[0].m_pClass &&
           m_Bases[0].m_pClass->IsBaseAtZeroOffset(base);
}

// Follows the same path as IsBaseAtZeroOffset but ignores offsets, so a true result doesn't allow
// reusing the pointer unchanged.
bool CSchemaClassInfo::InheritsThroughFirstBases(const CSchemaClassInfo* base) const {
    if (this == base) return true;
    return !m_Bases.empty() && m_Bases[0].m_pClass && m_Bases[0].m_pClass->InheritsThroughFirstBases(base);
}

bool CSchemaClassInfo::HasMetadataInHierarchy(const char* name, int mode, const CSchemaClassInfo* exclude) const {
    // Compared only with the class the search starts from; if it matches, its bases aren't
    // searched either.
    if (this == exclude) return false;
    if (HasSchemaMetadata(m_Metadata, name)) return true;
    // The minimum keeps first() within the span for classes without bases.
    size_t searched = mode == 0 ? 0 : mode == 1 ? std::min<size_t>(1, m_Bases.size()) : m_Bases.size();
    return std::ranges::any_of(m_Bases.first(searched),
                               [&](auto& base) { return base.m_pClass->HasMetadataInHierarchy(name, mode); });
}

// --- Fields ---------------------------------------------------------------------------------------------

CSchemaClassFieldIterator::CSchemaClassFieldIterator(const CSchemaClassInfo* info, int mode) {
    if (mode == 0)
        m_Entries.push_back({info, 0});
    else
        AddEntries(info, 0, mode == 2 || mode == 4, mode >= 3);
    // The first class may have no fields of its own, so the iterator has to move to a real field
    // before anyone reads it.
    SkipEmptyEntries();
}

// Offsets add up on the way down, so each entry holds the distance from the start of the walked
// class. Take C with bases A at 0 and B at 16: mode 2 lists C, A, B, mode 4 lists A, B, C, and
// mode 3 just A, C.
void CSchemaClassFieldIterator::AddEntries(const CSchemaClassInfo* info, uint32_t offset, bool allBases,
                                           bool basesFirst) {
    if (!basesFirst) m_Entries.push_back({info, offset});
    for (const SchemaBaseClass_t& base :
         info->m_Bases.first(allBases ? info->m_Bases.size() : std::min<size_t>(1, info->m_Bases.size())))
        AddEntries(base.m_pClass, offset + base.m_nOffset, allBases, basesFirst);
    if (basesFirst) m_Entries.push_back({info, offset});
}

void CSchemaClassFieldIterator::SkipEmptyEntries() {
    // Moves on past classes whose fields are used up or that have none. Afterwards the position is
    // either a real field or the end, which is what lets GetField check IsValid alone.
    while (IsValid() && m_nField >= m_Entries[m_nEntry].info->m_Fields.size()) {
        ++m_nEntry;
        m_nField = 0;
    }
}

void CSchemaClassFieldIterator::Advance() {
    ++m_nField;
    SkipEmptyEntries();
}

const SchemaClassField_t* CSchemaClassFieldIterator::GetField() const {
    return IsValid() ? &m_Entries[m_nEntry].info->m_Fields[m_nField] : nullptr;
}

const CSchemaType* CSchemaClassFieldIterator::GetFieldType() const {
    const SchemaClassField_t* field = GetField();
    return field ? field->m_pType : nullptr;
}

void* CSchemaClassFieldIterator::GetFieldAddress(void* instance) const {
    // Call it only while IsValid holds, and pass an object of the class the walk began with, not
    // one of its bases. For a base at 16, its field at 4 lies 20 bytes into the object.
    return static_cast<char*>(instance) + m_Entries[m_nEntry].offset + GetField()->m_nOffset;
}

// --- Enumerations ---------------------------------------------------------------------------------------

const SchemaEnumerator_t* CSchemaEnumInfo::FindEnumeratorByName(const char* name) const {
    return FindEnumeratorByNameRange(name, name + strlen(name));
}

// The text needn't end in a null, so a name can be looked up inside a longer text.
const SchemaEnumerator_t* CSchemaEnumInfo::FindEnumeratorByNameRange(const char* begin, const char* end) const {
    std::string_view name(begin, end - begin);
    auto found = std::ranges::find(m_Enumerators, name, &SchemaEnumerator_t::m_pName);
    return found == m_Enumerators.end() ? nullptr : &*found;
}

const SchemaEnumerator_t* CSchemaEnumInfo::FindEnumeratorByValue(int64_t value) const {
    auto found = std::ranges::find(m_Enumerators, value, &SchemaEnumerator_t::m_nValue);
    return found == m_Enumerators.end() ? nullptr : &*found;
}

void GetSchemaEnumeratorNames(const CSchemaEnumInfo* info, bool skipSuppressed, CUtlVector<CUtlString>* names,
                              CUtlVector<CUtlString>* friendlyNames, CUtlVector<CUtlString>* descriptions) {
    // Cleared before the null check, so that a missing enumeration gives empty lists instead of
    // leaving old entries.
    for (auto* output : {names, friendlyNames, descriptions})
        if (output) output->clear();
    if (!info) return;
    for (const SchemaEnumerator_t& row : info->m_Enumerators) {
        // A suppressed enumerator is left out of every list at once, so the same index means the
        // same enumerator in all of them.
        if (skipSuppressed && HasSchemaMetadata(row.m_Metadata, "MPropertySuppressEnumerator")) continue;
        auto text = [&](const char* name, const char* otherwise) {
            const void* value = FindSchemaMetadataValue(row.m_Metadata, name);
            // A text is stored as a pointer to a const char*, hence the extra dereference. An
            // entry without a value falls back just like a missing one.
            return value ? *static_cast<const char* const*>(value) : otherwise;
        };
        if (names) names->push_back(row.m_pName);
        if (friendlyNames) friendlyNames->push_back(text("MPropertyFriendlyName", row.m_pName));
        if (descriptions) descriptions->push_back(text("MPropertyDescription", ""));
    }
}
