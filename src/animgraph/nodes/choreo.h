#pragma once
// Lets the game play animations on top of the graph, in up to twelve layers.

#include "animgraph/nodeinstance.h"

// The record of a layer. A free one has no place among the others.
struct CAnimationLayer {
    static constexpr int kCount = 12, kFree = kCount;

    FIELDS(CAnimationLayer)
    FIELD(CAnimNetVar<int32_t>, m_hSequence)
    FIELD(float, m_flPrevCycle)
    FIELD(CAnimNetVar<float>, m_flCycle)
    FIELD(CAnimNetVar<float>, m_flWeight)
    FIELD(CAnimNetVar<int32_t>, m_nOrder, kFree) // 0 is below all others
    FIELD(CAnimNetVar<bool>, m_bLooping)
    FIELD(int32_t, m_nFlags)
    FIELD(bool, m_bSequenceFinished)
    FIELD(float, m_flKillRate, 100) // weight that it loses a second while it fades out,
    FIELD(float, m_flKillDelay)     // and seconds until then
    FIELD(int32_t, m_nPriority)
    END_FIELDS

    enum Flags { ALLOCATED = 1, FADE_WHEN_FINISHED = 2, FADING_OUT = 4, MARKED = 8, JUST_RELEASED = 32 };
    bool IsActive() const { return m_nOrder != kFree; }
};

struct ChoreoInstanceData {
    FIELDS(ChoreoInstanceData)
    FIELD(CAnimationLayer[CAnimationLayer::kCount], m_AnimOverlay)
    END_FIELDS
};

class CChoreoUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CChoreoUpdateNode)
    END_FIELDS

    void PreUpdate(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    std::span<CAnimationLayer> GetLayers(CAnimUpdateContext& context) const;

private:
    CAnimInstanceRecord<ChoreoInstanceData> m_data;
};

// For the game, which moves the cycles itself. Layers that aren't active, or don't exist, answer 0 and stay as they
// are.
class CChoreoAnimNodeInstance final : public CAnimNodeInstanceBase, public IChoreoAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CChoreoAnimNodeInstance)
    END_FIELDS

    // Above all layers of the same or a lower priority. -1 when all layers are in use.
    int AddLayer(int sequence, int priority) override;
    void KillLayer(int layer, float killTime, float killDelay) override; // fades it out
    void RemoveLayer(int layer) override;
    bool IsLayerActive(int layer) const override { return Find(layer); }
    void SetLayerPriority(int layer, int priority) override;
    float GetLayerWeight(int layer) const override;
    void SetLayerWeight(int layer, float weight) override;
    bool IsLayerLooping(int layer) const override;
    void SetLayerLooping(int layer, bool looping) override;
    void SetLayerFlag8(int layer, bool set) override;
    float GetLayerCycle(int layer) const override;
    void SetLayerCycles(int layer, float cycle, float previousCycle) override;
    void SetLayerCycle(int layer, float cycle) override; // the previous one stays

private:
    std::span<CAnimationLayer> GetLayers() const;
    CAnimationLayer* Find(int layer) const; // null when it isn't active
};
