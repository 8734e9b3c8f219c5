/*
 * Holds navigation settings and edited navigation meshes as attributes of elements. Each class
 * pairs a method that overwrites its attributes from a runtime object with one that builds or
 * fills such an object from them. No link to that object is kept, so a later change to it needs
 * another call. A new settings element starts from default settings, a new mesh element from empty
 * arrays.
 */
#pragma once
// Navigation in map documents: how the meshes of a map are generated, and meshes that a designer edited.

#include "datamodel/element.h"
#include "navmesh/genparams.h"

// Declaring it is enough here, since the methods below take the mesh by reference.
class CNavEditMesh;

// The hulls lie in parallel arrays, and m_nHulls says how many entries count. GetSettings makes at
// most as many hulls as m_bEnabled has entries, so adding a hull takes an entry there and a higher
// m_nHulls. Where another array is too short, the hull keeps its initial value for that member.
class CDmeNavData : public CDmElement {
    // Apart from m_nHulls, members are called the same as in the settings and hull structures
    // because navigation.cpp copies them by name. A field added here isn't copied until that code
    // handles it too.
    FIELDS(CDmeNavData)
    FIELD(CDmMemberVar<bool>, m_bUseProjectDefaults, false, .key = "settingsUseProjectDefaults")
    FIELD(CDmMemberVar<float>, m_flTileSize, 0, .key = "settingsTileSize")
    FIELD(CDmMemberVar<float>, m_flCellSize, 0, .key = "settingsCellSize")
    FIELD(CDmMemberVar<float>, m_flCellHeight, 0, .key = "settingsCellHeight")
    FIELD(CDmMemberVar<int32_t>, m_nRegionMinSize, 0, .key = "settingsRegionMinSize")
    FIELD(CDmMemberVar<int32_t>, m_nRegionMergeSize, 0, .key = "settingsRegionMergeSize")
    FIELD(CDmMemberVar<float>, m_flDetailSampleDist, 0, .key = "settingsDetailSampleDist")
    FIELD(CDmMemberVar<float>, m_flDetailSampleMaxError, 0, .key = "settingsDetailSampleMaxError")
    FIELD(CDmMemberVar<int32_t>, m_nVertsPerPoly, 0, .key = "settingsVertsPerPoly")
    FIELD(CDmMemberVar<int32_t>, m_nEdgeMaxLen, 0, .key = "settingsEdgeMaxLen")
    FIELD(CDmMemberVar<float>, m_flEdgeMaxError, 0, .key = "settingsEdgeMaxError")
    FIELD(CDmMemberVar<float>, m_flSmallAreaOnEdgeRemovalSize, 0, .key = "settingsSmallAreaOnEdgeRemovalSize")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_sAgentHullPreset, {}, .key = "settingsAgentHullPreset")
    FIELD(CDmMemberVar<CUtlSymbolLarge>, m_sAgentHullsKDataOverride, {}, .key = "settingsAgentHullsKDataOverride")
    // Entry i of each of these arrays is one of hull i.
    FIELD(CDmMemberVar<int32_t>, m_nHulls, 0, .key = "settingsAgentNumHulls")
    FIELD(CDmMemberArray<bool>, m_bEnabled, {}, .key = "settingsAgentEnabled")
    FIELD(CDmMemberArray<float>, m_flRadius, {}, .key = "settingsAgentRadius")
    FIELD(CDmMemberArray<float>, m_flHeight, {}, .key = "settingsAgentHeight")
    FIELD(CDmMemberArray<bool>, m_bShortHeightEnabled, {}, .key = "settingsAgentShortHeightEnabled")
    FIELD(CDmMemberArray<float>, m_flShortHeight, {}, .key = "settingsAgentShortHeight")
    FIELD(CDmMemberArray<float>, m_flMaxClimb, {}, .key = "settingsAgentMaxClimb")
    FIELD(CDmMemberArray<int32_t>, m_nMaxSlope, {}, .key = "settingsAgentMaxSlope")
    FIELD(CDmMemberArray<float>, m_flMaxJumpDownDist, {}, .key = "settingsAgentMaxJumpDownDist")
    FIELD(CDmMemberArray<float>, m_flMaxJumpHorizDistBase, {}, .key = "settingsAgentMaxJumpHorizDistBase")
    FIELD(CDmMemberArray<float>, m_flMaxJumpUpDist, {}, .key = "settingsAgentMaxJumpUpDist")
    FIELD(CDmMemberArray<int32_t>, m_nBorderErosion, {}, .key = "settingsAgentBorderErosion")
    FIELD(CDmMemberVar<bool>, m_bVertexNormals, false, .key = "settingsVertexAttributeVertexNormal")
    END_FIELDS

    void SetFromSettings(const CNavGenParams& settings);
    // With the hulls that the names ask for, as ResolveAgentHulls chooses them; those stored here where it doesn't.
    CNavGenParams GetSettings() const;
    // Replaces the zeros and empty arrays above with the values of a default CNavGenParams,
    // including any hulls it has.
    void OnConstruction() override { SetFromSettings({}); }
};

// An edited navigation mesh, as the arrays of NavEditMeshArrays_t.
class CDmeNavEditMesh : public CDmElement {
    // All but the last two arrays are copied unchanged. Those two hold the names and values of
    // property pairs, matched by index, so they must be changed together.
    FIELDS(CDmeNavEditMesh)
    FIELD(CDmMemberArray<int32_t>, m_ConnectionsTargetArea, {}, .key = "connectionsTargetArea")
    FIELD(CDmMemberArray<int32_t>, m_ConnectionsOpposite, {}, .key = "connectionsOpposite")
    FIELD(CDmMemberArray<int32_t>, m_ConnectionsNext, {}, .key = "connectionsNext")
    FIELD(CDmMemberArray<int32_t>, m_ConnectionsSide, {}, .key = "connectionsSide")
    FIELD(CDmMemberArray<bool>, m_ConnectionsTraversable, {}, .key = "connectionsTraversable")
    FIELD(CDmMemberArray<int32_t>, m_AreasUniqueId, {}, .key = "areasUniqueId")
    FIELD(CDmMemberArray<int32_t>, m_AreasTag, {}, .key = "areasTag")
    FIELD(CDmMemberArray<int32_t>, m_AreasConnections, {}, .key = "areasConnections")
    FIELD(CDmMemberArray<Vector>, m_AreasVertices, {}, .key = "areasVertices")
    FIELD(CDmMemberArray<int32_t>, m_TagsPropertySet, {}, .key = "tagsPropertySet")
    FIELD(CDmMemberArray<int32_t>, m_TagsNext, {}, .key = "tagsNext")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_PropertiesNames, {}, .key = "propertiesNames")
    FIELD(CDmMemberArray<CUtlSymbolLarge>, m_PropertiesValues, {}, .key = "propertiesValues")
    END_FIELDS

    void SetFromNavMesh(const CNavEditMesh& mesh);
    // Doesn't change the element, so it can be applied to several meshes.
    bool ApplyToNavMesh(CNavEditMesh& mesh) const; // false when what is stored makes no valid mesh
};
