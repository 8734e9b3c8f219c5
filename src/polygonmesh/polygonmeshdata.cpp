/*
 * Keeps the values of morphs, the material and text lists, and answers questions about the mesh as
 * a whole: whether it is empty, fits another one, or has changed. A morph holds a map from element
 * id to entry, a list of ids and the value streams, and adding or removing an entry has to touch
 * all three. Materials and texts are referred to by index, so merging a list returns a table that
 * translates the other mesh's indices into those here. The checksum reads the four element tables
 * by position, then both text lists.
 */
#include "polygonmesh/polygonmeshdata.h"

#include "morv0/hash.h"

#include <cstring>

namespace {

// Gives the lowest matching index, so a search without case among texts that differ only in case
// finds the first of them.
int FindText(const CUtlVector<CUtlString>& list, TextView text, bool caseSensitive) {
    for (int i = 0; i < list.Count(); ++i)
        if (caseSensitive ? list[i] == text : K_stricmp_fast(list[i], text) == 0) return i;
    return -1;
}

// Adds the texts of `from` that are missing, and tells where each of them is now.
CUtlVector<int> MergeTexts(CUtlVector<CUtlString>& list, const CUtlVector<CUtlString>& from,
                           std::optional<std::span<const int>> indices, bool caseSensitive) {
    // Merging {"b", "C", "c"} into {"a", "b"} without case gives {1, 2, 2}: "C" is added at 2, and
    // "c" then finds it there.
    CUtlVector<int> places(from.size(), -1);
    auto merge = [&](int index) {
        // A listed index outside `from` is skipped and has no place in the result.
        if (!from.IsValidIndex(index)) return;
        const CUtlString text = from[index]; // a list may be merged with itself
        int place = FindText(list, text, caseSensitive);
        places[index] = place >= 0 ? place : list.AddToTail(text);
    };
    if (indices)
        for (int index : *indices) merge(index);
    else
        for (int index = 0; index < places.Count(); ++index) merge(index);
    return places;
}

} // namespace

// --- Morphs ---

int CMeshMorph::FindEntry(uint32_t elementId) const {
    auto found = m_EntryOfId.find(elementId);
    return found == m_EntryOfId.end() ? -1 : found->second;
}

int CMeshMorph::AddEntry(uint32_t elementId) {
    // The current count is where a new entry will land; try_emplace ignores it when the id is
    // known. Id and value are then appended together, so that one index serves both.
    auto [entry, isNew] = m_EntryOfId.try_emplace(elementId, m_ElementIds.Count());
    if (isNew) {
        m_ElementIds.push_back(elementId);
        m_Values.AddValue();
    }
    return entry->second;
}

bool CMeshMorph::RemoveEntry(uint32_t elementId) {
    auto found = m_EntryOfId.find(elementId);
    if (found == m_EntryOfId.end()) return false;
    // Read before the erase, which invalidates the iterator.
    int entry = found->second;
    m_EntryOfId.erase(found);
    m_Values.RemoveValue(entry);
    m_ElementIds.FastRemove(entry);
    // The last id has moved into the gap, but the map still has its old index. With ids {7, 9, 4},
    // removing 7 leaves {4, 9}, and 4 must now lead to 0. If the last entry was the one removed,
    // `entry` equals the new count and nothing has moved.
    if (entry < m_ElementIds.Count()) m_EntryOfId[m_ElementIds[entry]] = entry;
    return true;
}

int CMeshMorphList::AddMorph(TextView name) {
    if (FindMorph(name) >= 0) return -1;
    m_Morphs.emplace_back(name);
    return m_Morphs.Count() - 1;
}

int CMeshMorphList::FindMorph(TextView name) const {
    for (int i = 0; i < m_Morphs.Count(); ++i)
        if (K_stricmp_fast(m_Morphs[i].GetName(), name) == 0) return i;
    return -1;
}

void CMeshMorphList::RemoveElement(uint32_t elementId) {
    for (CMeshMorph& morph : m_Morphs) morph.RemoveEntry(elementId);
}

void CMeshMorphList::InterpolateElement(uint32_t to, uint32_t a, uint32_t b, float t) {
    for (CMeshMorph& morph : m_Morphs) {
        // With no values on either side the target gives up its own too, and so falls back to the
        // defaults instead of keeping what it had.
        if (morph.FindEntry(a) < 0 && morph.FindEntry(b) < 0) {
            morph.RemoveEntry(to);
            continue;
        }
        // The target's entry is made first, so that the lookups after it also find it when `to` is
        // a or b. MergeVertexInto relies on this: the vertex it keeps is both target and b.
        const int entry = morph.AddEntry(to), entryA = morph.FindEntry(a), entryB = morph.FindEntry(b);
        for (int i = 0; i < morph.m_Values.GetStreamCount(); ++i) {
            CMeshDataStream& stream = morph.m_Values.GetStream(i);
            const auto valueOf = [&](int at) { return at < 0 ? stream.GetDefaultValue() : stream.GetValue(at); };
            float value[8]; // directions, too, are differences here, which have any length
            if (BlendMeshValue(stream.GetBaseDataType(), value, valueOf(entryA), valueOf(entryB), t))
                stream.SetValue(entry, value);
        }
    }
}

// --- The whole mesh ---

bool CPolygonMeshData::IsEmpty() const {
    // Streams and morphs are not looked at: a mesh that has been given streams but no elements
    // still counts as empty.
    return m_Vertices.Count() + m_FaceVertices.Count() + m_Edges.Count() + m_Faces.Count() == 0 &&
           m_Materials.IsEmpty() && m_Strings.IsEmpty() && m_Attributes.IsNull();
}

// Resets everything that IsEmpty looks at, the attributes included.
void CPolygonMeshData::Clear() {
    m_Faces.RemoveAll();
    m_Vertices.RemoveAll();
    m_FaceVertices.RemoveAll();
    m_Edges.RemoveAll();
    m_Materials.RemoveAll();
    m_Strings.RemoveAll();
    m_Attributes.SetToNull();
}

bool CPolygonMeshData::HasMorphs() const {
    // Counts the morphs, not their entries, so a morph without any values is enough.
    return m_Vertices.m_Morphs.GetCount() + m_FaceVertices.m_Morphs.GetCount() + m_Faces.m_Morphs.GetCount() > 0;
}

bool CPolygonMeshData::HasCompatibleStreams(const CPolygonMeshData& other) const {
    auto isCompatible = [](const auto& own, const auto& theirs) {
        return own.m_Streams.HasSameStreamTypes(theirs.m_Streams) &&
               std::ranges::all_of(theirs.m_Morphs, [&](const CMeshMorph& morph) {
                   // A morph that only one of the meshes has is no conflict; only those whose
                   // names match, in any case, are compared.
                   int match = own.m_Morphs.FindMorph(morph.GetName());
                   return match < 0 || own.m_Morphs[match].m_Values.HasSameStreamTypes(morph.m_Values);
               });
    };
    return isCompatible(m_Vertices, other.m_Vertices) && isCompatible(m_FaceVertices, other.m_FaceVertices) &&
           isCompatible(m_Faces, other.m_Faces);
}

uint64_t CPolygonMeshData::ComputeChecksum() const {
    // One running state goes through all the steps below, so changing their order changes the
    // checksum of a mesh that is otherwise the same.
    uint64_t state = ~uint64_t(0);
    // Elements count by where they are, not by their handles, so that the mesh's history leaves no trace.
    auto hashNumbers = [&state](std::initializer_list<int> numbers) {
        CRC64_ProcessBuffer(&state, numbers.begin(), numbers.size() * sizeof(int));
    };
    // The terminating zero is hashed too, which keeps {"ab", "c"} apart from {"a", "bc"}.
    auto hashText = [&state](const CUtlString& text) { CRC64_ProcessBuffer(&state, text.Get(), text.size() + 1); };
    auto hashTexts = [&](const CUtlVector<CUtlString>& texts) {
        // The count marks where a list ends. Without it, a text that is the only material would
        // give the same input as that text as the only string.
        hashNumbers({texts.Count()});
        for (const CUtlString& text : texts) hashText(text);
    };
    auto hashData = [&](const auto& table) {
        using Handle = typename std::remove_cvref_t<decltype(table)>::Handle;
        table.m_Streams.HashStreams(state);
        hashNumbers({table.m_Morphs.GetCount()});
        for (const CMeshMorph& morph : table.m_Morphs) {
            hashText(morph.GetName());
            morph.m_Values.HashStreams(state);
            // Entries are hashed in their stored order, which RemoveEntry changes when it fills a
            // gap.
            for (uint32_t id : morph.GetElementIds()) hashNumbers({table.GetElementDataIndex(Handle{id})});
        }
    };

    for (const MeshVertexRecord_t& vertex : m_Vertices.Records())
        hashNumbers({m_FaceVertices.GetElementDataIndex(vertex.firstFaceVertex)});
    // A link that leads nowhere, such as nextAtVertex of a vertex's last corner, goes in as -1.
    for (const MeshFaceVertexRecord_t& corner : m_FaceVertices.Records())
        hashNumbers({m_Vertices.GetElementDataIndex(corner.vertex),
                     m_Faces.GetElementDataIndex(corner.face),
                     m_Edges.GetElementDataIndex(corner.edge),
                     m_FaceVertices.GetElementDataIndex(corner.next),
                     m_FaceVertices.GetElementDataIndex(corner.previous),
                     m_FaceVertices.GetElementDataIndex(corner.nextAtVertex)});
    for (const MeshEdgeRecord_t& edge : m_Edges.Records())
        hashNumbers({m_Vertices.GetElementDataIndex(edge.vertexA), m_Vertices.GetElementDataIndex(edge.vertexB)});
    for (const MeshFaceRecord_t& face : m_Faces.Records())
        hashNumbers({m_FaceVertices.GetElementDataIndex(face.firstFaceVertex), face.material});
    hashData(m_Vertices);
    hashData(m_FaceVertices);
    hashData(m_Edges);
    hashData(m_Faces);
    hashTexts(m_Materials);
    hashTexts(m_Strings);
    return ~state;
}

void CPolygonMeshData::WriteKV3(KeyValues3& table) const {
    if (!m_Strings.IsEmpty()) {
        KeyValues3& strings = *table.FindOrCreateMember("string_list");
        // Emptied first, so that writing into the same table again replaces the list instead of
        // adding to it.
        strings.SetToEmptyArray();
        for (const CUtlString& text : m_Strings) strings.ArrayAddToTail()->SetString(text);
    }
    m_Vertices.m_Streams.WriteKV3(*table.FindOrCreateMember("stream_data"));
}

// --- Materials ---

int CPolygonMeshData::AddMaterial() { return m_Materials.AddToTail(); }

// Behind the own name; all of it when there is none.
static const char* SkipOwnName(const CUtlString& material) { return material.c_str() + (material.rfind('|') + 1); }

const char* CPolygonMeshData::GetMaterialName(int material) const {
    // In "Wood|oak.kmat" the bar is at 4, so the result starts at 5, with "oak.kmat". It points
    // into the stored name and is good only until that name or the list changes.
    return m_Materials.IsValidIndex(material) ? SkipOwnName(m_Materials[material]) : nullptr;
}

const char* CPolygonMeshData::GetFullMaterialName(int material) const {
    return m_Materials.IsValidIndex(material) ? m_Materials[material].Get() : nullptr;
}

void CPolygonMeshData::SetMaterialName(int material, TextView name) {
    // The text is stored whole, own name included, and is not compared with the other materials,
    // so two may end up with equal names.
    if (m_Materials.IsValidIndex(material)) m_Materials[material] = name;
}

CUtlVector<int> CPolygonMeshData::FindMaterialsByName(TextView name) const {
    // Several can match: "OAK.KMAT" finds both "Wood|oak.kmat" and "Floor|oak.kmat". The indices
    // come in ascending order.
    CUtlVector<int> found;
    for (int i = 0; i < m_Materials.Count(); ++i)
        if (K_stricmp_fast(m_Materials[i], name) == 0 || K_stricmp_fast(SkipOwnName(m_Materials[i]), name) == 0)
            found.push_back(i);
    return found;
}

void CPolygonMeshData::SetFacesMaterial(std::span<const FaceHandle_t> faces, int material) {
    // An index without a material ends the whole call, so faces can't be put back to -1 this way.
    if (!m_Materials.IsValidIndex(material)) return;
    for (FaceHandle_t face : faces) m_Faces[face].material = material;
}

CUtlVector<FaceHandle_t> CPolygonMeshData::GetFacesWithMaterial(int material) const {
    CUtlVector<FaceHandle_t> faces = m_Faces.GetAllHandles();
    // The index is not checked against the list, so -1 gives the faces that have no material.
    std::erase_if(faces, [&](FaceHandle_t face) { return m_Faces[face].material != material; });
    return faces;
}

CUtlVector<int> CPolygonMeshData::MergeMaterialList(const CPolygonMeshData& other,
                                                    std::optional<std::span<const int>> indices) {
    // Only the list grows here. Faces brought over from the other mesh still carry its numbers,
    // which the caller has to translate through the result.
    return MergeTexts(m_Materials, other.m_Materials, indices, true);
}

// --- Strings ---

int CPolygonMeshData::AddString(TextView text) {
    int found = FindString(text);
    // An existing text keeps its spelling: adding "Hip" where "hip" is stored returns the index of
    // "hip".
    return found >= 0 ? found : m_Strings.AddToTail(text);
}

int CPolygonMeshData::FindString(TextView text, bool caseSensitive) const {
    return FindText(m_Strings, text, caseSensitive);
}

const char* CPolygonMeshData::GetString(int index) const {
    return m_Strings.IsValidIndex(index) ? m_Strings[index].Get() : nullptr;
}

void CPolygonMeshData::RemoveStrings(std::span<const int> indices) {
    // Counts the original positions, whatever has been removed already. It is captured by
    // reference because the algorithm may copy the predicate. Removing {0, 2} from {"a", "b", "c"}
    // leaves "b" at index 0, and numbers that data holds for it are not adjusted here.
    int index = 0;
    std::erase_if(m_Strings, [&](const CUtlString&) { return std::ranges::count(indices, index++) > 0; });
}

bool CPolygonMeshData::RenameString(TextView from, TextView to) {
    int found = FindString(from);
    // Case counts for the new text, so that a name can be put in other letters.
    if (found < 0 || FindString(to, true) >= 0) return false;
    // The index stays the same, so data that refers to the text by number follows the new one.
    m_Strings[found] = to;
    return true;
}

CUtlVector<int> CPolygonMeshData::MergeStringList(const CPolygonMeshData& other,
                                                  std::optional<std::span<const int>> indices) {
    // Letter case is ignored, unlike for materials, in line with AddString.
    return MergeTexts(m_Strings, other.m_Strings, indices, false);
}
