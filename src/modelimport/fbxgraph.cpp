/*
 * Makes the flat records of an FBX file walkable: from an id to its record, from an object to its
 * neighbours, and from the scene down its tree of models. The constructor indexes the records and
 * picks one connection as the place of each model; IsPlace and GetTree both rest on that choice.
 * The graph holds pointers into the file, so records must not be added, removed or moved while it
 * is in use. What isn't found comes back as null or empty.
 */
#include "modelimport/fbxgraph.h"

#include "modelimport/scene.h"

#include <algorithm>

FbxGraph::FbxGraph(FbxScene& scene) : m_Scene(scene) {
    if (CFbxParseNode* objects = FindSection("Objects"))
        for (CFbxParseNode& record : objects->children) m_Records[GetFbxId(record)] = &record;
    const FbxObjects& known = scene.objects;
    for (const CFbxParseNode* connection : known.connections) {
        const int64_t parent = GetFbxParent(*connection);
        // Keeps only links between models, or from a model to the scene itself, whose id is 0.
        // emplace keeps the first, so a model with two parents stands below the one named first.
        if (connection->values[0].text == "OO" && known.models.contains(GetFbxChild(*connection)) &&
            (parent == 0 || known.models.contains(parent)))
            m_Places.emplace(GetFbxChild(*connection), connection);
    }
}

CFbxParseNode* FbxGraph::FindSection(std::string_view name) const {
    std::vector<CFbxParseNode>& sections = m_Scene.file.root.children;
    const auto found = std::ranges::find(sections, name, &CFbxParseNode::name);
    return found == sections.end() ? nullptr : &*found;
}

CFbxParseNode* FbxGraph::Find(int64_t id) const {
    const auto found = m_Records.find(id);
    return found == m_Records.end() ? nullptr : found->second;
}

std::optional<double> FbxGraph::FindNumber(CFbxParseNode& object, std::string_view property) const {
    const CFbxParseNode* const record = FindFbxProperty(object, property);
    const std::vector<double> numbers = record ? ReadFbxNumbers(m_Scene.file, *record) : std::vector<double>();
    return numbers.empty() ? std::nullopt : std::optional(numbers[0]);
}

// --- Connections ----------------------------------------------------------------------------------------

using Connections = std::unordered_map<int64_t, FbxObjects::Nodes>;

// Serves both directions: getOther picks the far end of each connection. The links keep the order
// of the connections.
static std::vector<FbxGraph::Link> GetLinks(const Connections& connections, int64_t id,
                                            int64_t (*getOther)(const CFbxParseNode& connection),
                                            const std::unordered_map<int64_t, CFbxParseNode*>& records,
                                            std::string_view kind) {
    std::vector<FbxGraph::Link> links;
    const auto found = connections.find(id);
    if (found == connections.end()) return links;
    for (const CFbxParseNode* connection : found->second) {
        const auto record = records.find(getOther(*connection));
        // Ids without a record, such as the scene's 0, are passed over.
        if (record == records.end() || record->second->name != kind) continue;
        const std::vector<FbxParseValue_t>& values = connection->values;
        // The fourth value, if there is one, names the property that is connected. The view points
        // into the file's text.
        links.push_back({record->second, values.size() > 3 ? std::string_view(values[3].text) : std::string_view()});
    }
    return links;
}

std::vector<FbxGraph::Link> FbxGraph::GetChildren(int64_t id, std::string_view kind) const {
    return GetLinks(m_Scene.objects.connectionsByParent, id, GetFbxChild, m_Records, kind);
}
std::vector<FbxGraph::Link> FbxGraph::GetParents(int64_t id, std::string_view kind) const {
    return GetLinks(m_Scene.objects.connectionsByChild, id, GetFbxParent, m_Records, kind);
}

// --- The tree -------------------------------------------------------------------------------------------

bool FbxGraph::IsPlace(const CFbxParseNode& connection) const {
    // Compares addresses, so it must be given the file's own record; a copy never passes.
    const auto place = m_Places.find(GetFbxChild(connection));
    return place != m_Places.end() && place->second == &connection;
}

// Goes depth first, so a parent always comes before its children in the tree.
void FbxGraph::AddBelow(int64_t id, int parent, std::vector<Object>& tree) const {
    const auto connections = m_Scene.objects.connectionsByParent.find(id);
    if (connections == m_Scene.objects.connectionsByParent.end()) return;
    for (const CFbxParseNode* connection : connections->second) {
        if (!IsPlace(*connection)) continue;
        const int64_t child = GetFbxChild(*connection);
        tree.push_back({child, m_Scene.objects.models.at(child), parent});
        // Passes the index, not a reference, since the vector moves its elements as it grows.
        AddBelow(child, int(tree.size()) - 1, tree);
    }
}

std::optional<std::vector<FbxGraph::Object>> FbxGraph::GetTree() const {
    // Climbs from each model to the top. A loop has no top, so it runs into the limit, and this
    // also bounds the recursion of AddBelow.
    for (const auto& [id, place] : m_Places) {
        int depth = 0;
        for (auto i = m_Places.find(id); i != m_Places.end(); i = m_Places.find(GetFbxParent(*i->second)))
            if (++depth > kMaxSceneDepth) return std::nullopt;
    }
    std::vector<Object> tree;
    AddBelow(0, -1, tree);
    return tree;
}
