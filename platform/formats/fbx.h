#pragma once
// FBX scene files, binary or text, as the tree of records that they are.
//
// The tree shows names, texts and whole numbers, which is enough to find materials and source files and to rename
// them. All else (geometry, animation, comments) stays as bytes around these values, so that a file that is read and
// written without a change is the same file, and a changed text changes nothing but itself.
//
// The tree points into the bytes that it was read from: keep them for as long as the tree.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct FbxParseValue_t {
    bool isString = false;
    std::string text{}; // of a string; "Skin" for an object that the file calls "Material::Skin"
    int64_t number = 0; // of anything else

    std::string_view before{}, after{}; // the file's bytes up to the text, and what follows it in the same string
};

struct CFbxParseNode {
    std::string_view name;
    std::vector<FbxParseValue_t> values{}; // strings and whole numbers only
    std::vector<CFbxParseNode> children{}; // a binary list may end with one that has no name

    std::string_view before{}, rest{}, closing{}; // the file's bytes before the name, after the values and the children
    uint32_t propertyCount = 0;                   // binary: with those that aren't in `values`

    const CFbxParseNode* FindChild(std::string_view childName) const; // the first, or null
};

struct FbxFile {
    int32_t version = 0; // 7400 is FBX 7.4; 0 when a text file doesn't tell
    bool isBinary = false;
    CFbxParseNode root{"Root"};

    std::string_view header, footer; // binary: around the records
    uint64_t footerPosition = 0;
};

// Nothing when this is no FBX file, or a broken one; `error` then says so in a few words.
std::optional<FbxFile> ReadFbxFile(std::string_view bytes, std::string* error = nullptr);

// All numbers of a record, also real ones and those of an array, but for those that aren't finite: these are 0. The
// record is one of `file`, and has the name and values that it was read with.
std::vector<double> ReadFbxNumbers(const FbxFile& file, const CFbxParseNode& record);

// Changed texts may have any length.
std::string WriteFbxFile(const FbxFile& file);

// The record that tells where the scene came from: the node itself or the first below it. Null when there is none.
CFbxParseNode* FindSceneInfoNode(CFbxParseNode& node);
