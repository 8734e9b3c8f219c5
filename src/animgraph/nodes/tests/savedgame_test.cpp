// A game that is loaded goes on as if it had never been left, though the clock is another one.

#include "animgraph/nodes/blend.h"
#include "animgraph/nodes/blend2d.h"
#include "animgraph/nodes/choice.h"
#include "animgraph/nodes/directionalblend.h"
#include "animgraph/nodes/directplayback.h"
#include "animgraph/nodes/footadjustment.h"
#include "animgraph/nodes/selector.h"
#include "animgraph/nodes/sequence.h"
#include "animgraph/nodes/speedscale.h"
#include "animgraph/nodes/turnhelper.h"
#include "nodetest.h"

namespace {

// In slow motion. The switch is thrown shortly before the game is saved.
struct SavedGameTest : NodeTest {
    SavedGameTest() {
        time = 1000;
        slow = AddParameter(new CFloatAnimParameter);
        change = AddParameter(new CBoolAnimParameter);
        auto* parameter = new CFloatAnimParameter;
        parameter->m_fMinValue = -1000;
        parameter->m_fMaxValue = 1000;
        value = AddParameter(parameter);
        for (int i = 0; i < 8; ++i) AddSequence("clip", 10.0f * float(i), 0.7f, true).motion = {10, float(i), 0, 30};
        AddSequence("gesture", 50, 2).fade = 0.4f;
    }
    CSequenceUpdateNode& AddLoop(int sequence) {
        auto& clip = Add<CSequenceUpdateNode>();
        clip.m_hSequence = sequence;
        clip.m_duration = 0.7f;
        clip.m_bLoop = true;
        return clip;
    }
    template <class Node> Node& AddAboveTwo() {
        auto &first = AddLoop(1), &second = AddLoop(7);
        Node& node = Add<Node>();
        if constexpr (requires { node.m_children; }) node.m_children = {ChildOf(first), ChildOf(second)};
        return node;
    }
    CAnimParamHandle slow, change, value;
};

// What one sees of a character.
struct Look {
    float height;
    CRootMotion motion;
};
Look LookAt(CAnimationGraphInstance& instance) {
    instance.UpdateRootMotion();
    return {instance.GetPose({})->GetLocalTransforms()[0].position.z, instance.GetSettings().m_rootMotion};
}

struct Case {
    const char* name;
    void (*build)(SavedGameTest&);
    void (*act)(SavedGameTest&) = [](SavedGameTest&) {}; // when the switch is thrown
};

const Case kCases[] = {
    {"sequence", [](SavedGameTest& test) { test.AddLoop(2); }},
    {"selector",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveTwo<CSelectorUpdateNode>();
         node.m_flBlendTime.m_constValue = 0.5f;
         node.m_hParameter = test.change;
     }},
    {"choice",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveTwo<CChoiceUpdateNode>();
         node.m_weights = {0.5f, 0.5f};
         node.m_choiceMethod = ChoiceMethod::Iterate;
         node.m_choiceChangeMethod = ChoiceChangeMethod::OnCycleEnd;
         node.m_blendTime = 0.5f;
     }},
    {"blend",
     [](SavedGameTest& test) {
         auto& node = test.AddAboveTwo<CBlendUpdateNode>();
         node.m_sortedOrder = {0, 1};
         node.m_targetValues = {0, 100};
         node.m_paramIndex = test.value;
         node.m_bSyncCycles = node.m_bLoop = true;
         node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 20};
     }},
    {"2D blend",
     [](SavedGameTest& test) {
         auto& node = test.Add<CBlend2DUpdateNode>();
         for (int i = 0; i < 3; ++i) {
             BlendItem_t item;
             item.m_hSequence = i;
             item.m_flDuration = 0.7f;
             item.m_vPos = {float(i) * 50, float(i % 2) * 50};
             node.m_items.push_back(item);
         }
         node.m_paramX = node.m_paramY = test.value;
         node.m_bLoop = true;
         node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 20};
     }},
    {"directional blend",
     [](SavedGameTest& test) {
         auto& node = test.Add<CDirectionalBlendUpdateNode>();
         for (int i = 0; i < 8; ++i) node.m_hSequences[i] = i;
         node.m_paramIndex = test.value;
         node.m_duration = 0.7f;
         node.m_bLoop = true;
         node.m_damping = {.m_speedFunction = DampingSpeedFunction::Constant, .m_fSpeedScale = 20};
     }},
    {"direct playback",
     [](SavedGameTest& test) {
         auto& child = test.AddLoop(0);
         test.Add<CDirectPlaybackUpdateNode>().m_pChildNode = ChildOf(child);
     },
     [](SavedGameTest& test) {
         static_cast<CDirectPlaybackAnimNodeInstance*>(test.GetInstance().GetNodeInstance(1))->PlaySequence(8);
     }},
    {"turn helper",
     [](SavedGameTest& test) {
         auto& child = test.AddLoop(0);
         auto& node = test.Add<CTurnHelperUpdateNode>();
         node.m_pChildNode = ChildOf(child);
         node.m_bMatchChildDuration = false;
         node.m_turnDuration = 0.6f;
         node.m_bUseManualTurnOffset = true;
         node.m_manualTurnOffset = 90;
     },
     [](SavedGameTest& test) { test.graph->m_nodes[1]->Reset(test.Context(), 0); }},
    {"foot adjustment",
     [](SavedGameTest& test) {
         auto& child = test.AddLoop(0);
         auto& node = test.Add<CFootAdjustmentUpdateNode>();
         node.m_pChildNode = ChildOf(child);
         node.m_facingTarget = test.value;
         node.m_flTurnTimeMin = node.m_flTurnTimeMax = 0.8f;
     },
     [](SavedGameTest& test) { test.graph->m_nodes[1]->Reset(test.Context(), 0); }},
};

void ExpectSameFuture(SavedGameTest& test, CAnimationGraphInstance& loaded, float step) {
    float lowest = FLT_MAX, highest = -FLT_MAX;
    for (int i = 0; i < 100; ++i) {
        SCOPED_TRACE(i);
        test.Update(step);
        const float time = loaded.GetContext().GetTime();
        loaded.Update(test.place, time, time + step);
        const Look expected = LookAt(test.GetInstance()), found = LookAt(loaded);
        ASSERT_NEAR(found.height, expected.height, 0.05f);
        ASSERT_NEAR(found.motion.m_deltaTransform.x, expected.motion.m_deltaTransform.x, 0.01f);
        ASSERT_NEAR(found.motion.m_deltaTransform.yaw, expected.motion.m_deltaTransform.yaw, 0.05f);
        lowest = std::min(lowest, expected.height);
        highest = std::max(highest, expected.height);
    }
    EXPECT_GT(highest, lowest) << "something happens";
}

} // namespace

TEST(SavedGame, GoesOnUnderAnotherClock) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        SavedGameTest test;
        c.build(test);
        const CAnimUpdateNodeRef node = ChildOf(*test.graph->m_nodes.back());
        auto& scale = test.Add<CSpeedScaleUpdateNode>();
        scale.m_pChildNode = node;
        scale.m_paramIndex = test.slow;
        test.SetParameter(test.slow, 0.25f);
        constexpr float kStep = 1 / 32.0f; // exact on both clocks
        for (int i = 0; i < 100; ++i) test.Update(kStep);
        test.SetParameter(test.change, true);
        test.SetParameter(test.value, 70.0f);
        c.act(test);
        for (int i = 0; i < 20; ++i) test.Update(kStep);

        test.params.m_flStartTime = 10;
        CSmartPtr<CAnimationGraphInstance> loaded = test.binding.CreateInstance(test.params);
        loaded->RestoreState(test.GetInstance().SaveState());
        EXPECT_EQ(loaded->GetContext().GetTime(), 10);
        ExpectSameFuture(test, *loaded, kStep);
    }
}
