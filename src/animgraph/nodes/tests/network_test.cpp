#include "animgraph/nodes/blend2d.h"
#include "animgraph/nodes/choice.h"
#include "animgraph/nodes/cyclecontrol.h"
#include "animgraph/nodes/directionalblend.h"
#include "animgraph/nodes/directplayback.h"
#include "animgraph/nodes/hitreact.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/speedscale.h"
#include "animgraph/statemachine/statemachinenode.h"
#include "nodetest.h"
#include "wire.h"

#include <functional>

namespace {

struct NetworkTest : NodeTest {
    NetworkTest() {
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
        CSmartPtr<CAnimationGraphInstance> client;
        for (int i = 0; i < 20; ++i) {
            play(float(i) * 0.1f);
            Update(0.1f);
            if (i < joinsAt) continue;
            if (!client) {
                AnimGraphInstanceCreateParams_t clientParams = params;
                clientParams.m_bIsClient = true;
                clientParams.m_flStartTime = time - 0.1f;
                client = binding.CreateInstance(clientParams);
            }
            client->Update(place, time - 0.1f, time);
            const float height = client->GetPose(place)->GetLocalTransforms()[0].position.z;
            EXPECT_NEAR(height, GetHeight(), 0.02f) << "after " << i << " updates";
            client->UpdateRootMotion();
            GetInstance().UpdateRootMotion();
            EXPECT_NEAR(client->GetRootMotionDelta().x, GetInstance().GetRootMotionDelta().x, 0.01f)
                << "after " << i << " updates";
            EXPECT_EQ(CountNewEvents(*client), CountNewEvents(GetInstance())) << "after " << i << " updates";
        }
    }
    int CountNewEvents(const CAnimationGraphInstance& character) const {
        return int(std::ranges::count_if(character.GetFiredEvents(),
                                         [&](const AnimFiredEvent_t& event) { return event.time > time - 0.1f; }));
    }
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
    for (int joinsAt : {1, 5, 15}) {
        SCOPED_TRACE(joinsAt);
        NetworkTest test;
        auto& clip = test.AddClip(0);
        auto& node = test.Add<CDirectPlaybackUpdateNode>();
        node.m_pChildNode = ChildOf(clip);
        auto& player = *static_cast<CDirectPlaybackAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1));
        const auto play = [&](float time) {
            if (time == 0.2f) player.PlaySequence(3);
            if (time == 1.2f) player.PlaySequence(5);
        };
        test.ExpectSameLook(play, joinsAt);
    }
}

TEST(Clients, BlendDirectionsAsTheServerDoes) {
    NetworkTest test;
    auto& node = test.Add<CDirectionalBlendUpdateNode>();
    for (int i = 0; i < 8; ++i) node.m_hSequences[i] = i;
    node.m_duration = 2;
    node.m_bLoop = true;
    node.m_paramIndex = test.AddSharedFloat();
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
            item.m_flDuration = 1 + float(i);
            item.m_vPos = {float(i), 0};
        }
        node.m_bLoop = true;
        node.m_damping = {.m_speedFunction = function, .m_fSpeedScale = 1};
        node.m_paramX = test.AddSharedFloat();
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
    test.ExpectSameLook([&](float time) { test.SetParameter(node.m_paramX, time > 0.8f ? 1.0f : 0.0f); });
}

TEST(Clients, ChooseWhatTheServerChooses) {
    NetworkTest test;
    std::vector<CTestClip*> clips;
    for (int i = 0; i < 4; ++i) clips.push_back(&test.AddClip(float(i) * 100));
    auto& node = test.Add<CChoiceUpdateNode>();
    for (CTestClip* clip : clips) node.m_children.push_back(ChildOf(*clip));
    node.m_choiceMethod = ChoiceMethod::IterateRandom;
    node.m_choiceChangeMethod = ChoiceChangeMethod::OnCycleEnd;
    test.ExpectSameLook([&](float time) {
        for (CTestClip* clip : clips) clip->cycle = std::fmod(time, 0.5f);
    });
}

TEST(Clients, ChangeTheirStateAsTheServerDoes) {
    NetworkTest test;
    auto& node = *new CStateMachineUpdateNode;
    test.graph->m_scriptManager = new CAnimScriptManager;
    node.m_stateMachine.m_startStateIndex = 0;
    node.m_stateMachine.m_transitions = {{0, 1, 0}, {1, 0, 0}};
    for (int i = 0; i < 2; ++i) {
        auto& clip = test.Add<CSequenceUpdateNode>();
        clip.m_hSequence = 1 + 4 * i;
        clip.m_duration = 0.7f;
        clip.m_bLoop = true;
        node.m_stateData.emplace_back().m_pChild = ChildOf(clip);
        node.m_transitionData.emplace_back().m_blendDuration.m_constValue = 0.5f;
        test.graph->m_scriptManager->m_scriptInfo.emplace_back().m_code = i == 0 ? "runs ? 0 : -1" : "runs ? -1 : 0";
        CStateUpdateData& state = node.m_stateMachine.m_states.emplace_back();
        state.m_hScript = AnimScriptHandle(i);
        state.m_transitionIndices = {i};
    }
    const CAnimParamHandle runs = test.AddParameter(new CBoolAnimParameter);
    test.graph->m_pParamListUpdater->m_parameters[0]->m_name = "runs";
    test.Register(&node);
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
    ASSERT_EQ(node.GetHits(test.Context())[0].m_flHitTime, test.time);

    test.params.m_bIsClient = true;
    const CSmartPtr<CAnimationGraphInstance> client = test.binding.CreateInstance(test.params);
    client->Update(test.place, test.time, test.time + 1);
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
        const auto follow = [&] {
            test.Update();
            client->Update(test.place, test.time - 0.1f, test.time);
        };
        for (int i = 0; i < 5; ++i) follow();
        const std::vector<std::byte> before = client->SaveInstanceData();
        for (int i = 0; i < 300; ++i) replays ? follow() : test.Update();
        if (replays) {
            EXPECT_TRUE(client->RestoreInstanceData(before));
        }
        for (int i = 0; i < 5; ++i) {
            follow();
            EXPECT_NEAR(client->GetPose(test.place)->GetLocalTransforms()[0].position.z, test.GetHeight(), 0.02f);
            EXPECT_EQ(test.CountNewEvents(*client), test.CountNewEvents(test.GetInstance())) << "in update " << i;
        }
    }
}
