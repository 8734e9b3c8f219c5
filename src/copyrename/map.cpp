// Maps. Any text of any element may name a file: nodes of dozens of types do, and those of types to come will.

#include "common/html.h"
#include "copyrename/create.h"
#include "copyrename/elementdocument.h"
#include "copyrename/names.h"
#include "datamodel/light/dmx.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/scriptkeys.h"
#include "mapdoc/resources.h"

#include <algorithm>

namespace {

constexpr FixupTexts_t kTexts{
    .begin = "&nbsp;&nbsp;Fixing up references in KMAP file:<br>&nbsp;&nbsp;{path}<br>\n",
    .preview = "<font color = orange>&nbsp;&nbsp;PREVIEW: File saved kmap: {path} <br></font>\n",
    .saved = "&nbsp;&nbsp;File saved kmap: {path} <br>\n",
    .writeFailed = "<font color=red>&nbsp;&nbsp;ERROR: Failed to save kmap: {path}</font><br>\n",
};

// Texts whose names contain these are files, also of kinds that nobody knows.
constexpr std::string_view kFileAttributes[] = {"targetMapPath", "postprocessing", "skyname"};
// The elements that hold the keys of entities.
constexpr std::string_view kKeysElement = "EditGameClassProps", kClassKey = "classname";

bool IsFile(CCopyRename_Base& map, std::string_view attribute, std::string_view name) {
    const std::string extension = GetFileExtension(name);
    if (extension.empty()) return false;
    if (IsHandledExtension(extension)) return true;
    if (std::ranges::any_of(kFileAttributes, [&](auto part) { return K_stristr_fast(attribute, part) != part.npos; }))
        return true;
    // Most texts with a dot are numbers.
    const bool isNumber =
        std::ranges::none_of(extension, [](char c) { return LowerChar(c) >= 'a' && LowerChar(c) <= 'z'; });
    return !isNumber && map.FindAsset(NormalizeFileName(ToModRelativeName(name)));
}

// Says of each text of a map whether it names files, and asks the visitor for them. Whoever lists the references and
// whoever rewrites them show it the same texts.
class MapTexts {
public:
    explicit MapTexts(CReferenceVisitor& visit) : m_Visit(visit) {}

    // The element whose texts come next. `className` is what its "classname" says.
    void BeginElement(std::string_view type, std::string_view className) {
        m_pScriptKeys = type == kKeysElement ? &FindScriptKeys(std::string(className)) : nullptr;
    }

    // The text that takes this one's place; nothing when it stays.
    std::optional<CUtlString> Visit(std::string_view attribute, std::string_view text) {
        const auto isSame = [&](std::string_view key) { return K_stricmp_fast(key, attribute) == 0; };
        if (m_pScriptKeys && std::ranges::any_of(*m_pScriptKeys, isSame)) return VisitScripts(text);

        const auto [begin, end] = FindNameInText(text);
        if (!IsFile(m_Visit.m_Handler, attribute, text.substr(begin, end - begin))) return std::nullopt;
        std::optional<CUtlString> newText = m_Visit(text.substr(0, end));
        if (newText) *newText += text.substr(end);
        return newText;
    }

    bool IsOk() const { return m_bOk; } // else the report says what can't be named

private:
    const std::vector<std::string_view>& FindScriptKeys(const std::string& className) {
        const auto [keys, isNew] = m_ScriptKeys.try_emplace(className);
        const CFGDClass* entityClass = isNew ? GetEditorOptions().GetGameData().FindClass(className) : nullptr;
        if (entityClass)
            for (const CFGDVariable* variable : entityClass->m_Variables)
                if (IsScriptKeyType(variable->m_Type.type)) keys->second.push_back(variable->m_Name);
        return keys->second;
    }

    std::optional<CUtlString> VisitScripts(std::string_view text) {
        CUtlString scripts(text);
        const bool hasChanged = ReplaceScripts(scripts, [&](CUtlString& path) {
            const std::optional<CUtlString> newPath = m_Visit(path);
            if (!newPath) return false;
            if (!CanKeysNameScript(*newPath)) {
                m_bOk = false;
                m_Visit.m_Report.Append(
                    FormatHtml("<font color=red>&nbsp;&nbsp;ERROR: Entities name the script %s, and "
                               "they can't name it as %s.</font><br>\n",
                               path,
                               *newPath));
            }
            path = *newPath;
            return true;
        });
        return hasChanged ? std::optional(scripts) : std::nullopt;
    }

    CReferenceVisitor& m_Visit;
    std::unordered_map<std::string, std::vector<std::string_view>> m_ScriptKeys; // by the class of entities
    const std::vector<std::string_view>* m_pScriptKeys = nullptr;                // of the element
    bool m_bOk = true;
};

// The elements alone lose nothing that the library of maps doesn't know.
class MapElements final : public CElementDocument {
    bool VisitReferences(CReferenceVisitor& visit) override {
        MapTexts texts(visit);
        for (const CDmElement* element : GetElements()) {
            texts.BeginElement(element->GetTypeString(), element->GetValue<CUtlSymbolLarge>(kClassKey).String());
            for (CDmAttribute* a = element->FirstAttribute(); a; a = a->NextAttribute()) {
                if (a->GetType() == DmAttributeType_t::String)
                    if (const auto newText = texts.Visit(a->GetName(), a->GetValue<CUtlSymbolLarge>().String()))
                        a->SetValue(newText->c_str());
                CDmArrayRef<CUtlSymbolLarge> items(a);
                for (int i = 0; i < items.Count(); ++i)
                    if (const auto newText = texts.Visit(a->GetName(), items[i].String()))
                        items.Set(i, g_pDataModel->GetSymbol(*newText));
            }
        }
        return texts.IsOk();
    }
};

bool ListMap(CReferenceVisitor& visit, const CDmxContext& map) {
    MapTexts texts(visit);
    for (const CDmxElement* root : {map.GetRoot(), map.GetPrefixElement()})
        VisitDmxElements(root, [&](const CDmxElement& element) {
            texts.BeginElement(element.type, element.FindString(kClassKey));
            for (const CDmxAttribute& attribute : element.attributes)
                for (const std::string_view text : attribute.GetStrings()) texts.Visit(attribute.name, text);
        });
    return texts.IsOk();
}

class ListedMap final : public CListedElementDocument {
    bool VisitReferences(CReferenceVisitor& visit) override { return ListMap(visit, m_File); }
};

// False when only the elements can tell.
bool CheckMap(CReferenceVisitor& visit) {
    CBufferString report;
    CReferenceVisitor check(visit.m_Handler, visit.m_Request, visit.m_File, report, true);
    if (!FixupDocument(check, kTexts, NewElementDocument<ListedMap>)) return false;
    visit.m_Report.Append(report);
    if (check.HasChanges()) visit.NoteChange();
    return true;
}

class CCopyRename_Map final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor& visit) override {
        if (!visit.IsListing() && !visit.WritesFile() && CheckMap(visit)) return true;
        return FixupElementFile(
            visit, kTexts, NewElementDocument<MapElements>, [&](const CDmxContext& map) { ListMap(visit, map); });
    }
    void CollectChildren(HandlerList& out, HandlerVisitSet& visited) override;
};

void CCopyRename_Map::CollectChildren(HandlerList& out, HandlerVisitSet& visited) {
    HandlerList own;
    CCopyRename_Base::CollectChildren(own, visited);
    for (CCopyRename_Base* child : own) {
        // What only an optional map needs is optional as well.
        if (m_nReferenceKind == EReferenceKind::Optional && !out.HasElement(child))
            child->m_nReferenceKind = EReferenceKind::Optional;
        out.Add(child);
    }
}

} // namespace

std::unique_ptr<CCopyRename_Base> CreateMapHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_Map>(origin);
}
