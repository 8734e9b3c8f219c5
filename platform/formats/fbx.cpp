/*
 * Tells the binary form of FBX from the text form, hands reading and writing to the code for that
 * form, and searches the resulting tree. Once a file is read, its `isBinary` picks the writer and
 * the number parser. Numbers are parsed from the file's bytes at each call, so those bytes must
 * still be in place.
 */
#include "formats/fbx.h"

#include "formats/fbx_forms.h"
#include "morv0/text.h"

#include <algorithm>
#include <cmath>

std::optional<FbxFile> ReadFbxFile(std::string_view bytes, std::string* error) {
    std::string_view firstLine = bytes.substr(0, std::min(bytes.find_first_of("\r\n"), size_t(1023)));
    // The length is written out so that the 0 at the end counts as the 21st byte.
    bool isBinary = StartsWithNoCase(bytes, std::string_view("Kaydara FBX Binary  \0", 21));
    bool isText = firstLine.find("FBX ") != firstLine.npos && firstLine.find("project file") != firstLine.npos;

    FbxFile file;
    if (isBinary ? ReadFbxBinary(bytes, file) : isText && ReadFbxText(bytes, file)) return file;
    if (error) *error = isBinary || isText ? "the FBX file is damaged" : "this is no FBX file";
    return std::nullopt;
}

std::string WriteFbxFile(const FbxFile& file) { return file.isBinary ? WriteFbxBinary(file) : WriteFbxText(file); }

std::vector<double> ReadFbxNumbers(const FbxFile& file, const CFbxParseNode& record) {
    // Texts have their arrays in a record of their own.
    const CFbxParseNode* array = file.isBinary ? nullptr : record.FindChild("a");
    const CFbxParseNode& source = array ? *array : record;
    if (!source.rest.data()) return {};
    // Both views lie in the same buffer, so this spans all values of the record, with the real
    // numbers and arrays that `values` leaves out.
    const char* begin = source.name.data() + source.name.size();
    std::string_view bytes(begin, size_t(source.rest.data() + source.rest.size() - begin));
    std::vector<double> numbers = file.isBinary ? ReadFbxBinaryNumbers(bytes) : ReadFbxTextNumbers(bytes);
    std::replace_if(
        numbers.begin(), numbers.end(), [](double number) { return !std::isfinite(number); }, 0);
    return numbers;
}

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
