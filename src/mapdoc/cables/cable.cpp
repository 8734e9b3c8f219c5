/*
 * Builds a cable's tubes from its sampled path and hands them to the map's build as mesh records.
 * GetBuilderMesh chooses between the rendered tube and a coarser one for collision, while
 * GetBuildInfo says from the game class whether the meshes belong to the entity. That class is
 * therefore filled in after loading and after joining if it is empty.
 */
#include "mapdoc/cables/cable.h"

#include "mapdoc/mapdoc.h"
#include "mapdoc/resources.h"
#include "meshprocessing/quadricsimplifier.h"

ENUM_ROWS(PathTextureOrientation_t, CABLE_TEXTURE_ORIENTATIONS)
CLASS(CMapCable, CMapPath, .label = "Cable")

// --- The tube -------------------------------------------------------------------------------------------

TubeMesh_t CMapCable::BuildRenderMesh() const {
    PathSamples_t samples = SamplePath(false, m_flTessellationSpacing);
    // The samples carry factors for the radius, which the cable's own radius turns into units.
    for (float& radius : samples.radii) radius *= m_flRadius;

    const bool isVertical = m_nTextureOrientation == PathTextureOrientation_t::Vertical;
    const Vector2D texels = GetMaterialMappingSize(LoadMaterial(m_MaterialName));
    // With a scale of 0.25 and 512 texels, the texture repeats every 128 units, so a point 192
    // units along gets 1.5. A negative scale makes the parameter run backwards, and the tangents
    // are flipped to suit.
    const float repeat = m_flTextureScale * (isVertical ? texels.y : texels.x); // in units of the world
    float along = 0;
    for (int i = 0; i < samples.positions.Count(); ++i) {
        // A texture size of 0 would divide by 0; the parameter then stays 0 along the whole tube.
        if (i > 0 && repeat != 0) along += (samples.positions[i] - samples.positions[i - 1]).Length() / repeat;
        samples.parameters[i] = along;
    }
    return BuildTubeMesh(samples.positions,
                         samples.radii,
                         {.sides = m_nNumSides,
                          .colors = samples.colors,
                          .textureParameters = samples.parameters,
                          .textureAround = isVertical,
                          .flipTangents = m_flTextureScale < 0,
                          .alongOffset = m_flTextureOffsetAlongPath,
                          .aroundOffset = m_flTextureOffsetCircumference,
                          .aroundScale = m_flTextureRepeatsCircumference});
}

TubeMesh_t CMapCable::BuildCollisionMesh() const {
    constexpr float kWider = 1.025f; // so that the coarser tube is around the one that is seen
    PathSamples_t samples = SamplePath(false, m_flTessellationSpacing);
    for (float& radius : samples.radii) radius *= m_flRadius * kWider;
    // Up to 8 sides are kept. Above that they are halved within 8 to 16: 12 gives 8, 24 gives 12,
    // and 64 gives 16.
    const int sides = m_nNumSides <= 8 ? m_nNumSides : std::clamp(m_nNumSides / 2, 8, 16);
    TubeMesh_t tube = BuildTubeMesh(samples.positions, samples.radii, {.sides = sides});
    if (m_flPhysicsSimplificationError <= 0 || tube.indices.empty()) return tube;
    // The simplifier takes the square of the distance, so an error of 2 is passed on as 4.
    const double error = double(m_flPhysicsSimplificationError) * m_flPhysicsSimplificationError;
    QuadricMesh_t simple = SimplifyTriangles(tube.positions, tube.indices, error);
    return {.indices = std::move(simple.indices), .positions = std::move(simple.positions)};
}

std::optional<BuilderMeshRecord_t> CMapCable::GetBuilderMesh(MapMeshPart part, bool inNodeSpace) const {
    // Switching collision off drops this part alone; the rendered tube is still built, with None
    // as its collision type.
    if (part == MapMeshPart::Collision && !m_bCollisionEnabled) return {};
    TubeMesh_t tube = part == MapMeshPart::Rendered ? BuildRenderMesh() : BuildCollisionMesh();
    if (tube.indices.empty()) return {};
    // Collision needs just the shape, so the other vertex data are left behind, which a tube that
    // wasn't simplified can still have.
    if (part == MapMeshPart::Collision) tube = {.indices = tube.indices, .positions = tube.positions};
    BuilderMeshRecord_t record;
    record.renderColor = m_TintColor;
    record.collisionType = m_bCollisionEnabled ? MapPhysicsType_t::Mesh : MapPhysicsType_t::None;
    record.simplificationError = m_flPhysicsSimplificationError;
    if (!StoreBuilderMesh(std::move(tube), m_MaterialName, inNodeSpace, record)) return {};
    return record;
}

// --- The entity -----------------------------------------------------------------------------------------

MapBuildInfo_t CMapCable::GetBuildInfo() const {
    MapBuildInfo_t info = CMapPath::GetBuildInfo();
    info.entityMeshes = MapEntityMeshes::None; // a static one is a part of the world
    if (K_stricmp_fast(GetGameClassName(), "cable_dynamic") != 0) return info;
    info.entityMeshes = MapEntityMeshes::PartsOfEntity;
    // The cable's own material comes first and the second one after it. If the key is missing or
    // empty, the list stays as the base class gave it.
    const char* second = GetKeyValue("secondary_material");
    if (second && *second) info.entityMaterials = {m_MaterialName, second};
    return info;
}

void CMapCable::OnEdited(const MapNodeEdit_t& edit) {
    CMapPath::OnEdited(edit);
    if (edit.hasJoined) EnsureGameClass();
}

void CMapCable::PostLoadFromFile() {
    CMapPath::PostLoadFromFile();
    EnsureGameClass();
}

void CMapCable::EnsureGameClass() {
    // A class that is already set is kept, so this can be called repeatedly and doesn't undo a
    // choice of cable_dynamic.
    if (!*GetGameClassName()) ChangeGameClass("cable_static");
}

void CMapCable::ProcessResources(IMapResourceReplacementTable& table) {
    CMapPath::ProcessResources(table);
    CUtlString name = m_MaterialName;
    // The name is worked on as a copy and stored through Set only if it was replaced.
    if (ProcessResourceText(table, MAPRESOURCE_USED, name)) Set(&CMapCable::m_MaterialName, name);
}
