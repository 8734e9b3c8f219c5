/*
 * Tests how a graph instance and a store of networked variables keep each other up to date. A
 * server instance writes its values to the store at the start and afterwards those that were
 * written in an update; a client instance reads the store at the start and later what GetChanges
 * lists. Store keeps the values in memory and notes what is sent in its log, which the tests clear
 * before a step and compare after it.
 */
#include "standin/savedgame.h"
#include "testgraph.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

namespace {

// A server's variables, for one client or for the graph that decides.
struct Store : IAnimNetVarStore {
    using Value = std::array<float, 4>;
    void SetVarCount(int bank, AnimNetVarType type, int count) override { vars[bank][int(type)].resize(count); }
    int GetVarCount(int bank, AnimNetVarType type) override { return int(vars[bank][int(type)].size()); }
    void SetVar(int bank, AnimNetVarType type, int index, const void* value) override {
        // Copies just the type's own size into a slot of four floats. The index must lie below the
        // count given to SetVarCount, as nothing here checks it.
        std::memcpy(&vars[bank][int(type)][index], value, kAnimNetVarSizes[int(type)]);
        log.push_back("set " + std::to_string(int(type)) + ":" + std::to_string(index));
    }
    void GetVar(int bank, AnimNetVarType type, int index, bool, bool, void* value) override {
        std::memcpy(value, &vars[bank][int(type)][index], kAnimNetVarSizes[int(type)]);
    }
    bool GetChanges(int bank, std::vector<AnimNetVarChange_t>& list, uint32_t& serial) override {
        // Hands the list over and empties it, so a change is reported once. Other banks leave the
        // caller's list as it was.
        if (bank == 0) list = std::exchange(changes, {});
        return ++serial, false;
    }
    const char* GetTypeName(int bank, AnimNetVarType type) override {
        // Kept in a member because the caller gets a bare pointer, which holds until the same bank
        // and type is asked for again. Bank 0 and type 6 give "net06".
        names[bank][int(type)] = "net" + std::to_string(bank) + std::to_string(int(type));
        return names[bank][int(type)].c_str();
    }
    void FinishRegistration() override { log.push_back("finish"); }
    void SetUpdateTimes(float, float) override {}
    bool IsAwake() override { return true; }
    void AcknowledgeAwake() override {}
    float GetTeleportTime() override { return -1; }

    float& Float(int index) { return vars[0][int(AnimNetVarType::Float)][index][0]; }
    std::vector<Value> vars[2][kAnimNetVarTypeCount];
    std::string names[2][kAnimNetVarTypeCount];
    std::vector<AnimNetVarChange_t> changes;
    std::vector<std::string> log;
};

} // namespace

TEST(NetVars, TheServerSendsWhatHasChanged) {
    TestGraph test;
    CTestNode& node = test.AddNode("root");
    auto* aim = new CFloatAnimParameter;
    aim->m_bNetworkingRequested = true;
    aim->m_fDefaultValue = 0.5f;
    const CAnimParamHandle handle = test.AddParameter(aim);
    // Declared before the instance, so that the test lets go of the instance while the store still
    // exists.
    Store store;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start({.m_pNetVarStore = &store});
    // Index 0 is the parameter and index 1 the node's speed, which the values checked below bear
    // out.
    EXPECT_THAT(store.log, ElementsAre("set 6:0", "set 6:1", "finish"));
    EXPECT_EQ(store.Float(0), 0.5f);

    store.log.clear();
    instance->Update({}, 0, 0.1f);
    EXPECT_THAT(store.log, ElementsAre());
    node.m_onUpdate = [&](CAnimUpdateContext& context) {
        context.SetParameterValue(handle, 0.75f);
        // Two writes in one update make a single send, and it carries the last value, 2.
        for (float speed : {1.0f, 2.0f}) context.Set(context.Get(node.m_data).m_flSpeed, speed);
    };
    instance->Update({}, 0.1f, 0.2f);
    EXPECT_THAT(store.log, ElementsAre("set 6:1", "set 6:0")) << "each once, the latest first";
    EXPECT_EQ(store.Float(0), 0.75f);
    EXPECT_EQ(store.Float(1), 2);

    store.log.clear();
    // Without the callback nothing writes a value in the next update, so what is sent there comes
    // from the restoring alone.
    node.m_onUpdate = {};
    SavedGame game;
    instance->SaveDebugSnapshot(game);
    game.Load();
    instance->RestoreDebugSnapshot(game);
    instance->Update({}, 0.2f, 0.3f);
    EXPECT_THAT(store.log, ElementsAre("set 6:0", "set 6:1")) << "all, after a restored game";
    store.log.clear();
    instance->SendNetworkChanges();
    EXPECT_THAT(store.log, ElementsAre("set 6:0", "set 6:1")) << "and when the game asks for it";

    CUtlString name;
    CAnimNetVarBinding* binding = instance->GetNetVarBinding();
    ASSERT_TRUE(binding);
    EXPECT_TRUE(binding->GetVarNameByTypeName("NET06", 1, name));
    EXPECT_EQ(name, "Test:m_flSpeed");
    // A known type with an index past its end gives true and an empty name; an unknown type name
    // gives false.
    EXPECT_TRUE(binding->GetVarNameByTypeName("net06", 7, name));
    EXPECT_EQ(name, "");
    EXPECT_FALSE(binding->GetVarNameByTypeName("net99", 0, name));
    EXPECT_TRUE(binding->IsLayoutCompatible());
    store.SetVarCount(0, AnimNetVarType::Float, 1);
    EXPECT_FALSE(binding->IsLayoutCompatible());
    store.SetVarCount(0, AnimNetVarType::Float, 2);
    instance->DisableNetworking();
    EXPECT_FALSE(instance->GetNetVarBinding());
}

TEST(NetVars, AClientFollowsTheServer) {
    TestGraph test;
    CTestNode& node = test.AddNode("root");
    Store store;
    // The slot has to exist before Float can refer to it.
    store.SetVarCount(0, AnimNetVarType::Float, 1);
    store.Float(0) = 9;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start({.m_pNetVarStore = &store, .m_bIsClient = true});
    CAnimUpdateContext& context = instance->GetContext();
    EXPECT_EQ(context.Get(node.m_data).m_flSpeed, 9) << "the store's values come first";
    EXPECT_FALSE(node.ShouldEvaluateLogic(context));

    store.Float(0) = 10;
    instance->Update({}, 0, 0.1f);
    EXPECT_EQ(context.Get(node.m_data).m_flSpeed, 9) << "nobody said that it changed";
    // Index 44 is far past the one variable there is, and must not keep the valid change before it
    // from arriving.
    store.changes = {{AnimNetVarType::Float, 0}, {AnimNetVarType::Float, 44}};
    store.log.clear();
    instance->Update({}, 0.1f, 0.2f);
    EXPECT_EQ(context.Get(node.m_data).m_flSpeed, 10);
    EXPECT_THAT(store.log, ElementsAre()) << "nothing is sent back";

    // Taken while the speed is 10. Restoring it brings back 10 although the store holds 11 by then
    // and its list of changes is empty, so the next update has to read the store again by itself.
    const std::vector<std::byte> old = instance->SaveInstanceData();
    store.Float(0) = 11;
    store.changes = {{AnimNetVarType::Float, 0}};
    instance->Update({}, 0.2f, 0.3f);
    EXPECT_TRUE(instance->RestoreInstanceData(old)); // as a replay does
    EXPECT_EQ(context.Get(node.m_data).m_flSpeed, 10);
    instance->Update({}, 0.3f, 0.4f);
    EXPECT_EQ(context.Get(node.m_data).m_flSpeed, 11) << "the server won't say it again";

    instance->GetSettings().m_bIsPredicted = true;
    EXPECT_TRUE(node.ShouldEvaluateLogic(context));
}

TEST(NetVars, GraphsWithoutNetworkingForgetTheStore) {
    TestGraph test;
    test.AddNode("root");
    test.graph->m_settings.m_settingsGroups.clear();
    Store store;
    CSmartPtr<CAnimationGraphInstance> instance = test.Start({.m_pNetVarStore = &store});
    EXPECT_THAT(store.log, ElementsAre("finish"));
    EXPECT_FALSE(instance->GetNetVarBinding());
}
