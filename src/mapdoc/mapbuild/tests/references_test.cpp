// In the game, everything must find what it finds in the editor, also where maps and groups are repeated.

#include "mapdoc/entities/entity.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mapbuild/mapnodeprovider.h"
#include "mapdoc/tests/testmap.h"
#include "morv0/random.h"

#include <set>

namespace {

// Four maps, of which each shows some of those before it. All have the same entities: a button that fires the door, a
// handle on the door, a lamp that hangs on the gate unless a prefab says otherwise, and a chain that names the lamp.
struct ReferencesTest : MapDocTest {
    using IDs_t = std::vector<int>; // of the instances through which something is seen
    using Found_t = std::set<std::string>;

    // MakeMap notes here what it chose for a prefab, and Describe works out from it what must be
    // found. The lamp's two ways to hang elsewhere exclude each other.
    struct Prefab_t {
        std::string lampHangsOn; // in the map around it; "": on what its own map says
        std::string bell;        // there, which fires its door; "": none does
        bool usesDoor = false;   // by a choice, the lamp hangs on the door
    };
    // References and pointers to the values are kept while more are added, which a std::map
    // allows. Describe also compares these pointers to tell whether two doors come through the
    // same prefab.
    std::map<std::pair<std::string, int>, Prefab_t> m_Prefabs; // by their map and their number in it
    // Counts on through all maps, so a name that was made once isn't made again in another map.
    int m_nNames = 0;

    std::string MakeName() { return "name" + std::to_string(++m_nNames); }

    // The tag starts out equal to the name but stays when the entity is renamed or copied, so both
    // descriptions recognize entities by it.
    CMapEntity* MakeEntity(CMapDoc& map, CMapNode* parent, const std::string& tag) {
        auto* entity = map.CreateNode<CMapEntity>("", parent);
        entity->SetGameClassName("light_lamp");
        entity->SetKeyValue("tag", tag.c_str());
        entity->SetTargetName(tag.c_str());
        return entity;
    }

    // Everything random comes from the one stream in a fixed order, so a seed gives the same maps
    // again; another draw in between changes all that follow. Failed assertions only leave this
    // method, so the caller has to check for them.
    void MakeMap(const std::string& path, std::span<const std::string> inner, CUniformRandomStreamImpl& random) {
        const auto chance = [&](int percent) { return random.RandomInt(0, 99) < percent; };
        const CDisableUndo disableUndo;
        CMapDoc map;
        ASSERT_TRUE(map.NewMap(path.c_str()));
        CMapWorld& world = *map.GetWorld();
        std::vector<CMapNode*> parents{&world};
        // Both bounds of RandomInt are possible results, hence the size less one. The world is in
        // the list from the start, so there is always a parent, and groups can end up within
        // earlier groups.
        const auto pickParent = [&] { return parents[size_t(random.RandomInt(0, int(parents.size()) - 1))]; };
        for (int i = random.RandomInt(0, 3); i > 0; --i)
            parents.push_back(map.CreateNode<CMapGroup>("group", pickParent()));

        std::map<std::string, CMapEntity*> entities;
        for (const char* tag : {"door", "gate", "button", "handle", "lamp", "chain"})
            entities[tag] = MakeEntity(map, pickParent(), tag);
        // The door's name and the lamp's parent come from variables, so a prefab can override them
        // from outside. Without an override they are "door" and "gate", as in the map by itself.
        CMapVariableSet& variables = *map.GetRootElement()->m_Variables;
        variables.AddVariable("title", "target_source", "door");
        variables.AddVariable("hangs", "target_destination", "gate");
        entities["door"]->BindVariable("targetname", "title");
        entities["lamp"]->BindVariable("parent", "hangs");
        entities["handle"]->SetKeyValue("parent", "door");
        entities["button"]->AddConnection({.outputName = "OnTurnedOn", .targetName = "door", .inputName = "TurnOn"});
        // The one reference by number instead of name; copying has to translate it to the number
        // of a copy.
        entities["chain"]->SetKeyValueInt("nextlamp", entities["lamp"]->m_nNodeID);
        auto* way = g_pDataModel->CreateElement<CMapVariableChoiceGroup>("way", variables.GetFileId());
        auto* onDoor = g_pDataModel->CreateElement<CMapVariableChoice>("door", variables.GetFileId());
        // The variables of the group and the values of a choice go together by position: choosing
        // "door" for "way" sets "hangs" to "door".
        way->m_ChoiceVariables.AddToTail(g_pDataModel->GetSymbol("hangs"));
        onDoor->m_ChoiceValues.AddToTail(g_pDataModel->GetSymbol("door"));
        way->m_Choices.AddToTail(onDoor->GetHandle());
        variables.m_ChoiceGroups.AddToTail(way->GetHandle());

        std::vector<CMapEntityIONode*> named;
        for (const auto& [tag, entity] : entities) named.push_back(entity);
        // The first map has no others to show. The later ones get one to three prefabs, possibly
        // of the same map.
        for (int i = inner.empty() ? 0 : random.RandomInt(1, 3); i > 0; --i) {
            auto* prefab = map.CreateNode<CMapPrefab>("prefab", pickParent());
            prefab->SetTargetMapPath(inner[size_t(random.RandomInt(0, int(inner.size()) - 1))]);
            Prefab_t& known = m_Prefabs[{path, prefab->m_nNodeID}];
            // In 40 of 100 cases the variable is overridden directly, and in 30 of 100 of the
            // rest, 18 in all, through the choice. An overridden name is looked up around the
            // prefab, a choice's within its own map.
            if (chance(40)) {
                known.lampHangsOn = chance(50) ? "door" : "gate";
                prefab->SetVariableOverride("hangs", known.lampHangsOn.c_str());
            } else if (chance(30)) {
                known.usesDoor = true;
                prefab->SetVariableOverride("way", "door");
            }
            if (chance(40)) {
                const std::string title = MakeName();
                // The bell's tag contains the door's new name, such as "bellname7" for "name7", so
                // Describe can match a bell with the prefab whose door it rings.
                known.bell = "bell" + title;
                prefab->SetVariableOverride("title", title.c_str());
                MakeEntity(map, pickParent(), known.bell)
                    ->AddConnection({.outputName = "OnTurnedOn", .targetName = title.c_str(), .inputName = "TurnOn"});
            }
            // Several prefabs of a map may get this same name; giving prefabs names must not make
            // their contents lead anywhere else.
            if (chance(30)) prefab->SetTargetName("prefab");
            named.push_back(prefab);
        }
        // Starts at 1 because the world itself is no target for instances.
        for (size_t i = 1; i < parents.size(); ++i)
            for (int count = random.RandomInt(0, 2); count > 0; --count) {
                auto* instance = map.CreateNode<CMapInstance>("instance", pickParent());
                instance->SetOrigin({float(m_nNames), 0, 0});
                // The parent is picked at random and may be the very group to be shown. A refused
                // target leaves an instance that shows nothing, so it is deleted.
                if (!instance->SetTarget(parents[i])) map.DeleteNode(instance, false);
            }
        // Comes last, when all references exist: renaming has to take them along. The expected
        // results go by tags and stay the same.
        for (CMapEntityIONode* node : named)
            if (chance(30)) {
                EXPECT_TRUE(world.RenameEntity(*node, MakeName().c_str()));
            }
        ASSERT_TRUE(map.SaveMapFile());
    }

    // A lamp with the number 12, seen through instance 3, becomes "lamp 3 12". Look and
    // DescribeBuilt must both build this text the same way, as results are matched by it.
    static std::string Name(const std::string& tag, const IDs_t& ids) {
        std::string text = tag;
        for (const int id : ids) text += " " + std::to_string(id);
        return text;
    }

    struct Seen_t {
        std::string tag, name;
        IDs_t place, outerPlace;          // the prefab in whose map it is, and the one around that
        const Prefab_t* prefab = nullptr; // the former; null: it is in the outermost map
    };
    // An entity appears once for each way in which it is seen.
    std::vector<Seen_t> Look(CMapDoc& map) const {
        std::vector<Seen_t> all;
        for (const SeenNode_t& found : map.GetWorld()->GatherDescendantsWithInstancePaths()) {
            const auto* entity = ElementCast<CMapEntity>(found.node);
            if (!entity || !found.node->IsVisible()) continue;
            IDs_t ids = GetInstanceIDs(found.path);
            Seen_t& seen = all.emplace_back(Seen_t{.tag = entity->GetKeyValue("tag")});
            // Goes from the outermost instance inwards. Through instance 5, prefab 8 and prefab 3,
            // the place is 5 8 3 and the outer place 5 8. Instances of groups after the last
            // prefab don't count, because they repeat things within the same map.
            for (size_t i = 0; i < found.path.size(); ++i) {
                const auto* prefab = ElementCast<CMapPrefab>(found.path[i]);
                if (!prefab) continue;
                seen.outerPlace = seen.place;
                seen.place = IDs_t(ids.begin(), ids.begin() + ptrdiff_t(i) + 1);
                // Turned into the form in which MakeMap noted the path; a prefab that isn't known
                // by it makes at() throw.
                const char* path = g_pMapFileManager->GetFilePath(*prefab->GetParentWorld()->GetHolder());
                seen.prefab = &m_Prefabs.at({GetContentPathOfMap(path), prefab->m_nNodeID});
            }
            // Added after the loop, as the entity's own number belongs to its name but not to its
            // place.
            ids.push_back(entity->m_nNodeID);
            seen.name = Name(seen.tag, ids);
        }
        return all;
    }

    // What each of them names in the editor.
    static std::map<std::string, Found_t> Describe(const std::vector<Seen_t>& all) {
        std::map<std::string, Found_t> found;
        for (const Seen_t& seen : all) {
            // Creates the entry even if nothing is found, so entities that name nobody are
            // compared too.
            Found_t& names = found[seen.name];
            static const std::map<std::string, std::string> kTargets{
                {"button", "door"}, {"handle", "door"}, {"chain", "lamp"}, {"lamp", "gate"}};
            const auto target = kTargets.find(seen.tag);
            std::string wanted = target == kTargets.end() ? "" : target->second;
            if (seen.tag == "lamp" && seen.prefab && seen.prefab->usesDoor) wanted = "door";
            // Three cases for a lamp: the gate of its own map, the door there by the choice, or
            // what the override says, which is then looked for one map further out.
            const bool isOutside = seen.tag == "lamp" && seen.prefab && !seen.prefab->lampHangsOn.empty();
            if (isOutside) wanted = seen.prefab->lampHangsOn;
            for (const Seen_t& other : all) {
                // Doors in a group that is shown twice have the same place, so a name finds both,
                // as it would in the game.
                const bool isNamed = other.tag == wanted && other.place == (isOutside ? seen.outerPlace : seen.place);
                // A bell names the door inside a prefab next to it, so its own place must be the
                // door's outer one.
                const bool isRung = other.prefab && other.tag == "door" && other.prefab->bell == seen.tag &&
                                    other.outerPlace == seen.place;
                if (!isNamed && !isRung) continue;
                names.insert(other.name);
                // A name that a prefab gives is the same wherever a group repeats the prefab.
                if (other.tag == "door" && other.prefab && !other.prefab->bell.empty())
                    for (const Seen_t& third : all)
                        if (third.tag == "door" && third.prefab == other.prefab && third.outerPlace == other.outerPlace)
                            names.insert(third.name);
            }
        }
        return found;
    }

    // Follows the names and numbers that are really in the prepared map, without using what
    // MakeMap noted. The path of node IDs ends with the entity's own, which gives the same texts
    // as in Look.
    static std::map<std::string, Found_t> DescribeBuilt(const CMapWorld& world) {
        std::map<std::string, Found_t> found;
        const auto tell = [](const CMapGameDataNode& entity) {
            const CUtlVector<int> ids = entity.GetNodeIDPath();
            return Name(entity.GetKeyValue("tag"), IDs_t(ids.begin(), ids.end()));
        };
        for (const auto* entity : world.GetAllChildrenOfType<CMapEntity>(MAPWALK_SKIP_WORLDS)) {
            if (!entity->IsVisible() || entity->IsInsideInstanceTarget()) continue;
            Found_t& names = found[tell(*entity)];
            std::vector<std::string> targets{entity->GetKeyValue("parent")};
            for (const CDmeConnectionData* connection : entity->GetConnections())
                targets.push_back(connection->m_TargetName.Get().String());
            for (const std::string& target : targets) {
                if (target.empty()) continue;
                const auto named = world.FindEntitiesByName(target.c_str());
                // A name that leads nowhere is put among the results as text, so the comparison
                // fails and shows which name it was.
                if (named.empty()) names.insert("nobody is called " + target);
                for (const CMapGameDataNode* other : named) names.insert(tell(*other));
            }
            if (const int id = entity->GetKeyValueInt("nextlamp"); id > 0) {
                const auto* next = ElementCast<CMapEntity>(world.FindNodeByID(id));
                names.insert(next ? tell(*next) : "nobody has the number " + std::to_string(id));
            }
        }
        return found;
    }
};

TEST_F(ReferencesTest, LeadInTheGameWhereTheyDoInTheEditor) {
    // Stops after the first seed that fails, whose number is enough to repeat it.
    for (int seed = 1; seed <= 40 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        CUniformRandomStreamImpl random(seed);
        std::vector<std::string> paths;
        for (int i = 0; i < 4; ++i) {
            const std::string path = "maps/m" + std::to_string(seed) + "_" + std::to_string(i) + ".kmap";
            // The map gets the paths of those before it, so the first one gets none and no circles
            // can arise.
            ASSERT_NO_FATAL_FAILURE(MakeMap(path, paths, random));
            paths.push_back(path);
        }
        CMapDoc edited, built(MAPDOC_NOT_INTERACTIVE);
        ASSERT_TRUE(edited.LoadMapFile(paths.back().c_str()) && built.LoadMapFile(paths.back().c_str()));
        // Loads what the prefabs show before Look walks through them; the other document gets its
        // copies from PrepareMapForCompile.
        edited.FrameUpdate();
        const std::map<std::string, Found_t> wanted = Describe(Look(edited));
        ASSERT_TRUE(PrepareMapForCompile(built));
        const std::map<std::string, Found_t> found = DescribeBuilt(*built.GetWorld());
        for (const auto& [name, names] : wanted) {
            const auto same = found.find(name);
            if (same == found.end()) {
                ADD_FAILURE() << name << " isn't in the game";
                continue;
            }
            // A number names one of several.
            const bool isOne = name.starts_with("chain") && same->second.size() == 1 &&
                               (names.empty() || names.contains(*same->second.begin()));
            // The editor may see several lamps where a chain's number can lead to one, so one of
            // the expected is enough. It also passes if the editor's side expects none.
            if (!isOne) {
                EXPECT_EQ(same->second, names) << name;
            }
        }
        // The loop goes through the expected entities alone; equal sizes rule out additional ones
        // in the prepared map.
        EXPECT_EQ(found.size(), wanted.size());
    }
}

} // namespace
