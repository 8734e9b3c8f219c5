/*
 * Declares the slope component: a record for each instance, the updater that reads it and the
 * instance that the game talks to. The instance has no slope of its own but reaches the record
 * through the updater and its context. The trace distance is merely handed to the game, as nothing
 * here casts a trace.
 */
#pragma once
// The component that knows how the ground below a character is tilted. The game measures it.

#include "animgraph/component.h"

// It starts as level ground, so the angles come out as 0 until the game sets a normal.
struct SlopeData_t {
    FIELDS(SlopeData_t)
    FIELD(Vector, m_vSlopeNormal, Vector(0, 0, 1)) // in the world
    END_FIELDS
};

class CSlopeComponentUpdater : public CAnimComponentUpdater {
public:
    FIELDS(CSlopeComponentUpdater)
    FIELD(float, m_flTraceDistance, 36) // how deep the game looks for the ground
    FIELD(CAnimParamHandle, m_hSlopeAngle)
    FIELD(CAnimParamHandle, m_hSlopeAngleFront)
    FIELD(CAnimParamHandle, m_hSlopeAngleSide)
    FIELD(CAnimParamHandle, m_hSlopeHeading)
    FIELD(CAnimParamHandle, m_hSlopeNormal)
    FIELD(CAnimParamHandle, m_hSlopeNormal_WorldSpace)
    END_FIELDS

    CSmartPtr<CAnimComponentInstance> CreateInstance(CAnimUpdateContext& context) const override;
    void PreUpdate(CAnimUpdateContext& context) const override;
    bool GetFloatValue(CAnimUpdateContext& context, AnimValueSource source, float& value) const override;
    bool GetVectorValue(CAnimUpdateContext& context, AnimVectorSource source, Vector& value) const override;
    void AllocateInstanceData(CAnimInstanceDataBuilder& builder) override;
    Vector& GetSlopeNormal(CAnimUpdateContext& context) const;

private:
    // Filled by AllocateInstanceData, which has to run before GetSlopeNormal can find the record.
    CAnimInstanceRecord<SlopeData_t> m_data;
};

class CSlopeComponentInstance final : public CAnimComponentInstance, public ISlopeComponentInstance {
public:
    CSlopeComponentInstance(const CSlopeComponentUpdater& updater, CAnimUpdateContext& context)
        : CAnimComponentInstance(updater, context) {}
    // Both properties are views of the one normal: setting either reads the other back from it
    // first.
    FIELDS(CSlopeComponentInstance)
    PROP(float, "Slope Direction (World)", GetDirection, SetDirection, .min = -180, .max = 180,
         .published = "Slope Direction (World)")
    PROP(float, "Slope Angle (World)", GetAngle, SetAngle, .min = 0, .max = 89, .published = "Slope Angle (World)")
    END_FIELDS

    Vector GetSlopeNormal() const override { return Updater().GetSlopeNormal(*m_pContext); }
    void SetSlopeNormal(const Vector& normal) override; // of any length; ignores what isn't finite
    float GetTraceDistance() const override { return Updater().m_flTraceDistance; }

    float GetDirection() const;
    void SetDirection(float direction);
    float GetAngle() const;
    void SetAngle(float angle);

private:
    // The cast holds because the constructor takes no other type of updater.
    const CSlopeComponentUpdater& Updater() const { return static_cast<const CSlopeComponentUpdater&>(m_Updater); }
};
