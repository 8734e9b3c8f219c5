// Nodes that the game's data describes: their class and keys.

#include "mapdoc/gamedata/gamedatanode.h"

#include "datamodel/derivedids.h"
#include "datamodel/savedids.h"
#include "entity2/keyvalues.h"
#include "fgdlib/family.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/gamedata/entitykeys.h"
#include "mapdoc/gamedata/ownkeys.h"
#include "mapdoc/kv3elements.h"
#include "mapdoc/mapassetclasses.h"
#include "mapdoc/mapdoc.h"
#include "morv0/keyvalues.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"
#include "morv0/parse.h"
#include "schemalib/platform_types.h"

CLASS(CEditGameClassProps, CDmElement, .name = "EditGameClassProps")
CLASS(CMapGameDataNode, CMapEntityIONode)

// --- The element with the keys --------------------------------------------------------------------------

template <class Visit> static void ForEachKeyAttribute(const CEditGameClassProps& keys, const Visit& visit) {
    std::vector<CDmAttribute*> attributes; // the newest comes first
    for (CDmAttribute* a = keys.FirstAttribute(); a; a = a->NextAttribute())
        if (a->GetType() == DmAttributeType_t::String && !keys.IsNameAttribute(a)) attributes.push_back(a);
    // Backwards, so that visitors get the keys in the order they were added. A visitor must not
    // remove attributes, as the pointers were gathered beforehand; RemoveCaseDuplicates therefore
    // only notes names and removes them afterwards.
    for (auto a = attributes.rbegin(); a != attributes.rend(); ++a) visit(**a);
}

// Letter case doesn't matter, and only string attributes count, so a key that is stored as a
// number isn't found. The walk goes on after a match, because the last match is the oldest.
CDmAttribute* CEditGameClassProps::FindKey(const char* key) const {
    CDmAttribute* found = nullptr;
    for (CDmAttribute* a = FirstAttribute(); a; a = a->NextAttribute())
        if (a->GetType() == DmAttributeType_t::String && !K_stricmp_fast(a->GetName(), key))
            found = a; // the oldest counts
    return found;
}

CDmElement* CEditGameClassProps::GetTypesElement() const {
    const CDmAttribute* attribute = GetAttribute(TYPES);
    return attribute && attribute->GetType() == DmAttributeType_t::Element ? attribute->GetValueElement() : nullptr;
}

// The element under TYPES has attributes named like the keys, and the type of such an attribute is
// the answer. A key without one there is a string.
DmAttributeType_t CEditGameClassProps::GetStoredType(const char* key) const {
    if (const CDmElement* types = GetTypesElement())
        for (const CDmAttribute* a = types->FirstAttribute(); a; a = a->NextAttribute())
            if (!types->IsNameAttribute(a) && !K_stricmp_fast(a->GetName(), key)) return a->GetType();
    return DmAttributeType_t::String;
}

void CEditGameClassProps::RemoveKey(const char* key) {
    // Removes every spelling of the key, whatever its type, together with its entries in the types
    // element. Attributes are gathered before the first one goes, as removal would break the walk
    // along the list.
    for (CDmElement* element : {GetTypesElement(), static_cast<CDmElement*>(this)}) {
        if (!element) continue;
        std::vector<CDmAttribute*> attributes;
        for (CDmAttribute* a = element->FirstAttribute(); a; a = a->NextAttribute())
            if (!element->IsNameAttribute(a) && !K_stricmp_fast(a->GetName(), key)) attributes.push_back(a);
        for (CDmAttribute* attribute : attributes) element->RemoveAttributeByPtr(attribute);
    }
}

// Of keys that differ only in letter case the oldest stays, unless a later one is spelled just as
// the class has it. With "Model" before "model" and a class that declares "model", the swap keeps
// "model"; without a class "Model" stays.
void CEditGameClassProps::RemoveCaseDuplicates(const CFGDClass* fgdClass) {
    std::vector<CDmAttribute*> kept;
    std::vector<CUtlString> removed;
    ForEachKeyAttribute(*this, [&](CDmAttribute& attribute) {
        const auto twin = std::ranges::find_if(
            kept, [&](const CDmAttribute* other) { return !K_stricmp_fast(other->GetName(), attribute.GetName()); });
        if (twin == kept.end()) return kept.push_back(&attribute);
        const CFGDVariable* variable = fgdClass ? fgdClass->FindVariable(attribute.GetName()) : nullptr;
        CDmAttribute* loser = &attribute;
        if (variable && variable->m_Name == attribute.GetName()) std::swap(loser, *twin);
        Warning("Found duplicate attributes: keeping '%s' and removing '%s' < %s >\n",
                (*twin)->GetName(),
                loser->GetName(),
                loser->GetValue<CUtlSymbolLarge>().String());
        // The name is copied, since it must outlast the attribute it comes from.
        removed.push_back(loser->GetName());
    });
    CDmElement* types = GetTypesElement();
    for (const CUtlString& name : removed) {
        if (types) types->RemoveAttribute(name);
        RemoveAttribute(name);
    }
}

void CEditGameClassProps::OnAttributeAdded(CDmAttribute* attribute) {
    attribute->AddFlag(DMATTRIBUTE_NOTIFY);
    // Undo brings an attribute back together with its value, so the change is told here.
    if (g_pDataModel->IsUndoing()) OnAttributeChanged(attribute); // else the value is still to come
}

// Older maps named compiled models.
void CEditGameClassProps::OnElementUnserialized() {
    // The same flag that OnAttributeAdded sets, for the attributes that are there once the element
    // has been read.
    for (CDmAttribute* a = FirstAttribute(); a; a = a->NextAttribute()) a->AddFlag(DMATTRIBUTE_NOTIFY);
    if (TextView(m_ClassName.Get().String()) != "prop_static") return;
    CDmAttribute* model = FindKey("model");
    const std::string_view name = model ? model->GetValue<CUtlSymbolLarge>().String() : "";
    // "a.kmdl_c" loses its last two characters and becomes "a.kmdl". The string is needed because
    // a shortened view has no terminator of its own.
    if (name.ends_with("kmdl_c")) model->SetValue(std::string(name.substr(0, name.size() - 2)).c_str());
}

// --- The class ------------------------------------------------------------------------------------------

const char* CMapGameDataNode::GetGameClassName() const {
    const CEditGameClassProps* keys = m_EntityProperties;
    return keys ? keys->m_ClassName.Get().String() : "";
}

namespace {
// Entities that name a changed asset have other keys.
class MapAssetClasses final : public CFGDFromAssetRegistry, private IAssetFileListener {
public:
    // Registers only when the host's system is another than the one remembered, so it can run at
    // each access through GetMapAssetClasses, and systems that appear later are still picked up.
    void ListenToHost() {
        if (g_pAssetSystem && std::exchange(m_pAssets, g_pAssetSystem) != g_pAssetSystem)
            g_pAssetSystem->AddAssetFileListener(this);
        if (g_pResourceSystem && std::exchange(m_pResources, g_pResourceSystem) != g_pResourceSystem)
            g_pResourceSystem->AddListener(this);
    }
    // Takes itself off only those systems that are still the host's, because a remembered pointer
    // may be to one that has ended. With the pointers cleared, a later ListenToHost registers
    // anew.
    void ForgetHost() {
        if (m_pAssets && m_pAssets == g_pAssetSystem) m_pAssets->RemoveAssetFileListener(this);
        if (m_pResources && m_pResources == g_pResourceSystem) m_pResources->RemoveListener(this);
        m_pAssets = nullptr;
        m_pResources = nullptr;
        ReleaseAssets();
    }

private:
    // Scenes, and what couldn't be loaded yet. Of loaded resources, the host tells when it has loaded them anew.
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override {
        std::vector<const char*> names;
        for (const AssetFileChange_t& change : changes)
            if (!g_pResourceSystem || !g_pResourceSystem->FindResource(change.asset->GetName()))
                names.push_back(change.asset->GetName());
        OnAssetsChanged(names);
    }
    void OnClassesChanged(std::span<AssetFGDEntry* const> entries) override {
        GetMapEvents().Fire(kAssetFGDChanged, &entries);
        // Looks through all elements, of whatever document, for nodes with a key that names one of
        // the changed assets. Asset classes are recognised by their address. The return leaves the
        // lambda, so a node is told once even if several of its keys match.
        g_pDataModel->ForEachElement([&](CDmElement& element) {
            auto* node = ElementCast<CMapGameDataNode>(&element);
            const CMapDoc* document = node && !node->GetAssetKeys().empty() ? node->GetMapDoc() : nullptr;
            if (!document) return;
            for (const CMapGameDataNode::AssetKey_t& key : node->GetAssetKeys())
                for (const AssetFGDEntry* entry : entries)
                    if (key.FindAssetClass(*node) == &entry->fgdClass)
                        return document->FireEvent(kMapNodeAttributeListChanged, node);
        });
    }
    IAssetSystem* m_pAssets = nullptr;
    IResourceSystem* m_pResources = nullptr;
};

MapAssetClasses& GetRegistry() {
    static auto& registry = *new MapAssetClasses; // nodes may outlive every static object
    return registry;
}
} // namespace

CFGDFromAssetRegistry& GetMapAssetClasses() {
    GetRegistry().ListenToHost();
    return GetRegistry();
}
void ForgetMapAssetClasses() { GetRegistry().ForgetHost(); }

const CFGDClass* CMapGameDataNode::AssetKey_t::FindAssetClass(const CMapGameDataNode& node) const {
    // Null for a key that is missing, empty or no valid resource name. Otherwise there is a class,
    // made now if need be.
    CResourceName name;
    const char* value = node.GetKeyValue(variable->m_Name.c_str());
    return value && *value && name.Set(value) ? &GetMapAssetClasses().FindOrCreateClass(name) : nullptr;
}

// What users have named on one entity can be chosen for all.
static void OfferTags(const CMapGameDataNode& node, CFGDVariable& variable) {
    // The choices are part of the class's variable, which its nodes share. That is how a tag of
    // one node comes to be offered on the others. Nothing is taken out here when a node loses its
    // tag.
    if (variable.m_Type.type != FGD_TAG_LIST_DYNAMIC) return;
    if (!variable.m_pChoices) variable.m_pChoices = std::make_unique<CFGDChoiceList>(variable.m_Type.type);
    std::vector<CFGDChoice>& choices = variable.m_pChoices->choices;
    for (const CUtlString& tag : node.GetKeyTags(variable.m_Name.c_str()))
        if (std::ranges::none_of(choices, [&](const CFGDChoice& own) { return !K_stricmp_fast(own.text, tag); }))
            choices.push_back({.text = tag, .caption = tag});
}

// Flags that both classes have keep their state, and the others get the new class's.
static int TransferFlags(int flags, const CFGDVariable& from, const CFGDVariable& to) {
    // A flag is common to both classes when value and caption agree. Say the new default is 5, the
    // old flags are 2 and only the choice of value 1 is common: bit 1 was off and is cleared, bit
    // 4 keeps its default, and bit 2 is dropped, which gives 4.
    int result = K_atoi(to.GetDefaultValueText());
    for (const CFGDChoice& choice : to.m_pChoices->choices)
        for (const CFGDChoice& old : from.m_pChoices->choices)
            if (old.value == choice.value && !K_stricmp_fast(old.caption, choice.caption))
                result = (result & ~choice.value) | (flags & choice.value);
    return result;
}

void CMapGameDataNode::SetGameClassName(const char* name, bool fixKeys) {
    if (!m_EntityProperties) // of a damaged file
        m_EntityProperties = g_pDataModel->CreateElement<CEditGameClassProps>("", GetFileId());
    MarkModified();
    // Must be remembered before the name is stored, because storing it can already replace
    // m_pClass by way of OnAttributeChanged.
    const CFGDClass* oldClass = m_pClass;
    CEditGameClassProps& keys = *m_EntityProperties;
    keys.m_ClassName = TrimText(name).c_str();
    // OnAttributeChanged looks up no class while the node is loading, so the lookup can't be left
    // to it.
    FindGameClass();

    const auto findFlags = [](const CFGDClass* fgdClass) -> const CFGDVariable* {
        const CFGDVariable* variable = fgdClass ? fgdClass->FindVariable("spawnflags") : nullptr;
        return variable && variable->m_pChoices ? variable : nullptr;
    };
    const CFGDVariable *oldFlags = findFlags(oldClass), *newFlags = findFlags(m_pClass);
    // Only flags the entity has itself are carried over. If it has none, the loop below gives it
    // the new class's default.
    if (m_pClass != oldClass && oldFlags && newFlags && GetKeyValue("spawnflags"))
        SetOwnKeyInt(*this, "spawnflags", TransferFlags(GetKeyValueInt("spawnflags"), *oldFlags, *newFlags));
    if (fixKeys) keys.RemoveCaseDuplicates(m_pClass);
    // An entity of an unknown class keeps its keys and is given none.
    if (!m_pClass) return;

    for (CFGDVariable* variable : m_pClass->m_Variables) {
        const char* key = variable->m_Name.c_str();
        if (fixKeys) OfferTags(*this, *variable);
        const auto isNamed = [key](const char* text) { return K_stricmp_fast(key, text) == 0; };
        // Angles go to the node's own property and not to a key. Origin and scales get no default
        // at all. Any other key is filled in only when it is absent; an empty one counts as
        // present.
        if (isNamed("angles")) {
            // An entity of a file stands as it was saved.
            if (!fixKeys && GetAngles() == QAngle()) SetOwnProperty("angles", variable->GetDefaultValueText().c_str());
        } else if (!isNamed("origin") && !isNamed("scales") && !GetKeyValue(key)) {
            SetOwnKey(*this, key, variable->GetDefaultValueText().c_str());
        }
    }
}

void CMapGameDataNode::FindGameClass() {
    const CFGDClass* newClass = GetEditorOptions().GetGameData().FindClass(GetGameClassName());
    // The flag adds up over several lookups until RefreshAfterLoadOrUndo takes it, so a change
    // isn't forgotten when a second lookup finds the same class.
    m_bHasNewClass |= newClass != std::exchange(m_pClass, newClass);
    // These entries point to variables of the class, so they have to be gathered anew with each
    // lookup.
    m_AssetKeys.clear();
    if (!m_pClass) return;
    for (const CFGDVariable* variable : m_pClass->m_Variables)
        if (const char* destination = variable->m_Metadata.GetMemberString("asset_specific_keys_destination");
            *destination)
            m_AssetKeys.push_back({variable, destination});
}

bool CMapGameDataNode::ChangeGameClass(const char* name, bool force) {
    if (!force && !K_stricmp_fast(GetGameClassName(), name)) return false;
    // Helpers go before the class changes, and RefreshAfterLoadOrUndo at the end builds them
    // again.
    DestroyHelpers();
    const CFGDClass* newClass = GetEditorOptions().GetGameData().FindClass(name);
    if (newClass && m_pClass)
        for (const auto& [key, value] : GetAllKeyValues()) {
            // A key is dropped if only the old class knows it and it still has that class's
            // default. What a user has changed stays, and so does a key that neither class knows.
            // If either class is unknown, nothing is dropped.
            const CFGDVariable* old = newClass->FindVariable(key) ? nullptr : m_pClass->FindVariable(key);
            if (old && old->GetDefaultValueText() == value) RemoveKey(CUtlString(key).c_str());
        }
    SetGameClassName(name);
    // Set by hand, as a forced change to the same class, or from one unknown class to another,
    // finds no new class and would otherwise skip the refresh.
    m_bHasNewClass = true;
    RefreshAfterLoadOrUndo();
    return true;
}

void CMapGameDataNode::RefreshAfterLoadOrUndo() {
    CMapEntityIONode::RefreshAfterLoadOrUndo();
    // The game's data may have been read again.
    if (!m_pClass || &m_pClass->m_Owner != &GetEditorOptions().GetGameData()) FindGameClass();
    // Taking the flag here makes the costly part below run once for each change of class.
    if (!std::exchange(m_bHasNewClass, false)) return;
    RebuildHelpers();
    ForEachChildNode([](CMapNode& child) { child.RefreshAfterLoadOrUndo(); }); // meshes take the class's material
    OnNodeChanged(MAPNODE_CHANGED);
    if (const CMapDoc* document = IsLoading() ? nullptr : GetMapDoc())
        document->FireEvent(kMapNodeAttributeListChanged, this);
}

bool CMapGameDataNode::GameClassMatches(const char* pattern, bool orBase) const {
    if (K_CompareNameWithWildcards(pattern, GetGameClassName()) == 0) return true;
    // The class name itself is compared even when the game doesn't know it, but the family only
    // for a known class.
    return orBase && m_pClass && FindInFamily(*m_pClass, [pattern](const CFGDClass& fgdClass) {
               return K_CompareNameWithWildcards(pattern, fgdClass.m_Name) == 0;
           });
}

// --- Reading keys ---------------------------------------------------------------------------------------

const char* CMapGameDataNode::GetKeyValue(const char* key) const {
    // Null means that there is no such key, and an empty text that it is there without a value.
    // Callers such as SetGameClassName rely on the difference.
    const CEditGameClassProps* keys = m_EntityProperties;
    const CDmAttribute* attribute = keys ? keys->FindKey(key) : nullptr;
    return attribute ? attribute->GetValue<CUtlSymbolLarge>().String() : nullptr;
}

int CMapGameDataNode::GetKeyValueInt(const char* key, int defaultValue) const {
    const char* text = GetKeyValue(key);
    return text ? K_atoi(text) : defaultValue;
}
float CMapGameDataNode::GetKeyValueFloat(const char* key, float defaultValue) const {
    const char* text = GetKeyValue(key);
    // A text that is no number gives 0 and not the default, which is for missing keys.
    float value = 0;
    if (text) ScanNumber(text, value);
    return text ? value : defaultValue;
}
bool CMapGameDataNode::GetKeyValueBool(const char* key, bool defaultValue) const {
    const char* text = GetKeyValue(key);
    // "TRUE" and "2" are true. Any other word counts as 0 and is false, even if the default is
    // true.
    return text ? !K_stricmp_fast(text, "true") || K_atoi(text) != 0 : defaultValue;
}
Vector CMapGameDataNode::GetKeyValueVector(const char* key, const Vector& defaultValue) const {
    Vector value = defaultValue; // also of the numbers that are missing
    // "1 2" with a default of (0, 0, 5) gives (1, 2, 5).
    if (const char* text = GetKeyValue(key)) ScanFloats(text, {&value.x, 3});
    return value;
}
Color CMapGameDataNode::GetKeyValueColor(const char* key, const Color& defaultValue) const {
    const char* text = GetKeyValue(key);
    if (!text) return defaultValue;
    // Missing channels are 0, and alpha is always 255. The casts keep the low eight bits, so 256
    // becomes 0.
    int channels[3] = {};
    ScanInts(text, channels);
    return {uint8_t(channels[0]), uint8_t(channels[1]), uint8_t(channels[2]), 255};
}

static CUtlVector<CUtlString> SplitTags(const char* text) {
    // "a, ,b" gives "a" and "b"; a null text gives no tags.
    CUtlVector<CUtlString> tags;
    for (const CUtlString& word : K_SplitString(text ? text : "", ","))
        if (const std::string tag = TrimText(word); !tag.empty()) tags.push_back(tag);
    return tags;
}
static bool HasTag(const CUtlVector<CUtlString>& tags, const char* tag) {
    return std::ranges::any_of(tags, [tag](const CUtlString& own) { return !K_stricmp_fast(own, tag); });
}
CUtlVector<CUtlString> CMapGameDataNode::GetKeyTags(const char* key) const { return SplitTags(GetKeyValue(key)); }
bool CMapGameDataNode::HasKeyTag(const char* key, const char* tag) const { return HasTag(GetKeyTags(key), tag); }

uint32_t CMapGameDataNode::GetKeyFlags(const char* key) const {
    // A key that isn't set has the flags the class gives by default, but only if the class
    // declares it as flags.
    if (GetKeyValue(key)) return uint32_t(GetKeyValueInt(key));
    const CFGDVariable* variable = m_pClass ? m_pClass->FindVariable(key) : nullptr;
    return variable && variable->m_Type.type == FGD_FLAGS ? uint32_t(K_atoi(variable->GetDefaultValueText())) : 0;
}

std::vector<std::pair<const char*, const char*>> CMapGameDataNode::GetAllKeyValues() const {
    // The pointers belong to the attributes, so the list is good only until keys are changed or
    // removed. The class name is left out, as it is no key like the others.
    std::vector<std::pair<const char*, const char*>> all;
    if (const CEditGameClassProps* keys = m_EntityProperties)
        ForEachKeyAttribute(*keys, [&](const CDmAttribute& attribute) {
            if (&attribute != keys->m_ClassName.GetAttribute())
                all.emplace_back(attribute.GetName(), attribute.GetValue<CUtlSymbolLarge>().String());
        });
    return all;
}

void CMapGameDataNode::WriteEntityKeyValues(EntityKeyValueStore& keys) const {
    // Place, angles and class come from the node. The stored keys follow, so one with the same
    // name would replace what is written here.
    if (KeyValues3* origin = keys.FindOrCreateKey("origin"))
        origin->SetFloatArray(std::span(&GetOrigin().x, 3), KV3SpecificType::Vector);
    if (KeyValues3* angles = keys.FindOrCreateKey("angles"))
        angles->SetFloatArray(std::span(&GetAngles().x, 3), KV3SpecificType::QAngle);
    if (KeyValues3* gameClass = keys.FindOrCreateKey("classname")) gameClass->SetString(GetGameClassName());
    for (const auto& [name, value] : GetAllKeyValues())
        if (KeyValues3* key = keys.FindOrCreateKey(name)) key->SetString(value);
}

const char* CMapGameDataNode::GetTargetName() const {
    const char* name = GetKeyValue("targetname");
    return name ? name : "";
}

// --- Writing keys ---------------------------------------------------------------------------------------

// Some files have keys as numbers, which count as absent.
static void RemoveNumber(CEditGameClassProps& keys, const char* key) {
    // An attribute of that name with another type would stand in the way of the string that
    // SetKeyValue creates next. Elements are spared, as the one with the types is among them.
    for (CDmAttribute* a = keys.FirstAttribute(); a; a = a->NextAttribute())
        if (a->GetType() != DmAttributeType_t::String && a->GetType() != DmAttributeType_t::Element &&
            !K_stricmp_fast(a->GetName(), key))
            return keys.RemoveAttributeByPtr(a);
}

// Raised by SetOwnKey and lowered by the very next SetKeyValue, so what that call sets off in turn
// counts as an edit again. Being one flag for all nodes, it needs keys to be set from one thread.
static bool s_bIsOwn = false; // what is set next

void SetOwnKey(CMapGameDataNode& entity, const char* key, const char* value) {
    s_bIsOwn = true;
    entity.SetKeyValue(key, value);
}
void SetOwnKeyInt(CMapGameDataNode& entity, const char* key, int value) {
    SetOwnKey(entity, key, std::to_string(value).c_str());
}

void CMapGameDataNode::SetKeyValue(const char* key, const char* value) {
    // The exchange stands first, so the flag is lowered whatever the other conditions say. An edit
    // of a key that is bound to a variable goes to SetPropertyValue instead of overwriting the
    // key's text here.
    const bool isEdit = !std::exchange(s_bIsOwn, false) && !IsLoading() && GetMapDoc() && !CNoMapEdits::Exist();
    // Names get prefixes, too. What a user does with them goes through CMapWorld::RenameEntity.
    if (isEdit && GetBoundVariable(key) && K_stricmp_fast(key, "targetname") != 0)
        return void(SetPropertyValue(key, value ? value : ""));
    CEditGameClassProps* keys = m_EntityProperties;
    if (!keys || !*key) return;
    // Both texts are copied, since value may point into the very attribute that is about to
    // change.
    const CUtlString text = value ? value : "", oldText = GetKeyValue(key) ? GetKeyValue(key) : "";
    CDmAttribute* attribute = keys->FindKey(key);
    if (!attribute) {
        RemoveNumber(*keys, key);
        attribute = keys->GetOrCreateAttribute(key, DmAttributeType_t::String);
    }
    if (!attribute) return; // the name of something else
    // A value that differs only in letter case is stored, but OnAttributeChanged then tells
    // nobody. The same goes for a new key with an empty value, as a missing key has "" for its old
    // text.
    m_bKeepsQuiet = K_stricmp_fast(text, oldText) == 0;
    attribute->SetValue(text.c_str());
    m_bKeepsQuiet = false;
}

void CMapGameDataNode::OnAttributeChanged(CDmAttribute* attribute) {
    // Comes before all the returns, so names are forgotten even during loading, when one
    // targetname changes or the whole element with the keys is exchanged.
    if (attribute == m_EntityProperties.GetAttribute() || !K_stricmp_fast(attribute->GetName(), "targetname"))
        if (CMapWorld* world = GetParentWorld()) world->ForgetEntityNames();
    if (attribute->GetOwner() == this) return CMapEntityIONode::OnAttributeChanged(attribute);
    const CEditGameClassProps* keys = m_EntityProperties;
    if (IsLoading() || !keys || attribute->GetOwner() != keys || keys->IsNameAttribute(attribute)) return;
    // Undo and redo also change the class name through its attribute, so the class has to follow
    // it here and not only in SetGameClassName.
    if (attribute == keys->m_ClassName.GetAttribute()) FindGameClass();
    RefreshAfterUndo();
    if (m_bKeepsQuiet) return;
    // Copies, because OnKeyValueChanged may set keys itself and so replace these texts. The node
    // follows its new value first, and only then do the document and the views hear of it.
    const CUtlString key = attribute->GetName(), value = GetKeyValue(key.c_str()) ? GetKeyValue(key.c_str()) : "";
    OnKeyValueChanged(key.c_str(), value.c_str());
    const CMapDoc* document = GetMapDoc();
    CFGDVariable* variable = m_pClass ? m_pClass->FindVariable(key) : nullptr;
    if (variable) OfferTags(*this, *variable);
    if (document && variable && (variable->m_Type.type == FGD_RESOURCE || variable->m_Type.type == FGD_RESOURCE_NAME))
        document->FireEvent(kAssetReferencesChanged, this);
    TellProperty(key.c_str(), value.c_str(), false);
    TellEdit({.key = key.c_str()});
}

void CMapGameDataNode::SetKeyValueInt(const char* key, int value) { SetKeyValue(key, std::to_string(value).c_str()); }
void CMapGameDataNode::SetKeyValueVector(const char* key, const Vector& v) {
    // Six decimals are kept, so 0.1234567 is stored as 0.123457.
    SetKeyValue(key, CUtlString::CreateFormatted("%f %f %f", v.x, v.y, v.z).c_str());
}
void CMapGameDataNode::SetKeyValueColor(const char* key, const Color& color) {
    SetKeyValue(key, CUtlString::CreateFormatted("%d %d %d", color.r, color.g, color.b).c_str());
}

void CMapGameDataNode::SetKeyFlags(const char* key, uint32_t bits, bool on) {
    // Starts from the class's default if the key isn't set, so the first change stores that, too:
    // a default of 5 with bit 2 switched on becomes 7. If nothing changes, nothing is written and
    // the default stays implicit.
    const uint32_t flags = GetKeyFlags(key), changed = on ? flags | bits : flags & ~bits;
    if (changed != flags) SetKeyValueInt(key, int(changed));
}

void CMapGameDataNode::SetKeyTag(const char* key, const char* tag, bool on) {
    CUtlVector<CUtlString> tags = GetKeyTags(key);
    // An entity without the key gets none, and a tag that is already as wanted leaves the text
    // untouched.
    if (!GetKeyValue(key) || HasTag(tags, tag) == on) return;
    if (on)
        tags.push_back(tag);
    else
        std::erase_if(tags, [tag](const CUtlString& own) { return !K_stricmp_fast(own, tag); });
    CUtlString text;
    // Joined without blanks, so adding "c" to "a , b" gives "a,b,c".
    for (const CUtlString& own : tags) text += (text.IsEmpty() ? "" : ",") + own;
    SetKeyValue(key, text.c_str());
}

void CMapGameDataNode::RemoveKey(const char* key) {
    if (CEditGameClassProps* keys = m_EntityProperties) keys->RemoveKey(key);
}

void CMapGameDataNode::WriteNestedKeys(KeyValues& keys) const {
    // Each member becomes one key with its value as KV3 text. A member that can't be written as
    // text is left out.
    for (int i = 0; i < m_NestedKeys.GetMemberCount(); ++i)
        if (std::string text; SaveKV3Text_NoHeader(*m_NestedKeys.GetMember(i), nullptr, &text))
            SetEntityKey(keys, m_NestedKeys.GetMemberName(i), text);
}

// --- Copies and files -----------------------------------------------------------------------------------

void CMapGameDataNode::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapEntityIONode::CopyFrom(source, flags);
    const auto* other = ElementCast<CMapGameDataNode>(const_cast<CMapNode*>(&source));
    // Compared first, so that views aren't made to list the attributes again when nothing differs.
    if (other && !m_NestedKeys.IsEqual(other->m_NestedKeys)) {
        m_NestedKeys = other->m_NestedKeys;
        if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kMapNodeAttributeListChanged, this);
    }
    // The copied keys may name another class.
    if (!(flags & MAPCOPY_STATE)) FindGameClass();
}

// Exists as an attribute only while a file is written or read. Between PreSaveToFile and
// PostSaveToFile it holds a copy of m_NestedKeys, and PostLoadFromFile takes it over and removes
// it.
static constexpr const char* kNestedKeys = "nestedKeys";

void CMapGameDataNode::PreSaveToFile() {
    CMapEntityIONode::PreSaveToFile();
    if (m_NestedKeys.GetMemberCount() > 0) StoreKV3ToAttribute(m_NestedKeys, kNestedKeys, *this);
}
void CMapGameDataNode::PostSaveToFile() {
    RemoveAttributeWithElements(*this, kNestedKeys);
    CMapEntityIONode::PostSaveToFile();
}

// Paths of older maps were once given a plain element for their keys, which no node takes.
static void TakePlainKeys(CMapGameDataNode& node) {
    CDmMemberElement<CEditGameClassProps>& keys = node.m_EntityProperties;
    // The typed member reads as null when its attribute holds an element of another class, so the
    // attribute itself is asked. Only a plain "DmElement" is converted.
    const CDmElement* plain = keys ? nullptr : keys.GetAttribute()->GetValueElement();
    if (!plain || plain->GetTypeString() != TextView("DmElement")) return;
    const CDmDerivedIds ids(GetSavedId(*plain)); // the same for all who open the map
    keys = g_pDataModel->CreateElement<CEditGameClassProps>("", node.GetFileId());
    plain->CopyAttributesTo(keys, DmTraversalDepth_t::None);
}

void CMapGameDataNode::PostLoadFromFile() {
    CMapEntityIONode::PostLoadFromFile();
    // The keys have to be in place before FindGameClass below, which reads the class name from
    // them.
    TakePlainKeys(*this);
    LoadAttributeToKV3(*this, kNestedKeys, m_NestedKeys);
    RemoveAttributeWithElements(*this, kNestedKeys);
    FindGameClass();
}

CUtlString CMapGameDataNode::GetDisplayName() const {
    const CUtlString gameClass = GetGameClassName();
    if (gameClass.IsEmpty()) return CMapEntityIONode::GetDisplayName();
    // An entity "door1" of class "prop_door" is shown as "door1 (prop_door)", and one without a
    // name by its class alone.
    return *GetTargetName() ? CUtlString::CreateFormatted("%s (%s)", GetTargetName(), gameClass.c_str()) : gameClass;
}
