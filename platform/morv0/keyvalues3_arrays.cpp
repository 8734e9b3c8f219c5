// The arrays of KeyValues3: plain ones hold values, packed ones hold fewer than 32 numbers side by side.

#include "mathlib/color.h"
#include "mathlib/transform.h"
#include "morv0/fatal.h"
#include "morv0/keyvalues3_storage.h"
#include "morv0/parse.h"
#include "morv0/text.h"

namespace {

// Exclusive bound: 31 numbers are packed, 32 become separate values. PackNumbers sizes its stack
// buffers by it, so the size check there must come before the loop that fills them.
constexpr int kPackedLimit = 32;

// Copies the bytes out instead of casting the pointer, so the number needs no alignment. The index
// is not checked.
template <class T> T NumberAt(const uint8_t* packed, int index) {
    T number;
    std::memcpy(&number, packed + index * sizeof(T), sizeof(T));
    return number;
}

} // namespace

// --- Packed arrays ------------------------------------------------------------------------------------------

size_t KeyValues3::PackedElementSize(Storage storage) {
    switch (storage) {
    case Storage::InlineUInt8s: return 1;
    case Storage::InlineInt16s:
    case Storage::Int16s: return 2;
    case Storage::Doubles: return 8;
    // Floats and Int32s end here, so a new packed storage of another width needs a case of its
    // own.
    default: return 4;
    }
}

// Inline numbers lie in the value itself, the others in a block of their own. Either way the
// pointer is good only until the content of the value changes.
const uint8_t* KeyValues3::PackedBytes() const {
    bool isInline = m_storage == Storage::InlineUInt8s || m_storage == Storage::InlineInt16s;
    return isInline ? reinterpret_cast<const uint8_t*>(m_inline) : m_packed;
}

// A packed number has no KeyValues3 of its own, so it is written into scratch and the next call
// with the same scratch overwrites it. The array stays packed, unlike with GetArrayBase. The
// caller keeps the index in range.
const KeyValues3& KeyValues3::ReadArrayElement(int index, KeyValues3& scratch) const {
    const uint8_t* packed = PackedBytes();
    switch (m_storage) {
    case Storage::Floats: scratch.SetFloat(NumberAt<float>(packed, index)); break;
    case Storage::Doubles: scratch.SetDouble(NumberAt<double>(packed, index)); break;
    case Storage::Int32s: scratch.SetInt(NumberAt<int32_t>(packed, index), KV3SpecificType::Int32); break;
    case Storage::Int16s:
    case Storage::InlineInt16s: scratch.SetInt(NumberAt<int16_t>(packed, index), KV3SpecificType::Int16); break;
    case Storage::InlineUInt8s: scratch.SetUInt(packed[index], KV3SpecificType::UInt8); break;
    default: return *m_array->Elements()[index];
    }
    return scratch;
}

// The copy is made before Reset gives up the old content, so the bytes may come from this very
// value. The count has to fit into a uint8_t; SetNumbers passes at most 31. Three doubles take 3 *
// 8 = 24 bytes.
void KeyValues3::SetPackedBytes(Storage storage, const void* bytes, int count, KV3SpecificType specific) {
    size_t size = count * PackedElementSize(storage);
    auto* copy = static_cast<uint8_t*>(Allocate(size));
    std::memcpy(copy, bytes, size);
    Reset(storage, specific);
    m_packed = copy;
    m_packedCount = uint8_t(count);
}

template <class T> void KeyValues3::SetNumbers(std::span<const T> values, Storage packed, KV3SpecificType specific) {
    if (values.empty()) {
        SetToEmptyArray();
    } else if (values.size() < kPackedLimit) {
        SetPackedBytes(packed, values.data(), int(values.size()), specific);
    } else {
        Reset(Storage::Array, specific);
        // One allocation of the exact size; otherwise the appends below would grow the array step
        // by step.
        ReserveElements(int(values.size()));
        for (T value : values) {
            if constexpr (std::is_floating_point_v<T>)
                ArrayAddToTail()->SetDouble(value,
                                            sizeof(T) == 4 ? KV3SpecificType::Float32 : KV3SpecificType::Float64);
            else
                ArrayAddToTail()->SetInt(value, sizeof(T) == 4 ? KV3SpecificType::Int32 : KV3SpecificType::Int16);
        }
    }
    // Needed for the empty case, where SetToEmptyArray has put KV3SpecificType::Array in place of
    // the caller's type.
    m_specific = specific;
}

void KeyValues3::SetFloatArray(std::span<const float> values, KV3SpecificType specific) {
    SetNumbers(values, Storage::Floats, specific);
}

void KeyValues3::SetDoubleArray(std::span<const double> values, KV3SpecificType specific) {
    SetNumbers(values, Storage::Doubles, specific);
}

void KeyValues3::SetInt32Array(std::span<const int32_t> values, KV3SpecificType specific) {
    SetNumbers(values, Storage::Int32s, specific);
}

void KeyValues3::SetInt16Array(std::span<const int16_t> values, KV3SpecificType specific) {
    // What fits into m_inline needs no allocation. An empty span takes this way too and gives a
    // packed array with no elements, where the other setters give a plain one.
    if (values.size_bytes() > sizeof(m_inline)) return SetNumbers(values, Storage::Int16s, specific);
    Reset(Storage::InlineInt16s, specific);
    std::ranges::copy(std::as_bytes(values), reinterpret_cast<std::byte*>(m_inline));
    m_packedCount = uint8_t(values.size());
}

// Turns a packed array into a plain one, for callers that need real elements to point to or
// change. The elements are built in a second value, because ReadArrayElement still reads the
// packed bytes of this one during the loop; then the content moves over and the empty helper is
// deleted.
void KeyValues3::Unpack() {
    if (!IsPacked()) return;
    KeyValues3* plain = NewValue();
    plain->Reset(Storage::Array, m_specific);
    plain->m_flags = m_flags;
    // Keeps the capacity exact: three numbers get room for 3 pointers, where the first append
    // would otherwise make room for 4.
    plain->ReserveElements(m_packedCount);
    KeyValues3 scratch;
    for (int i = 0; i < m_packedCount; ++i) plain->ArrayAddToTail()->CopyContent(ReadArrayElement(i, scratch));
    TakeContent(*plain);
    DeleteValue(plain);
}

// --- Elements -----------------------------------------------------------------------------------------------

int KeyValues3::GetArrayElementCount() const {
    if (IsPacked()) return m_packedCount;
    // An array that never held anything may have no m_array. A plain array with a count above 0
    // therefore has one, and the methods below rely on that after checking an index.
    return IsArray() && m_array ? m_array->count : 0;
}

// Null for an empty array and for values that are no array. The pointer ends when the array grows,
// since ReserveElements moves the list to a new block.
KeyValues3* const* KeyValues3::GetArrayBase() {
    Unpack();
    return GetArrayElementCount() ? m_array->Elements() : nullptr;
}

// Even the const form unpacks, so it can change the storage and allocate. ReadArrayElement reads
// without doing so.
const KeyValues3* const* KeyValues3::GetArrayBase() const { return const_cast<KeyValues3*>(this)->GetArrayBase(); }

const KeyValues3* KeyValues3::GetArrayElement(int index) const {
    // The index is checked before GetArrayBase runs, so a miss leaves a packed array packed.
    return index >= 0 && index < GetArrayElementCount() ? GetArrayBase()[index] : nullptr;
}

// An array keeps its elements and its specific type; anything else loses its content and becomes
// an empty array.
void KeyValues3::MakeArray() {
    if (IsArray())
        Unpack();
    else
        Reset(Storage::Array, KV3SpecificType::Array);
}

void KeyValues3::SetToEmptyArray() { Reset(Storage::Array, KV3SpecificType::Array); }

// Expects a plain array and never shrinks it. It allocates exactly the asked capacity; growing in
// larger steps is up to ArrayInsertElements.
void KeyValues3::ReserveElements(int count) {
    if (count <= (m_array ? m_array->capacity : 0)) return;
    auto* larger = new (Allocate(KV3Array::Bytes(count))) KV3Array{0, count};
    if (m_array) {
        larger->count = m_array->count;
        std::copy_n(m_array->Elements(), m_array->count, larger->Elements());
        // The size comes from the capacity, not the count, because that is what was allocated.
        Free(m_array, KV3Array::Bytes(m_array->capacity));
    }
    m_array = larger;
}

// The returned element stays where it is when the array grows later, since only the list of
// pointers moves.
KeyValues3* KeyValues3::ArrayAddToTail() {
    MakeArray();
    int count = GetArrayElementCount();
    ArrayInsertElements(count, 1);
    return m_array->Elements()[count];
}

// Puts new null values in front of position `before`; the current count as position appends.
// Values that are no array are left alone, but a bad position or size is fatal.
void KeyValues3::ArrayInsertElements(int before, int count) {
    if (!IsArray()) return;
    Unpack();
    int old = GetArrayElementCount();
    const char* name = "KeyValues3::ArrayInsertElements";
    if (before < 0 || before > old) Plat_FatalErrorFunc("%s: invalid nBeforeIndex %d\n", name, before);
    if (count <= 0) Plat_FatalErrorFunc("%s: invalid nSize %d\n", name, count);
    // Written as a subtraction because old + count could itself overflow an int.
    if (count > INT32_MAX - old) {
        Warning("%s allocation count overflow( add %d + current %d > max %d )\n", name, count, old, INT32_MAX);
        Plat_FatalErrorFunc("%s allocation count overflow", name);
    }

    int capacity = m_array ? m_array->capacity : 0;
    // Doubling keeps repeated appends cheap, and the long long arithmetic lets the doubled
    // capacity be capped before it overflows. With capacity 4 and 4 elements, adding 1 gives
    // max(4, 5, 8) = 8, adding 10 gives max(4, 14, 8) = 14.
    if (old + count > capacity)
        ReserveElements(std::max({4, old + count, int(std::min(capacity * 2ll, INT32_MAX + 0ll))}));
    KeyValues3** elements = m_array->Elements();
    // Source and target overlap, so the last pointer has to move first. With 4 elements, before =
    // 1 and count = 2, positions 1 to 3 move to 3 to 5 and the new values fill 1 and 2.
    std::copy_backward(elements + before, elements + old, elements + old + count);
    for (int i = 0; i < count; ++i) elements[before + i] = NewValue();
    m_array->count += count;
}

void KeyValues3::ArrayRemoveElements(int index, int count) {
    int old = GetArrayElementCount();
    if (index < 0 || index >= old || count <= 0) return;
    // Cuts the count at the end of the array: from 5 elements, index 3 with count 10 removes 2.
    // The capacity stays as it is.
    count = std::min(count, old - index);
    Unpack();
    KeyValues3** elements = m_array->Elements();
    for (int i = 0; i < count; ++i) DeleteValue(elements[index + i]);
    std::copy(elements + index + count, elements + old, elements + index);
    m_array->count -= count;
}

void KeyValues3::ArraySwapElements(int i, int j) {
    int count = GetArrayElementCount();
    if (i < 0 || j < 0 || i >= count || j >= count) return;
    Unpack();
    // Only the pointers change places, so a pointer held to an element still leads to the same
    // content.
    std::swap(m_array->Elements()[i], m_array->Elements()[j]);
}

// Elements that stay keep their type and content; only added ones get the given type. A negative
// count empties the array.
void KeyValues3::SetArrayElementCount(int count, KV3BasicType type, KV3SpecificType specific) {
    MakeArray();
    int old = GetArrayElementCount();
    count = std::max(count, 0);
    if (count < old) ArrayRemoveElements(count, old - count);
    if (count <= old) return;
    // Reserving first avoids the doubling in ArrayInsertElements: going from a full 4 to 5
    // elements gives capacity 5, not 8.
    ReserveElements(count);
    ArrayInsertElements(old, count - old);
    for (int i = old; i < count; ++i) m_array->Elements()[i]->SetType(type, specific);
}

// Takes over the pointers without copying the values, so they must not belong to another array or
// table as well.
void KV3TreeBuilder::SetElements(KeyValues3& array, std::span<KeyValues3* const> values) {
    array.SetToEmptyArray();
    if (values.empty()) return;
    array.ReserveElements(int(values.size()));
    std::ranges::copy(values, array.m_array->Elements());
    array.m_array->count = int(values.size());
}

// The loop only checks and collects, so every refusal happens before the array or the values are
// touched.
bool KV3TreeBuilder::PackNumbers(KeyValues3& array, std::span<KeyValues3* const> values) {
    if (values.empty() || values.size() >= kPackedLimit) return false;
    double doubles[kPackedLimit];
    int32_t ints[kPackedLimit];
    KV3BasicType type = values[0]->GetType();
    for (size_t i = 0; i < values.size(); ++i) {
        const KeyValues3& value = *values[i];
        if (value.GetType() != type) return false;
        if (type == KV3BasicType::Double)
            doubles[i] = value.m_double;
        else if (type == KV3BasicType::Int && value.m_int == int32_t(value.m_int))
            ints[i] = int32_t(value.m_int);
        else
            return false;
        // Annotations are filed under the address of their value, and a packed number has none.
        if (value.m_isAnnotated) return false;
    }
    if (type == KV3BasicType::Double)
        array.SetDoubleArray(std::span(doubles, values.size()));
    else
        array.SetInt32Array(std::span(ints, values.size()));
    // The free list hands out the value freed last, so going backwards makes NewValue return
    // values[0] first and the others in their old order.
    for (size_t i = values.size(); i-- > 0;) m_storage.FreeValue(values[i]);
    return true;
}

// --- Numbers out of arrays, texts and single values -----------------------------------------------------------

namespace {

// Calls set(i, element) for the first numbers of the value and returns how many it has.
template <class T, class OfValue, class OfText>
int ReadNumbers(const KeyValues3& value, std::span<T> out, OfValue ofValue, OfText ofText) {
    // Numbers that are missing read as 0, also for callers that use `out` after a wrong count. The
    // result is the full count, even beyond the room in `out`, or -1 for values that can't hold
    // numbers.
    std::ranges::fill(out, T(0));
    if (value.IsArray()) {
        int count = value.GetArrayElementCount();
        KeyValues3 scratch;
        for (int i = 0; i < std::min(count, int(out.size())); ++i) out[i] = ofValue(value.ReadArrayElement(i, scratch));
        return count;
    }
    if (value.IsString()) {
        size_t count = 0;
        // The text "1 2 3" with room for two gives 1 and 2 and the count 3.
        for (const CUtlString& word : K_SplitString(value.GetString(), " ")) {
            if (count < out.size()) out[count] = ofText(word.Get());
            ++count;
        }
        return int(count);
    }
    if (value.IsNull() || value.IsTable() || value.GetType() == KV3BasicType::BinaryBlob) return -1;
    // A single value counts as one number: 5 with room for three gives 5, 0, 0 and the count 1.
    if (!out.empty()) out[0] = ofValue(value);
    return 1;
}

} // namespace

// True only if the count matches exactly; `out` is overwritten in either case.
bool KeyValues3::GetFloatArray(std::span<float> out) const {
    return ReadNumbers(
               *this,
               out,
               [](const KeyValues3& v) { return v.GetFloat(); },
               [](const char* text) { return float(K_StringToFloat64(text, 0)); }) == int(out.size());
}

bool KeyValues3::GetInt32Array(std::span<int32_t> out) const {
    return ReadNumbers(
               *this,
               out,
               [](const KeyValues3& v) { return v.GetInt(); },
               [](const char* text) { return K_StringToInt32(text, 0); }) == int(out.size());
}

Color KeyValues3::GetColor(Color defaultValue) const {
    int32_t c[4];
    // Four numbers are tried first, then three with full alpha: "255 128 0" fails here and gives
    // 255, 128, 0, 255 on the next line. The casts keep the low 8 bits, so 256 becomes 0.
    if (GetInt32Array(c)) return {uint8_t(c[0]), uint8_t(c[1]), uint8_t(c[2]), uint8_t(c[3])};
    if (GetInt32Array(std::span(c, 3))) return {uint8_t(c[0]), uint8_t(c[1]), uint8_t(c[2]), 255};
    return defaultValue;
}

void KeyValues3::SetColor(Color color) {
    Reset(Storage::InlineUInt8s, KV3SpecificType::Color32);
    std::memcpy(m_inline, &color, sizeof(color));
    // All four bytes are stored, but an alpha of 255 is not counted; GetColor supplies it again
    // for three numbers.
    m_packedCount = color.a == 255 ? 3 : 4;
}

Vector2D KeyValues3::GetVector2D(const Vector2D& defaultValue) const {
    float f[2];
    return GetFloatArray(f) ? Vector2D{f[0], f[1]} : defaultValue;
}

Vector KeyValues3::GetVector(const Vector& defaultValue) const {
    float f[3];
    return GetFloatArray(f) ? Vector{f[0], f[1], f[2]} : defaultValue;
}

Vector4D KeyValues3::GetVector4D(const Vector4D& defaultValue) const {
    float f[4];
    return GetFloatArray(f) ? Vector4D{f[0], f[1], f[2], f[3]} : defaultValue;
}

// Position, then rotation, with the scale set to 1. The transform is written even when the result
// is false, with 0 for what is missing.
bool KeyValues3::GetTransformFromPosQuat(CTransform* out) const {
    float f[7];
    bool complete = GetFloatArray(f);
    *out = {{f[0], f[1], f[2]}, 1, {f[3], f[4], f[5], f[6]}};
    return complete;
}

bool KeyValues3::GetTransform(CTransform* out) const {
    if (IsArray() && GetArrayElementCount() == 7) return GetTransformFromPosQuat(out);
    // Eight numbers, with the scale in fourth place. A scale of 0, which is also what a missing
    // number reads as, is replaced by 1.
    float f[8];
    bool complete = GetFloatArray(f);
    *out = {{f[0], f[1], f[2]}, f[3] == 0 ? 1 : f[3], {f[4], f[5], f[6], f[7]}};
    return complete;
}
