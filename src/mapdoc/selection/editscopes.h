#pragma once
// The instances and prefabs that the user has opened, one inside the other. What is outside of the innermost can't be
// selected meanwhile.

#include "mapdoc/instance.h"

inline constexpr ToolEventID kActiveEditScopeChanged("EventActiveEditScopeChanged_t"); // the CMapEditScopes
inline constexpr ToolEventID kActiveRootChanged("EventActiveMapRootElementChanged_t"); // when another map is edited

class CMapEditScopes {
public:
    explicit CMapEditScopes(CMapDoc& document); // which must live longer
    ~CMapEditScopes();
    CMapEditScopes(const CMapEditScopes&) = delete;

    CMapInstancePath GetScopes() const;      // the outermost first
    CMapInstance* GetActiveInstance() const; // the innermost; null when none is open
    CMapRootElement* GetActiveRoot() const;  // of the map that is edited
    // Closes those that aren't among them, and opens the others. One that can't be opened ends the list. Is undone as
    // any other change. What was hidden quickly in a map that is left is shown again.
    void SetScopes(const CMapInstancePath& scopes);

private:
    friend class CUndoEditScopes;
    void MarkNodes(const CMapNode* leaving = nullptr);
    void Apply(std::vector<DmElementHandle_t> scopes);

    CMapDoc& m_Document;
    std::vector<DmElementHandle_t> m_Scopes;
    const std::shared_ptr<CMapEditScopes*> m_pSelf; // for undo; null once it is gone
    const CToolEventRegistration m_OnAdded, m_OnRemoved, m_OnUnloaded;
};
