/*
 * The terrain element for the ground, which is split into blocks so that a change in a layer costs
 * only the blocks it touches. Update renews their ray tracing geometry and revisions, and
 * BuildBlockMesh makes a block's mesh on request. Everything private is derived from the fields
 * and the terrain, and is laid out again when the size or the quad size changes.
 */
#pragma once
// What one sees and walks on.

#include "mapdoc/buildrecords.h"
#include "mapdoc/terrain/blocks.h"
#include "mapdoc/terrain/groundmesh.h"
#include "mapdoc/terrain/terrainelement.h"
#include "raytrace/raytrace.h"
#include "toolrender/meshes/plainmesh.h"

class CMapTerrainGround : public CMapTerrainFeature {
public:
    FIELDS(CMapTerrainGround)
    FIELD(CUtlString, m_MaterialName, {}, .key = "materialName", .label = "Material Name", .editor = EDIT_RESOURCE,
          .editorArgument = "kmat")
    FIELD(CTerrainInput, m_DisplacementInput, CTerrainInput("displacementInput"), .key = "displacementInput",
          .label = "Displacement")
    FIELD(CTerrainInput, m_BlendInputR, CTerrainInput("blendInputR"), .key = "blendInputR",
          .label = "Blend Layer 1 (R)")
    FIELD(CTerrainInput, m_BlendInputG, CTerrainInput("blendInputG"), .key = "blendInputG",
          .label = "Blend Layer 2 (G)")
    FIELD(CTerrainInput, m_BlendInputB, CTerrainInput("blendInputB"), .key = "blendInputB",
          .label = "Blend Layer 3 (B)")
    FIELD(float, m_flQuadSize, 16, .key = "quadSize", .label = "Quad Size")
    END_FIELDS

    // The ground is drawn in blocks. A block gets another revision whenever it looks different.
    struct Block {
        TerrainGroundGrid_t grid;
        // 0 until the first update, which gives out 1. A DrawnBlock also starts at 0 and so
        // differs from any block that has just been built for the first time.
        uint32_t revision = 0;
        // Held by pointer so that its address stays the same when the vector moves its blocks: the
        // instances in m_RayTracing refer to it.
        std::unique_ptr<RayTracingEnvironment> rayTracing;
    };
    // Valid until the blocks are laid out again.
    std::span<const Block> GetBlocks() const { return m_Blocks; }
    CMesh BuildBlockMesh(const Block& block) const { return BuildGroundMesh(block.grid, FindSources()); }

    // All of it as one mesh.
    std::optional<BuilderMeshRecord_t> GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const override;
    MapBuildInfo_t GetBuildInfo() const override;
    void GetInputs(CUtlVector<CTerrainInput*>& inputs) override;
    void Update(TerrainUpdateRecord_t& record) override;
    // Nothing is built here: the geometry is that of the last Update.
    RayTracingEnvironment* UpdateRayTraceGeometry(const CMapInstancePath&) override { return &m_RayTracing; }
    void HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) override;
    void Render(CToolRenderContext& context) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void OnTerrainTransformChanged(const TerrainTransform_t&) override;

private:
    TerrainGroundGrid_t GetGrid() const;
    TerrainGroundSources_t FindSources() const;
    void LayOutBlocks();

    TerrainBlocks_t m_Layout;
    float m_flLaidOutQuadSize = 0;
    uint32_t m_nRevision = 0; // the newest one
    Vector m_vBuiltSize;
    // Members are destroyed in reverse order, so this one must stay declared before m_Blocks to
    // outlive the environments it refers to.
    RayTracingEnvironment m_RayTracing; // holds those of the blocks
    std::vector<Block> m_Blocks;        // goes first
    struct DrawnBlock {
        uint32_t revision = 0;
        MeshSceneObjectDesc_t mesh;
    };
    std::vector<DrawnBlock> m_Drawn; // as many as there are blocks, since it was drawn
};
