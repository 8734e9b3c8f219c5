/*
 * Keeps six parameters for the tilt of the ground and connects them to the running component, all
 * by one table. Gaining an owner creates the parameters and stores their ids; Compile then looks
 * up a handle for each id and stores it in the updater. The trace distance is copied along with
 * the settings.
 */
#include "slope.h"

#include "animgraph/component.h"
#include "animgraph/components/slope.h"
#include "animgraphdoclib/attributes.h"
#include "outputs.h"

REFLECTED_CLASS(CSlopeComponent, CAnimGraphDoc_Component, .label = "Slope Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_slopecomponent.png",
                .reflect = ReflectLimitOne)

using Document = CSlopeComponent;
using Updater = CSlopeComponentUpdater;
// A new output needs a row here and the two members that it points to; creation, removal and
// compiling then follow from the table.
static constexpr ComponentOutput<Document, Updater> kOutputs[] = {
    {"Slope Angle", AnimParamType_t::ANIMPARAM_FLOAT, &Document::m_slopeAngleID, &Updater::m_hSlopeAngle},
    {"Slope Heading", AnimParamType_t::ANIMPARAM_FLOAT, &Document::m_slopeHeadingID, &Updater::m_hSlopeHeading},
    {"Slope Angle Sideways",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_slopeAngleSideID,
     &Updater::m_hSlopeAngleSide},
    {"Slope Angle Forward",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_slopeAngleFrontID,
     &Updater::m_hSlopeAngleFront},
    {"Slope Normal (Local Space)",
     AnimParamType_t::ANIMPARAM_VECTOR,
     &Document::m_slopeNormalID,
     &Updater::m_hSlopeNormal},
    {"Slope Normal (World Space)",
     AnimParamType_t::ANIMPARAM_VECTOR,
     &Document::m_slopeNormal_WorldSpaceID,
     &Updater::m_hSlopeNormal_WorldSpace},
};

void CSlopeComponent::CreateOutputParameters() {
    for (const auto& output : kOutputs) this->*output.id = AddOutputParameter(output.name, output.type);
}
void CSlopeComponent::RemoveOutputParameters() {
    for (const auto& output : kOutputs) RemoveOutputParameter(this->*output.id);
}
void CSlopeComponent::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    // The base learns of the owner before parameters are added to its document.
    CAnimGraphDoc_Component::SetOwner(owner);
    CreateOutputParameters();
}

CSmartPtr<CAnimComponentUpdater> CSlopeComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CSlopeComponentUpdater> updater(new CSlopeComponentUpdater);
    updater->m_name = "Slope Component";
    CopySettings(*this, *updater);
    CompileOutputs(*this, *updater, kOutputs, context);
    return updater;
}
