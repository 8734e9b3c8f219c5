/*
 * Defines the editor's options as one struct for each category of the stored table, with the set
 * of colors and the game's entity classes beside them. One CEditorOptions object, which
 * GetEditorOptions hands out, owns them all. Init loads the classes and then calls ApplyOptions,
 * which fills the structs by the key that each FIELD names and chooses the colors last, as they
 * depend on the 2D options. Other code reads the members directly, while GetDisplayState folds
 * some of them into one number. A few flags belong to the session only, and ApplyOptions leaves
 * them alone.
 */
#pragma once
// What the user has chosen in the level editor, and what the game says about its entities.

#include "fgdlib/gamedata.h"
#include "mathlib/decl_types.h"
#include "schemalib/decl.h"

// Six of these enter GetDisplayState: helpers, game objects only, no draw brushes, collision
// models, detail objects and grass. To change m_bShowGameObjectsOnly, call SetShowGameObjectsOnly,
// since writing the member sends no event.
struct GeneralOptions_t { // "General"
    // The key is the text that is looked up in the stored table, and it is independent of the
    // member's name. Some keys have spaces, some start with a "b", and their spelling has to stay
    // letter for letter: under another key the stored value isn't found and the option goes back
    // to its default. A member can be renamed freely as long as its key stays.
    FIELDS(GeneralOptions_t)
    FIELD(CUtlString, m_sDefaultMaterialName, "materials/dev/reflectivity_30.kmat", .key = "DefaultMaterialName")
    FIELD(int, m_nMaxCameras, 100, .key = "Max Cameras")
    FIELD(int, m_nUndoLevels2, 100, .key = "Undo Levels 2")
    FIELD(bool, m_bLockingTextures, true, .key = "Locking Textures")
    FIELD(bool, m_bScaleLockingTextures, false, .key = "Scale Locking Textures")
    FIELD(bool, m_bComponentLockingTextures, false, .key = "Component Locking Textures")
    FIELD(int, m_nTextureAlignment, 1, .key = "Texture Alignment")
    FIELD(bool, m_bLoadDefaultPositions, true, .key = "Load Default Positions")
    FIELD(bool, m_bIndependentWindows, false, .key = "Independent Windows")
    FIELD(bool, m_bStretchArches, true, .key = "StretchArches")
    FIELD(bool, m_bShowHelpers, true, .key = "Show Helpers")
    FIELD(bool, m_bShowGameObjectsOnly, false, .key = "Show Game Objects Only")
    FIELD(bool, m_bVisibleMapErrors, false, .key = "Visible Map Errors")
    FIELD(bool, m_bShowCollisionModels, false, .key = "Show Collision Models")
    FIELD(bool, m_bShowDetailObjects, true, .key = "Show Detail Objects")
    FIELD(bool, m_bShowNoDrawBrushes, true, .key = "Show No Draw Brushes")
    FIELD(bool, m_bShowHiddentTargetConnections, true, .key = "ShowHiddentTargetConnections")
    FIELD(bool, m_bShowHiddenTargetsAsBroken, false, .key = "ShowHiddenTargetsAsBroken")
    FIELD(bool, m_bUseRadiusCulling, false, .key = "Use Radius Culling")
    FIELD(bool, m_bSaveChangesWhenBuildingTheMap, false, .key = "Save changes when building the map")
    FIELD(bool, m_bRenderUnlitMapsAsFullbright, true, .key = "Render unlit maps as fullbright")
    FIELD(bool, m_bShowToolChangeNotificationIcons, false, .key = "bShowToolChangeNotificationIcons")
    FIELD(bool, m_bPauseGameOnActivate, false, .key = "PauseGameOnActivate")
    FIELD(bool, m_bShowSelectionModeChangeNotificationIcons, false, .key = "bShowSelectionModeChangeNotificationIcons")
    FIELD(bool, m_bLassoSelectThrough, false, .key = "Lasso select through")
    FIELD(bool, m_bLassoSelectIntersecting, false, .key = "Lasso select intersecting")
    FIELD(bool, m_bSelectBackfacing, false, .key = "Select Backfacing")
    FIELD(bool, m_bViewFocusStealing, true, .key = "bViewFocusStealing")
    FIELD(bool, m_bPreviewMotionExtraction, true, .key = "Preview MotionExtraction")
    FIELD(bool, m_bShowSelectionSetCounts, true, .key = "Show Selection Set Counts")
    FIELD(CUtlString, m_sSolidEntity, {}, .key = "SolidEntity")
    FIELD(CUtlString, m_sPointEntity, {}, .key = "PointEntity")
    FIELD(CUtlString, m_sPathEntity, {}, .key = "PathEntity")
    FIELD(bool, m_bShowGrass, true, .key = "ShowGrass")
    FIELD(int, m_nViewportFontSize, 14, .key = "ViewportFontSize")
    FIELD(float, m_flGridSpacing, 64, .key = "GridSpacing")
    FIELD(float, m_flRotationSnapAngle, 15, .key = "RotationSnapAngle")
    FIELD(bool, m_bShowLPVSampleGrid, false, .key = "ShowLPVSampleGrid")
    END_FIELDS
};

// m_bWhiteOnBlack does more than switch a view: ApplyOptions picks the default colors by it, dark
// background for true and light for false. So this struct has to be loaded before the colors are
// computed. Group colors, mesh tiles, models and entity names enter GetDisplayState, and
// CMapEntity::Render reads m_bShowEntityNames each time it draws in a 2D view.
struct View2DOptions_t { // "2D Views"
    // "GridIntensity" and "ShowMeshTiles" are keys of the 3D views too. The categories keep them
    // apart, and the defaults differ for the tiles: off here, on there. When a table has no
    // categories, both structs read the same entry.
    FIELDS(View2DOptions_t)
    FIELD(bool, m_bCrosshairs, false, .key = "Crosshairs")
    FIELD(bool, m_bGroupCarve, true, .key = "GroupCarve")
    FIELD(bool, m_bScrollbars, true, .key = "Scrollbars")
    FIELD(bool, m_bRotateConstrain, false, .key = "RotateConstrain")
    FIELD(bool, m_bDrawVertices, true, .key = "Draw Vertices")
    FIELD(bool, m_bDrawModels, true, .key = "Draw Models")
    FIELD(bool, m_bWhiteOnBlack, true, .key = "WhiteOnBlack")
    FIELD(bool, m_bGridHigh1024, true, .key = "GridHigh1024")
    FIELD(bool, m_bGridHigh10, true, .key = "GridHigh10")
    FIELD(bool, m_bHideSmallGrid, true, .key = "HideSmallGrid")
    FIELD(bool, m_bNudge, true, .key = "Nudge")
    FIELD(bool, m_bOrientPrimitives, false, .key = "OrientPrimitives")
    FIELD(bool, m_bKeepclonegroup, true, .key = "Keepclonegroup")
    FIELD(bool, m_bGridhigh64, false, .key = "Gridhigh64")
    FIELD(bool, m_bCenteroncamera, false, .key = "Centeroncamera")
    FIELD(bool, m_bUsegroupcolors, true, .key = "Usegroupcolors")
    FIELD(bool, m_bGridDots, false, .key = "GridDots")
    FIELD(int, m_nGridIntensity, 30, .key = "GridIntensity")
    FIELD(int, m_nGridHighSpec, 8, .key = "GridHighSpec")
    FIELD(bool, m_bShowGrid2D, true, .key = "ShowGrid2D")
    FIELD(bool, m_bShowEntityNames, true, .key = "ShowEntityNames")
    FIELD(bool, m_bShowMeshTiles, false, .key = "ShowMeshTiles")
    END_FIELDS
};

// Only m_bShowMeshTiles and m_bShowDisplacementMapping enter GetDisplayState, so a change of
// another 3D option leaves that number as it was. Distances, speeds and the field of view come as
// they are stored, because ApplyOptions limits nothing but the export choices.
struct View3DOptions_t { // "3D Views"
    // m_sResolutionGate keeps both of its numbers in one text, "1280x720" by default, so whoever
    // needs them as numbers has to take the text apart.
    FIELDS(View3DOptions_t)
    FIELD(bool, m_bHardware, false, .key = "Hardware")
    FIELD(bool, m_bReverseY, false, .key = "Reverse Y")
    FIELD(float, m_flPanSpeed, 2, .key = "PanSpeed")
    FIELD(int, m_nBackPlane, 25000, .key = "BackPlane")
    FIELD(float, m_flNearPlane, 10, .key = "NearPlane")
    FIELD(float, m_flShadowFarPlane, 5000, .key = "ShadowFarPlane")
    FIELD(bool, m_bMouseWheelControlsFarPlane, false, .key = "MouseWheelControlsFarPlane")
    FIELD(int, m_nModelDistance, 400, .key = "ModelDistance")
    FIELD(int, m_nDetailDistance, 1200, .key = "DetailDistance")
    FIELD(int, m_nForwardSpeedMax, 2000, .key = "ForwardSpeedMax")
    FIELD(int, m_nTimeToMaxSpeed, 250, .key = "TimeToMaxSpeed")
    FIELD(bool, m_bFilterTextures, true, .key = "FilterTextures")
    FIELD(bool, m_bReverseSelection, false, .key = "ReverseSelection")
    FIELD(bool, m_bPreviewModelFade, false, .key = "PreviewModelFade")
    FIELD(float, m_flFOV, 90, .key = "FOV")
    FIELD(CUtlString, m_sResolutionGate, "1280x720", .key = "ResolutionGate")
    FIELD(bool, m_bDrawProceduralGeometry, true, .key = "DrawProceduralGeometry")
    FIELD(int, m_nZoomSensitivityMouseMove, 96, .key = "ZoomSensitivityMouseMove")
    FIELD(int, m_nZoomSensitivityMouseWheel, 2, .key = "ZoomSensitivityMouseWheel")
    FIELD(int, m_nCameraTargetDistance, 200, .key = "CameraTargetDistance")
    FIELD(int, m_nGridIntensity, 30, .key = "GridIntensity")
    FIELD(bool, m_bDrawSelectionOverlay, true, .key = "DrawSelectionOverlay")
    FIELD(bool, m_bDrawInstanceOverlay, true, .key = "DrawInstanceOverlay")
    FIELD(bool, m_bShowDisplacementMapping, true, .key = "ShowDisplacementMapping")
    FIELD(bool, m_bEnableSSAO, false, .key = "EnableSSAO")
    FIELD(bool, m_bShowMeshTiles, true, .key = "ShowMeshTiles")
    FIELD(int, m_nTonemapMode, 1, .key = "TonemapMode")
    FIELD(float, m_flTonemapScaleOverride, 1, .key = "TonemapScaleOverride")
    FIELD(bool, m_bHighlightDeprecated, true, .key = "HighlightDeprecated")
    FIELD(bool, m_bShowGrid3D, true, .key = "ShowGrid3D")
    FIELD(bool, m_bPostProcessingEnabled, true, .key = "PostProcessingEnabled")
    FIELD(int, m_nSelectionOverlayAlpha, 96, .key = "SelectionOverlayAlpha")
    FIELD(bool, m_bShowSelectionOutline, true, .key = "ShowSelectionOutline")
    FIELD(bool, m_bSelectionOutlineDepth2, false, .key = "SelectionOutlineDepth2")
    FIELD(bool, m_bFogEnabled, false, .key = "FogEnabled")
    FIELD(bool, m_bToolsVisSSAOPowerScale, true, .key = "ToolsVisSSAOPowerScale")
    FIELD(bool, m_bToolsVisSSAORadiusScale, true, .key = "ToolsVisSSAORadiusScale")
    END_FIELDS
};

// None of these enters GetDisplayState. Code that keeps something computed from one of them has to
// notice a change by itself. The defaults of the relative modes differ: off for rotating, on for
// scaling.
struct ToolOptions_t { // "Tools"
    FIELDS(ToolOptions_t)
    FIELD(bool, m_bTranslateToolAlignToSurface, false, .key = "TranslateToolAlignToSurface")
    FIELD(bool, m_bRotateToolUseRelativeMode, false, .key = "RotateToolUseRelativeMode")
    FIELD(bool, m_bScaleToolUseRelativeMode, true, .key = "ScaleToolUseRelativeMode")
    FIELD(bool, m_bPivotToolSnapToBBox, true, .key = "PivotToolSnapToBBox")
    FIELD(bool, m_bEdgeSelectionPreviewEdgeLength, true, .key = "EdgeSelectionPreviewEdgeLength")
    FIELD(bool, m_bShowSelectionBounds, true, .key = "ShowSelectionBounds")
    FIELD(bool, m_bShowSelectionDimensions, true, .key = "ShowSelectionDimensions")
    FIELD(bool, m_bShowSelectedEdgesAngles, true, .key = "ShowSelectedEdgesAngles")
    FIELD(bool, m_bConvertMeshHardEdgesFromUVs, true, .key = "ConvertMeshHardEdgesFromUVs")
    END_FIELDS
};

// The two Hotspot modes are plain ints that arrive as stored, without the limits that ApplyOptions
// puts on the export choices. Code that chooses by them should have an answer for a number it
// doesn't know.
struct FaceSelectionOptions_t { // "FaceSelection"
    FIELDS(FaceSelectionOptions_t)
    FIELD(bool, m_bExpandTextureState, false, .key = "ExpandTextureState")
    FIELD(bool, m_bExpandTextureModify, false, .key = "ExpandTextureModify")
    FIELD(bool, m_bExpandLightmapBias, false, .key = "ExpandLightmapBias")
    FIELD(bool, m_bExpandOperations, true, .key = "ExpandOperations")
    FIELD(bool, m_bExpandSubdivision, false, .key = "ExpandSubdivision")
    FIELD(bool, m_bExpandSettings, false, .key = "ExpandSettings")
    FIELD(bool, m_bCombineFacesPreserveMaterials, true, .key = "CombineFacesPreserveMaterials")
    FIELD(bool, m_bCombineFacesPreserveUVs, true, .key = "CombineFacesPreserveUVs")
    FIELD(bool, m_bCombineFacesSkipSubdivided, false, .key = "CombineFacesSkipSubdivided")
    FIELD(bool, m_bContigousSelectFloodFill, true, .key = "ContigousSelectFloodFill")
    FIELD(float, m_flSelectContiguousNormalThreshold, 15, .key = "SelectContiguousNormalThreshold")
    FIELD(bool, m_bHotspotApplyMaterial, true, .key = "HotspotApplyMaterial")
    FIELD(int, m_nHotspotTilingSelectionMode, 1, .key = "HotspotTilingSelectionMode")
    FIELD(bool, m_bHotspotAllowRandom, true, .key = "HotspotAllowRandom")
    FIELD(bool, m_bHotspotPerFace, false, .key = "HotspotPerFace")
    FIELD(int, m_nHotspotMappingMode, 2, .key = "HotspotMappingMode")
    END_FIELDS
};

// These steer what a build of the map does and how its dialog comes up. They are kept apart from
// m_General, so "BuildMap" can be missing from a table without touching the general options, and
// the other way round.
struct BuildMapOptions_t { // "BuildMap"
    // The first key is "BuildMapWorld_2", so a value that is stored as "BuildMapWorld" isn't read
    // and the default, true, holds. "OptimizeCollisionV2" works in the same way. Both dialog
    // positions are -1 until a table has others.
    FIELDS(BuildMapOptions_t)
    FIELD(bool, m_bBuildMapWorld2, true, .key = "BuildMapWorld_2")
    FIELD(bool, m_bBuildOnlyBaseTileGometry, false, .key = "BuildOnlyBaseTileGometry")
    FIELD(bool, m_bDebugVisGeometry, false, .key = "DebugVisGeometry")
    FIELD(bool, m_bBuildMapEntities, true, .key = "BuildMapEntities")
    FIELD(bool, m_bBuildMapLighting, true, .key = "BuildMapLighting")
    FIELD(bool, m_bBuildBakedLighting, true, .key = "BuildBakedLighting")
    FIELD(bool, m_bBuildUseMPI, true, .key = "BuildUseMPI")
    FIELD(int, m_nBakedLightingQuality, 1, .key = "BakedLightingQuality")
    FIELD(int, m_nLightMapResolution, 4096, .key = "LightMapResolution")
    FIELD(int, m_nLightMapMipCount, 1, .key = "LightMapMipCount")
    FIELD(bool, m_bBuildMapPhysics, true, .key = "BuildMapPhysics")
    FIELD(bool, m_bOptimizeCollisionV2, false, .key = "OptimizeCollisionV2")
    FIELD(bool, m_bBuildMapPreSettlePhysics, true, .key = "BuildMapPreSettlePhysics")
    FIELD(bool, m_bBuildMapVis, true, .key = "BuildMapVis")
    FIELD(bool, m_bBuildMapEnvMaps, true, .key = "BuildMapEnvMaps")
    FIELD(bool, m_bBuildMapLOD, true, .key = "BuildMapLOD")
    FIELD(bool, m_bBuildMapGridNav, true, .key = "BuildMapGridNav")
    FIELD(bool, m_bBuildMapNav, true, .key = "BuildMapNav")
    FIELD(bool, m_bBuildDriskAudio, true, .key = "BuildDriskAudio")
    FIELD(bool, m_bBuildMapUseTerrainItem, false, .key = "BuildMapUseTerrainItem")
    FIELD(bool, m_bBuildMapLoadInEngine, true, .key = "BuildMapLoadInEngine")
    FIELD(bool, m_bBuildMapBringEngineToFront, true, .key = "BuildMapBringEngineToFront")
    FIELD(bool, m_bBuildMapReportCrashes, true, .key = "BuildMapReportCrashes")
    FIELD(int, m_nBuildMapPresetSetting, 0, .key = "BuildMapPresetSetting")
    FIELD(int, m_nBuildMapDialogPosX, -1, .key = "BuildMapDialogPosX")
    FIELD(int, m_nBuildMapDialogPosY, -1, .key = "BuildMapDialogPosY")
    END_FIELDS
};

// All three are off unless the table turns them on, so without stored options the dialog neither
// adds to an existing set, nor takes from others, nor hides anything.
struct SelectionSetOptions_t { // "SelectionSet"
    FIELDS(SelectionSetOptions_t)
    FIELD(bool, m_bCreateDlgAddToExisting, false, .key = "CreateDlgAddToExisting")
    FIELD(bool, m_bCreateDlgRemoveFromOthers, false, .key = "CreateDlgRemoveFromOthers")
    FIELD(bool, m_bCreateDlgHideSelected, false, .key = "CreateDlgHideSelected")
    END_FIELDS
};

// The three ints are choices out of a short list, and ApplyOptions clamps them after loading: the
// unit and the encoding to 0 or 1, the format to 0, 1 or 2. Whoever adds a choice has to raise the
// upper bound there as well. Otherwise a fourth format, 3, would come back as 2 after the next
// load.
struct ExportOptions_t { // "Export"
    FIELDS(ExportOptions_t)
    FIELD(bool, m_bExportProps, true, .key = "ExportProps")
    FIELD(bool, m_bExportHidden, false, .key = "ExportHidden")
    FIELD(bool, m_bExportFbxEmbedTextures, false, .key = "ExportFbxEmbedTextures")
    FIELD(int, m_nExportFbxUnit, 0, .key = "ExportFbxUnit")
    FIELD(int, m_nExportDefaultFormat, 0, .key = "ExportDefaultFormat")
    FIELD(int, m_nExportEncoding, 0, .key = "ExportEncoding")
    END_FIELDS
};

// A category of its own, though it has a single option: ApplyOptions finds it by the category's
// name, so moving the field to another struct would lose the stored value.
struct PrefabOptions_t { // "Prefabs"
    FIELDS(PrefabOptions_t)
    FIELD(bool, m_bWireframeColor, true, .key = "WireframeColor")
    END_FIELDS
};

// Read last of the option structs. Like the others it depends on none of them; only the colors
// depend on an option.
struct TileGridOptions_t { // "TileGrid"
    FIELDS(TileGridOptions_t)
    FIELD(bool, m_bPaintOnlyFlat, true, .key = "PaintOnlyFlat")
    END_FIELDS
};

// ROW(name, on a dark background, on a light one)
#define EDITOR_COLORS(ROW)                                                                                             \
    ROW(Grid0, Color(0, 100, 100, 255), Color(0, 100, 100, 255))                                                       \
    ROW(Grid, Color(255, 255, 255, 255), Color(50, 50, 50, 255))                                                       \
    ROW(GridFractional, Color(200, 200, 200, 255), Color(128, 128, 128, 255))                                          \
    ROW(GridDot, Color(255, 255, 255, 255), Color(40, 40, 40, 255))                                                    \
    ROW(Grid10, Color(255, 255, 255, 255), Color(40, 40, 40, 255))                                                     \
    ROW(Grid1024, Color(100, 50, 5, 255), Color(200, 100, 10, 255))                                                    \
    ROW(Background, Color(0, 0, 0, 255), Color(255, 255, 255, 255))                                                    \
    ROW(LineColor, Color(255, 255, 255, 255), Color(0, 0, 0, 255))                                                     \
    ROW(Entity, Color(220, 30, 220, 255), Color(220, 30, 220, 255))                                                    \
    ROW(Selection, Color(255, 255, 0, 255), Color(255, 255, 0, 255))                                                   \
    ROW(SelectionOverlay, Color(255, 183, 45, 255), Color(255, 183, 45, 255))                                          \
    ROW(SelectionAdd, Color(64, 255, 64, 255), Color(64, 255, 64, 255))                                                \
    ROW(SelectionRemove, Color(64, 64, 255, 255), Color(64, 64, 255, 255))                                             \
    ROW(SelectionWireframe, Color(80, 200, 255, 255), Color(80, 200, 255, 255))                                        \
    ROW(MeshHardEdges, Color(192, 255, 192, 255), Color(192, 255, 192, 255))                                           \
    ROW(MeshSoftEdges, Color(90, 64, 255, 255), Color(90, 64, 255, 255))                                               \
    ROW(NavMeshSolid, Color(40, 80, 240, 255), Color(40, 80, 240, 255))                                                \
    ROW(NavMeshWireframe, Color(120, 200, 255, 255), Color(120, 200, 255, 255))                                        \
    ROW(EdgeCutEdge, Color(64, 255, 64, 255), Color(64, 255, 64, 255))                                                 \
    ROW(EdgeCutNewEdge, Color(255, 255, 0, 255), Color(255, 255, 0, 255))                                              \
    ROW(EdgeCutAlignedEdge, Color(255, 183, 45, 255), Color(255, 183, 45, 255))                                        \
    ROW(EdgeCutAddedVerts, Color(255, 255, 0, 255), Color(255, 255, 0, 255))                                           \
    ROW(EdgeCutNewVert, Color(255, 255, 0, 255), Color(255, 255, 0, 255))                                              \
    ROW(EdgeCutExistingVert, Color(64, 255, 64, 255), Color(64, 255, 64, 255))                                         \
    ROW(EdgeCutMidpoint, Color(255, 183, 45, 255), Color(255, 183, 45, 255))                                           \
    ROW(Vertex, Color(255, 255, 255, 255), Color(0, 0, 0, 255))                                                        \
    ROW(HandleColor, Color(255, 255, 255, 255), Color(0, 0, 0, 255))                                                   \
    ROW(BoxColor, Color(255, 255, 255, 255), Color(0, 0, 0, 255))                                                      \
    ROW(ToolSelect, Color(255, 255, 0, 255), Color(255, 255, 0, 255))                                                  \
    ROW(Morph, Color(255, 0, 0, 255), Color(255, 0, 0, 255))                                                           \
    ROW(Path, Color(255, 0, 0, 255), Color(255, 0, 0, 255))                                                            \
    ROW(ToolDrag, Color(255, 255, 0, 255), Color(0, 0, 255, 255))                                                      \
    ROW(CollisionWireframe, Color(255, 255, 0, 255), Color(255, 255, 0, 255))                                          \
    ROW(CollisionWireframeDisabled, Color(220, 30, 220, 255), Color(220, 30, 220, 255))                                \
    ROW(IrradVolumeVoxels, Color(255, 255, 0, 255), Color(255, 255, 0, 255))                                           \
    ROW(IrradVolumeOuterHull, Color(0, 255, 255, 255), Color(0, 255, 255, 255))

// EDITOR_COLORS is the one list of the colors. The members here, the defaults in MakeDefault and
// the reading in ApplyOptions all expand from it, so a new ROW is enough to add a color
// everywhere. The name of the row is also the key in the stored table, and renaming it loses what
// users have stored.
struct EditorColorSet_t {
    // Stored as "UseCustom". In m_Colors it is true only after the user's own set has been copied
    // there.
    bool useCustom = false;
    // Whether these are scaled doesn't depend on the background, as MakeDefault changes only
    // colors. They aren't in EDITOR_COLORS: another flag needs its own line in ApplyOptions, or
    // the stored value is never read.
    bool scaleGrid0 = false, scaleGrid = true, scaleGridDot = true, scaleGrid10 = true, scaleGrid1024 = false;
// The dots swallow both default colors, because only the name matters for the declaration.
// MakeDefault gives the member its value.
#define EDITOR_COLOR(name, ...) Color name;
    EDITOR_COLORS(EDITOR_COLOR)
#undef EDITOR_COLOR

    static EditorColorSet_t MakeDefault(bool onDarkBackground);
};

// The options, the colors in use and the entity classes, all reached through GetEditorOptions.
// Members are public and can be written directly, but derived state doesn't follow by itself:
// m_Colors changes only in ApplyOptions, and the event for game objects is sent only by
// SetShowGameObjectsOnly.
class CEditorOptions {
public:
    // The game's data, and the options that were stored; null: there are none. False, after a warning, when the game
    // has no entities. Again after the game's files have changed: nodes of open maps then have the new classes.
    bool Init(const KeyValues3* stored = nullptr);
    // What the table lacks gets its default.
    void ApplyOptions(const KeyValues3& table);

    // Works before Init too, as the list starts with an empty object. A reference from here stays
    // valid after another Init, because older objects are kept and each has its own allocation,
    // but it then describes the old classes. Ask again instead of keeping it.
    const CFGDGameData& GetGameData() const { return *m_GameData.back(); }
    // The same object as GetGameData gives. Changing it refreshes no node; Init does that after it
    // has loaded the files again.
    CFGDGameData& GetGameDataForModify() { return *m_GameData.back(); }

    // From here to m_TileGrid there is one member for each category. A new category needs its
    // struct, a member and a LoadObject line in ApplyOptions, and without that line it keeps its
    // defaults whatever is stored.
    GeneralOptions_t m_General;
    View2DOptions_t m_View2D;
    View3DOptions_t m_View3D;
    ToolOptions_t m_Tools;
    FaceSelectionOptions_t m_FaceSelection;
    BuildMapOptions_t m_BuildMap;
    SelectionSetOptions_t m_SelectionSet;
    ExportOptions_t m_Export;
    PrefabOptions_t m_Prefabs;
    TileGridOptions_t m_TileGrid;
    // m_CustomColors is filled even while useCustom is false, so the user's colors aren't lost
    // when they are switched off. m_Colors is then the default set for the chosen background.
    // Drawing code should read m_Colors only.
    EditorColorSet_t m_Colors, m_CustomColors; // those in use, and the user's own

    // Chosen anew in each session.
    bool m_bShowVisBlockersOnly = false; // what the map's visibility is computed from
    // Bit 2 of GetDisplayState, so open maps follow a change without an event.
    bool m_bShowOverlayMeshes = false;   // from which overlays are projected; else these can't be edited
    // The only one of these session flags that starts switched on.
    bool m_bShowParticles = true;
    bool m_bShowCollisionOnly = false; // of what never moves, instead of meshes and models; not in 2D views
    // Not part of GetDisplayState, unlike the four flags above it: changing it leaves that number
    // the same.
    bool m_bShowLightOverlaps = false; // which lights get in each other's way when shadows are baked

    // ApplyOptions can change the same option without sending the event. Listeners that must be
    // right after loading have to read the member then.
    void SetShowGameObjectsOnly(bool only); // and tells it: kShowGameObjectsOnlyChange

    // The options that decide what open maps show. These follow in their next frame, whoever has changed one.
    uint32_t GetDisplayState() const;

private:
    // The last one counts. Deleted nodes that undo keeps, and views of properties, still know the classes of others.
    std::vector<std::unique_ptr<CFGDGameData>> m_GameData = MakeFirst();
    // A function, because an initializer list copies its elements and a unique_ptr can't be
    // copied.
    static std::vector<std::unique_ptr<CFGDGameData>> MakeFirst();
};

// Creates the object at the first call and returns the same one from then on. It doesn't call
// Init: until that has run, the game data is empty and the colors have not been chosen.
CEditorOptions& GetEditorOptions();
