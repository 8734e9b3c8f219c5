// Whose steps the user undoes.

#include "mapdoc/editoroptions.h"
#include "mapdoc/mapdoc.h"

CMapRootElement::CMapRootElement() : m_History(GetEditorOptions().m_General.m_nUndoLevels2) {}

void CMapDoc::Activate() {
    s_pActive = this;
    UpdateActiveHistory();
}

void CMapDoc::SetEditedRoot(const CMapRootElement* root) {
    m_hEditedRoot = root ? root->GetHandle() : DmElementHandle_t();
    UpdateActiveHistory();
}

void CMapDoc::UpdateActiveHistory() const {
    if (s_pActive != this) return;
    CMapRootElement* edited = g_pDataModel->GetElement<CMapRootElement>(m_hEditedRoot);
    if (!edited) edited = m_pRoot;
    CHistory* history = edited ? &edited->m_History : nullptr;
    if (history == g_pDataModel->GetActiveHistory()) return;
    g_pDataModel->SetActiveHistory(history);
    FireEvent(kActiveHistoryChanged, history);
}
