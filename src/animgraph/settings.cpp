/*
 * Registers the settings classes, builds the manager with its network group and answers whether
 * networking is on.
 */
#include "animgraph/settings.h"

CLASS(IAnimGraphSettingsGroup, Reflection::Object)
REFLECTED_CLASS(CAnimGraphSettingsGroup, Reflection::Object,
                .bases = BASES(CAnimGraphSettingsGroup, IAnimGraphSettingsGroup),
                KEEPS_STORED_FORM(CAnimGraphSettingsGroup))
REFLECTED_CLASS(CAnimGraphNetworkSettings, CAnimGraphSettingsGroup, .label = "Networking")
REFLECTED_CLASS(CAnimGraphSettingsManager, void, .storesClassName = true, KEEPS_STORED_FORM(CAnimGraphSettingsManager))

CAnimGraphSettingsManager::CAnimGraphSettingsManager() { m_settingsGroups.push_back(new CAnimGraphNetworkSettings); }

bool CAnimGraphSettingsManager::IsNetworkingEnabled() const {
    const CAnimGraphNetworkSettings* settings = FindGroup<CAnimGraphNetworkSettings>();
    // A list without a network group counts as networking switched off, although the option itself
    // defaults to on.
    return settings && settings->m_bNetworkingEnabled;
}
