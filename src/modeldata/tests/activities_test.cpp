/*
 * Checks how the names of activities and events become numbers, and how modifiers and weights
 * decide which sequence is chosen. A stub animation system puts itself in the global pointer for
 * as long as it lives, so a test creates it before the calls that need a host and goes without it
 * to see the fallback results. The sequences are stubs too and hold nothing but their activities.
 */
#include "iface/animationsystem.h"
#include "iface/globals.h"
#include "modeldata/activities.h"
#include "modeldata/model.h"
#include "morv0/random.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

// Knows "ACT_IDLE" as 7 and the event "step" as 3, and counts up from 100.
class TestAnimationSystem final : public IAnimationSystem {
public:
    // Only one may live at a time, since destroying any of them clears the pointer.
    TestAnimationSystem() { g_pAnimationSystem = this; }
    ~TestAnimationSystem() { g_pAnimationSystem = nullptr; }

    int32_t FindActivity(const char* name) override { return name == std::string_view("ACT_IDLE") ? 7 : -1; }
    int32_t RegisterActivity(const char*) override { return m_nNext++; }
    int32_t FindEvent(const char* name) override { return name == std::string_view("step") ? 3 : -1; }
    // Adds the type to the number, so the result shows which type was passed.
    int32_t RegisterEvent(const char*, int32_t type) override { return m_nNext++ + type; }
    int32_t GetEventType(int32_t event) override { return event * 10; }

private:
    int32_t m_nNext = 100;
};

struct ActiveSequence final : ISequence {
    CUtlVector<SequenceActivity_t> activities;
    explicit ActiveSequence(CUtlVector<SequenceActivity_t> activities) : activities(std::move(activities)) {}
    std::span<const SequenceActivity_t> GetActivities() const override { return activities; }
};

CModel MakeModel(std::initializer_list<CUtlVector<SequenceActivity_t>> sequences) {
    CModel model;
    for (const auto& activities : sequences) model.m_Sequences.push_back(new ActiveSequence(activities));
    return model;
}

} // namespace

TEST(Activities, ModifiersDecideWhichSequencePlays) {
    const TestAnimationSystem system;
    const CModel model = MakeModel({
        {{"ACT_IDLE", 1}},
        {{"ACT_IDLE", 1}, {"injured"}},
        {{"ACT_IDLE", 1}, {"Injured"}, {"armed"}},
        {{"ACT_IDLE", 1}, {"calm"}},
        {{"ACT_WALK", 1}},
        {{"", 1}},
    });
    struct Case {
        int activity;
        std::vector<CUtlString> modifiers;
        int sequence;
    };
    // Names match in any case. Calm weighs 11 here, which puts sequence 3 before sequence 1 when
    // both modifiers are given. An activity that no sequence has gives -1.
    const Case cases[] = {
        {7, {}, 0},
        {7, {"unheard of"}, 0},
        {7, {"INJURED"}, 1},
        {7, {"armed", "injured"}, 2},
        {7, {"injured", "calm"}, 3}, // the heavier one
        {7, {"injured", "injured"}, 0},
        {model.LookupActivity("act_walk"), {}, 4},
        {55, {}, -1},
        {-1, {}, -1},
    };
    for (const Case& c : cases)
        EXPECT_EQ(SelectWeightedSequence(model, c.activity, c.modifiers, {{"calm", 11}}), c.sequence)
            << c.activity << testing::PrintToString(c.modifiers);
    EXPECT_EQ(model.LookupActivity("act_fly"), -1);
}

TEST(Activities, SequencesAreDrawnByTheirWeights) {
    const TestAnimationSystem system;
    const CModel model = MakeModel({{{"ACT_IDLE", -3}}, {{"ACT_IDLE", 0}}, {{"ACT_RUN", 9}}});
    RandomSeed(1);
    int drawn[3] = {};
    for (int i = 0; i < 4000; ++i) ++drawn[SelectWeightedSequence(model, 7, {}, {})];
    // A weight of -3 draws like 3 and a weight of 0 like 1, so sequence 0 gets 3 / (3 + 1) of the
    // 4000 draws.
    EXPECT_NEAR(drawn[0], 3000, 150);
    EXPECT_EQ(drawn[2], 0);
}

TEST(Activities, WithoutAnAnimationSystemTheOnlySequencePlays) {
    const CModel model = MakeModel({{{"ACT_IDLE", 1}}});
    EXPECT_EQ(model.LookupActivity("ACT_IDLE"), -1);
    EXPECT_EQ(SelectWeightedSequence(model, -1, {}, {}), 0);
    EXPECT_EQ(SelectWeightedSequence(model, 7, {}, {}), -1);
}

TEST(Activities, AModSetsTheWeightsOfModifiers) {
    const TestWorkspace workspace({{"content/village/a.txt", ""},
                                   {"game/village/scripts/activity_modifier_weights.txt",
                                    "\"ACTIVITY WEIGHTS\" { injured 5 armed 2 injured 9 }"}});
    // The text lists injured twice, and the first weight stays.
    EXPECT_EQ(LoadActivityModifierWeights(), (ActivityModifierWeights_t{{"armed", 2}, {"injured", 5}}));
}

TEST(Activities, EventsGetTheHostsNumbers) {
    SequenceEvent_t events[2];
    events[0].m_sName = "step";
    events[1].m_sName = "shout";
    ResolveSequenceEvents(events);
    EXPECT_EQ(events[0].m_nId, uint32_t(-1));
    EXPECT_EQ(events[0].m_nType, 17);

    const TestAnimationSystem system;
    ResolveSequenceEvents(events);
    // The host knows step, so its type becomes 3 * 10 = 30. It doesn't know shout, which is
    // registered as 100 + 17 = 117 and keeps its type.
    EXPECT_EQ(events[0].m_nId, 3u);
    EXPECT_EQ(events[0].m_nType, 30);
    EXPECT_EQ(events[1].m_nId, 117u);
    EXPECT_EQ(events[1].m_nType, 17);
}
