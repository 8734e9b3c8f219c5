/*
 * Runs the same animation graph twice, as a server and as a client that joins it, and expects both
 * to show the same. The two instances share the graph and its parameters' definitions, but the
 * decisions pass from one to the other through the network variable store in params. The server is
 * updated first, so that its values are there when the client updates over the same span of time.
 * Height stands for the pose, as the clips lie 100 apart; root motion, fired events, tags and
 * parameters are compared where they matter.
 */
#include "animgraph/nodes/blend.h"
#include "animgraph/nodes/blend2d.h"
#include "animgraph/nodes/choice.h"
#include "animgraph/nodes/choreo.h"
#include "animgraph/nodes/cyclecontrol.h"
#include "animgraph/nodes/directionalblend.h"
#include "animgraph/nodes/directplayback.h"
#include "animgraph/nodes/hitreact.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/speedscale.h"
#include "nodetest.h"
#include "wire.h"

#include <functional>
#include <map>
#include <numeric>

namespace {

// Clip i lies at height 100 * i and moves 10 * i units per cycle, so a wrong clip or weight shows
// in both. The events sit close to the start, in the middle and close to the end of the cycle,
// where a small difference in time would move one across the loop.
struct NetworkTest : NodeTest {
    NetworkTest() {
        // Client parameters are made as copies of these, so a client gets the same store as the
        // server.
        params.m_pNetVarStore = &wire;
        for (int i = 0; i < 8; ++i) {
            CTestSequence& clip = AddSequence("clip", float(i) * 100, 0.7f, true);
            clip.fade = 0.2f;
            clip.motion = {float(i) * 10, 0, 0, 0};
            for (float cycle : {0.02f, 0.5f, 0.98f}) clip.events.emplace_back().m_flCycle = cycle;
        }
    }
    // The server goes on alone at first, and the client joins it later.
    void ExpectSameLook(const std::function<void(float time)>& play, int joinsAt = 5) {
        // Twenty updates of 0.1 seconds are played. The time given to the callback starts at 0 in
        // each call, while the test's own time goes on, so a test can call this repeatedly with
        // the same server and a new client each time.
        CSmartPtr<CAnimationGraphInstance> client;
        for (int i = 0; i < 20; ++i) {
            play(float(i) * 0.1f);
            Update(0.1f);
            if (i < joinsAt) continue;
            if (!client) {
                AnimGraphInstanceCreateParams_t clientParams = params;
                clientParams.m_bIsClient = true;
                // The client starts at the beginning of the update that the server has just made,
                // so its first update covers the same interval.
                clientParams.m_flStartTime = time - 0.1f;
                client = binding.CreateInstance(clientParams);
            }
            client->Update(place, time - 0.1f, time);
            const float height = client->GetPose(place)->GetLocalTransforms()[0].position.z;
            // With neighbouring clips 100 apart, 0.02 allows the weight between them to differ by
            // only 0.0002.
            EXPECT_NEAR(height, GetHeight(), 0.02f) << "after " << i << " updates";
            client->UpdateRootMotion();
            GetInstance().UpdateRootMotion();
            EXPECT_NEAR(client->GetRootMotionDelta().x, GetInstance().GetRootMotionDelta().x, 0.01f)
                << "after " << i << " updates";
            EXPECT_EQ(CountNewEvents(*client), CountNewEvents(GetInstance())) << "after " << i << " updates";
        }
    }
    // Older events may still be in the list, so they are told apart by their time: only those from
    // the last 0.1 seconds, the length of one update, count.
    int CountNewEvents(const CAnimationGraphInstance& character) const {
        return int(std::ranges::count_if(character.GetFiredEvents(),
                                         [&](const AnimFiredEvent_t& event) { return event.time > time - 0.1f; }));
    }
    // The parameter is marked as requested and referenced so that its value is sent. The range of
    // 180 to both sides serves directions, and is wide enough for the positions, speeds and
    // distances of the other tests.
    CAnimParamHandle AddSharedFloat() {
        auto* parameter = new CFloatAnimParameter;
        parameter->m_bNetworkingRequested = parameter->m_bIsReferenced = true;
        parameter->m_fMinValue = -180, parameter->m_fMaxValue = 180;
        return AddParameter(parameter);
    }
    Wire wire;
};

} // namespace

TEST(Clients, PlayTheAnimationThatTheServerPlays) {
    // The client joins before the first change, between the two, and after the second, which come
    // in updates 2 and 12.
    for (int joinsAt : {1, 5, 15}) {
        SCOPED_TRACE(joinsAt);
        NetworkTest test;
        auto& clip = test.AddClip(0);
        auto& node = test.Add<CDirectPlaybackUpdateNode>();
        node.m_pChildNode = ChildOf(clip);
        // Node instances are found by the order in which their nodes were added: the clip is 0 and
        // this one is 1.
        auto& player = *static_cast<CDirectPlaybackAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1));
        const auto play = [&](float time) {
            // Comparing floats for equality works here because 2 * 0.1f and 12 * 0.1f round to
            // just these constants. A time that isn't such a product would never match, and the
            // call would silently be left out.
            if (time == 0.2f) player.PlaySequence(3);
            if (time == 1.2f) player.PlaySequence(5);
        };
        test.ExpectSameLook(play, joinsAt);
    }
}

// Whatever the animation itself says.
TEST(Clients, KnowWhatTheGameLetsLoop) {
    NetworkTest test;
    // The constructor added clips 0 to 7, so this is sequence 8. Unlike them it isn't made to
    // loop.
    test.AddSequence("once", 800, 0.7f).fade = 0.2f;
    auto& clip = test.AddClip(0);
    auto& played = test.Add<CDirectPlaybackUpdateNode>();
    played.m_pChildNode = ChildOf(clip);
    auto& choreo = test.Add<CChoreoUpdateNode>();
    choreo.m_pChildNode = ChildOf(played);
    auto& player = *static_cast<CDirectPlaybackAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1));
    auto& layers = *static_cast<CChoreoAnimNodeInstance*>(test.GetInstance().GetNodeInstance(2));
    for (const bool hasLayer : {true, false}) {
        SCOPED_TRACE(hasLayer);
        for (const int sequence : {0, 8, 1, 8, 8}) {
            SCOPED_TRACE(sequence);
            int layer = -1;
            // The layer's cycle is set from outside, so it is worked out by hand from the length
            // of 0.7 seconds: at 0.8 it is 0.1 / 0.7, about 0.14. Times before the start count as
            // 0, for the previous cycle in the first update.
            const auto getCycle = [](float time) { return std::fmod(std::max(time, 0.0f) / 0.7f, 1.0f); };
            const auto play = [&](float time) {
                if (time == 0) {
                    // The layer is kept outside of the lambda, since its number is needed in all
                    // later updates and for removing it. Looping is set against what the
                    // animations say: 0 and 1 loop by themselves and are told not to, while 8 is
                    // told to.
                    hasLayer ? void(layer = layers.AddLayer(sequence, 0)) : player.PlaySequence(sequence);
                    layers.SetLayerLooping(layer, sequence == 8);
                    player.SetLooping(sequence == 8);
                }
                layers.SetLayerCycles(layer, getCycle(time), getCycle(time - 0.1f));
            };
            // With a layer the client is there from the first update on; without one it joins five
            // updates late and has to learn about the looping afterwards.
            test.ExpectSameLook(play, hasLayer ? 0 : 5);
            layers.RemoveLayer(layer);
        }
    }
}

TEST(Clients, BlendDirectionsAsTheServerDoes) {
    NetworkTest test;
    auto& node = test.Add<CDirectionalBlendUpdateNode>();
    for (int i = 0; i < 8; ++i) node.m_hSequences[i] = i;
    node.m_duration = 2;
    node.m_bLoop = true;
    node.m_paramIndex = test.AddSharedFloat();
    // The direction turns by 5 degrees per update, from 0 to 95, so the weights change all the
    // time and the client has to follow each step.
    test.ExpectSameLook([&](float time) { test.SetParameter(node.m_paramIndex, time * 50); });
}

TEST(Clients, BlendOnThePlaneAsTheServerDoes) {
    for (auto function : {DampingSpeedFunction::NoDamping, DampingSpeedFunction::Constant}) {
        SCOPED_TRACE(int(function));
        NetworkTest test;
        auto& node = test.Add<CBlend2DUpdateNode>();
        for (int i = 0; i < 3; ++i) {
            BlendItem_t& item = node.m_items.emplace_back();
            item.m_hSequence = i;
            // The durations differ, so the blend's own length changes with its position, and the
            // client's cycle drifts off if it has another position than the server.
            item.m_flDuration = 1 + float(i);
            item.m_vPos = {float(i), 0};
        }
        node.m_bLoop = true;
        node.m_damping = {.m_speedFunction = function, .m_fSpeedScale = 1};
        node.m_paramX = test.AddSharedFloat();
        // The jump comes in update 6, just after the client has joined. Damped at 1 per second,
        // the way of 2 units isn't done in the 14 updates that are left, so the client is compared
        // in the middle of it up to the end.
        test.ExpectSameLook([&](float time) { test.SetParameter(node.m_paramX, time > 0.5f ? 2.0f : 0.0f); });
    }
}

// Time stands still for the blend.
TEST(Clients, BlendOnThePlaneWhileTheCycleIsControlled) {
    NetworkTest test;
    auto& node = test.Add<CBlend2DUpdateNode>();
    for (int i = 0; i < 2; ++i) {
        BlendItem_t& item = node.m_items.emplace_back();
        item.m_hSequence = i;
        item.m_flDuration = 1;
        item.m_vPos = {float(i), 0};
    }
    node.m_paramX = test.AddSharedFloat();
    test.Add<CCycleControlUpdateNode>().m_pChildNode = ChildOf(node);
    // The client has joined by the time the position changes in update 9. It then has to take the
    // new position over although the blend's cycle doesn't advance by itself.
    test.ExpectSameLook([&](float time) { test.SetParameter(node.m_paramX, time > 0.8f ? 1.0f : 0.0f); });
}

TEST(Clients, ChooseWhatTheServerChooses) {
    NetworkTest test;
    std::vector<CTestClip*> clips;
    for (int i = 0; i < 4; ++i) clips.push_back(&test.AddClip(float(i) * 100));
    auto& node = test.Add<CChoiceUpdateNode>();
    for (CTestClip* clip : clips) node.m_children.push_back(ChildOf(*clip));
    // The next clip is drawn at random. A client that drew for itself would soon show another
    // height, as the four clips lie 100 apart.
    node.m_choiceMethod = ChoiceMethod::IterateRandom;
    node.m_choiceChangeMethod = ChoiceChangeMethod::OnCycleEnd;
    node.m_blendTime = 0.3f;
    auto& other = test.AddClip(0);
    other.duration = 3;
    auto& blend = test.Add<CBlendUpdateNode>(); // half of each
    blend.m_children = {ChildOf(node), ChildOf(other)};
    blend.m_sortedOrder = {0, 1};
    blend.m_targetValues = {-1, 1};
    blend.m_bSyncCycles = blend.m_bLoop = true;
    test.ExpectSameLook(
        [&](float time) {
            // The cycle falls back to 0 in updates 5, 10 and 15, and each time a new choice is
            // due. The clips belong to the graph, so server and client see the same cycle. The
            // client joins in update 4, just before the first change.
            for (CTestClip* clip : clips) clip->cycle = std::fmod(time, 0.5f);
        },
        4);
}

TEST(Clients, ChangeTheirStateAsTheServerDoes) {
    NetworkTest test;
    auto &first = test.AddLoop(1), &second = test.AddLoop(5);
    // The expression is a bool, whose false and true are the numbers of the first and the second
    // state.
    test.AddStateMachine({&first, &second}, "runs", 0.5f);
    const CAnimParamHandle runs = test.AddParameter(new CBoolAnimParameter);
    test.graph->m_pParamListUpdater->m_parameters[0]->m_name = "runs";
    // It turns back before it has reached its new speed.
    test.ExpectSameLook([&](float time) { test.SetParameter(runs, time > 0.75f && time < 1.05f); });
}

TEST(Clients, DontFlinchFromHitsBeforeTheyJoined) {
    NetworkTest test;
    auto& clip = test.AddClip(0);
    auto& node = test.Add<CHitReactUpdateNode>();
    node.m_pChildNode = ChildOf(clip);
    for (CAnimParamHandle* parameter :
         {&node.m_hitBoneParam, &node.m_hitOffsetParam, &node.m_hitDirectionParam, &node.m_hitStrengthParam})
        *parameter = test.AddSharedFloat();
    node.m_triggerParam = test.AddParameter(new CBoolAnimParameter);
    test.GetInstance();
    test.SetParameter(node.m_triggerParam, true);
    test.Update();
    // The server has registered the hit, or the checks on the client would prove nothing.
    ASSERT_EQ(node.GetHits(test.Context())[0].m_flHitTime, test.time);

    // The server's instance exists by now, so its parameters can be turned into the client's
    // without a copy.
    test.params.m_bIsClient = true;
    const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(test.params);
    client->Update(test.place, test.time, test.time + 1);
    // A time of -1 means that no hit is known. The trigger was already set when the client came,
    // and it must not take that for a new one.
    EXPECT_EQ(node.GetHits(client->GetContext())[0].m_flHitTime, -1);
    test.Update();
    client->Update(test.place, test.time, test.time + 1);
    EXPECT_GT(node.GetHits(client->GetContext())[0].m_flHitTime, 0) << "but from the next one";
}

TEST(Clients, FollowSlowMotion) {
    NetworkTest test;
    auto& clip = test.Add<CSequenceUpdateNode>();
    clip.m_hSequence = 3;
    clip.m_duration = 0.7f;
    clip.m_bLoop = true;
    auto& node = test.Add<CSpeedScaleUpdateNode>();
    node.m_pChildNode = ChildOf(clip);
    node.m_paramIndex = test.AddSharedFloat();
    // From update 10 on, time runs at half speed. Clip 3 moves 30 units in 0.7 seconds, so the way
    // per update drops from about 4.3 to 2.1 and shows at once if the client follows late.
    test.ExpectSameLook([&](float time) { test.SetParameter(node.m_paramIndex, time > 0.95f ? 0.5f : 1.0f); });
}

// It isn't updated for half a minute, or shows what was before.
TEST(Clients, ComeBackFromABreakInStepWithTheServer) {
    for (bool replays : {false, true}) {
        SCOPED_TRACE(replays);
        NetworkTest test;
        auto& clip = test.Add<CSequenceUpdateNode>();
        clip.m_hSequence = 3;
        clip.m_duration = 0.7f;
        clip.m_bLoop = true;
        test.Update();
        test.params.m_bIsClient = true;
        test.params.m_flStartTime = test.time;
        const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(test.params);
        // The client is only given the last 0.1 seconds, even after a break, so the time it missed
        // never appears in its updates.
        const auto follow = [&] {
            test.Update();
            client->Update(test.place, test.time - 0.1f, test.time);
        };
        for (int i = 0; i < 5; ++i) follow();
        const std::vector<std::byte> before = client->SaveInstanceData();
        // 300 updates are 30 seconds, or about 42.86 rounds of 0.7 seconds. A client that went on
        // from where it stopped would be off by most of a cycle. In the other case it keeps up
        // first, and is then put back to its data from before.
        for (int i = 0; i < 300; ++i) replays ? follow() : test.Update();
        if (replays) {
            EXPECT_TRUE(client->RestoreInstanceData(before));
        }
        for (int i = 0; i < 5; ++i) {
            follow();
            EXPECT_NEAR(client->GetPose(test.place)->GetLocalTransforms()[0].position.z, test.GetHeight(), 0.02f);
            // The events must fit too: those of the break may not be caught up with now, and no
            // new one may be missing.
            EXPECT_EQ(test.CountNewEvents(*client), test.CountNewEvents(test.GetInstance())) << "in update " << i;
        }
    }
}

// A fighter whose orders come at random: one state machine inside of another one. Each state emits a tag when it is
// entered, and counts how often it was.
TEST(Clients, SeeAndHearWhatTheServerDecides) {
    CUniformRandomStreamImpl random;
    for (int game = 0; game < 100; ++game) {
        SCOPED_TRACE(game);
        random.SetSeed(game);
        NetworkTest test;
        // Together with the resets below, which depend on whether the number is odd, four games in
        // a row go through all combinations of the two settings.
        test.wire.sendsAll = game % 4 < 2;
        CAnimParamHandle orders[2], counter;
        for (CAnimParamHandle* parameter : {&orders[0], &orders[1], &counter}) {
            auto* number = new CFloatAnimParameter;
            // The names are what the expressions use: "a" drives the inner machine, "b" the outer
            // one, and "c + 1" counts.
            number->m_name = parameter == &counter ? "c" : parameter == &orders[0] ? "a" : "b";
            number->m_fMinValue = -1;
            number->m_fMaxValue = 1000;
            number->m_bGraphWritable = true;
            if (parameter == &counter) number->m_eNetworkSetting = AnimParamNetworkSetting::Always;
            *parameter = test.AddParameter(number);
        }
        auto &aim = test.AddLoop(1), &swing = test.AddLoop(2), &hurt = test.AddLoop(4), &idle = test.AddLoop(6);
        auto& fight = test.AddStateMachine({&aim, &swing}, "a", 0.35f);
        auto& body = test.AddStateMachine({&idle, &fight, &hurt}, "b", 0.25f);
        for (CStateNodeTransitionData& transition : body.m_transitionData) transition.m_bReset = game % 2;
        // The two machines have taken the first two places in the script list with their own
        // expressions, so this one is number 2, as the handle below says. It has to be added after
        // them.
        test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = "c + 1";
        // Five states in two machines give the tags 0 to 4, one for each, which is what the
        // comparison at the end goes through. All states add to the same counter, so it shows an
        // entry that was missed or made twice even when the pose looks right.
        for (CStateMachineUpdateNode* node : {&fight, &body})
            for (CStateUpdateData& state : node->m_stateMachine.m_states) {
                CSmartPtr<CEmitTagActionUpdater> emit(new CEmitTagActionUpdater);
                emit->m_nTagIndex = test.AddTag();
                emit->m_bIsZeroDuration = true;
                CSmartPtr<CExpressionActionUpdater> count(new CExpressionActionUpdater);
                count->m_hParam = counter;
                count->m_eParamType = AnimParamType_t::ANIMPARAM_FLOAT;
                count->m_hScript = AnimScriptHandle(2);
                for (CAnimActionUpdater* action : std::initializer_list<CAnimActionUpdater*>{emit.Get(), count.Get()})
                    state.m_actions.push_back(
                        {CSmartPtr<CAnimActionUpdater>(action), StateActionBehavior::STATETAGBEHAVIOR_FIRE_ON_ENTER});
            }
        // The server has entered its first states before the client exists, and the client must
        // take the count over instead of starting its own.
        test.Update();
        AnimGraphInstanceCreateParams_t params = test.params;
        params.m_bIsClient = true;
        params.m_flStartTime = test.time;
        const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(params);
        for (int i = 0; i < 100; ++i) {
            SCOPED_TRACE(i);
            // Numbers below -1 become -1, which names no state. So the inner machine gets an order
            // in two of six updates and the outer one in three of twelve, often before the
            // transitions of 0.35 and 0.25 seconds are over.
            test.SetParameter(orders[0], float(std::max(random.RandomInt(-4, 1), -1)));
            test.SetParameter(orders[1], float(std::max(random.RandomInt(-9, 2), -1)));
            test.Update();
            client->Update(test.place, test.time - 0.1f, test.time);
            // The assertions end the test at the first difference, since everything after it would
            // only repeat it. The seed is the number of the game, so a failing one can be played
            // again.
            ASSERT_NEAR(client->GetPose(test.place)->GetLocalTransforms()[0].position.z, test.GetHeight(), 0.05f);
            ASSERT_EQ(client->GetContext().GetParameterValue(counter), test.Context().GetParameterValue(counter));
            for (int tag = 0; tag < 5; ++tag)
                ASSERT_EQ(client->GetTagManager().GetTagStatus(tag),
                          test.GetInstance().GetTagManager().GetTagStatus(tag))
                    << "tag " << tag;
        }
    }
}

// A machine inside of a state says "busy" while it plays. The server has left it, or has only passed through.
TEST(Clients, LeaveWhatTheServerHasLeft) {
    for (const bool passesThrough : {false, true}) {
        SCOPED_TRACE(passesThrough);
        NetworkTest test;
        // "order" names the state that the outer machine goes to. "busy" is written by the graph
        // itself: 1 when the inner state is entered and 0 when it is left.
        CAnimParamHandle order, busy;
        for (CAnimParamHandle* parameter : {&order, &busy}) {
            auto* number = new CFloatAnimParameter;
            number->m_name = parameter == &order ? "order" : "busy";
            number->m_fMinValue = -1, number->m_fMaxValue = 9;
            number->m_bGraphWritable = true;
            *parameter = test.AddParameter(number);
        }
        // The expression is the constant -1, so this machine never leaves its only state by
        // itself. Just the outer one can end it.
        auto& fight = test.AddStateMachine({&test.AddLoop(1)}, "-1", 0);
        for (auto [behavior, value] : {std::pair{StateActionBehavior::STATETAGBEHAVIOR_FIRE_ON_ENTER, 1.0f},
                                       {StateActionBehavior::STATETAGBEHAVIOR_FIRE_ON_EXIT, 0.0f}}) {
            CSmartPtr<CSetParameterActionUpdater> set(new CSetParameterActionUpdater);
            set->m_hParam = busy;
            set->m_value = value;
            fight.m_stateMachine.m_states[0].m_actions.push_back({CSmartPtr<CAnimActionUpdater>(set), behavior});
        }
        auto& body = test.AddStateMachine({&test.AddLoop(2), &fight, &test.AddLoop(3)}, "order", 0.2f);
        for (CStateNodeTransitionData& transition : body.m_transitionData) transition.m_bReset = true;
        if (passesThrough) {
            // State 1 is passed through and has "2" as its script, so the machine goes on to state
            // 2 in the same update. The script follows those of the two machines and is number 2
            // for this reason.
            test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = "2";
            body.m_stateMachine.m_states[1].m_hScript = AnimScriptHandle(2);
            body.m_stateMachine.m_states[1].m_bIsPassthrough = 1;
        }
        std::vector<CSmartPtr<CAnimationGraphInstance>> clients;
        int busyUpdates = 0;
        for (int i = 0; i < 12; ++i) {
            // The server is sent into the inner machine in update 2 and out of it in update 5.
            // With a blend of 0.2 seconds, it has left well before the second client comes.
            test.SetParameter(order, i == 2 ? 1.0f : i == 5 ? 2.0f : -1.0f);
            test.Update();
            busyUpdates += test.Context().GetParameterValue(busy) == CAnimVariant(1.0f);
            // One client is there from the start and sees it all; the other joins in update 10,
            // when the inner machine is already over, and must not believe it is still busy.
            if (i == 0 || i == 10) {
                AnimGraphInstanceCreateParams_t params = test.params;
                params.m_bIsClient = true;
                params.m_flStartTime = test.time - 0.1f;
                clients.push_back(test.binding.CreateInstance(params));
            }
            for (const auto& client : clients) client->Update(test.place, test.time - 0.1f, test.time);
        }
        // This makes sure that the two cases are what they claim: "busy" is seen on the server
        // between updates if it stays, and never if it only passes through.
        EXPECT_EQ(busyUpdates > 0, !passesThrough);
        for (const auto& client : clients)
            EXPECT_EQ(client->GetContext().GetParameterValue(busy), test.Context().GetParameterValue(busy));
        EXPECT_EQ(test.Context().GetParameterValue(busy), CAnimVariant(0.0f));
    }
}

TEST(Clients, BlendByTheDistanceThatIsLeft) {
    for (const bool isDamped : {false, true})
        for (const bool farFirst : {false, true}) {
            SCOPED_TRACE(testing::Message() << isDamped << farFirst);
            NetworkTest test;
            // These become sequences 8 and 9, behind the eight of the constructor, and cover 20
            // and 100 units in a second.
            test.AddSequence("near", 0, 1, true).motion = {20, 0, 0, 0};
            test.AddSequence("far", 100, 1, true).motion = {100, 0, 0, 0};
            auto &near = test.AddLoop(8), &far = test.AddLoop(9);
            near.m_duration = far.m_duration = 1;
            auto& node = test.Add<CBlendUpdateNode>();
            node.m_children = {ChildOf(farFirst ? far : near), ChildOf(farFirst ? near : far)};
            // The order stays 0, 1 in both cases, so with the far one first it doesn't sort the
            // children by distance. The blend has to find out from the animations.
            node.m_sortedOrder = {0, 1};
            node.m_blendKeyType = BlendKeyType::BlendKey_RemainingDistance;
            node.m_bSyncCycles = node.m_bLoop = true;
            if (isDamped) node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 40};
            node.m_paramIndex = test.AddSharedFloat();
            // The distance falls from 60, halfway between 20 and 100, to 3 in the last update, and
            // passes 20 after 1.33 seconds, where only the near one is left. Damping at 40 a
            // second is faster than the fall of 30, so it can keep up.
            test.ExpectSameLook([&](float time) { test.SetParameter(node.m_paramIndex, 60 - 30 * time); });
        }
}

TEST(Clients, BlendBySpeedAsSmoothlyAsTheirHostReceivesIt) {
    // Behaves like a host that smooths what it receives: asked for a value between updates, it
    // returns the middle of the last two floats that were set.
    struct SmoothWire final : Wire {
        void SetVar(int bank, AnimNetVarType type, int index, const void* value) override {
            // The old value has to be saved before the base class overwrites it. Only floats are
            // kept, and by index alone, without the bank.
            if (type == AnimNetVarType::Float) last[index] = vars[int(type)][index][0];
            Wire::SetVar(bank, type, index, value);
        }
        void GetVar(int bank, AnimNetVarType type, int index, bool between, bool, void* value) override {
            Wire::GetVar(bank, type, index, between, false, value);
            // The output is treated as a float, so callers may ask for a value between updates
            // only for variables of that type.
            if (between) *static_cast<float*>(value) = std::midpoint(last[index], *static_cast<float*>(value));
        }
        std::map<int, float> last;
    };
    // In the second order the children aren't sorted by speed, and the list that is filled below
    // doesn't sort them either. Weights must then still be smoothed between the right neighbours.
    for (const std::vector<int>& order : {std::vector{0, 1, 2, 3}, {2, 0, 3, 1}}) {
        NetworkTest test;
        SmoothWire smooth;
        test.params.m_pNetVarStore = &smooth;
        std::vector<CAnimUpdateNodeRef> children;
        for (const int sequence : order) children.push_back(ChildOf(test.AddLoop(sequence)));
        auto& node = test.Add<CBlendUpdateNode>();
        for (const CAnimUpdateNodeRef& child : children) {
            node.m_sortedOrder.push_back(uint8_t(node.m_children.Count()));
            node.m_children.push_back(child);
        }
        node.m_blendKeyType = BlendKeyType::BlendKey_Velocity;
        node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 40};
        node.m_paramIndex = test.AddSharedFloat();
        test.Update();
        AnimGraphInstanceCreateParams_t clientParams = test.params;
        clientParams.m_bIsClient = true;
        clientParams.m_flStartTime = test.time;
        const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(clientParams);
        // The change begins when both sides are there. At 40 per second it takes a whole second,
        // or ten updates, so all nine that follow fall into it. Clip 3, at 30 units in 0.7
        // seconds, is faster than 40, so the blend never runs into its upper end.
        test.SetParameter(node.m_paramIndex, 40);
        for (int i = 0; i < 9; ++i) {
            const float before = test.GetHeight();
            test.Update();
            client->Update(test.place, test.time - 0.1f, test.time);
            // The client gets values halfway between two updates, so its pose should lie halfway
            // too. A client that ignored the smoothing would show the server's newest height
            // instead.
            EXPECT_NEAR(client->GetPose(test.place)->GetLocalTransforms()[0].position.z,
                        std::midpoint(before, test.GetHeight()),
                        1)
                << order[0] << " first, after " << i << " updates";
        }
    }
}
