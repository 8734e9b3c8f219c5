/*
 * The ids are hidden fields of the document, while creating and removing the parameters they name
 * is left to the overrides below.
 */
#pragma once
// Tells the graph how the ground below a character is tilted.

#include "animgraphdoclib/component.h"

class CSlopeComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CSlopeComponent)
    FIELD(float, m_flTraceDistance, 36, .label = "Trace Distance")
    FIELD(AnimParamID, m_slopeAngleID, {}, .hidden = true)
    FIELD(AnimParamID, m_slopeHeadingID, {}, .hidden = true)
    FIELD(AnimParamID, m_slopeAngleSideID, {}, .hidden = true)
    FIELD(AnimParamID, m_slopeAngleFrontID, {}, .hidden = true)
    FIELD(AnimParamID, m_slopeNormalID, {}, .hidden = true)
    FIELD(AnimParamID, m_slopeNormal_WorldSpaceID, {}, .hidden = true)
    END_FIELDS

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    void CreateOutputParameters() override;
    void RemoveOutputParameters() override;
    // Creates the outputs as well, so the ids are filled in when the component joins a document.
    void SetOwner(CAnimGraphDoc_DocumentContext* owner) override;
};
