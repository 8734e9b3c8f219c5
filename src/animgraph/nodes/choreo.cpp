/*
 * Plays sequences that the game adds as layers over the pose of the child. The game works through
 * CChoreoAnimNodeInstance, which finds layers by index and changes them in the instance data.
 * PreUpdate then fades and releases layers and sends out the events of the stretch that each has
 * moved. UpdatePose takes a snapshot of the layers in their order, and a pose operation puts them
 * onto the child's pose, the lowest first. The index of a layer stays the same while it is in use,
 * but its order changes when others come and go.
 */
#include "animgraph/nodes/choreo.h"

#include "animgraph/bonesetup/bonesetup.h"
#include "animgraph/nodes/children.h"

#include <cmath>

CLASS(CAnimationLayer, void)
CLASS(ChoreoInstanceData, void, .name = "ChoreoNode")
UPDATE_NODE_CLASS(CChoreoUpdateNode, CUnaryUpdateNode)
CLASS(IChoreoAnimNodeInstance, void)
REFLECTED_CLASS(CChoreoAnimNodeInstance, CAnimNodeInstanceBase,
                .bases = BASES(CChoreoAnimNodeInstance, CAnimNodeInstanceBase, IChoreoAnimNodeInstance))

static bool IsLooping(const CAnimUpdateContext& context, int sequence) {
    // Without a model, or with a sequence that it doesn't have, the answer is no.
    const CModel* model = context.GetModel();
    return model && model->IsValidSequence(sequence) && model->GetSequence(sequence).IsLooping();
}

void CChoreoUpdateNode::AllocateInstanceData(CAnimInstanceDataBuilder& builder) {
    CUnaryUpdateNode::AllocateInstanceData(builder);
    m_data = builder.Add<ChoreoInstanceData>();
    // Views the layers inside the record as an array, so that each can be addressed as a record of
    // its own by the net variables below.
    const CAnimInstanceArray<CAnimationLayer> layers{PartOf(m_data, &ChoreoInstanceData::m_AnimOverlay).m_nOffset,
                                                     CAnimationLayer::kCount};
    // The network mode is part of the loop condition: a node that the client simulates registers
    // none.
    for (int i = 0; m_networkMode != AnimNodeNetworkMode::ClientSimulate && i < CAnimationLayer::kCount; ++i) {
        const CAnimInstanceRecord<CAnimationLayer> record = ElementOf(layers, i);
        builder.AddNetVar(record, &CAnimationLayer::m_flWeight, "AnimLayer:m_flWeight", {}, {.readOption1 = true});
        builder.AddNetVar(record, &CAnimationLayer::m_nOrder, "AnimLayer:m_nOrder");
        builder.AddNetVar(record, &CAnimationLayer::m_bLooping, "AnimLayer:m_bLooping");
        builder.AddNetVar(record,
                          &CAnimationLayer::m_flCycle,
                          "AnimLayer:m_flCycle",
                          [record](CAnimUpdateContext& context, float cycle) {
                              CAnimationLayer& layer = context.Get(record);
                              // The old cycle must be kept before it is overwritten, as PreUpdate
                              // makes its step from the previous to the new one.
                              layer.m_flPrevCycle = layer.m_flCycle;
                              context.Set(layer.m_flCycle, cycle);
                          },
                          {.readOption1 = true});
        builder.AddNetVar(record,
                          &CAnimationLayer::m_hSequence,
                          "AnimLayer:m_hSequence",
                          [record](CAnimUpdateContext& context, int32_t sequence) {
                              CAnimationLayer& layer = context.Get(record);
                              layer.m_flPrevCycle = layer.m_flCycle;
                              context.Set(layer.m_hSequence, sequence);
                          });
    }
}

std::span<CAnimationLayer> CChoreoUpdateNode::GetLayers(CAnimUpdateContext& context) const {
    return context.Get(m_data).m_AnimOverlay;
}

// --- The order of layers: 0 to the number of active ones, without gaps ----------------------------------

static void TakeOut(CAnimUpdateContext& context, std::span<CAnimationLayer> layers, CAnimationLayer& layer) {
    // Read before the layer is freed, which overwrites it. Those above then move down to close the
    // gap: of places 0, 1 and 2, freeing 1 turns 2 into 1.
    const int place = layer.m_nOrder;
    context.Set(layer.m_nOrder, CAnimationLayer::kFree);
    for (CAnimationLayer& other : layers)
        if (other.IsActive() && other.m_nOrder > place) context.Set(other.m_nOrder, other.m_nOrder - 1);
}

static void PutIn(CAnimUpdateContext& context, std::span<CAnimationLayer> layers, CAnimationLayer& layer,
                  int priority) {
    // Goes above all layers of the same or a lower priority, so the newest of equals is on top.
    // With priorities 1 and 3 in places 0 and 1, a new 1 gets place 1 and the 3 moves up to 2. The
    // layer itself must not be active yet, or it would be counted among the others.
    int place = 0;
    for (const CAnimationLayer& other : layers)
        if (other.IsActive() && other.m_nPriority <= priority) place = std::max(place, other.m_nOrder + 1);
    for (CAnimationLayer& other : layers)
        if (other.IsActive() && other.m_nOrder >= place) context.Set(other.m_nOrder, other.m_nOrder + 1);
    context.Set(layer.m_nOrder, place);
    layer.m_nPriority = priority;
}

// Its cycles and priority stay.
static void Clear(CAnimUpdateContext& context, CAnimationLayer& layer) {
    // The order isn't touched either, so a layer that is in use has to go through TakeOut as well,
    // or it would keep its place.
    const CAnimationLayer initial;
    layer.m_flKillRate = initial.m_flKillRate;
    layer.m_flKillDelay = 0;
    layer.m_nFlags = 0;
    context.Set(layer.m_bLooping, false);
    layer.m_bSequenceFinished = false;
    context.Set(layer.m_hSequence, 0);
    context.Set(layer.m_flWeight, 0);
}

// --- The update -----------------------------------------------------------------------------------------

// False when the layer was released.
static bool FadeOut(CAnimUpdateContext& context, std::span<CAnimationLayer> layers, CAnimationLayer& layer) {
    const float elapsed = context.GetDeltaTime();
    // One stage per update: first the delay runs down, then the weight, and only an update that
    // finds the weight at 0 releases the layer. With a rate of 2 and updates of 0.1 seconds the
    // weight falls by 0.2 each time.
    if (layer.m_flKillDelay > 0) {
        layer.m_flKillDelay = std::max(layer.m_flKillDelay - elapsed, 0.0f);
    } else if (layer.m_flWeight != 0) {
        context.Set(layer.m_flWeight, std::clamp(layer.m_flWeight - elapsed * layer.m_flKillRate, 0.0f, 1.0f));
    } else {
        TakeOut(context, layers, layer);
        Clear(context, layer);
        // Set after Clear, which wipes the flags.
        layer.m_nFlags = CAnimationLayer::JUST_RELEASED;
        return false;
    }
    return true;
}

void CChoreoUpdateNode::PreUpdate(CAnimUpdateContext& context) const {
    const std::span<CAnimationLayer> layers = GetLayers(context);
    for (CAnimationLayer& layer : layers) {
        if (!layer.IsActive()) {
            // The mark lasts until the next PreUpdate. Until then AddLayer passes over the slot,
            // so a new layer doesn't take it in the same update.
            if (layer.m_nFlags & CAnimationLayer::JUST_RELEASED) {
                layer.m_nFlags &= ~CAnimationLayer::JUST_RELEASED;
            } else if (layer.m_flWeight > 0) { // removed by the game
                if (ShouldEvaluateLogic(context)) {
                    Clear(context, layer);
                    layer.m_flPrevCycle = 0;
                    context.Set(layer.m_flCycle, 0);
                }
                layer.m_nFlags |= CAnimationLayer::JUST_RELEASED;
            }
        } else {
            // A layer that was released just now has no sequence left to step, so the rest is
            // skipped.
            if ((layer.m_nFlags & CAnimationLayer::FADING_OUT) && !FadeOut(context, layers, layer)) continue;
            // The weight drops at once, without a fade. The flag lets FadeOut release the layer in
            // a later update, when any delay has run down.
            if (layer.m_bSequenceFinished && (layer.m_nFlags & CAnimationLayer::FADE_WHEN_FINISHED)) {
                context.Set(layer.m_flWeight, 0);
                layer.m_nFlags |= CAnimationLayer::FADING_OUT;
            }
        }
        if (!layer.IsActive() && !(layer.m_flWeight > 0)) continue;
        // The game moves the cycle, and only forwards: a smaller one lies in the next loop.
        const float previous = layer.m_flPrevCycle, wrapped = layer.m_flCycle;
        // A looping layer that goes from 0.9 to 0.1 makes a step from 0.9 to 1.1, so that events
        // on both sides of the seam are covered. Other layers keep their cycle as it is.
        const CycleStep step = MakeStep(previous, wrapped + (layer.m_bLooping && wrapped < previous));
        context.FireSequenceEvents(layer.m_hSequence, step, layer.m_bLooping);
        context.AddSequenceLayer(layer.m_hSequence, step);
        // Without this the next update would start from the same previous cycle and go through the
        // same stretch again.
        if (!ShouldEvaluateLogic(context)) layer.m_flPrevCycle = layer.m_flCycle; // nobody else does it here
    }
}

// --- The pose -------------------------------------------------------------------------------------------

namespace {

// A snapshot of one layer, with the fades already in the weight, so the operation doesn't need the
// instance data when it runs.
struct LayerPose {
    int sequence;
    float cycle, weight;
};

// Lays the sequences over the input pose. The layers are copied into the recipe because the array
// that UpdatePose passes lives only as long as that call.
class CChoreoPoseOperation final : public CPoseOperation {
public:
    FIELDS(CChoreoPoseOperation)
    END_FIELDS
    CChoreoPoseOperation(CPoseRecipe& recipe, CPoseHandle input, std::span<const LayerPose> layers)
        : m_hInput(input), m_Layers(recipe.Copy(layers)) {
        recipe.Use(input);
    }
    CSmartPtr<CAnimPose> Execute(CPoseEvaluationContext& context) const override {
        CSmartPtr<CAnimPose> pose = context.GetWritablePose(m_hInput);
        // Each layer works on the result of those before it, which is why their order matters.
        for (const LayerPose& layer : m_Layers) AddLayer(context, *pose, layer);
        return pose;
    }

private:
    // A sequence that says what it is made of changes only what it moves. Others are whole poses, and blended in.
    static void AddLayer(CPoseEvaluationContext& context, CAnimPose& pose, const LayerPose& layer) {
        const CModel& model = *context.GetModel();
        // An empty span means that morphs aren't wanted, and the code below tests it for that.
        const std::span<float> morphs = context.AreMorphsWanted() ? pose.WriteMorphWeights() : std::span<float>();
        const CSmartPtr<CAnimPose> sample = context.AllocateBindPose();
        const std::span<float> sampledMorphs = morphs.empty() ? morphs : sample->WriteMorphWeights();
        // When Sample succeeds, the sample is a whole pose and the layer's weight decides how much
        // of it replaces the one below. Otherwise the bone setup takes over.
        if (model.GetSequence(layer.sequence)
                .Sample(model, layer.cycle, sample->WriteLocalTransforms(), sampledMorphs)) {
            pose.Blend(*sample, layer.weight, !morphs.empty());
            return;
        }
        const CBoneSetupHandle setup(&model);
        // Starts from the pose as it is so far, so what the sequence doesn't move is kept.
        setup->BeginSetup(context.GetTime(), pose.GetLocalTransforms(), morphs);
        // Nothing has been written to the pose's transforms yet, so a sequence that can't be added
        // leaves them as they were.
        if (!setup->AccumulateSequence(layer.sequence, layer.cycle, layer.weight)) return;
        setup->Evaluate({}, 3);
        setup->GetResultPose().UpdateBoneTransforms(pose.WriteLocalTransforms());
        setup->GetResultPose().ReadFloatControllers(morphs);
    }

    CPoseHandle m_hInput;
    std::span<const LayerPose> m_Layers; // the lowest first
};
REFLECTED_CLASS(CChoreoPoseOperation, CPoseOperation)

// An animation that ends fades in and out by itself.
float GetLayerWeight(const CAnimationLayer& layer, const ISequence& sequence) {
    // The fades are in seconds, so the cycle is turned into time first. In a sequence of 2 seconds
    // that fades in for 0.5, a cycle of 0.125 is 0.25 seconds: halfway, which SmoothStep makes
    // half of the layer's weight.
    const float duration = sequence.GetDuration(), time = duration * layer.m_flCycle;
    const float fadeIn = sequence.GetFadeInTime(), fadeOut = sequence.GetFadeOutTime();
    // A loop has no end to fade towards and would dip at each seam.
    if (layer.m_bLooping) return layer.m_flWeight;
    // If the fades of a short sequence overlap, the fade in wins. A time from 0 that is below
    // fadeIn also means that fadeIn isn't 0, so the division is sound; the next line relies on the
    // same.
    if (time < fadeIn) return layer.m_flWeight * SmoothStep(time / fadeIn);
    if (duration - time < fadeOut) return layer.m_flWeight * SmoothStep((duration - time) / fadeOut);
    return layer.m_flWeight;
}

} // namespace

void CChoreoUpdateNode::UpdatePose(CAnimUpdateContext& context) const {
    // The base goes first. If no layer can be shown, nothing is recorded after it and its result
    // stands.
    CUnaryUpdateNode::UpdatePose(context);
    const CModel* model = context.GetModel();
    LayerPose poses[CAnimationLayer::kCount];
    size_t count = 0;
    // Goes through the places from the bottom up and looks for the layer in each, which sorts them
    // without moving the layers themselves. The test of `count` keeps the array from overflowing
    // if two layers hold the same place.
    for (int place = 0; model && place < CAnimationLayer::kCount; ++place)
        for (const CAnimationLayer& layer : GetLayers(context))
            if (layer.m_nOrder == place && model->IsValidSequence(layer.m_hSequence) && count < std::size(poses))
                poses[count++] = {layer.m_hSequence,
                                  layer.m_bLooping ? WrapCycle(layer.m_flCycle) : layer.m_flCycle.Get(),
                                  GetLayerWeight(layer, model->GetSequence(layer.m_hSequence))};
    if (count > 0)
        SetPoseHandle(context,
                      context.AddPoseOperation<CChoreoPoseOperation>(
                          *this, GetPoseOf(m_pChildNode, context), std::span<const LayerPose>(poses, count)));
}

// --- For the game ---------------------------------------------------------------------------------------

const AnimNodeInstanceKind& CChoreoUpdateNode::GetInstanceKind() const {
    return kAnimNodeInstance<CChoreoAnimNodeInstance>;
}

std::span<CAnimationLayer> CChoreoAnimNodeInstance::GetLayers() const {
    // The cast relies on GetInstanceKind, by which this node names the instance class made for it.
    return static_cast<const CChoreoUpdateNode&>(m_Node).GetLayers(*m_pContext);
}
// Gives null for an index out of range and for a layer that isn't in use. The methods below then
// do nothing or return 0 or false, so the game may ask with an index whose layer has ended.
CAnimationLayer* CChoreoAnimNodeInstance::Find(int layer) const {
    const std::span<CAnimationLayer> layers = GetLayers();
    return layer >= 0 && layer < int(layers.size()) && layers[layer].IsActive() ? &layers[layer] : nullptr;
}

int CChoreoAnimNodeInstance::AddLayer(int sequence, int priority) {
    const std::span<CAnimationLayer> layers = GetLayers();
    const auto free = std::ranges::find_if(layers, [](const CAnimationLayer& layer) {
        return !layer.IsActive() && !(layer.m_nFlags & CAnimationLayer::JUST_RELEASED);
    });
    // All slots are taken or were released just now.
    if (free == layers.end()) return -1;
    CAnimationLayer& layer = *free;
    // This also makes the layer active. The old flags go in the next line, so a slot doesn't
    // inherit a fade.
    PutIn(*m_pContext, layers, layer, priority);
    layer.m_nFlags = CAnimationLayer::ALLOCATED;
    layer.m_flPrevCycle = 0;
    layer.m_bSequenceFinished = false;
    m_pContext->Set(layer.m_bLooping, IsLooping(*m_pContext, sequence));
    m_pContext->Set(layer.m_flCycle, 0);
    m_pContext->Set(layer.m_hSequence, sequence);
    // Starts at full weight; a fade in comes only from the sequence, in GetLayerWeight.
    m_pContext->Set(layer.m_flWeight, 1);
    return int(free - layers.begin());
}

void CChoreoAnimNodeInstance::KillLayer(int index, float killTime, float killDelay) {
    CAnimationLayer* layer = Find(index);
    // Infinite or undefined times would spoil the weight for good, so the call is ignored.
    if (!layer || !std::isfinite(killTime) || !std::isfinite(killDelay)) return;
    // The rate is weight per second, so the fade takes killTime from whatever weight the layer
    // has: 0.5 in 0.25 seconds is a rate of 2. Without a time, a rate of 100 ends a full weight in
    // 0.01 seconds.
    layer->m_flKillRate = killTime > 0 ? layer->m_flWeight / killTime : 100;
    layer->m_flKillDelay = killDelay;
    layer->m_nFlags |= CAnimationLayer::FADING_OUT;
}

void CChoreoAnimNodeInstance::RemoveLayer(int index) {
    CAnimationLayer* layer = Find(index);
    if (!layer) return;
    // Frees the layer at once, without a fade. Clear leaves no JUST_RELEASED mark, so the next
    // AddLayer can have the slot.
    TakeOut(*m_pContext, GetLayers(), *layer);
    Clear(*m_pContext, *layer);
}

void CChoreoAnimNodeInstance::SetLayerPriority(int index, int priority) {
    CAnimationLayer* layer = Find(index);
    // The same priority changes nothing; going out and in again would put the layer on top of its
    // equals.
    if (!layer || layer->m_nPriority == priority) return;
    // It has to be out before it goes in, as PutIn counts the active layers. The index that the
    // game holds stays valid.
    TakeOut(*m_pContext, GetLayers(), *layer);
    PutIn(*m_pContext, GetLayers(), *layer, priority);
}

float CChoreoAnimNodeInstance::GetLayerWeight(int index) const {
    const CAnimationLayer* layer = Find(index);
    // The weight as it was set or faded by KillLayer, without the fades of the sequence.
    return layer ? layer->m_flWeight.Get() : 0;
}
void CChoreoAnimNodeInstance::SetLayerWeight(int index, float weight) {
    CAnimationLayer* layer = Find(index);
    if (layer && std::isfinite(weight)) m_pContext->Set(layer->m_flWeight, std::clamp(weight, 0.0f, 1.0f));
}
bool CChoreoAnimNodeInstance::IsLayerLooping(int index) const {
    const CAnimationLayer* layer = Find(index);
    return layer && layer->m_bLooping;
}
void CChoreoAnimNodeInstance::SetLayerLooping(int index, bool looping) {
    if (CAnimationLayer* layer = Find(index)) m_pContext->Set(layer->m_bLooping, looping);
}
void CChoreoAnimNodeInstance::SetLayerFlag8(int index, bool set) {
    if (CAnimationLayer* layer = Find(index))
        layer->m_nFlags = (layer->m_nFlags & ~CAnimationLayer::MARKED) | (set ? CAnimationLayer::MARKED : 0);
}

float CChoreoAnimNodeInstance::GetLayerCycle(int index) const {
    const CAnimationLayer* layer = Find(index);
    // May lie outside 0 to 1 for a looping layer, as it is wrapped only for the pose.
    return layer ? layer->m_flCycle.Get() : 0;
}
// Looping layers may hold any number, others one from 0 to 1.
static float LimitCycle(const CAnimationLayer& layer, float cycle, float current) {
    // A number that isn't finite keeps the current value.
    if (!std::isfinite(cycle)) return current;
    return layer.m_bLooping ? cycle : std::clamp(cycle, 0.0f, 1.0f);
}
void CChoreoAnimNodeInstance::SetLayerCycles(int index, float cycle, float previousCycle) {
    // Sets both ends of the step that PreUpdate makes: 0.3 and 0.2 give one from 0.2 to 0.3. Where
    // logic is evaluated, PreUpdate doesn't move the previous cycle on, so it has to be given
    // here.
    SetLayerCycle(index, cycle);
    if (CAnimationLayer* layer = Find(index))
        layer->m_flPrevCycle = LimitCycle(*layer, previousCycle, layer->m_flPrevCycle);
}
void CChoreoAnimNodeInstance::SetLayerCycle(int index, float cycle) {
    // The previous cycle stays, so the next step reaches from there to the new one.
    if (CAnimationLayer* layer = Find(index))
        m_pContext->Set(layer->m_flCycle, LimitCycle(*layer, cycle, layer->m_flCycle));
}
