#pragma once
// The host's asset browser, as a widget for dialogs and as a source of menu entries.

#include "morv0/strings.h"
#include "morv0/vector.h"

class IAsset;
struct AssetType_t;
class QMenu;
class QWidget;

struct AssetBrowserFilter_t {
    CUtlString text;                      // shown are assets whose name holds it; "" shows all
    CUtlVector<const AssetType_t*> types; // empty shows all
};

class IAssetBrowser {
public:
    virtual QWidget* GetWidget() = 0;
    virtual IAsset* GetSelectedAsset() = 0;
    // With `show` the list scrolls to it. A search text that hides it, or everything else, is cleared.
    virtual void SelectAsset(IAsset* asset, bool show) = 0;
    // Whether one asset is to be picked rather than several.
    virtual void SetBrowserFlag(bool pickOne) = 0;
    virtual void RefreshBrowser() = 0;

protected:
    ~IAssetBrowser() = default;
};

class IAssetBrowserSystem {
public:
    static constexpr const char* VERSION = "AssetBrowserSystem_001";

    // The browser's own actions for these assets, or null when it has none. The caller deletes the menu.
    virtual QMenu* CreateAssetContextMenu(const CUtlVector<IAsset*>& assets, int flags = 0) = 0;
    // Appends the same actions to a menu of the caller's.
    virtual void AddAssetActions(QMenu* menu, const CUtlVector<IAsset*>& assets, int flags = 0) = 0;
    // `searchText` stands in the search box at first.
    virtual IAssetBrowser* CreateAssetBrowser(QWidget* parent, const AssetBrowserFilter_t& filter,
                                              const char* searchText) = 0;
    virtual void DestroyAssetBrowser(IAssetBrowser* browser) = 0;

protected:
    ~IAssetBrowserSystem() = default;
};
