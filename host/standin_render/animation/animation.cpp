/*
 * Poses a model, either from one sequence or from an animation graph, and packs the result into
 * bytes for whoever draws it. Update moves the time on, lets the graph advance and send its
 * events, and then has Pose refresh bones and floats. Tags of the graph add and remove material
 * attributes through OnTagEvent. A graph is compiled from its source document when it is set.
 * StandInAnimation offers all this through g_pAnimationSystemUtils.
 */
#include "standin_render/animation/animation.h"

#include "animgraph/bonesetup/bonesetup.h"
#include "animgraph/graphinstance.h"
#include "animgraph/tags/tagtypes.h"
#include "animgraphdoclib/compile.h"
#include "animgraphdoclib/graphfile.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "modeldata/resourcedata.h"
#include "morv0/logging.h"

namespace {

class AnimationHelper final : public IAnimationHelper, private IAnimTagListener {
public:
    explicit AnimationHelper(const CResourceHandle& model) { SetModel(model); }

    // Starts over: graph, sequence and pose belong to the old model and its number of bones.
    void SetModel(const CResourceHandle& model) override {
        m_hModel = model.Get();
        SetGraph(nullptr);
        m_nSequence = -1;
        m_Pose.clear();
        m_Floats.clear();
        // Without a model the pose stays empty, and Pose, which needs a model, must not be called.
        if (!GetModel()) return;
        m_Pose.resize(size_t(GetModel()->GetNumBones()));
        // The morphs come first, then the animation parameters, in one array.
        m_Floats.resize(size_t(GetModel()->m_Morphs.Count() + GetModel()->m_AnimParameters.Count()));
        Pose();
    }
    // Shows at the next Update, and only without a graph, because Pose prefers the graph.
    void PlaySequence(int32_t sequence) override {
        m_nSequence = sequence;
        m_flTime = 0;
    }
    bool SetAnimGraph(const CResourceHandle& graph) override;
    bool HasAnimGraph() const override { return m_pGraph != nullptr; }
    bool SetAnimGraphParameter(const char* name, const char* value) override {
        return m_pGraph && m_pGraph->SetParameterValueFromString(name, value);
    }
    std::vector<std::string> GetAnimGraphParameterValues(const char* name) const override {
        if (!m_pGraph) return {};
        const CUtlVector<CUtlString> names = m_pGraph->GetParameterValueNames(name);
        return {names.begin(), names.end()};
    }

    // Returns where the root has moved to. With a graph that is just the default transform, since
    // Pose takes no movement from it.
    matrix3x4_t Update(float seconds, int32_t) override {
        const float before = m_flTime;
        m_flTime += seconds;
        if (m_pGraph) {
            m_pGraph->Update({}, before, m_flTime);
            // The events go out before the pose is taken, so that attributes and pose belong to
            // the same moment.
            m_pGraph->DispatchEvents();
        }
        const CTransform root = Pose();
        return QuaternionMatrix(root.orientation, root.position);
    }
    ModelPoseOutput_t GetAnimationOutput() const override { return {GetModel(), m_Output, int(m_Pose.size())}; }
    MaterialAttributes GetMaterialAttributes() const override { return m_MaterialAttributes; }

private:
    const CModel* GetModel() const { return GetResourceData(m_hModel); }

    void SetGraph(CSmartPtr<CAnimationGraphInstance> graph) {
        // The receipt comes from the old graph's tag manager, so it is given up while that graph
        // is still there. The attributes go too, since the old tags won't report their end any
        // more.
        m_TagReceipt = nullptr;
        m_MaterialAttributes.clear();
        m_pGraph = std::move(graph);
        if (m_pGraph)
            m_TagReceipt =
                m_pGraph->GetTagManager().RegisterListener(Reflection::GetTypeID<CMaterialAttributeAnimTag>(), this);
    }
    void OnTagEvent(const IAnimTag& tag, const AnimTagEvent_t& event) override {
        // The cast holds because SetGraph registers for this type of tag only.
        const auto& setting = static_cast<const CMaterialAttributeAnimTag&>(tag);
        const CUtlStringToken name = setting.GetAttributeNameToken();
        if (event.m_eKind == AnimTagEvent_t::Pulsed) return;
        // Removed on a start as well, so a name is in the list at most once, with its newest
        // value.
        std::erase_if(m_MaterialAttributes, [&](const auto& attribute) { return attribute.first == name; });
        if (event.m_eKind == AnimTagEvent_t::Started) m_MaterialAttributes.emplace_back(name, setting.GetValue());
    }

    // Returns where the animation has led the root.
    CTransform Pose() {
        const CModel& model = *GetModel();
        CTransform root;
        if (m_pGraph) {
            if (const CSmartPtr<CAnimPose> pose = m_pGraph->GetPose({})) {
                // Copies only as many bones as both have. With 40 in the pose and 50 in the model,
                // the last 10 keep what they had. If the graph gives no pose at all, everything
                // stays as it was.
                std::ranges::copy(
                    pose->GetLocalTransforms().first(std::min(m_Pose.size(), size_t(pose->GetBoneCount()))),
                    m_Pose.begin());
                // A weight that is infinite or not a number becomes 0. Floats beyond the morph
                // weights aren't touched.
                for (size_t i = 0; i < std::min(m_Floats.size(), pose->GetMorphWeights().size()); ++i)
                    m_Floats[i] = std::isfinite(pose->GetMorphWeights()[i]) ? pose->GetMorphWeights()[i] : 0;
            }
        } else {
            const ISequence& sequence = model.GetSequence(m_nSequence);
            const float duration = sequence.GetDuration();
            // The sequence loops: 5 seconds into one of 2 seconds, the cycle is 1 / 2 = 0.5. One
            // without duration stays at its start.
            const float cycle = duration > 0 ? std::fmod(m_flTime, duration) / duration : 0;
            SampleSequence(model, m_nSequence, cycle, m_Pose, m_Floats);
            // Measured from the start of the current loop, so it begins anew with each one.
            root = sequence.GetMovement(0, cycle).ToTransform();
        }
        // All bone transforms, then all floats, with nothing between them. The reader finds the
        // floats by the number of bones that GetAnimationOutput passes along.
        m_Output.clear();
        for (const auto bytes : {std::as_bytes(std::span(m_Pose)), std::as_bytes(std::span(m_Floats))})
            m_Output.insert(m_Output.end(), bytes.begin(), bytes.end());
        return root;
    }

    CStrongHandle<InfoForResourceTypeCModel> m_hModel;
    CSmartPtr<CAnimationGraphInstance> m_pGraph;
    AnimReceipt m_TagReceipt;
    MaterialAttributes m_MaterialAttributes;
    int m_nSequence = -1;
    float m_flTime = 0;
    std::vector<CTransform> m_Pose; // relative to the parent bones
    std::vector<float> m_Floats;    // the weights of the morphs, and the animation parameters
    std::vector<std::byte> m_Output;
};

// No graph is a valid choice and returns true. On failure the graph set before stays and plays on,
// since SetGraph is only called once the new instance exists.
bool AnimationHelper::SetAnimGraph(const CResourceHandle& graph) {
    if (!graph) {
        SetGraph(nullptr);
        return true;
    }
    CBufferString path;
    if (!GetModel() || !g_pFullFileSystem ||
        !g_pFullFileSystem->RelativePathToFullPath(graph.GetName(), "CONTENT", &path))
        return false;
    CUtlVector<CUtlString> errors;
    const std::unique_ptr<CAnimGraphDoc_SubGraph> file = LoadAnimGraphByName(path.Get(), true, errors);
    // Errors alone don't stop it; what counts is whether a document came out.
    for (const CUtlString& error : errors) Warning("%s: %s\n", graph.GetName(), error.c_str());
    // The file may hold a mere subgraph, which can't be played by itself. A null file ends here
    // too.
    auto* document = dynamic_cast<CAnimGraphDoc_Graph*>(file.get());
    if (!document) return false;
    // Graphs refer to the bones and sequences of their model, so one made for another model is
    // refused. Case doesn't matter.
    if (K_stricmp_fast(document->m_modelName, m_hModel.GetName()) != 0) {
        Warning("Animgraph Model base mismatch %s, %s\n", m_hModel.GetName(), document->m_modelName.c_str());
        return false;
    }
    document->UpgradeData(GetModel());
    CAnimGraphModelBinding binding;
    binding.m_pSharedData = CompileAnimGraph(*document, GetModel());
    const CSmartPtr<CAnimationGraphInstance> instance =
        binding.CreateInstance({.m_pszName = graph.GetName(),
                                .m_hModel = m_hModel,
                                .m_bIsClient = true, // a server has no use for morphs
                                .m_bIsPredicted = true});
    if (!instance) return false;
    SetGraph(instance);
    m_flTime = 0;
    return true;
}

} // namespace

// There is one global pointer, so only one of these should exist at a time.
StandInAnimation::StandInAnimation() { g_pAnimationSystemUtils = this; }
StandInAnimation::~StandInAnimation() { g_pAnimationSystemUtils = nullptr; }

std::unique_ptr<IAnimationHelper> StandInAnimation::CreateAnimationHelper(const CResourceHandle& model) {
    // AnimationHelper is only made for a model that has data, so its first Pose has something to
    // work on.
    if (!GetResourceData(CStrongHandle<InfoForResourceTypeCModel>(model.Get()))) return nullptr;
    return std::make_unique<AnimationHelper>(model);
}
