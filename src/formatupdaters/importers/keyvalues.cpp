// Key-value text of any kind. A block is an element of that name, with its keys as attributes and its inner blocks in
// the array "subkeys".

#include "formatupdaters/editing.h"
#include "formatupdaters/importers/importer.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

static constexpr const char* kBlocks = "subkeys";
static constexpr const char* kNameKey = "_name"; // a key "name", since "name" is the element's own

// --- Reading --------------------------------------------------------------------------------------------

// A text is only a number, or several, when all of it is.
static DmAttributeType_t GetTypeOfText(const KeyValues& key) {
    using enum DmAttributeType_t;
    if (key.GetDataType() == KeyValues::TYPE_INT) return Int;
    if (key.GetDataType() == KeyValues::TYPE_FLOAT) return Float;
    const std::vector<CUtlString> words = K_SplitString(key.GetString(), " \t\r\n");
    const bool areNumbers = std::ranges::all_of(words, [](const CUtlString& word) {
        return word.find_first_not_of("+-.0123456789eE") == word.npos && K_AppearsToBeANumber(word);
    });
    if (!areNumbers || words.size() < 2 || words.size() > 4) return String;
    return words.size() == 2 ? Vector2 : words.size() == 3 ? Vector3 : Vector4;
}

using GetElementType = const char* (*)(std::string_view block, int level);

static void ReadBlock(const ImportSource& source, const KeyValues& block, int level, GetElementType getType,
                      CDmElement& element) {
    for (const KeyValues& key : block.SubKeys()) {
        if (key.IsBlock()) {
            CDmElement* inner = CreateElement(source.file, getType(key.GetName(), level), key.GetName());
            ReadBlock(source, key, level + 1, getType, *inner);
            ElementArray(&element, kBlocks, true).AddToTail(inner->GetHandle());
            continue;
        }
        std::string name = LowerText(key.GetName());
        if (name == "name") name = kNameKey;
        CDmAttribute* attribute = element.GetOrCreateAttribute(name, GetTypeOfText(key));
        if (attribute)
            attribute->SetValueFromString(key.GetString());
        else
            Warning("Dm Unserialize: Attempted to read an attribute (\"%s\") of an inappropriate type!\n",
                    name.c_str());
    }
}

static CDmElement* ReadTree(const ImportSource& source, GetElementType getType) {
    KeyValues tree("");
    if (!tree.LoadFromBuffer(source.name, source.text)) return nullptr;
    CDmElement* root = CreateElement(source.file, "DmElement", "root");
    root->CreateAttribute(kBlocks, DmAttributeType_t::ElementArray);
    ReadBlock(source, tree, 0, getType, *root);
    return root;
}

CDmElement* ReadKeyValues(const ImportSource& source) {
    return ReadTree(source, [](std::string_view, int) { return "DmElement"; });
}

CDmElement* ReadCommentary(const ImportSource& source) {
    return ReadTree(source, [](std::string_view block, int level) {
        return level == 1 && block.starts_with("entity") ? "DmeCommentaryNodeEntity" : "DmElement";
    });
}

// --- Writing --------------------------------------------------------------------------------------------

static bool FillBlock(const CDmElement& element, KeyValues& block, int depth = 0) {
    constexpr int kMaxDepth = 500; // what can be read back, and the end of circles
    if (depth > kMaxDepth) {
        Warning("KeyValues: blocks are nested too deep\n");
        return false;
    }
    for (const CDmAttribute* attribute : GetAttributes(element)) {
        const DmAttributeType_t type = attribute->GetType();
        const bool isBlocks = IsOneOf(attribute->GetName(), {kBlocks}) && type == DmAttributeType_t::ElementArray;
        if (isBlocks) {
            for (const CDmElement* inner : GetElements(&element, attribute->GetName()))
                if (!FillBlock(*inner, *block.AddSubKey(KeyValues(inner->GetName())), depth + 1)) return false;
            continue;
        }
        using enum DmAttributeType_t;
        for (const DmAttributeType_t unfit : {Element, Binary, ElementArray, StringArray, BinaryArray})
            if (type == unfit) {
                Warning("KeyValues: Can't serialize attribute of type %s into KeyValues files!\n",
                        attribute->GetTypeString());
                return false;
            }
        std::string text = attribute->GetValueAsString();
        if (type == Float) text = ToFloatText(text);
        const char* name = IsOneOf(attribute->GetName(), {kNameKey}) ? "name" : attribute->GetName();
        block.AddSubKey(KeyValues(name, KeyValues::TYPE_STRING, text));
    }
    return true;
}

bool WriteKeyValues(const CDmElement& root, std::string* text) {
    KeyValues tree("");
    if (!FillBlock(root, tree)) return false;
    return std::ranges::all_of(tree.SubKeys(), [text](const KeyValues& key) { return SaveKeyValues(key, text); });
}
