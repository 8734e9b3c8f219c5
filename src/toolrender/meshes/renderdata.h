#pragma once
// A polygon mesh as the buffers that renderers draw: for each material the triangles with all data that its shader
// reads, and for the whole mesh its triangles and lines alone, for selections, wires and overlays.
//
//   CPolygonMeshRenderData data;
//   data.Update(mesh, materials); // before each use; costs nothing while the mesh stays the same
//   for (const MeshRenderBatch_t& batch : data.GetBatches()) …
//
// Buffers are counted, so scene objects draw what they got for as long as they want.

#include "common/resourcehandle.h"
#include "iface/renderdevice.h"
#include "mathlib/aabb.h"
#include "toolrender/meshes/facegeometry.h"

#include <mutex>

enum MeshRenderMaterialFlags_t : uint32_t {
    MESHMATERIAL_HIDDEN = 3, // with one of the bits, the material's faces aren't part of models
    MESHMATERIAL_MARKED = 4, // for MeshBatchRenderFlags_t
};
struct MeshRenderMaterial_t {
    CResourceHandle material; // none: its faces aren't drawn
    uint32_t flags = 0;

    bool operator==(const MeshRenderMaterial_t&) const = default;
};

// Streams whose creator gave them a vertex buffer of their own are in the second one, so that instances of the mesh can
// bring another.
struct MeshBatchStream_t {
    struct Field_t {
        SubdivisionPatchData data;
        PolygonMeshStreamId_t stream;
    };
    CUtlVector<PackedInputLayoutField_t> layout; // all in full precision
    CUtlVector<Field_t> fields;                  // where each of the layout's comes from
    int stride = 0;                              // 0: the buffer isn't needed
    RenderBufferPtr vertices;
};

struct MeshRenderBatch_t {
    MeshRenderMaterial_t wanted;
    CResourceHandle material; // that one, or the error material …
    bool hasFailed = false;   // … when it can't be loaded
    CUtlVector<ShaderVertexInput_t> shaderInputs;
    std::array<MeshBatchStream_t, 2> streams;
    const RenderInputLayout_t* layout = nullptr; // of both

    int faceCount = 0, vertexCount = 0, indexCount = 0;
    RenderBufferPtr indices; // three for each triangle
    RenderRayTracingPtr rayTracing;
    // Between which samples (see samples.h) each vertex lies, and the last of them.
    CUtlVector<SubdivisionStitchVertex_t> sources;
    int maxSource = 0;
    // How long a unit of texture coordinates is in the mesh, where textures are finest but for a few faces. 0: unknown.
    float texelDensity = 0;
};

// Of buffers that are filled. Null without triangles, and when the device doesn't trace rays.
RenderRayTracingPtr CreateMeshRayTracing(const RenderBufferPtr& vertices, const RenderBufferPtr& indices);

struct MeshOverlayVertex_t {
    std::array<float, 3> position{}, normal{};
    std::array<float, 4> tangent{};
};

struct MeshRenderOptions_t {
    int overrideMaterial = -1; // for faces that ask for it
    bool useSubdivision = true;

    bool operator==(const MeshRenderOptions_t&) const = default;
};

// Some faces of a mesh, without materials.
struct MeshFaceBuffers_t {
    RenderBufferPtr vertices, indices;
};
enum class MeshOverlayKind { Triangles, Wires, GridLines }; // the last: lines inside subdivided faces

class CPolygonMeshRenderData {
public:
    // Brings the buffers up to date and returns how many faces they show: none when materials are missing. A single
    // material is enough for every mesh. `failed` gets the faces that can't be cut into triangles.
    int Update(const CPolygonMesh& mesh, std::span<const MeshRenderMaterial_t> materials,
               const MeshRenderOptions_t& options = {}, CUtlVector<FaceHandle_t>* failed = nullptr);
    // Whether they still show the mesh as it is.
    bool IsOf(const CPolygonMesh& mesh) const { return m_pMesh == &mesh && m_nMeshStamp == GetStamp(mesh); }
    uint64_t GetBuildNumber() const { return m_nBuildNumber; } // another one after each change; 0 without buffers
    void ReleaseBuffers();

    const CUtlVector<MeshRenderBatch_t>& GetBatches() const { return m_Batches; } // one for each material
    const AABB_t& GetBounds() const { return m_Bounds; }                          // not valid without vertices
    const RenderBufferPtr& GetOverlayVertices() const { return m_pOverlayVertices; }
    // Null when there is nothing of the kind; see MeshOverlayVertex_t for the vertices.
    const RenderBufferPtr& GetOverlayIndices(MeshOverlayKind kind) const { return m_OverlayIndices[int(kind)]; }
    static const RenderInputLayout_t* GetOverlayLayout();

    // Nothing when none of the faces is drawn. Not for grid lines.
    std::optional<MeshFaceBuffers_t> BuildBuffersForFaces(const CPolygonMesh& mesh, std::span<const FaceHandle_t> faces,
                                                          MeshOverlayKind kind) const;

private:
    struct Range {
        int first = 0, count = 0;
    };
    struct FaceRanges {
        FaceHandle_t face;
        Range vertices, indices[2]; // of MeshOverlayKind
    };

    static uint64_t GetStamp(const CPolygonMesh& mesh);
    void Build(const CPolygonMesh& mesh);
    struct BatchData { // for the batch's buffers
        CUtlVector<uint32_t> vertices[2];
        CUtlVector<int> indices;
    };
    BatchData BuildBatch(const CPolygonMesh& mesh, CMeshFaceBuilder& builder, MeshRenderBatch_t& batch,
                         std::span<const FaceHandle_t> faces);
    void AddOverlayIndices(const MeshFaceGeometry& built, FaceRanges& ranges);

    mutable std::mutex m_Mutex; // of Update and BuildBuffersForFaces
    const CPolygonMesh* m_pMesh = nullptr;
    uint64_t m_nMeshStamp = 0, m_nBuildNumber = 0;
    MeshRenderOptions_t m_Options;
    int m_nFaceCount = 0;
    CUtlVector<FaceHandle_t> m_FailedFaces;

    CUtlVector<MeshRenderBatch_t> m_Batches;
    AABB_t m_Bounds;
    RenderBufferPtr m_pOverlayVertices, m_OverlayIndices[3];
    // What these hold, and by face data index where each face is.
    CUtlVector<MeshOverlayVertex_t> m_Vertices;
    CUtlVector<int> m_Indices[3];
    CUtlVector<FaceRanges> m_Faces;
};
