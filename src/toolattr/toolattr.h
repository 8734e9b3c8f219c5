#pragma once
// How editors see the members of document objects: as attributes that they list, show, change, copy and reset.
//
// An attribute describes one member of a class and holds no value; all objects of the class share it. Whoever reads or
// writes a value says which object is meant:
//
//     if (IToolAttr_Value* value = attribute->AsValue()) value->SetValueFromString(node->GetPath(), "12");
//
// What a value can do depends on its kind and is asked of facets: a single value, an array, a table of further
// attributes, a map, a document. Every change tells the path's root before and after.
//
// attributetable.h makes the attributes of declared classes. The order of the functions is what editors rely on.

#include "mathlib/color.h"
#include "morv0/keyvalues3.h"
#include "morv0/stringtoken.h"
#include "morv0/symbols.h"
#include "morv0/vector.h"

class CKV3TransferLoadContext;
class CKV3TransferSaveContext;
class IBaseToolAttr;
struct ToolAttrPath;

// --- Which object ---------------------------------------------------------------------------------------

class IToolAttrNotifyRoot {
public:
    virtual void OnPreChange(const ToolAttrPath& path, IBaseToolAttr* attribute) = 0; // the time to record undo
    virtual void OnChanged(const ToolAttrPath& path, IBaseToolAttr* attribute) = 0;
    virtual void* GetReserved() { return nullptr; }
    virtual const char* GetReservedText() { return ""; }

protected:
    ~IToolAttrNotifyRoot() = default;
};

// The object whose attributes are meant. An attribute treats an object of another class as missing: it reads 0 or
// nothing, and changes nothing. Nobody keeps a path.
struct ToolAttrPath {
    IToolAttrNotifyRoot* m_pRoot = nullptr; // may be null: nobody is told
    const char* m_pClassName = "";          // that m_pObject is a pointer to
    CUtlStringToken m_ClassToken;
    void* m_pObject = nullptr;

    ToolAttrPath() = default;
    ToolAttrPath(IToolAttrNotifyRoot* root, const char* className, void* object)
        : m_pRoot(root), m_pClassName(className), m_ClassToken(className), m_pObject(object) {}

    // The root may keep what it is given until it returns, and change it.
    void NotifyPreChange(IBaseToolAttr* attribute) const {
        if (m_pRoot) m_pRoot->OnPreChange(ToolAttrPath(*this), attribute);
    }
    void NotifyChanged(IBaseToolAttr* attribute) const {
        if (m_pRoot) m_pRoot->OnChanged(ToolAttrPath(*this), attribute);
    }
};

// --- What editors are told ------------------------------------------------------------------------------

enum ToolAttrType_t : int32_t {
    TOOLATTR_UNTYPED = -1,
    TOOLATTR_BOOL,
    TOOLATTR_INT,
    TOOLATTR_UINT64,
    TOOLATTR_FLOAT,
    TOOLATTR_VECTOR,
    TOOLATTR_VECTOR2D,
    TOOLATTR_VECTOR4D,
    TOOLATTR_ANGLES,
    TOOLATTR_COLOR,
    TOOLATTR_COLOR_ALPHA, // the alpha is edited too
    TOOLATTR_STRING,      // and whatever isn't listed here
    TOOLATTR_FLAGS,
    TOOLATTR_ARRAY,
    TOOLATTR_TABLE,
    TOOLATTR_MAP,
    TOOLATTR_KV3,
    TOOLATTR_TAG = 17, // there or not there
};

// How a value is edited. Families of objects add their own.
enum ToolAttrEditKind_t : int32_t {
    EDIT_PLAIN,
    EDIT_RANGE,
    EDIT_CHOICES,
    EDIT_SUGGESTIONS,
    EDIT_GRADIENT,
    EDIT_TEXT_BLOCK,
    EDIT_SOUND,
    EDIT_DATA_CHOICE,
    EDIT_RESOURCE, // of the type that the sub-type names
};

template <class T> struct ToolAttrRange {
    T minimum = 0, maximum = 0;
    bool flag = false;
    T step = 0;
};
using ToolAttrIntRange_t = ToolAttrRange<int32_t>;
using ToolAttrFloatRange_t = ToolAttrRange<float>;

template <class T> struct ToolAttrChoice {
    T value{};
    CUtlString text, secondText;
    uint64_t userData = 0;
};
using ToolAttrIntChoice_t = ToolAttrChoice<int32_t>;
using ToolAttrStringChoice_t = ToolAttrChoice<CUtlString>;

struct ToolAttrCommandInfo_t {
    CUtlString id;
    CUtlString label, description, icon;
    int32_t kind = 3; // a command of the object's class
};

// --- Facets ---------------------------------------------------------------------------------------------

class IToolAttr_Value {
public:
    virtual ToolAttrType_t GetTypedValueType() { return TOOLATTR_UNTYPED; }
    virtual bool SetValueFromString(const ToolAttrPath& path, const char* text) = 0;
    virtual void GetValueAsString(const ToolAttrPath& path, CUtlString* text) = 0;
    // False when there is nothing to choose from. `context` is handed on to the function that lists the choices.
    virtual bool GetStringChoices(void* /*context*/, const ToolAttrPath&, CUtlVector<ToolAttrStringChoice_t>&) {
        return false;
    }
    virtual const ToolAttrIntRange_t* GetIntRange() { return nullptr; }
    virtual const ToolAttrFloatRange_t* GetFloatRange() { return nullptr; }

protected:
    ~IToolAttr_Value() = default;
};

// Values of the member's own type, which GetTypedValueType tells.
class IToolAttr_TypedValue : public IToolAttr_Value {
public:
    virtual bool SetValue(const ToolAttrPath& path, const void* value) = 0;
    virtual void GetValue(const ToolAttrPath& path, void* value) = 0;
    virtual bool GetChoices(const ToolAttrPath& path, CUtlVector<ToolAttrIntChoice_t>& choices) = 0;

protected:
    ~IToolAttr_TypedValue() = default;
};

class IToolAttr_Array {
public:
    virtual int GetCount(const ToolAttrPath& path) = 0;
    // The attribute of whatever stands at the index, whether or not there is something yet.
    virtual IBaseToolAttr* GetElement(const ToolAttrPath& path, int index) = 0;
    virtual IBaseToolAttr* InsertElement(const ToolAttrPath& path, int index) = 0; // null when nothing was inserted
    virtual void RemoveElements(const ToolAttrPath& path, int index, int count) = 0;
    virtual void SwapElements(const ToolAttrPath& path, int a, int b) = 0;
    virtual bool GetElementStringChoices(void* /*context*/, const ToolAttrPath&, CUtlVector<ToolAttrStringChoice_t>&) {
        return false;
    }
    virtual bool IsEditable() { return true; }
    virtual const ToolAttrIntRange_t* GetElementIntRange() { return nullptr; }
    virtual const ToolAttrFloatRange_t* GetElementFloatRange() { return nullptr; }
    virtual bool GetReserved() { return false; }
    // For arrays whose elements are made by their owner: see GetInsertMode.
    virtual IBaseToolAttr* InsertElementWithContext(const ToolAttrPath&, int /*index*/, const KeyValues3*) {
        return nullptr;
    }
    // 0: new elements have their defaults. 1: the owner makes them. 2: it is told how with a table of parameters.
    virtual int GetInsertMode() { return 0; }

protected:
    ~IToolAttr_Array() = default;
};

class IToolAttr_Table {
public:
    // Where the members are: their attributes are used with that path.
    virtual void GetMemberPath(const ToolAttrPath& path, ToolAttrPath* memberPath) { *memberPath = path; }
    virtual void GetAttributes(const ToolAttrPath& memberPath, CUtlVector<IBaseToolAttr*>& attributes) = 0;
    virtual void GetTableLocalization(const ToolAttrPath&, CUtlString* /*tokenSet*/, CUtlString* /*key*/) {}
    virtual bool GetTableNameAndHelp(const ToolAttrPath&, CUtlString* /*name*/, CUtlString* /*help*/) { return false; }
    virtual bool GetElementName(const ToolAttrPath&, CUtlString*) { return false; }
    virtual const char* GetReservedText() { return ""; }
    virtual bool GetReserved1() { return false; }
    virtual bool GetReserved2() { return false; }

protected:
    ~IToolAttr_Table() = default;
};

class IToolAttr_KV3 {
public:
    virtual const KeyValues3* GetKV3(const ToolAttrPath& path) = 0;
    virtual KeyValues3* GetKV3ForModify(const ToolAttrPath& path) = 0;
    virtual void OnKV3Modified(const ToolAttrPath& path) = 0; // to be called after such a change

protected:
    ~IToolAttr_KV3() = default;
};

class IToolAttr_SaveLoad {
public:
    // A member of the context's current table. One that is missing there gives the attribute its snapshot back.
    virtual void Save(const ToolAttrPath& path, CKV3TransferSaveContext& context) = 0;
    virtual void Load(const ToolAttrPath& path, CKV3TransferLoadContext& context) = 0;
    virtual bool IsSaveEnabled() = 0;
    virtual bool SaveOnlyWhenNotDefault() = 0; // the value isn't saved while it matches the snapshot

protected:
    ~IToolAttr_SaveLoad() = default;
};

class IToolAttr_Map {
public:
    virtual bool HasIntegerKeys() = 0;
    // Null when there is no such key, unless it is to be created.
    virtual IBaseToolAttr* GetElement(const ToolAttrPath& path, const char* key, bool create) = 0;
    virtual void GetKeys(const ToolAttrPath& path, CUtlSymbolTable& keys) = 0;
    virtual bool AddKey(const ToolAttrPath& path, const char* key) = 0; // false when it is there
    virtual bool RemoveKey(const ToolAttrPath& path, const char* key) = 0;
    virtual bool RenameKey(const ToolAttrPath& path, const char* oldKey, const char* newKey) = 0;
    virtual bool GetKeySuggestions(const ToolAttrPath& path, CUtlSymbolTable& keys) = 0; // true: no others are allowed

protected:
    ~IToolAttr_Map() = default;
};

// --- The attribute --------------------------------------------------------------------------------------

class IBaseToolAttr {
public:
    virtual ~IBaseToolAttr() = default;
    virtual const char* GetName() = 0; // its key
    virtual const char* GetClassName() { return ""; }
    virtual const char* GetLocTokenSet() { return ""; }
    virtual const char* GetLocKey() { return ""; }
    virtual ToolAttrType_t GetType() = 0;
    virtual int GetEditKind() { return EDIT_PLAIN; }
    virtual const char* GetEditSubType() { return ""; }
    virtual const KeyValues3* GetMetadata();
    virtual IToolAttr_Value* AsValue() { return nullptr; }
    virtual IToolAttr_Array* AsArray() { return nullptr; }
    virtual IToolAttr_Table* AsTable() { return nullptr; }
    virtual IToolAttr_KV3* AsKV3() { return nullptr; }
    virtual IToolAttr_SaveLoad* AsSaveLoad() { return nullptr; }
    virtual IToolAttr_Map* AsMap() { return nullptr; }
    virtual void* AsReserved() { return nullptr; }
    virtual bool IsWritable(const ToolAttrPath&) { return true; }
    virtual bool IsHiddenInBasicView(const ToolAttrPath&) { return false; }
    virtual bool IsHidden(const ToolAttrPath&) { return false; }
    virtual const char* GetDisplayName(const ToolAttrPath&) { return GetName(); }
    virtual uint32_t GetAutoExpand() { return 0; }
    virtual const char* GetGroup() { return ""; }
    virtual bool GetLocalization(CUtlString* /*tokenSet*/, CUtlString* /*key*/) { return false; }
    virtual bool GetDisplayNameAndHelp(CUtlString* /*name*/, CUtlString* /*help*/) { return false; }
    virtual int GetSortPriority() { return 0; }
    virtual bool IsImportant() { return false; }
    virtual bool GetOptionFlag() { return true; }
    virtual bool QueryFlag(const ToolAttrPath&, bool* flag) { return *flag = false; }
    virtual bool RemoveValue(const ToolAttrPath&) { return false; } // false when it can't be removed
    virtual int GetValueState(const ToolAttrPath&) { return 0; }
    virtual void SetValueState(const ToolAttrPath&, bool) {}
    // The snapshot is the value that counts as the default. One for all objects of the class.
    virtual bool MatchesSnapshot(const ToolAttrPath&, bool* valid) {
        if (valid) *valid = false;
        return false;
    }
    virtual bool RestoreSnapshot(const ToolAttrPath&) { return false; }
    virtual bool CaptureSnapshot(const ToolAttrPath&) { return false; }
    virtual bool CopyValue(const ToolAttrPath& /*source*/, const ToolAttrPath& /*target*/) { return false; }
    virtual void GetCustomCommands(CUtlVector<ToolAttrCommandInfo_t>&) {}
    virtual bool RunCustomCommand(const ToolAttrPath&, const char* /*id*/) { return false; }
    virtual bool GetColor(const ToolAttrPath&, Color*) { return false; }
    virtual bool GetIcon(const ToolAttrPath&, CUtlString*) { return false; }
    virtual const char* GetEditor(); // the metadata "editor"
    virtual void SetRebuildEditorOnChange() {}
    virtual bool RebuildEditorOnChange() { return false; }
    // What can be said about a new element of an array: see IToolAttr_Array::GetInsertMode.
    virtual bool GetInsertParameters(const ToolAttrPath&, KeyValues3& /*parameters*/) { return false; }
};
