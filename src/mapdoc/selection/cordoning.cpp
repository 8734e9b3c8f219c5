#include "mapdoc/selection/cordoning.h"

CCordonMgr::CCordonMgr(CMapDoc& document)
    : m_Document(document), m_OnChanged(document.GetEventDispatcher(), kCordonChange, ListenerOfThis()),
      m_OnAdded(document.GetEventDispatcher(), kObjectAdded, ListenerOfThis()),
      m_OnRemoved(document.GetEventDispatcher(), kObjectRemoved, ListenerOfThis()),
      m_OnUnloaded(document.GetEventDispatcher(), kDocumentUnloaded,
                   {this, [](void* self, const void*) { static_cast<CCordonMgr*>(self)->m_Cordons.reset(); }}) {}

CCordonMgr& CMapDoc::GetCordons() const { return *GetService<CCordonMgr>(MapDocService::Cordons); }

std::unique_ptr<IMapDocService> CreateCordonMgr(CMapDoc& document) { return std::make_unique<CCordonMgr>(document); }

ToolEventListener CCordonMgr::ListenerOfThis() {
    return {this, [](void* self, const void* node) {
                static_cast<CCordonMgr*>(self)->OnCordonsChanged(static_cast<const CMapNode*>(node));
            }};
}

bool CCordonMgr::IsOn() const {
    const CMapRootElement* root = m_Document.GetRootElement();
    return root && root->m_bIsCordoning;
}

void CCordonMgr::SetOn(bool on) {
    CMapRootElement* root = m_Document.GetRootElement();
    if (!root || IsOn() == on) return;
    const CUndoScope undo("Cordoning");
    root->m_bIsCordoning = on;
    m_Cordons.reset();
    m_Document.QueueVisibilityRefresh(nullptr);
}

void CCordonMgr::OnCordonsChanged(const CMapNode* changed) {
    const bool hasCordon =
        ElementCast<CMapCordon>(const_cast<CMapNode*>(changed)) || !changed->GetAllChildrenOfType<CMapCordon>().empty();
    if (!hasCordon) return;
    m_Cordons.reset();
    if (IsOn()) m_Document.QueueVisibilityRefresh(nullptr);
}

// Groups are as visible as what they hold.
bool CCordonMgr::IsNodeShown(const CMapNode& node) const {
    if (!IsOn() || node.IsWorld() || node.IsGroup()) return true;
    if (!m_Cordons) m_Cordons = GetActiveCordons(m_Document);
    return IsInsideCordons(const_cast<CMapNode&>(node), *m_Cordons);
}
