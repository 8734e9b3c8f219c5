/*
 * Keeps the chain of things opened for editing, outermost first, and tells the document when it
 * changes. SetScopes closes and opens scopes, records the step for undo and passes the handles to
 * Apply, which stores them and calls TellChanges. Undo goes to Apply directly. Readers go through
 * GetScopes, which checks the handles anew each time.
 */
#include "mapdoc/editscopes.h"

#include "datamodel/undoexchange.h"
CEditScopeStack::CEditScopeStack(CMapDoc& document)
    : m_Document(document), m_pSelf(std::make_shared<CEditScopeStack*>(this)) {}

// Undo steps can outlive this object. They share m_pSelf and find null there afterwards.
CEditScopeStack::~CEditScopeStack() { *m_pSelf = nullptr; }

std::vector<IMapEditScope*> CEditScopeStack::GetScopes() const {
    std::vector<IMapEditScope*> scopes;
    for (const DmElementHandle_t handle : m_Scopes) {
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        // What lies inside a scope that is gone can't be edited either, so the chain ends here.
        // The handles remain stored.
        if (!node || !node->GetMapDoc() || !node->GetEditScope()) break;
        scopes.push_back(node->GetEditScope());
    }
    return scopes;
}

IMapEditScope* CEditScopeStack::GetInnermost() const {
    const std::vector<IMapEditScope*> scopes = GetScopes();
    return scopes.empty() ? nullptr : scopes.back();
}

CMapInstancePath CEditScopeStack::GetActivePath() const {
    CMapInstancePath path;
    for (IMapEditScope* scope : GetScopes())
        if (auto* instance = ElementCast<CMapInstance>(&scope->GetScopeNode())) path.push_back(instance);
    return path;
}

CMapInstance* CEditScopeStack::GetActiveInstance() const {
    const CMapInstancePath path = GetActivePath();
    return path.empty() ? nullptr : path.back();
}

CMapNode* CEditScopeStack::GetEditedContent() const {
    const IMapEditScope* scope = GetInnermost();
    return scope ? scope->GetScopeContent() : m_Document.GetWorld();
}

void CEditScopeStack::Forget() {
    m_Scopes.clear();
    m_Told.clear();
    m_pToldInstance = nullptr;
    m_pToldRoot = nullptr;
}

void CEditScopeStack::TellChanges() {
    std::vector<IMapEditScope*> scopes = GetScopes();
    // Compares with what was told last, so repeated calls cost no events.
    if (scopes == m_Told) return;
    m_Told = std::move(scopes);
    m_Document.UpdateAllVisibility();
    m_Document.UpdateActiveHistory();
    CMapInstance* instance = GetActiveInstance();
    const EventActiveInstanceChanged_t change{std::exchange(m_pToldInstance, instance), instance};
    if (change.previous != change.active) m_Document.FireEvent(kActiveInstanceChanged, &change);
    m_Document.FireEvent(kActiveEditScopeChanged, this);
    CMapRootElement* root = m_Document.GetActiveRootElement();
    if (std::exchange(m_pToldRoot, root) != root) m_Document.FireEvent(kActiveRootChanged, root);
}

void CEditScopeStack::Apply(std::vector<DmElementHandle_t> scopes) {
    // Before the first change, the document's own root counts as the one already told.
    if (!m_pToldRoot) m_pToldRoot = m_Document.GetRootElement();
    m_Scopes = std::move(scopes);
    TellChanges();
}

void CEditScopeStack::SetScopes(const std::vector<IMapEditScope*>& wanted) {
    const std::vector<IMapEditScope*> old = GetScopes();
    if (wanted == old) return;
    const EventStatusBarPrompt_t closeAll{"Deactivate all instances", 0};
    const CUndoScope undo(wanted.empty() ? closeAll.text : "Edit Scope");
    if (g_pDataModel->IsUndoEnabled())
        // The instances are opened and closed by their own part of the step.
        g_pDataModel->AddUndoElement(
            std::make_unique<CUndoExchange>("CUndoEditScopes", [self = m_pSelf, state = m_Scopes]() mutable {
                // Swapping the two states makes the same element serve undo and redo.
                if (CEditScopeStack* scopes = *self) scopes->Apply(std::exchange(state, scopes->m_Scopes));
            }));
    // Inner scopes close before those around them, and services hear of it while the scope is
    // still open.
    for (auto scope = old.rbegin(); scope != old.rend(); ++scope)
        if (!std::ranges::count(wanted, *scope)) {
            for (const auto& service : m_Document.m_Services)
                if (service) service->OnEditScopeClosing(**scope);
            (*scope)->SetOpen(false);
        }
    std::vector<DmElementHandle_t> scopes;
    for (IMapEditScope* scope : wanted) {
        scope->SetOpen(true);
        // If the second of three won't open, only the first stays active.
        if (!scope->IsOpen()) break;
        scopes.push_back(scope->GetScopeNode().GetHandle());
    }
    // Comes after the undo element, which has to capture the old handles.
    Apply(std::move(scopes));
    if (wanted.empty()) m_Document.FireEvent(kStatusBarPrompt, &closeAll);
}
