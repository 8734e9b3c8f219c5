/*
 * Plays clips on a model of a man and checks what the nodes that place feet make of them. The
 * first tests read the strides that loading the model derives from the clips. The others update
 * characters picture by picture and compare the feet with the plain animation, with the ground, or
 * with the picture before. Many of them play a while before they measure, because the change into
 * a clip may move the feet more than the clip itself. Pair holds the usual setup: two characters
 * that differ only in the node and go through the same clips on the same floor.
 */
#include "stage.h"

#include "modeldoc/tests/testdocument.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

using Characters = ModelDocTest;

// Of nodes that place feet. All else is as when they are new.
std::string GetSettings(const char* more = "") {
    // Both feet get an entry, as the node handles only the feet it is told of; the names follow
    // one pattern, such as ankle_l and leg_l for the foot l. What is passed as more comes after
    // the list, as further settings of the node.
    std::string feet;
    for (const char* side : {"l", "r"})
        feet += CUtlString::CreateFormatted(
            "{ m_footName = \"%s\" m_targetBoneName = \"ankle_%s\" m_ikChainName = \"leg_%s\" },", side, side, side);
    return "m_hipBoneName = \"hips\" m_items = [" + feet + "] " + more;
}
constexpr const char* kTracing = "m_bEnableGroundTracing = true m_bApplyHipDrop = true";

// The man as the node shows him, and as he is animated.
struct Pair {
    // Both characters keep the address of the ground, so it has to be declared before them and
    // live as long as they do. The plain one has no nodes and so shows the bare clip.
    Pair(const LoadedModel_t& man, const char* more, const char* node = "CAnimGraphDoc_FootLockNode")
        : shown(man.m_Model, {{node, GetSettings(more)}}, &ground), plain(man.m_Model, {}, &ground) {}

    // Calls the function after each picture.
    void Play(const char* clip, float seconds, const std::function<void()>& look = {}) {
        shown.Play(clip), plain.Play(clip);
        // Half a second is 30 pictures. Zero seconds only choose the clip and update nobody.
        for (int picture = 0; picture < int(seconds * 60); ++picture) {
            // A climb of 60 raises the floor by 1 unit a picture. The sum is kept from one call to
            // the next, so a later clip goes on from the height reached.
            climbed += climb / 60;
            for (int i = 0; i < 2; ++i) {
                Character& man = i ? plain : shown;
                const float before = heights[i];
                heights[i] = floor(man.place.position);
                // Only the change of the floor is added, so height that a clip itself gives the
                // character isn't lost. On a floor of 0.3 times x, going from x = 10 to x = 20
                // adds 3. The floor is read before the update, so it follows the place of the
                // picture before.
                man.place.position.z += heights[i] - before;
                man.Update();
            }
            // Both have been updated by now, so the function compares the same moment of the two.
            if (look) look();
        }
    }
    float GetFarthestFoot() const {
        float distance = 0;
        for (int foot = 0; foot < 2; ++foot)
            distance = std::max(distance, (shown.GetFoot(foot).ball - plain.GetFoot(foot).ball).Length());
        return distance;
    }
    // Positive when the node has lowered the hips.
    float GetHipDrop() const { return plain.GetBone("hips").z - shown.GetBone("hips").z; }

    // The floor moves the characters, while ground.height is what a node finds under the feet; a
    // test that wants them to agree has to set both. The default reads climbed through this, so a
    // copy of the function still follows the Pair it came from, and the Pair must stay where it
    // was made.
    std::function<float(const Vector& place)> floor = [this](const Vector&) { return climbed; }; // that he is kept on
    float climb = 0, climbed = 0;                                                                // units a second
    float heights[2] = {};
    Ground ground;
    Character shown, plain;
};

} // namespace

TEST_F(Characters, StridesSayWhatTheFeetDo) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    struct Case {
        const char* clip;
        int foot;
        std::vector<float> stances;
        // Counted from the stance and not from the start of the clip, so both legs of the walk
        // have the same values though their stances, 0.733 and 0.233, lie half a cycle apart. A
        // stride of -1 has no swing: the foot stays down.
        float lift, off, land; // of the first stride
        // Relative to the character. In "start" foot 0 never lifts, yet goes from 5 to -6, because
        // the character moves on by 11.
        Vector first, last;    // places
    } cases[] = {
        {"idle", 0, {-1}, -1, -1, -1, {5, 4, 0}, {5, 4, 0}},
        {"pose", 0, {-1}, -1, -1, -1, {9, 4, 0}, {9, 4, 0}},
        {"walk", 0, {0.733f}, 0.3f, 0.333f, 0.733f, {5.73f, 4, 0}, {5.73f, 4, 0}}, // both legs do the same
        {"walk", 1, {0.233f}, 0.3f, 0.333f, 0.733f, {5.73f, -4, 0}, {5.73f, -4, 0}},
        {"start", 0, {0, 1}, -1, -1, -1, {5, 4, 0}, {-6, 4, 0}}, // it is left behind
        {"start", 1, {0, 1}, 0.167f, 0.278f, 0.889f, {5, -4, 0}, {16, -4, 0}},
        {"stop", 0, {0, 1}, 0, 0, 0.25f, {4, 4, 0}, {5, 4, 0}}, // comes from the air
        {"turn", 0, {0, 1}, 0.133f, 0.2f, 0.467f, {5, 4, 0}, {5, 4, 0}},
        {"fall", 0, {}, 0, 0, 0, {}, {}},
        {"stairs", 0, {0.733f}, 0.3f, 0.333f, 0.733f, {5.67f, 4, 0.27f}, {5.67f, 4, 0.27f}},
        {"leap", 0, {0, 1}, 0.2f, 0.233f, 0.8f, {5, 4, 0}, {5, 4, 0}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.clip);
        // Looked up by name, so the table doesn't depend on the order of the sequences in the
        // model.
        const auto sequence = std::ranges::find(man->m_Model.m_Sequences, std::string_view(c.clip), [](const auto& s) {
            return std::string_view(s->GetName());
        });
        const CUtlVector<CFootStride>& strides = (*sequence)->GetFootMotions()[c.foot].m_strides;
        ASSERT_EQ(strides.Count(), int(c.stances.size()));
        // The fall has no stance at all, and front and back need at least one stride.
        if (strides.IsEmpty()) continue;
        for (int i = 0; i < strides.Count(); ++i)
            EXPECT_NEAR(strides[i].m_definition.m_stanceCycle.m_flCycle, c.stances[i], 0.001f);
        const CFootCycleDefinition &first = strides.front().m_definition, &last = strides.back().m_definition;
        EXPECT_NEAR(first.m_footLiftCycle.m_flCycle, c.lift, 0.001f);
        EXPECT_NEAR(first.m_footOffCycle.m_flCycle, c.off, 0.001f);
        EXPECT_NEAR(first.m_footLandCycle.m_flCycle, c.land, 0.001f);
        EXPECT_LT((first.m_vStancePositionMS - c.first).Length(), 0.1f) << first.m_vStancePositionMS.x;
        EXPECT_LT((last.m_vStancePositionMS - c.last).Length(), 0.1f) << last.m_vStancePositionMS.x;
        for (const CFootStride& stride : strides) {
            const auto& way = stride.m_trajectories.m_trajectories;
            // The path of a swing exists exactly when the foot lifts.
            ASSERT_EQ(way.IsEmpty(), stride.m_definition.m_footLiftCycle.m_flCycle == -1);
            if (way.IsEmpty()) continue;
            // The path has to end at the next stance without any turn left over, or the foot would
            // jump when it lands.
            EXPECT_NEAR(way.back().m_flProgression, 1, 0.001f);
            EXPECT_NEAR(way.back().m_flRotationOffset, 0, 0.1f);
        }
    }
}

TEST_F(Characters, MarkedStepsFollowTheStartOfTheLoop) {
    std::vector<ManClip> clips = GetManClips();
    // Only the walk is left, so it is sequence 0 below.
    std::erase_if(clips, [](const ManClip& clip) { return std::string_view(clip.name) != "walk"; });
    // Frames are counted from the new start of the loop. With 30 frames in the cycle and the loop
    // starting at 12, the stance at 22 becomes 10, the heel's lift at 0 becomes 18, and the toe's
    // landing at 14 becomes 2.
    clips[0].markup += R"(, { _class = "AnimStartLoop" start_loop_frame = 12 },
        { _class = "FootCycle Override" footname = "l" children = [
            { _class = "Foot Cycle" cyclestart = 22 heellift = 0 toelift = 2 heelland = 13 toeland = 14 } ] })";
    const auto man = LoadMan(clips);
    ASSERT_TRUE(man);
    const CUtlVector<CFootStride>& strides = man->m_Model.m_Sequences[0]->GetFootMotions()[0].m_strides;
    ASSERT_EQ(strides.Count(), 1);
    const CFootCycleDefinition& stride = strides[0].m_definition;
    EXPECT_NEAR(stride.m_stanceCycle.m_flCycle, 10 / 30.0f, 0.001f);
    // Lift and landing are then taken from the stance: 18 - 10 is 8, and 2 - 10 wraps around to
    // 22.
    EXPECT_NEAR(stride.m_footLiftCycle.m_flCycle, 8 / 30.0f, 0.001f);
    EXPECT_NEAR(stride.m_footLandCycle.m_flCycle, 22 / 30.0f, 0.001f);
    EXPECT_NEAR(stride.m_vStancePositionMS.x, 5.73f, 0.1f);

    std::string& markup = clips[0].markup; // the foot lands where its cycle ends
    markup.replace(markup.find("toeland = 14"), 12, "toeland = 22");
    const auto late = LoadMan(clips);
    ASSERT_TRUE(late);
    const CFootStride& last = late->m_Model.m_Sequences[0]->GetFootMotions()[0].m_strides[0];
    // Landing on the stance frame is 0 frames away from it, but has to count as a whole cycle: 0
    // would have the foot land before it lifts.
    EXPECT_NEAR(last.m_definition.m_footLandCycle.m_flCycle, 1, 0.001f);
}

TEST_F(Characters, FeetAreWhereTheAnimationHasThem) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    for (const char* more : {"", kTracing}) {
        SCOPED_TRACE(more);
        Pair pair(*man, more);
        FootSeen before[2], animatedBefore[2];
        int slides = 0;
        const auto look = [&] {
            for (int i = 0; i < 2; ++i) {
                const FootSeen foot = pair.shown.GetFoot(i), animated = pair.plain.GetFoot(i);
                // The animated foot decides who stands: less than 0.02 units in a picture. If the
                // shown foot moves more than 0.05 meanwhile, it slides. In the first picture the
                // former places are still zero, so a foot that is away from the origin doesn't
                // count as standing.
                const bool stands = (animated.ball - animatedBefore[i].ball).Length() < 0.02f;
                slides += stands && (foot.ball - before[i].ball).Length() > 0.05f;
                before[i] = foot, animatedBefore[i] = animated;
            }
        };
        for (auto [clip, seconds] : std::initializer_list<std::pair<const char*, float>>{{"idle", 0.5f},
                                                                                         {"start", 0.6f},
                                                                                         {"walk", 2.25f},
                                                                                         {"stop", 0.8f},
                                                                                         {"idle", 0.5f},
                                                                                         {"turn", 1},
                                                                                         {"idle", 0.5f},
                                                                                         {"attack", 0.8f},
                                                                                         {"idle", 1},
                                                                                         {"jump", 1},
                                                                                         {"idle", 0.5f},

                                                                                         {"fall", 1},
                                                                                         {"curve", 2},
                                                                                         {"run", 2},
                                                                                         {"back", 2},
                                                                                         {"left", 2}}) {
            SCOPED_TRACE(clip);
            pair.Play(clip, seconds, look);
            // Looked at only when a clip has played for its time, so the node may differ more
            // while one clip passes into the next.
            EXPECT_LT(pair.GetFarthestFoot(), 0.5f) << pair.shown.time;
            for (int foot = 0; foot < 2; ++foot)
                EXPECT_NEAR(pair.shown.GetFoot(foot).GetYaw(), pair.plain.GetFoot(foot).GetYaw(), 1);
        }
        // For both feet over all the clips, which are about 1100 pictures.
        EXPECT_LT(slides, 10);

        pair.Play("idle", 0.5f);
        for (int i = 0; i < 3; ++i) { // updates that are long enough for a step
            pair.Play("walk", 1);
            // One update does the work of 30 pictures, so a foot can lift and land within it, and
            // the node never sees the swing.
            for (Character* character : {&pair.shown, &pair.plain}) character->Update(0.5f);
            EXPECT_LT(pair.GetFarthestFoot(), 0.5f) << i;
        }
    }
}

TEST_F(Characters, FeetStandOnWhateverIsBelowThem) {
    struct Case {
        const char* name;
        float lift; // units a second
        std::function<float(const Vector&)> ground;
        Vector normal;
    } cases[] = {
        {"lift up", 60, {}, {0, 0, 1}},
        {"lift down", -60, {}, {0, 0, 1}},
        {"slope", 0, [](const Vector& place) { return place.x * 0.3f; }, VectorNormalized(Vector(-0.3f, 0, 1))},
        {"stairs", 0, [](const Vector& place) { return std::floor(place.x / 12) * 8; }, {0, 0, 1}},
    };
    // The legs have to reach the ground whether or not the model is loaded with hinges.
    for (const bool hinges : {true, false}) {
        const auto man = LoadMan(GetManClips(), {.hinges = hinges});
        ASSERT_TRUE(man);
        for (const Case& c : cases) {
            SCOPED_TRACE(c.name);
            Pair pair(*man, kTracing);
            pair.climb = c.lift;
            if (c.ground) pair.floor = c.ground;
            // Copied after the case has chosen its floor. On a lift the copy of the default keeps
            // rising with the pair, so the ground is always level with the characters' floor.
            pair.ground.height = pair.floor;
            // For a height of 0.3 times x the normal leans back against the rise, hence -0.3 in x.
            pair.ground.normal = c.normal;
            Vector animatedBefore[2];
            float farthest = 0;
            const auto look = [&] {
                for (int i = 0; i < 2; ++i) {
                    const Vector foot = pair.shown.GetFoot(i).ball, animated = pair.plain.GetFoot(i).ball;
                    const Vector way = animated - std::exchange(animatedBefore[i], animated);
                    // Only the way along the ground counts, since a lift or a slope also moves a
                    // standing foot up and down.
                    if (std::hypot(way.x, way.y) < 0.02f)
                        farthest = std::max(farthest, std::abs(foot.z - pair.ground.height(foot)));
                }
            };
            pair.Play("idle", 1, look);
            pair.Play("walk", 0.5f, look);
            // Drops what was seen while he stood and began to walk. The function had to run there
            // all the same, to keep the former places up to date.
            farthest = 0;
            pair.Play("walk", 2, look);
            EXPECT_LT(farthest, 1.5f);
            pair.Play("idle", 1, look);
            // The hips may give way, but by less than the height of one stair.
            EXPECT_LT(std::abs(pair.GetHipDrop()), 8);
        }
    }
}

TEST_F(Characters, FeetLandWhereAClipLeadsUpOrDown) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    // The leap plays no picture before it is measured, so its start out of idle counts too; the
    // stairs first get a second to settle. There is no tracing, so the height has to come from the
    // clip.
    for (auto [clip, settled] : {std::pair{"leap", 0.0f}, {"stairs", 1.0f}}) {
        SCOPED_TRACE(clip);
        Pair pair(*man, "");
        pair.Play("idle", 0.5f);
        pair.Play(clip, settled);
        float farthest = 0;
        pair.Play(clip, 1, [&] { farthest = std::max(farthest, pair.GetFarthestFoot()); });
        EXPECT_LT(farthest, 1);
    }
}

TEST_F(Characters, WhoRunsUphillOrCrouchesOnAnEdgeDoesntLeap) {
    std::vector<ManClip> clips = GetManClips();
    clips.push_back({"crouch", 31, true, [](float cycle) {
                         ManMoment crouched = Stand();
                         crouched.hips = 22;
                         // The feet sway by 1 unit and are back where they began when the loop
                         // ends, so the clip itself has no jump.
                         for (ManFoot& foot : crouched.feet) foot.ball.x += std::sin(cycle * 6.2831853f);
                         return crouched;
                     }});
    const auto man = LoadMan(clips);
    ASSERT_TRUE(man);
    for (const bool isSlope : {false, true}) {
        SCOPED_TRACE(isSlope);
        Pair pair(*man, kTracing);
        pair.floor = pair.ground.height = [=](const Vector& place) {
            return isSlope ? place.x * 0.3f : std::floor(place.x / 12) * 8;
        };
        float before[3] = {}, farthest = 0;
        const auto look = [&] {
            for (int i = 0; i < 2 + isSlope; ++i) { // the hips go up the stairs with the character
                const float height = i < 2 ? pair.shown.GetFoot(i).ball.z : pair.shown.GetBone("hips").z;
                // The change of height since the picture before. The first one is measured from
                // zero and means nothing, which is why the maximum is cleared after the first
                // second.
                farthest = std::max(farthest, std::abs(height - std::exchange(before[i], height)));
            }
        };
        pair.Play("walk", 1, look);
        farthest = 0;
        for (const char* clip : {"walk", "run", "curve"})
            if (isSlope || clip[0] != 'c') pair.Play(clip, 2, look);
        // A stair is 8 high, so a limit of 6 means that no foot takes a whole stair in one
        // picture.
        EXPECT_LT(farthest, isSlope ? 4 : 6);
    }

    Pair pair(*man, kTracing); // the lower foot is right under its hip
    // The floor stays at 0, so he is held at the top while the ground under foot 0, at y = 4, is
    // 24 lower. Foot 1, at y = -4, still has the edge below it.
    pair.ground.height = [](const Vector& place) { return place.y > 1 ? -24.0f : 0.0f; };
    pair.Play("crouch", 1);
    float before = pair.GetHipDrop(), farthest = 0;
    pair.Play("crouch", 2, [&] {
        const float drop = pair.GetHipDrop();
        // Here the hips are watched from picture to picture: if the node wavered between the two
        // heights, the drop would jump as the feet sway.
        farthest = std::max(farthest, std::abs(drop - std::exchange(before, drop)));
    });
    EXPECT_LT(farthest, 0.5f);
    EXPECT_GT(pair.shown.GetFoot(1).ball.z, -3) << "the edge carries it";
}

TEST_F(Characters, WhoSprintsUphillAndDownhillHasHisFeetOnTheGround) {
    const std::string motion =
        R"({ _class = "ExtractMotion" root_bone_name = "root" motion_type = "Uniform" extract_tz = true })";
    const auto sprint = [](float cycle) { // a foot stands for a third of the time, and is stretched then
        const auto rootAt = [](float t) { return PositionAndYaw_t(100 * t, 0, 0, 0); };
        ManMoment man{rootAt(cycle)};
        for (int i = 0; i < 2; ++i) {
            // The stride this moment belongs to; foot 1 is half a cycle off. At cycle 0.2 foot 0
            // is in the stride from 0 to 1 and foot 1 in the one from -0.5 to 0.5.
            const float from = std::floor(cycle - 0.5f * float(i)) + 0.5f * float(i), to = from + 1;
            const ManFoot start = Stand(rootAt(from)).feet[i], end = Stand(rootAt(to)).feet[i];
            // The swing leaves out 0.17 at both ends, which makes 0.34 of a cycle on the ground.
            // The root covers 34 units in that time, so the foot goes from 17 ahead of its usual
            // place to 17 behind it.
            man.feet[i] = Step(start, end, cycle, from + 0.17f, to - 0.17f, 10);
        }
        return man;
    };
    const auto man = LoadMan({{"sprint", 16, true, sprint, motion}});
    ASSERT_TRUE(man);
    for (const bool isSlope : {true, false}) {
        Pair pair(*man, kTracing);
        pair.floor = pair.ground.height = [=](const Vector& place) {
            return isSlope ? place.x * 0.344f : std::floor(place.x / 24) * 14;
        };
        pair.Play("sprint", 1);
        float deepest = 0;
        pair.Play("sprint", 2, [&] {
            for (int foot = 0; foot < 2; ++foot) {
                const Vector ball = pair.shown.GetFoot(foot).ball;
                // Only depth below the ground counts, as a swinging foot may be as high as it
                // likes.
                deepest = std::max(deepest, pair.ground.height(ball) - ball.z);
            }
        });
        // A stair is 14 high, so on the stairs a foot may pass through about one of them, while on
        // the slope it has to stay near the surface.
        EXPECT_LT(deepest, isSlope ? 3 : 16) << isSlope; // from one step to the next, feet go straight
    }

    Pair pair(*man, kTracing); // downhill, the hips go down with the foot that lands
    pair.floor = pair.ground.height = [](const Vector& place) { return place.x * -0.466f; };
    pair.Play("sprint", 1);
    Vector animatedBefore[2];
    float farthest = 0;
    pair.Play("sprint", 2, [&] {
        for (int foot = 0; foot < 2; ++foot) {
            const Vector ball = pair.shown.GetFoot(foot).ball, animated = pair.plain.GetFoot(foot).ball;
            const Vector way = animated - std::exchange(animatedBefore[foot], animated);
            // Unlike above, a standing foot may be neither below nor above the ground, so hips
            // that stay too high and leave the foot hanging are noticed as well.
            if (std::hypot(way.x, way.y) < 0.02f)
                farthest = std::max(farthest, std::abs(ball.z - pair.ground.height(ball)));
        }
    });
    EXPECT_LT(farthest, 2);
}

TEST_F(Characters, FeetStayWithWhoWalksOnALift) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    struct Case {
        const char *node, *more, *clip;
        // The lift moves 1 unit a picture, so a limit of 5 allows the feet to lag by five
        // pictures.
        float farthest;
    } cases[] = {
        {"CAnimGraphDoc_FootLockNode", "", "walk", 5}, // nobody looks for the ground
        {"CAnimGraphDoc_FootLockNode", kTracing, "run", 3},
        {"CAnimGraphDoc_FootPinningNode", "", "walk", 13},
    };
    for (const Case& c : cases)
        for (const float climb : {60.0f, -60.0f}) {
            Pair pair(*man, c.more, c.node);
            // The copy keeps reading this pair's height, so the climb set afterwards moves the
            // ground too.
            pair.ground.height = pair.floor;
            pair.climb = climb;
            pair.Play(c.clip, 1);
            float farthest = 0;
            pair.Play(c.clip, 2, [&] { farthest = std::max(farthest, pair.GetFarthestFoot()); });
            EXPECT_LT(farthest, c.farthest) << c.node << c.more << climb;
        }
}

TEST_F(Characters, WhatMovesACharacterTakesHisFeetAlong) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    const PositionAndYaw_t ways[] = {{3, 0, 0, 0}, {0, 0, -2, 0}, {1, 1, 0, 2}}; // a cart, a lift, a curve
    for (const NodeText& node : {NodeText{"CAnimGraphDoc_FootPinningNode", GetSettings()},
                                 {"CAnimGraphDoc_FootLockNode", GetSettings()},
                                 {"CAnimGraphDoc_FootLockNode", GetSettings("m_bEnableRootHeightDamping = true")},
                                 {"CAnimGraphDoc_FootLockNode", GetSettings(kTracing)}})
        for (const PositionAndYaw_t& way : ways) {
            Ground ground;
            Character shown(man->m_Model, {node}, &ground), plain(man->m_Model, {}, &ground);
            // The ground goes up and down with the character, so on the lift a node that traces
            // finds it level with him.
            ground.height = [&](const Vector&) { return shown.place.position.z; };
            for (int picture = 0; picture < 120; ++picture) {
                for (Character* character : {&shown, &plain}) {
                    // He first stands for 30 pictures, so the feet have taken their places before
                    // anything moves him. The way is applied from outside, so the yaw of the curve
                    // swings his position around the origin and doesn't just turn him on the spot.
                    if (picture >= 30) character->place = ConcatCTransforms(way.ToTransform(), character->place);
                    character->Update();
                }
                for (int foot = 0; foot < 2; ++foot) {
                    const FootSeen seen = shown.GetFoot(foot), animated = plain.GetFoot(foot);
                    ASSERT_LT((seen.ball - animated.ball).Length(), 0.2f) << node.nodeClass << " " << picture;
                    // The heel is checked as well because a foot can have its ball in place and
                    // still be turned wrongly.
                    ASSERT_LT((seen.heel - animated.heel).Length(), 0.2f) << node.nodeClass << " " << picture;
                }
            }
        }
}

TEST_F(Characters, AShortFallLeavesNoFootBehind) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    for (const char* more : {"", kTracing}) {
        Pair pair(*man, more);
        pair.Play("idle", 0.5f);
        pair.Play("fall", 0.1f, [&] {
            // Runs after the update and moves both by 3 units in each of 6 pictures, 18 in all. A
            // foot that kept its hold from before the fall would stay that far behind.
            for (Character* character : {&pair.shown, &pair.plain}) character->place.position.x += 3;
        });
        pair.Play("idle", 1);
        EXPECT_LT(pair.GetFarthestFoot(), 0.1f) << more;
    }
}

TEST_F(Characters, WhoFallsTakesHisHipsAlong) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    Pair pair(*man, kTracing);
    pair.Play("idle", 0.5f);
    // Half a second lifts them by 80 units while the ground stays, so it is out of reach. The hips
    // must not be drawn down to it.
    pair.climb = 160;
    pair.Play("fall", 0.5f);
    EXPECT_NEAR(pair.GetHipDrop(), 0, 0.1f);
    EXPECT_LT(pair.GetFarthestFoot(), 0.1f);
    // The same 80 units down again, so the last idle is back at the height of the first.
    pair.climb = -160;
    pair.Play("fall", 0.5f);
    pair.climb = 0;
    pair.Play("idle", 1);
    EXPECT_LT(pair.GetFarthestFoot(), 0.1f);
}

TEST_F(Characters, PinnedFeetStandOnTheGround) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    Character character(man->m_Model, {{"CAnimGraphDoc_FootPinningNode", GetSettings()}}, nullptr);
    for (const char* clip : {"fall", "idle", "walk", "idle", "run", "idle"}) {
        SCOPED_TRACE(clip);
        character.Play(clip);
        for (int i = 0; i < 70; ++i) character.Update();
        // Checked only at the end of an idle, when both feet are down. Each idle follows another
        // clip, so feet that keep the height of a fall, a walk or a run show up here.
        for (int foot = 0; foot < 2 && std::string_view(clip) == "idle"; ++foot)
            EXPECT_NEAR(character.GetFoot(foot).ball.z, 0, 0.6f);
    }
}

TEST_F(Characters, LargeAndSmallCharactersStepAsOthersDo) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    for (const NodeText& node : {NodeText{"CAnimGraphDoc_FootPinningNode", GetSettings()},
                                 {"CAnimGraphDoc_FootLockNode", GetSettings()},
                                 {"CAnimGraphDoc_FootLockNode", GetSettings("m_ikSolverType = \"IKSOLVER_Perlin\"")},
                                 {"CAnimGraphDoc_FootLockNode", GetSettings(kTracing)}})
        for (const float scale : {0.5f, 2.0f}) {
            Ground ground;
            Character scaled(man->m_Model, {node}, &ground), usual(man->m_Model, {node}, &ground);
            scaled.place.scale = scale;
            float farthest = 0;
            for (const char* clip : {"idle", "walk", "idle", "curve"}) {
                scaled.Play(clip), usual.Play(clip);
                for (int picture = 0; picture < 100; ++picture) {
                    scaled.Update(), usual.Update();
                    for (int foot = 0; foot < 2; ++foot) {
                        // Divided by the scale, the places can be compared directly: both start at
                        // the same spot and the way they walk grows with them, so a foot at 20 for
                        // scale 2 belongs to one at 10. The changes between clips are measured
                        // too.
                        const Vector way = scaled.GetFoot(foot).ball / scale - usual.GetFoot(foot).ball;
                        farthest = std::max(farthest, way.Length());
                    }
                }
            }
            EXPECT_LT(farthest, 0.5f) << node.nodeClass << " " << scale;
        }
}

TEST_F(Characters, StraightLegsStandWhereTheAnimationHasThem) {
    const ManClip stands{"stands", 31, true, [](float) {
                             ManMoment man = Stand();
                             man.feet[0].ball.x = 12, man.feet[1].ball.x = -2;
                             // High hips and feet set far apart leave the legs hardly any bend, so
                             // a solver that keeps some in reserve would pull the feet in from 12
                             // and -2.
                             man.hips = 36;
                             return man;
                         }};
    const auto man = LoadMan({stands});
    ASSERT_TRUE(man);
    for (const char* node : {"CAnimGraphDoc_FootPinningNode", "CAnimGraphDoc_FootLockNode"}) {
        Character character(man->m_Model, {{node, GetSettings()}}, nullptr);
        for (int i = 0; i < 60; ++i) character.Update();
        EXPECT_NEAR(character.GetFoot(0).ball.x, 12, 0.1f) << node;
        EXPECT_NEAR(character.GetFoot(1).ball.x, -2, 0.1f) << node;
    }
}

TEST_F(Characters, BothLegsTakeTheSameStanceScale) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    Character character(
        man->m_Model,
        {{"CAnimGraphDoc_StanceScaleNode", "m_param = { m_id = 1 }"}, {"CAnimGraphDoc_FootLockNode", GetSettings()}},
        nullptr);
    // The node refers to the parameter by its ID, 1, and the test by its name.
    character.Set("Value", 1.5f);
    character.Play("walk");
    float last[2] = {FLT_MAX, FLT_MAX}, first[2] = {-FLT_MAX, -FLT_MAX};
    for (int i = 0; i < 240; ++i) {
        character.Update();
        for (int foot = 0; foot < 2 && i >= 120; ++foot) {
            // Measured from the character, since he walks on. The first 120 pictures are left out,
            // until the stance scale has taken effect.
            const float ahead = character.GetFoot(foot).ball.x - character.place.position.x;
            last[foot] = std::min(last[foot], ahead);
            first[foot] = std::max(first[foot], ahead);
        }
    }
    // The legs are compared with each other and not with a fixed number: a scale that reached one
    // leg later, or from another centre, would shift its range.
    EXPECT_NEAR(last[0], last[1], 0.1f);
    EXPECT_NEAR(first[0], first[1], 0.1f);
}

// Whether the animation moves him or a parameter.
TEST_F(Characters, FeetStandWhileTheMoverTurnsWhoWalks) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    for (const char* moves : {"false", "true"}) {
        // With false the clip's own motion carries him, with true the mover does it with the
        // vector in Way. He is turned towards 90 in both cases.
        const std::string mover =
            std::string("m_bApplyMovement = ") + moves +
            " m_moveVectorParam = { m_id = 2 } m_bTurnToFace = true m_facingTarget = \"Parameter\" "
            "m_param = { m_id = 1 } "
            "m_damping = { m_speedFunction = \"Constant\" m_fSpeedScale = 60 }";
        Character character(
            man->m_Model, {{"CAnimGraphDoc_MoverNode", mover}, {"CAnimGraphDoc_FootLockNode", GetSettings()}}, nullptr);
        character.Set("Value", 90.0f);
        character.Set("Way", Vector(44, 0, 0));
        character.Play("walk");
        Vector before[2];
        for (int i = 0; i < 300; ++i) {
            character.Update();
            for (int foot = 0; foot < 2; ++foot) {
                const Vector ball = character.GetFoot(foot).ball, from = std::exchange(before[foot], ball);
                // A foot stands when it was on the ground in this picture and in the one before,
                // so the pictures of lifting and landing don't count. The first 120 pictures are
                // skipped, as he is still turning then.
                const bool stands = i > 120 && ball.z < 0.05f && from.z < 0.05f;
                EXPECT_TRUE(!stands || (ball - from).Length() < 0.2f) << moves << " " << i;
            }
        }
    }
}

TEST_F(Characters, FeetDontLeapWhenTheGamePlaysAnAnimation) {
    const auto man = LoadMan(GetManClips());
    ASSERT_TRUE(man);
    Character character(
        man->m_Model,
        {{"CAnimGraphDoc_DirectPlaybackNode", ""}, {"CAnimGraphDoc_FootLockNode", GetSettings(kTracing)}},
        nullptr);
    character.Play("walk");
    character.Update();
    // Taken after a first update, so the first difference is a real step and not the way from the
    // origin.
    Vector before[] = {character.GetFoot(0).ball, character.GetFoot(1).ball};
    for (int i = 0; i < 20; ++i) { // in all moments of a step
        float farthest = 0;
        for (const char* clip : {"", "start"}) {
            character.PlayScripted(clip);
            // Each round plays 3 pictures longer than the last, from 30 up to 87, so the switches
            // fall on different moments of the walk.
            for (int picture = 0; picture < 30 + 3 * i; ++picture) {
                character.Update();
                for (int foot = 0; foot < 2; ++foot) {
                    const Vector ball = character.GetFoot(foot).ball;
                    // The former places are kept across the switches, so the picture in which the
                    // animation changes is measured like the others.
                    farthest = std::max(farthest, (ball - std::exchange(before[foot], ball)).Length());
                }
            }
        }
        EXPECT_LT(farthest, 4) << i;
    }
}
