/*
 * Checks how generation parameters get their agent hulls: from the project's hull file, from a
 * preset that lists names in it, or from a file given by path. A TestWorkspace lays out small
 * kdata files, ResolveAgentHulls or LoadHullsFromKDataFile fills a CNavGenParams from them, and
 * the radii and the captured log show which source was used. The workspace has to exist before
 * these calls, as they look the files up by relative path.
 */
#include "common/tests/logcapture.h"
#include "navmesh/genparams.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

const std::string kHeader = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                            "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n";

const TestWorkspace::File kHulls{"content/village/scripts/nav_hulls.kdata", kHeader + R"({
    generic_data_type = "CNavHullKData"
    human = { }
    Dog = { m_agentRadius = 9.5 m_agentHeight = 30.0 m_agentMaxSlope = 60 m_agentBorderErosion = 2 }
    nothing = null
    wide = { m_agentRadius = "abc" } })"};
const TestWorkspace::File kPresets{"content/village/scripts/nav_hulls_presets.kdata", kHeader + R"({
    town = { m_vecNavHulls = [ "DOG", "", "dragon", "human" ] }
    empty = { m_vecNavHulls = [ ] }
    unknown = { m_vecNavHulls = [ "dragon" ] } })"};
const TestWorkspace::File kOwnHulls{"content/village/scripts/own.kdata",
                                    kHeader + "{ giant = { m_agentRadius = 80.0 } }"};

TEST(NavHulls, AreChosenByNameOrFile) {
    TestWorkspace workspace{kHulls, kPresets, kOwnHulls};
    // With project defaults the path is passed over; without them it wins over the preset, and a
    // missing file falls back to the preset. Town gives {9.5, 15} because DOG and human match in
    // the preset's order, while the empty name and dragon drop out. An empty or missing preset
    // keeps the hulls handed in, but one with only unknown names leaves none.
    const struct {
        bool useDefaults;
        const char *preset, *path;
        std::vector<float> radii;
    } cases[] = {
        {false, "", "", {1, 2}},
        {true, "", "", {15}},
        {true, "Town", "scripts/own.kdata", {9.5f, 15}},
        {false, "town", "scripts/own.kdata", {80}},
        {false, "town", "scripts/missing.kdata", {9.5f, 15}},
        {false, "empty", "", {1, 2}},
        {false, "missing", "scripts/missing.kdata", {1, 2}},
        {false, "unknown", "", {}},
    };
    for (const auto& c : cases) {
        LogCapture log;
        CNavGenParams params;
        params.m_bUseProjectDefaults = c.useDefaults;
        params.m_vecHulls = {{.m_flRadius = 1}, {.m_flRadius = 2}};
        // The hulls to fall back on are the list in params itself, so {1, 2} comes out only if
        // filling that list doesn't lose them first.
        ResolveAgentHulls(params, c.preset, c.path, params.m_vecHulls);
        std::vector<float> radii;
        for (const CNavGenHullParams& hull : params.m_vecHulls) radii.push_back(hull.m_flRadius);
        EXPECT_EQ(radii, c.radii) << c.preset << " " << c.path;
        EXPECT_EQ(params.m_sAgentHullPreset, c.preset);
        EXPECT_EQ(params.m_sAgentHullsKDataOverride, c.path);
    }
}

TEST(NavHulls, ComeWithDefaultsAndWithoutWhatIsWrong) {
    TestWorkspace workspace{kHulls};
    LogCapture log;
    CNavGenParams params;
    ASSERT_TRUE(LoadHullsFromKDataFile(params, "scripts/nav_hulls.kdata"));
    ASSERT_EQ(params.m_vecHulls.Count(), 2);
    EXPECT_EQ(params.m_vecHulls[0], CNavGenHullParams());
    EXPECT_EQ(params.m_vecHulls[1].m_nMaxSlope, 60);
    EXPECT_EQ(params.m_vecHulls[1].m_nBorderErosion, 2);
    // The null entry fails with no reason behind its colon, and generic_data_type, a string, is
    // passed over without a message.
    EXPECT_THAT(log.text, testing::StartsWith("Failed to load nothing: \nFailed to load wide: "));
    EXPECT_THAT(log.text, HasSubstr("m_agentRadius"));
}

TEST(NavHulls, ANamedPresetReplacesTheDefaults) {
    CNavGenParams params;
    // Compares addresses, as equal contents wouldn't tell which object was chosen.
    EXPECT_EQ(&GetEffectiveGenParams(params), &g_DefaultNavGenParams);
    params.m_sAgentHullPreset = "town";
    EXPECT_EQ(&GetEffectiveGenParams(params), &params);
    params = {};
    params.m_bUseProjectDefaults = false;
    EXPECT_EQ(&GetEffectiveGenParams(params), &params);
}

} // namespace
