#pragma once
// Lets the game play an animation instead of the graph, and go back.

#include "animgraph/nodeinstance.h"
#include "animgraph/progress.h"
#include "animgraph/savedgames/networkedcycle.h"
#include "animgraph/tags/tags.h"
#include "modeldata/sequence.h"

struct CDirectPlaybackTagData {
    FIELDS(CDirectPlaybackTagData)
    FIELD(CUtlString, m_sequenceName) // in any letter case
    FIELD(CUtlVector<TagSpan_t>, m_tags)
    END_FIELDS
};

// The child is slot 0. The others hold the animations that were played last, so that one blends into the next.
struct PlaybackSlot_t {
    FIELDS(PlaybackSlot_t)
    FIELD(int32_t, m_hSequence, -1)
    FIELD(CNetworkedCycle, m_cycle)
    FIELD(float, m_flWeight)
    FIELD(float, m_flShownCycle) // not limited, in the last update: clients have received that of the next animation
    END_FIELDS
};

struct DirectPlaybackInstanceData {
    FIELDS(DirectPlaybackInstanceData)
    FIELD(Vector, m_vTargetPosition) // that the character reaches while the animation fades in
    FIELD(float, m_flTargetFacing)
    FIELD(AnimMoment_t, m_flInterpEndTime, -1)
    FIELD(int32_t, m_currentSequenceIndex)              // the slot that fades in or plays
    FIELD(CAnimNetVar<uint64_t>, m_currentSequenceData) // its animation; the lower half counts how often one was played
    FIELD(uint32_t, m_nShownCount)                      // of the last update
    FIELD(uint32_t, m_nChangeUpdateId, 0xffffffff)      // that shows another animation first
    FIELD(float, m_flFadeInTime, 0.2f)
    FIELD(float, m_flFadeOutTime, 0.2f)
    FIELD(CAnimProgress, m_blend)                     // since it was started, or stopped
    FIELD(CAnimNetVar<float>, m_flForcedCycle, -1.0f) // -1: it plays by itself
    FIELD(bool, m_bResetPending)                      // of the child
    FIELD(int32_t, m_nMovementMode)
    END_FIELDS
};

class CDirectPlaybackUpdateNode : public CUnaryUpdateNode {
public:
    FIELDS(CDirectPlaybackUpdateNode)
    FIELD(bool, m_bFinishEarly)   // listeners hear of the end when the animation begins to fade out
    FIELD(bool, m_bResetOnFinish) // the child starts anew
    FIELD(CUtlVector<CDirectPlaybackTagData>, m_allTags)
    END_FIELDS

    bool IsChildActive(CAnimUpdateContext& context, int index) const override;
    bool IsChildOutgoing(CAnimUpdateContext& context, int index) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;
    CUtlString DescribeState(CAnimUpdateContext& context) const override;

private:
    friend class CDirectPlaybackAnimNodeInstance;
    static constexpr int kSlotCount = 4, kFadingCount = 8;

    void Play(CAnimUpdateContext& context, int sequence) const; // -1 goes back to the child
    void StartFade(CAnimUpdateContext& context, int slot, float fadeTime) const;
    PlaybackSlot_t& ChooseSlot(CAnimUpdateContext& context) const; // that is seen least
    void ClearSlot(CAnimUpdateContext& context, PlaybackSlot_t& slot) const;
    PlaybackSlot_t* GetCurrentSlot(CAnimUpdateContext& context) const; // null while the child plays
    const ISequence& GetSequence(const CAnimUpdateContext& context, int sequence) const;
    int FindTagSet(const ISequence& sequence) const;
    void UpdateWeights(CAnimUpdateContext& context) const;
    void PlaySlot(CAnimUpdateContext& context, PlaybackSlot_t& slot, bool evaluateLogic) const;
    void ReportEnd(CAnimUpdateContext& context) const;
    bool IsMovingToTarget(CAnimUpdateContext& context) const;
    PositionAndYaw_t GetWayToTarget(CAnimUpdateContext& context) const; // from the character

    CAnimInstanceRecord<DirectPlaybackInstanceData> m_data;
    CAnimInstanceArray<PlaybackSlot_t> m_slots;
    CAnimInstanceArray<PlaybackSlot_t> m_fading; // still seen when their slots were needed
};

// For the game.
class CDirectPlaybackAnimNodeInstance final : public CAnimNodeInstanceBase, public IDirectPlaybackAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CDirectPlaybackAnimNodeInstance)
    END_FIELDS

    // With a target, the character gets there while the animation fades in.
    void PlaySequence(int sequence, const Vector& targetPosition, float targetFacing) override;
    void PlaySequence(int sequence) override { Node().Play(*m_pContext, sequence); }
    void StopSequence() override { PlaySequence(-1); }
    int GetCurrentSequence() const override; // -1: none plays
    float GetCycle() const override { return CAnimNodeInstanceBase::GetCycle(); }
    void SetLooping(bool looping) override;
    void SetMovementMode(int32_t mode) override { Data().m_nMovementMode = mode; } // 1: loops don't count as movement
    void SetForcedCycle(float cycle) override; // from 0 to 1, until the next animation
    void SetSequenceCycleZeroTime(float time) override;
    float GetSequenceCycleZeroTime() const override; // 0: none plays

private:
    const CDirectPlaybackUpdateNode& Node() const { return static_cast<const CDirectPlaybackUpdateNode&>(m_Node); }
    DirectPlaybackInstanceData& Data() const;
};
