/*
 * Counts how many nodes the map's instances would repeat, and hides the content that would go past
 * a limit. Each content, the world's or a target's, is gathered once with its nodes and instances.
 * Then the numbers of copies flow from the world down: a content's number is complete once all
 * instances found to show it have added theirs, and only then is it decided on.
 */
#include "mapdoc/instances/copylimit.h"

#include "mapdoc/instances/instance.h"
#include "mapdoc/mapworld.h"
#include "morv0/logging.h"

#include <unordered_map>

namespace {

// What stands in the world, or what instances show: its own nodes, without what instances show in it.
struct Content {
    int nodes = 0;
    std::vector<CMapInstance*> instances = {};      // in it
    std::vector<CMapInstance*> knownReferrers = {}; // that show it, as far as their number of copies is known
    int unknownReferrers = 0;
    // A double, for nesting multiplies: ten levels of ten instances each make 10^10 copies, more
    // than an int holds.
    double copies = 0;
};

void Gather(CMapNode& top, Content& content) {
    std::vector<CMapNode*> open{&top};
    while (!open.empty()) {
        CMapNode* node = open.back();
        open.pop_back();
        ++content.nodes;
        auto* instance = node->IsInstance() ? static_cast<CMapInstance*>(node) : nullptr;
        if (instance && instance->GetTarget() && instance->ShowsContent()) content.instances.push_back(instance);
        node->ForEachChildNode([&](CMapNode& child) {
            if (!child.IsInstanceTarget()) open.push_back(&child);
        });
    }
}

} // namespace

void HideEndlessCopies(CMapWorld& world) {
    constexpr double kMostCopies = 300'000; // of nodes; some seconds, and a gigabyte
    std::unordered_map<CMapNode*, Content> contents;
    contents[&world];
    std::vector<CMapNode*> found{&world};
    for (size_t i = 0; i < found.size(); ++i) {
        // Entries of an unordered_map stay in place when others are added, so this reference
        // outlives the insertions below.
        Content& content = contents[found[i]];
        Gather(*found[i], content);
        for (const CMapInstance* instance : content.instances) {
            const auto [shown, isNew] = contents.try_emplace(instance->GetTarget());
            ++shown->second.unknownReferrers;
            if (isNew) found.push_back(instance->GetTarget());
        }
    }

    // From the world down, so that what is repeated least comes first.
    double copies = 0;
    const CMapInstance* firstHidden = nullptr;
    std::vector<CMapNode*> known{&world};
    contents[&world].copies = 1;
    for (size_t i = 0; i < known.size(); ++i) {
        const Content& content = contents[known[i]];
        for (CMapInstance* instance : content.instances) {
            Content& shown = contents[instance->GetTarget()];
            shown.copies += content.copies;
            shown.knownReferrers.push_back(instance);
            if (--shown.unknownReferrers > 0) continue;
            known.push_back(instance->GetTarget());
            // With 40 instances of a target of 100 nodes, 4,000 are counted. If that target holds
            // ten instances of another with 1,000 nodes, these are seen 400 times, and 400,000 are
            // too many: the inner one is hidden, and the 4,000 stay.
            if (copies + shown.copies * shown.nodes <= kMostCopies) {
                copies += shown.copies * shown.nodes;
                continue;
            }
            // Hidden, it passes no copies on to what its own instances show.
            shown.copies = 0;
            if (!firstHidden) firstHidden = instance;
            for (CMapInstance* referrer : shown.knownReferrers) referrer->SetShowsContent(false);
        }
    }
    if (firstHidden)
        Warning(
            "The map's instances repeat their content too often. That of \"%s\", and perhaps of others, isn't shown.\n",
            firstHidden->GetDisplayName().c_str());
}
