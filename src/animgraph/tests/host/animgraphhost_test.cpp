// A game that runs animation graphs through their interfaces, and links nothing of them itself.

#include "animgraph/igraphinstance.h"
#include "iface/globals.h"
#include "iface/schemasystem.h"
#include "modeldata/model.h"
#include "morv0/kv3text.h"
#include "schemalib/classinfo.h"
#include "shiftwell/ishiftwellsystem.h"
#include "standin/testworkspace.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

using Reflection::TypeID;

namespace {

// A walk that sounds, below gestures.
const char kGraph[] = R"({
	m_modelName = "guard"
	m_pSharedData = {
			_class = "CAnimUpdateSharedData"
		m_nodes = [
			{
				_class = "CSequenceUpdateNode"
				m_nodePath = { m_path = [ { m_id = 1 } ] m_nCount = 1 }
				m_hSequence = 0
				m_duration = 1.0
				m_bLoop = true
				m_tags = [ { m_tagIndex = 0 m_startCycle = 0.0 m_endCycle = 1.0 } ]
			},
			{
				_class = "CChoreoUpdateNode"
				m_nodePath = { m_path = [ { m_id = 2 } ] m_nCount = 1 }
				m_pChildNode = { m_nodeIndex = 0 }
			},
		]
		m_nodeIndexMap = [
			{ key = { m_path = [ { m_id = 1 } ] m_nCount = 1 } value = 0 },
			{ key = { m_path = [ { m_id = 2 } ] m_nCount = 1 } value = 1 },
		]
		m_rootNodePath = { m_path = [ { m_id = 2 } ] m_nCount = 1 }
		m_components = [ { _class = "CMovementComponentUpdater" m_id = { m_id = 5 } m_bStartEnabled = true } ]
		m_pParamListUpdater = {
			_class = "CAnimParameterManagerUpdater"
			m_parameters = [
				{ _class = "CEnumAnimParameter" m_name = "stance" m_id = { m_id = 7 } m_enumOptions = [ "stand", "crouch" ] },
			]
			m_idToIndexMap = [ { key = { m_id = 7 } value = 0 } ]
			m_indexToHandle = [ { m_type = "ANIMPARAM_ENUM" m_index = 0 } ]
		}
		m_pTagManagerUpdater = { _class = "CAnimTagManagerUpdater" m_tags = [ { _class = "CAudioAnimTag" m_tagID = { m_id = 9 } m_flVolume = 0.5 } ] }
		m_pSkeleton = {
			_class = "CAnimSkeleton"
			m_localSpaceTransforms = [ [ 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 1.0 ] ]
			m_modelSpaceTransforms = [ [ 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 1.0 ] ]
			m_boneNames = [ "root" ]
			m_parents = [ -1 ]
		}
	}
})";

// Writes its height into the z of the first bone and ignores its other arguments, so the z read
// back from a pose tells which sequence was played. The pose needs at least one bone.
struct Sequence final : ISequence {
    explicit Sequence(float height) : height(height) {}
    float GetDuration() const override { return 1; }
    bool Sample(const CModel&, float, std::span<CTransform> bones, std::span<float>) const override {
        bones[0].position.z = height;
        return true;
    }
    float height;
};

// Keeps the volume of the audio tag that started last. A tag without that interface comes back
// null from CastTo and is passed over, as are other kinds of event, so volume stays 0 until a
// matching start arrives.
struct Listener final : IAnimTagListener {
    void OnTagEvent(const IAnimTag& tag, const AnimTagEvent_t& event) override {
        auto* sound = static_cast<const IAudioAnimTag*>(tag.CastTo(TypeID("IAudioAnimTag")));
        if (sound && event.m_eKind == AnimTagEvent_t::Started) volume = sound->GetVolume();
    }
    float volume = 0;
};

// Being a function of its own, it lets a failed ASSERT return from here while the caller still
// disconnects, and it destroys the instance, the model and the binding before that.
void RunGraph(const CSchemaClassInfo& info) {
    const std::unique_ptr<IAnimGraphModelBinding> binding(
        static_cast<IAnimGraphModelBinding*>(info.AllocateInstance()));
    KeyValues3 compiled;
    CUtlString error;
    ASSERT_TRUE(LoadKV3Text_NoHeader(&compiled, &error, kGraph)) << error;
    ASSERT_TRUE(binding->LoadKV3(compiled));
    EXPECT_EQ(binding->GetModelName(), "guard");

    CModel model;
    model.m_Bones.resize(1);
    // Sequence 0, height 5, is the one that m_hSequence picks in the graph; sequence 1, height 20,
    // is left for the gesture.
    for (float height : {5.0f, 20.0f}) model.m_Sequences.push_back(CSmartPtr<ISequence>(new Sequence(height)));
    ResourceBinding_t resource;
    resource.name = "guard.kmdl";
    // The resource points at the local model and the handle at the resource, so both are declared
    // before the instance and outlive it.
    resource.data = &model;
    const CSmartPtr<IAnimationGraphInstance> guard = binding->CreateInstance({.m_hModel = AnimModelHandle(&resource)});
    ASSERT_TRUE(guard);

    EXPECT_TRUE(guard->SetParameterValueFromString("stance", "crouch"));
    // "crouch" is the second of m_enumOptions, so the parameter holds index 1.
    EXPECT_EQ(guard->GetParameterList().FindParameterByName(CUtlStringToken("stance"))->GetValue().Get<uint8_t>(), 1);

    IAnimComponentInstance* component =
        guard->GetComponentManager().FindComponentByType(TypeID("IMovementComponentInstance"));
    ASSERT_TRUE(component);
    auto* movement = static_cast<IMovementComponentInstance*>(component->CastTo(TypeID("IMovementComponentInstance")));
    const PathPoint way[] = {{{0, 0, 0}}, {{30, 0, 0}}};
    movement->GetPath().SetPath(way);
    EXPECT_EQ(movement->GetPath().GetPointCount(), 2);

    Listener listener;
    // The listener is registered before the first update because the tag covers the walk from
    // cycle 0 on and starts with it.
    const AnimReceipt receipt = guard->GetTagManager().RegisterListener(TypeID("IAudioAnimTag"), &listener);
    guard->Update({}, 0, 0.1f);
    EXPECT_TRUE(guard->DispatchEvents());
    EXPECT_EQ(listener.volume, 0.5f);
    // No gesture has a layer yet, so the choreo node hands on the walk of its child.
    EXPECT_EQ(guard->GetPose({})->GetLocalTransforms()[0].position.z, 5);

    auto* gestures =
        static_cast<IChoreoAnimNodeInstance*>(guard->FindNodeInstanceInterface(TypeID("IChoreoAnimNodeInstance")));
    ASSERT_TRUE(gestures);
    // The 1 picks the sequence of height 20. At full weight it replaces the walk, which gives 20
    // and no blend with 5.
    const int layer = gestures->AddLayer(1, 0);
    gestures->SetLayerWeight(layer, 1);
    guard->Update({}, 0.1f, 0.2f);
    EXPECT_EQ(guard->GetPose({})->GetLocalTransforms()[0].position.z, 20);
}

} // namespace

TEST(AnimGraphHost, RunsAGraphThroughItsInterfaces) {
    // RTLD_NOW makes an unresolved symbol fail here, where dlerror can name it, and not at some
    // later call.
    void* library = dlopen(LIBRARY, RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(library) << dlerror();
    auto* create = reinterpret_cast<CreateInterfaceFn>(dlsym(library, "CreateInterface"));
    auto& system = *static_cast<IShiftwellSystem*>(create(SHIFTWELLSYSTEM_INTERFACE_VERSION, nullptr));
    // Declared before Connect, so that it is still there when the system disconnects.
    const TestWorkspace workspace({});
    ASSERT_TRUE(system.Connect(&StandInHost::CreateInterface));
    const CSchemaClassInfo* info = g_pSchemaSystem->GetTypeScope("shiftwell.dll")->FindClass("CAnimGraphModelBinding");
    ASSERT_TRUE(info);
    RunGraph(*info);
    system.Disconnect();
}
