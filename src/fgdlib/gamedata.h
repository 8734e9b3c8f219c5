#pragma once
// What the game says about its entities: classes with their keys, inputs and outputs.

#include "fgdlib/types.h"
#include "mathlib/color.h"
#include "mathlib/vector.h"
#include "morv0/keyvalues.h"
#include "morv0/keyvalues3.h"

#include <array>
#include <memory>
#include <optional>

class CFGDClass;

struct CFGDChoice {
    int32_t value = 0;
    CUtlString text = {}, caption = {}, extraText = {}; // the value's text, and what users read
    bool defaultOn = false;
    uint64_t userData = 0;
};

struct CFGDChoiceList {
    FGDType type = FGD_NONE;
    std::vector<CFGDChoice> choices;

    // Adds the choices of a list of the same type that this one lacks.
    void MergeMissingFrom(const CFGDChoiceList& other);
};

// A key of an entity.
class CFGDVariable {
public:
    CUtlString m_Name; // compared without regard to case
    CUtlString m_LongName, m_Description;
    CFGDVariableType m_Type;
    std::unique_ptr<CFGDChoiceList> m_pChoices;

    // The default is a text in game-data files, also of a number, and a document where an asset defines the key.
    bool m_bHasDefaultText = false;
    CUtlString m_DefaultText;
    KeyValues3 m_KV3Default;

    KeyValues3 m_Metadata{KV3BasicType::Table};

    void CopyFrom(const CFGDVariable& other);
    // As a key of an entity has it; flags give the sum of those that are on at first.
    CUtlString GetDefaultValueText() const;
};

enum FGDIOType : int32_t {
    FGD_IO_NONE = -1,
    FGD_IO_VOID,
    FGD_IO_INTEGER,
    FGD_IO_BOOL,
    FGD_IO_STRING,
    FGD_IO_FLOAT,
    FGD_IO_VECTOR,
    FGD_IO_TARGET,
    FGD_IO_COLOR255,
    FGD_IO_SCRIPT,
};

struct CClassInputOutputBase {
    enum Origin : int32_t { FROM_FILE = 1, FROM_ASSET = 2 };

    CUtlString name;
    FGDIOType type = FGD_IO_NONE;
    Origin origin = FROM_FILE;
    CUtlString description;
};
struct CClassInput : CClassInputOutputBase {};
struct CClassOutput : CClassInputOutputBase {};

class CFGDGameData;

// What a declaration begins with: "@PointClass".
enum FGDClassType : int32_t {
    FGDCLASS_UNKNOWN,
    FGDCLASS_BASE,
    FGDCLASS_STRUCT,
    FGDCLASS_OVERRIDE, // adds to a class that is there
    FGDCLASS_POINT,
    FGDCLASS_SOLID,
    FGDCLASS_NPC,
    FGDCLASS_FILTER,
    FGDCLASS_MOVE,
    FGDCLASS_KEYFRAME,
    FGDCLASS_PATH,
    FGDCLASS_PATH_NODE,
    FGDCLASS_CABLE,
    FGDCLASS_NAV_LINK,
    FGDCLASS_MODEL_GAME_DATA,
    FGDCLASS_MODEL_BREAK_COMMAND,
    FGDCLASS_MODEL_ANIM_EVENT,
    FGDCLASS_KDATA,
    FGDCLASS_KDATA_DERIVED,
};

// Something that editors show of such an entity: "studio()", "sphere(radius)".
struct CFGDClassHelper {
    CUtlString name;
    std::vector<CUtlString> parameters;
    KeyValues3 table; // instead of those, for "name{ … }"; else null
};

class CFGDClass {
public:
    explicit CFGDClass(CFGDGameData& owner) : m_Owner(owner) {}
    CFGDClass(const CFGDClass&) = delete;

    CFGDVariable* FindVariable(TextView name) const; // null when there is none
    // The class that declares it: a base, the first one first, or else this class. Null when none does.
    const CFGDClass* FindVariableOwner(TextView name) const;
    // Replaces a key of the same name, except that REMOVE_KEY takes it away, and lists of choices are merged. False
    // when the class doesn't keep the variable.
    bool AddVariable(CFGDVariable& variable);
    void Clear(); // keys, inputs, outputs and graph records

    bool DerivesFrom(const CFGDClass& other) const; // or is that class
    bool HasTag(TextView tag) const;
    void AddTag(TextView tag); // once
    // Takes over what the bases have, once they are complete.
    void ResolveBases();
    // Puts what the other class declares in the place of what is declared here.
    void MergeOverride(CFGDClass& other);

    CFGDGameData& m_Owner;
    CUtlString m_Name;        // exact
    CUtlString m_ContextName; // where the names of its keys in other languages are
    std::vector<const CFGDClass*> m_Bases;
    std::vector<CFGDVariable*> m_Variables; // of the game data
    std::vector<CClassInput> m_Inputs;
    std::vector<CClassOutput> m_Outputs;
    KeyValues3 m_Metadata{KV3BasicType::Table};

    // For editors.
    FGDClassType m_nType = FGDCLASS_UNKNOWN;
    CUtlString m_Description;
    std::vector<CFGDClassHelper> m_Helpers;
    std::vector<CUtlString> m_Tags; // in any letter case
    std::optional<Color> m_Color;
    struct Bounds_t {
        Vector mins{-8, -8, -8}, maxs{8, 8, 8};
    };
    std::optional<Bounds_t> m_Bounds;
    bool m_bHalfGridSnap = false;

    // Of classes that come from graphs.
    using GraphRecord = std::array<CUtlString, 5>;
    std::vector<GraphRecord> m_OutputHandlers, m_Bindings;
};

struct CFGDEntityGroup {
    CUtlString name;
    bool startExpanded = false;
};

struct CFGDVisGroupFilter {
    enum Type : int32_t { TOOLS_MATERIAL, ENTITY_TAG, ASSET_TAG } type;
    KeyValues3 specification;
};

// Owns all classes and keys. Pointers to them stay valid until it ends.
class CFGDGameData {
public:
    CFGDClass& CreateClass(TextView name);
    CFGDVariable& CreateVariable();
    CFGDClass* FindClass(TextView name) const; // exact; null when there is none

    const std::vector<std::unique_ptr<CFGDClass>>& GetClasses() const { return m_Classes; }
    void RemoveClass(const CFGDClass& fgdClass); // it is found no more, but others may derive from it

    std::vector<CFGDEntityGroup> m_EntityGroups;
    std::vector<CFGDVisGroupFilter> m_VisGroupFilters;
    int m_nMapMin = -8192, m_nMapMax = 8192;
    struct GridNav_t {
        int edgeSize, offsetX, offsetY, pickHeight;
    };
    std::optional<GridNav_t> m_GridNav;
    KeyValues m_Items{"Items"}, m_Units{"Units"}; // of the game, by their names

private:
    std::vector<std::unique_ptr<CFGDClass>> m_Classes, m_RemovedClasses;
    std::vector<std::unique_ptr<CFGDVariable>> m_Variables;
};
