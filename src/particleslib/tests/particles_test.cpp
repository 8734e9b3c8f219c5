#include "common/tests/logcapture.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "particleslib/convars.h"
#include "particleslib/particleproperty.h"
#include "standin/testworkspace.h"
#include "standin_particles/particles.h"
#include "standin_render/renderer.h"

#include <gtest/gtest.h>

// These two stand outside the unnamed namespace, because inside it they would declare other
// variables with internal linkage.
extern const std::span<const ConVarRow> g_ParticleConVars;
extern const std::span<ConCommandRow> g_ParticleCommands;

namespace {

// A cost of 0 means that there is none yet, so the other value is taken as it is.
static_assert(AverageSimulationCost(0, 1600) == 1600 && AverageSimulationCost(1600, 0) == 1600);
// The new value weighs one sixteenth: (15 * 1600 + 160) / 16 = 1510.
static_assert(AverageSimulationCost(1600, 160) == 1510);

constexpr std::string_view kHeader = "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
                                     "format:kpcf57:version{4f75132e-4f5d-493c-958e-3bb4328089ba} -->\n";

TestWorkspace::File ParticleFile(const std::string& name, std::string_view values) {
    return {"content/village/particles/" + name + ".kpcf", std::string(kHeader).append(values)};
}

// T comes from the variable alone, and the value is converted to it before the copy. Otherwise an
// int given for a float variable would be copied with the wrong bits.
template <class T> void SetConVar(const ConVar<T>& variable, std::type_identity_t<T> value) {
    memcpy(variable.m_pData->values, &value, sizeof value);
}

// Answers the manager's questions from fields that a test sets, and counts some of the calls. A
// followed control point is placed at its attachment's transform moved by origin, whatever the
// entity.
struct Document : IParticlesLibHost, IParticlePropertyOuter {
    std::optional<matrix3x4_t> GetControlPointTransform(const CResourceHandle&,
                                                        const ParticleControlPoint_t& point) override {
        ++questions;
        matrix3x4_t place = point.attachment.GetTransform();
        place.SetColumn(3, place.Position() + origin);
        return place;
    }
    std::vector<ParticleView_t> GetViews() override { return views; }
    int GetFrameNumber() override { return frame; }
    // The frame number grows with each step that simulates something, so early retirement examines
    // the definitions again in the next one.
    void OnPreSimulate() override { ++frame; }
    ParticleVisibility TestVisibility(std::span<CNewParticleEffect* const> effects, std::span<bool> isHidden) override {
        // Effects left of x = 0 are hidden, but this counts only while visibility is Each.
        for (size_t i = 0; i < effects.size(); ++i) isHidden[i] = effects[i]->GetSortOrigin().x < 0;
        return visibility;
    }
    ISceneWorld* GetOwnerWorld(uint64_t) override { return world; }
    uint64_t GetOwner() override { return 7; }
    void OnParticleEffectRemoved(CNewParticleEffect*) override { ++removed; }

    ISceneWorld* world = nullptr;
    Vector origin;
    std::vector<ParticleView_t> views;
    ParticleVisibility visibility = ParticleVisibility::All;
    int frame = 0, questions = 0, removed = 0;
};

// It is the material system too, and has no material for anyone. The manager is declared last and
// so destroyed first, before the document and the system that it uses.
struct Particles : testing::Test, IMaterialSystem2 {
    // Only fire can hide, and only large has a radius, a fallback and a distance. Fire also names
    // itself as a child; no such child is made, as the five collections in
    // TooManyAreListedInTheLog show.
    TestWorkspace workspace{
        ParticleFile("smoke", R"({ max_particles = 6  emitter = { rate = 4.0 lifetime = [ 6.0, 9.0 ] }
            motion = { velocity = [ 0.0, 0.0, 14.0 ] turbulence = 2.0 } renderer = { radius = [ 6.0, 26.0 ] } })"),
        ParticleFile("fire", R"({ emitter = { rate = 25.0 } cost = { can_hide = true }
            children = [ resource:"particles/smoke.kpcf", resource:"particles/fire.kpcf" ] })"),
        ParticleFile("large", R"({ emitter = { rate = 25.0 }
            cost = { radius = 10.0 fallback = resource:"particles/smoke.kpcf" distance = 300.0 } })"),
    };
    StandInParticles system;
    Document document;
    CParticleMgr manager;

    Particles() {
        g_pMaterialSystem2 = this;
        RegisterConVars(*g_pCVar, g_ParticleConVars, 0);
        manager.Init(&document);
    }
    ~Particles() override {
        // Shutdown has to come before the count, which then shows that no collection was left
        // behind.
        manager.Shutdown();
        EXPECT_EQ(system.GetCollectionCount(), 0);
        UnregisterConVars(g_pCVar, g_ParticleConVars);
        g_pMaterialSystem2 = nullptr;
    }
    const IMaterial2* GetMaterial(const ResourceBinding_t*) override { return nullptr; }

    static CResourceHandle Load(const std::string& name) {
        return g_pResourceSystem->FindOrLoadResource(("particles/" + name + ".kpcf").c_str(), "test");
    }
    // The last call takes away what ended in the final step, so that a test doesn't find effects
    // that are only marked.
    void Step(float seconds = 0.1f, int count = 1) {
        for (int i = 0; i < count; ++i) {
            manager.RemoveMarkedEffects();
            manager.PrepareUpdate();
            manager.Update(seconds);
        }
        manager.RemoveMarkedEffects();
    }
    std::string ListEffects() const { // the newest first
        std::string names;
        for (const CNewParticleEffect* effect : manager.GetEffects())
            names += std::string(effect->GetDefinition().GetName()).substr(strlen("particles/")) + " ";
        return names;
    }
};

TEST_F(Particles, RiseFromWhatTheyFollowAndEndWithIt) {
    StandInRenderer renderer;
    document.world = g_pSceneSystem->CreateSceneWorld("Test", SCENEWORLD_PARTICLES);
    document.origin = {100, 200, 300};
    {
        CParticleProperty chimney(manager, &document);
        CNewParticleEffect* effect = chimney.Create(Load("smoke"), {.offset = {0, 0, 10}});
        ASSERT_TRUE(effect);
        const IParticleCollection& particles = effect->GetParticles();
        Step(0.5f);
        EXPECT_FLOAT_EQ(particles.GetCurrentTime(), 0.1f) << "a step is never longer";
        document.origin.x = 110;
        // With the first step this makes 4 seconds. At a rate of 4 that would be about 16
        // particles, but max_particles stops them at 6. The point they rise from is at 300 + 10 =
        // 310.
        Step(0.1f, 39);
        EXPECT_EQ(particles.GetParticleCount(true), 6);
        EXPECT_GT(particles.GetBounds().m_vMinBounds.z, 310);
        EXPECT_EQ(particles.GetControlPointPosition(0), Vector(110, 200, 310));
        EXPECT_EQ(document.world->GetObjects().size(), 1u);
    }
    EXPECT_EQ(ListEffects(), "smoke.kpcf ");
    // No particle can have reached its lifetime of at least 6 after 4 seconds, so one step
    // suffices only because the effect isn't left to die out.
    Step();
    EXPECT_EQ(ListEffects(), "");
    EXPECT_TRUE(document.world->GetObjects().empty());
}

TEST_F(Particles, FollowTheirChangedFile) {
    CParticleProperty property(manager, &document);
    // The reference is kept across all the changes of the files below: the collection of the
    // effect stays the same object while its children change.
    const IParticleCollection& fire = property.Create(Load("fire"), {.offset = {0, 0, 10}})->GetParticles();
    Step(0.1f, 20);
    ASSERT_TRUE(fire.GetFirstChild());
    const auto write = [&](const char* name, const char* values) {
        const auto [path, content] = ParticleFile(name, values);
        workspace.Write(path, content);
        g_pAssetSystem->NotifyPathChanged(("c:/" + path).c_str());
    };
    write("smoke", "{ emitter = { rate = 50.0 lifetime = [ 0.1, 0.1 ] } }");
    // 10 seconds are more than the longest old lifetime of 9. After that only new particles exist:
    // 50 per second, living for 0.1, make 5.
    Step(0.1f, 100); // the old ones end
    EXPECT_EQ(fire.GetFirstChild()->GetParticleCount(false), 5);
    EXPECT_EQ(fire.GetFirstChild()->GetControlPointPosition(0), Vector(0, 0, 10));
    write("fire", "{ damaged");
    // A file that can't be read leaves the definition as it was, with its child.
    EXPECT_TRUE(fire.GetFirstChild());
    write("fire", "{ emitter = { rate = 25.0 } }");
    EXPECT_FALSE(fire.GetFirstChild());
}

TEST_F(Particles, AreTheSameOnOneThreadAndOnMany) {
    std::vector<AABB_t> bounds[2];
    for (bool isThreaded : {false, true}) {
        // Drops the effects of the first round, so that each round has exactly its own 50.
        manager.Init(&document);
        SetConVar(r_threaded_particles, isThreaded);
        CParticleProperty property(manager, &document);
        for (int i = 0; i < 50; ++i) property.Create(Load(i % 2 ? "smoke" : "fire"), {.offset = {float(i), 0, 0}});
        Step(0.1f, 20);
        for (const CNewParticleEffect* effect : manager.GetEffects())
            bounds[isThreaded].push_back(effect->GetParticles().GetBounds());
        EXPECT_EQ(bounds[isThreaded].size(), 50u);
    }
    // The bounds are compared exactly, so neither the order in which the workers take the effects
    // nor the thread may influence a single result.
    EXPECT_EQ(bounds[0], bounds[1]);
}

// One covers 3,000 pixels and the other 1,000, wherever in the window the view is.
TEST_F(Particles, NewEffectsThatCoverTooMuchAreReplaced) {
    // The budget is 1,000 times the cost and both effects cover 4,000 together. At 3.5 the larger
    // one goes and 1,000 remain, which is enough. At 4.5 nothing goes, at 0.5 both do, and 0
    // switches the check off. The replacement is the newest effect and therefore listed first.
    constexpr struct {
        int left;
        float cost;
        bool isNew;
        const char* expected;
    } kCases[] = {
        {0, 3.5f, true, "smoke.kpcf large.kpcf "},
        {640, 3.5f, true, "smoke.kpcf large.kpcf "},
        {640, 4.5f, true, "large.kpcf large.kpcf "},
        {640, 0.5f, true, "smoke.kpcf smoke.kpcf "},
        {640, 0, true, "large.kpcf large.kpcf "},
        {640, 0.5f, false, "large.kpcf large.kpcf "},
    };
    for (const auto& [left, cost, isNew, expected] : kCases) {
        SCOPED_TRACE(testing::Message() << left << ", " << cost << ", " << isNew);
        ParticleView_t view{.x = left, .width = 640, .height = 720};
        // Each point lands in the middle of the view, so the areas depend on the distance alone
        // and no edge cuts them.
        view.worldToScreen = {{{0, 0, 0, float(left + 320)}, {0, 0, 0, 360}, {0, 0, 0, 0}, {0, 0, 0, 1}}};
        document.views = {view};
        CParticleProperty property(manager, &document);
        // The reach is 640 * 0.5 * 10 / sqrt(117.27² - 10²) = 27.4 pixels, and twice that squared
        // gives the 3,000. Both offsets are below the distance of 300, beyond which Create would
        // return null.
        CNewParticleEffect* nearest = property.Create(Load("large"), {.offset = {117.27f, 0, 0}});
        const ParticleEffectLink link = nearest->GetLink();
        property.Create(Load("large"), {.offset = {202.63f, 0, 0}});
        // For the cases that aren't new, the first step runs without a budget. The effects are
        // then past their first frame when the budget comes.
        SetConVar(cl_particle_retire_cost, isNew ? cost : 0);
        Step();
        SetConVar(cl_particle_retire_cost, cost);
        Step();
        EXPECT_EQ(ListEffects(), expected);
        // The link leads to the replacement once the first effect is gone, and that one has taken
        // over the control point. It is empty only when no effect is left.
        ASSERT_TRUE(*link);
        EXPECT_EQ(link->load()->GetParticles().GetControlPointPosition(0), Vector(117.27f, 0, 0));
        manager.Init(&document);
        EXPECT_FALSE(*link);
    }
}

TEST_F(Particles, RestWhileNobodySeesThem) {
    constexpr struct {
        ParticleVisibility answer;
        int left, right; // steps that the effects make
    } kCases[] = {{ParticleVisibility::None, 1, 1}, {ParticleVisibility::All, 3, 3}, {ParticleVisibility::Each, 1, 3}};
    for (const auto& [answer, left, right] : kCases) {
        document.visibility = ParticleVisibility::All;
        CParticleProperty property(manager, &document);
        const auto* leftEffect = property.Create(Load("fire"), {.offset = {-5, 0, 0}});
        const auto* rightEffect = property.Create(Load("fire"), {.offset = {5, 0, 0}});
        const auto* smoke = property.Create(Load("smoke"), {.offset = {-5, 0, 0}}); // which moves always
        // All effects make this step, which is why the hidden ones below stand at 1 and not at 0.
        // The two steps after it depend on the answer.
        Step();
        document.visibility = answer;
        Step(0.1f, 2);
        EXPECT_FLOAT_EQ(leftEffect->GetParticles().GetCurrentTime(), float(left) * 0.1f);
        EXPECT_FLOAT_EQ(rightEffect->GetParticles().GetCurrentTime(), float(right) * 0.1f);
        EXPECT_FLOAT_EQ(smoke->GetParticles().GetCurrentTime(), 0.3f);
        manager.Init(&document);
    }
}

TEST_F(Particles, WaitForTheStepWithWhatTheyAreTold) {
    CParticleProperty property(manager, &document);
    CNewParticleEffect* effect = property.Create(Load("smoke"), {});
    Step(0.1f, 10);
    // Both calls only wait, so the time is still 1.0 after them. The next step carries them out in
    // the order in which they were made: the stop first, then the restart.
    effect->StopEmission(false, true, false, false);
    effect->Restart();
    EXPECT_FLOAT_EQ(effect->GetParticles().GetCurrentTime(), 1.0f);
    Step();
    EXPECT_FLOAT_EQ(effect->GetParticles().GetCurrentTime(), 0.1f);
    EXPECT_TRUE(effect->GetParticles().IsEmitting()) << "the restart came last";

    effect->StartFreezeTransition(true, 0);
    Step(0.1f, 2);
    EXPECT_TRUE(effect->GetParticles().IsFrozen());

    // An empty handle gives no replacement. The effect is told to stop, but it isn't removed
    // before the next step, and its owner hears of that once.
    EXPECT_EQ(effect->ReplaceWith({}), nullptr);
    EXPECT_FALSE(effect->IsRemoved());
    Step();
    EXPECT_EQ(ListEffects(), "") << "it only stopped, and then had nothing left to show";
    EXPECT_EQ(document.removed, 1);
}

TEST_F(Particles, ControlPointsStayWhereTheyAreFixedOrCleared) {
    CParticleProperty property(manager, &document);
    CNewParticleEffect* effect = property.Create(Load("smoke"), {.type = PARTICLE_ATTACH_FIXED, .offset = {1, 2, 3}});
    // The cleared point 5 must forget its entity, and point 0 is fixed. That leaves point 6 as the
    // only one for which the step asks the host.
    property.SetControlPoint(effect, 5, 9, {});
    property.SetControlPoint(effect, 6, 9, {.offset = {0, 0, 6}});
    property.ClearControlPoint(effect, 5);
    document.origin = {10, 0, 0};
    // Counting starts here, so that questions from the setup don't matter.
    document.questions = 0;
    Step();
    EXPECT_EQ(document.questions, 1);
    const IParticleCollection& particles = effect->GetParticles();
    EXPECT_EQ(particles.GetControlPointPosition(0), Vector(1, 2, 3));
    EXPECT_EQ(particles.GetControlPointPosition(5), Vector());
    EXPECT_EQ(particles.GetControlPointPosition(6), Vector(10, 0, 6));

    LogCapture log;
    // Only 64 leaves a message. -1 is ignored silently, so the log has a single line.
    for (int point : {64, -1}) property.SetControlPoint(effect, point, 9, {});
    EXPECT_EQ(log.text, "CParticleProperty::SetControlPoint: Out of range control point 64 in particles/smoke.kpcf\n");
}

TEST_F(Particles, AreCreatedOnlyWhereTheyAreOfUse) {
    CParticleProperty property(manager, &document);
    const ParticleAttachment_t entityOnly{.type = PARTICLE_ATTACH_ENTITY_ONLY};
    for (int mode : {0, 1, 2}) {
        SetConVar(cl_particle_batch_mode, mode);
        const CNewParticleEffect* first = property.Create(Load("smoke"), entityOnly);
        // In modes 1 and 2 the second call gives back the first effect. In mode 0 it makes
        // another.
        EXPECT_EQ(property.Create(Load("smoke"), entityOnly) == first, mode != 0) << mode;
        // An effect that follows its owner is made anew in each mode, even with the same
        // definition.
        EXPECT_NE(property.Create(Load("smoke"), {}), first);
        manager.Init(&document);
    }

    document.views.resize(1);
    // The limit of 300 from the file lies between this offset and the next.
    EXPECT_EQ(property.Create(Load("large"), {.offset = {301, 0, 0}}), nullptr) << "too far away";
    EXPECT_NE(property.Create(Load("large"), {.offset = {299, 0, 0}}), nullptr);

    LogCapture log;
    // The empty handle falls back to the error definition, which doesn't exist until the file is
    // written below. The same call then succeeds.
    EXPECT_EQ(property.Create({}, {}), nullptr) << "nothing shows errors here";
    const auto& [path, text] = ParticleFile("error/error", "{ emitter = { rate = 1.0 } }");
    workspace.Write(path, text);
    EXPECT_NE(property.Create({}, {}), nullptr);
    EXPECT_EQ(ListEffects(), "error/error.kpcf large.kpcf ");
    EXPECT_NE(log.text.find("Attempting to create unknown particle system ''"), std::string::npos);
}

TEST_F(Particles, TooManyAreListedInTheLog) {
    CParticleProperty property(manager, &document);
    for (const char* name : {"smoke", "fire", "fire"}) property.Create(Load(name), {});
    // Smoke counts 1 and each fire 2, together 5. A limit of 6 isn't reached and the log stays
    // empty, while 5 is reached, since equality is enough.
    for (int limit : {6, 5}) { // each fire has smoke
        SetConVar(cl_particle_max_count, limit);
        LogCapture log;
        Step(0.1f, 3 * (limit == 5) + 1);
        EXPECT_EQ(log.text.empty(), limit == 6);
        const size_t fire = log.text.find("particles/fire.kpcf\t\t    2"),
                     smoke = log.text.find("particles/smoke.kpcf");
        // With an empty log both searches give npos, and the comparison is false as expected for
        // 6. Otherwise fire, with its two instances, must come before smoke.
        EXPECT_EQ(fire < smoke, limit == 5) << log.text;
    }
}

TEST_F(Particles, TheConsoleListsThoseWhoseNameItIsGiven) {
    CParticleProperty property(manager, &document);
    for (const char* name : {"smoke", "large"}) property.Create(Load(name), {});
    for (const auto& [words, hasLarge] : {std::pair(std::vector{"cl_particles_dumplist", "smo"}, false),
                                          {std::vector{"cl_particles_dumplist"}, true}}) {
        LogCapture log;
        // The function is called straight from the first row of the table, so that row has to be
        // cl_particles_dumplist. The words include the command's own name, and the filter is the
        // second.
        g_ParticleCommands[0].function(words);
        EXPECT_NE(log.text.find("smoke.kpcf"), std::string::npos);
        EXPECT_EQ(log.text.find("large.kpcf") != std::string::npos, hasLarge);
    }
}

} // namespace
