// Key-value text of any kind. A block is an element of that name, with its keys as attributes and its inner blocks in
// the array "subkeys". What several of its keys say under one name, as the outputs of an entity do, is an array of
// texts.

#include "formatupdaters/editing.h"
#include "formatupdaters/importers/importer.h"
#include "morv0/logging.h"
#include "morv0/parse.h"

#include <unordered_set>

// Attribute that holds the inner blocks of an element, in the order of the file.
static constexpr const char* kBlocks = "subkeys";
static constexpr const char* kNameKey = "_name"; // a key "name", since "name" is the element's own

// --- Reading --------------------------------------------------------------------------------------------

// A text is only a number, or several, when all of it is.
static DmAttributeType_t GetTypeOfText(const KeyValues& key) {
    using enum DmAttributeType_t;
    // Types that the parser has already found are taken over; only other texts are looked at word
    // by word.
    if (key.GetDataType() == KeyValues::TYPE_INT) return Int;
    if (key.GetDataType() == KeyValues::TYPE_FLOAT) return Float;
    const std::vector<CUtlString> words = K_SplitString(key.GetString(), " \t\r\n");
    const bool areNumbers = std::ranges::all_of(words, [](const CUtlString& word) {
        // Limiting the characters keeps words such as "nan" or "0x10" from counting as numbers.
        return word.find_first_not_of("+-.0123456789eE") == word.npos && K_AppearsToBeANumber(word);
    });
    // "1 0 0" becomes a Vector3, while a single word or five numbers stay text. A text without
    // words also ends here, although all of its zero words pass the test above.
    if (!areNumbers || words.size() < 2 || words.size() > 4) return String;
    return words.size() == 2 ? Vector2 : words.size() == 3 ? Vector3 : Vector4;
}

// Names are put in lower case, so keys that differ only in case are the same attribute and count
// as repeated.
static std::string GetAttributeName(const KeyValues& key) {
    const std::string name = LowerText(key.GetName());
    return name == "name" ? kNameKey : name;
}

using GetElementType = const char* (*)(std::string_view block, int level);

// Fills the element from the block and calls itself for inner blocks. The level is 0 for blocks at
// the top of the file and rises by one with each nesting.
static void ReadBlock(const ImportSource& source, const KeyValues& block, int level, GetElementType getType,
                      CDmElement& element) {
    // Names are counted before any attribute is made, because the first of several equal keys must
    // already create an array. Created as a single value, it would leave no place for the second.
    std::unordered_multiset<std::string> names;
    for (const KeyValues& key : block.SubKeys())
        if (!key.IsBlock()) names.insert(GetAttributeName(key));
    for (const KeyValues& key : block.SubKeys()) {
        if (key.IsBlock()) {
            CDmElement* inner = CreateElement(source.file, getType(key.GetName(), level), key.GetName());
            ReadBlock(source, key, level + 1, getType, *inner);
            ElementArray(&element, kBlocks, true).AddToTail(inner->GetHandle());
            continue;
        }
        const std::string name = GetAttributeName(key);
        const bool isRepeated = names.count(name) > 1;
        // With "OnUser1" given twice, both texts go into one string array "onuser1", in file
        // order. Repeated keys are kept as text even when they look like numbers.
        CDmAttribute* attribute =
            element.GetOrCreateAttribute(name, isRepeated ? DmAttributeType_t::StringArray : GetTypeOfText(key));
        if (!attribute)
            Warning("Dm Unserialize: Attempted to read an attribute (\"%s\") of an inappropriate type!\n",
                    name.c_str());
        else if (isRepeated)
            CDmArrayRef<CUtlSymbolLarge>(attribute).AddToTail(g_pDataModel->GetSymbol(key.GetString()));
        else
            attribute->SetValueFromString(key.GetString());
    }
}

// The root stands for the file itself, so a file with several top blocks keeps them all.
static CDmElement* ReadTree(const ImportSource& source, GetElementType getType) {
    KeyValues tree("");
    if (!tree.LoadFromBuffer(source.name, source.text)) return nullptr;
    CDmElement* root = CreateElement(source.file, "DmElement", "root");
    // Made in advance, so that the root of an empty file has the array too.
    root->CreateAttribute(kBlocks, DmAttributeType_t::ElementArray);
    ReadBlock(source, tree, 0, getType, *root);
    return root;
}

CDmElement* ReadKeyValues(const ImportSource& source) {
    return ReadTree(source, [](std::string_view, int) { return "DmElement"; });
}

CDmElement* ReadCommentary(const ImportSource& source) {
    return ReadTree(source, [](std::string_view block, int level) {
        // Level 1 is directly inside a top block, so "entity" or "entity2" counts there but not at
        // the top or deeper. Unlike attribute names, block names are compared with case.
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
    // Keys come out in the order in which their attributes were made. Inner blocks share one
    // attribute and so come out together: a file with key a, block b, key c, block d is written as
    // a, b, d, c.
    for (const CDmAttribute* attribute : GetAttributes(element)) {
        const DmAttributeType_t type = attribute->GetType();
        const bool isBlocks = IsOneOf(attribute->GetName(), {kBlocks}) && type == DmAttributeType_t::ElementArray;
        if (isBlocks) {
            for (const CDmElement* inner : GetElements(&element, attribute->GetName()))
                if (!FillBlock(*inner, *block.AddSubKey(KeyValues(inner->GetName())), depth + 1)) return false;
            continue;
        }
        using enum DmAttributeType_t;
        // Undoes the renaming done by the reader.
        const char* name = IsOneOf(attribute->GetName(), {kNameKey}) ? "name" : attribute->GetName();
        // One key per text under the same name, which the reader gathers into an array again if
        // there are at least two.
        if (type == StringArray) {
            for (const CUtlSymbolLarge text : attribute->GetValue<CUtlVector<CUtlSymbolLarge>>())
                block.AddSubKey(KeyValues(name, KeyValues::TYPE_STRING, text.String()));
            continue;
        }
        // One such attribute makes the whole document fail instead of being left out silently.
        for (const DmAttributeType_t unfit : {Element, Binary, ElementArray, BinaryArray})
            if (type == unfit) {
                Warning("KeyValues: Can't serialize attribute of type %s into KeyValues files!\n",
                        attribute->GetTypeString());
                return false;
            }
        std::string text = attribute->GetValueAsString();
        // A float of 2 is written as "2.0", since "2" would read back as an integer.
        if (type == Float) text = ToFloatText(text);
        block.AddSubKey(KeyValues(name, KeyValues::TYPE_STRING, text));
    }
    return true;
}

// The root's name isn't written, as it stands for the file. Nothing is added to the text unless
// the whole tree could be built.
bool WriteKeyValues(const CDmElement& root, std::string* text) {
    KeyValues tree("");
    if (!FillBlock(root, tree)) return false;
    // Saves the top keys one by one, so that no block encloses them. It stops at the first
    // failure, and the text then still holds the keys saved before.
    return std::ranges::all_of(tree.SubKeys(), [text](const KeyValues& key) { return SaveKeyValues(key, text); });
}
