#pragma once
// What the game says about its entities: classes with their keys, inputs and outputs.

#include "fgdlib/types.h"
#include "morv0/keyvalues3.h"

#include <array>
#include <memory>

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

    CFGDGameData& m_Owner;
    CUtlString m_Name;        // exact
    CUtlString m_ContextName; // where the names of its keys in other languages are
    std::vector<const CFGDClass*> m_Bases;
    std::vector<CFGDVariable*> m_Variables; // of the game data
    std::vector<CClassInput> m_Inputs;
    std::vector<CClassOutput> m_Outputs;
    KeyValues3 m_Metadata{KV3BasicType::Table};

    // Of classes that come from graphs.
    using GraphRecord = std::array<CUtlString, 5>;
    std::vector<GraphRecord> m_OutputHandlers, m_Bindings;
};

// Owns all classes and keys. Pointers to them stay valid until it ends.
class CFGDGameData {
public:
    CFGDClass& CreateClass(TextView name);
    CFGDVariable& CreateVariable();
    CFGDClass* FindClass(TextView name) const; // exact; null when there is none

    const std::vector<std::unique_ptr<CFGDClass>>& GetClasses() const { return m_Classes; }

private:
    std::vector<std::unique_ptr<CFGDClass>> m_Classes;
    std::vector<std::unique_ptr<CFGDVariable>> m_Variables;
};
