/*
 * Holds an animation as a list of streams and keeps their lengths in step: SetFrameCount resizes
 * each stream, and AddStream gives a new one the present count, so a frame number means the same
 * in each. Streams are found by type and name, then addressed by index. Parents are such indices
 * too, so they hold only while the order of the streams stays. BuildBoneHierarchy turns them into
 * a list that can be walked from parents to children, whatever order the streams were added in.
 */
#include "animframes/animframes.h"

#include <set>

void CAnimFrameData::SetFrameRate(float rate) {
    // The sign isn't stored. Each call with a negative rate turns the values around again, so
    // calling twice with -24 restores the first order at rate 24.
    if (rate < 0) Reverse();
    m_flFrameRate = std::abs(rate);
}

void CAnimFrameData::SetFrameCount(int count) {
    m_nFrameCount = std::max(count, 0);
    for (CAnimFrameStream& stream : m_Streams) stream.SetValueCount(m_nFrameCount);
}

int CAnimFrameData::AddFrame() {
    SetFrameCount(m_nFrameCount + 1);
    return m_nFrameCount - 1;
}

int CAnimFrameData::AddStream(TextView name, MeshStreamType type, const void* defaultValue) {
    const MeshValueType valueType = GetMeshStreamValueType(type);
    if (valueType == MeshValueType::Invalid || FindStream(name, type) >= 0) return -1;
    constexpr CTransform kNoTransform;
    // Zeros would be neither a rotation nor a usable scale, so these two kinds start from the
    // identity.
    if (!defaultValue && valueType == MeshValueType::Quaternion) defaultValue = &kNoTransform.orientation;
    if (!defaultValue && valueType == MeshValueType::Transform) defaultValue = &kNoTransform;
    // Made empty and then grown, so that a stream added after SetFrameCount has a value for each
    // existing frame.
    m_Streams.emplace_back(name, type, 0, defaultValue).SetValueCount(m_nFrameCount);
    return m_Streams.Count() - 1;
}

int CAnimFrameData::FindStream(TextView name, MeshStreamType type) const {
    for (int i = 0; i < m_Streams.Count(); ++i)
        if (m_Streams[i].GetType() == type && K_stricmp_fast(m_Streams[i].GetName(), name) == 0) return i;
    return -1;
}

const CAnimFrameStream& CAnimFrameData::GetStream(int index) const {
    static const CAnimFrameStream invalid("InvalidStream", MeshStreamType::Invalid);
    return m_Streams.IsValidIndex(index) ? m_Streams[index] : invalid;
}

CAnimFrameStream& CAnimFrameData::GetStream(int index) {
    if (m_Streams.IsValidIndex(index)) return m_Streams[index];
    // One for each thread, and made anew, so that nothing written to it is ever seen.
    thread_local CAnimFrameStream scratch("InvalidStream", MeshStreamType::Invalid);
    return scratch = CAnimFrameStream("InvalidStream", MeshStreamType::Invalid);
}

CUtlVector<CAnimFrameStream*> CAnimFrameData::GetStreams() {
    // The pointers lead into m_Streams: don't keep them across AddStream or anything else that
    // replaces the streams.
    CUtlVector<CAnimFrameStream*> streams;
    for (CAnimFrameStream& stream : m_Streams) streams.push_back(&stream);
    return streams;
}

CUtlVector<CAnimFrameStream*> CAnimFrameData::GetStreamsOfType(MeshStreamType type) {
    CUtlVector<CAnimFrameStream*> streams = GetStreams();
    std::erase_if(streams, [type](const CAnimFrameStream* stream) { return stream->GetType() != type; });
    return streams;
}

bool CAnimFrameData::StreamHasFlags(int index, uint32_t flags) const {
    // All the given bits must be set. Without any bits a valid index is enough.
    return m_Streams.IsValidIndex(index) && (m_Streams[index].m_nAnimFlags & flags) == flags;
}

bool CAnimFrameData::SetStreamParent(int index, int parent) {
    // An index out of range has the type Invalid, so this refuses parents that don't exist as well
    // as those that are no bones. Circles aren't looked for here; BuildBoneHierarchy copes with
    // them.
    if (!m_Streams.IsValidIndex(index) || (parent >= 0 && GetStreamType(parent) != MeshStreamType::Transform))
        return false;
    m_Streams[index].m_nParent = std::max(parent, -1);
    return true;
}

CUtlVector<CUtlString> CAnimFrameData::GetStreamNames() const {
    CUtlVector<CUtlString> names;
    for (const CAnimFrameStream& stream : m_Streams) names.push_back(stream.GetName());
    return names;
}

bool CAnimFrameData::RenameStream(int index, TextView name) {
    const int other = FindStream(name, GetStreamType(index));
    // Finding the stream itself is no conflict, so "hand" can become "HAND".
    if (!m_Streams.IsValidIndex(index) || (other >= 0 && other != index)) return false;
    m_Streams[index].SetName(name);
    return true;
}

bool CAnimFrameData::RenameStreams(std::span<const CUtlString> names) {
    if (names.size() != m_Streams.size()) return false;
    // Stricter than AddStream: names must differ between types too. It is tested before the first
    // SetName, so a refusal leaves no stream renamed.
    if (std::set<std::string_view, NoCaseLess>(names.begin(), names.end()).size() != names.size()) return false;
    for (int i = 0; i < m_Streams.Count(); ++i) m_Streams[i].SetName(names[i]);
    return true;
}

void CAnimFrameData::RemoveAllStreams() {
    m_Streams.Purge();
    m_nFrameCount = 0;
}

void CAnimFrameData::CopyFrom(const CAnimFrameData& source, uint32_t flags) {
    // Copying from itself has to stop here, as RemoveAllStreams would empty the source.
    if (flags == 0 || &source == this) return;
    RemoveAllStreams();
    if (flags & COPY_SETTINGS) {
        m_flFrameRate = source.m_flFrameRate;
        m_bModelSpace = source.m_bModelSpace;
        m_bAuxiliary = source.m_bAuxiliary;
    }
    if (flags & COPY_FRAMES) {
        m_nFrameCount = source.m_nFrameCount;
        m_Streams = source.m_Streams;
    }
}

void CAnimFrameData::Reverse() {
    CUtlVector<int> backwards;
    for (int frame = m_nFrameCount - 1; frame >= 0; --frame) backwards.push_back(frame);
    for (CAnimFrameStream& stream : m_Streams) {
        // The values are overwritten while they are read, so they come from a copy. Three frames
        // are taken in the order 2, 1, 0.
        const CAnimFrameStream forwards = stream;
        stream.CopyValuesFrom(0, forwards, backwards);
    }
}

void CAnimFrameData::SetBoneScale(float scale) {
    for (CAnimFrameStream& stream : m_Streams)
        for (CTransform& value : stream.GetValues<CTransform>()) value.scale = scale;
}

CUtlVector<AnimBone_t> CAnimFrameData::BuildBoneHierarchy() const {
    CUtlVector<AnimBone_t> bones;
    std::vector<int> boneOfStream(m_Streams.size(), -1);
    std::vector<int> chain; // from a bone up to the first ancestor that is listed
    for (int i = 0; i < m_Streams.Count(); ++i) {
        chain.clear();
        // GetStreamType accepts any index, so testing the type first ends the climb at -1 before
        // boneOfStream is read. With hand (0) under arm (1) under root (2), the chain is 0, 1, 2
        // and is listed from its back: root, arm, hand.
        for (int stream = i; GetStreamType(stream) == MeshStreamType::Transform && boneOfStream[stream] < 0 &&
                             !std::ranges::count(chain, stream); // broken files may have bones in a circle
             stream = m_Streams[stream].m_nParent)
            chain.push_back(stream);
        for (; !chain.empty(); chain.pop_back()) {
            const int stream = chain.back(), parentStream = m_Streams[stream].m_nParent;
            // Where a circle is cut, the parent isn't listed yet: the bone counts as a root with
            // depth 0, though parentStream still names its parent.
            const int parent = IsValidStreamIndex(parentStream) ? boneOfStream[parentStream] : -1;
            boneOfStream[stream] = bones.Count();
            bones.push_back(
                {stream, std::max(parentStream, -1), parent, parent < 0 ? 0 : bones[parent].depth + 1, true});
            if (parent >= 0) bones[parent].isLeaf = false;
        }
    }
    return bones;
}
