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
    struct Place_t {
        Vector origin;
        QAngle angles;
    };
    // Those of a node and below it that moving may change.
    struct Numbers_t {
        DmElementHandle_t node;
        std::vector<float> members;
        std::vector<std::pair<CUtlString, CUtlString>> keys; // of an entity
    };
    static std::vector<Numbers_t> Capture(const CMapNode& content);
    static void Restore(const Numbers_t& there, const Numbers_t& now, const Numbers_t& back);

    const DmElementHandle_t m_hContent;
    const Place_t m_Home;
    Place_t m_CameFrom; // with the last move
    std::vector<Numbers_t> m_Before, m_After;
};
