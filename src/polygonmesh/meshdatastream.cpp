/*
 * Keeps the named value arrays of a mesh table in step with the table's elements. A constant table
 * maps each stream type to its name in files, its value layout and whether it holds directions,
 * and a stream takes its layout from there when it is built. The set owns its streams and one
 * value count for them all; operations on a value run over every stream, so that an index means
 * the same element in each. Appending and reordering check their input before they change
 * anything, then copy values stream by stream.
 */
#include "polygonmesh/meshdatastream.h"

#include "mathlib/vector.h"
#include "morv0/hash.h"
#include "morv0/keyvalues3.h"

namespace {

struct StreamTypeInfo {
    const char* name;
    MeshValueType valueType;
    bool isDirection = false; // x, y and z keep length 1
};
// The rows follow the order of MeshStreamType, because GetInfo uses the type as the index:
// Position3D is 12 and finds "position_3d". A new type needs its row at the same place. With a row
// too few the array would still compile, and its last entry would have a null name.
constexpr StreamTypeInfo kStreamTypes[int(MeshStreamType::Count)] = {
    {"invalid", MeshValueType::Invalid},
    {"generic_int", MeshValueType::Int},
    {"color_int", MeshValueType::Int},
    {"generic_float", MeshValueType::Float},
    {"morph", MeshValueType::Float},
    {"user_animation_float", MeshValueType::Float},
    {"generic_int_float", MeshValueType::IntFloat},
    {"bone_index_and_weight", MeshValueType::IntFloat},
    {"generic_vector2d", MeshValueType::Vector2D},
    {"position_2d", MeshValueType::Vector2D},
    {"texcoord_2d", MeshValueType::Vector2D},
    {"generic_vector_3d", MeshValueType::Vector},
    {"position_3d", MeshValueType::Vector},
    {"normal_3d", MeshValueType::Vector, true},
    {"tangent_3d", MeshValueType::Vector, true},
    {"bent_normal", MeshValueType::Vector, true},
    {"local_vector", MeshValueType::Vector},
    {"generic_vector_4d", MeshValueType::Vector4D},
    {"tangent_and_flip", MeshValueType::Vector4D, true},
    {"generic_quaternion", MeshValueType::Quaternion},
    {"generic_transform", MeshValueType::Transform},
    {"extracted_motion", MeshValueType::Transform},
    {"transform", MeshValueType::Transform},
};

// Numbers that come from files stand for no stream when they are out of range.
const StreamTypeInfo& GetInfo(MeshStreamType type) {
    bool isKnown = type >= MeshStreamType::Invalid && type < MeshStreamType::Count;
    return kStreamTypes[isKnown ? int(type) : 0];
}

const CMeshDataStream& InvalidStream() {
    // Built on first use and shared by all callers, so it is handed out as const only.
    static const CMeshDataStream stream("InvalidStream", MeshStreamType::Invalid);
    return stream;
}

// A value is a run of 4-byte words, copied out because the same bytes may be an integer or floats.
// The first word is read as an integer for every type, so value must point to at least 4 bytes. No
// type may have more than the 8 words that numbers holds.
void WriteValueKV3(KeyValues3& out, MeshValueType type, const void* value) {
    int32_t integer;
    float numbers[8] = {};
    std::memcpy(&integer, value, 4);
    std::memcpy(numbers, value, size_t(MeshValueWordCount(type)) * 4);
    auto setFloats = [&](KV3SpecificType specific) {
        out.SetFloatArray({numbers, size_t(MeshValueWordCount(type))}, specific);
    };
    switch (type) {
    case MeshValueType::Int: out.SetInt(integer, KV3SpecificType::Int32); break;
    case MeshValueType::Float: out.SetFloat(numbers[0]); break;
    case MeshValueType::IntFloat:
        // The first word is the integer and the second the float, hence numbers[1]; numbers[0]
        // holds the integer's bits read as a float.
        out.SetArrayElementCount(2);
        out.GetArrayElement(0)->SetInt(integer, KV3SpecificType::Int32);
        out.GetArrayElement(1)->SetFloat(numbers[1]);
        break;
    case MeshValueType::Vector2D: setFloats(KV3SpecificType::Vector2D); break;
    case MeshValueType::Vector: setFloats(KV3SpecificType::Vector); break;
    case MeshValueType::Vector4D: setFloats(KV3SpecificType::Vector4D); break;
    case MeshValueType::Quaternion: setFloats(KV3SpecificType::Quaternion); break;
    case MeshValueType::Transform: setFloats(KV3SpecificType::Transform); break;
    case MeshValueType::Invalid:
    case MeshValueType::Count: break;
    }
}

} // namespace

const char* GetMeshStreamTypeName(MeshStreamType type) { return GetInfo(type).name; }
MeshValueType GetMeshStreamValueType(MeshStreamType type) { return GetInfo(type).valueType; }

// --- One stream ---

CMeshDataStream::CMeshDataStream(TextView name, MeshStreamType type, uint32_t flags, const void* defaultValue)
    : CPolygonMeshValueStore(GetMeshStreamValueType(type), defaultValue), m_Name(name), m_StreamType(type),
      m_nFlags(flags) {}

bool CMeshDataStream::CopyValuesFrom(int first, const CMeshDataStream& source) {
    // The stream types must match, not just the layouts: Normal3D and Position3D both hold a
    // Vector, yet neither can be copied into the other.
    return source.m_StreamType == m_StreamType && CPolygonMeshValueStore::CopyValuesFrom(first, source);
}

bool CMeshDataStream::CopyValuesFrom(int first, const CMeshDataStream& source, std::span<const int> sourceIndices) {
    return source.m_StreamType == m_StreamType && CPolygonMeshValueStore::CopyValuesFrom(first, source, sourceIndices);
}

bool CMeshDataStream::InterpolateValue(int to, int a, int b, float t) {
    if (!CPolygonMeshValueStore::InterpolateValue(to, a, b, t)) return false;
    // A straight blend of two unit vectors is shorter than 1: halfway between (1, 0, 0) and (0, 1,
    // 0) lies (0.5, 0.5, 0), with length 0.71, which becomes (0.71, 0.71, 0).
    if (GetInfo(m_StreamType).isDirection) {
        // Room for the widest type marked isDirection, which has four words. Only the first three
        // are rescaled; a fourth is written back as the base class blended it.
        float value[4];
        std::memcpy(value, GetValue(to), size_t(GetWordCount()) * 4);
        Vector direction(value[0], value[1], value[2]);
        VectorNormalize(direction);
        std::memcpy(value, &direction, sizeof(direction));
        SetValue(to, value);
    }
    return true;
}

// --- The streams of a table ---

CMeshStreamSet& CMeshStreamSet::operator=(const CMeshStreamSet& other) {
    // Assigning a set to itself would otherwise clear the streams it is about to copy.
    if (this == &other) return *this;
    m_nValueCount = other.m_nValueCount;
    m_Streams.clear();
    // Each stream is copied into a new object, so the two sets share nothing. Pointers to the
    // streams that this set had before are no longer valid.
    for (const auto& stream : other.m_Streams) m_Streams.push_back(std::make_unique<CMeshDataStream>(*stream));
    return *this;
}

int CMeshStreamSet::AddStream(TextView name, MeshStreamType type, uint32_t flags, const void* defaultValue) {
    // Types out of range are turned away here as well, since GetInfo treats them as Invalid.
    if (GetMeshStreamValueType(type) == MeshValueType::Invalid || FindStreamByName(name) >= 0) return -1;
    auto stream = std::make_unique<CMeshDataStream>(name, type, flags, defaultValue);
    // A stream that comes late still needs a value for each element already there, as the indices
    // are checked against the set's count alone.
    stream->SetValueCount(m_nValueCount);
    m_Streams.push_back(std::move(stream));
    return m_Streams.Count() - 1;
}

void CMeshStreamSet::RemoveStream(int index) {
    // The streams behind it move down by one, so indices kept elsewhere have to be looked up
    // again.
    if (m_Streams.IsValidIndex(index)) m_Streams.Remove(index);
}

void CMeshStreamSet::RemoveAllStreams() { m_Streams.Purge(); }

void CMeshStreamSet::Clear() {
    RemoveAllStreams();
    m_nValueCount = 0;
}

bool CMeshStreamSet::RenameStream(int index, TextView name) {
    // Names must stay unique: FindStreamByName stops at the first match, and AppendStreamSet pairs
    // streams by name.
    if (!m_Streams.IsValidIndex(index) || FindStreamByName(name) >= 0) return false;
    m_Streams[index]->SetName(name);
    return true;
}

int CMeshStreamSet::FindStreamByName(TextView name) const {
    for (int i = 0; i < m_Streams.Count(); ++i)
        if (K_stricmp_fast(m_Streams[i]->GetName(), name) == 0) return i;
    return -1;
}

int CMeshStreamSet::FindStreamByType(MeshStreamType type) const {
    for (int i = 0; i < m_Streams.Count(); ++i)
        if (m_Streams[i]->GetType() == type) return i;
    return -1;
}

const CMeshDataStream& CMeshStreamSet::GetStream(int index) const {
    return m_Streams.IsValidIndex(index) ? *m_Streams[index] : InvalidStream();
}

CMeshDataStream& CMeshStreamSet::GetStream(int index) {
    if (m_Streams.IsValidIndex(index)) return *m_Streams[index];
    // One for each thread, and made anew, so that nothing written to it is ever seen.
    thread_local CMeshDataStream scratch = InvalidStream();
    // A thread gets the same object each time, so a reference from an earlier miss is reset by the
    // next one.
    return scratch = InvalidStream();
}

const char* CMeshStreamSet::GetStreamName(int index) const {
    return m_Streams.IsValidIndex(index) ? m_Streams[index]->GetName().Get() : nullptr;
}

CUtlVector<CMeshDataStream*> CMeshStreamSet::GetAllStreams() {
    CUtlVector<CMeshDataStream*> streams;
    for (const auto& stream : m_Streams) streams.push_back(stream.get());
    return streams;
}

CUtlVector<CMeshDataStream*> CMeshStreamSet::GetStreamsOfType(MeshStreamType type) {
    CUtlVector<CMeshDataStream*> streams = GetAllStreams();
    std::erase_if(streams, [type](const CMeshDataStream* stream) { return stream->GetType() != type; });
    return streams;
}

int CMeshStreamSet::AddValues(int count) {
    for (const auto& stream : m_Streams) stream->AddValues(count);
    // The count grows even without streams, for those added later. What is returned is the count
    // from before: adding 3 values to 5 gives 5, the index of the first new one.
    return std::exchange(m_nValueCount, m_nValueCount + count);
}

void CMeshStreamSet::RemoveValue(int index) {
    if (index < 0 || index >= m_nValueCount) return;
    for (const auto& stream : m_Streams) stream->RemoveValue(index);
    --m_nValueCount;
}

bool CMeshStreamSet::CopyValue(int to, int from) {
    if (std::min(to, from) < 0 || std::max(to, from) >= m_nValueCount) return false;
    for (const auto& stream : m_Streams) stream->CopyValue(to, from);
    return true;
}

bool CMeshStreamSet::InterpolateValue(int to, int a, int b, float t) {
    // Refused before any stream is touched, so a bad index can't change some streams and leave out
    // others.
    if (std::min({to, a, b}) < 0 || std::max({to, a, b}) >= m_nValueCount) return false;
    for (const auto& stream : m_Streams) stream->InterpolateValue(to, a, b, t);
    return true;
}

void CMeshStreamSet::Reserve(int count) {
    for (const auto& stream : m_Streams) stream->Reserve(count);
}

bool CMeshStreamSet::HasSameStreamTypes(const CMeshStreamSet& other) const {
    // A stream that is missing here can't clash, so only names found in both sets are compared.
    return std::ranges::all_of(other.m_Streams, [this](const auto& stream) {
        int own = FindStreamByName(stream->GetName());
        return own < 0 || m_Streams[own]->GetType() == stream->GetType();
    });
}

bool CMeshStreamSet::AppendStreamSet(const CMeshStreamSet& other, std::optional<std::span<const int>> indices) {
    // Adding values to this set would also grow the source while it is read, so a copy takes its
    // place. The copy has another address, so the call recurses just once.
    if (&other == this) return AppendStreamSet(CMeshStreamSet(other), indices);
    if (!HasSameStreamTypes(other)) return false;
    // All indices are checked before AddValues, since a refusal must change nothing. No list at
    // all means every value; an empty list means none, though missing streams are still added.
    for (int index : indices.value_or(std::span<const int>()))
        if (index < 0 || index >= other.m_nValueCount) return false;

    // With 4 own values and 3 from the other set, first is 4. The count has to grow before the
    // loop: a stream added there then has 7 values at once, of which 0 to 3 keep the default and 4
    // to 6 are copied over.
    int first = AddValues(indices ? int(indices->size()) : other.m_nValueCount);
    for (const auto& source : other.m_Streams) {
        int own = FindStreamByName(source->GetName());
        if (own < 0) {
            own = AddStream(source->GetName(), source->GetType(), source->GetFlags(), source->GetDefaultValue());
        }
        if (indices)
            m_Streams[own]->CopyValuesFrom(first, *source, *indices);
        else
            m_Streams[own]->CopyValuesFrom(first, *source);
    }
    return true;
}

bool CMeshStreamSet::ReorderValues(std::span<const int> order) {
    if (int(order.size()) != m_nValueCount) return false;
    // Only the range is checked, so entries may repeat: {2, 0, 1} turns A, B, C into C, A, B,
    // while {0, 0, 2} doubles A and drops B.
    for (int index : order)
        if (index < 0 || index >= m_nValueCount) return false;
    for (const auto& stream : m_Streams) {
        // Reading from a copy is needed because values written early would overwrite ones that
        // later entries still refer to.
        const CMeshDataStream old = *stream;
        stream->CopyValuesFrom(0, old, order);
    }
    return true;
}

// Flags and default values are not written, so they can't be restored from the table.
void CMeshStreamSet::WriteKV3(KeyValues3& table) const {
    table.SetMemberInt("num_values", m_nValueCount);
    KeyValues3& streams = *table.FindOrCreateMember("streams");
    streams.SetToEmptyArray();
    streams.SetArrayElementCount(m_Streams.Count());
    for (int i = 0; i < m_Streams.Count(); ++i) {
        const CMeshDataStream& stream = *m_Streams[i];
        KeyValues3& out = *streams.GetArrayElement(i);
        out.SetMemberString("name", stream.GetName());
        out.SetMemberString("type", stream.GetTypeName());
        KeyValues3& values = *out.FindOrCreateMember("values");
        values.SetToEmptyArray();
        values.SetArrayElementCount(m_nValueCount);
        for (int v = 0; v < m_nValueCount; ++v)
            WriteValueKV3(*values.GetArrayElement(v), stream.GetBaseDataType(), stream.GetValue(v));
    }
}

void CMeshStreamSet::HashStreams(uint64_t& state) const {
    // The closing zero is hashed too, so that "ab" followed by "c" differs from "a" followed by
    // "bc".
    auto hashText = [&state](const char* text) { CRC64_ProcessBuffer(&state, text, std::strlen(text) + 1); };
    int count = m_Streams.Count();
    CRC64_ProcessBuffer(&state, &count, sizeof(count));
    for (const auto& stream : m_Streams) {
        hashText(stream->GetName().Get());
        hashText(stream->GetTypeName());
        // The raw bytes count, so 0.0 and -0.0 give different results. The size_t comes first to
        // keep the product from being computed in int.
        CRC64_ProcessBuffer(&state, stream->GetData(), size_t(stream->GetValueCount()) * stream->GetWordCount() * 4);
    }
}
