#pragma once
// Smart-prop definitions: what a .ksmart file holds, and the files that it refers to.
//
//     CSmartPropLibrary library;
//     CUtlString errors;
//     const CSmartPropDefinition* fence = library.Load("smartprops/village/fence_row.ksmart", &errors);
//
// A loaded definition never changes, and any number of threads may evaluate it.

#include "smartprops/element.h"

#include <map>

class CSmartPropRoot {
    FIELDS(CSmartPropRoot)
    FIELD(CSmartPropAttributeInt, m_nMaxDepth, 32,
          .help = "Maximum depth of smart prop evaluation stack during evaluation.")
    FIELD(CUtlVector<std::unique_ptr<CSmartPropVariable>>, m_Variables, {}, .label = "Variables",
          .metadata = {{"MKDataPromoteField", 2}})
    FIELD(CUtlVector<std::unique_ptr<CSmartPropChoice>>, m_Choices, {}, .label = "Choices",
          .metadata = {{"MKDataPromoteField", 2}})
    FIELD(
        CUtlVector<std::unique_ptr<CSmartPropElement>>, m_Children, {},
        .help =
            "List of the root level elements making up the smart prop definition, each element may be an entire tree.",
        .metadata = {{"MKDataPromoteField", 1}})
    END_FIELDS

    // What a user can set on each placed smart prop: all choices, then the variables that are exposed and have an id
    // and a name.
    CUtlVector<SmartPropParameterDesc_t> CollectParameters() const;
    // The names of the paths that elements want from the host, in order, each once.
    CUtlVector<CUtlString> CollectPathInputs() const;
};

// Numbers the other definitions that one refers to.
class CSmartPropReferenceTable {
public:
    static constexpr int32_t SELF = 0x7fffffff;

    explicit CSmartPropReferenceTable(const CResourceName& owner) : m_Owner(owner) {}
    int32_t GetOrAddReference(const CResourceName& name); // SELF for the owner's name
    const CUtlVector<CResourceName>& GetNames() const { return m_Names; }

private:
    CResourceName m_Owner;
    CUtlVector<CResourceName> m_Names;
};

class CSmartPropDefinition {
public:
    const CResourceName& GetName() const { return m_Name; }
    const CSmartPropRoot& GetRoot() const { return *m_pRoot; }
    // By its number in the reference table. Null for a number that isn't there, and for a file that can't be loaded.
    const CSmartPropDefinition* GetChildDefinition(int32_t index) const;
    // Whether it leads to that one, directly or through others.
    bool ReferencesSmartProp(const CResourceName& target) const;

private:
    friend class CSmartPropLibrary;
    CResourceName m_Name;
    std::unique_ptr<CSmartPropRoot> m_pRoot;
    CUtlVector<CResourceName> m_ReferenceNames;
    CUtlVector<const CSmartPropDefinition*> m_References; // of those names; null for files that can't be loaded
};

// Loads definitions, each once, and owns them.
class CSmartPropLibrary {
public:
    // Reads the file from the content folders, with all that it refers to. Null when there is no such file. What can't
    // be read of a definition is left out; `errors` gets a line for everything that went wrong.
    const CSmartPropDefinition* Load(TextView name, CUtlString* errors = nullptr);
    // For a definition that is being edited: it stands for the file of that name in its own evaluations. The library
    // must outlive it.
    std::unique_ptr<CSmartPropDefinition> MakeDefinition(TextView name, std::unique_ptr<CSmartPropRoot> root,
                                                         CUtlString* errors = nullptr);

private:
    const CSmartPropDefinition* Load(const CResourceName& name, CUtlString& errors);
    void ResolveReferences(CSmartPropDefinition& definition, CUtlString& errors);

    std::map<uint64_t, std::unique_ptr<CSmartPropDefinition>> m_Definitions; // by the name's id; null for missing files
};
