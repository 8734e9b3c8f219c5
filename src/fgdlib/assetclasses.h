#pragma once
// Classes of entities that assets describe by themselves: data files, Pulse graphs and choreography scenes.
//
//     const CFGDClass& cart = registry.FindOrCreateClass(name); // "scripts/delivery_cart.kdata"

#include "common/resourcehandlelist.h"
#include "common/resourcename.h"
#include "fgdlib/gamedata.h"
#include "iface/resourcesystem.h"
#include "pulse/graphinterface.h"

#include <map>

struct AssetFGDEntry {
    explicit AssetFGDEntry(CFGDClass& fgdClass) : fgdClass(fgdClass) {}

    CResourceName name;
    CFGDClass& fgdClass;
    CResourceHandleList resource; // keeps it loaded
    bool isStale = true;          // to be read again
};

class CFGDFromAssetRegistry : public IToolsResourceListener {
public:
    CFGDFromAssetRegistry() = default;
    virtual ~CFGDFromAssetRegistry() = default;
    CFGDFromAssetRegistry(const CFGDFromAssetRegistry&) = delete;

    // The class is always the same object, also after the asset has changed. It is empty when the asset can't be loaded
    // or describes no class.
    CFGDClass& FindOrCreateClass(const CResourceName& name);
    const CFGDGameData& GetGameData() const { return m_GameData; }
    // Gives all resources back. The classes stay, and are read again when somebody asks for them.
    void ReleaseAssets();

    void OnResourcesChanged(const ResourceChange_t* changes, int count) override;
    void OnAssetsChanged(std::span<const char* const> names);

protected:
    // These classes will be read again the next time that somebody asks for them.
    virtual void OnClassesChanged(std::span<AssetFGDEntry* const>) {}

private:
    void Refresh(AssetFGDEntry& entry);

    CFGDGameData m_GameData;
    std::map<std::string, std::unique_ptr<AssetFGDEntry>, NoCaseLess> m_Entries; // by the asset's name
};

// Each fills an empty class.
void PopulateFGDClassFromExample(CFGDClass& fgdClass, const KeyValues3& data);
void PopulateFGDClassFromPulse(CFGDClass& fgdClass, std::span<const PulseInterfacePart_t> graph);
void PopulateFGDClassFromKCD(CFGDClass& fgdClass, const KeyValues3& scene);
