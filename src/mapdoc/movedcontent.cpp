/*
 * Moves a node with all below it and, on the way straight back, puts the earlier numbers in place
 * of computed ones. MoveTo captures the numbers before and after each move. On the next move,
 * those that still equal what was captured on arrival weren't edited and get their old values;
 * edited ones keep what the transform gave. In floats, 0.1 moved by 1000 and back would otherwise
 * come out as 0.0999756.
 */
#include "mapdoc/movedcontent.h"

#include "mapdoc/gamedatanode.h"
#include "mapdoc/memberattributes.h"

CMovedContent::CMovedContent(const CMapNode& content)
    : m_hContent(content.GetHandle()), m_Home{content.GetOrigin(), content.GetAngles()}, m_CameFrom(m_Home) {}

// Capture and Restore both walk by this, so the flat list of members has the same order in both.
template <class Visit> static void ForEachVector(CMapNode& node, const Visit& visit) {
    ForEachMember(node, [&](const FieldInfo& field, char* part) {
        if (field.property || GetDmMemberType(field) || field.type->kind != TypeKind::Floats) return;
        visit(std::span(reinterpret_cast<float*>(part + field.offset), field.type->count));
    });
}

std::vector<CMovedContent::Numbers_t> CMovedContent::Capture(const CMapNode& content) {
    CUtlVector<CMapNode*> nodes = content.GetAllChildren();
    nodes.push_back(const_cast<CMapNode*>(&content));
    std::vector<Numbers_t> all;
    for (CMapNode* node : nodes) {
        Numbers_t& numbers = all.emplace_back(Numbers_t{node->GetHandle(), {}, {}});
        ForEachVector(*node, [&](std::span<const float> vector) {
            numbers.members.insert(numbers.members.end(), vector.begin(), vector.end());
        });
        if (const auto* entity = ElementCast<CMapGameDataNode>(node)) numbers.keys = entity->GetPositionKeys();
    }
    return all;
}

void CMovedContent::Restore(const Numbers_t& there, const Numbers_t& now, const Numbers_t& back) {
    auto* node = g_pDataModel->GetElement<CMapNode>(there.node);
    // With another count of numbers the wrong vectors would be paired, so nothing is put back
    // then.
    if (!node || there.members.size() != now.members.size() || there.members.size() != back.members.size()) return;
    size_t i = 0;
    ForEachVector(*node, [&](std::span<float> vector) {
        const auto part = [&](const Numbers_t& numbers) {
            return std::span(numbers.members).subspan(i, vector.size());
        };
        // Whole vectors are compared: an edit of x alone leaves y and z as transformed, too.
        if (std::ranges::equal(part(there), part(now))) std::ranges::copy(part(back), vector.begin());
        i += vector.size();
    });
    // Keys go all or none: a single edited one leaves all as they are after the transform. Capture
    // fills keys only for a CMapGameDataNode, on which the cast below rests.
    if (there.keys != now.keys || there.keys == back.keys) return;
    for (const auto& [key, value] : back.keys)
        static_cast<CMapGameDataNode*>(node)->SetKeyValue(key.c_str(), value.c_str());
}

void CMovedContent::MoveTo(const Vector& origin, const QAngle& angles) {
    CMapNode* content = GetContent();
    if (!content || (content->GetOrigin() == origin && content->GetAngles() == angles)) return;
    const CDisableUndo disableUndo;
    const Place_t from{content->GetOrigin(), content->GetAngles()};
    std::vector<Numbers_t> now = Capture(*content);
    content->BeginTransform(1);
    content->SetOriginAndAngles(origin, angles);
    // Only the start of the last move counts. On a way from home to A to B and home again,
    // m_CameFrom is A at the end, so nothing is put back.
    if (origin == m_CameFrom.origin && angles == m_CameFrom.angles) {
        std::unordered_map<DmElementHandle_t, size_t> places;
        for (size_t i = 0; i < m_After.size(); ++i) places[m_After[i].node] = i;
        for (const Numbers_t& numbers : now)
            if (const auto found = places.find(numbers.node); found != places.end())
                Restore(m_After[found->second], numbers, m_Before[found->second]);
    }
    content->EndTransform();
    m_CameFrom = from;
    m_Before = std::move(now);
    m_After = Capture(*content);
}
