#pragma once
// How much of a character's body the game's physics has. Ragdoll nodes choose one of the weight lists.

#include "animgraphdoclib/component.h"

struct CRigidBodyWeight {
    FIELDS(CRigidBodyWeight)
    FIELD(CUtlString, m_name) // of the body
    FIELD(float, m_flWeight, 0, .max = 1, .published = "weight")
    END_FIELDS
    const CUtlString& GetName() const { return m_name; }
};

class CAnimGraphDoc_RigidBodyWeightList : public Reflection::Object {
public:
    FIELDS(CAnimGraphDoc_RigidBodyWeightList)
    FIELD(CUtlString, m_name, "Unnamed")
    FIELD(CUtlVector<CRigidBodyWeight>, m_weights, {}, .label = "Weights", .published = "weights",
          .metadata = {{"MPropertyAutoExpandSelf"}}) // one for each body of the model, in its order
    END_FIELDS
    const CUtlString& GetName() const { return m_name; }
    void SetName(const CUtlString& name) { m_name = name; }
};

class CRagdollComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CRagdollComponent)
    FIELD(CUtlVector<CAnimGraphDoc_RigidBodyWeightList>, m_weightLists, {}, .label = "Weight Lists",
          .published = "weightLists", .metadata = {{"MPropertyAutoExpandSelf"}})
    FIELD(float, m_flSpringFrequencyMin, 0, .label = "Spring Frequency Min", .max = 15, .published = "frequencyMin")
    FIELD(float, m_flSpringFrequencyMax, 15, .label = "Spring Frequency Max", .max = 15, .published = "frequencyMax")
    END_FIELDS
    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
};
