/*
 * Turns smart prop files into definitions linked by pointers, and answers what they want from the
 * host and which definitions they reach. Loading reads the element tree, lets the elements number
 * the names that they refer to, and then loads those names through the library, so one call brings
 * in the whole graph, circles included. Names and pointers are kept in the same order, which is
 * what makes the numbers usable. The library owns what it loads; definitions point to each other
 * without owning.
 */
#include "smartprops/definition.h"

#include "iface/globals.h"
#include "morv0/kv3text.h"
#include "morv0/text.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <set>

CLASS(CSmartPropRoot, void, .label = "Smart Prop",
      .help = "Root of a smart prop, contains a list of elements to evaluate.",
      .metadata = {{"MKDataRoot"},
                   {"MKDataSingleton"},
                   {"MKDataFileExtension", "ksmart"},
                   {"MKDataPreviewWidget", "smart_prop"},
                   {"MKDataUsesComponentEditor"}})

// Calls `visit` for each element of the trees, parents first.
template <class Visitor>
static void VisitElements(std::span<const std::unique_ptr<CSmartPropElement>> elements, const Visitor& visit) {
    // The span makes only the pointers const, so a visitor may change the elements, as
    // ResolveReferences does.
    for (const auto& element : elements) {
        if (!element) continue;
        visit(*element);
        VisitElements(element->GetChildren(), visit);
    }
}

// --- What a definition wants from the outside -----------------------------------------------------------

CUtlVector<SmartPropParameterDesc_t> CSmartPropRoot::CollectParameters() const {
    CUtlVector<SmartPropParameterDesc_t> parameters;
    for (const auto& choice : m_Choices)
        if (choice) parameters.push_back(choice->DescribeParameter());
    for (const auto& variable : m_Variables)
        if (variable && variable->m_bExposeAsParameter && variable->m_nElementID != -1 &&
            !variable->m_VariableName.IsEmpty())
            parameters.push_back(variable->DescribeParameter());
    return parameters;
}

CUtlVector<CUtlString> CSmartPropRoot::CollectPathInputs() const {
    // Holds views into the elements' own strings; the copies are made on return.
    std::set<std::string_view, NoCaseLess> names;
    VisitElements(m_Children, [&](const CSmartPropElement& element) {
        const char* name = element.GetPathInput();
        if (name && *name) names.insert(name); // the first spelling stays
    });
    return {names.begin(), names.end()};
}

// --- References -----------------------------------------------------------------------------------------

int32_t CSmartPropReferenceTable::GetOrAddReference(const CResourceName& name) {
    // An empty name never counts as the owner, even if the owner has no name either. It gets a
    // number, which ResolveReferences maps to null.
    if (!name.IsEmpty() && name == m_Owner) return SELF;
    const int known = m_Names.Find(name);
    return known >= 0 ? known : m_Names.AddToTail(name);
}

const CSmartPropDefinition* CSmartPropDefinition::GetChildDefinition(int32_t index) const {
    // This very object and not the library's, so a definition from MakeDefinition evaluates its
    // edited state where it refers to itself.
    if (index == CSmartPropReferenceTable::SELF) return this;
    return m_References.IsValidIndex(index) ? m_References[index] : nullptr;
}

bool CSmartPropDefinition::ReferencesSmartProp(const CResourceName& target) const {
    // Definitions can refer to each other in a circle; each is queued once, so the search ends.
    std::set<const CSmartPropDefinition*> visited{this};
    std::vector<const CSmartPropDefinition*> waiting{this};
    while (!waiting.empty()) {
        const CSmartPropDefinition& definition = *waiting.back();
        waiting.pop_back();
        // Compares names, not pointers, so a reference counts even if its file could not be
        // loaded.
        if (definition.m_ReferenceNames.HasElement(target)) return true;
        for (const CSmartPropDefinition* reference : definition.m_References)
            if (reference && visited.insert(reference).second) waiting.push_back(reference);
    }
    return false;
}

// --- The library ----------------------------------------------------------------------------------------

static void AddErrors(CUtlString& errors, std::string_view text) {
    if (text.empty()) return;
    if (!errors.empty()) errors += '\n';
    errors += text;
}

const CSmartPropDefinition* CSmartPropLibrary::Load(TextView name, CUtlString* errors) {
    CUtlString text;
    CResourceName resource;
    const CSmartPropDefinition* definition = nullptr;
    if (resource.SetWithExtension(name, ResourceType("ksmart")) && !resource.IsEmpty())
        definition = Load(resource, text);
    else
        AddErrors(text, '"' + std::string(name) + "\" is no name of a smart prop");
    if (errors) *errors = text;
    return definition;
}

const CSmartPropDefinition* CSmartPropLibrary::Load(const CResourceName& name, CUtlString& errors) {
    // The entry exists from here on, still null. A file that can't be read leaves it so, and later
    // calls return that null without trying again or adding errors.
    auto [place, isNew] = m_Definitions.try_emplace(name.GetId());
    if (!isNew) return place->second.get();

    CKeyValues3Context document;
    CUtlString error;
    if (!LoadKV3FromFile(&document, &error, g_pFullFileSystem, name.Get(), "CONTENT", g_KV3Format_SmartProp)) {
        AddErrors(errors, error);
        return nullptr;
    }
    // It is in the list before its references are loaded, which may lead back to it.
    CSmartPropDefinition& definition = *(place->second = std::make_unique<CSmartPropDefinition>());
    definition.m_Name = name;
    definition.m_pRoot = std::make_unique<CSmartPropRoot>();
    CKV3TransferLoadContext context;
    context.m_pContextName = name.Get();
    LoadObject(*definition.m_pRoot, *document.Root(), context);
    AddErrors(errors, context.m_ErrorText);
    // If A and B refer to each other, the inner load stores the pointer to A while A's references
    // are still being filled. They are complete once the outer call returns.
    ResolveReferences(definition, errors);
    return &definition;
}

std::unique_ptr<CSmartPropDefinition>
CSmartPropLibrary::MakeDefinition(TextView name, std::unique_ptr<CSmartPropRoot> root, CUtlString* errors) {
    // It isn't entered in m_Definitions, so Load doesn't find it under its name. `root` must not
    // be null, since ResolveReferences goes through its children.
    auto definition = std::make_unique<CSmartPropDefinition>();
    definition->m_Name.SetWithExtension(name, ResourceType("ksmart"));
    definition->m_pRoot = std::move(root);
    CUtlString text;
    ResolveReferences(*definition, text);
    if (errors) *errors = text;
    return definition;
}

void CSmartPropLibrary::ResolveReferences(CSmartPropDefinition& definition, CUtlString& errors) {
    CSmartPropReferenceTable table(definition.m_Name);
    VisitElements(definition.m_pRoot->m_Children,
                  [&](CSmartPropElement& element) { element.RegisterReferences(table); });
    // The position of a name is the number that elements got for it, so m_References needs an
    // entry for every name, null ones too.
    definition.m_ReferenceNames = table.GetNames();
    for (const CResourceName& name : table.GetNames())
        definition.m_References.push_back(name.IsEmpty() ? nullptr : Load(name, errors));
}
