#pragma once
// What a game says about its maps: the section "Tolmer" of its gameinfo.gi, and a few keys beside it.

#include "mathlib/color.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

struct CEditorGameConfig {
    FIELDS(CEditorGameConfig)
    FIELD(float, m_flDefaultTextureScale, 0.25f, .key = "DefaultTextureScale")
    FIELD(CUtlString, m_DefaultPointEntity, {}, .key = "DefaultPointEntity")
    FIELD(CUtlString, m_DefaultSolidEntity, {}, .key = "DefaultSolidEntity")
    FIELD(CUtlString, m_DefaultPathEntity, "path_generic", .key = "DefaultPathEntity")
    FIELD(CUtlString, m_NavMarkupEntity, {}, .key = "NavMarkupEntity")
    FIELD(CUtlString, m_DefaultGridTileSet, {}, .key = "DefaultGridTileSet")
    FIELD(CUtlString, m_DefaultGridTileSet2, {}, .key = "DefaultGridTileSet2")
    FIELD(CUtlString, m_AddonMapCommand, {}, .key = "AddonMapCommand")
    FIELD(bool, m_bAddonMapCommandIsAddonImplied, false, .key = "AddonMapCommandIsAddonImplied")
    FIELD(CUtlString, m_PostMapLoadCommands, {}, .key = "PostMapLoadCommands")
    FIELD(CUtlString, m_RequiredGameEntities, {}, .key = "RequiredGameEntities")
    FIELD(CUtlString, m_Required3dSkyboxEntities, {}, .key = "Required3dSkyboxEntities")
    FIELD(CUtlString, m_GameFeatureSet, "Generic", .key = "GameFeatureSet")
    FIELD(int, m_nTrelMaxTrees, 8000, .key = "TrelMaxTrees")
    FIELD(float, m_flOverlayBoxSize, 16, .key = "OverlayBoxSize")
    FIELD(bool, m_bTileMeshesEnabled, false, .key = "TileMeshesEnabled")
    FIELD(bool, m_bSupportsFFD, false, .key = "SupportsFFD")
    FIELD(bool, m_bUsesBakedLighting, false, .key = "UsesBakedLighting")
    FIELD(bool, m_bUsesBakedLightingPerVertex, false, .key = "UsesBakedLightingPerVertex") // missing: as the one above
    FIELD(bool, m_bTileGridSupportsBlendHeight, false, .key = "TileGridSupportsBlendHeight")
    FIELD(bool, m_bTileGridBlendOrderBGRA, false, .key = "TileGridBlendOrderBGRA")
    FIELD(Color, m_TileGridBlendDefaultColor, Color(0, 0, 0, 255), .key = "TileGridBlendDefaultColor")
    FIELD(int, m_nShadowAtlasWidth, -1, .key = "ShadowAtlasWidth")
    FIELD(int, m_nShadowAtlasHeight, -1, .key = "ShadowAtlasHeight")
    FIELD(bool, m_bTimeSlicedShadowMapRendering, false, .key = "TimeSlicedShadowMapRendering")
    FIELD(bool, m_bDriskAudioEnabled, false, .key = "DriskAudioEnabled")
    FIELD(bool, m_bBakeOnlyCubemaps, false, .key = "BakeOnlyCubemaps")
    FIELD(bool, m_bTerrainTools, false, .key = "TerrainTools")
    FIELD(CUtlString, m_DefaultGrassMaterial, {}, .key = "DefaultGrassMaterial")
    FIELD(bool, m_bVertexNormalPaintEnabled, false, .key = "VertexNormalPaintEnabled")
    FIELD(bool, m_bSupportsDisplacementMapping, false, .key = "SupportsDisplacementMapping")
    FIELD(float, m_flDisplacementMappingSelectionDepthBias, 0, .key = "DisplacementMappingSelectionDepthBias")
    FIELD(bool, m_bForceHighPrecisionTexcoords, false, .key = "ForceHighPrecisionTexcoords")
    END_FIELDS

    // From elsewhere in that file.
    bool m_bVolumetricFog = false, m_bGradientFog = false;
    bool m_bEnvironmentMapUseCubeArray = false;
    float m_flDefaultMeshSimplification = 0;       // of collision meshes, in units
    std::vector<const char*> m_DefaultMapBuilders; // "world", "phys" …: what a build runs unless the user chooses

    // Without a game, or without its section, all have their defaults.
    static CEditorGameConfig Read(const class KeyValues* gameInfo);
    // What stands for a material without a texture, in units of the world.
    float GetDefaultTextureWorldSize() const { return 128 / m_flDefaultTextureScale; }
    // Whether something is offered for this game. The low eight bits name games that have it, the bits from 10 on games
    // that don't; 1 is for all, and 2 for the makers of the tools.
    bool IsFeatureAvailable(uint32_t games) const;
};

// That of the running game.
const CEditorGameConfig& GetEditorGameConfig();
void ReloadEditorGameConfig();
