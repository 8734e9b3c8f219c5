/*
 * Reads particle systems from their source or compiled files and plays them for the rest of the
 * program. A request for a collection leads from the resource to its definition, which is kept
 * after the first good read, and from there to a tree with children for the systems that the file
 * lists. The manager owns the definitions and the roots of the trees and finds both by address.
 * When a resource is reloaded, its definition is read again in place and the trees that use it get
 * new children. Creating a StandInParticles makes its manager the global one, and destroying it
 * takes that back.
 */
#include "standin_particles/particles.h"

#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/buffer.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "morv0_perproject/convar.h"
#include "standin/resourcefile.h"
#include "standin_particles/collection.h"

#include <cmath>
#include <map>

namespace {

// Each row has a type, a name and a default value. The code below only registers the variables and
// removes them again.
#define HOST_VARIABLES(ROW)                                                                                            \
    ROW(bool, r_freezeparticles, false)                                                                                \
    ROW(float, r_particle_timescale, 1)                                                                                \
    ROW(bool, r_threaded_particles, true)                                                                              \
    ROW(int32_t, cl_particle_batch_mode, 1)                                                                            \
    ROW(int32_t, cl_particle_fallback_base, 0)                                                                         \
    ROW(float, cl_particle_fallback_multiplier, 1)                                                                     \
    ROW(int32_t, cl_particle_max_count, 0)                                                                             \
    ROW(float, cl_particle_retire_cost, 0)                                                                             \
    ROW(float, cl_particle_sim_fallback_base_multiplier, 1)                                                            \
    ROW(float, cl_particle_sim_fallback_threshold_ms, 0)                                                               \
    ROW(bool, cl_particle_simulate, true)
CONVAR_TABLE(s_Variables, HOST_VARIABLES)

float GetNumber(const KeyValues3& values, const char* name, float missing = 0) {
    const float value = values.GetMemberFloat(name, missing);
    // A number that is infinite or not a number would spread into positions and bounds, so the
    // default takes its place.
    return std::isfinite(value) ? value : missing;
}

// range holds the defaults on entry and keeps them unless both numbers are finite; one bad number
// rejects the pair.
void GetRange(const KeyValues3& values, const char* name, float (&range)[2]) {
    const Vector2D value = values.GetMemberVector2D(name, {range[0], range[1]});
    if (std::isfinite(value.x) && std::isfinite(value.y)) range[0] = value.x, range[1] = value.y;
}

CResourceHandle LoadParticles(const char* name) {
    return *name && g_pResourceSystem ? g_pResourceSystem->FindOrLoadResource(name, "particles") : nullptr;
}

} // namespace

void ParticleDefinition::Read(const KeyValues3& values) {
    // Takes the place of a section that is missing or no table, so that its values get their
    // defaults. It has to live as long as the references that section returns.
    const KeyValues3 none;
    const auto section = [&](const char* name) -> const KeyValues3& {
        const KeyValues3* member = values.FindMember(name);
        return member && member->IsTable() ? *member : none;
    };
    // 50000 becomes 10000, and -5 becomes 0, with which nothing is emitted.
    maxParticles = std::clamp(values.GetMemberInt("max_particles", 100), 0, 10000);
    const KeyValues3& emitter = section("emitter");
    rate = std::clamp(GetNumber(emitter, "rate"), 0.0f, 100000.0f);
    // Set back first, because GetRange falls back on what the array holds; on a second read that
    // would be a value of the earlier one.
    lifetime[0] = lifetime[1] = 1;
    GetRange(emitter, "lifetime", lifetime);
    for (float& limit : lifetime) limit = std::max(limit, 0.001f);
    box = emitter.GetMemberVector("box", {});
    const KeyValues3& motion = section("motion");
    velocity = motion.GetMemberVector("velocity", {});
    gravity = GetNumber(motion, "gravity");
    drag = GetNumber(motion, "drag");
    turbulence = GetNumber(motion, "turbulence");
    bounce = GetNumber(motion, "bounce");
    const KeyValues3& renderer = section("renderer");
    radius[0] = radius[1] = 1;
    GetRange(renderer, "radius", radius);
    fadesOut = renderer.GetMemberBool("fade_out");
    isAdditive = renderer.GetMemberBool("additive");
    const KeyValues3& cost = section("cost");
    boundingRadius = GetNumber(cost, "radius");
    costScale = GetNumber(cost, "scale", 1);
    fallback = LoadParticles(cost.GetMemberString("fallback"));
    maxDistance = GetNumber(cost, "distance");
    canHide = cost.GetMemberBool("can_hide");
    children.clear();
    if (const KeyValues3* list = values.FindMember("children"))
        for (int i = 0; i < list->GetArrayElementCount(); ++i) {
            KeyValues3 scratch;
            // A child that can't be loaded is left out, so the list holds no null.
            if (CResourceHandle child = LoadParticles(list->ReadArrayElement(i, scratch).GetString()))
                children.push_back(std::move(child));
        }
}

IParticleCollection* ParticleDefinition::GetFirstInstance() const { return firstInstance; }

struct StandInParticles::Manager final : IParticleSystemMgr, IToolsResourceListener {
    Manager() {
        if (g_pResourceSystem) g_pResourceSystem->AddListener(this);
    }
    ~Manager() {
        if (g_pResourceSystem) g_pResourceSystem->RemoveListener(this);
    }

    struct Playing {
        std::unique_ptr<ParticleCollection> particles;
        CSceneObject* object = nullptr;
    };
    // With those that aren't particle systems, as null. A definition holds its resource, which so keeps its address.
    std::map<const ResourceBinding_t*, std::unique_ptr<ParticleDefinition>> definitions;
    // Declared after definitions and therefore destroyed before them: collections unlink
    // themselves from their definitions when they go.
    std::map<const IParticleCollection*, Playing> collections;
    int nextSeed = 1;

    // False, after a warning, when the file can't be read: then nothing changes.
    static bool Read(ParticleDefinition& definition) {
        CUtlBuffer file;
        CKeyValues3Context values;
        CUtlString error;
        const std::string name = definition.resource.GetName();
        // The source wins. Only when it can't be read is the compiled file tried, which has "_c"
        // after its name and keeps the values in one of its blocks.
        const bool isCompiled = !g_pFullFileSystem->ReadFile(name.c_str(), "CONTENT", file);
        if (isCompiled && !g_pFullFileSystem->ReadFile((name + "_c").c_str(), "GAME", file)) return false;
        if (!LoadKV3(&values, &error, isCompiled ? FindBlock(file.View(), RESOURCE_DATA) : file.View())) {
            Warning("%s: %s\n", name.c_str(), error.c_str());
            return false;
        }
        definition.Read(*values.Root());
        return true;
    }

    ParticleDefinition* FindDefinition(const CResourceHandle& resource) {
        if (!resource || !resource.Get()->data || !EndsWithNoCase(resource.GetName(), ".kpcf")) return nullptr;
        if (const auto known = definitions.find(resource.Get()); known != definitions.end()) return known->second.get();
        auto definition = std::make_unique<ParticleDefinition>(resource);
        if (!Read(*definition)) return nullptr;
        // Stored only after a good read, so a file that failed is tried again at the next request.
        return (definitions[resource.Get()] = std::move(definition)).get();
    }

    using Ancestors = std::vector<const ParticleDefinition*>;

    // Null when the system is one of its own ancestors.
    std::unique_ptr<ParticleCollection> Make(const CResourceHandle& resource, IParticleSystemQuery* query,
                                             Ancestors& ancestors) {
        ParticleDefinition* definition = FindDefinition(resource);
        // A definition may occur once on the way down from the root, or the tree would never end.
        // If A lists B twice and B lists A, then A gets two children B, and neither of them has an
        // A.
        if (!definition || std::ranges::find(ancestors, definition) != ancestors.end()) return nullptr;
        auto particles = std::make_unique<ParticleCollection>(*definition, query, nextSeed++);
        AddChildren(*particles, ancestors);
        return particles;
    }

    void AddChildren(ParticleCollection& particles, Ancestors& ancestors) {
        // ancestors is the path from the root to this collection. It is shortened again at the
        // end, so that siblings can play the same system.
        ancestors.push_back(&particles.GetSystem());
        for (const CResourceHandle& child : particles.GetSystem().children)
            if (auto made = Make(child, particles.GetQuery(), ancestors)) particles.AddChild(std::move(made));
        ancestors.pop_back();
    }

    // Effects that play go on with what their files say now.
    void OnResourcesChanged(const ResourceChange_t* changes, int count) override {
        for (const ResourceChange_t& change : std::span(changes, size_t(count))) {
            const auto known = definitions.find(change.resource);
            // Read fills the same object, to which the playing collections hold references, so
            // they use the new values from their next step on. Only the children have to be made
            // anew, as they were built from the old list.
            if (change.kind != RESOURCE_RELOADED || known == definitions.end() || !Read(*known->second)) continue;
            for (const auto& [collection, playing] : collections) {
                Ancestors ancestors;
                RenewChildren(*playing.particles, *known->second, ancestors);
            }
        }
    }

    // Searches the tree for the changed system and rebuilds the children wherever it plays. The
    // collection itself keeps its particles and control points, and the new children take over its
    // points, but the particles of the old children are gone. The search ends at a match, since
    // everything below it is new.
    void RenewChildren(ParticleCollection& particles, const ParticleDefinition& changed, Ancestors& ancestors) {
        if (&particles.GetSystem() == &changed) {
            particles.RemoveChildren();
            return AddChildren(particles, ancestors);
        }
        ancestors.push_back(&particles.GetSystem());
        for (const auto& child : particles.GetChildren()) RenewChildren(*child, changed, ancestors);
        ancestors.pop_back();
    }

    IParticleSystemDefinition* GetDefinition(const CResourceHandle& definition) override {
        return FindDefinition(definition);
    }

    IParticleCollection* CreateCollection(const CResourceHandle& definition, uint64_t,
                                          IParticleSystemQuery* query) override {
        // When nothing plays, the seeds begin again, so the same effects created in the same order
        // get the same random numbers.
        if (collections.empty()) nextSeed = 1;
        Ancestors ancestors;
        auto particles = Make(definition, query, ancestors);
        IParticleCollection* result = particles.get();
        if (result) collections[result].particles = std::move(particles);
        return result;
    }

    // A pointer that the map doesn't know, such as null or one already destroyed, is passed over
    // without being read.
    void DestroyCollection(IParticleCollection* collection) override {
        const auto found = collections.find(collection);
        if (found == collections.end()) return;
        if (found->second.object && g_pSceneSystem) g_pSceneSystem->DeleteObject(found->second.object);
        collections.erase(found);
    }

    // Works once for each collection; a further call changes nothing. The collection and the scene
    // system share the object: Simulate fills it and the renderer draws it, so a collection that
    // is added shows up after its next step.
    void AddCollectionToWorld(IParticleCollection* collection, ISceneWorld* world) override {
        const auto found = collections.find(collection);
        if (found == collections.end() || found->second.object || !g_pSceneSystem) return;
        auto object = std::make_shared<ParticleSceneObject>();
        found->second.particles->SetSceneObject(object);
        found->second.object = g_pSceneSystem->AddObject(std::move(object), world);
    }

    // It has no cheaper ways to play.
    void SetFallbackParameters(float, float, float, float) override {}
    void SetLevelSettings(int, int) override {}
    void ReportSimulationTime(float) override {}

    void DumpParticleList(const char* nameFilter, bool simulatingOnly) override {
        for (const auto& [collection, playing] : collections) {
            const CResourceHandle definition = collection->GetDefinition();
            // A null filter lets each name through; otherwise it may stand anywhere in the name.
            const bool isNamed = !nameFilter || K_stristr_fast(definition.GetName(), nameFilter) != std::string::npos;
            const bool isHidden = collection->GetCullFlags() & PARTICLES_ARE_CULLED;
            if (isNamed && !(simulatingOnly && isHidden))
                Msg("%s: %d particles\n", definition.GetName(), collection->GetParticleCount(true));
        }
    }
};

StandInParticles::StandInParticles() : m_pManager(std::make_unique<Manager>()) {
    g_pParticleSystemMgr = m_pManager.get();
    if (g_pCVar) RegisterConVars(*g_pCVar, s_Variables, 0);
}

// The body clears the global before the member m_pManager is destroyed, so it isn't left pointing
// to a manager that is gone.
StandInParticles::~StandInParticles() {
    UnregisterConVars(g_pCVar, s_Variables);
    g_pParticleSystemMgr = nullptr;
}

// Counts the roots, since children aren't in the map.
int StandInParticles::GetCollectionCount() const { return int(m_pManager->collections.size()); }
