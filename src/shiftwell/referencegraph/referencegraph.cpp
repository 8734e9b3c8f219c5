/*
 * Collects the assets around one root and how they refer to each other. The constructor of Builder
 * does it all in a fixed order: boxes for what the root leads to, then for its referrers, then the
 * removal of doubled references, and last the links. The asset system and the dependency cache are
 * both asked about each asset followed, and their answers for a pair of boxes are merged into one
 * Reference. Its flags then decide how the link looks.
 */
#include "shiftwell/referencegraph/referencegraph.h"

#include "copyrename/assetscache.h"
#include "copyrename/filekinds.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"

#include <algorithm>
#include <map>

namespace {

// Who knows of a reference. A secondary one is only named by the asset, and not loaded along.
struct Reference {
    // Flags are only ever added: one primary reference makes the pair primary, whatever else is
    // found.
    bool isPrimary = false, isFromAssetSystem = false, isFromCache = false;
};

using AssetList = CUtlVector<IAsset*>;
using AssetQuery = void (IAsset::*)(AssetList* out, bool recursive) const;

// The two directions in which references can be followed.
struct Direction {
    AssetQuery primary[2], secondary;
    CUtlVector<int> CacheFile_t::*cached;
};
// Follow() tells the directions apart by the address of this object, so it has to be passed itself
// and not a copy.
constexpr Direction kChildren{
    {&IAsset::GetReferences, &IAsset::GetExtraReferences}, &IAsset::GetWeakReferences, &CacheFile_t::children};
constexpr Direction kParents{
    {&IAsset::GetReferencersA, &IAsset::GetReferencersB}, &IAsset::GetWeakReferencers, &CacheFile_t::parents};

class Builder {
public:
    // The asset must not be null, as its name is read at once.
    explicit Builder(IAsset* root) {
        AddBox(root);
        Follow(kChildren, 0);
        const int rightCount = int(m_Graph.assets.size());
        // Of the boxes found so far, only the root is asked for its referrers; the next call
        // follows the ones this has added. Asking the others too would bring in every user of each
        // file that the root refers to.
        Follow(kParents, 0, 1);
        Follow(kParents, rightCount);
        DropDoubles();
        for (const auto& [ends, reference] : m_References) AddLink(ends, reference);
        m_Graph.chosen = {0};
    }
    ReferenceGraph_t m_Graph;

private:
    // The number of a box is its index in both `boxes` and `assets`, so the two must grow
    // together. An asset that is met again keeps its number, which also ends circles.
    int AddBox(IAsset* asset) {
        auto [found, isNew] = m_Boxes.try_emplace(asset, int(m_Graph.boxes.size()));
        if (!isNew) return found->second;
        m_Graph.assets.push_back(asset);
        GraphBox_t& box = m_Graph.boxes.emplace_back(GraphBox_t{asset->GetName(), {}, ""});
        const char* path = asset->GetFilePath(true);
        const bool isMissing = !*path || !g_pFullFileSystem->FileExists(path);
        const CacheFile_t* entry = GetAssetsCache().FindEntryOrNull(asset->GetName());
        const bool isUncached = !entry || entry->fileTime == 0;
        // The error icon means that the two sources disagree: the file exists but the cache has no
        // valid entry, or the other way round. If both lack it, the warning icon is shown. The red
        // line appears in either case.
        if (isMissing != isUncached)
            box.look.icon = "tools/images/common/icon_error.png";
        else if (isMissing)
            box.look.icon = "tools/images/common/icon_warning.png";
        else if (const AssetType_t* type = asset->GetAssetType())
            box.look.icon = type->icon;
        if (isMissing || isUncached) box.problem = "(Missing Content File)";
        return found->second;
    }

    // Adds what the boxes from `begin` on lead to, and what that leads to.
    void Follow(const Direction& direction, int begin, int end = INT32_MAX) {
        // The size is read anew in each round because add() appends to the list; this is what
        // leads on to references of references.
        for (int box = begin; box < std::min(end, int(m_Graph.assets.size())); ++box) {
            const IAsset* asset = m_Graph.assets[box];
            const auto add = [&](IAsset* other, Reference from) {
                const int otherBox = AddBox(other);
                // The referring box comes first in either direction, so a pair found from both
                // ends shares one row.
                Reference& reference =
                    m_References[&direction == &kChildren ? std::pair(box, otherBox) : std::pair(otherBox, box)];
                reference.isPrimary |= from.isPrimary;
                reference.isFromAssetSystem |= from.isFromAssetSystem;
                reference.isFromCache |= from.isFromCache;
            };
            const auto addAll = [&](AssetQuery query, bool isPrimary) {
                AssetList others;
                (asset->*query)(&others, false);
                for (IAsset* other : others)
                    if (other != asset && *other->GetFilePath(true))
                        add(other, {.isPrimary = isPrimary, .isFromAssetSystem = true});
            };
            for (AssetQuery query : direction.primary) addAll(query, true);
            addAll(direction.secondary, false);

            CAssetsCache& cache = GetAssetsCache();
            // The cache keeps indices of its own entries, which are turned into assets by name.
            // Names unknown to the asset system are left out.
            const CacheFile_t* entry = cache.FindEntryOrNull(asset->GetName());
            if (!entry) continue;
            for (int index : entry->*direction.cached)
                if (IAsset* other = g_pAssetSystem->FindAsset(cache.GetEntry(index)->name.c_str()))
                    add(other, {.isFromCache = true});
        }
    }

    // The mip images and slices of an image are shown beside it, and not once more beside everything that names it.
    void DropDoubles() {
        CAssetsCache& cache = GetAssetsCache();
        std::erase_if(m_References, [&](const auto& row) {
            const auto [from, to] = row.first;
            const CacheFile_t* entry = cache.FindEntryOrNull(m_Graph.assets[to]->GetName());
            // Say material 0 refers to image 1 and its slice 2, and the image to the slice. Then
            // 0-2 is dropped since 0-1 exists, while 1-2 stays because there is no 1-1. The box of
            // the slice remains.
            return entry && entry->isLinked && std::ranges::any_of(entry->parents, [&](int parent) {
                       const CUtlString& owner = cache.GetEntry(parent)->name;
                       const bool isOwner = IsBitmapExtension(GetFileExtension(owner));
                       const auto box = m_Boxes.find(g_pAssetSystem->FindAsset(owner.c_str()));
                       return isOwner && box != m_Boxes.end() && m_References.contains({from, box->second});
                   });
        });
    }

    void AddLink(std::pair<int, int> ends, Reference reference) {
        const auto [isPrimary, isFromAssetSystem, isFromCache] = reference;
        GraphLink_t& link = m_Graph.links.emplace_back(GraphLink_t{{ends.first, ends.second}});
        // A secondary reference is thin and dotted even if the cache has it too. Otherwise a solid
        // line means that both sources agree, and the two dashed styles tell which one stands
        // alone. The colour depends on the sources alone.
        if (isFromAssetSystem && !isPrimary) {
            link.width = 2;
            link.style = Qt::DotLine;
        } else if (isFromAssetSystem != isFromCache) {
            link.style = isFromCache ? Qt::DashDotLine : Qt::DashDotDotLine;
        }
        link.color = isFromAssetSystem && isFromCache ? 0xffe7e7f8 : isFromCache ? 0xff30c4ff : 0xff30e730;
    }

    std::unordered_map<const IAsset*, int> m_Boxes;
    // Sorted by box numbers, so the links, and with them the rows of the layout, come in a settled
    // order.
    std::map<std::pair<int, int>, Reference> m_References; // from the referring box
};

} // namespace

ReferenceGraph_t MakeReferenceGraph(IAsset* asset) { return std::move(Builder(asset).m_Graph); }
