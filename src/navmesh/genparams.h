#pragma once
// How the navigation of a map is generated, and for whom.

#include "morv0/text.h"
#include "morv0/vector.h"
#include "schemalib/decl.h"

class CUtlBuffer;

// Who walks on a navigation mesh. The game names its hulls in "scripts/nav_hulls.kdata".
struct CNavGenHullParams {
    FIELDS(CNavGenHullParams)
    FIELD(bool, m_bEnabled, true, .key = "m_bAgentEnabled")
    FIELD(float, m_flRadius, 15, .key = "m_agentRadius")
    FIELD(float, m_flHeight, 71, .key = "m_agentHeight")
    FIELD(bool, m_bShortHeightEnabled, false, .key = "m_agentShortHeightEnabled")
    FIELD(float, m_flShortHeight, 35.5f, .key = "m_agentShortHeight")
    FIELD(float, m_flMaxClimb, 17.5f, .key = "m_agentMaxClimb")
    FIELD(int32_t, m_nMaxSlope, 50, .key = "m_agentMaxSlope")
    FIELD(float, m_flMaxJumpDownDist, 240, .key = "m_agentMaxJumpDownDist")
    FIELD(float, m_flMaxJumpHorizDistBase, 64, .key = "m_agentMaxJumpHorizDistBase")
    FIELD(float, m_flMaxJumpUpDist, 0, .key = "m_agentMaxJumpUpDist")
    FIELD(int32_t, m_nBorderErosion, -1, .key = "m_agentBorderErosion")
    END_FIELDS

    bool operator==(const CNavGenHullParams&) const = default;
};

// Begins as the defaults of all projects.
struct CNavGenParams {
    bool m_bUseProjectDefaults = true;
    float m_flTileSize = 128;
    float m_flCellSize = 2;
    float m_flCellHeight = 2;
    int32_t m_nRegionMinSize = 8;
    int32_t m_nRegionMergeSize = 20;
    float m_flDetailSampleDist = 120;
    float m_flDetailSampleMaxError = 2;
    int32_t m_nEdgeMaxLen = 1200;
    float m_flEdgeMaxError = 51;
    int32_t m_nVertsPerPoly = 4;
    float m_flSmallAreaOnEdgeRemovalSize = -1;
    CUtlString m_sAgentHullPreset;
    CUtlString m_sAgentHullsKDataOverride;
    CUtlVector<CNavGenHullParams> m_vecHulls = CUtlVector<CNavGenHullParams>(1);
    bool m_bVertexNormals = false;

    bool operator==(const CNavGenParams&) const = default;
};
extern const CNavGenParams g_DefaultNavGenParams;

// The defaults when the parameters ask for them and name no preset, else the parameters themselves.
const CNavGenParams& GetEffectiveGenParams(const CNavGenParams& params);

// Stores both names and chooses the hulls. The first of these that there is counts: the file of hulls, unless the
// project's defaults are used; the preset; the list given; and the default hull where the defaults are used.
void ResolveAgentHulls(CNavGenParams& params, TextView presetName, TextView overridePath,
                       const CUtlVector<CNavGenHullParams>& hulls);

// The hulls of a preset of "scripts/nav_hulls_presets.kdata", without those that the game doesn't define; and all hulls
// of a data file. False when there is no such preset, or no such file.
bool LoadHullsFromPreset(CNavGenParams& params, TextView presetName);
bool LoadHullsFromKDataFile(CNavGenParams& params, TextView path);

// Reads the parameters from a navigation file of that version. Warns when they should be the defaults and aren't.
void LoadNavGenParams(CNavGenParams& params, uint32_t fileVersion, CUtlBuffer& buf);
