// The streams of polygon meshes as elements.

#include "morv0/logging.h"
#include "movieobjects/elementlinks.h"
#include "movieobjects/meshvaluekinds.h"
#include "movieobjects/polygonmesh.h"

#include <cmath>

CLASS(CDmePolygonMeshSubdivisiondataBinding, CDmElement)
CLASS(CDmePolygonMeshDataStream, CDmElement)
CLASS(CDmePolygonMeshDataArray, CDmElement)
CLASS(CDmePolygonMeshSubdivisionData, CDmElement)

void CDmePolygonMeshDataStream::OnDestruction() { DestroyOwnedElements({m_SubdivisionBinding.GetAttribute()}); }
// The streams belong to this array and go with it; each of them in turn takes its subdivision
// binding along.
void CDmePolygonMeshDataArray::OnDestruction() { DestroyOwnedElements({m_Streams.GetAttribute()}); }
void CDmePolygonMeshSubdivisionData::OnDestruction() { DestroyOwnedElements({m_Streams.GetAttribute()}); }

// --- Meanings -------------------------------------------------------------------------------------------

// "texcoord" and "texcoord1", but "blendweight0".
static std::string GetStandardName(MeshSemantic semantic) {
    const MeshSemanticInfo& info = GetMeshSemanticInfo(semantic);
    // Documents hold these very strings and the reader compares against what this builds, so
    // another spelling here would make stored streams lose their meaning.
    const bool hasNumber = info.semanticIndex > 0 || std::string_view(info.name).starts_with("blend");
    return info.name + (hasNumber ? std::to_string(info.semanticIndex) : "");
}
// Overloaded on the enum, so that AddStreamElement and FindSemanticByStandardName serve both sets
// of meanings. No number is appended here.
static std::string GetStandardName(SubdivisionSemantic semantic) { return GetSubdivisionSemanticInfo(semantic).name; }

static const MeshSemanticInfo& GetInfo(MeshSemantic semantic) { return GetMeshSemanticInfo(semantic); }
static const MeshSemanticInfo& GetInfo(SubdivisionSemantic semantic) { return GetSubdivisionSemanticInfo(semantic); }

// Tries the values from 0 up to Count and returns the first that matches, or -1. This needs enums
// that run without gaps from 0 and end with Count.
template <class Semantic, class Matches> static int FindSemantic(Matches&& matches) {
    for (int i = 0; i < int(Semantic::Count); ++i)
        if (matches(Semantic(i))) return i;
    return -1;
}

template <class Semantic> static int FindSemanticByStandardName(const CDmePolygonMeshDataStream& stream) {
    const char* name = stream.m_StandardAttributeName->String();
    if (!*name) return -1;
    return FindSemantic<Semantic>(
        [&](Semantic semantic) { return K_stricmp_fast(GetStandardName(semantic), name) == 0; });
}

// The standard name decides if it is known. Otherwise the semantic name and the index both have to
// match: a stream that says just "texcoord" and 1 still finds its meaning, provided the table has
// that pair.
static int FindSemanticOfStream(const CDmePolygonMeshDataStream& stream) {
    const int named = FindSemanticByStandardName<MeshSemantic>(stream);
    if (named >= 0) return named;
    return FindSemantic<MeshSemantic>([&](MeshSemantic semantic) {
        const MeshSemanticInfo& info = GetInfo(semantic);
        return info.semanticIndex == stream.m_nSemanticIndex &&
               K_stricmp_fast(info.name, stream.m_SemanticName->String()) == 0;
    });
}

// --- Writing --------------------------------------------------------------------------------------------

template <class Semantic>
static CDmePolygonMeshDataStream* AddStreamElement(CDmMemberElementArray<CDmePolygonMeshDataStream>& streams,
                                                   const CPolygonMeshStreamLayout& layout, PolygonMeshStreamId_t id,
                                                   DmFileId_t file) {
    const PolygonMeshStreamDesc_t& desc = layout[id];
    // A texcoord stream with index 1 becomes the element "texcoord:1".
    const std::string name = std::string(TextView(desc.name)) + ":" + std::to_string(desc.semanticIndex);
    auto* stream = g_pDataModel->CreateElement<CDmePolygonMeshDataStream>(name, file);
    // Callers stop at null, which leaves the streams written so far in place.
    if (!stream) return nullptr;
    streams.AddToTail(stream->GetHandle());
    // The layout can only be asked which stream has a given meaning, so each meaning is tried
    // until one leads back to this stream. Without one the standard name stays unset, and the
    // semantic name and index below are what a reader has to go by.
    const int semantic =
        FindSemantic<Semantic>([&](Semantic semantic) { return layout.GetStreamBySemantic(semantic) == id; });
    if (semantic >= 0) stream->m_StandardAttributeName.Set(GetStandardName(Semantic(semantic)).c_str());
    stream->m_SemanticName.Set(desc.name.Get());
    stream->m_nSemanticIndex = desc.semanticIndex;
    return stream;
}

static bool IsFinite(float value) { return std::isfinite(value); }
static bool IsFinite(int32_t) { return true; }
// Takes the value for a row of floats and reads sizeof(T) / 4 of them through its index operator,
// three for a type of 12 bytes. Single floats and integers go to the overloads above. A kind of
// value that isn't made of floats needs an overload of its own.
template <class T> static bool IsFinite(const T& value) {
    for (size_t i = 0; i < sizeof(T) / sizeof(float); ++i)
        if (!std::isfinite(value[int(i)])) return false;
    return true;
}

template <class T> static void SetData(CDmElement& stream, CUtlVector<T> values) {
    // The type of the array follows from T, and AddStreamsTo picks the kind of the stream by that
    // type alone.
    CDmArrayRef<T>(&stream, "data", true).CopyArray(values);
}

static void EmptyStreams(CDmMemberElementArray<CDmePolygonMeshDataStream>& streams) {
    // The elements are destroyed while the attribute still refers to them. Were the array emptied
    // first, nothing would lead to them any more.
    DestroyOwnedElements({streams.GetAttribute()});
    streams.RemoveAll();
}

void CDmePolygonMeshDataArray::SetFromStreamTable(const CPolygonMeshStreamTable& table) {
    EmptyStreams(m_Streams);
    m_nSize = table.GetElementCount();
    const CPolygonMeshStreamLayout& layout = table.GetLayout();
    for (const PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
        auto* stream = AddStreamElement<MeshSemantic>(m_Streams, layout, id, GetFileId());
        if (!stream) return;
        const PolygonMeshStreamDesc_t& desc = layout[id];
        stream->m_nVertexBufferLocation = int32_t(desc.parameter);
        stream->m_nDataStateFlags = int32_t(desc.changeClasses);
        // The link is stored as a kind and a slot, not as a reference to an element. After reading
        // it points to the same stream only if that stream has the same kind and slot again.
        if (desc.HasLink()) {
            auto* binding =
                g_pDataModel->CreateElement<CDmePolygonMeshSubdivisiondataBinding>("subdivisionBinding", GetFileId());
            if (!binding) return;
            binding->m_nTargetDataType = desc.subdivisionStream.kind;
            binding->m_nTargetStreamIndex = desc.subdivisionStream.slot;
            binding->m_nStreamSourceType = int32_t(desc.linkKind);
            stream->m_SubdivisionBinding = binding;
        }
        WithMeshValueKind(id.kind, [&]<class T>(std::type_identity<T>) {
            const std::span<const T> values = table.GetValues<T>(id);
            CUtlVector<T> stored(values.begin(), values.end());
            // One bad component replaces the whole value: (1, NaN, 2) becomes T(), not (1, 0, 2).
            // The table itself isn't changed, since this works on a copy.
            std::ranges::replace_if(
                stored, [](const T& value) { return !IsFinite(value); }, T());
            SetData(*stream, std::move(stored));
        });
    }
}

void CDmePolygonMeshSubdivisionData::SetFromStreamTable(const CPolygonMeshFaceVertexStreamTable& table) {
    EmptyStreams(m_Streams);
    const std::span<const uint8_t> levels = table.GetSubdivisionLevels();
    // The levels are widened from bytes to int32_t; the reader checks their range before it
    // narrows them again.
    m_SubdivisionLevels.CopyArray(CUtlVector<int32_t>(levels.begin(), levels.end()));
    const CPolygonMeshStreamLayout& layout = table.GetSubdivisionLayout();
    for (const PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
        auto* stream = AddStreamElement<SubdivisionSemantic>(m_Streams, layout, id, GetFileId());
        if (!stream) return;
        WithMeshValueKind(id.kind, [&]<class T>(std::type_identity<T>) {
            // The patches are joined in the order of the corners, and no offsets are stored: the
            // reader finds them again from the levels. With point counts of 0, 9 and 25 the
            // patches start at 0, 0 and 9, and the array has 34 values.
            CUtlVector<T> values;
            for (int corner = 0; corner < int(levels.size()); ++corner) {
                const size_t first = values.size();
                // Growing can move the array, so the place to copy to is taken from begin()
                // afterwards. A patch must not have more values than its level has points, or the
                // copy would run past the end.
                values.resize(first + SubdivisionPointCount(levels[corner]));
                std::ranges::copy(table.GetPatch<T>(id, corner), values.begin() + first);
            }
            SetData(*stream, std::move(values));
        });
    }
}

// --- Reading --------------------------------------------------------------------------------------------

static PolygonMeshStreamDesc_t MakeStreamDesc(const CDmePolygonMeshDataStream& stream, const MeshSemanticInfo* info) {
    PolygonMeshStreamDesc_t desc;
    desc.name = stream.m_SemanticName->String();
    desc.semanticIndex = stream.m_nSemanticIndex;
    desc.parameter = uint32_t(stream.m_nVertexBufferLocation.Get());
    // A known meaning brings its own change classes, whatever the document says. The stored flags
    // count just for streams whose meaning wasn't found.
    desc.changeClasses = info ? info->changeClasses : uint32_t(stream.m_nDataStateFlags.Get());
    return desc;
}

void CDmePolygonMeshDataArray::AddStreamsTo(CPolygonMeshStreamTable& table) const {
    for (int i = 0; i < m_Streams.Count(); ++i) {
        const CDmePolygonMeshDataStream* stream = m_Streams.GetElement(i);
        CDmAttribute* data = stream ? stream->GetAttribute("data") : nullptr;
        if (!data) continue;
        if (data->GetType() == DmAttributeType_t::ColorArray)
            Warning("Color data not supported, attribute stream '%s' will be discarded\n", stream->GetName());
        const int semantic = FindSemanticOfStream(*stream);
        PolygonMeshStreamDesc_t desc =
            MakeStreamDesc(*stream, semantic < 0 ? nullptr : &GetInfo(MeshSemantic(semantic)));
        if (const CDmePolygonMeshSubdivisiondataBinding* binding = stream->m_SubdivisionBinding) {
            // Documents hold these three as int32_t, while the description has a byte for each, so
            // just the low eight bits get through.
            desc.linkKind = uint8_t(binding->m_nStreamSourceType);
            desc.subdivisionStream = {uint8_t(binding->m_nTargetDataType), uint8_t(binding->m_nTargetStreamIndex)};
        }
        WithMeshArrayType(data->GetType(), [&]<class T>(std::type_identity<T>) {
            const CDmArrayRef<T> values(data);
            // The copy below relies on this check: it writes as many values as the attribute has,
            // and a longer array would run past the elements of the table.
            if (values.Count() != table.GetElementCount()) return;
            MeshStreamWriter<T> writer(table, table.CreateStream(MeshValueKindOf<T>::value, desc, semantic));
            if (writer) std::ranges::copy(values, writer.values.begin());
        });
    }
}

void CDmePolygonMeshSubdivisionData::AddStreamsTo(CPolygonMeshFaceVertexStreamTable& table) const {
    // Levels outside this range would give sizes that no patch can have, and they come from a
    // document that can hold any number.
    const auto isLevel = [](int32_t level) { return level >= 0 && level <= kMaxSubdivisionLevel; };
    // The levels are checked before the first one is set, so unfit data leaves the table as it
    // was.
    if (m_SubdivisionLevels.Count() != table.GetElementCount() || !std::ranges::all_of(m_SubdivisionLevels, isLevel))
        return;
    // Set before any stream is read, since the size of a patch follows from the level of its
    // corner.
    for (int corner = 0; corner < m_SubdivisionLevels.Count(); ++corner)
        table.SetSubdivisionLevel(corner, m_SubdivisionLevels[corner]);
    for (int i = 0; i < m_Streams.Count(); ++i) {
        const CDmePolygonMeshDataStream* stream = m_Streams.GetElement(i);
        CDmAttribute* data = stream ? stream->GetAttribute("data") : nullptr;
        if (!data) continue;
        const int semantic = FindSemanticByStandardName<SubdivisionSemantic>(*stream);
        const PolygonMeshStreamDesc_t desc =
            MakeStreamDesc(*stream, semantic < 0 ? nullptr : &GetInfo(SubdivisionSemantic(semantic)));
        WithMeshArrayType(data->GetType(), [&]<class T>(std::type_identity<T>) {
            const CDmArrayRef<T> values(data);
            const PolygonMeshStreamId_t id = table.CreateSubdivisionStream(MeshValueKindOf<T>::value, desc, semantic);
            // From here on the stream has to be released again, which is why the loop below ends
            // with break and not with return.
            if (!table.AcquireSubdivisionStream(id)) return;
            int first = 0;
            for (int corner = 0; corner < table.GetElementCount(); ++corner) {
                const int count = SubdivisionPointCount(m_SubdivisionLevels[corner]);
                // Data that is too short gives the patches that fit as a whole and leaves out the
                // rest. With point counts of 9 and 25 but 20 values, the first patch is read, then
                // 9 + 25 = 34 exceeds 20 and the loop ends.
                if (first + count > values.Count()) break;
                // Corners without points get no patch. It also keeps values[first] from being read
                // when first already stands at the end of the array.
                if (count > 0)
                    std::ranges::copy_n(&values[first], count, table.GetOrCreatePatch<T>(id, corner).begin());
                first += count;
            }
            table.ReleaseSubdivisionStream(id);
        });
    }
}
