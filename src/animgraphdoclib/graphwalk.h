#pragma once
// Ways through a whole document: nodes by their path, along connections, and one after the other.
//
// A node's path holds the ids of the containers around it, the outermost first, and then its own.

#include "animgraph/scripts.h"
#include "animgraphdoclib/graph.h"
#include "reflection/attributes.h"

#include <functional>

// The node that a connection leads to, through all boundaries; null when there is none. `path` is that of the
// containers around the connection, and becomes that of the ones around the node.
CAnimGraphDoc_Node* FindNodeByConnection(const CAnimGraphDoc_NodeConnection& connection, CAnimNodePath& path,
                                         const CAnimGraphDoc_SubGraph& root);
CAnimGraphDoc_Node* FindNodeByPath(const CAnimNodePath& path, const CAnimGraphDoc_SubGraph& root);
// Empty for a node that isn't in the graph.
CAnimNodePath GetNodePath(const CAnimGraphDoc_SubGraph& root, const CAnimGraphDoc_Node& node);

// Also the nodes inside of containers and loaded sub-graphs, right after the node that holds them. `path` is that of
// the containers around the node. What lies deeper than a path can say is left out.
using AnimGraphDocNodeVisitor = std::function<void(CAnimGraphDoc_Node& node, const CAnimNodePath& path)>;
void ForEachNode(const CAnimGraphDoc_SubGraph& root, const AnimGraphDocNodeVisitor& visit);
void ForEachNode(const CAnimGraphDoc_NodeManager& nodes, const AnimGraphDocNodeVisitor& visit);
// The sub-graph itself, then all loaded ones inside, as often as they are used.
void ForEachSubGraph(CAnimGraphDoc_SubGraph& subGraph, const std::function<void(CAnimGraphDoc_SubGraph&)>& visit);
// The loaded ones inside, each once. What only undo still holds isn't among them.
CUtlVector<CAnimGraphDoc_SubGraph*> GetUsedSubGraphs(const CAnimGraphDoc_SubGraph& root);

// What a node's animations are called in the graph: sub-graph nodes give other names to those of their files, and the
// ones around them to these.
using AnimNameMap = CUtlHashtable<CUtlString, CUtlString>;
AnimNameMap GetAnimNames(const CAnimGraphDoc_SubGraph& root, const CAnimNodePath& node);
const CUtlString& FindAnimName(const AnimNameMap& names, const CUtlString& name); // the same where it has no other

// What expressions call the parameters and tags of a graph. Where a name alone means something else, the id stands
// behind it: "Speed#5". Several may have that name, which then means the first, or it reads as a number or a constant.
class AnimGraphDocScriptNames {
public:
    explicit AnimGraphDocScriptNames(const CAnimGraphDoc_Graph& graph);

    std::string GetName(const CAnimParameterBase& parameter) const; // a vector's components may follow: ".x"
    std::string GetName(const CAnimTagBase& tag) const;
    std::vector<CAnimScriptNames::Place_t> Find(std::string_view text) const { return m_Names.Find(text); }
    std::vector<std::string> FindAmbiguous(std::string_view text) const; // names in the text that several have

private:
    std::string GetName(const std::string& name, AnimID id, std::initializer_list<const char*> endings) const;
    void Add(const std::string& name);

    CAnimScriptNames m_Names;                      // with the numbers that they have in the graph's lists
    std::unordered_map<std::string, int> m_Counts; // how many have the name, in lower case
};

// Adds what an expression or a script mentions: by the names that expressions have for it, and as people typed them.
// Without a graph that is nothing.
void CollectIDsNamedInText(std::string_view text, const CAnimGraphDoc_Graph* graph, AnimGraphDocUsedIDs& used);

// For combo boxes. The first choice is none.
CUtlVector<Attribute::UI::Choice_t> GetComponentChoices(const CAnimGraphDoc_Graph* graph);
CUtlVector<Attribute::UI::Choice_t> GetTagChoices(const CAnimGraphDoc_Graph* graph);
