/*
 * Declares a node that blends items on a plane, the data it keeps for each running instance, and
 * the handle through which a tool steers it. The node's fields are settings shared by its const
 * methods, while what changes during play lies in Blend2DInstanceData and is reached through the
 * context. Items are named by their index in m_items, both in the active set and in the list of
 * children. The handle writes to the same instance data that the update reads.
 */
#pragma once
// Blends animations and children that lie on a plane, by how close a point is to each.

#include "animgraph/blendcycle.h"
#include "animgraph/movement/damping.h"
#include "animgraph/nodeinstance.h"
#include "animgraph/parameters/paramspans.h"
#include "animgraph/tags/tags.h"
#include "animgraph/valuesources.h"

struct BlendItem_t { // an animation, or a child
    // A sequence of -1 means that there is no animation. If a child is set, pose and motion come
    // from it and not from the sequence.
    FIELDS(BlendItem_t)
    FIELD(CUtlVector<TagSpan_t>, m_tags) // of the animation
    FIELD(CAnimUpdateNodeRef, m_pChild)
    FIELD(int32_t, m_hSequence, -1)
    FIELD(Vector2D, m_vPos)
    FIELD(float, m_flDuration)        // of the animation,
    FIELD(bool, m_bUseCustomDuration) // and of a child that doesn't say how long it takes
    END_FIELDS
};

// Both modes compare an item with the others and keep its smallest weight. They differ in the
// measure: straight distance on the plane, or change of speed and direction.
#define BLEND_2D_MODES(ROW)                                                                                            \
    ROW(Blend2DMode_General, 0, "General")                                                                             \
    ROW(Blend2DMode_Directional, 1, "Directional") /* how far an item lies from the middle is a speed */
ENUM(Blend2DMode, int32_t, BLEND_2D_MODES)

struct ActiveBlendItems_t {
    // Bounds the poses blended at one time. FindItems drops the lightest item when more would
    // count.
    static constexpr int kMaxCount = 6;
    // The two arrays run in parallel, and the first m_nCount slots are in use. The weights of a
    // set from FindItems add up to 1 unless it is empty, but for rounding.
    FIELDS(ActiveBlendItems_t)
    FIELD(int32_t[kMaxCount], m_Items)
    FIELD(float[kMaxCount], m_Weights)
    FIELD(int32_t, m_nCount)
    END_FIELDS

    std::span<const int> Items() const { return {m_Items, size_t(m_nCount)}; }
    bool Has(int item) const { return std::ranges::find(Items(), item) != Items().end(); }
};

struct Blend2DInstanceData {
    // m_vBlendInput is where the point is heading and m_dampedValue where it is now; without
    // damping or under manual control they meet at once. The active items are derived from the
    // latter, so they aren't networked. The networked X and Y repeat it for clients, which write
    // them back into it.
    FIELDS(Blend2DInstanceData)
    FIELD(Vector2D, m_dampedValue) // the point that counts
    FIELD(CBlendCycle, m_cycle)
    FIELD(Vector2D, m_vBlendInput)
    FIELD(ActiveBlendItems_t, m_activeItems)
    FIELD(bool, m_bInputOverride) // a tool sets point, rate and cycle
    FIELD(CAnimNetVar<float>, m_flBlendValueX)
    FIELD(CAnimNetVar<float>, m_flBlendValueY)
    FIELD(CAnimNetVar<float>, m_resetCycleValue)
    FIELD(CAnimNetVar<uint8_t>, m_resetCount)
    END_FIELDS
};

class CBlend2DUpdateNode : public CAnimUpdateNodeBase {
public:
    // The index of a child and the index of an item are different things: with items 1 and 3 as
    // children, m_nodeItemIndices holds 1 and 3, and child 1 is item 3. Events and tags of the
    // items come from their animations, while m_tags and m_paramSpans belong to the node and go by
    // its own cycle.
    FIELDS(CBlend2DUpdateNode)
    FIELD(CUtlVector<BlendItem_t>, m_items)
    FIELD(CUtlVector<TagSpan_t>, m_tags)
    FIELD(CParamSpanUpdater, m_paramSpans)
    FIELD(CUtlVector<int32_t>, m_nodeItemIndices) // the items that are children
    FIELD(CAnimInputDamping, m_damping)
    FIELD(AnimValueSource, m_blendSourceX, AnimValueSource::Parameter)
    FIELD(CAnimParamHandle, m_paramX)
    FIELD(AnimValueSource, m_blendSourceY, AnimValueSource::Parameter)
    FIELD(CAnimParamHandle, m_paramY)
    FIELD(Blend2DMode, m_eBlendMode)
    FIELD(float, m_playbackSpeed, 1)
    FIELD(bool, m_bLoop)
    FIELD(bool, m_bLockBlendOnReset)
    FIELD(bool, m_bLockWhenWaning)
    FIELD(bool, m_bAnimEventsAndTagsOnMostWeightedOnly)
    END_FIELDS

    int GetChildCount() const override { return m_nodeItemIndices.Count(); }
    const CAnimUpdateNodeRef& GetChild(int index) const override;
    // The index is that of a child, and one out of range counts as not active.
    bool IsChildActive(CAnimUpdateContext& context, int index) const override;
    bool IsChildOutgoing(CAnimUpdateContext&, int) const override { return false; }
    // Must run before Update and UpdatePose, which use the items, the step and the duration found
    // here.
    void PreUpdate(CAnimUpdateContext& context) const override;
    void Update(CAnimUpdateContext& context) const override;
    void UpdatePose(CAnimUpdateContext& context) const override;
    float GetCycle(CAnimUpdateContext& context) const override;
    float GetDuration(CAnimUpdateContext& context) const override;
    PositionAndYaw_t GetFullCycleMotion(CAnimUpdateContext& context) const override;
    // Takes progress, not the stored cycle, and -1 for the current one.
    PositionAndYaw_t GetMotionToCycleEnd(CAnimUpdateContext& context, float fromCycle) const override;
    bool IsFinished(CAnimUpdateContext& context) const override;
    float GetTimeRemaining(CAnimUpdateContext& context) const override;
    CRootMotion GetMovementInfo(CAnimUpdateContext& context) const override;
    void GetFootMotion(CAnimUpdateContext& context, const PositionAndYaw_t& root,
                       CFootMotionArray& feet) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    void Reset(CAnimUpdateContext& context, float startCycle) const override;
    void RestoreInstanceState(CAnimUpdateContext& context) const override;
    const AnimNodeInstanceKind& GetInstanceKind() const override;

    // The up to six items that count most at a point of the plane.
    ActiveBlendItems_t FindItems(const Vector2D& point) const;

private:
    // The handle needs m_data to find the instance data.
    friend class CBlend2DAnimNodeInstance;
    float GetGeneralWeight(const Vector2D& point, int item) const;
    float GetDirectionalWeight(const Vector2D& point, int item) const;
    Vector2D ReadInput(CAnimUpdateContext& context) const;
    void FollowInput(CAnimUpdateContext& context) const;
    void SnapToInput(CAnimUpdateContext& context) const;
    void UpdateBlendValues(CAnimUpdateContext& context) const;
    // Replaces the active set and resets children that come into it, so a child that leaves and
    // returns starts again at the node's progress.
    void UpdateItems(CAnimUpdateContext& context) const;
    float FindDuration(CAnimUpdateContext& context) const;
    void FireEventsAndTags(CAnimUpdateContext& context) const;
    void AdvanceOwnCycle(CAnimUpdateContext& context) const;
    void FollowCycle(CAnimUpdateContext& context) const;
    template <class AskChild, class AskSequence>
    CRootMotion BlendMotion(CAnimUpdateContext& context, AskChild askChild, AskSequence askSequence) const;

    CAnimInstanceRecord<Blend2DInstanceData> m_data;
};

// Lets a tool take the blend over. What it sets counts while it has manual control.
class CBlend2DAnimNodeInstance final : public CAnimNodeInstanceBase, public IBlend2DAnimNodeInstance {
public:
    using CAnimNodeInstanceBase::CAnimNodeInstanceBase;
    FIELDS(CBlend2DAnimNodeInstance)
    END_FIELDS

    bool IsManualControl() const override { return Data().m_bInputOverride; }
    // Switches the source of point and rate. The last values stay, so a tool takes over from where
    // the blend was heading.
    void SetManualControl(bool manual) override { Data().m_bInputOverride = manual; }
    // The target and the current value differ while damping is still closing the gap.
    Vector2D GetTargetBlendValue() const override { return Data().m_vBlendInput; }
    void SetTargetBlendValue(const Vector2D& value) override;
    Vector2D GetCurrentBlendValue() const override { return Data().m_dampedValue; }
    void SetCycle(float cycle) override;
    void SetPlaybackRate(float rate) override;
    const ActiveBlendItems_t& GetActiveItems() const override { return Data().m_activeItems; }

private:
    Blend2DInstanceData& Data() const;
};
