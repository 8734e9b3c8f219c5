#pragma once
// Plain key-value text: blocks of named keys, as gameinfo.gi and scripts are written.
//
//     "game"    "Sample"
//     "mods"
//     {
//         "core"  "1"      // names may repeat, and keep their order
//     }
//
// A KeyValues is one key: a block of other keys, or a value. Letter case doesn't count in names. Texts have no
// escapes: a backslash is a backslash.

#include "morv0/strings.h"

#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <utility>

class IFileSystem;

class KeyValues {
public:
    // What a value was set as. In a file, a text that is a whole number or has a point or exponent is a number.
    enum Type : uint8_t { TYPE_NONE, TYPE_STRING, TYPE_INT, TYPE_FLOAT }; // none: a block

    explicit KeyValues(std::string_view name) : m_Name(name) {}
    KeyValues(std::string_view name, Type type, std::string_view value, uint32_t position = 0)
        : m_Name(name), m_Value(value), m_nType(type), m_nPosition(position) {}

    const char* GetName() const { return m_Name.Get(); }
    void SetName(std::string_view name) { m_Name = name; }
    Type GetDataType() const { return m_nType; }
    bool IsBlock() const { return m_nType == TYPE_NONE; }

    // The keys directly below, in order.
    std::list<KeyValues>& SubKeys() { return m_SubKeys; }
    const std::list<KeyValues>& SubKeys() const { return m_SubKeys; }
    // A path leads through blocks: "ResourceCompiler/DefaultMapBuilders". The first of several keys with one name
    // counts, and the empty path is this key.
    KeyValues* FindKey(std::string_view path) { return const_cast<KeyValues*>(std::as_const(*this).FindKey(path)); }
    const KeyValues* FindKey(std::string_view path) const;
    KeyValues* FindOrCreateKey(std::string_view path);
    KeyValues* AddSubKey(KeyValues key);

    // Of the key at the path; the default when it is missing or a block. Texts are read as far as they are numbers.
    const char* GetString(std::string_view path = {}, const char* defaultValue = "") const;
    int GetInt(std::string_view path = {}, int defaultValue = 0) const;
    float GetFloat(std::string_view path = {}, float defaultValue = 0) const;
    bool GetBool(std::string_view path = {}, bool defaultValue = false) const {
        return GetInt(path, defaultValue) != 0;
    }

    void SetString(std::string_view path, std::string_view value) { Set(path, TYPE_STRING, value); }
    void SetInt(std::string_view path, int value);
    void SetFloat(std::string_view path, float value);

    // The other's values replace those here, blocks are merged key by key, and new keys are added.
    void MergeFrom(const KeyValues& other);

    // The keys of the text become the sub-keys of this one, so a file's root block is SubKeys().front(). On failure
    // nothing changes, and `error`, or a warning in the log when it is null, says "name(line): reason".
    bool LoadFromBuffer(std::string_view resourceName, std::string_view text, CUtlString* error = nullptr);
    bool LoadFromFile(IFileSystem* files, const char* path, const char* searchPath = nullptr);
    // This key with all below it. Fails for a quotation mark inside a text, which the form can't hold.
    bool SaveToText(std::string* out, CUtlString* error = nullptr) const;
    // Brings the text that this was loaded from up to date when only values were changed since. Everything else in it
    // stays as it stands, comments included. Fails as SaveToText does, and then leaves the text alone.
    bool UpdateText(std::string* text, CUtlString* error = nullptr) const;

private:
    KeyValues* FindSubKey(std::string_view name) const; // names in files may hold slashes
    void Set(std::string_view path, Type type, std::string_view value);
    bool Write(std::string& out, int depth) const;
    bool UpdateValues(std::string_view text, size_t* copied, std::string& out) const;

    CUtlString m_Name;
    CUtlString m_Value;
    std::list<KeyValues> m_SubKeys;
    Type m_nType = TYPE_NONE;
    uint32_t m_nPosition = 0; // where the value begins in the text that it was loaded from
};
