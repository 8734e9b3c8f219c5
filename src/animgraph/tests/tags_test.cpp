/*
 * Tests how tags that are set during an update become events for listeners, and which spans and
 * sequence events an animation crosses in a step. The fixture runs one node whose callback the
 * tests replace; the callback names tags by their index, the instance collects the events, and
 * DispatchEvents tells them to listeners whose receipt is still held. The fixture's Update moves
 * time on by half a second, so expected times follow from the order of the calls. The last tests
 * do without a graph and check names, values and loading.
 */
#include "testgraph.h"

#include "animgraph/tags/tagtypes.h"
#include "iface/globals.h"
#include "schemalib/classinfo.h"
#include "schemalib/serialize.h"
#include "standin/savedgame.h"
#include "standin/testworkspace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

namespace {

struct Listener : IAnimTagListener {
    void OnTagEvent(const IAnimTag& tag, const AnimTagEvent_t& event) override {
        // Indexed by the event's kind, so the order must match that of the enumerators.
        static constexpr const char* kNames[] = {"pulse", "start", "end"};
        char text[64];
        snprintf(text,
                 sizeof text,
                 "%s %s %.2f%s",
                 tag.GetName().Get(),
                 kNames[event.m_eKind],
                 event.m_flTagTime,
                 event.m_bFromReset ? " reset" : "");
        events.push_back(text);
    }
    std::vector<std::string> events;
};

// Builds a graph with the tags "a" at index 0 and "b" at index 1, whose IDs are the codes of their
// letters. The tags go in before the instance is started.
struct TagTest : testing::Test {
    TagTest() {
        for (const char* name : {"a", "b"}) {
            auto* tag = new CStringAnimTag;
            tag->m_name = name;
            tag->m_tagID = AnimTagID(uint32_t(name[0]));
            test.graph->m_pTagManagerUpdater->m_tags.push_back(tag);
        }
        // Goes through the member rather than taking an action directly, so a test can change what
        // the node does after the instance has started.
        test.AddNode("root").m_onUpdate = [this](CAnimUpdateContext& context) {
            if (onUpdate) onUpdate(context);
        };
        instance = test.Start();
    }
    // Runs the action in one update and tells its events at once. The action is replaced each
    // time, so a call without one leaves the tags unset, and an active tag ends.
    void Update(std::function<void(CAnimUpdateContext&)> action = {}) {
        onUpdate = std::move(action);
        instance->Update({}, time, time + 0.5f);
        time += 0.5f;
        instance->DispatchEvents();
    }

    // The instance is declared after the graph and the callback, and is therefore released before
    // them.
    TestGraph test;
    std::function<void(CAnimUpdateContext&)> onUpdate;
    CSmartPtr<CAnimationGraphInstance> instance;
    float time = 0;
};

} // namespace

TEST_F(TagTest, ListenersHearOfStartsAndEnds) {
    Listener listener;
    CAnimTagManagerInstance& tags = instance->GetTagManager();
    auto receipt = tags.RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), &listener);
    EXPECT_TRUE(receipt);
    // A type that isn't known gives an empty receipt instead of a registration.
    EXPECT_FALSE(tags.RegisterListener(Reflection::TypeID("CNoTag"), &listener));

    // Of the two activations the earlier time, 0.2, becomes the start, and the pulse adds nothing.
    // Indices 9 and -1 name no tag and are ignored. The events come out by time, so the start at
    // 0.20 is told before the pulse at 0.30 that was set first.
    Update([](CAnimUpdateContext& context) {
        context.PulseTag(1, 0.3f);
        context.ActivateTag(0, 0.4f);
        context.ActivateTag(0, 0.2f);
        context.PulseTag(0, 0.1f); // it is active
        context.ActivateTag(9, 0);
        context.ActivateTag(-1, 0);
    });
    EXPECT_TRUE(tags.IsTagActiveByID(AnimTagID('a')));
    // The tag is still active from the update before, so this makes no second start. The next
    // update, from 1.0 to 1.5, doesn't set it, and the end is told with the time 1.50.
    Update([](CAnimUpdateContext& context) { context.ActivateTag(0, 0.6f); });
    Update();
    Update([](CAnimUpdateContext& context) { context.PulseTag(0, 1.6f); });
    Update([](CAnimUpdateContext& context) { context.ActivateTag(0, 2.1f); });
    // Ends the active tag without waiting for a dispatch; the event is marked as coming from a
    // reset and has the time of the last update's end, 2.50.
    tags.EndAllTags();
    EXPECT_THAT(
        listener.events,
        ElementsAre("a start 0.20", "b pulse 0.30", "a end 1.50", "a pulse 1.60", "a start 2.10", "a end 2.50 reset"));
    // Dropping the receipt ends the registration, so the count stays at 6 after one more start.
    receipt = nullptr;
    Update([](CAnimUpdateContext& context) { context.ActivateTag(0, 2.6f); });
    EXPECT_EQ(listener.events.size(), 6);
}

TEST_F(TagTest, ListenersMayRemoveOthersWhileTheyAreTold) {
    struct Remover : Listener {
        void OnTagEvent(const IAnimTag& tag, const AnimTagEvent_t& event) override {
            Listener::OnTagEvent(tag, event);
            // Ends its own registration too, while its callback is still running.
            receipts.clear();
        }
        std::vector<AnimReceipt> receipts;
    };
    Listener first, removed;
    Remover remover;
    CAnimTagManagerInstance& tags = instance->GetTagManager();
    const auto add = [&](IAnimTagListener* listener) {
        return tags.RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), listener);
    };
    const AnimReceipt stays = add(&first);
    // Three registrations of one listener vanish at once during the telling. As it must hear
    // nothing, the remover has to be told before them although it was added after them.
    for (int i = 0; i < 3; ++i) remover.receipts.push_back(add(&removed));
    remover.receipts.push_back(add(&remover));

    Update([](CAnimUpdateContext& context) { context.PulseTag(1, 0.3f); });
    EXPECT_THAT(first.events, ElementsAre("b pulse 0.30"));
    EXPECT_THAT(removed.events, ElementsAre());
    EXPECT_THAT(remover.events, ElementsAre("b pulse 0.30"));
}

TEST_F(TagTest, ListenersMayRemoveTheCharacter) {
    // Gives up its receipt and the fixture's reference to the instance from within the callback.
    // The second pulse, at 0.4, is already waiting then and must not reach it.
    struct Death : Listener {
        void OnTagEvent(const IAnimTag& tag, const AnimTagEvent_t& event) override {
            Listener::OnTagEvent(tag, event);
            receipt = nullptr;
            test->instance = nullptr;
            // More than two references to the graph show that the instance is still held by
            // whoever is telling the events; afterwards the count falls back to 2.
            EXPECT_GT(test->test.graph->GetRefCount(), 2) << "the character lives until all is told";
        }
        TagTest* test;
        AnimReceipt receipt;
    } death;
    death.test = this;
    death.receipt = instance->GetTagManager().RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), &death);
    onUpdate = [](CAnimUpdateContext& context) {
        context.PulseTag(0, 0.3f);
        context.PulseTag(1, 0.4f);
    };
    instance->Update({}, 0, 0.5f);
    instance->DispatchEvents();
    EXPECT_THAT(death.events, ElementsAre("a pulse 0.30"));
    EXPECT_EQ(test.graph->GetRefCount(), 2) << "the test's, and the model's";
}

TEST_F(TagTest, SavedGamesTellWhatNobodyHasHeardOfYet) {
    onUpdate = [](CAnimUpdateContext& context) { context.ActivateTag(0, 0.25f); };
    // There is no dispatch here, so the start at 0.25 is still waiting when the game is saved.
    instance->Update({}, 0, 0.5f);
    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load(0.5f);
    instance = test.Start({.m_flStartTime = 0.5f});
    instance->Update({}, 0.5f, 0.5f); // which nobody will hear of
    // Replaces the events waiting in the new instance by the saved ones. If they were added
    // instead, the listener would hear of two starts.
    instance->RestoreDebugSnapshot(game);
    Listener listener;
    const auto receipt = instance->GetTagManager().RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), &listener);
    instance->DispatchEvents();
    EXPECT_THAT(listener.events, ElementsAre("a start 0.25"));
}

// Many games compute when an update begins, and are off by a little.
TEST_F(TagTest, NoneIsLostWhenTheyAreToldOfSeveralUpdatesAtOnce) {
    Listener listener;
    const auto receipt = instance->GetTagManager().RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), &listener);
    onUpdate = [](CAnimUpdateContext& context) {
        context.PulseTag(0, context.GetTime());
        context.m_FiredEvents.push_back({.time = context.GetTime()});
    };
    constexpr float kTick = 1 / 60.0f;
    for (int i = 1; i <= 60; ++i) {
        // Near 100 a float moves in steps of about 0.0000076, so now - kTick can fall a little
        // before or after the end of the last update. Events just at that border must be neither
        // dropped nor told twice.
        const float now = 100 + float(i) * kTick;
        instance->Update({}, now - kTick, now);
        // Three updates wait for each dispatch, so 20 dispatches have to bring 60 events.
        if (i % 3 == 0) instance->DispatchEvents();
    }
    EXPECT_EQ(listener.events.size(), 60);
    // One less than 60, as the oldest may already be too old to be kept.
    EXPECT_GE(instance->GetFiredEvents().size(), 59) << "of the last second";
}

TEST_F(TagTest, FindTheirPlaceAgainAfterTheGraphHasChanged) {
    instance->Update({}, 0, 0.5f);
    onUpdate = [](CAnimUpdateContext& context) { context.ActivateTag(1, context.GetTime()); };
    instance->Update({}, 0.5f, 1);
    instance->DispatchEvents();
    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load(1);
    auto& tags = test.graph->m_pTagManagerUpdater->m_tags; // the second one is the third now
    TestGraph changed;
    auto* added = new CStringAnimTag;
    added->m_tagID = AnimTagID('c');
    // Both graphs share the two old tags. "b" moves from index 1 to index 2, so the saved state
    // can only be matched by tag ID; matched by index, the new tag would count as active and "b"
    // would start again.
    changed.graph->m_pTagManagerUpdater->m_tags = {tags[0], CSmartPtr<CAnimTagBase>(added), tags[1]};
    changed.AddNode("root").m_onUpdate = [](CAnimUpdateContext& context) { context.ActivateTag(2, context.GetTime()); };
    const CSmartPtr<CAnimationGraphInstance> loaded = changed.Start({.m_flStartTime = 1});
    loaded->RestoreDebugSnapshot(game);
    Listener listener;
    const auto receipt = loaded->GetTagManager().RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), &listener);
    loaded->Update({}, 1, 1.5f);
    loaded->DispatchEvents();
    EXPECT_THAT(listener.events, ElementsAre()) << "it goes on";
}

TEST_F(TagTest, SpansThatAnAnimationCrosses) {
    // The times are those of the update from 0 to 0.5. In the first case the cycle goes from 0.1
    // to 0.5 and meets 0.2 after 0.1 of 0.4, a quarter, which gives 0.125. In the last one 0.1
    // lies at 1.1 in the next loop, 0.3 of the 0.5 from 0.8 to 1.3, which gives 0.3.
    struct Case {
        float start, end, previous, cycle;
        bool looping;
        TagState state;
        float time;
    } cases[] = {
        {0.2f, 0.4f, 0.1f, 0.5f, false, TagState::Pulsed, 0.125f}, // a quarter of the way
        {0, 0.3f, 0.1f, 0.5f, false, TagState::Active, 0.25f},
        {0.6f, 0.7f, 0.1f, 0.5f, false, TagState::Off, -1},
        {0.8f, 1, 0.5f, 1, false, TagState::Active, 0.3f}, // it goes on after the end
        {0.8f, 1, 0.5f, 1, true, TagState::Pulsed, 0.3f},
        {0.2f, 0.4f, 0.3f, 0.3f, false, TagState::Active, 0.5f}, // paused
        {0.1f, 0.2f, 0.8f, 1.3f, true, TagState::Pulsed, 0.3f},  // in the next loop
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.start << " to " << c.end << " on the way to " << c.cycle);
        // The second span covers the whole animation but has the tag index -1, so it must be
        // passed over.
        const TagSpan_t spans[] = {{1, c.start, c.end}, {-1, 0, 1}};
        // Starts each case at zero again, or the expected times would be off by half a second per
        // case.
        time = 0;
        TagStatus_t status;
        Update([&](CAnimUpdateContext& context) {
            context.ApplyTagSpans(spans, {c.previous, c.cycle}, c.looping);
            status = test.graph->m_pTagManagerUpdater->GetStatus(context, 1);
        });
        EXPECT_EQ(status.m_eState, c.state);
        EXPECT_NEAR(status.m_flTime, c.time, 1e-5f);
    }
}

// Also when updates end just there, and while the animation stands there.
TEST_F(TagTest, WhatHasNoLengthIsToldOnceInEachPass) {
    using Events = std::vector<std::string>;
    struct Case {
        float place;
        std::vector<float> cycles; // at the ends of the updates
        bool looping;
        Events events; // without their times
    } cases[] = {
        {0.5f, {0, 0.2f, 0.5f, 0.7f}, true, {"b pulse"}},
        {0.5f, {0, 0.5f, 0.5f, 0.5f, 0.7f}, true, {"b pulse"}},
        {0.5f, {0, 0.5f, 1.5f, 2.5f, 2.6f}, true, {"b pulse", "b pulse", "b pulse"}},
        {0.5f, {0.5f, 0.6f, 0.7f}, true, {"b start", "b end"}}, // it begins there
        {0, {0, 0.2f, 0.4f}, true, {"b start", "b end"}},
        {0, {0.9f, 1, 1.1f, 1.2f}, true, {"b pulse"}}, // in the next loop
        {1, {0.9f, 1, 1, 1.1f}, true, {"b pulse"}},
        {1, {0.9f, 1, 1}, false, {"b start"}},               // it stays there
        {0.5f, {0.7f, 0.5f, 0.5f, 0.2f}, true, {"b pulse"}}, // backwards
        {0, {0.2f, 0, 0, 0, -0.2f}, true, {"b pulse"}},
        {0, {0.2f, 0, 0}, false, {"b start"}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        Listener listener;
        const auto receipt =
            instance->GetTagManager().RegisterListener(Reflection::GetTypeID<CStringAnimTag>(), &listener);
        const TagSpan_t spans[] = {{1, c.place, c.place}};
        // The first update goes from the first cycle to itself, so the animation stands there once
        // before it moves. The cycles 0, 0.2, 0.5 and 0.7 make the steps 0 to 0, 0 to 0.2, 0.2 to
        // 0.5 and 0.5 to 0.7: two of them touch 0.5, yet one pulse is expected.
        float cycle = c.cycles[0];
        for (const float next : c.cycles)
            Update([&](CAnimUpdateContext& context) {
                context.ApplyTagSpans(spans, MakeStep(std::exchange(cycle, next), next), c.looping);
            });
        // Cuts the time off at the last space. That works because no event has the word "reset"
        // after its time before EndAllTags is called.
        for (std::string& event : listener.events) event.resize(event.rfind(' '));
        EXPECT_EQ(listener.events, c.events);
        // Some cases leave the tag active, and the next one would then miss its start.
        instance->GetTagManager().EndAllTags();
    }
}

TEST_F(TagTest, EventsThatAnAnimationCrosses) {
    struct Walk final : ISequence {
        std::span<const SequenceEvent_t> GetEvents() const override { return events; }
        std::vector<SequenceEvent_t> events = std::vector<SequenceEvent_t>(3);
    };
    CSmartPtr<Walk> walk(new Walk);
    // The events 0, 1 and 2 lie at 0.1, 0.9 and 1.0, the last one just where a loop ends and the
    // next begins.
    for (int i = 0; i < 3; ++i) walk->events[i].m_nId = i, walk->events[i].m_flCycle = std::array{0.1f, 0.9f, 1.0f}[i];
    test.model.m_Sequences.push_back(walk);
    // From 0.5 to 2.5 the animation meets 0.9, 1.0, 1.1, 1.9, 2.0 and 2.1, which are the events 1,
    // 2, 0, 1, 2 and 0.
    struct Case {
        float previous, cycle;
        bool looping;
        std::vector<int> ids;
    } cases[] = {
        {0.8f, 1.3f, true, {1, 2, 0}}, // through the end
        {0, 1, false, {0, 1, 2}},
        {0, 1, true, {0, 1}},  // the last one belongs to the next loop,
        {1, 1.05f, true, {2}}, // which begins here
        {0.5f, 0.5f, true, {}},
        {0.5f, 0.05f, true, {0}},      // backwards,
        {0.05f, -0.15f, true, {1, 2}}, // through the start
        {0.5f, 2.5f, true, {1, 2, 0, 1, 2, 0}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.previous << " to " << c.cycle);
        // Fired events outlive their update, so those of the case before have to go first.
        instance->GetContext().m_FiredEvents.clear();
        Update([&](CAnimUpdateContext& context) {
            context.FireSequenceEvents(0, {c.previous, c.cycle}, c.looping);
            // There is no sequence 5, and asking for its events must add none.
            context.FireSequenceEvents(5, {c.previous, c.cycle}, c.looping);
        });
        std::vector<int> ids;
        for (const auto& event : instance->GetContext().m_FiredEvents) ids.push_back(int(event.id));
        // Both lists are sorted, so the test checks which events fire and how often, but not their
        // order.
        std::ranges::sort(ids);
        std::vector<int> expected = c.ids;
        std::ranges::sort(expected);
        EXPECT_EQ(ids, expected);
        for (const auto& event : instance->GetContext().m_FiredEvents)
            EXPECT_TRUE(event.time >= time - 0.5f - 1e-4f && event.time <= time + 1e-4f) << event.time;
    }
}

TEST(Tags, SayWhatTheyAreInTheirOwnWay) {
    CStringAnimTag tag;
    EXPECT_EQ(tag.GetIdentifier(), "TAG_UNNAMED_TAG");
    tag.m_name = "Foot Down (left)";
    // Letters become capitals, the space and bracket in the middle give a single underscore, and
    // the closing bracket leaves none at the end.
    EXPECT_EQ(tag.GetIdentifier(), "TAG_FOOT_DOWN_LEFT");

    CMaterialAttributeAnimTag material;
    material.m_flValue = 0.5f;
    material.m_Color = {255, 0, 128, 10};
    // Until the type is set to a colour, the number fills all four parts and the colour is
    // ignored.
    EXPECT_EQ(material.GetValue(), Vector4D(0.5f, 0.5f, 0.5f, 0.5f));
    EXPECT_EQ(material.GetAttributeNameToken().m_nHashCode, 0u);
    material.m_AttributeType = MatterialAttributeTagType_t::MATERIAL_ATTRIBUTE_TAG_COLOR;
    // The colour is turned from sRGB to linear: 128 / 255 is about 0.502, which becomes about
    // 0.216.
    EXPECT_NEAR(material.GetValue().z, 0.21586f, 1e-4f);

    CTaskStatusAnimTag status;
    EXPECT_TRUE(LoadObjectFromText(
        status,
        "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
        "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n{ m_identifierString = \"Reload\" }"));
    // The text gives only m_identifierString, and its value has to end up as the name.
    EXPECT_EQ(status.m_name, "Reload");
    EXPECT_EQ(status.GetNameToken(), CUtlStringToken("reload"));
}

TEST(Tags, GamesHaveValuesOfTheirOwn) {
    const TestWorkspace workspace({});
    CSchemaEnumInfo& host = *g_pSchemaSystem->GetTypeScope("")->FindEnum("FootstepLandedFootSoundType_t");
    const SchemaEnumerator_t sounds[] = {{"Walk", 0, {}}, {"Sideways", 7, {}}};
    // The enumerators are shared by the whole program, so they are put back at the end. The checks
    // between are EXPECTs, which let the test run on to that line even when they fail.
    const auto before = std::exchange(host.m_Enumerators, sounds);
    KeyValues3 stored;
    stored.SetToEmptyTable();
    stored.FindOrCreateMember("m_FootstepType")->SetString("Sideways");
    CFootstepLandedAnimTag tag;
    EXPECT_TRUE(LoadObject(tag, stored));
    EXPECT_EQ(int(tag.m_FootstepType), 7);
    EXPECT_TRUE(SaveObject(tag, stored));
    EXPECT_STREQ(stored.GetMemberString("m_FootstepType"), "Sideways");
    host.m_Enumerators = before;
}

TEST(Tags, AListKeepsThePlacesOfUnknownOnes) {
    CAnimTagManagerUpdater tags;
    // Loading reports failure because of the unknown class but still fills the list. An empty
    // place stays at index 0, as nodes name tags by index and would otherwise reach the wrong one.
    EXPECT_FALSE(LoadObjectFromText(
        tags,
        "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
        "format:generic:version{7412167c-06e9-4698-aff2-e63eb59037e7} -->\n"
        "{ m_tags = [ { _class = \"CNoTag\" }, { _class = \"CStringAnimTag\" m_tagID = { m_id = 3 } } ] }"));
    EXPECT_EQ(tags.GetTag(0), nullptr);
    EXPECT_EQ(tags.FindTagIndex(AnimTagID(3)), 1);
}
