#include "modelimport/fbxgeometry.h"

#include <algorithm>
#include <assimp/config.h>
#include <set>
#include <stdexcept>

namespace {

// All other objects have no part in it, and damaged ones end the library: pictures, and animations without keys.
constexpr std::string_view kKinds[] = {"Deformer", "Geometry", "Model"};

// Lists of binary files end with a record that has no name.
bool IsPartOfGeometry(const CFbxParseNode& object) {
    return object.name.empty() || std::ranges::find(kKinds, object.name) != std::end(kKinds);
}

void NameByNumber(CFbxParseNode& object) {
    if (object.name == "Model" && object.values.size() > 1 && object.values[1].isString)
        object.values[1].text = std::to_string(GetFbxId(object));
}

// Texts have it right before the brace, where the values of a record don't tell it.
bool HasNumber(const FbxFile& file, const CFbxParseNode& layer) {
    if (!layer.values.empty()) return !layer.values[0].isString;
    return !file.isBinary && !ReadFbxNumbers(file, layer).empty();
}

// The library takes it for granted that each layer of a mesh has its number.
void RemoveLayersWithoutNumber(const FbxFile& file, CFbxParseNode& object) {
    std::erase_if(object.children,
                  [&](const CFbxParseNode& part) { return part.name.starts_with("Layer") && !HasNumber(file, part); });
}

// Leaves out what the library takes twice, and then frees twice.
class ConnectionFilter {
public:
    explicit ConnectionFilter(const FbxGraph& graph) : m_Graph(graph) {}

    bool Passes(const CFbxParseNode& connection) {
        if (connection.name.empty() || connection.values.size() < 3) return true;
        if (connection.values[0].text != "OO") return false;
        const int64_t childId = GetFbxChild(connection), parentId = GetFbxParent(connection);
        const CFbxParseNode *const child = m_Graph.Find(childId), *const parent = m_Graph.Find(parentId);
        if (!child || !IsPartOfGeometry(*child) || (parentId != 0 && !(parent && IsPartOfGeometry(*parent))))
            return false;
        if (child->name == "Model" && (!parent || parent->name == "Model")) return m_Graph.IsPlace(connection);
        if (!m_Taken.emplace(childId, parentId).second) return false;
        if (child->name != "Deformer" || !parent || parent->name != "Deformer") return true;
        const std::vector<FbxGraph::Link> bones = m_Graph.GetChildren(childId, "Model");
        return bones.empty() || m_Skins.emplace(parentId, GetFbxId(*bones[0].record)).second;
    }

private:
    const FbxGraph& m_Graph;
    std::set<std::pair<int64_t, int64_t>> m_Taken; // children with their parents
    std::set<std::pair<int64_t, int64_t>> m_Skins; // with their bones
};

std::string WriteForLibrary(const FbxGraph& graph) {
    const FbxFile& file = graph.GetScene().file;
    FbxFile copy{file.version, file.isBinary, {file.root.name}, file.header, file.footer, file.footerPosition};
    copy.root.closing = file.root.closing;
    ConnectionFilter connections(graph);
    for (const CFbxParseNode& section : file.root.children) {
        const bool isObjects = section.name == "Objects";
        if (!isObjects && section.name != "Connections") {
            copy.root.children.push_back(section);
            continue;
        }
        CFbxParseNode& copied = copy.root.children.emplace_back(section.name);
        copied.values = section.values, copied.propertyCount = section.propertyCount;
        copied.before = section.before, copied.rest = section.rest, copied.closing = section.closing;
        for (const CFbxParseNode& record : section.children) {
            if (!(isObjects ? IsPartOfGeometry(record) : connections.Passes(record))) continue;
            copied.children.push_back(record);
            if (!isObjects) continue;
            NameByNumber(copied.children.back());
            RemoveLayersWithoutNumber(file, copied.children.back());
        }
    }
    return WriteFbxFile(copy);
}

} // namespace

// Distributions build the scene library with its assertions, and damaged files break them. Its own answer ends the
// process; this one takes its place when the program is loaded, and the library catches what it throws. The library's
// is found first where the host's program itself links the scene library: there, such a file still ends the process.
namespace Assimp {
[[gnu::visibility("default")]] void aiAssertViolation(const char* expression, const char*, int) {
    throw std::runtime_error(std::string("the file is damaged: ") + expression);
}
} // namespace Assimp

std::string ReadFbxGeometry(const FbxGraph& graph, Assimp::Importer& importer) {
    importer.SetPropertyBool(AI_CONFIG_IMPORT_FBX_PRESERVE_PIVOTS, false); // or each pivot becomes an object
    const std::string bytes = WriteForLibrary(graph);
    return importer.ReadFileFromMemory(bytes.data(), bytes.size(), 0, "fbx") ? "" : importer.GetErrorString();
}
