/*
 * Works out what a tile shows at one place, and turns such lists into plain ints and back.
 * BuildTileInstanceList hands the former list to a ListBuilder, which walks the tile depth first,
 * chooses at proxies whose requirements the place meets, and goes on inside what was chosen.
 * Former choices are looked up by the ids on the path first and by name tokens second. The result
 * starts with the tile itself, followed by the choices sorted by path. The written form holds only
 * the choices, so the places of the parts come from building the list again.
 */
#include "mapdoc/tileinstances/tileinstancelist.h"

#include "mapdoc/proxies/proxy.h"
#include "morv0/stringtoken.h"

// Positions, angles and the bending flags are left out, so a list that was just read can equal one
// that was built. Order counts, as entries are compared pair by pair.
bool TileInstanceList_t::HasSameChoices(const TileInstanceList_t& other) const {
    return isSuppressed == other.isSuppressed && tileSetMapIndex == other.tileSetMapIndex &&
           nameChoices == other.nameChoices &&
           std::ranges::equal(instances, other.instances, [](const TileInstance_t& a, const TileInstance_t& b) {
               return a.path == b.path && a.nodeID == b.nodeID;
           });
}

// --- As maps keep them ----------------------------------------------------------------------------------

static constexpr int kEndOfPath = -1;

// Each entry is the shown id, then its path, then the end mark. Tile 7 and a proxy 12 that shows
// node 30 become 7 -1 30 12 -1.
std::vector<int> TileInstanceList_t::WriteInstancePaths() const {
    std::vector<int> words;
    for (const TileInstance_t& instance : instances) {
        words.push_back(instance.nodeID);
        words.insert(words.end(), instance.path.begin(), instance.path.end());
        words.push_back(kEndOfPath);
    }
    return words;
}

// Adds to the instances that are there, while ReadNameChoices replaces its choices. The places
// inside the tile keep their defaults until the list is built anew.
void TileInstanceList_t::ReadInstancePaths(std::span<const int> words) {
    for (auto start = words.begin(); start != words.end();) {
        const auto end = std::find(start, words.end(), kEndOfPath);
        // Words without an end mark after them are an unfinished entry and are dropped.
        if (end == words.end()) return;
        if (end != start) instances.push_back({.path = {start + 1, end}, .nodeID = *start});
        start = end + 1;
    }
}

// The number of choices comes first, then for each one the count of its proxy tokens, the target
// and the tokens. A single choice T below proxies A and B gives 1 2 T A B.
std::vector<int> TileInstanceList_t::WriteNameChoices() const {
    if (nameChoices.empty()) return {};
    std::vector<int> words{int(nameChoices.size())};
    for (const TileNameChoice_t& choice : nameChoices) {
        words.push_back(int(choice.proxies.size()));
        words.push_back(int(choice.target));
        words.insert(words.end(), choice.proxies.begin(), choice.proxies.end());
    }
    return words;
}

void TileInstanceList_t::ReadNameChoices(std::span<const int> words) {
    nameChoices.clear();
    if (words.empty()) return;
    const int count = words[0];
    words = words.subspan(1);
    for (int i = 0; i < count && words.size() >= 2; ++i) {
        const size_t length = size_t(words[0]);
        // At least two words are left here, so the subtraction can't wrap around. A bad length
        // ends the reading, but the choices before it stay.
        if (words[0] < 0 || length > words.size() - 2) return;
        const auto names = words.subspan(2, length);
        nameChoices.push_back({{names.begin(), names.end()}, uint32_t(words[1])});
        words = words.subspan(2 + length);
    }
}

// An empty run still writes its 0, so that the runs after it keep their index in SplitRuns.
void AppendRun(std::vector<int>& runs, std::span<const int> run) {
    runs.push_back(int(run.size()));
    runs.insert(runs.end(), run.begin(), run.end());
}

// The results are views into the caller's array, which must outlive them. With a count of 3, the
// words 2 5 6 0 1 9 give {5, 6}, {} and {9}. Too few runs or a bad length give nothing at all;
// words after the last wanted run are ignored.
std::vector<std::span<const int>> SplitRuns(std::span<const int> runs, size_t count) {
    std::vector<std::span<const int>> split;
    while (split.size() < count && !runs.empty()) {
        const size_t length = size_t(runs[0]);
        if (runs[0] < 0 || length > runs.size() - 1) return {};
        split.push_back(runs.subspan(1, length));
        runs = runs.subspan(1 + length);
    }
    return split.size() == count ? split : decltype(split)();
}

// --- Building -------------------------------------------------------------------------------------------

namespace {

struct Step {
    CMapNode* node;   // an instance or a proxy
    CMapNode* target; // null: the proxy shows nothing
};
using Path = std::vector<Step>;

std::vector<int> GetNodeIDs(const Path& path) {
    std::vector<int> ids;
    for (const Step& step : path) ids.push_back(step.node->m_nNodeID);
    return ids;
}

// Empty unless all of the path are proxies with names.
std::vector<uint32_t> GetNameTokens(const Path& path) {
    std::vector<uint32_t> tokens;
    for (const Step& step : path) {
        const auto* proxy = ElementCast<CMapProxy>(step.node);
        // One instance or nameless proxy on the way is enough: choices below it can be found again
        // by ids only.
        if (!proxy || proxy->GetProxyName().IsEmpty()) return {};
        tokens.push_back(CUtlStringToken(proxy->GetProxyName().c_str()).m_nHashCode);
    }
    return tokens;
}

// Good for one Build, which moves the list out. The tile, the place and the random stream are only
// referred to, while the former choices are copied into the maps.
class ListBuilder {
public:
    ListBuilder(CMapNode& tile, const TilePlace_t& place, const TileInstanceList_t& previous,
                CUniformRandomStreamImpl* random)
        : m_Tile(tile), m_Place(place), m_pRandom(random) {
        for (const TileInstance_t& instance : previous.instances) m_Nodes.emplace(instance.path, instance.nodeID);
        for (const TileNameChoice_t& choice : previous.nameChoices) m_Names[choice.proxies].push_back(choice.target);
    }

    TileInstanceList_t Build() {
        // The empty path sorts before all others, so the tile is still the first entry after the
        // sort. CTileInstanceSet relies on that.
        m_List.instances.push_back({.nodeID = m_Tile.m_nNodeID});
        Path path;
        Visit(m_Tile, path);
        std::ranges::stable_sort(m_List.instances, {}, &TileInstance_t::path);
        return std::move(m_List);
    }

private:
    // Only proxies add entries. An instance just lengthens the path, and other nodes pass the walk
    // on to their children.
    void Visit(CMapNode& node, Path& path) {
        constexpr size_t kMaxDepth = 32, kMostParts = 1024; // tiles with places for many others would hardly end
        // A single visit adds at most one entry of its own after this check, so the list can't
        // grow past kMostParts.
        if (node.IsWorld() || path.size() >= kMaxDepth || m_List.instances.size() >= kMostParts) return;
        if (const auto* proxy = ElementCast<CMapProxy>(&node)) {
            // Pushed before choosing, because Choose looks up the path with this proxy in it and
            // writes the target into this last step.
            path.push_back({&node, nullptr});
            if (Choose(*proxy, path)) {
                AddRecord(path);
                if (CMapNode* target = path.back().target) Visit(*target, path);
            }
            path.pop_back();
        } else if (node.IsInstance()) {
            CMapNode* target = static_cast<CMapInstance&>(node).GetTarget();
            if (!target) return;
            path.push_back({&node, target});
            Visit(*target, path);
            path.pop_back();
        } else {
            node.ForEachChildNode([&](CMapNode& child) { Visit(child, path); });
        }
    }

    // Without the tile itself and all that is being shown: they would be seen in themselves, for ever.
    CMapProxy::Candidates_t GetCandidates(const CMapProxy& proxy, const Path& path) const {
        const CMapProxy::Candidates_t all = proxy.GetCandidates();
        CMapProxy::Candidates_t candidates;
        for (int i = 0; i < all.nodes.Count(); ++i) {
            if (all.nodes[i] == &m_Tile || std::ranges::count(path, all.nodes[i], &Step::target)) continue;
            candidates.nodes.push_back(all.nodes[i]);
            candidates.weights.push_back(all.weights[size_t(i)]);
        }
        return candidates;
    }

    // False: there is no room for the proxy here.
    bool Choose(const CMapProxy& proxy, Path& path) {
        if (!proxy.AreRequirementsMet(m_Place.properties, m_Place.rotation, m_Place.isMirrored)) return false;
        const auto id = m_Nodes.find(GetNodeIDs(path));
        const auto found = m_Names.find(GetNameTokens(path));
        // A list that was read may hold a choice without proxy tokens, and nameless paths have an
        // empty key as well. The last test keeps such a choice from applying to all of them.
        const bool hasID = id != m_Nodes.end(), hasName = found != m_Names.end() && !found->first.empty();
        const std::span<const uint32_t> names = hasName ? found->second : std::span<const uint32_t>();
        const CMapProxy::Candidates_t candidates = GetCandidates(proxy, path);
        const auto nameOf = [&](int i) { return CUtlStringToken(candidates.nodes[i]->GetName()).m_nHashCode; };
        // Ids tell proxies of one name apart. What doesn't have one of the names that were shown here is another node,
        // which has got the id meanwhile.
        const auto wasShown = [&](uint32_t name) { return names.empty() || std::ranges::count(names, name) > 0; };
        bool showsNothing = hasID && id->second == 0 && wasShown(TileNameChoice_t::NOTHING);
        int current = -1;
        for (int i = 0; i < candidates.nodes.Count() && hasID && current < 0; ++i)
            if (candidates.nodes[i]->m_nNodeID == id->second &&
                (!*candidates.nodes[i]->GetName() || wasShown(nameOf(i))))
                current = i;
        // Say node 30 named "arch" was shown, and 30 is now called "wall". The id is refused above
        // because "wall" wasn't shown here, and this finds "arch" under its new id. Where several
        // proxies share the names, the first recorded target is taken.
        if (!names.empty() && !showsNothing && current < 0) {
            showsNothing = names[0] == TileNameChoice_t::NOTHING;
            for (int i = 0; i < candidates.nodes.Count() && current < 0; ++i)
                if (nameOf(i) == names[0]) current = i;
        }
        if (proxy.m_bRemovable && showsNothing) return true;
        const int index = PickTileIndex(candidates.nodes.Count(),
                                        current,
                                        TilePick::KeepOrRandom,
                                        candidates.weights,
                                        proxy.GetProbability(),
                                        m_pRandom);
        // Otherwise the target stays null, and the choice is recorded as node 0.
        if (index >= 0) path.back().target = candidates.nodes[index];
        return true;
    }

    void AddRecord(const Path& path) {
        const CMapNode* target = path.back().target;
        TileInstance_t& instance = m_List.instances.emplace_back(
            TileInstance_t{.path = GetNodeIDs(path), .nodeID = target ? int(target->m_nNodeID) : 0});
        if (m_Tile.GetParentWorld()) PlaceInTile(path, instance);
        std::vector<uint32_t> names = GetNameTokens(path);
        // A nameless target is kept by its id alone, while a proxy that shows nothing does get a
        // choice by name.
        if (names.empty() || (target && !*target->GetName())) return;
        m_List.nameChoices.push_back(
            {std::move(names), target ? CUtlStringToken(target->GetName()).m_nHashCode : TileNameChoice_t::NOTHING});
    }

    void PlaceInTile(const Path& path, TileInstance_t& instance) const {
        matrix3x4_t whole, bending;
        const CMapNode* last = &m_Tile;
        for (const Step& step : path) {
            if (!last) break;
            matrix3x4_t local;
            ConcatTransforms(last->GetInverseTransformMatrix(), step.node->GetTransformMatrix(), local);
            ConcatTransforms(whole, local, whole);
            // Tested before this step's own flag counts, so the first proxy with rigid content
            // still belongs to the bending part. With A bending, B rigid and C inside B, bending
            // ends at B and rigid is C relative to B.
            if (instance.bends) bending = whole;
            last = step.target;
            if (const auto* proxy = ElementCast<CMapProxy>(step.node)) {
                instance.bends &= proxy->GetContentsDeform();
                instance.staysUpright |= proxy->GetAlwaysOrientUp();
            }
        }
        // Chosen so that bending * rigid gives the whole place again; Place multiplies them in
        // this order.
        matrix3x4_t rigid;
        MatrixInvertRigid(bending, rigid);
        ConcatTransforms(rigid, whole, rigid);
        instance.bendingOrigin = bending.Position();
        instance.bendingAngles = MatrixAngles(bending);
        instance.rigidOrigin = rigid.Position();
        instance.rigidAngles = MatrixAngles(rigid);
    }

    CMapNode& m_Tile;
    const TilePlace_t& m_Place;
    CUniformRandomStreamImpl* const m_pRandom;
    std::map<std::vector<int>, int> m_Nodes;
    std::map<std::vector<uint32_t>, std::vector<uint32_t>> m_Names; // proxies may share theirs
    TileInstanceList_t m_List;
};

} // namespace

// The former list may be the one that the result is assigned to, as it is read completely before
// that.
TileInstanceList_t BuildTileInstanceList(CMapNode& tile, const TilePlace_t& place, const TileInstanceList_t& previous,
                                         CUniformRandomStreamImpl* random) {
    return ListBuilder(tile, place, previous, random).Build();
}

// Folds the 64 bits of the id into 32 and adds the place, wrapping around on overflow. An id of
// 0x200000005 gives 5 ^ 2 = 7, and place 3 then makes the seed 10.
CUniformRandomStreamImpl MakeTileStream(const CMapNode& node, int place) {
    const uint64_t id = node.m_nReferenceID;
    return CUniformRandomStreamImpl(int(uint32_t(id ^ id >> 32) + uint32_t(place)));
}
