#pragma once
// What the user has opened to edit it in place, one inside the other: instances, prefabs and their like. What is
// outside of the innermost can't be selected meanwhile.

#include "mapdoc/instances/instance.h"

inline constexpr ToolEventID kActiveEditScopeChanged("EventActiveEditScopeChanged_t"); // the CEditScopeStack
struct EventActiveInstanceChanged_t {
    CMapInstance *previous, *active; // null: none
};
inline constexpr ToolEventID kActiveInstanceChanged("EventActiveInstanceChanged_t");
inline constexpr ToolEventID kActiveRootChanged("EventActiveMapRootElementChanged_t"); // the CMapRootElement

class CEditScopeStack {
public:
    explicit CEditScopeStack(CMapDoc& document);
    ~CEditScopeStack();
    CEditScopeStack(const CEditScopeStack&) = delete;

    std::vector<IMapEditScope*> GetScopes() const; // the outermost first
    IMapEditScope* GetInnermost() const;           // null: nothing is open
    CMapInstancePath GetActivePath() const;        // the instances among them
    CMapInstance* GetActiveInstance() const;       // the innermost of these; null: there is none
    // What is edited is below this node, and new nodes go there. Null while no map is open.
    CMapNode* GetEditedContent() const;
    // Closes those that aren't among them, and opens the others. One that can't be opened ends the list. Is undone as
    // any other change, unless it leads to a map with steps of its own.
    void SetScopes(const std::vector<IMapEditScope*>& scopes);
    // The document's own, and those of open prefabs, which would stay as they are. What was open is open again.
    void TakeNewestMaps();
    // What is open there or shows something there, before the node goes: undo would else bring content back where it
    // was edited, not where it lies.
    void CloseBelow(const CMapNode& node);

private:
    friend class CMapDoc;
    void Apply(std::vector<DmElementHandle_t> wanted);
    void Open(const std::vector<int>& ids); // of the wanted ones. Those that are gone are found by them
    void TellChanges();                     // also of what has left the map, or has come back
    void Forget();                          // the map is closed
    void Remember(); // a newer map comes: what is open now is open again when the user turns to the document

    CMapDoc& m_Document;
    std::vector<DmElementHandle_t> m_Scopes; // some may be out of the map until undo brings them back
    std::vector<int> m_Remembered;           // the numbers of their nodes
    std::vector<IMapEditScope*> m_Told;      // only to compare
    CMapInstance* m_pToldInstance = nullptr;
    CMapRootElement* m_pToldRoot = nullptr;
    const std::shared_ptr<CEditScopeStack*> m_pSelf; // for undo; null once it is gone
};
