/*
 * Keeps the options of a graph as a list of groups that the manager owns. A group is reached by
 * index through the interface or by class through FindGroup, and both ways give null when there is
 * none, so callers have to test the result.
 */
#pragma once
// Options of a whole animation graph, in groups.

#include "animgraph/igraphinstance.h"
#include "schemalib/ownedptr.h"
#include "schemalib/storedform.h"

class CAnimGraphSettingsGroup : public IAnimGraphSettingsGroup, public CRefMT, public RemembersStoredForm {
public:
    explicit CAnimGraphSettingsGroup(const char* name = "") : m_GroupName(name) {}
    FIELDS(CAnimGraphSettingsGroup)
    END_FIELDS
    const CUtlString& GetName() const override { return m_GroupName; }

private:
    // Not among the declared fields: it comes from the constructor, so a derived group passes its
    // own name.
    CUtlString m_GroupName;
};

class CAnimGraphNetworkSettings : public CAnimGraphSettingsGroup {
public:
    CAnimGraphNetworkSettings() : CAnimGraphSettingsGroup("Networking") {}
    FIELDS(CAnimGraphNetworkSettings)
    FIELD(bool, m_bNetworkingEnabled, true, .label = "Enable Networking")
    END_FIELDS
};

class CAnimGraphSettingsManager : public IAnimGraphSettingsManager, public CRefMT, public RemembersStoredForm {
public:
    CAnimGraphSettingsManager(); // with one group, the network settings
    FIELDS(CAnimGraphSettingsManager)
    FIELD(CUtlVector<COwnedPtr<CAnimGraphSettingsGroup>>, m_settingsGroups) // may hold null
    END_ROOT

    int GetSettingsGroupCount() const override { return m_settingsGroups.Count(); }
    const CAnimGraphSettingsGroup* GetSettingsGroup(int index) const override {
        // An index out of range gives null, and so does a slot that holds null.
        return m_settingsGroups.IsValidIndex(index) ? m_settingsGroups[index].Get() : nullptr;
    }
    // The first group of that class; null when there is none.
    template <class Group> const Group* FindGroup() const {
        // dynamic_cast of a null pointer gives null, so empty slots are passed over.
        for (const CSmartPtr<CAnimGraphSettingsGroup>& group : m_settingsGroups)
            if (auto* found = dynamic_cast<const Group*>(group.Get())) return found;
        return nullptr;
    }
    bool IsNetworkingEnabled() const;
};
