// What a level designer waits for in large maps, in milliseconds of processor time.
//
//     largemap_bench                       all rows, with 10,000, 40,000 and 160,000 nodes
//     largemap_bench 40000 delete "undo"   one size, and the rows whose names hold one of the words
//
// Each edit is followed by two frames, and is then undone, redone and undone, with a frame each time. "growth" compares
// the sum with that of the size before: a row that grows by much more than the map is at fault.

#include "content/content.h"
#include "largemap.h"
#include "mapdoc/entities/entity.h"
#include "mapdoc/groups/group.h"
#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/prefab.h"
#include "mapdoc/mesh/meshfaces.h"
#include "mapdoc/mesh/meshstreams.h"
#include "mapdoc/overlays/staticoverlay.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/selection/clipboard.h"
#include "mapdoc/selection/selection.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/terrain/terrain.h"
#include "mapdoc/tilegrid/treltilegrid.h"
#include "standin/host.h"
#include "viewer/scene/mapscene.h"

#include <cmath>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <functional>
#include <map>

namespace {

constexpr const char* kMap = "maps/largemap.kmap";

// Prints a row for each measurement and keeps its sum for the next size. One table has to serve
// all sizes, or there is nothing to compare with.
class Table {
public:
    explicit Table(std::vector<std::string> words) : m_Words(std::move(words)) {}

    void Begin(int nodes) {
        std::printf("\n%-26s%9s%9s%9s%9s%9s%9s%9s\n",
                    (std::to_string(nodes) + " nodes").c_str(),
                    "edit",
                    "frame",
                    "next",
                    "undo",
                    "redo",
                    "undo",
                    "growth");
    }
    // A word fits anywhere in a name, and case counts: "delete" picks "delete one" as well as
    // "delete nodes, selected".
    bool IsWanted(const std::string& row) const {
        return m_Words.empty() || std::ranges::any_of(m_Words, [&row](const std::string& word) {
                   return row.find(word) != std::string::npos;
               });
    }
    // Runs the steps in order and times each by itself. It leaves IsWanted to the callers, so a
    // row added directly is measured whatever the words are. The columns fit up to six steps.
    void Add(const std::string& row, std::initializer_list<std::function<void()>> steps) {
        double sum = 0;
        std::string times; // in one piece, since warnings may come meanwhile
        for (const auto& step : steps) {
            const std::clock_t begin = std::clock(); // of all threads: others may use the machine, too
            step();
            const double time = double(std::clock() - begin) * 1000 / CLOCKS_PER_SEC;
            times += CUtlString::CreateFormatted("%9.1f", time).c_str();
            sum += time;
        }
        std::printf("%-26s%s", row.c_str(), times.c_str());
        // A row seen for the first time has 0 as its old sum and prints no growth. The blanks
        // stand in for columns without a step: 9 * 5 + 5 = 50 after one step and 5 after six, so
        // that the growth ends up in the same column.
        if (const double before = std::exchange(m_Sums[row], sum); before > 0)
            std::printf("%*sx%.1f", int(9 * (6 - steps.size()) + 5), "", sum / before);
        std::printf("\n");
        std::fflush(stdout);
    }

private:
    const std::vector<std::string> m_Words;
    std::map<std::string, double> m_Sums; // of the last size
};

// Holds a scene, a camera and the operations that the rows measure. Do times work that isn't taken
// back, such as selecting or saving. Edit ends with an undo, so that the next rows find the map as
// it was.
struct Editor {
    // Optional so that closing can be timed as a step. After the reset nothing may call GetMap or
    // Frame.
    std::optional<MapScene> scene{std::in_place};
    ToolView_t camera;
    Table& table;

    CMapDoc& GetMap() { return scene->GetDocument(); }
    CSelection& GetSelection() { return GetMap().GetSelection(); }
    void Frame() {
        scene->Update(0.01f);
        scene->GetWorlds(camera);
    }
    void Do(const std::string& row, const std::function<void()>& work) {
        if (table.IsWanted(row)) table.Add(row, {work});
    }
    // The edit itself runs once, and redo replays it from the history. That needs all its changes
    // in one undo step, which the scope gives; it ends with the lambda, before the first frame.
    void Edit(const std::string& row, const std::function<void()>& edit) {
        if (!table.IsWanted(row)) return;
        const auto frame = [this] { Frame(); };
        const auto undo = [this] { g_pDataModel->Undo(), Frame(); };
        const auto redo = [this] { g_pDataModel->Redo(), Frame(); };
        const auto step = [&] {
            const CUndoScope scope(row.c_str());
            edit();
        };
        table.Add(row, {step, frame, frame, undo, redo, undo});
    }

    // The first nodes of a class, in the order of the map.
    template <class Node> std::vector<Node*> Find(size_t count = 1) {
        // Looks only at direct children of the world, so members of groups are left out, and
        // compares classes exactly, so derived ones are too. The result is shorter than count if
        // there are too few: a map of 10,000 nodes has 2000 entities outside groups, so asking for
        // 8000 gives 2000.
        std::vector<Node*> found;
        for (CMapNode* node : GetMap().GetWorld()->GetChildNodes())
            if (found.size() < count && &node->GetClassInfo() == &Node::s_classInfo)
                found.push_back(static_cast<Node*>(node));
        return found;
    }
    // Ends with a frame, so that outside a row the scene has taken in the new selection before the
    // next clock starts.
    void Select(const auto& nodes) {
        MapItems_t items;
        for (const CMapNode* node : nodes) items.emplace_back(*node);
        GetSelection().Select(items, SELECT_REPLACE);
        Frame();
    }
    // Its frames are timed as part of the edit. The move passed on grows by 8 with each: 8, 16,
    // 24, 32, 40 for five frames.
    void Drag(int frames = 1) {
        GetSelection().BeginTransform();
        for (int i = 1; i <= frames; ++i) {
            GetSelection().Transform({.move = {float(i) * 8, 0, 0}});
            Frame();
        }
        GetSelection().EndTransform();
    }

    void SelectAndDrag();
    void DeleteAndHide();
    void ChangeNodes();
    void ChangeMesh();
    void EditPrefab();
    void MoveOthers();
};

void Editor::SelectAndDrag() {
    const auto entities = Find<CMapEntity>(2);
    Do("select everything", [&] { GetSelection().SelectAll(), Frame(); });
    Do("select one", [&] { Select(std::span(entities).first(1)); });
    Do("select another one", [&] { Select(std::span(entities).last(1)); });
    Edit("drag an entity", [&] { Drag(); });
    Select(Find<CMapMesh>());
    Edit("drag a mesh", [&] { Drag(); });
    Select(Find<CMapGroup>());
    Edit("drag a group", [&] { Drag(); });
    Select(Find<CMapEntity>(1000));
    Edit("drag 1,000", [&] { Drag(); });
    Edit("copy and paste 1,000", [&] {
        GetTolmerClipboard().Copy(GetSelection());
        GetTolmerClipboard().Paste(GetMap());
    });
    // No frame follows, so the first one of the drag also takes in the new selection.
    if (table.IsWanted("drag everything, 5 frames")) GetSelection().SelectAll();
    Edit("drag everything, 5 frames", [&] { Drag(5); });
}

void Editor::DeleteAndHide() {
    // INT_MAX is a mark for SelectAll rather than a count.
    for (const auto& [name, count] : {std::pair("one", 1), {"1,000", 1000}, {"everything", INT_MAX}}) {
        // The copy is there because not every compiler lets a lambda capture a structured binding
        // by reference.
        const auto select = [&, count = count] {
            if (count < INT_MAX) return Select(Find<CMapEntity>(size_t(count)));
            GetSelection().SelectAll();
            Frame();
        };
        for (const auto& [row, edit] : {std::pair("hide ", &CSelection::QuickHide), {"delete ", &CSelection::Delete}}) {
            // Edit asks again, but asking here spares the selection for rows that aren't wanted.
            // Each wanted row selects anew, since the one before may have changed the selection.
            if (!table.IsWanted(std::string(row) + name)) continue;
            select();
            Edit(std::string(row) + name, [&, edit = edit] { (GetSelection().*edit)(); });
        }
    }
    // A fifth of the nodes are entities outside groups, so maps have as many from 40,000 nodes on.
    // These go to the document as a list while they are selected; the rows above delete through
    // the selection.
    const auto selected = Find<CMapEntity>(8000);
    const std::vector<CMapNode*> nodes(selected.begin(), selected.end());
    if (!table.IsWanted("delete nodes, selected")) return;
    Select(nodes);
    Edit("delete nodes, selected", [&] { GetMap().DeleteNodes(nodes); });
}

void Editor::ChangeNodes() {
    const auto entities = Find<CMapEntity>(1000);
    CMapEntity& entity = *entities[0];
    Edit("create", [&] { GetMap().CreateNode<CMapEntity>("new")->SetGameClassName("prop_static"); });
    Edit("group ten", [&] {
        CMapNode* group = GetMap().CreateNode<CMapGroup>("group");
        for (int i = 0; i < 10; ++i) group->AddChild(entities[size_t(i)]);
    });
    Edit("instances of one node", [&] {
        CMapNode* target = Find<CMapGroup>()[0];
        // The count is read again in each pass while each instance adds a child to the world: 1900
        // children give 99 instances, not 95.
        for (int i = 0; i < GetMap().GetWorld()->m_Children.Count() / 20; ++i)
            GetMap().CreateNode<CMapInstance>("instance")->SetTarget(target);
    });
    Edit("set a key", [&] { entity.SetKeyValue("skin", "1"); });
    Edit("set keys of 1,000", [&] {
        for (CMapEntity* node : entities) node->SetKeyValue("skin", "1");
    });
    Edit("set a class", [&] { entity.SetGameClassName("prop_physics"); });
    Edit("set a model", [&] { entity.SetKeyValue("model", "models/village/cart.kmdl"); });
    Edit("rename", [&] { GetMap().GetWorld()->RenameEntity(entity, "another_name"); });
    if (!table.IsWanted("edit with a full history")) return;
    // Each pass closes its own scope, which makes 110 undo steps. They aren't taken back, so skin
    // stays at "109" for the rows that follow.
    for (int i = 0; i < 110; ++i) {
        const CUndoScope step("Step");
        entity.SetKeyValue("skin", std::to_string(i).c_str());
    }
    Edit("edit with a full history", [&] { entity.SetKeyValue("skin", "1"); });
}

void Editor::ChangeMesh() {
    // WriteLargeMap gives one mesh this name. Its faces grow with the map, so these rows show
    // whether changing one face costs time for all the others.
    CMapMesh* mesh = ElementCast<CMapMesh>(GetMap().GetWorld()->FindNodeByName("large mesh"));
    const FaceHandle_t face = mesh->GetPolyMesh().GetAllFaces()[0];
    GetSelection().SetMode(MapSelectionMode::Faces);
    Do("select a face", [&] { GetSelection().Select(std::array{MapItem_t(*mesh, face)}, SELECT_REPLACE), Frame(); });
    Edit("drag a face", [&] { Drag(); });
    Edit("a face's material", [&] {
        AssignMaterialToFaces(mesh->GetPolyMesh(), {&face, 1}, "materials/village/wood_dark.kmat");
    });
    Edit("paint a face", [&] {
        CTolmerPolyMesh& shape = mesh->GetPolyMesh();
        const CPolygonMeshChangeGuard change(shape, "Paint");
        const MeshStreamWriter<Vector4D> tints{shape.m_FaceVertexData,
                                               AddExtraAttributeStream(shape, ExtraMeshStream::TintColor)};
        // Tints belong to the corners of faces rather than to vertices, so neighbours that share a
        // vertex with this face keep theirs.
        for (const HalfEdgeHandle_t corner : shape.Loop(face))
            tints.values[size_t(shape.GetFaceVertexDataIndex(corner))] = {1, 0, 0, 1};
    });
    GetSelection().SetMode(MapSelectionMode::Groups);
}

void Editor::EditPrefab() {
    CMapPrefab* prefab = Find<CMapPrefab>()[0];
    // A word found in this name is also found in the two longer ones below, so past this line all
    // three rows run and the prefab is closed again.
    if (!table.IsWanted("open a prefab")) return;
    Do("open a prefab", [&] { GetMap().GetEditScopes().SetScopes({prefab}), Frame(); });
    CMapNode* inside = prefab->GetTargetWorld()->GetChildNodes()[0];
    Edit("open a prefab: edit in it", [&] { inside->SetOrigin(inside->GetOrigin() + Vector(8, 0, 0)); });
    Do("open a prefab: close it", [&] { GetMap().GetEditScopes().SetScopes({}), Frame(); });
}

void Editor::MoveOthers() {
    // Find must return a node for each class, and two smart props. The smallest size, 1000, gives
    // five smart props, two prefabs and two paths.
    const std::pair<const char*, CMapNode*> nodes[] = {{"move a smart prop", Find<CMapSmartProp>()[0]},
                                                       {"move a prefab", Find<CMapPrefab>()[0]},
                                                       {"move an instance", Find<CMapInstance>()[0]},
                                                       {"move another smart prop", Find<CMapSmartProp>(2)[1]},
                                                       {"move an overlay", Find<CMapStaticOverlay>()[0]},
                                                       {"move a path", Find<CMapPath>()[0]},
                                                       {"move the terrain", Find<CMapTerrain>()[0]},
                                                       {"move the tile grid", Find<CMapTrelTileGrid>()[0]}};
    for (const auto& [row, node] : nodes)
        Edit(row, [node = node] { node->SetOrigin(node->GetOrigin() + Vector(8, 0, 0)); });
}

// Writes, loads and measures a map of one size. The order matters: the rows need the loaded map,
// and closing comes last as it empties the scene.
void Run(int size, Table& table) {
    const float width = std::sqrt(float(size)) * kLargeMapNodeSize;
    // Looks at the middle of the square that WriteLargeMap fills, so the width has to be worked
    // out as it is there. For 10,000 nodes it is 6400, and the camera goes from (2500, 2600, 500)
    // to (3200, 3200, 50).
    const ToolView_t camera =
        ToolView_t::Perspective({width / 2 - 700, width / 2 - 600, 500}, {width / 2, width / 2, 50}, 60, 1280, 720);
    Editor editor{.camera = camera, .table = table};
    WriteLargeMap(kMap, size);
    table.Begin(size);
    // Added directly, since the other rows need a loaded map and words mustn't leave this out.
    table.Add("load", {[&] {
                  if (!editor.scene->Open(kMap)) std::exit(1);
              }});
    table.Add("first picture", {[&] { editor.Frame(); }});
    // Activated and drawn once outside the table, so that this doesn't count in the idle frame.
    editor.GetMap().Activate();
    editor.Frame();
    editor.Do("idle frame", [&] { editor.Frame(); });
    editor.Do("first click", [&] { editor.scene->FindNodeAt(camera, {640, 360}); });
    editor.Do("click", [&] { editor.scene->FindNodeAt(camera, {600, 400}); });
    editor.SelectAndDrag();
    editor.DeleteAndHide();
    editor.ChangeNodes();
    editor.ChangeMesh();
    editor.EditPrefab();
    editor.MoveOthers();
    editor.Do("save", [&] { editor.GetMap().SaveMapFile(); });
    editor.Do("close", [&] { editor.scene.reset(); });
}

} // namespace

int main(int argc, char** argv) {
    std::vector<int> sizes;
    std::vector<std::string> words;
    // A positive number is a size, anything else a word. Sizes are raised to 1000 (500 runs as
    // 1000), because the rows take the first node of a class without asking, and below 500 nodes
    // there is no prefab.
    for (int i = 1; i < argc; ++i)
        if (const int size = std::atoi(argv[i]); size > 0)
            sizes.push_back(std::max(size, 1000));
        else
            words.emplace_back(argv[i]);
    if (sizes.empty()) sizes = {10000, 40000, 160000};

    std::string folder = std::filesystem::temp_directory_path() / "largemap-XXXXXX";
    // mkdtemp writes the name it picked over the six X, so it needs a string that can be changed.
    if (!mkdtemp(folder.data())) return std::perror(folder.c_str()), 1;
    std::string problem = WriteSampleWorkspace(folder);
    if (problem.empty()) {
        CUtlString reason;
        // The host lives until the end of this statement, so it is gone before the folder is
        // deleted.
        if (const std::unique_ptr<StandInHost> host = StandInHost::Open(folder, {}, &reason)) {
            host->FillGlobals();
            Table table(words);
            for (const int size : sizes) Run(size, table);
        } else {
            problem = reason.Get();
        }
    }
    std::filesystem::remove_all(folder);
    if (!problem.empty()) std::fprintf(stderr, "%s\n", problem.c_str());
    return !problem.empty();
}
