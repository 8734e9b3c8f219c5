/*
 * Passes the resource names found in nodes through a table that either collects or exchanges them.
 * ProcessResourceText turns a text into a name, asks the table, and writes the text back only when
 * the table returns true. ProcessTextOfAnyKind first cuts the name out of a longer text and puts
 * the result back in its place. Both tables look names up by id.
 */
#include "mapdoc/resources.h"

#include "mapdoc/nodetypes.h"
#include "mapdoc/ownelements.h"

bool CMapResourceRegistrationTable::ReplaceResource(MapResourceUse_t use, CResourceName& name) {
    if (use == MAPRESOURCE_NOT_NEEDED || name.IsEmpty()) return false;
    // The size is taken before the push, so it is the index of the entry that follows: the third
    // different name gets 2. A known name adds no entry, and its use can only be raised to
    // MAPRESOURCE_NEEDED_FIRST.
    const auto [place, isNew] = m_Indexes.try_emplace(name.GetId(), m_Resources.size());
    if (isNew)
        m_Resources.push_back({name, use});
    else if (use == MAPRESOURCE_NEEDED_FIRST)
        m_Resources[place->second].use = use;
    return false;
}

void CMapResourceReplacementTable::AddReplacement(TextView from, TextView to) {
    CResourceName oldName, newName;
    if (oldName.Set(from) && newName.Set(to) && !oldName.IsEmpty())
        m_Replacements.try_emplace(oldName.GetId(), std::move(newName));
}

bool CMapResourceReplacementTable::ReplaceResource(MapResourceUse_t, CResourceName& name) {
    // One lookup per call: with a to b and b to c in the table, a becomes b, not c. The use plays
    // no part.
    const auto found = m_Replacements.find(name.GetId());
    if (found == m_Replacements.end()) return false;
    name = found->second;
    return true;
}

bool ProcessResourceText(IMapResourceReplacementTable& table, MapResourceUse_t use, CUtlString& text) {
    CResourceName name;
    // What is no name of a resource is left alone, and without a warning: keys hold all kinds of texts.
    if (text.IsEmpty() || !GetResourceTypeFromExtension(text) || !name.Set(text) || name.IsEmpty()) return false;
    if (!table.ReplaceResource(use, name)) return false;
    text = name.GetName();
    return true;
}

NameInText_t FindNameInText(std::string_view text) {
    constexpr std::string_view kPrefix = "ref://", kCompiled = "_c";
    const size_t begin = StartsWithNoCase(text, kPrefix) ? kPrefix.size() : 0;
    size_t end = std::min(text.find(':', begin + 2), text.size()); // behind that of a drive
    if (text.substr(begin, end - begin).ends_with(kCompiled)) end -= kCompiled.size();
    return {begin, end};
}

bool ProcessTextOfAnyKind(IMapResourceReplacementTable& table, MapResourceUse_t use, CUtlString& text) {
    if (text.find('.') == text.npos) return false; // maps have a million of these
    const auto [begin, end] = FindNameInText(text);
    CUtlString name = text.substr(begin, end - begin);
    const std::string extension = GetFileExtension(name);
    const char first = extension.empty() ? '0' : LowerChar(extension[0]); // most texts with a dot are numbers
    // An empty extension has become '0' and fails the letter test, so name[0] is read only when
    // the name has characters.
    if (first < 'a' || first > 'z' || K_IsAbsolutePath(name) || name[0] == '/') return false;
    const bool isResource = extension[0] == 'k'; // kmdl, kmat and so on, but not "door.Kill"
    if (!ProcessResourceText(table, isResource ? use : MAPRESOURCE_NOT_NEEDED, name)) return false;
    text = text.substr(0, begin) + name + text.substr(end);
    return true;
}

void ListShownResources(IMapResourceReplacementTable& table, CMapNode& shown) {
    struct ReadOnly final : IMapResourceReplacementTable {
        explicit ReadOnly(IMapResourceReplacementTable& table) : m_Table(table) {}
        bool ReplaceResource(MapResourceUse_t use, CResourceName& name) override {
            // The table may overwrite the name it is given, so it gets a copy. Returning false
            // then tells the node that there is nothing to store.
            CResourceName copy = name;
            m_Table.ReplaceResource(use, copy);
            return false;
        }
        bool IncludesGeneratedContent() const override { return m_Table.IncludesGeneratedContent(); }
        IMapResourceReplacementTable& m_Table;
    } readOnly(table);
    shown.ProcessResources(readOnly);
    for (CMapNode* node : shown.GetAllChildren(MAPWALK_SKIP_WORLDS)) node->ProcessResources(readOnly);
}

// Nodes of types that this program doesn't know say nothing of their resources, but these are still texts in elements.
static void ProcessAllTexts(IMapResourceReplacementTable& table, CMapNode& node) {
    const auto process = [&](CUtlSymbolLarge value) -> std::optional<CUtlSymbolLarge> {
        CUtlString text = value.String();
        // No value means no change, and the loops below then leave the attribute unset.
        if (!ProcessTextOfAnyKind(table, MAPRESOURCE_USED, text)) return {};
        return g_pDataModel->GetSymbol(text);
    };
    for (CDmElement* element : CollectOwnElements(node))
        for (CDmAttribute* a = element->FirstAttribute(); a; a = a->NextAttribute()) {
            if (a->GetType() == DmAttributeType_t::String)
                if (const auto name = process(a->GetValue<CUtlSymbolLarge>())) a->SetValue(*name);
            CDmArrayRef<CUtlSymbolLarge> texts(a);
            for (int i = 0; i < texts.Count(); ++i)
                if (const auto name = process(texts[i])) texts.Set(i, *name);
        }
}

void CMapNode::ProcessResources(IMapResourceReplacementTable& table) {
    for (const auto& helper : m_Helpers) helper->ProcessResources(table);
    if (IsStandInForType(*this)) ProcessAllTexts(table, *this);
}
