/*
 * Keeps what the game declares about its model data in one store, and reads, writes and shows the
 * key tables of nodes by it. LoadModelGameData fills the store, so it has to run before lookups
 * can find the game's classes. The text functions take the type of a key from its declaration and
 * treat undeclared keys as strings. AppendGameKeyAttributes makes the same keys editable: its
 * attributes hold no table, but ask GameKeyResolver for the node behind a path.
 */
#include "modeldoc/gamekeys.h"

#include "fgdlib/kv3attribute.h"
#include "fgdlib/kv3values.h"
#include "fgdlib/parser.h"
#include "iface/application.h"
#include "iface/globals.h"
#include "iface/helpsystem.h"
#include "iface/toolservice.h"
#include "modeldoc/errorlist.h"
#include "morv0/keyvalues.h"

#include <algorithm>

// --- What the game declares -----------------------------------------------------------------------------

CFGDGameData& GetModelGameData() {
    // Made on the first call and not deleted, so no destructor runs at exit and pointers to its
    // classes don't dangle then.
    static CFGDGameData& gameData = *new CFGDGameData; // nodes may outlive everything else
    return gameData;
}

static void WarnModelDoc(const std::string& text) {
    // The text goes in as an argument, because a percent sign in a path or a parser message would
    // otherwise be read as a format.
    LoggingSystem_Log(GetModelDocLog(), LogSeverity::Warning, "%s", text.c_str());
}

void LoadModelGameData() {
    const KeyValues* config = g_pApplication ? g_pApplication->GetGameConfig() : nullptr;
    const KeyValues* section = config ? config->FindKey("ModelDoc") : nullptr;
    // Without an application, a config or the section there is nothing to load, and that is no
    // warning. A section without the path is one.
    if (!section) return;
    const CUtlString path = section->GetString("models_gamedata");
    if (path.empty())
        return WarnModelDoc("WARNING: No 'models_ModelDocGameData' FGD was specified in the 'ModelDoc' section of "
                            "gameinfo.gi.\n");
    FGDErrors_t errors;
    const bool loaded = LoadFGDFiles(GetModelGameData(), {&path, 1}, errors);
    // Printed even when loading succeeds, since the parser can have complaints about files that it
    // could still load.
    for (const CUtlString& line : errors.lines) WarnModelDoc(line + "\n");
    if (!loaded) return WarnModelDoc("WARNING: Unable to load the FGD file '" + path + "'.\n");
    if (g_pHelpSystem) g_pHelpSystem->AddGameData(GetModelGameData());

    // Events that only the game's code knows.
    CUtlVector<CUtlString> events;
    if (g_pToolService) g_pToolService->GetAnimEventClasses(events);
    // Comes after the FGD file, so that a class declared there keeps its keys. A name that is
    // listed twice is made once, as the second search finds the first one.
    for (const CUtlString& name : events)
        if (!name.empty() && !GetModelGameData().FindClass(name))
            GetModelGameData().CreateClass(name).m_nType = FGDCLASS_MODEL_ANIM_EVENT;
}

const CFGDClass* FindModelGameDataClass(const char* name) { return GetModelGameData().FindClass(name); }

const CFGDClassHelper* FindClassHelper(const CFGDClass* fgdClass, const char* name) {
    if (!fgdClass) return nullptr;
    const auto found = std::ranges::find_if(
        fgdClass->m_Helpers, [&](const CFGDClassHelper& helper) { return K_stricmp_fast(helper.name, name) == 0; });
    // Points into the class's own list, so it holds only as long as that list isn't changed. The
    // first of several helpers with the name wins.
    return found == fgdClass->m_Helpers.end() ? nullptr : &*found;
}

// --- Keys ----------------------------------------------------------------------------------------------

static const CFGDVariable* FindVariable(const CFGDClass* fgdClass, const char* key) {
    // Accepts null, so that nodes of undeclared classes take the same path as undeclared keys.
    return fgdClass ? fgdClass->FindVariable(key) : nullptr;
}

const CFGDVariable* FindModelGameDataVariable(const char* className, const char* key) {
    return FindVariable(FindModelGameDataClass(className), key);
}

bool GetGameKeyText(const CFGDClass* fgdClass, const KeyValues3& keys, const char* key, CUtlString* text) {
    // Cleared first, so that a missing key leaves no old text behind.
    text->clear();
    const KeyValues3* value = keys.FindMember(key);
    if (!value) return false;
    const CFGDVariable* variable = FindVariable(fgdClass, key);
    FGDValueToText(*value, variable ? variable->m_Type.type : FGD_STRING, text);
    // Tells whether the key is declared, not whether there is text: an undeclared key that the
    // table holds gives its text and false.
    return variable;
}

void SetGameKeyText(const CFGDClass* fgdClass, KeyValues3& keys, const char* key, const char* text) {
    const CFGDVariable* variable = FindVariable(fgdClass, key);
    const CFGDVariableType type = variable ? variable->m_Type : CFGDVariableType{FGD_STRING, {}, {}};
    // Changes only a key that the table already has; for others nothing happens.
    if (KeyValues3* value = keys.FindMember(key)) InitFGDValue(*value, GetModelGameData(), type, 0, text);
}

void ChangeGameKeyClass(KeyValues3& keys, const CFGDClass* former, const CFGDClass* current) {
    // Without a current class the table stays as it is, so changing to a class that the game
    // doesn't declare loses no keys.
    if (former && current)
        SwitchPolymorphicClass(keys, *former, *current);
    else if (current)
        ApplyClassDefaults(keys, *current);
}

// --- Keys as attributes ---------------------------------------------------------------------------------

namespace {

// Has no state of its own, which is why one object can serve the attributes of every node.
class GameKeyResolver final : public IKV3FGDTargetResolver {
public:
    const CFGDGameData* GetGameData() override { return &GetModelGameData(); }
    const CFGDClass* GetClass(const ToolAttrPath& path) override {
        const IModelDocGameKeys* node = FindNode(path);
        return node ? node->GetKeyClass() : nullptr;
    }
    KeyValues3* FindOrCreateRootTable(const ToolAttrPath& path) override {
        IModelDocGameKeys* node = FindNode(path);
        return node ? &node->GetKeys() : nullptr;
    }
    const KeyValues3* FindRootTable(const ToolAttrPath& path, KV3RootQuery* query) override {
        if (query) query->declaringClass = GetClass(path);
        return FindOrCreateRootTable(path);
    }

private:
    static IModelDocGameKeys* FindNode(const ToolAttrPath& path) {
        // The object of the path must be a CModelDocAtom, as the first cast doesn't check it. The
        // second one does, and gives null for atoms without game keys.
        return dynamic_cast<IModelDocGameKeys*>(static_cast<CModelDocAtom*>(path.m_pObject));
    }
};

} // namespace

void AppendGameKeyAttributes(IModelDocGameKeys& node, CUtlVector<IBaseToolAttr*>& attributes) {
    // The list gets plain pointers from the cache, so the cache and the resolver have to live on
    // after this call.
    static GameKeyResolver resolver;
    static KV3AttributeCache cache;
    const CFGDClass* fgdClass = node.GetKeyClass();
    if (fgdClass)
        for (const CFGDVariable* key : fgdClass->m_Variables)
            attributes.push_back(cache.GetDeclared(*fgdClass, *key, resolver));
    const KeyValues3& keys = node.GetKeys();
    for (int i = 0; i < keys.GetMemberCount(); ++i) {
        const char* name = keys.GetMemberName(i);
        // Declared keys are in the list by now and aren't added again. With "a" and "b" declared
        // and "b" and "c" in the table, the list gets a, b, c.
        if (!FindToolAttribute(attributes, name, false))
            attributes.push_back(cache.GetUndeclared(GetModelGameData(), name, keys.GetMember(i)->GetType(), resolver));
    }
}

KeyValues3& AppendToArray(KeyValues3& table, const char* name) {
    KeyValues3& array = *table.FindOrCreateMember(name);
    // A member that was just made isn't an array yet, so the type has to be set before the element
    // is added.
    array.SetType(KV3BasicType::Array);
    return *array.ArrayAddToTail();
}
