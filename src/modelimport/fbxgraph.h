#pragma once
// The objects of an FBX scene by their numbers: what is connected to them, and which stand below which.

#include "fbxsystem/fbxsystem.h"

#include <optional>

inline std::string GetFbxName(const CFbxParseNode& object) {
    return object.values.size() > 1 ? object.values[1].text : std::string();
}

class FbxGraph {
public:
    explicit FbxGraph(FbxScene& scene);

    struct Link {
        CFbxParseNode* record;
        std::string_view property; // "" when the whole object is meant
    };
    // In the file's order. The kind is the name of their records.
    std::vector<Link> GetChildren(int64_t id, std::string_view kind) const;
    std::vector<Link> GetParents(int64_t id, std::string_view kind) const;

    CFbxParseNode* Find(int64_t id) const; // or null
    FbxScene& GetScene() const { return m_Scene; }
    CFbxParseNode* FindSection(std::string_view name) const; // at the top of the file, or null
    std::optional<double> FindNumber(CFbxParseNode& object, std::string_view property) const;

    struct Object {
        int64_t id;
        CFbxParseNode* record;
        int parent; // which comes before it; -1 for the scene
    };
    // All that has a place in the scene. Nothing when objects stand below themselves, or too deep for the file to be
    // sound.
    std::optional<std::vector<Object>> GetTree() const;
    // Where the connection's child stands. Of several such connections only the first counts.
    bool IsPlace(const CFbxParseNode& connection) const;

private:
    void AddBelow(int64_t id, int parent, std::vector<Object>& tree) const;

    FbxScene& m_Scene;
    std::unordered_map<int64_t, CFbxParseNode*> m_Records;
    std::unordered_map<int64_t, const CFbxParseNode*> m_Places; // by child
};
