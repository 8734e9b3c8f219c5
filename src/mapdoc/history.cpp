// Whose steps the user undoes.

#include "mapdoc/editoroptions.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/mapdoc.h"

CMapRootElement::CMapRootElement() : m_History(GetEditorOptions().m_General.m_nUndoLevels2) {}

void CMapDoc::Activate() {
    m_pEditScopes->TakeNewestMaps(); // else the next edit would begin with an old one
    s_pActive = this;
    UpdateActiveHistory();
}

void CMapDoc::UpdateActiveHistory() const {
    if (s_pActive != this) return;
    CMapRootElement* edited = GetActiveRootElement();
    CHistory* history = edited ? &edited->m_History : nullptr;
    if (history == g_pDataModel->GetActiveHistory()) return;
    g_pDataModel->SetActiveHistory(history);
    FireEvent(kActiveHistoryChanged, history);
}
