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

struct EntComponentInfo_t {
    FIELDS(EntComponentInfo_t)
    FIELD(const char*, m_pName)
    FIELD(const char*, m_pCPPClassname)
    FIELD(const char*, m_pNetworkDataReferencedDescription)
    FIELD(const char*, m_pNetworkDataReferencedPtrPropDescription)
    FIELD(int32_t, m_nRuntimeIndex)
    FIELD(uint32_t, m_nFlags)
    FIELD(CEntityComponentHelper*, m_pBaseClassComponentHelper)
    END_FIELDS
};

struct CEntityComponentHelper {
    FIELDS(CEntityComponentHelper)
    FIELD(uint32_t, m_flags)
    FIELD(EntComponentInfo_t*, m_pInfo)
    FIELD(int32_t, m_nPriority, -1)
    FIELD(CEntityComponentHelper*, m_pNext)
    END_FIELDS
};

class IHandleEntity {
public:
    virtual ~IHandleEntity() = default;
    FIELDS(IHandleEntity)
    END_ROOT
};

class CEntityComponent {
public:
    virtual ~CEntityComponent() = default;
    FIELDS(CEntityComponent)
    END_ROOT
};

struct CScriptComponent : CEntityComponent {
    FIELDS(CScriptComponent)
    FIELD(CUtlSymbolLarge, m_scriptClassName)
    END_FIELDS
    static EntComponentInfo_t s_EntComponentInfo;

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
    FIELD(CEntityIdentity*, m_pEntity, nullptr, .metadata = {{"MNetworkEnable"}, {"MNetworkPriority", 56}})
    FIELD(CScriptComponent*, m_CScriptComponent, nullptr, .metadata = {{"MNetworkEnable"}, {"MNetworkDisable"}})
    END_FIELDS

    // A member of the identity that is sent over the network is about to change.
    virtual void NetworkStateChanged(uint32_t /*offset*/, uint16_t /*pathIndex*/) {}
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
    FIELD(CEntityIdentity*, m_pPrev)
    FIELD(CEntityIdentity*, m_pNext)
    FIELD(CEntityIdentity*, m_pPrevByClass)
    FIELD(CEntityIdentity*, m_pNextByClass)
    END_FIELDS

    // Also where entities are found by name, and in the table of names that is sent to other machines. `force` does all
    // of that for a name that stays the same, too.
    void SetEntityName(CUtlSymbolLarge name, bool force = false);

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
