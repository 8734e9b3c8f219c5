#include "formats/fbx.h"

#include "formats/fbx_forms.h"
#include "morv0/text.h"

std::optional<FbxFile> ReadFbxFile(std::string_view bytes, std::string* error) {
    std::string_view firstLine = bytes.substr(0, std::min(bytes.find_first_of("\r\n"), size_t(1023)));
    bool isBinary = StartsWithNoCase(bytes, std::string_view("Kaydara FBX Binary  \0", 21));
    bool isText = firstLine.find("FBX ") != firstLine.npos && firstLine.find("project file") != firstLine.npos;

    FbxFile file;
    if (isBinary ? ReadFbxBinary(bytes, file) : isText && ReadFbxText(bytes, file)) return file;
    if (error) *error = isBinary || isText ? "the FBX file is damaged" : "this is no FBX file";
    return std::nullopt;
}

std::string WriteFbxFile(const FbxFile& file) { return file.isBinary ? WriteFbxBinary(file) : WriteFbxText(file); }

const CFbxParseNode* CFbxParseNode::FindChild(std::string_view childName) const {
    for (const CFbxParseNode& child : children) {
        if (child.name == childName) return &child;
    }
    return nullptr;
}

CFbxParseNode* FindSceneInfoNode(CFbxParseNode& node) {
    if (node.name == "SceneInfo") return &node;
    for (CFbxParseNode& child : node.children) {
        if (CFbxParseNode* found = FindSceneInfoNode(child)) return found;
    }
    return nullptr;
}
