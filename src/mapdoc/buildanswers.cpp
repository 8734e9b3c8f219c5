// What nodes say to the map's build unless their type says more.

#include "mapdoc/buildrecords.h"
#include "mapdoc/mapnode.h"
#include "morv0/keyvalues.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "polygonmesh/polygonmeshdata.h"
#include "polygonmesh/staticoverlay.h"

MapBuildInfo_t CMapNode::GetBuildInfo() const { return {}; }
CUtlStringToken CMapNode::GetLightGroupToken() const { return {}; }
std::optional<BuilderMeshRecord_t> CMapNode::GetBuilderMesh(MapMeshPart, bool) const { return {}; }
std::vector<StaticOverlayInstance_t> CMapNode::GetStaticOverlays() { return {}; }
void CMapNode::CollectModels(std::span<CMapInstance* const>, std::vector<MapModelRecord_t>&) const {}
std::optional<GlobalMapImages_t> CMapNode::GetGlobalMapImages() const { return {}; }
ParticleSnapshot_t CMapNode::GetParticleSnapshot() const { return {}; }

// Nested keys become tables by recursion. With a = 1, b = 2, a = 3 the result is a = [1, 3], b =
// 2; a further a is appended to the same array.
KeyValues3 MakeRecordKeys(const KeyValues& keys) {
    KeyValues3 table(KV3BasicType::Table);
    for (const KeyValues& key : keys.SubKeys()) {
        KeyValues3* value = table.FindMember(key.GetName());
        if (value && !value->IsArray()) {
            // The first value is copied out because making the array discards it. This happens at
            // the second key of a name; from the third on the member is an array already.
            const KeyValues3 first = *value;
            value->SetToEmptyArray();
            *value->ArrayAddToTail() = first;
        }
        // For a name that was there before, this is a new last element of its array, otherwise a
        // new member of the table.
        value = value ? value->ArrayAddToTail() : table.FindOrCreateMember(key.GetName());
        switch (key.GetDataType()) {
        // The nested result is a table and not an array, so a second section of the same name
        // still triggers the change to an array above.
        case KeyValues::TYPE_NONE: *value = MakeRecordKeys(key); break;
        case KeyValues::TYPE_INT: value->SetInt(key.GetInt()); break;
        case KeyValues::TYPE_FLOAT: value->SetFloat(key.GetFloat()); break;
        case KeyValues::TYPE_STRING: value->SetString(key.GetString()); break;
        }
    }
    return table;
}

void CMapNode::SerializeAuxiliaryDataFiles(std::vector<MapAuxiliaryFile_t>& files) const {
    // A node without a file name wants no snapshot, so it returns without a warning and before the
    // data are gathered.
    if (m_ParticleSnapshotFile.IsEmpty()) return;
    const ParticleSnapshot_t snapshot = GetParticleSnapshot();
    if (snapshot.positions.empty())
        return Warning("Particle snapshot data for file %s is empty. File will not be generated.\n",
                       m_ParticleSnapshotFile.Get());
    CPolygonMeshData mesh;
    // The vertices come first, as their number sets the room in the streams. The copy below has no
    // bound of its own: a list may have fewer values than there are positions, but not more.
    mesh.m_Vertices.AddElements(snapshot.positions.Count());
    const auto store = [&mesh](const char* name, MeshStreamType type, const auto& values) {
        // An empty list adds no stream at all, so the file has just the kinds of data that the
        // node gave.
        if (values.empty()) return;
        CMeshStreamSet& streams = mesh.m_Vertices.m_Streams;
        std::ranges::copy(
            values,
            streams.GetStream(streams.AddStream(name, type)).GetValues<std::decay_t<decltype(values[0])>>().begin());
    };
    store("position", MeshStreamType::Position3D, snapshot.positions);
    store("normal", MeshStreamType::Normal3D, snapshot.normals);
    store("color", MeshStreamType::GenericVector3D, snapshot.colors);
    store("radius", MeshStreamType::GenericFloat, snapshot.radii);
    KeyValues3 table(KV3BasicType::Table);
    mesh.WriteKV3(table);
    CUtlString error;
    std::string text;
    if (!::SaveKV3(g_KV3Encoding_Text, g_KV3Format_Generic, table, &error, &text))
        return Warning("SerializeAuxiliaryDataFiles FAILED (save): %s\n", error.Get());
    // The entry is added after the text has been saved, so a failure leaves the list as it was.
    MapAuxiliaryFile_t& file = files.emplace_back();
    file.name = m_ParticleSnapshotFile;
    file.isParticleSnapshot = true;
    file.data.SetBufferType(true, false);
    file.data.Put(text.data(), int64_t(text.size()));
}
