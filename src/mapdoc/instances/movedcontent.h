#pragma once
// A part of a map that stands elsewhere for a while. What nobody changes there comes back exactly as it was; moved and
// turned back alone, it would come back rounded.

#include "mapdoc/mapnode.h"

class CMovedContent {
public:
    explicit CMovedContent(const CMapNode& content); // which stands in its own place now
    CMapNode* GetContent() const { return g_pDataModel->GetElement<CMapNode>(m_hContent); } // null: it is gone
    void MoveTo(const Vector& origin, const QAngle& angles);                                // which is never recorded
    void Return() { MoveTo(m_Home.origin, m_Home.angles); }

private:
    // Those of a node and below it that moving may change. What was edited since isn't known: a member then has no
    // numbers, and an entity no keys.
    struct Numbers_t {
        std::vector<float> members;
        std::vector<std::pair<CUtlString, CUtlString>> keys;
    };
    using AllNumbers = std::unordered_map<DmElementHandle_t, Numbers_t>;
    struct Place_t {
        Vector origin;
        QAngle angles;
        AllNumbers numbers{};
    };
    static AllNumbers Capture(const CMapNode& content);
    static void Forget(AllNumbers& numbers, const AllNumbers& before, const AllNumbers& now);
    static void Restore(const AllNumbers& numbers);

    const DmElementHandle_t m_hContent;
    Place_t m_Home, m_Last; // where it was before the last move
    AllNumbers m_Present;   // since then
};
