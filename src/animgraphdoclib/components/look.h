/*
 * Declares the component that publishes a character's look state as graph parameters, whose IDs it
 * keeps in its own fields.
 */
#pragma once
// Tells the graph what a character looks at.

#include "animgraphdoclib/component.h"

class CLookComponent final : public CAnimGraphDoc_Component {
public:
    // The IDs are hidden because CreateOutputParameters fills them in; they aren't for the user to
    // choose. Compile needs them to find the parameters again.
    FIELDS(CLookComponent)
    FIELD(bool, m_bNetworkLookTarget, true, .label = "Network Look Target")
    FIELD(AnimParamID, m_lookHeadingID, {}, .hidden = true)
    FIELD(AnimParamID, m_lookHeadingVelocityID, {}, .hidden = true)
    FIELD(AnimParamID, m_lookPitchID, {}, .hidden = true)
    FIELD(AnimParamID, m_lookDistanceID, {}, .hidden = true)
    FIELD(AnimParamID, m_lookDirectionID, {}, .hidden = true)
    FIELD(AnimParamID, m_lookTargetID, {}, .hidden = true)
    FIELD(AnimParamID, m_lookTargetWorldSpaceID, {}, .hidden = true)
    END_FIELDS

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    // Overwrites the stored IDs with those of the parameters it adds.
    void CreateOutputParameters() override;
    void RemoveOutputParameters() override;
    void SetOwner(CAnimGraphDoc_DocumentContext* owner) override;
};
