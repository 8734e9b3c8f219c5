/*
 * Runs the man through graphs that place his feet and measures the result picture by picture, at
 * 60 per second. Most checks keep the largest or smallest value seen over a long run, such as how
 * far a ball moves in one picture or how low the hips sink, and compare it with a limit at the
 * end. On uneven ground the tests set the height of the character themselves before each update,
 * as a game would, since root motion knows nothing of the ground.
 */
#include "stage.h"

#include "modeldoc/tests/testdocument.h"

#include <cmath>
#include <gtest/gtest.h>

using Steps = ModelDocTest;

static constexpr const char* kMotion = R"({ _class = "ExtractMotion" root_bone_name = "root" motion_type = "Uniform"
    extract_tz = true })";

static const std::string kFeet = R"(m_hipBoneName = "hips" m_items = [
    { m_footName = "l" m_targetBoneName = "ankle_l" m_ikChainName = "leg_l" },
    { m_footName = "r" m_targetBoneName = "ankle_r" m_ikChainName = "leg_r" } ])";
// Built from kFeet, which has to be defined above it in this file to be ready by then.
static const std::string kFeetOnGround = kFeet + " m_bEnableGroundTracing = true m_bApplyHipDrop = true";

// The feet stand for more than half of the time, and come down a little later than those of the man's walk.
static ManMoment Jog(float cycle) {
    const auto rootAt = [](float t) { return PositionAndYaw_t(66 * t, 0, 0, 0); };
    ManMoment man{rootAt(cycle)};
    for (int foot = 0; foot < 2; ++foot) {
        // from and to are the middles of two successive times on the ground. For the left foot at
        // cycle 0.5, floor(0.68) - 0.18 gives -0.18 and 0.82, so it is in the air from 0.04 to
        // 0.60. The right foot is half a cycle later.
        const float shift = 0.18f - 0.5f * float(foot), from = std::floor(cycle + shift) - shift, to = from + 1;
        man.feet[foot] =
            Step(Stand(rootAt(from)).feet[foot], Stand(rootAt(to)).feet[foot], cycle, from + 0.22f, to - 0.22f, 8);
    }
    return man;
}

TEST_F(Steps, FeetDontLeapAndStayAboveTheGroundWhileSpeedsChange) {
    std::vector<ManClip> clips = GetManClips();
    clips.push_back({"jog", 17, true, Jog, kMotion});
    const auto man = LoadMan(clips);
    ASSERT_TRUE(man);
    std::string items;
    // The numbers are the speeds of the clips in units per second: 44 in 30 frames at 30 per
    // second for the walk, and 66 in 16 frames, about 124, for the jog.
    for (auto [clip, speed] : {std::pair{"idle", 0}, {"walk", 44}, {"jog", 120}})
        items += CUtlString::CreateFormatted(
            "{ _class = \"CAnimGraphDoc_SequenceBlend2DItem\" m_blendValue = [ %d, 0 ] m_sequenceName = \"%s\" },",
            speed,
            clip);

    // The slope rises 0.364 per unit, which is 20 degrees, and its normal is made of the sine and
    // cosine of that. The stairs go down 7 every 12 units, so x = 30 has a height of -14; there a
    // ball may be deeper under the surface, as it passes the edges.
    struct Case {
        const char* name;
        std::function<float(const Vector&)> height;
        Vector normal;
        float farthest, deepest; // in one picture, and under the ground
    } cases[] = {
        {"flat", [](const Vector&) { return 0.0f; }, {0, 0, 1}, 9, 3},
        {"uphill", [](const Vector& place) { return place.x * 0.364f; }, {-0.342f, 0, 0.94f}, 9, 3},
        {"downstairs", [](const Vector& place) { return std::floor(place.x / 12) * -7; }, {0, 0, 1}, 10, 12},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Ground ground;
        ground.height = c.height;
        ground.normal = c.normal;
        Character character(
            man->m_Model,
            {{"CAnimGraphDoc_Blend2DNode", "m_paramX = { m_id = 1 } m_paramY = { m_id = 1 } m_items = [" + items + "]"},
             {"CAnimGraphDoc_FootLockNode", kFeetOnGround}},
            &ground);
        Vector before[2];
        float farthest = 0, deepest = 0, fall = 0; // the last one up or down, where they stand
        for (int picture = 0; picture < 1800; ++picture) {
            // The speed swings between 44 and 120, once in about 251 pictures, so the blend keeps
            // changing between walk and jog.
            character.Set("Value", 82 - 38 * std::cos(float(picture) / 40));
            character.place.position.z = ground.height(character.place.position);
            character.Update();
            for (int i = 0; i < 2; ++i) {
                // The exchange comes before the check for the first 60 pictures, so that before is
                // up to date when measuring starts.
                const Vector ball = character.GetFoot(i).ball, way = ball - std::exchange(before[i], ball);
                if (picture < 60) continue;
                farthest = std::max(farthest, way.Length());
                // A ball that moves less than half a unit sideways counts as standing; only then
                // is its way up or down of interest.
                if (std::hypot(way.x, way.y) < 0.5f) fall = std::max(fall, std::abs(way.z));
                deepest = std::max(deepest, ground.height(ball) - ball.z);
            }
        }
        EXPECT_LT(farthest, c.farthest);
        EXPECT_LT(deepest, c.deepest);
        EXPECT_LT(fall, 5.5f);
    }
}

TEST_F(Steps, HipsStayUpOnSlopesWhileAnimationsChange) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    Ground ground;
    ground.height = [](const Vector& place) { return place.x * 0.364f; };
    ground.normal = VectorNormalized(Vector(-0.364f, 0, 1));
    Character character(man->m_Model, {{"CAnimGraphDoc_FootLockNode", kFeetOnGround}}, &ground);
    float lowest = FLT_MAX;
    for (int i = 0; i < 40; ++i) {
        const char* const clips[] = {"idle", "start", "walk", "run", "stop", "turn", "curve", "back", "left"};
        // 4 and 9 have no common divisor, so nine rounds play all nine clips: idle, stop, left,
        // run and so on.
        character.Play(clips[i * 4 % 9]);
        // Each round is one picture longer, so the changes meet the clips at different moments.
        for (int picture = 0; picture < 30 + i; ++picture) {
            character.place.position.z = ground.height(character.place.position);
            character.Update();
            lowest = std::min(lowest, character.GetBone("hips").z - character.place.position.z);
        }
    }
    EXPECT_GT(lowest, 17) << "of 33";
}

// The foot in the air is far above the one that stands.
TEST_F(Steps, WhoBeginsToRunOnStairsStandsOnThemMeanwhile) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    Ground ground;
    ground.height = [](const Vector& place) { return std::floor(place.x / 12) * 7; };
    Character character(man->m_Model, {{"CAnimGraphDoc_FootLockNode", kFeetOnGround}}, &ground);
    // There is no pose before the first update, and the places in before must be real ones,
    // because no picture is skipped here.
    character.Update();
    Vector before[2] = {character.GetFoot(0).ball, character.GetFoot(1).ball};
    float farthest = 0;
    // 36 pictures are 0.6 seconds, the length of "start" with its 18 steps between frames, so the
    // walk follows when it ends.
    for (auto [clip, pictures] : {std::pair{"idle", 78}, {"start", 36}, {"walk", 78}, {"run", 78}}) {
        character.Play(clip);
        for (int picture = 0; picture < pictures; ++picture) {
            character.place.position.z = ground.height(character.place.position);
            character.Update();
            for (int i = 0; i < 2; ++i) {
                const Vector ball = character.GetFoot(i).ball;
                farthest = std::max(farthest, (ball - std::exchange(before[i], ball)).Length());
            }
        }
    }
    EXPECT_LT(farthest, 9);
}

TEST_F(Steps, PinnedFeetStayOnACrate) {
    const auto onCrate = [](float ahead) {
        // The cycle is ignored and the distance copied, so the foot is held still in each clip.
        return [=](float) {
            ManMoment man = Stand();
            man.feet[0].ball = {ahead, 4, 14};
            return man;
        };
    };
    const auto man = LoadMan({{"stands", 31, true, onCrate(9)}, {"leans", 31, true, onCrate(12)}});
    ASSERT_TRUE(man);
    Character character(man->m_Model,
                        {{"CAnimGraphDoc_FootPinningNode",
                          R"(m_eTimingSource = "Parameter" m_items = [ { m_footName = "l" m_targetBoneName = "ankle_l"
                              m_ikChainName = "leg_l" m_param = { m_id = 3 } } ])"}},
                        nullptr);
    character.Set("Holds", true);
    for (const char* clip : {"stands", "leans"}) {
        character.Play(clip);
        for (int picture = 0; picture < 60; ++picture) character.Update();
        // "leans" has the ball at 12, but it must stay at 9, where it was when pinned. Neither
        // clip moves the root, so these are also places in the world.
        EXPECT_NEAR(character.GetFoot(0).ball.x, 9, 0.1f) << clip;
    }
}
