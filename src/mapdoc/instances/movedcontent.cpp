/*
 * Moves a part of a map to another place and back without adding up rounding errors. Before a move
 * it captures the vectors and position keys of the content and of the nodes below it; on arrival
 * at the home or the last place, these are written over the transformed ones. What differs between
 * the end of one move and the start of the next was edited in between, so it is forgotten instead
 * of restored.
 */
#include "mapdoc/instances/movedcontent.h"

#include "mapdoc/gamedata/gamedatanode.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/memberattributes.h"

// The later members are copied from m_Home, so it has to stay declared before them.
CMovedContent::CMovedContent(const CMapNode& content)
    : m_hContent(content.GetHandle()), m_Home{content.GetOrigin(), content.GetAngles(), Capture(content)},
      m_Last(m_Home), m_Present(m_Home.numbers) {}

// Capture lays the floats end to end and Restore takes them off again by position, so both have to
// walk the members in this one order.
template <class Visit> static void ForEachVector(CMapNode& node, const Visit& visit) {
    ForEachMember(node, [&](const FieldInfo& field, char* part) {
        if (field.property || GetDmMemberType(field) || field.type->kind != TypeKind::Floats) return;
        visit(std::span(reinterpret_cast<float*>(part + field.offset), field.type->count));
    });
}

CMovedContent::AllNumbers CMovedContent::Capture(const CMapNode& content) {
    CUtlVector<CMapNode*> nodes = content.GetAllChildren(MAPWALK_SKIP_INSTANCE_TARGETS); // which stay where they are
    nodes.push_back(const_cast<CMapNode*>(&content));
    AllNumbers all;
    for (CMapNode* node : nodes) {
        Numbers_t& numbers = all[node->GetHandle()];
        ForEachVector(*node, [&](std::span<const float> vector) {
            numbers.members.insert(numbers.members.end(), vector.begin(), vector.end());
        });
        if (const auto* entity = ElementCast<CMapGameDataNode>(node)) numbers.keys = entity->GetPositionKeys();
    }
    return all;
}

void CMovedContent::Forget(AllNumbers& numbers, const AllNumbers& before, const AllNumbers& now) {
    for (auto& [handle, known] : numbers) {
        const auto old = before.find(handle), present = now.find(handle);
        if (old == before.end() || present == now.end()) {
            known = {};
            continue;
        }
        // If a move left x at 110 and it is now 115, it was edited, and the home x of 10 becomes
        // NAN.
        for (size_t i = 0; i < known.members.size(); ++i)
            if (old->second.members[i] != present->second.members[i]) known.members[i] = NAN;
        if (old->second.keys != present->second.keys) known.keys.clear();
    }
}

void CMovedContent::Restore(const AllNumbers& numbers) {
    for (const auto& [handle, known] : numbers) {
        auto* node = g_pDataModel->GetElement<CMapNode>(handle);
        if (!node || known.members.empty()) continue;
        const float* next = known.members.data();
        ForEachVector(*node, [&](std::span<float> vector) {
            const std::span part(next, vector.size());
            // One edited number leaves the whole vector as the transform made it, since a mix of
            // old and new coordinates would fit neither place.
            if (std::ranges::none_of(part, [](float number) { return std::isnan(number); }))
                std::ranges::copy(part, vector.begin());
            next += vector.size();
        });
        for (const auto& [key, value] : known.keys)
            SetOwnKey(*static_cast<CMapGameDataNode*>(node), key.c_str(), value.c_str());
    }
}

void CMovedContent::MoveTo(const Vector& origin, const QAngle& angles) {
    CMapNode* content = GetContent();
    if (!content || (content->GetOrigin() == origin && content->GetAngles() == angles)) return;
    const CDisableUndo disableUndo;
    Place_t left{content->GetOrigin(), content->GetAngles(), Capture(*content)};
    Forget(m_Home.numbers, m_Present, left.numbers);
    Forget(m_Last.numbers, m_Present, left.numbers);
    // Edits made at home belong to the home state, so everything is known again.
    if (left.origin == m_Home.origin && left.angles == m_Home.angles) m_Home = left;
    content->BeginTransform(CMapNode::MOVED_BY_EDITOR);
    content->SetOriginAndAngles(origin, angles);
    // Home comes second and so prevails if both places match.
    for (const Place_t* place : {&m_Last, &m_Home})
        if (origin == place->origin && angles == place->angles) Restore(place->numbers);
    content->EndTransform();
    m_Last = std::move(left);
    m_Present = Capture(*content);
}
