#pragma once
// The objects of an FBX scene, and who is connected to whom.
//
// From version 7 on objects are known by numbers, before by their names.

#include "formats/fbx.h"

#include <unordered_map>
#include <unordered_set>
#include <vector>

struct FbxObjects {
    using Nodes = std::vector<CFbxParseNode*>;

    FbxObjects() = default;
    explicit FbxObjects(CFbxParseNode& root) { Add(root); }
    void Add(CFbxParseNode& node); // with all below it, which must stay where it is

    Nodes materials, textures;
    std::unordered_map<int64_t, CFbxParseNode*> models, layeredTextures;
    std::unordered_set<int64_t> geometries;

    // Each holds a kind, a child, its parent, and for "OP" the parent's property.
    Nodes connections;
    std::unordered_map<int64_t, Nodes> connectionsByChild, connectionsByParent;
};

inline int64_t GetFbxId(const CFbxParseNode& node) { return node.values.empty() ? 0 : node.values[0].number; }
inline int64_t GetFbxChild(const CFbxParseNode& connection) { return connection.values[1].number; }
inline int64_t GetFbxParent(const CFbxParseNode& connection) { return connection.values[2].number; }

bool IsFbxPropertyList(const CFbxParseNode& node);
// The record with an object's property: its name, type and so on, and from index 4 its value. Null when there is none.
CFbxParseNode* FindFbxProperty(CFbxParseNode& object, std::string_view name);

// The path that a material says it stands for, among its properties. Null when it has none; those that are there but
// say nothing are added to `empty`.
FbxParseValue_t* FindFbxMaterialPath(CFbxParseNode& material, std::vector<const CFbxParseNode*>* empty = nullptr);
// Those of the material's colour: the layers when there are any, else the textures that are connected directly. Before
// version 7 these are connected to the model.
FbxObjects::Nodes GetFbxColorTextures(const FbxObjects& objects, const CFbxParseNode& material);

// Where the texture of a scene is on this machine: scenes name files of others, and where these lay beside the scene.
std::string GetFbxTexturePath(const CFbxParseNode& texture, const std::string& scenePath);
