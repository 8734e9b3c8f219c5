/*
 * Gives types their names and rules, and reads, sets, converts, copies, compares and frees the
 * content of single values and whole trees. The storage kind of a value tells which field of its
 * eight data bytes is in use, and reading and freeing both go by it. The setters replace content
 * through Reset, which frees the old, so copied texts and blobs are complete before that call.
 * Memory and child values come from the value's context or from the heap, so content changes hands
 * without a copy only between values of the same context.
 */
#include "morv0/buffer.h"
#include "morv0/keyvalues3_storage.h"
#include "morv0/parse.h"

#include <cmath>

// Head of a block whose bytes follow directly: 100 bytes take 8 + 100 = 108. FreeMemory needs the
// size to give the block back.
struct KeyValues3::Blob {
    uint64_t size;
    uint8_t* Bytes() { return reinterpret_cast<uint8_t*>(this + 1); }
};

// --- Types --------------------------------------------------------------------------------------------------

namespace {

struct BasicTypeRow {
    const char* name;
    KV3SpecificType usual;
};
// Indexed by KV3BasicType, so the rows must keep the order of the enum. Each usual type leads back
// to its basic type in kSpecificTypes: int gives Int64, whose row says Int.
constexpr BasicTypeRow kBasicTypes[] = {
    {"invalid", KV3SpecificType::Invalid},
    {"null", KV3SpecificType::Null},
    {"bool", KV3SpecificType::Bool8},
    {"int", KV3SpecificType::Int64},
    {"uint", KV3SpecificType::UInt64},
    {"double", KV3SpecificType::Float64},
    {"string", KV3SpecificType::String},
    {"binary_blob", KV3SpecificType::BinaryBlob},
    {"array", KV3SpecificType::Array},
    {"table", KV3SpecificType::Table},
};

struct SpecificTypeRow {
    const char* name;
    KV3BasicType basic;
};
// Indexed by KV3SpecificType. The assertion below catches a missing or extra row, but not two rows
// in the wrong order.
constexpr SpecificTypeRow kSpecificTypes[] = {
    {"invalid", KV3BasicType::Invalid},
    {"resource", KV3BasicType::String},
    {"resource_name", KV3BasicType::String},
    {"orrelane", KV3BasicType::String},
    {"soundevent", KV3BasicType::String},
    {"subclass", KV3BasicType::Table},
    {"unspecified", KV3BasicType::Invalid},
    {"null", KV3BasicType::Null},
    {"binary_blob", KV3BasicType::BinaryBlob},
    {"array", KV3BasicType::Array},
    {"table", KV3BasicType::Table},
    {"bool8", KV3BasicType::Bool},
    {"char8", KV3BasicType::Int},
    {"uchar32", KV3BasicType::UInt},
    {"int8", KV3BasicType::Int},
    {"uint8", KV3BasicType::UInt},
    {"int16", KV3BasicType::Int},
    {"uint16", KV3BasicType::UInt},
    {"int32", KV3BasicType::Int},
    {"uint32", KV3BasicType::UInt},
    {"int64", KV3BasicType::Int},
    {"uint64", KV3BasicType::UInt},
    {"float32", KV3BasicType::Double},
    {"float64", KV3BasicType::Double},
    {"string", KV3BasicType::String},
    {"pointer", KV3BasicType::UInt},
    {"color32", KV3BasicType::Array},
    {"vector", KV3BasicType::Array},
    {"vector2d", KV3BasicType::Array},
    {"vector4d", KV3BasicType::Array},
    {"rotation_vector", KV3BasicType::Array},
    {"quaternion", KV3BasicType::Array},
    {"qangle", KV3BasicType::Array},
    {"matrix3x4", KV3BasicType::Array},
    {"transform", KV3BasicType::Array},
    {"string_token", KV3BasicType::UInt},
    {"ehandle", KV3BasicType::UInt},
};
static_assert(std::size(kSpecificTypes) == size_t(KV3SpecificType::Count));

} // namespace

const char* KeyValues3::GetBasicTypeName(KV3BasicType type) {
    // The enum can hold any byte, so the bound is checked before the lookup: 10 and above give the
    // placeholder.
    return size_t(type) < std::size(kBasicTypes) ? kBasicTypes[size_t(type)].name : "<unknown>";
}

const char* KeyValues3::GetSpecificTypeName(KV3SpecificType specific) {
    return specific < KV3SpecificType::Count ? kSpecificTypes[size_t(specific)].name : "<unknown>";
}

KV3SpecificType KeyValues3::GetDefaultSpecificType(KV3BasicType type) {
    return size_t(type) < std::size(kBasicTypes) ? kBasicTypes[size_t(type)].usual : KV3SpecificType::Invalid;
}

bool KeyValues3::ValidateSpecificType(KV3BasicType type, KV3SpecificType specific, CUtlString* error) {
    CUtlString reason;
    // Unspecified is tested first because it has a row of its own and would otherwise pass with
    // the basic type Invalid.
    if (specific == KV3SpecificType::Unspecified) {
        reason = "KV3 instances cannot be set to an unspecified specific type";
    } else if (specific >= KV3SpecificType::Count) {
        reason.Format("Unknown KV3 specific type %u", unsigned(specific));
    } else if (kSpecificTypes[size_t(specific)].basic != type) {
        // Vector with Int ends up here: its row says Array, so the message names vector, int and
        // array.
        reason.Format("Invalid use of KV3 specific type %s with basic type %s, must be basic type %s",
                      GetSpecificTypeName(specific),
                      GetBasicTypeName(type),
                      GetBasicTypeName(kSpecificTypes[size_t(specific)].basic));
    } else {
        return true;
    }
    // Reached only on failure; on success `error` keeps what it had.
    if (error) *error = reason;
    return false;
}

// --- Content ------------------------------------------------------------------------------------------------

KeyValues3::KeyValues3(KV3BasicType type, KV3SpecificType specific) {
    if (type != KV3BasicType::Null || specific != KV3SpecificType::Unspecified) SetType(type, specific);
}

// The new value stands by itself, so its memory and children come from the heap even when `other`
// lies in a context.
KeyValues3::KeyValues3(const KeyValues3& other) { CopyFrom(other); }

KeyValues3::KeyValues3(KeyValues3&& other) noexcept { *this = std::move(other); }

// A block must be freed where it was allocated, so content is taken over only when both values
// have the same context or none. Only then is `other` left null; after a copy it keeps its
// content.
KeyValues3& KeyValues3::operator=(KeyValues3&& other) noexcept {
    if (GetContext() != other.GetContext() || IsArray() || IsTable()) { // the other may be a part of this value
        CopyFrom(other);
    } else if (this != &other) {
        TakeContent(other);
    }
    return *this;
}

// The block must go back through Free with the same context and the same size: the context's
// memory is told the size, the heap isn't.
void* KeyValues3::Allocate(size_t size) const {
    CKeyValues3Context* context = GetContext();
    return context ? context->m_pStorage->memory.Allocate(size) : ::operator new(size);
}

void KeyValues3::Free(void* block, size_t size) const {
    CKeyValues3Context* context = GetContext();
    context ? context->m_pStorage->memory.Free(block, size) : ::operator delete(block);
}

KeyValues3* KeyValues3::NewValue() const {
    CKeyValues3Context* context = GetContext();
    return context ? context->AllocValue() : new KeyValues3;
}

void KeyValues3::DeleteValue(KeyValues3* value) const {
    CKeyValues3Context* context = GetContext();
    context ? context->FreeValue(value) : delete value;
}

// Leaves the fields stale, so the caller must overwrite them, as Reset does, or let the value die.
// The sizes are worked out anew and must equal those allocated. External texts and numbers kept
// inside the value reach the default, as there is nothing to free.
void KeyValues3::FreeMemory() {
    switch (m_storage) {
    // The length gives the allocated size because SetString cuts a text at its first zero byte.
    case Storage::HeapText: Free(m_text, std::strlen(m_text) + 1); break;
    case Storage::Blob:
    case Storage::BlobFromFile:
        if (m_blob) Free(m_blob, sizeof(Blob) + m_blob->size);
        break;
    case Storage::Floats:
    case Storage::Doubles:
    case Storage::Int16s:
    case Storage::Int32s: Free(m_packed, m_packedCount * PackedElementSize(m_storage)); break;
    case Storage::Array:
        if (!m_array) break;
        // The pointers to the elements lie in the block, so the elements go first. The block is
        // measured by its capacity, which may exceed the count.
        for (int i = m_array->count; i-- > 0;) DeleteValue(m_array->Elements()[i]);
        Free(m_array, KV3Array::Bytes(m_array->capacity));
        break;
    case Storage::Table:
        if (m_table) FreeTable();
        break;
    default: break;
    }
}

// Needs two different values with the same context. An annotation isn't moved along; CopyFrom sees
// to that.
void KeyValues3::TakeContent(KeyValues3& other) {
    Reset(other.m_storage, other.m_specific);
    m_flags = other.m_flags;
    m_packedCount = other.m_packedCount;
    m_uint = other.m_uint;
    // Without this, the Reset of `other` would free the memory that now belongs to this value.
    other.m_storage = Storage::Null;
    other.Reset(Storage::Null, KV3SpecificType::Null);
}

// Stores the pair of types unchecked; ValidateSpecificType is there to test it.
KV3SpecificType KeyValues3::SetType(KV3BasicType type, KV3SpecificType specific) {
    if (specific == KV3SpecificType::Unspecified) specific = GetDefaultSpecificType(type);
    // The plain cast would make a text HeapText with a null pointer, and FreeMemory would call
    // strlen on it. An empty inline text needs no memory.
    Storage storage = type == KV3BasicType::String ? Storage::InlineText : Storage(type);
    bool keeps = storage == m_storage && (type == KV3BasicType::Array || type == KV3BasicType::Table);
    if (keeps)
        m_specific = specific;
    else
        Reset(storage, specific);
    return specific;
}

void KeyValues3::ConvertTo(KV3BasicType type, KV3SpecificType specific) {
    if (specific == KV3SpecificType::Unspecified) specific = GetDefaultSpecificType(type);
    if (type == GetType()) {
        m_specific = specific;
        return;
    }
    // The getter reads the old content before the setter clears it: the double 2.9 becomes the int
    // 2. Types not listed start out empty, so a number turned into a text gives "".
    switch (type) {
    case KV3BasicType::Bool: SetBool(GetBool()); break;
    case KV3BasicType::Int: SetInt(GetInt64()); break;
    case KV3BasicType::UInt: SetUInt(specific == KV3SpecificType::Pointer ? 0 : GetUInt64()); break;
    case KV3BasicType::Double: SetDouble(GetDouble()); break;
    default: SetType(type); break;
    }
    // The setters above store a default specific type, so the wanted one has to come last.
    m_specific = specific;
}

// --- Bools and numbers --------------------------------------------------------------------------------------

bool KeyValues3::GetBool() const {
    switch (GetType()) {
    case KV3BasicType::Bool: return m_bool;
    case KV3BasicType::String: return K_StringToBool(GetString(), false);
    // A double loses its fraction first, so 0.5 is false and 1.5 is true.
    default: return GetInt64() != 0;
    }
}

int32_t KeyValues3::GetInt() const {
    // A double is cut straight to 32 bits: by way of GetInt64, 3e9 would wrap to -1294967296. The
    // integer 3000000000 does wrap to that, as its low 32 bits are kept.
    if (GetType() == KV3BasicType::Double) return TruncateTo<int32_t>(m_double);
    return int32_t(GetInt64());
}

int64_t KeyValues3::GetInt64() const {
    switch (GetType()) {
    case KV3BasicType::Bool: return m_bool;
    case KV3BasicType::Int: return m_int;
    // The same eight bytes read as signed: 2^64 - 1 gives -1, which GetUInt64 turns back into 2^64
    // - 1.
    case KV3BasicType::UInt: return m_specific == KV3SpecificType::Pointer ? 0 : m_int;
    case KV3BasicType::Double: return TruncateTo<int64_t>(m_double);
    case KV3BasicType::String: return K_StringToInt64(GetString(), 0);
    default: return 0;
    }
}

uint64_t KeyValues3::GetUInt64() const {
    switch (GetType()) {
    case KV3BasicType::Double: return TruncateTo<uint64_t>(m_double);
    case KV3BasicType::String: return K_StringToUint64(GetString(), 0);
    default: return GetInt64();
    }
}

double KeyValues3::GetDouble() const {
    switch (GetType()) {
    case KV3BasicType::Double: return m_double;
    // Through GetInt64, numbers from 2^63 up would come out negative.
    case KV3BasicType::UInt: return double(GetUInt64());
    case KV3BasicType::String: return K_StringToFloat64(GetString(), 0);
    default: return double(GetInt64());
    }
}

// A text is parsed as a float at once, since going through a double could round it twice.
float KeyValues3::GetFloat() const { return IsString() ? K_StringToFloat32(GetString(), 0) : float(GetDouble()); }

// --- Texts and bytes ----------------------------------------------------------------------------------------

const char* KeyValues3::GetString(const char* defaultValue) const {
    // The result may point into the value itself or into its memory, so it holds only until the
    // content changes.
    switch (m_storage) {
    case Storage::InlineText: return m_inline;
    case Storage::HeapText:
    case Storage::ExternalText: return m_text;
    default: return defaultValue;
    }
}

void KeyValues3::SetString(TextView text, KV3SpecificType specific) {
    std::string_view kept = text.substr(0, text.find('\0'));
    // Seven characters and the final zero fill the eight bytes of the value; an eighth character
    // needs a block.
    if (kept.size() < sizeof(m_inline)) {
        char copy[sizeof(m_inline)] = {}; // the text may be this value's own
        kept.copy(copy, kept.size());
        Reset(Storage::InlineText, specific);
        std::memcpy(m_inline, copy, sizeof(copy));
    } else {
        // Allocated and filled before Reset, which may free the very memory that `text` points to.
        char* copy = static_cast<char*>(Allocate(kept.size() + 1));
        kept.copy(copy, kept.size());
        copy[kept.size()] = 0;
        Reset(Storage::HeapText, specific);
        m_text = copy;
    }
}

void KeyValues3::SetStringExternal(const char* text, KV3SpecificType specific) {
    // Short texts are copied into the value, which costs no memory and frees the caller from
    // keeping them.
    if (!text || std::strlen(text) < sizeof(m_inline)) return SetString(text, specific);
    Reset(Storage::ExternalText, specific);
    m_externalText = text;
}

const uint8_t* KeyValues3::GetBinaryBlob() const {
    return GetType() == KV3BasicType::BinaryBlob && m_blob ? m_blob->Bytes() : nullptr;
}

uint64_t KeyValues3::GetBinaryBlobSize() const {
    return GetType() == KV3BasicType::BinaryBlob && m_blob ? m_blob->size : 0;
}

void KeyValues3::SetBinaryBlob(const void* bytes, uint64_t size) {
    // Stays null for size 0, where no block is made. `bytes` may be this value's own, so the copy
    // is finished before Reset.
    Blob* blob = nullptr;
    if (size) {
        blob = new (Allocate(sizeof(Blob) + size)) Blob{size};
        std::memcpy(blob->Bytes(), bytes, size);
    }
    Reset(Storage::Blob, KV3SpecificType::BinaryBlob);
    m_blob = blob;
}

bool KeyValues3::TakeBinaryBlob(CUtlBinaryBlock* out) {
    // SetBinaryBlob stores the plain kind, so a copy of a blob from a file is refused here.
    if (m_storage != Storage::BlobFromFile) return false;
    out->Set(GetBinaryBlob(), GetBinaryBlobSize());
    SetToNull();
    return true;
}

// --- Whole trees --------------------------------------------------------------------------------------------

void KeyValues3::CopyFrom(const KeyValues3& source) {
    if (this == &source) return;
    // Two values without children can't lie inside one another, so their content is copied
    // directly.
    bool container = IsArray() || IsTable() || source.IsArray() || source.IsTable();
    if (!container) {
        CopyContent(source);
        return;
    }
    // One of the two may lie inside the other: the copy is complete before anything is freed.
    KeyValues3* copy = NewValue();
    copy->CopyContent(source);
    TakeContent(*copy);
    // `source` may be gone by now, freed with the old content. The annotation is therefore read
    // from the copy, where TakeContent has left it.
    if (copy->GetAnnotation()) *GetAnnotationForWrite() = *copy->GetAnnotation();
    DeleteValue(copy);
}

// Works depth first. For an array or table, `source` must lie outside this value, because the old
// content is freed before the children are read.
void KeyValues3::CopyContent(const KeyValues3& source) {
    switch (source.m_storage) {
    case Storage::HeapText:
    case Storage::ExternalText: SetString(source.m_text, source.m_specific); break;
    case Storage::Blob:
    case Storage::BlobFromFile: SetBinaryBlob(source.GetBinaryBlob(), source.GetBinaryBlobSize()); break;
    case Storage::Floats:
    case Storage::Doubles:
    case Storage::Int16s:
    case Storage::Int32s:
        SetPackedBytes(source.m_storage, source.m_packed, source.m_packedCount, source.m_specific);
        break;
    case Storage::Array: {
        int count = source.GetArrayElementCount();
        Reset(Storage::Array, source.m_specific);
        ReserveElements(count);
        for (int i = 0; i < count; ++i) ArrayAddToTail()->CopyContent(*source.GetArrayElement(i));
        break;
    }
    case Storage::Table: {
        int count = source.GetMemberCount();
        SetToEmptyTableReserved(count);
        for (int i = 0; i < count; ++i)
            AppendMember(source.GetMemberNameWithHash(i))->CopyContent(*source.GetMember(i));
        // An empty table has a null m_table, hence the test.
        if (count) m_table->names->sameHashes = source.m_table->names->sameHashes;
        break;
    }
    // Inline texts and numbers packed into the value come here too; for the numbers, m_packedCount
    // tells how many there are.
    default: // the data word is the value
        uint64_t data = source.m_uint;
        Reset(source.m_storage, source.m_specific);
        m_packedCount = source.m_packedCount;
        m_uint = data;
        break;
    }
    // SetBinaryBlob and SetToEmptyTableReserved aren't given the source's specific type, so it is
    // stored here for all kinds.
    m_specific = source.m_specific;
    m_flags = source.m_flags;
    if (source.GetAnnotation() && HasAnnotation()) *GetAnnotationForWrite() = *source.GetAnnotation();
}

namespace {

// Types by which files find what they refer to: a plain text is not the same as a reference.
bool IsReference(KV3SpecificType specific) {
    // Goes by position in the enum, so these five must stay side by side.
    return specific >= KV3SpecificType::Resource && specific <= KV3SpecificType::SubClass;
}

bool AreDoublesEqual(double a, double b) {
    // The tolerance is absolute: 0 and 5e-8 are equal. Equal infinities differ by NaN, which fails
    // this test, so the next line compares them directly.
    if (std::abs(a - b) <= double(1e-7f)) return true;
    if (std::isinf(a)) return a == b;
    return std::isnan(a) && std::isnan(b);
}

} // namespace

bool KeyValues3::IsEqual(const KeyValues3& other) const {
    KV3BasicType type = GetType();
    if (type != other.GetType()) {
        auto isInteger = [](KV3BasicType t) { return t == KV3BasicType::Int || t == KV3BasicType::UInt; };
        // Specific types and flags don't count between signed and unsigned. An int and a double
        // are unequal even when both are 5.
        return isInteger(type) && isInteger(other.GetType()) && GetInt64() == other.GetInt64();
    }
    // Other specific types don't matter: 5 as Int32 equals 5 as Int64, but a text as Resource
    // differs from the same text as String.
    if (m_specific != other.m_specific && (IsReference(m_specific) || IsReference(other.m_specific))) return false;
    if (m_flags != other.m_flags) return false;

    switch (type) {
    case KV3BasicType::Bool: return m_bool == other.m_bool;
    case KV3BasicType::Int:
    case KV3BasicType::UInt: return m_uint == other.m_uint;
    case KV3BasicType::Double: return AreDoublesEqual(m_double, other.m_double);
    case KV3BasicType::String: return std::strcmp(GetString(), other.GetString()) == 0;
    case KV3BasicType::BinaryBlob:
        return std::ranges::equal(std::span(GetBinaryBlob(), GetBinaryBlobSize()),
                                  std::span(other.GetBinaryBlob(), other.GetBinaryBlobSize()));
    case KV3BasicType::Array: {
        int count = GetArrayElementCount();
        if (count != other.GetArrayElementCount()) return false;
        // The same storage kind and count mean blocks of the same size. Arrays packed differently,
        // such as Int16s and Int32s, are compared by element below.
        if (IsPacked() && m_storage == other.m_storage)
            return std::memcmp(PackedBytes(), other.PackedBytes(), count * PackedElementSize(m_storage)) == 0;
        // Scratch space for elements of packed arrays, so that neither array is unpacked and other
        // threads may go on reading both.
        KeyValues3 a, b;
        for (int i = 0; i < count; ++i)
            if (!ReadArrayElement(i, a).IsEqual(other.ReadArrayElement(i, b))) return false;
        return true;
    }
    case KV3BasicType::Table: {
        if (GetMemberCount() != other.GetMemberCount()) return false;
        // With equal counts, finding each member of this table in the other is enough as long as
        // no name occurs twice. The hint carries over from one search to the next, which pays off
        // when both tables have the same order.
        int hint = -1;
        for (int i = 0; i < GetMemberCount(); ++i) {
            const KeyValues3* member = other.FindMember(GetMemberNameWithHash(i), &hint);
            if (!member || !GetMember(i)->IsEqual(*member)) return false;
        }
        return true;
    }
    // Null and invalid values have no content that could differ.
    default: return true;
    }
}
