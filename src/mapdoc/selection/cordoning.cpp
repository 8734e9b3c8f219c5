#include "mapdoc/selection/cordoning.h"

CCordonMgr::CCordonMgr(CMapDoc& document)
    : m_Document(document), m_OnChanged(document.GetEventDispatcher(), kCordonChange,
                                        {this,
                                         [](void* self, const void*) {
                                             auto& manager = *static_cast<CCordonMgr*>(self);
                                             manager.m_Cordons.reset();
                                             if (manager.IsOn()) manager.m_Document.QueueVisibilityRefresh(nullptr);
                                         }}),
      m_OnUnloaded(document.GetEventDispatcher(), kDocumentUnloaded,
                   {this, [](void* self, const void*) { static_cast<CCordonMgr*>(self)->m_Cordons.reset(); }}) {}

CCordonMgr& CMapDoc::GetCordons() const { return *GetService<CCordonMgr>(MapDocService::Cordons); }

std::unique_ptr<IMapDocService> CreateCordonMgr(CMapDoc& document) { return std::make_unique<CCordonMgr>(document); }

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

// Groups are as visible as what they hold.
bool CCordonMgr::IsNodeShown(const CMapNode& node) const {
    if (!IsOn() || node.IsWorld() || node.IsGroup()) return true;
    if (!m_Cordons) m_Cordons = GetActiveCordons(m_Document);
    return IsInsideCordons(const_cast<CMapNode&>(node), *m_Cordons);
}
