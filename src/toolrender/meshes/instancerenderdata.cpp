/*
 * Makes vertex buffers in which some streams hold the instance's own values, in the vertex order
 * of the batch, so that its indices still fit. UpdateRenderData sees from the build number and the
 * change counter whether there is work, then fills two slots for each batch. The getters go
 * through FindSlot, which turns away slots made for another build. A mutex guards the slots, as
 * updates replace them.
 */
#include "toolrender/meshes/instancerenderdata.h"

#include "iface/globals.h"
#include "polygonmesh/vertexattributes.h"
#include "toolrender/meshes/samples.h"

#include <bit>

namespace {

const CMeshInstanceStreamData::Stream* FindOwn(const MeshBatchStream_t::Field_t& field,
                                               const CMeshInstanceStreamData& streams) {
    const bool isOfVertices = field.data == SubdivisionPatchData::OfVertices;
    return streams.FindStream(field.stream, isOfVertices ? MESH_INSTANCE_VERTEX_DATA : MESH_INSTANCE_CORNER_DATA);
}

// Rays meet what stands at the beginning of the vertices.
bool HasOwnPositions(const MeshBatchStream_t& stream, const CMeshInstanceStreamData& streams) {
    for (int i = 0; i < stream.fields.Count(); ++i)
        if (stream.layout[i].offset == 0 && FindOwn(stream.fields[i], streams)) return true;
    return false;
}

// Null when the instance has no data of its own for the buffer.
RenderBufferPtr CreateVertices(const CPolygonMesh& mesh, const MeshRenderBatch_t& batch,
                               const MeshBatchStream_t& stream, const CMeshInstanceStreamData& streams) {
    const auto findOwn = [&](const MeshBatchStream_t::Field_t& field) { return FindOwn(field, streams); };
    // The buffer replaces the whole one of the batch. One stream of its own is enough to need it,
    // and the other fields are filled in from the mesh.
    if (!g_pRenderDevice || !stream.vertices || std::ranges::none_of(stream.fields, findOwn)) return nullptr;

    const size_t stride = size_t(stream.stride) / 4;
    CUtlVector<uint32_t> words, ofMesh;
    words.resize(batch.sources.size() * stride);
    for (int i = 0; i < stream.fields.Count(); ++i) {
        const MeshBatchStream_t::Field_t& field = stream.fields[i];
        const CMeshInstanceStreamData::Stream* own = findOwn(field);
        if (!own) ofMesh = GetStreamSamples(mesh, field.data, field.stream).value();
        const std::span<const uint32_t> samples = own ? own->values : ofMesh;
        const size_t count = size_t(StreamDataTypeComponentCount(field.stream.kind));
        const bool isFloat = StreamDataTypeFloatCount(field.stream.kind) > 0;
        uint32_t* out = words.data() + stream.layout[i].offset / 4;
        // There is one source for each vertex, in order. Samples consist of count words: with
        // three components, a = 5 begins at word 15. Whole numbers are taken from a, since they
        // can't be blended.
        for (const auto& [a, b, t] : batch.sources) {
            for (size_t k = 0; k < count; ++k) {
                const uint32_t first = samples[a * count + k];
                const float from = std::bit_cast<float>(first), to = std::bit_cast<float>(samples[b * count + k]);
                out[k] = isFloat && t != 0 ? std::bit_cast<uint32_t>(from + (to - from) * t) : first;
            }
            out += stride;
        }
    }
    return g_pRenderDevice->CreateBuffer(
        {RenderBufferKind::Vertices, batch.vertexCount, stream.stride, "PolygonMesh Instance Data"},
        std::as_bytes(std::span(words)));
}

} // namespace

void CPolygonMeshInstanceRenderData::UpdateRenderData(const CPolygonMesh& mesh,
                                                      const CPolygonMeshRenderData& renderData,
                                                      const CMeshInstanceStreamData& streams) {
    std::scoped_lock lock(m_Mutex);
    const uint64_t build = renderData.GetBuildNumber(), stamp = streams.GetChangeCounter();
    if (!renderData.IsOf(mesh) || build == 0 || (build == m_nBuildNumber && stamp == m_nStreamStamp)) return;
    // Noted before the work, so streams that don't fit are not tried again until something
    // changes.
    m_nBuildNumber = build;
    m_nStreamStamp = stamp;

    const CUtlVector<MeshRenderBatch_t>& batches = renderData.GetBatches();
    // No batch with vertices would pass the check below, and the old slots would stay.
    if (streams.GetElementCount() == 0) m_Entries.clear(); // it has nothing of its own any more
    m_Entries.resize(batches.size());
    for (int i = 0; i < batches.Count(); ++i) {
        // Streams that don't fit the mesh any more leave the buffers as they are.
        if (batches[i].maxSource >= streams.GetElementCount()) continue;
        for (int k = 0; k < 2; ++k)
            m_Entries[i][k] = {.vertices = CreateVertices(mesh, batches[i], batches[i].streams[k], streams),
                               .buildNumber = build,
                               .rayTracing = nullptr};
        Slot& first = m_Entries[i][0];
        first.hasPositions = first.vertices && HasOwnPositions(batches[i].streams[0], streams);
        // The batch's indices serve here too, as the vertices keep their numbers.
        if (first.hasPositions) first.rayTracing = CreateMeshRayTracing(first.vertices, batches[i].indices);
    }
}

// For callers that hold m_Mutex, since the pointer leads into m_Entries. No two builds share a
// number, so slots of an earlier shape or of another mesh don't match.
const CPolygonMeshInstanceRenderData::Slot*
CPolygonMeshInstanceRenderData::FindSlot(const CPolygonMeshRenderData& renderData, int batch, int stream) const {
    if (batch < 0 || batch >= m_Entries.Count() || stream < 0 || stream > 1) return nullptr;
    const Slot& slot = m_Entries[batch][stream];
    return slot.buildNumber == renderData.GetBuildNumber() ? &slot : nullptr;
}

RenderBufferPtr CPolygonMeshInstanceRenderData::GetVertices(const CPolygonMeshRenderData& renderData, int batch,
                                                            int stream) const {
    std::scoped_lock lock(m_Mutex);
    const Slot* slot = FindSlot(renderData, batch, stream);
    return slot ? slot->vertices : nullptr;
}

RenderRayTracingPtr CPolygonMeshInstanceRenderData::GetRayTracing(const CPolygonMeshRenderData& renderData,
                                                                  int batch) const {
    std::scoped_lock lock(m_Mutex);
    const Slot* slot = FindSlot(renderData, batch, 0);
    // The batch must be one of the mesh's, also when no slot fits. With positions of its own, the
    // instance never falls back to the mesh's structure, which has the surface elsewhere.
    return slot && slot->hasPositions ? slot->rayTracing : renderData.GetBatches()[batch].rayTracing;
}

// Without a build number, the next update makes all buffers again even if nothing has changed.
// Material overrides stay.
void CPolygonMeshInstanceRenderData::ReleaseBuffers() {
    std::scoped_lock lock(m_Mutex);
    m_Entries.clear();
    m_nBuildNumber = 0;
}

// Slots skipped on the way get empty handles, which count as no override. Numbers below 0 are
// ignored.
void CPolygonMeshInstanceRenderData::SetMaterialOverride(int slot, const CResourceHandle& material) {
    if (slot < 0) return;
    if (slot >= m_Materials.Count()) m_Materials.resize(size_t(slot) + 1);
    m_Materials[slot] = material;
}

CResourceHandle CPolygonMeshInstanceRenderData::GetMaterialOverride(int slot) const {
    return slot >= 0 && slot < m_Materials.Count() ? m_Materials[slot] : CResourceHandle();
}
