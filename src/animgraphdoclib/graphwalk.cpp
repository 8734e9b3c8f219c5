/*
 * Finds nodes by path, by connection or by identity, walks a document together with the containers
 * and loaded sub-graphs in it, and answers questions that need such a walk: animation names, names
 * in expressions, ids in a text, choices for combo boxes. Paths are resolved level by level from
 * the root's node manager, and the lookups by path and by connection both rest on that. The walk
 * over nodes is recursive and hands out the path of the level, so that this path and the node's
 * own id lead back to it. Nothing is kept between calls but the name table that the text search
 * leaves with the caller's used ids.
 */
#include "animgraphdoclib/graphwalk.h"

#include "animgraphdoclib/container.h"
#include "animgraphdoclib/subgraphnode.h"
#include "morv0/text.h"

#include <algorithm>

// The nodes inside of the container that a path ends at; null when there is none.
static const CAnimGraphDoc_NodeManager* FindLevel(std::span<const AnimNodeID> path,
                                                  const CAnimGraphDoc_SubGraph& root) {
    // An empty path means the root's own nodes. An id that is no container on its level makes
    // `nodes` null, and it stays null for the rest of the path.
    const CAnimGraphDoc_NodeManager* nodes = &root.m_nodeManager;
    for (AnimNodeID id : path) {
        auto* container = nodes ? nodes->FindNode<CAnimGraphDoc_ContainerNodeBase>(id) : nullptr;
        nodes = container ? container->GetNodeManager() : nullptr;
    }
    return nodes;
}

// Each round looks up the node on the level that `path` names at that moment. An ordinary node
// ends the search; a proxy rewrites connection and path, and the next round goes on from there.
// `path` may have changed even when the result is null, so a caller that still needs the old one
// has to keep a copy.
CAnimGraphDoc_Node* FindNodeByConnection(const CAnimGraphDoc_NodeConnection& connection, CAnimNodePath& path,
                                         const CAnimGraphDoc_SubGraph& root) {
    CAnimGraphDoc_NodeConnection next = connection;
    // A connection passes each boundary of a path a few times at most, unless it leads in a circle.
    for (int step = 0; step < 1000; ++step) {
        const CAnimGraphDoc_NodeManager* nodes = FindLevel(path.Ids(), root);
        CAnimGraphDoc_Node* node = nodes ? nodes->FindNode(next.m_nodeID) : nullptr;
        auto* proxy = dynamic_cast<IAnimGraphDoc_ProxyNode*>(node);
        if (!proxy) return node;
        const CAnimGraphDoc_NodeConnection former = next;
        const CAnimNodePath formerPath = path;
        if (!proxy->ResolveConnection(next, path)) return nullptr;
        // A proxy that changes neither leads no further and is itself the answer. Both are
        // compared, since the same connection on another level is still a step forward.
        if (next == former && path == formerPath) return node;
    }
    return nullptr;
}

CAnimGraphDoc_Node* FindNodeByPath(const CAnimNodePath& path, const CAnimGraphDoc_SubGraph& root) {
    const std::span<const AnimNodeID> ids = path.Ids();
    // An empty path names no node, and the size minus one below would wrap around.
    if (ids.empty()) return nullptr;
    const CAnimGraphDoc_NodeManager* nodes = FindLevel(ids.first(ids.size() - 1), root);
    return nodes ? nodes->FindNode(ids.back()) : nullptr;
}

static bool FindNodePath(const CAnimGraphDoc_NodeManager& nodes, const CAnimGraphDoc_Node& node, CAnimNodePath& path) {
    const CAnimNodePath level = path;
    // The pointer is compared too, as a node on another level may have the same id.
    if (nodes.FindNode(node.m_nNodeID) == &node) return path.Append(node.m_nNodeID);
    for (const CAnimGraphDoc_ContainerNodeBase* container : nodes.GetContainerNodes()) {
        // A container that was searched in vain may have left its ids in the path, so the path
        // goes back to this level before the next one is tried.
        path = level;
        const CAnimGraphDoc_NodeManager* inside = container->GetNodeManager();
        if (inside && path.Append(container->m_nNodeID) && FindNodePath(*inside, node, path)) return true;
    }
    return false;
}

CAnimNodePath GetNodePath(const CAnimGraphDoc_SubGraph& root, const CAnimGraphDoc_Node& node) {
    CAnimNodePath path;
    // After a failed search the path may still hold ids of the last container tried, hence the
    // fresh one.
    return FindNodePath(root.m_nodeManager, node, path) ? path : CAnimNodePath();
}

static void VisitNodes(const CAnimGraphDoc_NodeManager& nodes, const CAnimNodePath& path,
                       const AnimGraphDocNodeVisitor& visit) {
    for (CAnimGraphDoc_Node* node : nodes.GetNodes()) {
        // The visitor runs before the inside is looked up, so the walk goes into the container as
        // the visitor left it.
        visit(*node, path);
        auto* container = dynamic_cast<const CAnimGraphDoc_ContainerNodeBase*>(node);
        // Each node extends a copy, so that its later siblings still get the path of this level.
        CAnimNodePath inside = path;
        if (container && container->GetNodeManager() && inside.Append(node->m_nNodeID))
            VisitNodes(*container->GetNodeManager(), inside, visit);
    }
}
void ForEachNode(const CAnimGraphDoc_SubGraph& root, const AnimGraphDocNodeVisitor& visit) {
    ForEachNode(root.m_nodeManager, visit);
}
void ForEachNode(const CAnimGraphDoc_NodeManager& nodes, const AnimGraphDocNodeVisitor& visit) {
    // Paths start at `nodes`. For a manager that isn't the root's, they lack the containers around
    // it.
    VisitNodes(nodes, {}, visit);
}

static void VisitSubGraphs(CAnimGraphDoc_NodeManager& nodes,
                           const std::function<void(CAnimGraphDoc_SubGraph&)>& visit) {
    for (CAnimGraphDoc_ContainerNodeBase* container : nodes.GetContainerNodes()) {
        auto* node = dynamic_cast<CAnimGraphDoc_SubGraphNode*>(container);
        // A loaded sub-graph is visited and then searched by ForEachSubGraph, which calls back
        // here. Other containers are no sub-graphs themselves, but may hold some, so only their
        // insides are searched.
        if (node && node->GetSubGraph())
            ForEachSubGraph(*node->GetSubGraph(), visit);
        else if (CAnimGraphDoc_NodeManager* inside = container->GetNodeManager())
            VisitSubGraphs(*inside, visit);
    }
}
void ForEachSubGraph(CAnimGraphDoc_SubGraph& subGraph, const std::function<void(CAnimGraphDoc_SubGraph&)>& visit) {
    visit(subGraph);
    VisitSubGraphs(subGraph.m_nodeManager, visit);
}

CUtlVector<CAnimGraphDoc_SubGraph*> GetUsedSubGraphs(const CAnimGraphDoc_SubGraph& root) {
    CUtlVector<CAnimGraphDoc_SubGraph*> used;
    ForEachNode(root, [&](const CAnimGraphDoc_Node& node, const CAnimNodePath&) {
        auto* subGraphNode = dynamic_cast<const CAnimGraphDoc_SubGraphNode*>(&node);
        CAnimGraphDoc_SubGraph* subGraph = subGraphNode ? subGraphNode->GetSubGraph() : nullptr;
        // A file used by several nodes as the same object is listed once, at the place of its
        // first use.
        if (subGraph && !used.HasElement(subGraph)) used.push_back(subGraph);
    });
    return used;
}

// Goes down the path and lets each sub-graph node on it add its names, already translated to what
// the outermost level calls them. If the outer node maps "walk" to "hero_walk" and the inner one
// "step" to "walk", the result has "step" as "hero_walk". The last id counts as well: for a
// sub-graph node, the names are those that hold inside of it.
AnimNameMap GetAnimNames(const CAnimGraphDoc_SubGraph& root, const CAnimNodePath& node) {
    AnimNameMap names;
    CAnimNodePath path;
    for (AnimNodeID id : node.Ids()) { // from the outermost inwards
        path.Append(id);
        auto* subGraph = dynamic_cast<const CAnimGraphDoc_SubGraphNode*>(FindNodeByPath(path, root));
        if (!subGraph) continue;
        // A copy, because values belong to the level outside. With "a" to "b" and "b" to "c" in
        // one node, "a" must stay "b", not become "c" through its neighbour. It also keeps the
        // reference from FindAnimName valid while `names` grows.
        const AnimNameMap around = names;
        const AnimNameMap& own = subGraph->m_animNameMap;
        for (int slot = 0; slot < own.SlotCount(); ++slot)
            if (own.IsOccupied(slot))
                names.Value(names.FindOrInsert(own.Key(slot), HashString(own.Key(slot)))) =
                    FindAnimName(around, own.Value(slot));
    }
    return names;
}

const CUtlString& FindAnimName(const AnimNameMap& names, const CUtlString& name) {
    const int slot = names.Find(name, HashString(name));
    // The result may be the argument itself, so it must not outlive `name`.
    return slot < 0 ? name : names.Value(slot);
}

// --- Expressions ----------------------------------------------------------------------------------------

AnimGraphDocScriptNames::AnimGraphDocScriptNames(const CAnimGraphDoc_Graph& graph) {
    const auto& parameters = graph.GetParameterManager().m_Parameters;
    const auto& tags = graph.GetTagManager().m_tags;
    for (int i = 0; i < parameters.Count(); ++i) {
        // Empty places are skipped but still counted, so that `i` remains the index in the graph's
        // list.
        if (!parameters[i]) continue;
        m_Names.Add(*parameters[i], i);
        Add(parameters[i]->GetLookupName());
    }
    for (int i = 0; i < tags.Count(); ++i) {
        if (!tags[i]) continue;
        m_Names.Add(*tags[i], i);
        Add(tags[i]->GetIdentifier());
    }
}

// Parameters and tags share one count, regardless of case: a parameter "Speed" and a tag "speed"
// make two.
void AnimGraphDocScriptNames::Add(const std::string& name) { ++m_Counts[LowerText(name)]; }

// The name alone when it leads back to its owner, with each ending.
std::string AnimGraphDocScriptNames::GetName(const std::string& name, AnimID id,
                                             std::initializer_list<const char*> endings) const {
    // The form with the id finds the owner, against which the short name is then tested. With two
    // parameters "Speed" of ids 5 and 9, where the name means the first, that one is called
    // "Speed" and the other "Speed#9".
    const std::string unique = name + "#" + std::to_string(id.m_id);
    const std::vector<CAnimScriptNames::Place_t> owner = Find(unique);
    if (owner.empty()) return name; // it isn't in the graph
    const bool leadsBack = std::ranges::all_of(endings, [&](const char* ending) {
        const std::vector<CAnimScriptNames::Place_t> found = Find(name + ending);
        // The place must cover exactly the name, with the ending left over, and be no option.
        // Otherwise "Speed.x" could mean something other than a component of "Speed".
        return found.size() == 1 && found[0].length == name.size() && found[0].parameter == owner[0].parameter &&
               found[0].tag == owner[0].tag && found[0].option == -1;
    });
    return leadsBack ? name : unique;
}
std::string AnimGraphDocScriptNames::GetName(const CAnimParameterBase& parameter) const {
    const AnimParamType_t type = parameter.GetType();
    const bool hasParts = type == AnimParamType_t::ANIMPARAM_VECTOR || type == AnimParamType_t::ANIMPARAM_QUATERNION;
    const std::string name = parameter.GetLookupName();
    return hasParts ? GetName(name, parameter.m_id, {"", ".x", ".y", ".z", ".w"}) : GetName(name, parameter.m_id, {""});
}
std::string AnimGraphDocScriptNames::GetName(const CAnimTagBase& tag) const {
    return GetName(tag.GetIdentifier(), tag.m_tagID, {""});
}

std::vector<std::string> AnimGraphDocScriptNames::FindAmbiguous(std::string_view text) const {
    std::vector<std::string> names;
    for (const CAnimScriptNames::Place_t& place : Find(text)) {
        const std::string name(text.substr(place.begin, place.length));
        const auto count = m_Counts.find(LowerText(name));
        // A name is listed once for each place where it stands, in the spelling of the text.
        if (count != m_Counts.end() && count->second > 1) names.push_back(name);
    }
    return names;
}

void CollectIDsNamedInText(std::string_view text, const CAnimGraphDoc_Graph* graph, AnimGraphDocUsedIDs& used) {
    if (!graph || text.empty()) return;
    const auto& parameters = graph->GetParameterManager().m_Parameters;
    const auto& tags = graph->GetTagManager().m_tags;
    // Script files may have names as people typed them, in quotes.
    auto isTyped = [text](const CUtlString& name) { return !name.IsEmpty() && text.find(name) != text.npos; };
    for (const COwnedPtr<CAnimParameterBase>& parameter : parameters)
        if (parameter && isTyped(parameter->GetName())) used.Add(parameter->m_id);
    for (const COwnedPtr<CAnimTagBase>& tag : tags)
        if (tag && isTyped(tag->GetName())) used.Add(tag->m_tagID);
    // Built at the first text and reused for later ones, since it goes through the whole graph.
    // The places below are indices into the lists as they were then, so one `used` must stay with
    // one graph whose lists don't change meanwhile.
    if (!used.m_pScriptNames) used.m_pScriptNames = std::make_shared<AnimGraphDocScriptNames>(*graph);
    for (const CAnimScriptNames::Place_t& place : used.m_pScriptNames->Find(text)) {
        if (place.parameter >= 0) used.Add(parameters[place.parameter]->m_id);
        if (place.tag >= 0) used.Add(tags[place.tag]->m_tagID);
    }
}

// --- Choices --------------------------------------------------------------------------------------------

static Attribute::UI::Choice_t MakeChoice(AnimID id, const CUtlString& label) {
    // Ids are written as signed numbers: 0xffffffff becomes "-1".
    return {CUtlString(std::to_string(int32_t(id.m_id))), label};
}

CUtlVector<Attribute::UI::Choice_t> GetComponentChoices(const CAnimGraphDoc_Graph* graph) {
    CUtlVector<Attribute::UI::Choice_t> choices{MakeChoice({}, "<Unassigned>")};
    auto add = [&](const CAnimGraphDoc_SubGraph& subGraph) {
        for (const CSmartPtr<CAnimGraphDoc_Component>& component : subGraph.m_componentManager.m_components)
            if (component) choices.push_back(MakeChoice(component->m_id, GetAnimGraphDocObjectName(*component)));
    };
    if (!graph) return choices;
    // The graph's own components come first, then those of each sub-graph once, however many nodes
    // use it.
    add(*graph);
    for (const CAnimGraphDoc_SubGraph* subGraph : GetUsedSubGraphs(*graph)) add(*subGraph);
    return choices;
}

CUtlVector<Attribute::UI::Choice_t> GetTagChoices(const CAnimGraphDoc_Graph* graph) {
    CUtlVector<Attribute::UI::Choice_t> choices{MakeChoice({}, "<Unassigned>")};
    if (!graph) return choices;
    for (const CSmartPtr<CAnimTagBase>& tag : graph->GetTagManager().m_tags)
        if (tag) choices.push_back(MakeChoice(tag->m_tagID, tag->GetName()));
    return choices;
}
