/*
 * Sets up the named value streams of a polygon mesh: the standard ones for positions, normals,
 * texture axes and the like, and the extra ones with four floats per face corner.
 * EnsureStandardStreams fills in what is missing and, if the mesh has subdivision levels, ends
 * with EnsureSubdivisionStreams, which adds streams of patches and links corner streams to them.
 * An extra stream and its patch stream are described by one function, so that name, default and
 * change class agree. Rebuilding a stream can change its id, so links are set after the streams
 * are settled.
 */
#include "mapdoc/mesh/meshstreams.h"

#include "mapdoc/mesh/meshsubdivision.h"
#include "polygonmesh/texcoords.h"

#include <cstring>

// The rows are read by the number of the enum value, so they must stand in the order of
// ExtraMeshStream. The assertion below catches a missing row, but not two that are swapped.
static constexpr ExtraMeshStreamInfo kExtraStreams[] = {
    {"VertexPaintTintColor", Vector4D(1, 1, 1, 1), true},
    {"VertexPaintBlendParams", Vector4D(0, 0, 0, 0), true},
    {"VertexPaintBlendParams1", Vector4D(0, 0, 0, 0), true},
    {"PerVertexLighting", Vector4D(1, 1, 1, 0), false},
};
static_assert(std::size(kExtraStreams) == size_t(ExtraMeshStream::Count));

const ExtraMeshStreamInfo& GetExtraMeshStreamInfo(ExtraMeshStream stream) { return kExtraStreams[int(stream)]; }

// A stream as it is described. One that is there keeps its values, and its link to the patches.
static PolygonMeshStreamId_t EnsureStream(CPolygonMeshStreamTable& table, MeshValueKind kind,
                                          PolygonMeshStreamDesc_t desc, int semantic = -1) {
    // Streams are matched by name and semantic index; the kind is compared only once one is found.
    const PolygonMeshStreamId_t found = table.GetLayout().FindStream(desc.name, desc.semanticIndex);
    if (!found.IsValid()) return table.CreateStream(kind, std::move(desc), semantic);
    const PolygonMeshStreamDesc_t present = table.GetLayout()[found];
    const bool isSame = present.parameter == desc.parameter && present.changeClasses == desc.changeClasses &&
                        present.defaultValue == desc.defaultValue;
    // A stream that differs in its description alone is rebuilt below. One of another kind stays
    // as it is, because its bytes would not fit the new values, and the caller gets its id all the
    // same.
    if (isSame || found.kind != uint8_t(kind)) return found;

    CUtlVector<std::byte> values;
    const auto copyValues = [&](PolygonMeshStreamId_t id, bool toStream) {
        CPolygonMeshValueStore* store = table.AcquireStream(id);
        if (!store) return false;
        // Values travel as raw bytes, four to a word: 10 values of four words each make 160 bytes.
        const size_t size = size_t(store->GetValueCount()) * size_t(store->GetWordCount()) * 4;
        if (toStream)
            store->SetFirstValues(store->GetValueCount(), values.data());
        else
            values.assign(static_cast<const std::byte*>(store->GetData()),
                          static_cast<const std::byte*>(store->GetData()) + size);
        return table.ReleaseStream(id);
    };
    if (!copyValues(found, false)) return found; // somebody writes it right now
    // The wanted description knows nothing of links, so that of the old stream is carried over;
    // without this the corners would lose their tie to the patches.
    desc.linkKind = present.linkKind;
    desc.subdivisionStream = present.subdivisionStream;
    table.RemoveStream(found);
    // This id replaces the one found above, so callers must go on with the returned id and not
    // with one they looked up earlier.
    const PolygonMeshStreamId_t made = table.CreateStream(kind, std::move(desc), semantic);
    copyValues(made, true);
    return made;
}

static void LinkStream(CPolygonMesh& mesh, CPolygonMeshStreamTable& table, PolygonMeshStreamId_t id, uint32_t linkKind,
                       PolygonMeshStreamId_t patches = {}) {
    // Callers may hand over whatever a search by semantic gave them; an id that the table lacks
    // ends here.
    if (!table.GetLayout().HasStream(id)) return;
    const PolygonMeshStreamDesc_t& desc = table.GetLayout()[id];
    // A link that is right already leaves the layout alone, so running the Ensure functions again
    // sets nothing anew here.
    if (desc.linkKind == linkKind && desc.subdivisionStream == patches) return;
    CPolygonMeshStreamLayout layout = table.GetLayout();
    layout.SetLink(id, linkKind, patches);
    // The corner table has a second layout, that of its patches, and its SetLayout is given both.
    // The second one is handed back as it is.
    if (&table == &mesh.m_FaceVertexData)
        mesh.m_FaceVertexData.SetLayout(layout, mesh.m_FaceVertexData.GetSubdivisionLayout());
    else
        table.SetLayout(layout);
}

// A new stream has no values yet for corners that are subdivided already.
template <class T> static void MakePatches(CPolygonMesh& mesh, PolygonMeshStreamId_t id) {
    // Goes by data index instead of walking the faces, so it needs no topology. The id must belong
    // to the subdivision layout already.
    for (int i = 0; i < mesh.m_FaceVertexData.GetElementCount(); ++i) mesh.m_FaceVertexData.GetOrCreatePatch<T>(id, i);
}

// --- Extra streams --------------------------------------------------------------------------------------

static PolygonMeshStreamDesc_t DescribeExtraStream(ExtraMeshStream stream, bool ofPatches) {
    const ExtraMeshStreamInfo& info = GetExtraMeshStreamInfo(stream);
    PolygonMeshStreamDesc_t desc;
    desc.name = info.name;
    desc.semanticIndex = 0;
    desc.parameter = ofPatches ? 0 : 1; // it has a vertex buffer of its own
    desc.changeClasses = MESH_CHANGES_RENDERING;
    // The default is kept as plain storage, so the four floats are copied bytewise to its start.
    std::memcpy(desc.defaultValue.data(), &info.defaultValue, sizeof(info.defaultValue));
    return desc;
}

PolygonMeshStreamId_t GetExtraAttributeStreamId(const CPolygonMesh& mesh, ExtraMeshStream stream) {
    return mesh.m_FaceVertexData.GetLayout().FindStream(GetExtraMeshStreamInfo(stream).name, 0);
}

PolygonMeshStreamId_t AddExtraAttributeStream(CPolygonMesh& mesh, ExtraMeshStream stream) {
    const CPolygonMeshChangeGuard change(mesh, "AddExtraAttributeStream");
    auto& corners = mesh.m_FaceVertexData;
    // This also refreshes the description of a stream that is there, which may change its id. The
    // link below therefore uses the id returned here.
    const PolygonMeshStreamId_t id = EnsureStream(corners, MeshValueKind::Vector4D, DescribeExtraStream(stream, false));
    if (!id.IsValid()) return id;
    // The patch stream bears the same name as the corner stream, so it is found even when no link
    // leads to it yet.
    PolygonMeshStreamId_t patches = corners.GetSubdivisionLayout().FindStream(GetExtraMeshStreamInfo(stream).name, 0);
    // Without subdivision levels there is nothing to hold patches. EnsureSubdivisionStreams calls
    // this function again for the extra streams that are present, and then the patch stream is
    // made.
    if (!patches.IsValid() && mesh.HasSubdivisionLevels()) {
        patches = corners.CreateSubdivisionStream(MeshValueKind::Vector4D, DescribeExtraStream(stream, true));
        MakePatches<Vector4D>(mesh, patches);
    }
    // Kind 0 means that the patches hold values of their own instead of ones computed from the
    // surface.
    if (patches.IsValid()) LinkStream(mesh, corners, id, 0, patches);
    return id;
}

static void RemoveSubdivisionStream(CPolygonMesh& mesh, PolygonMeshStreamId_t id) {
    auto& corners = mesh.m_FaceVertexData;
    if (!corners.GetSubdivisionLayout().HasStream(id)) return;
    // The change is made on a copy of the layout, and then both layouts are set together, with
    // that of the corners unchanged.
    CPolygonMeshStreamLayout layout = corners.GetSubdivisionLayout();
    layout.RemoveStream(id);
    corners.SetLayout(CPolygonMeshStreamLayout(corners.GetLayout()), layout);
}

void RemoveExtraAttributeStream(CPolygonMesh& mesh, ExtraMeshStream stream) {
    const CPolygonMeshChangeGuard change(mesh, "RemoveExtraAttributeStream");
    const char* name = GetExtraMeshStreamInfo(stream).name;
    mesh.m_FaceVertexData.RemoveStream(GetExtraAttributeStreamId(mesh, stream));
    // Searched by name and not through the link, since the corner stream that held the link has
    // been removed by now.
    RemoveSubdivisionStream(mesh, mesh.m_FaceVertexData.GetSubdivisionLayout().FindStream(name, 0));
}

void RemoveUnmanagedExtraAttributeStreams(CPolygonMesh& mesh) {
    for (int i = 0; i < int(ExtraMeshStream::Count); ++i)
        if (!kExtraStreams[i].followsMaterials) RemoveExtraAttributeStream(mesh, ExtraMeshStream(i));
}

// --- Standard streams -----------------------------------------------------------------------------------

void EnsureStandardStreams(CPolygonMesh& mesh) {
    mesh.m_VertexData.FindOrCreateStream(MeshSemantic::Position, MeshValueKind::Vector);
    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Normal, MeshValueKind::Vector);
    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Tangent, MeshValueKind::Vector4D);
    mesh.m_FaceVertexData.FindOrCreateStream(MeshSemantic::Texcoord, MeshValueKind::Vector2D);
    mesh.m_EdgeData.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);

    // The material index gets another change class than its semantic describes. EnsureStream is
    // used for that reason: it rebuilds a stream whose class differs and keeps the values.
    PolygonMeshStreamDesc_t materials(GetMeshSemanticInfo(MeshSemantic::MaterialIndex));
    materials.changeClasses = MESH_CHANGES_CLASS8;
    EnsureStream(mesh.m_FaceData, MeshValueKind::Int, materials, int(MeshSemantic::MaterialIndex));
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::TextureAxisU, MeshValueKind::Vector4D);
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::TextureAxisV, MeshValueKind::Vector4D);
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::TextureScale, MeshValueKind::Vector2D);
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::Flags, MeshValueKind::Int);
    mesh.m_FaceData.FindOrCreateStream(MeshSemantic::LightmapScaleBias, MeshValueKind::Int);

    for (int i = 0; i < int(ExtraMeshStream::Count); ++i) // files don't say what their defaults are
        if (GetExtraAttributeStreamId(mesh, ExtraMeshStream(i)).IsValid())
            EnsureStream(
                mesh.m_FaceVertexData, MeshValueKind::Vector4D, DescribeExtraStream(ExtraMeshStream(i), false));
    // Comes last, because it links streams by id and the steps above may still create or replace
    // them.
    if (mesh.HasSubdivisionLevels()) EnsureSubdivisionStreams(mesh);
}

void EnsureSubdivisionStreams(CPolygonMesh& mesh) {
    auto& corners = mesh.m_FaceVertexData;
    const auto hasStream = [&](SubdivisionSemantic semantic) {
        return corners.GetSubdivisionLayout().GetStreamBySemantic(semantic).IsValid();
    };
    if (!hasStream(SubdivisionSemantic::Displacement))
        MakePatches<Vector>(
            mesh, corners.FindOrCreateSubdivisionStream(SubdivisionSemantic::Displacement, MeshValueKind::Vector));
    // Must be asked before the next call creates the stream. Coordinates that are there are kept;
    // only a new stream has them computed below.
    const bool hadTexcoords = hasStream(SubdivisionSemantic::Texcoord);
    const PolygonMeshStreamId_t texcoords =
        corners.FindOrCreateSubdivisionStream(SubdivisionSemantic::Texcoord, MeshValueKind::Vector2D);

    // What is computed from the displaced surface, and what has values of its own there.
    enum : uint32_t { OwnValues, SurfacePosition, SurfaceNormal, SurfaceTangent };
    const auto linkCorners = [&](MeshSemantic semantic, uint32_t kind, PolygonMeshStreamId_t patches = {}) {
        LinkStream(mesh, corners, corners.GetLayout().GetStreamBySemantic(semantic), kind, patches);
    };
    LinkStream(mesh,
               mesh.m_VertexData,
               mesh.m_VertexData.GetLayout().GetStreamBySemantic(MeshSemantic::Position),
               SurfacePosition);
    linkCorners(MeshSemantic::Normal, SurfaceNormal);
    linkCorners(MeshSemantic::Tangent, SurfaceTangent);
    linkCorners(MeshSemantic::Texcoord, OwnValues, texcoords);
    // Needs the displacement stream from above, as the coordinates are spread by lengths on the
    // displaced surface. Patches are made on the way, so MakePatches isn't called for this stream.
    if (!hadTexcoords) UpdatePatchTexcoordsOfFaces(mesh, mesh.GetAllFaces());
    for (int i = 0; i < int(ExtraMeshStream::Count); ++i)
        if (GetExtraAttributeStreamId(mesh, ExtraMeshStream(i)).IsValid())
            AddExtraAttributeStream(mesh, ExtraMeshStream(i));
}

void SetSecondTexcoordSet(CPolygonMesh& mesh, bool isThere) {
    const std::array<MeshSemantic, 4>& semantics = GetTextureCoordinateSetSemantics(1);
    static constexpr MeshValueKind kinds[] = {
        MeshValueKind::Vector2D, MeshValueKind::Vector4D, MeshValueKind::Vector4D, MeshValueKind::Vector2D};
    for (int i = 0; i < 4; ++i) {
        // Entry 0 is the coordinate itself, one per corner. Entries 1 to 3 are the U axis, the V
        // axis and the scale, one per face, and the kinds above follow the same order.
        CPolygonMeshStreamTable& table = i == 0 ? mesh.m_FaceVertexData : mesh.m_FaceData;
        if (isThere)
            table.FindOrCreateStream(semantics[i], kinds[i]);
        else
            table.RemoveStream(table.GetLayout().GetStreamBySemantic(semantics[i]));
    }
}
