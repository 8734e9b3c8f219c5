#pragma once
// A document in memory: a tree of typed values.
//
// A value is null, a bool, a number, a text, a block of bytes, an array of values or a table of named values.
// It takes 16 bytes, and a CKeyValues3Context owns all values of one tree, so that documents of tens of
// thousands of values are built and freed quickly. A KeyValues3 also works by itself, as a member or on the
// stack. kv3text.h reads and writes the files.
//
// Getters accept every value and never fail: what can't be read that way is 0, false, empty or the default
// given. Values don't move: pointers to them hold until the value itself is removed or replaced.
//
// A tree belongs to one thread at a time. Several may read a tree that none changes, except that element
// access (GetArrayElement, GetArrayBase) unpacks short arrays of numbers: GetFloatArray and ReadArrayElement don't.

#include "morv0/hash.h"
#include "morv0/text.h"

#include <concepts>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

class CKeyValues3Context;
class CUtlBinaryBlock;
class IErrorListener;
struct CTransform;
struct Color;
struct KV3Annotation;
struct KV3Array;
struct KV3Names;
struct KV3Table;
struct Vector;
struct Vector2D;
struct Vector4D;

enum class KV3BasicType : uint8_t { Invalid, Null, Bool, Int, UInt, Double, String, BinaryBlob, Array, Table };

// What a value stands for, beyond its basic type. The first five make texts and tables references.
enum class KV3SpecificType : uint8_t {
    Invalid,
    Resource,
    ResourceName,
    Orrelane,
    SoundEvent,
    SubClass,
    Unspecified, // the usual one of the basic type; never stored
    Null,
    BinaryBlob,
    Array,
    Table,
    Bool8,
    Char8,
    UChar32,
    Int8,
    UInt8,
    Int16,
    UInt16,
    Int32,
    UInt32,
    Int64,
    UInt64,
    Float32,
    Float64,
    String,
    Pointer, // an address in memory: reads as 0 and can't be saved
    Color32,
    Vector,
    Vector2D,
    Vector4D,
    RotationVector,
    Quaternion,
    QAngle,
    Matrix3x4,
    Transform,
    StringToken,
    EHandle,
    Count
};

// For KeyValues3::ToString and its companions, added up.
enum KV3ToStringFlags : uint32_t {
    KV3_TEXT_APPEND = 1,        // add to the output instead of replacing it
    KV3_TEXT_NO_COPY = 2,       // a bool's and a text's own characters are returned, the output is left alone
    KV3_TEXT_NO_SUBSTITUTE = 4, // write nothing for values without a text, instead of "<table: 3 members>"
    KV3_TEXT_ALWAYS = 8         // return the output for these, instead of null
};

// The name of a table's member with its hash, in which letter case doesn't count. The text is not copied: it must
// outlive the object. The compiler computes the hash of a literal; of `a ? "x" : "y"` it can't, so each needs its own
// CKV3MemberName there.
class CKV3MemberName {
public:
    constexpr CKV3MemberName() = default;
    template <size_t N>
    consteval CKV3MemberName(const char (&literal)[N]) : m_nHash(MurmurHash2LowerCase(literal)), m_pText(literal) {}
    template <size_t N> CKV3MemberName(char (&buffer)[N]) : CKV3MemberName(MurmurHash2LowerCase(buffer), buffer) {}
    template <std::convertible_to<const char*> T>
    CKV3MemberName(const T& text) : CKV3MemberName(text ? MurmurHash2LowerCase(text) : 0, text) {}
    CKV3MemberName(const std::string& text) : CKV3MemberName(MurmurHash2LowerCase(text), text.c_str()) {}
    constexpr CKV3MemberName(uint32_t hash, const char* text) : m_nHash(hash), m_pText(text ? text : "") {}

    constexpr uint32_t GetHash() const { return m_nHash; }
    constexpr const char* GetText() const { return m_pText; }

private:
    uint32_t m_nHash = 0;
    const char* m_pText = "";
};

class KeyValues3 {
public:
    explicit KeyValues3(KV3BasicType type = KV3BasicType::Null,
                        KV3SpecificType specific = KV3SpecificType::Unspecified);
    KeyValues3(const KeyValues3& other);
    KeyValues3(KeyValues3&& other) noexcept;
    KeyValues3& operator=(const KeyValues3& other) { return CopyFrom(other), *this; }
    KeyValues3& operator=(KeyValues3&& other) noexcept;
    ~KeyValues3() {
        if (HoldsMemory()) FreeMemory();
    }

    // --- Type -------------------------------------------------------------------------------------------

    KV3BasicType GetType() const { return KV3BasicType(uint8_t(m_storage) & 15); }
    KV3SpecificType GetSpecificType() const { return m_specific; }
    bool IsNull() const { return GetType() == KV3BasicType::Null; }
    bool IsString() const { return GetType() == KV3BasicType::String; }
    bool IsArray() const { return GetType() == KV3BasicType::Array; }
    bool IsTable() const { return GetType() == KV3BasicType::Table; }

    // Empties the value, except that an array stays as it is when asked to be an array, and so does a table.
    // Returns the specific type that the value now has.
    KV3SpecificType SetType(KV3BasicType type, KV3SpecificType specific = KV3SpecificType::Unspecified);
    void SetToNull() { SetType(KV3BasicType::Null); }
    // Keeps as much of the value as the new type can hold. Only texts keep their text.
    void ConvertTo(KV3BasicType type, KV3SpecificType specific = KV3SpecificType::Unspecified);

    static const char* GetBasicTypeName(KV3BasicType type);
    static const char* GetSpecificTypeName(KV3SpecificType specific);
    static KV3SpecificType GetDefaultSpecificType(KV3BasicType type);
    // Whether values of the basic type may have the specific one; `error` gets the reason when not.
    static bool ValidateSpecificType(KV3BasicType type, KV3SpecificType specific, CUtlString* error = nullptr);

    // Copied and compared with the value, and otherwise the owner's business.
    uint8_t GetFlags() const { return m_flags; }
    void SetFlags(uint8_t flags) { m_flags = flags; }

    // --- Bools and numbers ------------------------------------------------------------------------------

    bool GetBool() const;
    // Fractions are cut off. What doesn't fit loses its high bits; a double then gives the smallest integer.
    int32_t GetInt() const;
    int64_t GetInt64() const;
    uint64_t GetUInt64() const;
    float GetFloat() const;
    double GetDouble() const;

    void SetBool(bool value) {
        Reset(Storage::Bool, KV3SpecificType::Bool8);
        m_bool = value;
    }
    void SetInt(int64_t value, KV3SpecificType specific = KV3SpecificType::Int64) {
        Reset(Storage::Int, specific);
        m_int = value;
    }
    void SetUInt(uint64_t value, KV3SpecificType specific = KV3SpecificType::UInt64) {
        Reset(Storage::UInt, specific);
        m_uint = value;
    }
    void SetDouble(double value, KV3SpecificType specific = KV3SpecificType::Float64) {
        Reset(Storage::Double, specific);
        m_double = value;
    }
    void SetFloat(float value) { SetDouble(value, KV3SpecificType::Float32); }

    // --- Texts and bytes --------------------------------------------------------------------------------

    const char* GetString(const char* defaultValue = "") const;
    void SetString(TextView text, KV3SpecificType specific = KV3SpecificType::String);
    // The text is not copied when it is longer than 7 characters: the caller keeps it alive.
    void SetStringExternal(const char* text, KV3SpecificType specific = KV3SpecificType::String);

    const uint8_t* GetBinaryBlob() const; // null when empty
    uint64_t GetBinaryBlobSize() const;
    void SetBinaryBlob(const void* bytes, uint64_t size);
    // Moves the bytes of a blob that was read from a file to `out` and leaves null. False for all other values.
    bool TakeBinaryBlob(CUtlBinaryBlock* out);

    // --- Values as text ---------------------------------------------------------------------------------

    // The text of a value, or null for tables, blobs, pointers and arrays of more than four numbers.
    const char* ToString(CBufferString* out, uint32_t flags = 0) const;
    const char* ToUtlString(CUtlString* out, uint32_t flags = 0) const;
    const char* BoolToUtlString(CUtlString* out, uint32_t flags = 0) const;
    const char* FloatToUtlString(CUtlString* out) const;
    const char* IntToUtlString(CUtlString* out) const;
    // Exactly `count` numbers, with 0 for missing ones; true when the array had that many.
    bool FloatArrayToString(int count, CBufferString* out, uint32_t flags = 0) const;
    bool FloatArrayToString(int count, CUtlString* out, uint32_t flags = 0) const;
    bool IntArrayToString(int count, CBufferString* out, uint32_t flags = 0) const;
    bool IntArrayToString(int count, CUtlString* out, uint32_t flags = 0) const;

    // Each returns whether the text was a proper one; the listener hears what was wrong.
    bool SetBoolFromString(TextView text, IErrorListener* listener = nullptr);
    bool SetIntFromString(TextView text, IErrorListener* listener = nullptr);
    bool SetDoubleFromString(TextView text, IErrorListener* listener = nullptr);
    bool SetFloatArrayFromString(int count, TextView text, IErrorListener* listener = nullptr);
    bool SetIntArrayFromString(int count, TextView text, IErrorListener* listener = nullptr);

    // --- Colours, vectors and transforms ----------------------------------------------------------------

    Color GetColor(Color defaultValue) const;
    void SetColor(Color color);
    // The default unless the value gives exactly that many numbers.
    Vector2D GetVector2D(const Vector2D& defaultValue) const;
    Vector GetVector(const Vector& defaultValue) const;
    Vector4D GetVector4D(const Vector4D& defaultValue) const;
    // Seven numbers: position and orientation. The scale becomes 1.
    bool GetTransformFromPosQuat(CTransform* out) const;
    // The same, or eight numbers: position, scale (0 reads as 1) and orientation.
    bool GetTransform(CTransform* out) const;

    // --- Arrays -----------------------------------------------------------------------------------------

    int GetArrayElementCount() const;
    KeyValues3* GetArrayElement(int index) {
        return const_cast<KeyValues3*>(std::as_const(*this).GetArrayElement(index));
    }
    const KeyValues3* GetArrayElement(int index) const; // null when there is none
    KeyValues3* const* GetArrayBase();                  // null when empty
    const KeyValues3* const* GetArrayBase() const;
    // The element at a valid index, without unpacking the array. One of a packed array is put into `scratch`.
    const KeyValues3& ReadArrayElement(int index, KeyValues3& scratch) const;

    void SetToEmptyArray();
    void SetArrayElementCount(int count, KV3BasicType type = KV3BasicType::Null,
                              KV3SpecificType specific = KV3SpecificType::Unspecified);
    KeyValues3* ArrayAddToTail();
    void ArrayInsertElements(int before, int count);
    void ArrayRemoveElements(int index, int count);
    void ArraySwapElements(int i, int j);

    // Fill `out`, with 0 for what is missing. True when the array, or the text of numbers, had exactly that many.
    bool GetFloatArray(std::span<float> out) const;
    bool GetInt32Array(std::span<int32_t> out) const;
    // Fewer than 32 numbers are packed and cost no values.
    void SetFloatArray(std::span<const float> values, KV3SpecificType specific = KV3SpecificType::Array);
    void SetDoubleArray(std::span<const double> values, KV3SpecificType specific = KV3SpecificType::Array);
    void SetInt32Array(std::span<const int32_t> values, KV3SpecificType specific = KV3SpecificType::Array);
    void SetInt16Array(std::span<const int16_t> values, KV3SpecificType specific = KV3SpecificType::Array);

    // --- Tables -----------------------------------------------------------------------------------------

    int GetMemberCount() const;
    KeyValues3* GetMember(int index) { return const_cast<KeyValues3*>(std::as_const(*this).GetMember(index)); }
    const KeyValues3* GetMember(int index) const; // null when there is none
    const char* GetMemberName(int index) const;
    CKV3MemberName GetMemberNameWithHash(int index) const;

    // `hint` starts at -1 and is kept between calls: members read in their order are then found at once.
    KeyValues3* FindMember(const CKV3MemberName& name, int* hint = nullptr, KeyValues3* defaultValue = nullptr) {
        return const_cast<KeyValues3*>(std::as_const(*this).FindMember(name, hint, defaultValue));
    }
    const KeyValues3* FindMember(const CKV3MemberName& name, int* hint = nullptr,
                                 const KeyValues3* defaultValue = nullptr) const;
    // Both make the value a table first. AddMember empties a member that exists.
    KeyValues3* FindOrCreateMember(const CKV3MemberName& name, bool* created = nullptr);
    KeyValues3* AddMember(const CKV3MemberName& name);
    bool RemoveMember(int index);
    bool RemoveMember(const CKV3MemberName& name);
    bool RemoveMember(const KeyValues3* member);
    // Null, and nothing changes, when there is no such member or the new name is taken or empty.
    KeyValues3* RenameMember(const CKV3MemberName& from, const CKV3MemberName& to);

    void SetToEmptyTable() { SetToEmptyTableReserved(0); }
    void SetToEmptyTableReserved(int count);

    // The source's members replace those here; with `recursive`, tables are merged member by member.
    void MergeFrom(const KeyValues3& source, bool recursive);
    // Members here stay unless they are null; the flags extend this to the members of tables and the elements of
    // arrays.
    void MergeMissing(const KeyValues3& source, bool mergeTables, bool appendArrays);

    bool GetMemberBool(const CKV3MemberName& name, bool defaultValue = false) const;
    int GetMemberInt(const CKV3MemberName& name, int defaultValue = 0) const;
    float GetMemberFloat(const CKV3MemberName& name, float defaultValue = 0) const;
    // Empty for a member that is no text.
    const char* GetMemberString(const CKV3MemberName& name, const char* defaultValue = "") const;
    const char* GetMemberAsString(const CKV3MemberName& name, CBufferString* out, const char* defaultValue = "",
                                  uint32_t flags = 0) const;
    const char* GetMemberAsUtlString(const CKV3MemberName& name, CUtlString* out, const char* defaultValue = "",
                                     uint32_t flags = 0) const;
    Color GetMemberColor(const CKV3MemberName& name, Color defaultValue) const;
    Vector2D GetMemberVector2D(const CKV3MemberName& name, const Vector2D& defaultValue) const;
    Vector GetMemberVector(const CKV3MemberName& name, const Vector& defaultValue) const;
    Vector4D GetMemberVector4D(const CKV3MemberName& name, const Vector4D& defaultValue) const;

    KeyValues3* SetMemberBool(const CKV3MemberName& name, bool value);
    KeyValues3* SetMemberInt(const CKV3MemberName& name, int32_t value,
                             KV3SpecificType specific = KV3SpecificType::Int32);
    KeyValues3* SetMemberUInt(const CKV3MemberName& name, uint32_t value,
                              KV3SpecificType specific = KV3SpecificType::UInt32);
    KeyValues3* SetMemberFloat(const CKV3MemberName& name, float value,
                               KV3SpecificType specific = KV3SpecificType::Float32);
    KeyValues3* SetMemberFloatArray(const CKV3MemberName& name, std::span<const float> values,
                                    KV3SpecificType specific = KV3SpecificType::Array);
    KeyValues3* SetMemberColor(const CKV3MemberName& name, Color color);
    KeyValues3* SetMemberString(const CKV3MemberName& name, TextView text,
                                KV3SpecificType specific = KV3SpecificType::String);
    KeyValues3* SetMemberResourceName(const CKV3MemberName& name, TextView text);
    KeyValues3* SetMemberResource(const CKV3MemberName& name, TextView text);
    KeyValues3* SetMemberEmptyTable(const CKV3MemberName& name);

    // --- Whole trees ------------------------------------------------------------------------------------

    void CopyFrom(const KeyValues3& source);
    // Letter case of texts counts, the order of members doesn't, and 5 equals 5 whether signed or not.
    bool IsEqual(const KeyValues3& other) const;

    // --- What a file says about a value beside its content ----------------------------------------------

    // Only values in a context that keeps annotations have them; setting them on others does nothing.
    bool HasAnnotation() const;
    uint32_t GetAnnotationFlags() const;
    void SetAnnotationFlags(uint32_t flags);
    // Null while nothing is set.
    const KV3Annotation* GetAnnotation() const { return m_isAnnotated ? FindAnnotation() : nullptr; }
    KV3Annotation* GetAnnotationForWrite(); // null when the value can't have one

    // Null for a value by itself. The others lie behind the address of their context, 63 at a time.
    CKeyValues3Context* GetContext() const {
        return m_slot == kStandalone ? nullptr : *reinterpret_cast<CKeyValues3Context* const*>(this - m_slot - 1);
    }

private:
    friend class CKeyValues3Context;
    friend class KV3TreeBuilder;
    friend struct KV3BinaryForm;

    // The basic type in the low four bits, and above them how its data is kept.
    enum class Storage : uint8_t {
        Invalid = 0x00,
        Null = 0x01,
        Bool = 0x02,
        Int = 0x03,
        UInt = 0x04,
        Double = 0x05,
        HeapText = 0x06,
        InlineText = 0x16,
        ExternalText = 0x26,
        Blob = 0x07,
        BlobFromFile = 0x37,
        Array = 0x08,
        Floats = 0x48,
        Doubles = 0x58,
        Int16s = 0x68,
        Int32s = 0x78,
        InlineUInt8s = 0x88,
        InlineInt16s = 0x98,
        Table = 0x09,
    };
    static constexpr uint8_t kStandalone = 0xff;
    struct Blob;

    const KV3Annotation* FindAnnotation() const;

    // Memory and values come from the context, or from the heap for a value by itself.
    void* Allocate(size_t size) const;
    void Free(void* block, size_t size) const;
    KeyValues3* NewValue() const;
    void DeleteValue(KeyValues3* value) const;

    bool HoldsMemory() const { return m_storage > Storage::Double && m_storage != Storage::InlineText; }
    void FreeMemory();
    // Frees the content and leaves an empty value of the type.
    void Reset(Storage storage, KV3SpecificType specific) {
        if (HoldsMemory()) FreeMemory();
        m_storage = storage;
        m_specific = specific;
        m_packedCount = 0;
        m_uint = 0;
    }
    void TakeContent(KeyValues3& other);
    void CopyContent(const KeyValues3& source);

    bool IsPacked() const { return IsArray() && m_storage != Storage::Array; }
    static size_t PackedElementSize(Storage storage);
    const uint8_t* PackedBytes() const;
    void SetPackedBytes(Storage storage, const void* bytes, int count, KV3SpecificType specific);
    template <class T> void SetNumbers(std::span<const T> values, Storage packed, KV3SpecificType specific);
    void Unpack();
    void MakeArray();
    void ReserveElements(int count);

    void MakeTable();
    void FreeTable();
    void ReserveMembers(uint32_t count);
    KeyValues3* AppendMember(const CKV3MemberName& name);
    int FindMemberIndex(const CKV3MemberName& name) const;
    const char* KeepName(const CKV3MemberName& name) const;
    void DropName(const char* name) const;
    KV3Names* NewNames(uint32_t capacity) const;
    void ReleaseNames(KV3Names* names) const;
    void MakeIndex() const;
    void DropIndex(KV3Names& names) const;

    Storage m_storage = Storage::Null;
    KV3SpecificType m_specific = KV3SpecificType::Null;
    uint8_t m_flags = 0;
    uint8_t m_slot = kStandalone; // place in its cluster, which leads to the context
    uint8_t m_packedCount = 0;
    bool m_isAnnotated = false; // the context holds an annotation for it
    union {
        bool m_bool;
        int64_t m_int;
        uint64_t m_uint = 0;
        double m_double;
        char m_inline[8]; // a text of up to 7 characters, or small numbers
        char* m_text;
        const char* m_externalText;
        Blob* m_blob; // null while empty
        uint8_t* m_packed;
        KV3Array* m_array;  // null while empty
        KV3Table* m_table;  // null while empty
        KeyValues3* m_next; // while the context has it on its list of free values
    };
};
static_assert(sizeof(KeyValues3) == 16);

// Owns the values and texts of one tree and frees them all at once. Elements and members that are added to a
// value of a context belong to the same context.
class CKeyValues3Context {
public:
    // A pool context has no root: it hands out values for trees that are put together elsewhere.
    explicit CKeyValues3Context(bool pool = false);
    ~CKeyValues3Context();
    CKeyValues3Context(const CKeyValues3Context&) = delete;
    CKeyValues3Context& operator=(const CKeyValues3Context&) = delete;

    KeyValues3* Root();
    // Frees everything; the root is null again.
    void Clear();

    KeyValues3* AllocValue(KV3BasicType type = KV3BasicType::Null,
                           KV3SpecificType specific = KV3SpecificType::Unspecified);
    void FreeValue(KeyValues3* value);
    // One copy of each text, which lives as long as the context's values.
    const char* InternString(TextView text);

    // Lets the values keep what a file says about them: comments and the way they are written.
    void EnableAnnotations() { m_bAnnotations = true; }
    bool HasAnnotations() const { return m_bAnnotations; }

private:
    friend class KeyValues3;
    friend class KV3TreeBuilder;
    struct Storage;

    std::unique_ptr<Storage> m_pStorage;
    KeyValues3* m_pRoot = nullptr;
    bool m_bPool;
    bool m_bAnnotations = false;
};

// Walks a tree: the root first, each value before its elements and members, these in their order.
//     for (CKeyValues3Iterator it(root); it.IsValid(); it.Advance()) Use(it.Current());
class CKeyValues3Iterator {
public:
    explicit CKeyValues3Iterator(KeyValues3* root) : m_Stack{{root, -1}} {}
    bool IsValid() const { return !m_Stack.empty(); }
    KeyValues3* Current() const { return m_Stack.back().value; }
    void Advance();

private:
    struct Level {
        KeyValues3* value;
        int child;
    };
    std::vector<Level> m_Stack;
};
