#pragma once
// Shows values that stand in a document as attributes, the way game data declares them.
//
// The values are the members of a table that a resolver finds for the edited object. An attribute describes one member,
// its elements or the members of these, and is shared by all objects; members that no key declares are shown as what
// they are.
//
//     KV3AttributeCache attributes;
//     for (const CFGDVariable* key : fgdClass.m_Variables) Show(attributes.GetDeclared(fgdClass, *key, resolver));

#include "fgdlib/kv3values.h"

#include <map>
#include <memory>
#include <mutex>

struct KV3RootQuery {
    bool inherited = false;                    // look where the object gets its values from, not in the object itself
    const CFGDClass* declaringClass = nullptr; // filled by the resolver: of the object whose table it is
};

class IKV3FGDTargetResolver {
public:
    virtual const CFGDGameData* GetGameData() = 0;
    virtual const CFGDClass* GetClass(const ToolAttrPath& path) = 0; // null when no class describes the table
    virtual KeyValues3* FindOrCreateRootTable(const ToolAttrPath& path) = 0;
    virtual const KeyValues3* FindRootTable(const ToolAttrPath& path, KV3RootQuery* query = nullptr) = 0; // may be null

protected:
    ~IKV3FGDTargetResolver() = default;
};

class CKV3FGDToolAttr;

// Makes attributes when they are first asked for, and keeps them.
class KV3AttributeCache {
public:
    KV3AttributeCache();
    ~KV3AttributeCache();

    // The resolver stays the one of the first request. Without a parent the member stands in the root table.
    CKV3FGDToolAttr* GetDeclared(const CFGDClass& fgdClass, const CFGDVariable& field, IKV3FGDTargetResolver& resolver,
                                 CKV3FGDToolAttr* parent = nullptr);
    CKV3FGDToolAttr* GetUndeclared(const CFGDGameData& gameData, const char* name, KV3BasicType type,
                                   IKV3FGDTargetResolver& resolver, CKV3FGDToolAttr* parent = nullptr);

private:
    friend class CKV3FGDToolAttr;
    std::mutex m_Mutex; // documents on several threads share the attributes
    std::map<std::pair<const CFGDClass*, const CFGDVariable*>, std::unique_ptr<CKV3FGDToolAttr>> m_Declared;
    std::map<std::pair<std::string, KV3BasicType>, std::unique_ptr<CKV3FGDToolAttr>> m_Undeclared;
    std::map<std::pair<int, KV3BasicType>, std::unique_ptr<CKV3FGDToolAttr>> m_Elements; // of an array
    std::map<std::string, std::unique_ptr<CKV3FGDToolAttr>> m_Entries;                   // of a map, by key
};

class CKV3FGDToolAttr final : public IBaseToolAttr,
                              public IToolAttr_Value,
                              public IToolAttr_Array,
                              public IToolAttr_Table,
                              public IToolAttr_KV3,
                              public IToolAttr_Map {
public:
    // What the attribute describes, and where that stands. `field` is null for what no key declares.
    struct Place {
        const CFGDGameData& gameData;
        IKV3FGDTargetResolver& resolver;
        const CFGDClass* fgdClass = nullptr;
        const CFGDVariable* field = nullptr;
        CKV3FGDToolAttr* parent = nullptr;
        KV3BasicType undeclaredType = KV3BasicType::Null; // of the value, without a field
        int depth = 0;  // of the type: elements and entries are one deeper than what holds them
        int index = -1; // in the parent, when that is an array
    };
    CKV3FGDToolAttr(const Place& place, const char* name);

    const char* GetName() override { return m_Name.c_str(); }
    ToolAttrType_t GetType() override;
    int GetEditKind() override;
    const char* GetEditSubType() override;
    const KeyValues3* GetMetadata() override;
    IToolAttr_Value* AsValue() override;
    IToolAttr_Array* AsArray() override { return GetType() == TOOLATTR_ARRAY ? this : nullptr; }
    IToolAttr_Table* AsTable() override { return GetType() == TOOLATTR_TABLE ? this : nullptr; }
    IToolAttr_KV3* AsKV3() override { return this; }
    IToolAttr_Map* AsMap() override { return GetType() == TOOLATTR_MAP ? this : nullptr; }
    bool IsWritable(const ToolAttrPath& path) override;
    bool IsHiddenInBasicView(const ToolAttrPath&) override { return GetMetadata()->GetMemberBool("hidden"); }
    bool IsHidden(const ToolAttrPath& path) override;
    const char* GetDisplayName(const ToolAttrPath& path) override;
    uint32_t GetAutoExpand() override;
    const char* GetGroup() override { return GetMetadata()->GetMemberString("group"); }
    bool GetLocalization(CUtlString* tokenSet, CUtlString* key) override;
    int GetSortPriority() override { return GetMetadata()->GetMemberInt("sort_priority"); }
    bool IsImportant() override { return GetMetadata()->GetMemberBool("important"); }
    bool GetOptionFlag() override { return false; }
    bool QueryFlag(const ToolAttrPath&, bool* flag) override { return *flag = !m_Place.field; } // can be removed
    bool RemoveValue(const ToolAttrPath& path) override;
    int GetValueState(const ToolAttrPath& path) override;
    void SetValueState(const ToolAttrPath& path, bool isExplicit) override;
    bool MatchesSnapshot(const ToolAttrPath& path, bool* valid) override;
    bool RestoreSnapshot(const ToolAttrPath& path) override;
    bool GetColor(const ToolAttrPath& path, Color* color) override;
    bool GetIcon(const ToolAttrPath& path, CUtlString* icon) override;
    const char* GetEditor() override;
    void SetRebuildEditorOnChange() override { m_bRebuildEditor = true; }
    bool RebuildEditorOnChange() override;

    bool SetValueFromString(const ToolAttrPath& path, const char* text) override;
    void GetValueAsString(const ToolAttrPath& path, CUtlString* text) override;
    bool GetStringChoices(void* context, const ToolAttrPath& path,
                          CUtlVector<ToolAttrStringChoice_t>& choices) override;
    const ToolAttrIntRange_t* GetIntRange() override { return HasRange() ? &m_IntRange : nullptr; }
    const ToolAttrFloatRange_t* GetFloatRange() override { return HasRange() ? &m_FloatRange : nullptr; }

    int GetCount(const ToolAttrPath& path) override;
    IBaseToolAttr* GetElement(const ToolAttrPath& path, int index) override;
    IBaseToolAttr* InsertElement(const ToolAttrPath& path, int index) override;
    void RemoveElements(const ToolAttrPath& path, int index, int count) override;
    void SwapElements(const ToolAttrPath& path, int a, int b) override;
    bool GetElementStringChoices(void* context, const ToolAttrPath& path,
                                 CUtlVector<ToolAttrStringChoice_t>& choices) override;

    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    void GetTableLocalization(const ToolAttrPath& path, CUtlString* tokenSet, CUtlString* key) override;
    bool GetElementName(const ToolAttrPath& path, CUtlString* name) override;

    const KeyValues3* GetKV3(const ToolAttrPath& path) override;
    KeyValues3* GetKV3ForModify(const ToolAttrPath& path) override;
    void OnKV3Modified(const ToolAttrPath& path) override;

    bool HasIntegerKeys() override { return Type() == FGD_INTMAP; }
    IBaseToolAttr* GetElement(const ToolAttrPath& path, const char* key, bool create) override;
    void GetKeys(const ToolAttrPath& path, CUtlSymbolTable& keys) override;
    bool AddKey(const ToolAttrPath& path, const char* key) override;
    bool RemoveKey(const ToolAttrPath& path, const char* key) override;
    bool RenameKey(const ToolAttrPath& path, const char* oldKey, const char* newKey) override;
    bool GetKeySuggestions(const ToolAttrPath& path, CUtlSymbolTable& keys) override;

private:
    FGDType Type() const { return m_Type.AtDepth(m_Place.depth); }
    const CFGDClass* GetStructClass() const { return GetFGDStructClass(m_Place.gameData, m_Type, m_Place.depth); }
    bool HasRange();
    const KeyValues3* FindIn(const KeyValues3* holder) const;
    const KeyValues3* FindValue(const ToolAttrPath& path, KV3RootQuery* query = nullptr) const;
    CKV3FGDToolAttr* GetEntry(const char* key);
    std::string NormalizeKey(const char* key) const;
    KV3SpecificType GetUndeclaredTextType(const ToolAttrPath& path, const KeyValues3& old);

    const Place m_Place;
    const CUtlString m_Name;
    const CFGDVariableType m_Type; // of the whole field
    KeyValues3 m_Default;          // what a missing value reads as
    ToolAttrIntRange_t m_IntRange;
    ToolAttrFloatRange_t m_FloatRange;
    bool m_bRebuildEditor = false;
    KV3AttributeCache m_Members;
};
