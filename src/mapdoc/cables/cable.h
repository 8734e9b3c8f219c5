/*
 * Declares a path that is given thickness: its fields shape a tube, and its methods offer that
 * tube for drawing, picking, collision and the map's build. The rendered and the collision tube
 * are both made from the path's samples and these fields, so a field that shapes one often shapes
 * the other. Limits on the fields keep out values with which a tube can't be built, such as fewer
 * than three sides or a texture scale of 0.
 */
#pragma once
// Tubes along paths. The entity's class says whether a cable belongs to the world or is an object of its own.

#include "mapdoc/mesh/buildermesh.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/paths/tubemesh.h"
#include "toolrender/meshes/plainmesh.h"

// One list feeds both ENUM here and ENUM_ROWS in the source file, so a new orientation is added in
// this place. The accept rule of the field must then let it through as well, since it turns
// whatever isn't Vertical into Horizontal.
#define CABLE_TEXTURE_ORIENTATIONS(ROW)                                                                                \
    ROW(Horizontal, 0, "Horizontal (U along path)") ROW(Vertical, 1, "Vertical (V along path)")
ENUM(PathTextureOrientation_t, int32_t, CABLE_TEXTURE_ORIENTATIONS)

// Never 0, which would stretch the texture without end.
constexpr float LimitTextureScale(float scale) {
    constexpr float kSmallest = 1 / 256.0f;
    scale = LimitNumber(scale, -256, 256);
    // The sign survives, as it says whether the texture is mirrored: -0.001 becomes -1/256, while
    // 0 and 0.001 become 1/256. At the other end 300 becomes 256.
    return scale >= kSmallest || scale <= -kSmallest ? scale : scale < 0 ? -kSmallest : kSmallest;
}

class CMapCable : public CMapPath {
public:
    // Where a field has both, min and max can be narrower than what accept lets through: a radius
    // has 1 and 256, but is limited to 0.01 and 100000. For the sides the two agree.
    FIELDS(CMapCable)
    FIELD(CUtlString, m_MaterialName, {}, .key = "materialName", .label = "Material Name", .editor = EDIT_RESOURCE,
          .editorArgument = "kmat")
    FIELD(Color, m_TintColor, Color(255, 255, 255, 255), .key = "tintColor", .label = "Color")
    FIELD(CUtlString, m_LightingOriginName, {}, .key = "lightingOriginName", .label = "Lighting Origin",
          .metadata = {{"fgd_type", int(FGD_TARGET_DESTINATION)}})
    FIELD(int, m_nNumSides, 8, .key = "numSides", .label = "Number of Sides", .min = 3, .max = 64,
          .accept = LIMITED(3, 64))
    FIELD(float, m_flTessellationSpacing, 16, .key = "tessellationSpacing", .label = "Spacing", .min = 1, .max = 1024,
          .accept = LIMITED(0.01f, 100000))
    FIELD(float, m_flRadius, 16, .key = "radius", .label = "Radius", .min = 1, .max = 256,
          .accept = LIMITED(0.01f, 100000))
    FIELD(PathTextureOrientation_t, m_nTextureOrientation, PathTextureOrientation_t::Horizontal,
          .key = "textureOrientation", .label = "Texture Orientation", .editor = EDIT_CHOICES,
          .accept = ACCEPT(if (value != PathTextureOrientation_t::Vertical)
                               value = PathTextureOrientation_t::Horizontal))
    // Negative scales mirror the texture.
    FIELD(float, m_flTextureScale, 0.25f, .key = "textureScale", .label = "Texture Scale", .min = 0.03125, .max = 4,
          .accept = ACCEPT(value = LimitTextureScale(value)))
    FIELD(float, m_flTextureRepeatsCircumference, 1, .key = "textureRepeatsCircumference",
          .label = "Texture repeats around circumference", .min = 0.03125, .max = 32,
          .accept = ACCEPT(value = LimitTextureScale(value)))
    FIELD(float, m_flTextureOffsetAlongPath, 0, .key = "textureOffsetAlongPath", .label = "Texture offset along path",
          .min = -1, .max = 1, .accept = LIMITED(-1, 1))
    FIELD(float, m_flTextureOffsetCircumference, 0, .key = "textureOffsetCircumference",
          .label = "Texture offset around circumference", .min = -1, .max = 1, .accept = LIMITED(-1, 1))
    FIELD(bool, m_bCollisionEnabled, true, .key = "collisionEnabled", .label = "Collision enabled")
    FIELD(float, m_flPhysicsSimplificationError, 2, .key = "physicsSimplificationError",
          .label = "Physics Simplification Error") // 0: what one collides with isn't simplified
    END_FIELDS

    TubeMesh_t BuildRenderMesh() const; // in the path's own space; nothing for fewer than two nodes
    // Slightly wider than the rendered tube and with at most 16 sides, then simplified if the
    // error is above 0.
    TubeMesh_t BuildCollisionMesh() const override;
    bool HasStaticCollision() const override { return m_bCollisionEnabled; }
    // Empty if there are no triangles, if storing them fails, or if collision is asked for while
    // it is off.
    std::optional<BuilderMeshRecord_t> GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const override;
    MapBuildInfo_t GetBuildInfo() const override;
    CUtlString GetLightingOriginName() const override { return m_LightingOriginName; }

    // The same tint goes into the build's record, so viewport and map agree.
    Color GetRenderColor() const override { return m_TintColor; }
    CUtlString GetDisplayName() const override { return "Path Cable"; }
    void OnEdited(const MapNodeEdit_t& edit) override;
    void PostLoadFromFile() override;
    void ProcessResources(IMapResourceReplacementTable& table) override;

    void OnMemberChanged(const void* member) override;
    void OnNodeChanged(MapNodeChange_t change) override;
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void Render(CToolRenderContext& context) override;

protected:
    // Picking uses the tube as rendered, not the coarser one for collision, so a click meets what
    // is seen.
    TubeMesh_t BuildPickMesh() const override { return BuildRenderMesh(); }
    void OnPathChanged() override;

private:
    // Gives a cable without a class "cable_static", which GetBuildInfo treats as a part of the
    // world.
    void EnsureGameClass();
    std::optional<MeshSceneObjectDesc_t> m_Tube; // since it was first drawn like that
};
