/*
 * Keeps the links between assets in both directions and reads files only on demand. MarkChanged
 * drops what a file said and puts it among the unread, and the two queries read what they need
 * through ReadFiles. One mutex guards it all and stays locked while files are read, so the reader
 * must not call back into this class.
 */
#include "standin/assetlinks.h"

#include "morv0/threads.h"

#include <algorithm>

void AssetLinks::MakeRoomFor(int asset) {
    if (asset < int(m_References.size())) return;
    m_References.resize(asset + 1);
    m_Referencers.resize(asset + 1);
}

void AssetLinks::MarkChanged(int asset) {
    std::lock_guard lock(m_Mutex);
    MakeRoomFor(asset);
    // Only what this file said is dropped: if 5 refers to 9, then 5 leaves the referencers of 9,
    // but those that refer to 5 stay listed.
    for (const AssetLink& link : m_References[asset])
        std::erase_if(m_Referencers[link.asset], [&](const AssetLink& back) { return back.asset == asset; });
    m_References[asset].clear();
    m_Unread.insert(asset);
}

void AssetLinks::MarkReferencersChanged(int asset) {
    // A copy, since MarkChanged takes the same mutex and changes this very list.
    std::vector<AssetLink> referencers;
    {
        std::lock_guard lock(m_Mutex);
        MakeRoomFor(asset);
        referencers = m_Referencers[asset];
    }
    for (const AssetLink& link : referencers) MarkChanged(link.asset);
}

std::vector<AssetLink> AssetLinks::References(int asset) {
    std::lock_guard lock(m_Mutex);
    MakeRoomFor(asset);
    if (m_Unread.contains(asset)) ReadFiles({asset});
    return m_References[asset];
}

std::vector<AssetLink> AssetLinks::Referencers(int asset) {
    std::lock_guard lock(m_Mutex);
    MakeRoomFor(asset);
    // Any unread file might refer to this one.
    if (!m_Unread.empty()) ReadFiles({m_Unread.begin(), m_Unread.end()});
    std::vector<AssetLink> links = m_Referencers[asset];
    std::ranges::sort(links, {}, &AssetLink::asset); // whatever was read first
    return links;
}

void AssetLinks::ReadFiles(const std::vector<int>& assets) {
    std::vector<std::vector<AssetLink>> links(assets.size());
    ParallelFor(
        int(assets.size()), [&](int i) { links[i] = m_Read(assets[i]); }, "Asset references");
    // The threads filled one slot each; the shared tables are changed here, on a single thread.
    for (size_t i = 0; i < assets.size(); ++i) {
        m_Unread.erase(assets[i]);
        for (const AssetLink& link : links[i]) {
            MakeRoomFor(link.asset);
            m_Referencers[link.asset].push_back({assets[i], link.kind});
        }
        m_References[assets[i]] = std::move(links[i]);
    }
}
