/*
 * Splits the data in three: the updater holds the settings, the instance data each character's
 * weights and pose control, and the component instance offers both to the game. Bodies are
 * numbered alike throughout: an index means the same body in m_boneIndices, in a weight list and
 * in the blended weights.
 */
#pragma once
// The component that tells the game's physics how much of a character's body it has.

#include "animgraph/component.h"
#include "animgraph/nodes/ragdoll.h"
#include "animgraph/pose.h"

// A node chooses one by its index. A list shorter than the number of bodies adds nothing to the
// rest.
struct WeightList {
    FIELDS(WeightList)
    FIELD(CUtlString, m_name)
    FIELD(CUtlVector<float>, m_weights) // of each body
    END_FIELDS
};

// The choice outlasts an update in which no node makes one.
struct RagdollInstanceData {
    FIELDS(RagdollInstanceData)
    FIELD(RagdollPoseControl, m_ePoseControl)
    END_FIELDS
};

class CRagdollComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CRagdollComponentUpdater)
    FIELD(CUtlVector<CAnimNodePath>, m_ragdollNodePaths)
    FIELD(CUtlVector<int32_t>, m_boneIndices) // of each body
    FIELD(CUtlVector<CUtlString>, m_boneNames)
    FIELD(CUtlVector<WeightList>, m_weightLists)
    FIELD(float, m_flSpringFrequencyMin)
    FIELD(float, m_flSpringFrequencyMax, 15)
    END_FIELDS

    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    // Overwrites the weights in place, so a span from GetWeights shows the new values afterwards.
    void PostUpdate(CAnimUpdateContext& context) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;

    int FindWeightListIndex(const CUtlString& name) const; // -1 when there is none
    // A view into the instance data, not a copy.
    std::span<float> GetWeights(CAnimUpdateContext& context) const;
    RagdollPoseControl GetPoseControl(CAnimUpdateContext& context) const;

private:
    CAnimInstanceArray<float> m_weights;
    CAnimInstanceRecord<RagdollInstanceData> m_data;
};

// The weight of one body, for the graph's editor.
class CWeightPreview : public Reflection::Object {
public:
    FIELDS(CWeightPreview)
    READ_ONLY_PROP(float, "weight", GetWeight, .min = 0, .max = 1, .published = "weight")
    END_FIELDS
    const CUtlString& GetName() const { return m_name; }
    // 0 as long as no weight is bound to it.
    float GetWeight() const { return m_pWeight ? *m_pWeight : 0; }

    CUtlString m_name;
    const float* m_pWeight = nullptr; // in the instance data
};

// Asks the updater and the instance data on each call. Of its own it keeps only the previews, with
// their names and pointers.
class CRagdollComponentInstance final : public CAnimComponentInstance, public IRagdollComponentInstance {
public:
    CRagdollComponentInstance(const CRagdollComponentUpdater& updater, CAnimUpdateContext& context);
    FIELDS(CRagdollComponentInstance)
    READ_ONLY_PROP(float, "frequencyMin", GetSpringFrequencyMin, .label = "Spring Frequency Min",
                   .published = "frequencyMin")
    READ_ONLY_PROP(float, "frequencyMax", GetSpringFrequencyMax, .label = "Spring Frequency Max",
                   .published = "frequencyMax")
    FIELD(CUtlVector<CWeightPreview>, m_weightPreviews, {}, .published = "Weights")
    END_FIELDS

    int GetWeightCount() const override { return Updater().m_boneIndices.Count(); }
    std::span<const float> GetWeights() const override { return Updater().GetWeights(*m_pContext); }
    // The body must be in 0 to GetWeightCount() - 1.
    int GetBoneIndex(int body) const override { return Updater().m_boneIndices[body]; }
    float GetSpringFrequencyMin() const override { return Updater().m_flSpringFrequencyMin; }
    float GetSpringFrequencyMax() const override { return Updater().m_flSpringFrequencyMax; }
    RagdollPoseControl GetPoseControl() const override { return Updater().GetPoseControl(*m_pContext); }
    // The pose that physics has made of the one of that time. False when that isn't remembered.
    bool UpdatePoseHistory(float time, const CAnimPose& pose, const CTransform& transform) override;

private:
    // The cast holds because the constructor takes no other kind of updater.
    const CRagdollComponentUpdater& Updater() const { return static_cast<const CRagdollComponentUpdater&>(m_Updater); }
};
