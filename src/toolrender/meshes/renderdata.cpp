/*
 * Keeps the buffers of a mesh in step with it. Update compares mesh, options and materials, and
 * only when something differs drops everything and calls Build, which sorts the faces by batch,
 * has BuildBatch turn them into vertices and indices, and then creates the buffers. Each face that
 * is built also goes into one list of overlay vertices for all batches, from which
 * BuildBuffersForFaces later cuts out single faces. Every build gets a new number, by which
 * instances see whether their own buffers still fit.
 */
#include "toolrender/meshes/renderdata.h"

#include "iface/globals.h"
#include "morv0/threads.h"
#include "toolrender/meshes/renderlayout.h"

#include <atomic>
#include <bit>
#include <cstring>

namespace {

// The stride is given apart from the type, since vertices come as plain words: 96 bytes with a
// stride of 32 are 3 elements. Null without a device or data.
template <class T> RenderBufferPtr CreateBuffer(RenderBufferKind kind, int stride, const char* name, const T& data) {
    const auto bytes = std::as_bytes(std::span(data));
    if (!g_pRenderDevice || bytes.empty()) return nullptr;
    return g_pRenderDevice->CreateBuffer({kind, int32_t(bytes.size() / size_t(stride)), stride, name}, bytes);
}
RenderBufferPtr CreateIndexBuffer(const CUtlVector<int>& indices, const char* name) {
    return CreateBuffer(RenderBufferKind::Indices, 4, name, indices);
}

Vector GetVector(const uint32_t* words) {
    return Vector(std::bit_cast<float>(words[0]), std::bit_cast<float>(words[1]), std::bit_cast<float>(words[2]));
}

// Words of a record that go into a vertex.
struct WordCopy {
    // All in words of 4 bytes: from in the record, to in the vertex.
    int from, to, count;
};

void CopyWords(const uint32_t* record, std::span<const WordCopy> copies, uint32_t* vertex) {
    for (const WordCopy& copy : copies) std::copy_n(record + copy.from, copy.count, vertex + copy.to);
}

// The data that a mesh has under the name, cut to the room that there is.
std::optional<WordCopy> FindWords(const CPolygonMesh& mesh, const CMeshFaceBuilder& builder, TextView name, int to,
                                  int count) {
    // Data of the vertices wins over that of the corners. Whole numbers are passed over, since the
    // words are read as floats.
    for (SubdivisionPatchData data : {SubdivisionPatchData::OfVertices, SubdivisionPatchData::OfCorners}) {
        const bool isOfVertices = data == SubdivisionPatchData::OfVertices;
        const auto& layout = isOfVertices ? mesh.m_VertexData.GetLayout() : mesh.m_FaceVertexData.GetLayout();
        const PolygonMeshStreamId_t id = layout.FindStream(name, 0);
        if (id.IsValid() && MeshValueKind(id.kind) != MeshValueKind::Int)
            return WordCopy{
                builder.GetRecordWord(data, id), to, std::min(count, StreamDataTypeComponentCount(id.kind))};
    }
    return {};
}

// Where the words of a record go: into the vertex buffers of a batch, and into that of the overlays.
struct RecordCopies {
    CUtlVector<WordCopy> streams[2], overlay;
    std::optional<WordCopy> texcoord; // nothing: the mesh has none
};

RecordCopies FindCopies(const CPolygonMesh& mesh, const CMeshFaceBuilder& builder, const MeshRenderBatch_t& batch) {
    RecordCopies copies;
    for (int slot = 0; slot < 2; ++slot)
        for (int i = 0; i < batch.streams[slot].fields.Count(); ++i) {
            const MeshBatchStream_t::Field_t& field = batch.streams[slot].fields[i];
            copies.streams[slot].push_back({builder.GetRecordWord(field.data, field.stream),
                                            batch.streams[slot].layout[i].offset / 4,
                                            StreamDataTypeComponentCount(field.stream.kind)});
        }
    // Places in words, which must match the bytes in GetOverlayLayout: 3 is 12 there, and 6 is 24.
    static constexpr struct {
        const char* name;
        int to, count;
    } kOverlayFields[] = {{"position", 0, 3}, {"normal", 3, 3}, {"tangent", 6, 4}};
    for (const auto& [name, to, count] : kOverlayFields)
        if (const auto found = FindWords(mesh, builder, name, to, count)) copies.overlay.push_back(*found);
    copies.texcoord = FindWords(mesh, builder, "texcoord", 0, 2);
    return copies;
}

// For each triangle, how long a unit of texture coordinates is. A record's texture coordinates begin at `texcoord`.
void AppendTexelDensities(const MeshFaceGeometry& face, std::span<const MeshOverlayVertex_t> vertices, int recordWords,
                          int texcoord, std::vector<float>& densities) {
    // Twice the area of the triangle; the factor cancels out in the quotient.
    const auto area = [](const Vector(&p)[3]) { return CrossProduct(p[1] - p[0], p[2] - p[0]).Length(); };
    for (int i = 0; i < face.triangles.Count(); i += 3) {
        Vector corners[3], texcoords[3];
        for (int k = 0; k < 3; ++k) {
            const int vertex = face.triangles[i + k];
            const uint32_t* uv = &face.records[vertex * recordWords + texcoord];
            // The span begins at the first vertex of this face, so one number serves both lists.
            const std::array<float, 3>& position = vertices[size_t(vertex)].position;
            corners[k] = Vector(position[0], position[1], position[2]);
            texcoords[k] = Vector(std::bit_cast<float>(uv[0]), std::bit_cast<float>(uv[1]), 0);
        }
        // The root turns a ratio of areas into one of lengths: a triangle with sides of 64 and 64
        // units over texture sides of 1 and 1 gives 64. Triangles without texture area are left
        // out, among them those of a face that crosses itself, whose indices are all 0.
        if (const float covered = area(texcoords); covered > 0) densities.push_back(std::sqrt(area(corners) / covered));
    }
}

// Textures are as fine as the finest faces want them, but for a tenth of the triangles on each side.
float GetTexelDensity(std::vector<float>& samples) {
    // Has to come first, as 2 * 0 - 2 would wrap around to a huge number.
    if (samples.empty()) return 0;
    // Short units mean fine textures, so the place counts from the low end: with 51 samples it is
    // (102 - 2) / 10 = 10. Finding it changes the order of the list.
    const auto sample = samples.begin() + std::ptrdiff_t((2 * samples.size() - 2) / 10);
    std::ranges::nth_element(samples, sample);
    return *sample;
}

} // namespace

RenderRayTracingPtr CreateMeshRayTracing(const RenderBufferPtr& vertices, const RenderBufferPtr& indices) {
    // The buffers are tested first: where they exist, there is a device to ask.
    if (!vertices || !indices || !g_pRenderDevice->HasCapability(RenderCapability::RayTracing)) return nullptr;
    // No offset is given for the positions, so they have to stand at the beginning of a vertex.
    return g_pRenderDevice->CreateRayTracing({.vertices = vertices,
                                              .stride = vertices->GetDesc().stride,
                                              .vertexCount = vertices->GetDesc().count,
                                              .indices = indices,
                                              .triangleCount = indices->GetDesc().count / 3,
                                              .name = "PolygonMeshBLASTriangleDesc"});
}

// --- Keeping up with the mesh ---

uint64_t CPolygonMeshRenderData::GetStamp(const CPolygonMesh& mesh) {
    // Each of them only goes up.
    const std::array<uint64_t, 4> stamps = mesh.GetChangeStamps();
    // The sum therefore rises whenever one of these three does, and a single number is enough to
    // compare. The stamp at index 2 is left out.
    return stamps[0] + stamps[1] + stamps[3];
}

int CPolygonMeshRenderData::Update(const CPolygonMesh& mesh, std::span<const MeshRenderMaterial_t> materials,
                                   const MeshRenderOptions_t& options, CUtlVector<FaceHandle_t>* failed) {
    std::scoped_lock lock(m_Mutex);
    if (failed) failed->clear();
    // One material serves for all slots; otherwise there must be enough for each of them. If not,
    // the result is 0 and earlier buffers stay as they are.
    if (materials.empty() || (int(materials.size()) < mesh.GetMaterialCount() && materials.size() != 1)) return 0;
    const bool isUpToDate = m_nBuildNumber != 0 && IsOf(mesh) && options == m_Options &&
                            std::ranges::equal(m_Batches, materials, IsMeshBatchUpToDate);
    if (!isUpToDate) {
        ReleaseBuffers();
        m_pMesh = &mesh;
        m_nMeshStamp = GetStamp(mesh);
        m_Options = options;
        m_Batches.clear();
        for (const MeshRenderMaterial_t& material : materials) m_Batches.push_back(MakeMeshBatch(mesh, material));
        Build(mesh);
        // Shared by all meshes, so that no two builds have the same number. The first one is 1,
        // since 0 means no buffers.
        static std::atomic<uint64_t> lastBuild = 0;
        m_nBuildNumber = ++lastBuild;
    }
    // Also when nothing had to be built: the list is kept from the last build.
    if (failed) *failed = m_FailedFaces;
    return m_nFaceCount;
}

// Takes no lock itself; Update calls it while it holds the mutex. The batches stay in their list,
// without buffers and with counts of 0.
void CPolygonMeshRenderData::ReleaseBuffers() {
    m_nBuildNumber = 0;
    m_nFaceCount = 0;
    for (MeshRenderBatch_t& batch : m_Batches) {
        batch.faceCount = batch.vertexCount = batch.indexCount = 0;
        batch.indices = nullptr;
        batch.rayTracing = nullptr;
        for (MeshBatchStream_t& stream : batch.streams) stream.vertices = nullptr;
    }
    m_pOverlayVertices = nullptr;
    for (RenderBufferPtr& buffer : m_OverlayIndices) buffer = nullptr;
    for (CUtlVector<int>& indices : m_Indices) indices.clear();
    m_Vertices.clear();
    m_Faces.clear();
    m_FailedFaces.clear();
    m_Bounds.Clear();
}

// --- Building ---

void CPolygonMeshRenderData::Build(const CPolygonMesh& mesh) {
    if (mesh.GetPositions().empty()) return;
    const CPolygonMeshStreamTable& faceData = mesh.m_FaceData;
    const auto flags = faceData.GetValues<int>(MeshSemantic::Flags);
    const auto materials = faceData.GetValues<int>(MeshSemantic::MaterialIndex);
    // Sorted by batch first, so that BuildBatch can number the vertices of each batch without
    // gaps.
    std::vector<CUtlVector<FaceHandle_t>> faces(m_Batches.size());
    for (int i = 0; i < faceData.GetElementCount(); ++i) {
        constexpr int kHidden = 3, kTakesOverride = 4;
        const int faceFlags = flags.empty() ? 0 : flags[i];
        // Either of the two bits is enough to hide a face.
        if (faceFlags & kHidden) continue;
        // A single batch takes faces whatever their material index is.
        int batch = m_Batches.Count() > 1 && !materials.empty() ? materials[i] : 0;
        if (m_Options.overrideMaterial >= 0 && faceFlags & kTakesOverride) batch = m_Options.overrideMaterial;
        // Faces whose batch doesn't exist, or has nothing in its first stream, are left out.
        if (batch >= 0 && batch < m_Batches.Count() && m_Batches[batch].streams[0].stride > 0)
            faces[batch].push_back(faceData.GetOwner<FaceHandle_t>(i));
    }

    // Found by the index of the face's data. Faces that were left out keep an empty entry.
    m_Faces.resize(size_t(faceData.GetElementCount()));
    // One builder for all batches, so they share its cached patches and triangle patterns. The
    // batches are built in turn, because they append to the same overlay lists.
    CMeshFaceBuilder builder(mesh, m_Options.useSubdivision);
    std::vector<BatchData> built(m_Batches.size());
    for (size_t i = 0; i < built.size(); ++i)
        if (!faces[i].IsEmpty()) built[i] = BuildBatch(mesh, builder, m_Batches[int(i)], faces[i]);

    // Large meshes take most of their time to get into the buffers. Of small ones, there may be many.
    std::vector<std::function<void()>> copies{[this] {
        m_pOverlayVertices = CreateBuffer(
            RenderBufferKind::Vertices, int(sizeof(MeshOverlayVertex_t)), "Polymesh auxiliary", m_Vertices);
    }};
    static constexpr const char* kNames[] = {"Polymesh triangle", "Polymesh wireframe", "Polymesh grid lines"};
    // Each job writes to a member of its own, so all of them can run side by side.
    for (int kind = 0; kind < 3; ++kind)
        copies.push_back([this, kind] { m_OverlayIndices[kind] = CreateIndexBuffer(m_Indices[kind], kNames[kind]); });
    for (size_t i = 0; i < built.size(); ++i) {
        MeshRenderBatch_t& batch = m_Batches[int(i)];
        copies.push_back([&, i] { batch.indices = CreateIndexBuffer(built[i].indices, "Polymesh batch"); });
        for (size_t slot = 0; slot < batch.streams.size(); ++slot)
            copies.push_back([&, i, slot] {
                MeshBatchStream_t& stream = batch.streams[slot];
                // A stride of 0 means that the batch has nothing in this stream, and the buffer
                // stays null.
                if (stream.stride > 0)
                    stream.vertices = CreateBuffer(
                        RenderBufferKind::Vertices, stream.stride, "Polymesh batch", built[i].vertices[slot]);
            });
    }
    constexpr int kLarge = 100000;
    if (m_Vertices.Count() < kLarge)
        for (const auto& copy : copies) copy();
    else
        ParallelFor(
            int(copies.size()), [&](int k) { copies[size_t(k)](); }, "Mesh buffers");
    // Needs the finished buffers, so it comes after all jobs.
    for (MeshRenderBatch_t& batch : m_Batches)
        batch.rayTracing = CreateMeshRayTracing(batch.streams[0].vertices, batch.indices);
}

CPolygonMeshRenderData::BatchData CPolygonMeshRenderData::BuildBatch(const CPolygonMesh& mesh,
                                                                     CMeshFaceBuilder& builder,
                                                                     MeshRenderBatch_t& batch,
                                                                     std::span<const FaceHandle_t> faces) {
    const RecordCopies copies = FindCopies(mesh, builder, batch);
    const int words = builder.GetRecordWords();
    BatchData data;
    std::vector<float> densities;

    // Room for what faces have on average. Growing step by step takes longer than all the rest.
    const size_t corners = faces.size() * size_t(mesh.m_FaceVertexData.GetElementCount()) / size_t(mesh.GetFaceCount());
    // Only an estimate: 3 faces of a mesh with 24 corners on 6 faces count as 12 corners.
    // Subdivided faces bring more, and then the lists grow.
    for (int slot = 0; slot < 2; ++slot) data.vertices[slot].reserve(corners * size_t(batch.streams[slot].stride) / 4);
    batch.sources.reserve(corners);
    m_Vertices.reserve(m_Vertices.size() + corners);
    data.indices.reserve((corners - faces.size()) * 3);
    densities.reserve(corners - faces.size());
    for (CUtlVector<int>& list : std::span(m_Indices).first(2)) list.reserve(list.size() + corners * 2);

    for (const FaceHandle_t face : faces) {
        // The next call overwrites this, so everything needed is copied before the loop goes on.
        const MeshFaceGeometry& built = builder.Build(face);
        // Such a face still gets its vertices and border lines; only its triangles cover nothing.
        if (!built.hasTriangles) m_FailedFaces.push_back(face);
        const int first = m_Vertices.Count();
        for (int i = 0; i < built.sources.Count(); ++i) {
            const uint32_t* record = &built.records[i * words];
            for (int slot = 0; slot < 2; ++slot) {
                CUtlVector<uint32_t>& vertices = data.vertices[slot];
                const size_t at = vertices.size();
                vertices.resize(at + size_t(batch.streams[slot].stride) / 4);
                CopyWords(record, copies.streams[slot], vertices.data() + at);
            }
            // Zeros remain where the mesh has no such data or less of it: a tangent of three
            // floats gets 0 as its fourth.
            std::array<uint32_t, 10> overlay{};
            CopyWords(record, copies.overlay, overlay.data());
            m_Vertices.push_back(std::bit_cast<MeshOverlayVertex_t>(overlay));
            m_Bounds.AddPoint(GetVector(overlay.data()));
            // Tells instances how many samples their streams must have to fit this batch.
            batch.maxSource = std::max({batch.maxSource, built.sources[i].a, built.sources[i].b});
        }
        // These indices count from the batch's first vertex, those of the overlays from the first
        // vertex of all batches. The count of the batch may therefore go up only after this.
        for (const int vertex : built.triangles) data.indices.push_back(batch.vertexCount + vertex);
        // One for each vertex, in order: instances make their own vertices from them.
        batch.sources.insert(batch.sources.end(), built.sources.begin(), built.sources.end());
        batch.vertexCount += built.sources.Count();
        ++batch.faceCount;

        FaceRanges& ranges = m_Faces[mesh.GetFaceDataIndex(face)];
        ranges = {face, {first, built.sources.Count()}, {}};
        AddOverlayIndices(built, ranges);
        if (copies.texcoord)
            AppendTexelDensities(
                built, std::span(m_Vertices).subspan(size_t(first)), words, copies.texcoord->from, densities);
    }
    batch.indexCount = data.indices.Count();
    batch.texelDensity = GetTexelDensity(densities);
    m_nFaceCount += batch.faceCount;
    return data;
}

void CPolygonMeshRenderData::AddOverlayIndices(const MeshFaceGeometry& built, FaceRanges& ranges) {
    const CUtlVector<int>* lists[] = {&built.triangles, &built.wire, &built.grid};
    for (int kind = 0; kind < 3; ++kind) {
        // Noted before the indices are added, while the count is still the beginning of the range.
        // Grid lines get no ranges, so they can't be cut out for single faces.
        if (kind < 2) ranges.indices[kind] = {m_Indices[kind].Count(), lists[kind]->Count()};
        for (const int vertex : *lists[kind]) m_Indices[kind].push_back(ranges.vertices.first + vertex);
    }
}

// --- Overlays ---

const RenderInputLayout_t* CPolygonMeshRenderData::GetOverlayLayout() {
    // Ten floats, 40 bytes in all, like the overlay words that BuildBatch fills.
    static constexpr PackedInputLayoutField_t kFields[] = {{"position", 0, VERTEX_FORMAT_FLOAT3, 0},
                                                           {"normal", 0, VERTEX_FORMAT_FLOAT3, 12},
                                                           {"tangent", 0, VERTEX_FORMAT_FLOAT4, 24}};
    return GetMeshInputLayout(kFields);
}

std::optional<MeshFaceBuffers_t> CPolygonMeshRenderData::BuildBuffersForFaces(const CPolygonMesh& mesh,
                                                                              std::span<const FaceHandle_t> faces,
                                                                              MeshOverlayKind kind) const {
    std::scoped_lock lock(m_Mutex);
    if (kind == MeshOverlayKind::GridLines) return {};
    CUtlVector<MeshOverlayVertex_t> vertices;
    CUtlVector<int> indices;
    for (FaceHandle_t face : faces) {
        const int index = mesh.GetFaceDataIndex(face);
        // Faces may have come, gone or moved since.
        if (index < 0 || index >= m_Faces.Count() || m_Faces[index].face != face) continue;
        const FaceRanges& ranges = m_Faces[index];
        // Has to be taken before the vertices are added. It may be negative: a face that began at
        // 100 and now follows 4 vertices moves by -96, so index 102 becomes 6.
        const int moved = vertices.Count() - ranges.vertices.first;
        const auto added = std::span(m_Vertices).subspan(size_t(ranges.vertices.first), size_t(ranges.vertices.count));
        vertices.insert(vertices.end(), added.begin(), added.end());
        const Range& range = ranges.indices[int(kind)];
        for (int i : std::span(m_Indices[int(kind)]).subspan(size_t(range.first), size_t(range.count)))
            indices.push_back(i + moved);
    }
    MeshFaceBuffers_t buffers{
        CreateBuffer(RenderBufferKind::Vertices, int(sizeof(MeshOverlayVertex_t)), "Polygon mesh faces", vertices),
        CreateIndexBuffer(indices, "Polygon mesh faces")};
    // Without a device, or when none of the faces is found, there is no result rather than half of
    // one.
    if (!buffers.vertices || !buffers.indices) return {};
    return buffers;
}
