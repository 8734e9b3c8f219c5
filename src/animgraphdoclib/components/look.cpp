/*
 * Creates the parameters by which the component tells the graph where a character looks, and
 * connects them to the updater. One table drives it: creating stores the new IDs in the members
 * that the table names, removing reads them from there, and compiling passes the table on with the
 * document and the updater. The parameters are created when the component gets its owner.
 */
#include "look.h"

#include "animgraph/look.h"
#include "animgraphdoclib/attributes.h"
#include "outputs.h"

REFLECTED_CLASS(CLookComponent, CAnimGraphDoc_Component, .label = "Look Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_lookcomponent.png",
                .reflect = ReflectLimitOne)

using Document = CLookComponent;
using Updater = CLookComponentUpdater;
// Each row joins a parameter's name and type to the member that keeps its ID and to the updater's
// handle for it. A new output needs both members and a row here; the loops below then pick it up.
static constexpr ComponentOutput<Document, Updater> kOutputs[] = {
    {"Look Heading", AnimParamType_t::ANIMPARAM_FLOAT, &Document::m_lookHeadingID, &Updater::m_hLookHeading},
    {"Look Heading Velocity",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_lookHeadingVelocityID,
     &Updater::m_hLookHeadingVelocity},
    {"Look Pitch", AnimParamType_t::ANIMPARAM_FLOAT, &Document::m_lookPitchID, &Updater::m_hLookPitch},
    {"Look Distance", AnimParamType_t::ANIMPARAM_FLOAT, &Document::m_lookDistanceID, &Updater::m_hLookDistance},
    {"Look Direction", AnimParamType_t::ANIMPARAM_VECTOR, &Document::m_lookDirectionID, &Updater::m_hLookDirection},
    {"Look Target", AnimParamType_t::ANIMPARAM_VECTOR, &Document::m_lookTargetID, &Updater::m_hLookTarget},
    {"Look Target (World Space)",
     AnimParamType_t::ANIMPARAM_VECTOR,
     &Document::m_lookTargetWorldSpaceID,
     &Updater::m_hLookTargetWorldSpace},
};

void CLookComponent::CreateOutputParameters() {
    for (const auto& output : kOutputs) this->*output.id = AddOutputParameter(output.name, output.type);
}
void CLookComponent::RemoveOutputParameters() {
    for (const auto& output : kOutputs) RemoveOutputParameter(this->*output.id);
}
void CLookComponent::SetOwner(CAnimGraphDoc_DocumentContext* owner) {
    // The base class goes first, so that the owner is set by the time parameters are added to it.
    CAnimGraphDoc_Component::SetOwner(owner);
    CreateOutputParameters();
}

CSmartPtr<CAnimComponentUpdater> CLookComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CLookComponentUpdater> updater(new CLookComponentUpdater);
    updater->m_name = "Look Component";
    CopySettings(*this, *updater);
    CompileOutputs(*this, *updater, kOutputs, context);
    return updater;
}
