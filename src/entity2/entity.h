#pragma once
// Entities of a running game, as far as the tools know them.
//
// The game's code makes them and sets g_pEntitySystem; in a process without a game there are none.

#include "entity2/handle.h"
#include "entity2/names.h"
#include "entity2/schema_types.h"
#include "entity2/variant.h"

#include <map>
#include <memory>
#include <vector>

class CEntityIdentity;
struct CEntityComponentHelper;
struct CScriptComponent;

struct EntComponentInfo_t {
    FIELDS(EntComponentInfo_t)
    FIELD(Reference<const char>, m_pName, nullptr, .notStored = true)
    FIELD(Reference<const char>, m_pCPPClassname, nullptr, .notStored = true)
    FIELD(Reference<const char>, m_pNetworkDataReferencedDescription, nullptr, .notStored = true)
    FIELD(Reference<const char>, m_pNetworkDataReferencedPtrPropDescription, nullptr, .notStored = true)
    FIELD(int32_t, m_nRuntimeIndex)
    FIELD(uint32_t, m_nFlags)
    FIELD(Reference<CEntityComponentHelper>, m_pBaseClassComponentHelper, nullptr, .notStored = true)
    END_FIELDS
};

// What the game asks about a class of components before it makes one.
struct CEntityComponentHelper {
    virtual ~CEntityComponentHelper() = default;
    FIELDS(CEntityComponentHelper)
    FIELD(uint32_t, m_flags)
    FIELD(Reference<EntComponentInfo_t>, m_pInfo, nullptr, .notStored = true)
    FIELD(int32_t, m_nPriority, -1)
    FIELD(Reference<CEntityComponentHelper>, m_pNext, nullptr, .notStored = true)
    END_ROOT
    virtual const ClassInfo& GetComponentClass() const = 0;

protected:
    explicit CEntityComponentHelper(EntComponentInfo_t& info) : m_pInfo(&info) {}
};
CEntityComponentHelper* GetEntityComponentHelpers(); // the first of all that this module has

class IHandleEntity {
public:
    virtual ~IHandleEntity() = default;
    FIELDS(IHandleEntity)
    END_ROOT

protected:
    IHandleEntity() = default;
};

class CEntityComponent {
public:
    virtual ~CEntityComponent() = default;
    FIELDS(CEntityComponent)
    END_ROOT
    virtual CEntityComponentHelper& GetComponentHelper() const = 0;

protected:
    CEntityComponent() = default;
};

struct CScriptComponent : CEntityComponent {
    FIELDS(CScriptComponent)
    FIELD(CUtlSymbolLarge, m_scriptClassName)
    END_FIELDS
    static EntComponentInfo_t s_EntComponentInfo;
    CEntityComponentHelper& GetComponentHelper() const override { return *GetEntityComponentHelpers(); }

    struct Variable {
        uint32_t key;
        CVariant value;
    };
    std::vector<Variable> m_Variables;
    // See HoldScript. Copies share them.
    std::shared_ptr<void> m_ScriptScope;
    std::vector<std::shared_ptr<void>> m_ScriptHandles;
};

class CEntityInstance : public IHandleEntity {
public:
    FIELDS(CEntityInstance)
    FIELD(CUtlSymbolLarge, m_iszPrivateKScripts, {}, .metadata = {{"MNetworkDisable"}})
    FIELD(Reference<CEntityIdentity>, m_pEntity, nullptr, .notStored = true,
          .metadata = {{"MNetworkEnable"}, {"MNetworkPriority", 56}})
    FIELD(Reference<CScriptComponent>, m_CScriptComponent, nullptr, .notStored = true,
          .metadata = {{"MNetworkEnable"}, {"MNetworkDisable"}})
    END_FIELDS

    // A member of the identity that is sent over the network is about to change.
    virtual void NetworkStateChanged(uint32_t /*offset*/, uint16_t /*pathIndex*/) {}

protected:
    CEntityInstance() = default;
};

class CEntityIdentity {
public:
    CEntityIdentity() : m_pPrev(this), m_pNext(this) {}
    CEntityIdentity(const CEntityIdentity&) = delete; // others refer to it

    FIELDS(CEntityIdentity)
    FIELD(int32_t, m_nameStringableIndex, -1,
          .metadata = {{"MNetworkEnable"}, {"MNetworkChangeCallback", "entityIdentityNameChanged"}})
    FIELD(CUtlSymbolLarge, m_name)
    FIELD(CUtlSymbolLarge, m_designerName)
    FIELD(uint32_t, m_flags)
    FIELD(WorldGroupId_t, m_worldGroupId, {}, .metadata = {{"MNetworkDisable"}})
    FIELD(uint32_t, m_fDataObjectTypes)
    FIELD(ChangeAccessorFieldPathIndex_t, m_PathIndex, {},
          .metadata = {{"MNetworkDisable"}, {"MNetworkChangeAccessorFieldPathIndex"}})
    FIELD(Reference<CEntityIdentity>, m_pPrev, nullptr, .notStored = true)
    FIELD(Reference<CEntityIdentity>, m_pNext, nullptr, .notStored = true)
    FIELD(Reference<CEntityIdentity>, m_pPrevByClass, nullptr, .notStored = true)
    FIELD(Reference<CEntityIdentity>, m_pNextByClass, nullptr, .notStored = true)
    END_FIELDS

    // Also where entities are found by name, and in the table of names that is sent to other machines. `force` does all
    // of that for a name that stays the same, too.
    void SetEntityName(CUtlSymbolLarge name, bool force = false);
    void CopyMembers(const CEntityIdentity& other); // the declared ones

    CEntityInstance* m_pInstance = nullptr; // null when it is detached
    CEntityHandle m_Handle;

private:
    void SetNameIndex(int32_t index);
};
// The name was changed by another machine.
void OnEntityIdentityNameChanged(CEntityIdentity& identity, int32_t newIndex);

struct CEntityIOOutput {
    FIELDS(CEntityIOOutput)
    FIELD(CVariant, m_Value)
    END_FIELDS
};

// --- The game's entities --------------------------------------------------------------------------------

class IEntityNameStringTable {
public:
    virtual int32_t AddString(const char* text) = 0;
    virtual const char* GetString(int32_t index) = 0; // null for an index that isn't taken

protected:
    ~IEntityNameStringTable() = default;
};

// The scripts of the game's entities.
class IEntityScripts {
public:
    virtual void ReleaseScope(void* scope) = 0;
    virtual void ReleaseHandle(void* handle) = 0;

protected:
    ~IEntityScripts() = default;
};

struct CEntitySystem {
    std::vector<CEntityIdentity*> identities; // by index; null where there is none
    bool isShuttingDown = false;
    bool sendsNames = false;                       // names are kept equal on all machines, with the help of
    IEntityNameStringTable* nameStrings = nullptr; // this table
    std::map<const char*, std::vector<CEntityHandle>> handlesByName; // names are symbols
    IEntityScripts* scripts = nullptr;
};
inline CEntitySystem* g_pEntitySystem = nullptr;

// The game gets a script's scope or handle back when the last component that holds it is gone.
enum class ScriptObject { Scope, Handle };
std::shared_ptr<void> HoldScript(void* object, ScriptObject kind);
