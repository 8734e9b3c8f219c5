#pragma once
// The attributes of declared classes (schemalib/decl.h), for all families of document objects alike.
//
// Every member with a label is an attribute:
//
//     FIELD(CUtlString, m_sBoneName, {}, .key = "bone", .label = "Bone Name", .editor = EDIT_BONE)
//
// A family says once what its classes have in common; its root class answers for all of them:
//
//     constexpr ToolAttrFamily kModelNodes{.root = &CModelDocAtom::s_classInfo, .tokenSet = "modeldoc_editor",
//                                          .keyPrefix = "modeldocattr", .changed = MarkDirty};
//     auto attributes = GetToolAttributes(GetClassInfo(), kModelNodes);

#include "schemalib/decl.h"
#include "toolattr/toolattr.h"

#include <span>

// In FieldOptions::flags, whose low bits are the family's own.
enum ToolAttrFlags : uint32_t {
    TOOLATTR_INVISIBLE = 0x100,
    TOOLATTR_NOT_COPIED = 0x200,
    TOOLATTR_NOT_SAVED = 0x400,
    TOOLATTR_SAVED_WHEN_CHANGED = 0x800, // not while it has its default
    TOOLATTR_HIDDEN_IN_BASIC_VIEW = 0x1000,
    TOOLATTR_DEVELOPER_ONLY = 0x2000,
    TOOLATTR_REBUILD_EDITOR = 0x4000, // after a change
};

struct ToolAttrFamily {
    const ClassInfo* root = nullptr; // what paths point to; null: each class by itself, for plain structures
    const char* tokenSet = "";       // where the names in other languages are
    const char* keyPrefix = "";      // "Prefix.Class.name" is the key there
    bool usesCppNames = false;       // "Class" is the C++ name, whatever documents call the class
    bool enumsAreNumbers = false;    // towards editors
    bool savesAttributes = false;    // they have the facet for saving
    // Both get the path's object. `changing` is called before a member changes, after the path's root was told.
    void (*changing)(void* object, const FieldInfo& field) = nullptr;
    bool (*hidesInBasicView)(const void* object, IBaseToolAttr& attribute) = nullptr;
    // An object like that one with its defaults, which then take the place of snapshots.
    void* (*findDefaults)(const void* object) = nullptr;
};

// The attributes of the class and its bases, those of the bases first. Always the same objects, which live until the
// program ends; derived classes share them, unless they are plain structures. One that a derived class declares again
// takes the place of the base's.
std::span<IBaseToolAttr* const> GetToolAttributes(const ClassInfo& info, const ToolAttrFamily& family);
// By name; null when there is none.
IBaseToolAttr* FindToolAttribute(std::span<IBaseToolAttr* const> attributes, std::string_view name, bool anyCase);

// --- What few members need ------------------------------------------------------------------------------

struct ToolAttrCommand {
    const char *label, *description, *icon;
    bool (*run)(void* object);
};

// FieldOptions::hooks. The object is one of the member's class. Any function may be null.
struct ToolAttrHooks {
    void (*choices)(const void* object, CUtlVector<ToolAttrIntChoice_t>& choices) = nullptr; // may get no object
    // Instead of those.
    bool (*textChoices)(void* context, const ToolAttrPath& path, IBaseToolAttr* attribute,
                        CUtlVector<ToolAttrStringChoice_t>& choices) = nullptr;
    const char* (*displayName)(const void* object) = nullptr;
    bool (*defaultValue)(const void* object, void* value) = nullptr; // in place of the snapshot; false: it has none
    bool (*color)(const void* object, Color* color) = nullptr;
    int (*valueState)(const void* object) = nullptr;
    void (*setValueState)(void* object, bool state) = nullptr;
    // Makes the new elements of an array, as the parameters say; the second function lists what there is to say.
    void (*newElement)(void* object, const KeyValues3& parameters, void* element) = nullptr;
    bool (*elementParameters)(void* object, KeyValues3& parameters) = nullptr;
    std::span<const ToolAttrCommand> commands = {};
};

// The table facet of an object whose attributes a family's table holds.
class CToolAttrTable : public IToolAttr_Table {
public:
    explicit CToolAttrTable(const ToolAttrFamily& family) : m_Family(family) {}
    void GetAttributes(const ToolAttrPath& memberPath, CUtlVector<IBaseToolAttr*>& attributes) override;

private:
    const ToolAttrFamily& m_Family;
};
