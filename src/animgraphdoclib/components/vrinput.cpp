/*
 * Offers nine float parameters to the graph, five for finger curl and four for finger splay. One
 * table drives it all: a row ties a parameter's name and type to the member that keeps its id in
 * the document and to the matching member of the updater. Creating, removing and compiling the
 * outputs loop over or pass on that table.
 */
#include "animgraphdoclib/components/vrinput.h"

#include "animgraph/vrinput.h"
#include "animgraphdoclib/attributes.h"
#include "outputs.h"

REFLECTED_CLASS(CVRInputComponent, CAnimGraphDoc_Component, .label = "VR Input Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_vrinputcomponent.png",
                .reflect = ReflectLimitOne)

using Document = CVRInputComponent;
using Updater = CVRInputComponentUpdater;
// A new output needs a field in both classes and a row here; a field without a row would never get
// a parameter. Parameters are created in the order of the rows.
static constexpr ComponentOutput<Document, Updater> kOutputs[] = {
    {"Finger Curl - Thumb",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerCurl_Thumb,
     &Updater::m_FingerCurl_Thumb},
    {"Finger Curl - Index",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerCurl_Index,
     &Updater::m_FingerCurl_Index},
    {"Finger Curl - Middle",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerCurl_Middle,
     &Updater::m_FingerCurl_Middle},
    {"Finger Curl - Ring", AnimParamType_t::ANIMPARAM_FLOAT, &Document::m_FingerCurl_Ring, &Updater::m_FingerCurl_Ring},
    {"Finger Curl - Pinky",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerCurl_Pinky,
     &Updater::m_FingerCurl_Pinky},
    {"Finger Splay - Thumb:Index",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerSplay_Thumb_Index,
     &Updater::m_FingerSplay_Thumb_Index},
    {"Finger Splay - Index:Middle",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerSplay_Index_Middle,
     &Updater::m_FingerSplay_Index_Middle},
    {"Finger Splay - Middle:Ring",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerSplay_Middle_Ring,
     &Updater::m_FingerSplay_Middle_Ring},
    {"Finger Splay - Ring:Pinky",
     AnimParamType_t::ANIMPARAM_FLOAT,
     &Document::m_FingerSplay_Ring_Pinky,
     &Updater::m_FingerSplay_Ring_Pinky},
};

void CVRInputComponent::CreateOutputParameters() {
    // The id that comes back is stored through the row's member pointer, because removal and
    // compiling find the parameter by it later.
    for (const auto& output : kOutputs) this->*output.id = AddOutputParameter(output.name, output.type);
}
void CVRInputComponent::RemoveOutputParameters() {
    for (const auto& output : kOutputs) RemoveOutputParameter(this->*output.id);
}

// The document's component stays unchanged; the result is a new updater, to which CompileOutputs
// is given the pairs of members from kOutputs.
CSmartPtr<CAnimComponentUpdater> CVRInputComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CVRInputComponentUpdater> updater(new CVRInputComponentUpdater);
    updater->m_name = "VR Component";
    CompileOutputs(*this, *updater, kOutputs, context);
    return updater;
}
