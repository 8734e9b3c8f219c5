/*
 * Works out which streams of a mesh a material's shader reads and how they lie in a batch's two
 * vertex buffers. MakeMeshBatch waits for the material, turns to the error material when that
 * fails, lets MakeStream choose the fields for each slot and joins both slots in one input layout.
 * IsMeshBatchUpToDate later compares the inputs and the failure that the batch recorded with the
 * material's present state, so anything more that a batch takes from its material must be compared
 * there too.
 */
#include "toolrender/meshes/renderlayout.h"

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/resourcesystem.h"
#include "meshutils/inputlayout.h"
#include "morv0/logging.h"

namespace {

// Doesn't wait: a material that is still loading gives null, just as a missing one does.
// WaitForMaterial is what tells the two apart.
const IMaterial2* FindReadyMaterial(const CResourceHandle& material) {
    const IMaterial2* found =
        g_pMaterialSystem2 && material ? g_pMaterialSystem2->GetMaterial(material.Get()) : nullptr;
    return found && found->IsReady() ? found : nullptr;
}

bool IsSameInput(const ShaderVertexInput_t& a, const ShaderVertexInput_t& b) {
    return a.semanticIndex == b.semanticIndex && K_stricmp_fast(a.semanticName, b.semanticName) == 0 &&
           K_stricmp_fast(a.inputName, b.inputName) == 0;
}

MeshBatchStream_t MakeStream(const CPolygonMesh& mesh, int slot, std::span<const ShaderVertexInput_t> inputs) {
    CUtlVector<MeshVertexAttribute_t> attributes;
    CUtlVector<MeshBatchStream_t::Field_t> sources;
    // Streams of vertices come first, so one of them wins over a corner stream with the same name
    // and semantic index. Each call has its own attributes, so this holds within a slot, not
    // between the two.
    for (SubdivisionPatchData data : {SubdivisionPatchData::OfVertices, SubdivisionPatchData::OfCorners}) {
        const bool isOfVertices = data == SubdivisionPatchData::OfVertices;
        const auto& layout = isOfVertices ? mesh.m_VertexData.GetLayout() : mesh.m_FaceVertexData.GetLayout();
        for (PolygonMeshStreamId_t id : layout.GetUsedStreamIds()) {
            const PolygonMeshStreamDesc_t& desc = layout[id];
            const bool isKnown = std::ranges::any_of(attributes, [&](const MeshVertexAttribute_t& other) {
                return other.m_nSemanticIndex == desc.semanticIndex && K_stricmp_fast(other.m_Name, desc.name) == 0;
            });
            // Slot 0 takes the streams whose parameter is 0, slot 1 all others, so no stream ends
            // up in both.
            if (isKnown || (desc.parameter != 0) != (slot != 0)) continue;
            MeshVertexAttribute_t& attribute = attributes.emplace_back();
            attribute.m_Name = desc.name;
            attribute.m_nSemanticIndex = desc.semanticIndex;
            attribute.m_nFloatCount = StreamDataTypeComponentCount(id.kind);
            sources.push_back({data, id});
        }
    }

    // Without known inputs nothing is dropped, and the layout has all attributes gathered above.
    PackedInputLayoutOptions options{.fullPrecision = true};
    if (!inputs.empty()) {
        options.shaderInputs = inputs;
        options.dropUnusedFields = true;
    }
    PackedInputLayout packed = BuildPackedInputLayout(attributes, options);
    MeshBatchStream_t stream;
    for (int i = 0; i < packed.fields.Count(); ++i) {
        PackedInputLayoutField_t& field = packed.fields[i];
        // Packing may drop fields, so the attribute's index leads back to the source. That works
        // because attributes and sources grow together.
        const MeshBatchStream_t::Field_t& source = sources[packed.attributes[i]];
        const int words = StreamDataTypeComponentCount(source.stream.kind);
        // Values are copied as the mesh has them, also those that compiled meshes pack.
        static constexpr VertexFormat_t kFloats[] = {
            VERTEX_FORMAT_NONE, VERTEX_FORMAT_FLOAT1, VERTEX_FORMAT_FLOAT2, VERTEX_FORMAT_FLOAT3, VERTEX_FORMAT_FLOAT4};
        if (MeshValueKind(source.stream.kind) != MeshValueKind::Int)
            field.format = kFloats[words];
        else if (field.format == VERTEX_FORMAT_FLOAT1)
            field.format = VERTEX_FORMAT_UINT1;
        // Offsets are counted anew because the formats above may differ in size from the packed
        // ones. Three floats followed by two lie at 0 and 12, and the stride becomes 20.
        field.offset = stream.stride;
        field.slot = slot;
        stream.stride += words * 4;
        stream.layout.push_back(field);
        stream.fields.push_back(source);
    }
    return stream;
}

} // namespace

const IMaterial2* WaitForMaterial(const CResourceHandle& material) {
    if (!g_pMaterialSystem2 || !material) return nullptr;
    // Readiness is tested before failure and before more work is done, so a loaded material
    // returns at once. Each further round needs ProcessPendingWork to report that something is
    // still going on.
    for (;;) {
        if (const IMaterial2* ready = FindReadyMaterial(material)) return ready;
        const bool hasFailed =
            g_pResourceHandleUtils && g_pResourceHandleUtils->GetStatus(material.Get()) == RESOURCE_FAILED;
        // A material that nobody loads any more would be waited for without end.
        if (hasFailed || !g_pMaterialSystem2->ProcessPendingWork()) return nullptr;
    }
}

MeshRenderBatch_t MakeMeshBatch(const CPolygonMesh& mesh, const MeshRenderMaterial_t& wanted) {
    MeshRenderBatch_t batch;
    batch.wanted = wanted;
    batch.material = wanted.material;
    if (!wanted.material) return batch;
    const IMaterial2* material = WaitForMaterial(wanted.material);
    // Without a material system nothing counts as failed: the batch keeps the wanted material and
    // gets all streams of the mesh.
    if (!material && g_pMaterialSystem2) {
        batch.hasFailed = true;
        constexpr const char* kErrorMaterial = "materials/error.kmat";
        Warning("Can't load \"%s\": \"%s\" is drawn instead\n", wanted.material.GetName(), kErrorMaterial);
        if (g_pResourceSystem) batch.material = g_pResourceSystem->FindOrLoadResource(kErrorMaterial, "mesh buffers");
        material = WaitForMaterial(batch.material);
    }
    // Hosts don't always know what a material reads. It then gets all that the mesh has.
    if (material) {
        const std::span<const ShaderVertexInput_t> inputs = material->GetShaderInputs();
        batch.shaderInputs.assign(inputs.begin(), inputs.end());
    }
    CUtlVector<PackedInputLayoutField_t> fields;
    for (int slot = 0; slot < int(batch.streams.size()); ++slot) {
        batch.streams[slot] = MakeStream(mesh, slot, batch.shaderInputs);
        // One layout describes both buffers, and each field's slot says which of them it is read
        // from.
        fields.insert(fields.end(), batch.streams[slot].layout.begin(), batch.streams[slot].layout.end());
    }
    batch.layout = GetMeshInputLayout(fields);
    return batch;
}

bool IsMeshBatchUpToDate(const MeshRenderBatch_t& batch, const MeshRenderMaterial_t& wanted) {
    if (batch.wanted != wanted) return false;
    if (!wanted.material || !g_pMaterialSystem2) return true;
    const IMaterial2* material = FindReadyMaterial(wanted.material);
    // A failed batch stays valid only while its material still isn't ready. Once the material
    // loads, the batch is out of date, and so is a good batch whose material is no longer ready.
    if (!material || batch.hasFailed) return !material && batch.hasFailed;
    return std::ranges::equal(material->GetShaderInputs(), batch.shaderInputs, IsSameInput);
}

const RenderInputLayout_t* GetMeshInputLayout(std::span<const PackedInputLayoutField_t> fields) {
    if (!g_pRenderDevice) return nullptr;
    // Everything that sets a field apart has to go into the name. A field TEXCOORD with index 1 in
    // slot 0 at offset 12 adds " TEXCOORD:1:f:0:12", where f is the number of its format.
    std::string name = "polygon mesh"; // layouts are told apart by it
    for (const PackedInputLayoutField_t& field : fields) {
        name += std::string(" ") + field.semanticName;
        for (int number : {field.semanticIndex, int(field.format), field.slot, field.offset})
            name += ":" + std::to_string(number);
    }
    return g_pRenderDevice->CreateInputLayout(name.c_str(), fields);
}
