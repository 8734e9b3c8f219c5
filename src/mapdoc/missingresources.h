#pragma once
// Which nodes would show a resource of which there is no file yet. They hear when it is written.

#include "datamodel/element.h"
#include "iface/assetsystem.h"

#include <functional>
#include <map>
#include <set>

class CMapNode;

class CMapMissingResources final : private IAssetFileListener {
public:
    // Called for each of the nodes that is still in a map.
    explicit CMapMissingResources(std::function<void(CMapNode& node)> onWritten);
    ~CMapMissingResources();
    CMapMissingResources(const CMapMissingResources&) = delete;

    bool Add(const char* name, const CMapNode& node); // true for the first node that misses the resource

private:
    void OnAssetFilesChanged(const CUtlVector<AssetFileChange_t>& changes) override;

    const std::function<void(CMapNode& node)> m_OnWritten;
    std::map<std::string, std::set<DmElementHandle_t>> m_Nodes; // by resource
};
