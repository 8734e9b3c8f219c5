#pragma once
// Nodes with data that the game reads from the compiled model.

#include "mathlib/vector.h"
#include "modeldoc/gamekeys.h"
#include "schemalib/platform_types.h"

class CModelDocGameData : public CModelDocNode {
public:
    FIELDS(CModelDocGameData)
    END_FIELDS
};

// Keys of any class that the game declares. The header of a class may say, beside helpers for the editor:
//
//     suppress_from_model_kv()    the compiled model hasn't got it
//     game_data_list(doors)       it is an element of that array, instead of a member with the name of its class
//     custom_editor_widget(name)
class CModelDocGenericGameData : public CModelDocGameData, public IModelDocGameKeys {
public:
    FIELDS(CModelDocGenericGameData)
    FIELD(CUtlString, m_GameClass, {}, .key = "game_class", .dirty = MODELDOC_SHOWN_ATTRIBUTES)
    FIELD(KeyValues3, m_GameKeys, KeyValues3(), .key = "game_keys")
    END_FIELDS

    // Keys that only the former class has go, unless somebody has changed them; new ones get their defaults.
    void SetGameClass(const char* name);
    KeyValues3& GetGameKeysForEdit() { return MarkModified(), m_GameKeys; }
    // As the class has its keys. False when it has no such key; a key that the node hasn't got isn't made.
    bool GetGameKeyText(const char* key, CUtlString* text) const;
    void SetGameKeyText(const char* key, const char* text);
    // Three numbers. False, and nothing changes, for a key that holds something else.
    bool GetVectorGameKey(const char* key, Vector* value) const;
    bool SetVectorGameKey(const char* key, const Vector& value);

    const CFGDClass* GetKeyClass() const override { return FindModelGameDataClass(m_GameClass.Get()); }
    KeyValues3& GetKeys() override { return m_GameKeys; }

    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    bool RemoveDynamicAttribute(IBaseToolAttr* attribute) override;
    void GetTableLocalization(const ToolAttrPath& path, CUtlString* tokenSet, CUtlString* key) override;
    // It is called as its game class.
    bool GetTableNameAndHelp(const ToolAttrPath&, CUtlString*, CUtlString*) override { return false; }
    void GetCustomEditors(CUtlVector<CUtlString>& names) const override;
    void CreateHelpers(IModelDocHelperFactory& factory) override;
    bool GetDisplayText(CUtlString* text, int column) const override;
    void PostLoad(int childIndex) override;
    bool RemapReferences(const CModelDocNameRemapTable& table) override;
    void ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) override;
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
};

// What else happens when the model breaks. Its keys become an element of "break_command_list".
class CModelDocBreakCommand final : public CModelDocGenericGameData {
public:
    FIELDS(CModelDocBreakCommand)
    END_FIELDS
    void WriteModelKeyValues(KeyValues3& keyValues) const override;
};
