/*
 * Reads the generation parameters of navigation files, whatever their version, into the one
 * current structure. The order of the reads is the file format: a read that is moved, added or
 * left out shifts every value after it. LoadNavGenParams reads the block and leaves the hulls to
 * ReadHull from block version 6 on, and to ReadOldHulls before that. Fields that a version doesn't
 * store keep what they were set to beforehand. Last, parameters that claim to be the project's
 * defaults are compared with them.
 */
#include "morv0/buffer.h"
#include "morv0/logging.h"
#include "navmesh/fileformat.h"
#include "navmesh/genparams.h"

// Files before version 25 hold no parameters; their meshes were made with these.
static CNavGenParams ParamsOfOldFiles() {
    CNavGenParams params;
    params.m_bUseProjectDefaults = false;
    params.m_vecHulls[0].m_flMaxClimb = 20;
    return params;
}

static void ReadHull(CNavGenHullParams& hull, uint32_t version, CUtlBuffer& buf) {
    // Before version 9 the file has no such flag; the short circuit then reads nothing and the
    // hull counts as enabled.
    hull.m_bEnabled = version < 9 || buf.GetBool();
    hull.m_flRadius = buf.GetFloat();
    hull.m_flHeight = buf.GetFloat();
    hull.m_bShortHeightEnabled = buf.GetBool();
    hull.m_flShortHeight = buf.GetFloat();
    hull.m_flMaxClimb = buf.GetFloat();
    hull.m_nMaxSlope = buf.GetInt();
    hull.m_flMaxJumpDownDist = buf.GetFloat();
    hull.m_flMaxJumpHorizDistBase = buf.GetFloat();
    hull.m_flMaxJumpUpDist = buf.GetFloat();
    hull.m_nBorderErosion = buf.GetInt();
}

// Up to block version 5 the hulls differ in their size alone.
static void ReadOldHulls(CUtlVector<CNavGenHullParams>& hulls, uint32_t version, CUtlBuffer& buf) {
    const auto readCount = [&] { // the file holds that of the hulls after the first
        const int further = buf.GetInt();
        if (further < 0 || further >= MAX_NAV_HULLS) SetDamaged(buf);
        // A stored 2 means 3 hulls, and 255 gives the most allowed, 256. Damaged input gives 1
        // rather than 0, because the first hull is accessed below in any case.
        return buf.IsValid() ? 1 + further : 1;
    };
    // Sizes that these versions don't store stay at -1. Version 5 skips this and fills the three
    // hulls that the caller has prepared.
    if (version < 5) {
        CNavGenHullParams unknown;
        unknown.m_flRadius = unknown.m_flHeight = unknown.m_flShortHeight = -1;
        hulls.assign(3, unknown);
    }
    int count = 3;
    if (version == 5) {
        // Version 5 stores all radii before all heights; version 4 has the heights first, and for
        // two hulls only.
        for (CNavGenHullParams& hull : hulls) hull.m_flRadius = buf.GetFloat();
        for (CNavGenHullParams& hull : hulls) hull.m_flHeight = buf.GetFloat();
    } else if (version == 4) {
        count = readCount();
        for (int i = 0; i < 2; ++i) hulls[i].m_flHeight = buf.GetFloat();
        for (int i = 0; i < 2; ++i) hulls[i].m_flRadius = buf.GetFloat();
    } else {
        // The first two hulls share one stored height. Version 0 writes it to the second as well,
        // which is there until the resize below drops it.
        hulls[0].m_flHeight = hulls[1].m_flHeight = buf.GetFloat();
        hulls[0].m_flRadius = buf.GetFloat();
        count = version >= 1 ? readCount() : 1;
        if (version >= 1) hulls[1].m_flRadius = buf.GetFloat();
    }
    // Only now, since the reads above need the three entries whatever the count is. The reference
    // below must be taken after this, as resizing may move the hulls.
    hulls.resize(count);

    CNavGenHullParams& first = hulls[0];
    first.m_flMaxClimb = buf.GetFloat();
    first.m_nMaxSlope = buf.GetInt();
    first.m_flMaxJumpDownDist = buf.GetFloat();
    first.m_flMaxJumpHorizDistBase = buf.GetFloat();
    // Without a stored value the first hull's present one is spread to the others.
    if (version >= 2) first.m_flMaxJumpUpDist = buf.GetFloat();
    for (CNavGenHullParams& hull : hulls) {
        hull.m_flMaxClimb = first.m_flMaxClimb;
        hull.m_nMaxSlope = first.m_nMaxSlope;
        hull.m_flMaxJumpDownDist = first.m_flMaxJumpDownDist;
        hull.m_flMaxJumpHorizDistBase = first.m_flMaxJumpHorizDistBase;
        hull.m_flMaxJumpUpDist = first.m_flMaxJumpUpDist;
    }
}

void LoadNavGenParams(CNavGenParams& params, uint32_t fileVersion, CUtlBuffer& buf) {
    params = ParamsOfOldFiles();
    // Nothing has been read from the buffer yet, so its position is untouched for such files.
    if (fileVersion < 25) return;
    // The number of hulls for all block versions below 12; from 12 on the stored count replaces
    // it.
    params.m_vecHulls.assign(3, {});

    // File versions 25 to 27 have parameters but no block version, and are read as block version
    // 0.
    const uint32_t version = fileVersion >= 28 ? buf.GetUnsignedInt() : 0;
    // Below version 3 the flag stays false, so these files are never compared with the defaults.
    if (version >= 3) params.m_bUseProjectDefaults = buf.GetInt() != 0;
    params.m_flTileSize = buf.GetFloat();
    params.m_flCellSize = buf.GetFloat();
    params.m_flCellHeight = buf.GetFloat();
    if (version >= 5) {
        params.m_nRegionMinSize = buf.GetInt();
        params.m_nRegionMergeSize = buf.GetInt();
        params.m_flDetailSampleDist = buf.GetFloat();
        params.m_flDetailSampleMaxError = buf.GetFloat();
        params.m_nEdgeMaxLen = buf.GetInt();
        params.m_flEdgeMaxError = buf.GetFloat();
        params.m_nVertsPerPoly = buf.GetInt();
    }
    if (version >= 7) params.m_flSmallAreaOnEdgeRemovalSize = buf.GetFloat();
    if (version >= 12) {
        params.m_sAgentHullPreset = buf.GetString();
        params.m_sAgentHullsKDataOverride = buf.GetString();
    }
    if (version >= 5) {
        const uint32_t count = buf.GetUnsignedInt(); // before version 12 it is written, but there are always 3
        // 38 bytes are what ReadHull takes here: two flags of one byte and nine values of four. A
        // count of 3 thus needs 114 bytes to be left; when they aren't there the list becomes
        // empty and the buffer is in error, so a wild count can't demand a huge list.
        if (version >= 12) params.m_vecHulls.assign(ReadableCount(buf, count, 38), {});
    }
    if (version >= 6)
        for (CNavGenHullParams& hull : params.m_vecHulls) ReadHull(hull, version, buf);
    if (version >= 10) params.m_bVertexNormals = buf.GetBool();
    if (version <= 5) ReadOldHulls(params.m_vecHulls, version, buf);
    // The same seven values that version 5 and later store before the hulls, here after them and
    // with the two detail values at the end.
    if (version <= 4) {
        params.m_nRegionMinSize = buf.GetInt();
        params.m_nRegionMergeSize = buf.GetInt();
        params.m_nEdgeMaxLen = buf.GetInt();
        params.m_flEdgeMaxError = buf.GetFloat();
        params.m_nVertsPerPoly = buf.GetInt();
        params.m_flDetailSampleDist = buf.GetFloat();
        params.m_flDetailSampleMaxError = buf.GetFloat();
    }

    // After a failed read the values are partly zeros, and comparing them would only give a
    // misleading warning.
    if (!params.m_bUseProjectDefaults || !buf.IsValid()) return;
    CNavGenParams defaults = g_DefaultNavGenParams;
    defaults.m_sAgentHullPreset = params.m_sAgentHullPreset; // these say where hulls came from, not what they are
    defaults.m_sAgentHullsKDataOverride = params.m_sAgentHullsKDataOverride;
    // The comparison is exact and covers every field, the hulls included, so one differing number
    // is enough.
    if (params != defaults)
        Warning("CNavGenParams - Nav mesh requests project default generation parameters but actual parameters\n"
                "  used during construction differ from defaults. Please re-export the map.\n");
}
