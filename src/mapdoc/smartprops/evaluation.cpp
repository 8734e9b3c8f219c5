// Smart props in a document's frame: what they are evaluated for, and what is done with the result.

#include "mapdoc/instances/editscopes.h"
#include "mapdoc/instances/neighbors.h"
#include "mapdoc/paths/path.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/smartprops/surroundings.h"
#include "morv0/random.h"

static CTransform ToCTransform(const matrix3x4_t& matrix) {
    CTransform transform;
    CTransformFromAxes(transform, matrix.Column(0), matrix.Column(1), matrix.Column(2), matrix.Position());
    return transform;
}

namespace {

// Tasks keep plain pointers to these shapes, so each is allocated on its own and stays in place
// while the list of shapes grows.
struct PathShape final : ISmartPropShape {
    SmartPropShapeType_t GetShapeType() const override { return SmartPropShapeType_t::Path; }
    const CBezierPath& GetPath() const override { return curve; }
    CUtlString name;
    const CMapPath* node = nullptr; // only while the job is prepared
    CTransform transform;           // of the node, in its map
    CBezierPath curve;              // in its space
};

} // namespace

// Everything that the evaluation reads is gathered on the document's thread.
class CSmartPropJob final : public IMapProceduralJob {
public:
    // The job keeps the handle, not the node, because the node may be gone by the time Finish
    // looks it up again.
    explicit CSmartPropJob(CMapSmartProp& node) : m_hNode(node.GetHandle()) {}

    void Prepare() override;
    void Execute() override;
    void Finish() override;

private:
    // The work for one view that needs a new result. Tasks are moved while the list grows and is
    // reordered, so pointers into a task are set in Execute, when it no longer moves.
    struct Task {
        // An index into the node's views as PrepareViews left them; Finish stores the result by
        // it.
        int view;
        SmartPropEvaluationInput_t input;
        CMarkupAttributes markup;
        std::unique_ptr<CMapSurroundings> surroundings;
        std::vector<SmartPropInputShape_t> shapes; // where they are seen from this view
        // Without the node's own scale in its scale field; Execute uses it to bring locators back
        // into the node's space.
        CTransform nodeTransform;
        SmartPropEvaluation_t evaluation;
    };
    void PrepareViews(CMapSmartProp& node);

    const DmElementHandle_t m_hNode;
    const CSmartPropDefinition* m_pDefinition = nullptr;
    // A copy, so that the evaluation neither reads nor changes the node's settings while it runs.
    CSmartPropInstanceData m_Settings;
    std::vector<SmartPropConfigurationCommand_t> m_Commands;
    std::vector<std::unique_ptr<PathShape>> m_Shapes;
    std::vector<Task> m_Tasks;
};

// One job covers all views of the node, because they share the settings and the element
// configurations.
void CMapSmartProp::CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) {
    jobs.push_back(std::make_unique<CSmartPropJob>(*this));
}

SmartPropView_t* CMapSmartProp::GetMainView() {
    const CMapDoc* document = GetMapDoc();
    const CMapInstancePath active = document ? document->GetEditScopes().GetActivePath() : CMapInstancePath();
    // The view in the open instance is preferred, then the one outside of any instance. If neither
    // exists, the first view serves, and without views the result is null.
    for (const CMapInstancePath& path : {active, CMapInstancePath()})
        if (const auto view = std::ranges::find(m_Views, path, &SmartPropView_t::path); view != m_Views.end())
            return &*view;
    return m_Views.empty() ? nullptr : &m_Views[0];
}

// --- Before ---------------------------------------------------------------------------------------------

// What is still seen in the same way keeps its result.
void CSmartPropJob::PrepareViews(CMapSmartProp& node) {
    // Rebuilds the list in the order of the current instance paths and moves each old view to its
    // path's new position. A new path starts with a fresh view, and views whose path is gone are
    // dropped with the old list.
    std::vector<SmartPropView_t> views;
    for (CMapInstancePath& path : node.GetInstancePaths()) {
        const auto old = std::ranges::find(node.m_Views, path, &SmartPropView_t::path);
        views.push_back(old == node.m_Views.end() ? SmartPropView_t() : std::move(*old));
        views.back().path = std::move(path);
    }
    node.m_Views = std::move(views);
}

// A group with the path may be seen elsewhere; the game has it only there. Of several places, none is the right one.
static matrix3x4_t GetPlaceOfPath(const CMapSmartProp& prop, const CMapPath& path) {
    const std::vector<CMapInstancePath> places = path.GetInstancePaths(MapPaths::All, path.GetOwningWorld());
    matrix3x4_t place = path.GetTransformMatrix();
    // The place is applied only when it is the single one, lies inside an instance, and the smart
    // prop is not itself within that instance's target. A prop in the same group already shares
    // the path's frame, and applying the place would move the path twice.
    if (places.size() == 1 && !places[0].empty() && !prop.HasAncestor(places[0].back()->GetTarget()))
        ConcatTransforms(GetInstancePathTransform(places[0], &path), place, place);
    return place;
}

// Parts may have other colours, as they do in the game, where the instance's colour is the node's own.
static Color GetSeenTint(const CMapSmartProp& node, const CMapInstancePath& path) {
    const auto [red, green, blue, alpha] = GetInstancePathTint(path);
    // The alpha of the instances' tint is replaced by 255, so just the colours are passed on from
    // there.
    return MultiplyColors({red, green, blue, 255}, node.m_TintColor);
}

// Copies what the evaluation needs and makes a task for each view whose place or tint has changed,
// or for all views after a change of settings. Without a node or document it returns with no tasks
// and no definition, and Execute then does nothing.
void CSmartPropJob::Prepare() {
    auto* node = g_pDataModel->GetElement<CMapSmartProp>(m_hNode);
    CMapDoc* document = node ? node->GetMapDoc() : nullptr;
    if (!document) return;
    // Comes before the tasks are made, since they refer to views by index.
    PrepareViews(*node);
    m_pDefinition = node->GetDefinition();
    // Read and cleared in one step, so that a change made after this point sets the flag again for
    // the next job.
    const bool evaluatesAll = std::exchange(node->m_bSettingsChanged, false);
    for (const CMapNodeReference& reference : node->m_ShapeReferences) {
        auto* path = reference.Find<CMapPath>(*node);
        // A reference that finds no path adds no shape; the evaluation then goes on without it.
        if (!path) continue;
        path->AddDependentNode(node);
        auto shape = std::make_unique<PathShape>();
        shape->name = reference.m_Name;
        shape->node = path;
        shape->transform = ToCTransform(GetPlaceOfPath(*node, *path));
        // The curve is copied in the path's own space and its place is kept apart, so one copy
        // serves all views with a different transform for each.
        path->GetCurve(CMapPath::Space::Path, shape->curve);
        m_Shapes.push_back(std::move(shape));
    }
    // Copies differ, and a map without stored seeds looks the same each time; but not what the user wants anew.
    const bool isRerolled = std::ranges::count(
        node->m_Commands, SmartPropChoiceCommand_t::Reroll, &SmartPropConfigurationCommand_t::command);
    // All tasks of a job start from the same seed. The node's ID makes an evaluation repeatable,
    // while a reroll takes a random number instead.
    const int startSeed = isRerolled ? RandomInt(0, std::numeric_limits<int>::max()) : node->GetEffectiveNodeID();
    CMapWorld* world = node->m_bConstrainToPrefab ? node->GetOwningWorld() : document->GetWorld();
    for (int i = 0; i < int(node->m_Views.size()); ++i) {
        SmartPropView_t& view = node->m_Views[i];
        const matrix3x4_t pathMatrix = GetInstancePathTransform(view.path, node);
        matrix3x4_t matrix;
        // The node's transform is applied first and the instance path's second, which gives the
        // place where this view is seen.
        ConcatTransforms(pathMatrix, node->GetTransformMatrix(), matrix);
        CTransform transform = ToCTransform(matrix);
        // Copied before the scale is overwritten with the node's. Locators are later brought back
        // with this copy, so the node's scale is not divided out of them.
        const CTransform nodeTransform = transform;
        transform.scale = node->GetScales().x;
        view.pathTransform = pathMatrix; // what is open stands elsewhere, though it is seen where it was
        const Color tint = GetSeenTint(*node, view.path);
        // A view that is skipped keeps its result and models, but its path transform has already
        // been refreshed above, since drawing and hit tests depend on it.
        if (view.isEvaluated && !evaluatesAll && view.transform == transform && view.tint == tint) continue;
        view.isEvaluated = true;
        // Place and tint are remembered as the ones the coming result is for; the next preparation
        // compares against them.
        view.transform = transform;
        view.tint = tint;
        Task task{i,
                  {},
                  CollectMarkupAttributes(*node, view.path),
                  std::make_unique<CMapSurroundings>(*world, GetNeighborTransform(view.path, *world)),
                  {},
                  nodeTransform,
                  {}};
        for (const auto& shape : m_Shapes) {
            // The shape was placed in its own map; this brings it into the surroundings as they
            // appear from the current view. It is the last use of the shape's node, so the
            // evaluation works with the copied curve.
            const CTransform toView = ToCTransform(GetNeighborTransform(view.path, *shape->node));
            task.shapes.push_back({shape->name, ConcatCTransforms(toView, shape->transform), shape.get()});
        }
        task.input.objectTransform = transform;
        task.input.tint = view.tint;
        task.input.startSeed = startSeed;
        m_Tasks.push_back(std::move(task));
    }
    // The view that the user edits comes first, and alone obeys commands.
    if (const SmartPropView_t* main = node->GetMainView())
        std::ranges::stable_partition(m_Tasks,
                                      [&](const Task& task) { return &node->m_Views[size_t(task.view)] == main; });
    m_Settings = node->m_Settings;
    // Marks of use start afresh only when all views are evaluated. Otherwise they must stay,
    // because skipped views may still need elements that the evaluated ones don't use.
    if (evaluatesAll) m_Settings.m_ElementConfigs.ClearUsed();
    // Takes the commands away from the node, so that they are carried out once and not again by
    // the next job.
    m_Commands = std::exchange(node->m_Commands, {});
}

// --- Meanwhile ------------------------------------------------------------------------------------------

void CSmartPropJob::Execute() {
    // The tasks then keep their empty evaluations, and Finish puts those into the views in place
    // of earlier results.
    if (!m_pDefinition) return;
    for (Task& task : m_Tasks) {
        task.input.shapes = task.shapes;
        task.input.evaluator = task.surroundings.get();
        task.input.markupAttributes = &task.markup;
        task.input.parameterValues = &m_Settings.m_ParameterValues;
        // Each task reads the configurations that the task before it left behind, so the views
        // have to be evaluated one after another.
        task.input.elementConfigs = &m_Settings.m_ElementConfigs;
        // Only the first task gets the commands; a command such as a reroll would otherwise be
        // carried out once for each view.
        if (&task == &m_Tasks[0]) task.input.commands = m_Commands;
        task.evaluation = EvaluateSmartProp(*m_pDefinition, task.input);

        // Locators come out of the evaluation where the view is seen. Taking them back into the
        // node's space makes them independent of the instance path.
        const CTransform toNode = InvertCTransform(task.nodeTransform);
        for (SmartPropLocator_t& locator : task.evaluation.locators)
            locator.baseTransform = ConcatCTransforms(toNode, locator.baseTransform);
        // What one view needs stays, even if the next one does without.
        CSmartPropElementConfigs& configs = task.evaluation.elementConfigs;
        // If the first view uses elements A and B and the second only A, B is still marked in the
        // old configurations, so its entry in the new ones is marked again. An element that the
        // new configurations no longer contain is not brought back.
        for (const SmartPropElementConfig_t& before : m_Settings.m_ElementConfigs.GetAll())
            if (SmartPropElementConfig_t* same = before.m_bUsed ? configs.Find(before.m_ElementPath) : nullptr)
                same->m_bUsed = true;
        // Replaced only after the loop, which reads the old marks.
        m_Settings.m_ElementConfigs = std::move(configs);
    }
}

// --- After ----------------------------------------------------------------------------------------------

AABB_t SmartPropView_t::ComputeBounds(const matrix3x4_t& toBox) const {
    AABB_t bounds;
    for (int i = 0; i < result.GetInstances().Count(); ++i) {
        AABB_t box, placed;
        // Starts as a point at the part's origin, so a part without a model still counts with its
        // place. A model that reaches from 10 to 20 along an axis gives a box from 0 to 20.
        box.Init({}, {});
        if (size_t(i) < models.size() && models[i]) box.AddBox(models[i]->GetBounds());
        matrix3x4_t matrix;
        ConcatTransforms(toBox, result.GetInstances()[i].GetMatrix(), matrix);
        TransformAABB(matrix, box.m_vMinBounds, box.m_vMaxBounds, placed.m_vMinBounds, placed.m_vMaxBounds);
        bounds.AddBox(placed);
    }
    return bounds;
}

void LoadSmartPropModels(const CSmartPropEvaluationResult& result, CMapNode& owner, int alpha, MapModels_t& models) {
    const CUtlVector<SmartPropOutputInstance_t>& parts = result.GetInstances();
    // Keeps one slot for each part, with the same index; drawing, hit tests and the build rely on
    // this.
    models.resize(parts.size());
    for (int i = 0; i < parts.Count(); ++i) {
        const SmartPropOutputInstance_t& part = parts[i];
        std::unique_ptr<IMapModelInstance>& model = models[size_t(i)];
        const char* name = result.GetInstanceModel(part).Get();
        // A model is kept when the part at its index still has the same name, ignoring case, so a
        // mere move or new tint creates nothing. An empty name or a missing factory leaves the
        // slot null.
        if (!model || K_stricmp_fast(model->GetModelName(), name) != 0)
            model = *name && g_pMapModelFactory
                        ? g_pMapModelFactory->CreateModel(name,
                                                          owner,
                                                          MAPMODEL_CASTS_SHADOWS | MAPMODEL_DEFAULT | MAPMODEL_OF_GAME |
                                                              MAPMODEL_EXTRA_VERTEX_DATA | MAPMODEL_OF_SMART_PROP,
                                                          "")
                        : nullptr;
        if (!model) continue;
        Color tint = part.tint;
        // The alpha passed in has to lie between 0 and 255 for the result to fit a byte. With 128
        // for both the part and the node, 128 * 128 / 255 gives 64.
        tint.a = uint8_t(tint.a * alpha / 255);
        model->SetTransform(
            part.transform.position, QuaternionAngles(part.transform.orientation), part.GetCombinedScale());
        model->SetTint(tint);
        model->SetMaterialGroup(part.GetMaterialGroup());
    }
}

static void ShowPaint(const CMapSmartProp& node, const SmartPropView_t& view) {
    // The paint is set under the node IDs along the instance path, so that it is addressed to this
    // copy of the node.
    const CUtlString place = FormatNodeIDPath(view.path, node);
    for (size_t i = 0; i < view.models.size(); ++i) {
        IMapModelInstance* model = view.models[i].get();
        if (!model) continue;
        model->SetVertexField(place.c_str(), 0, 0, "", {}); // it may have shown another part before
        const SmartPropElementPath_t& path = view.result.GetInstances()[int(i)].elementPath;
        // Paint is looked up by element path and model name, so what was painted on another model
        // of the same element is not put on this one.
        if (const SmartPropModelVertexData_t* painted = FindVertexData(node, path, model->GetModelName()))
            for (const SmartPropVertexStream_t& stream : painted->m_VertexData.m_Streams)
                model->SetVertexField(
                    place.c_str(), stream.m_nMeshIndex, stream.m_nDrawCall, stream.m_Name.c_str(), stream.m_Data);
    }
}

// Brings the results into the node, then refreshes models, locators and bounds in that order,
// since the bounds are taken from the loaded models.
void CSmartPropJob::Finish() {
    auto* node = g_pDataModel->GetElement<CMapSmartProp>(m_hNode);
    if (!node || !node->GetMapDoc()) return;
    for (Task& task : m_Tasks) {
        SmartPropView_t& view = node->m_Views[size_t(task.view)];
        view.result = std::move(task.evaluation.result);
        view.locators = std::move(task.evaluation.locators);
    }
    // Without an evaluation the copy may have had its marks of use cleared and never set again;
    // the node then keeps its own configurations.
    if (m_pDefinition && !m_Tasks.empty()) node->m_Settings.m_ElementConfigs = std::move(m_Settings.m_ElementConfigs);
    // Goes through all views, not just the evaluated ones, because render alpha and paint can
    // change without a new evaluation.
    for (SmartPropView_t& view : node->m_Views) {
        LoadSmartPropModels(view.result, *node, std::clamp(node->m_nRenderAlpha, 0, 255), view.models);
        ShowPaint(*node, view);
    }
    if (!m_Tasks.empty()) node->KeepMovedLocators();
    // An open prefab stands in another place, though all that one sees stays where it was.
    node->SyncLocators();
    if (const SmartPropView_t* main = node->GetMainView()) {
        matrix3x4_t matrix, toNode;
        // The parts stand where the view is seen, so undoing both the path and the node's
        // transform gives bounds in the node's space.
        ConcatTransforms(main->pathTransform, node->GetTransformMatrix(), matrix);
        MatrixInverseGeneral(matrix, toNode);
        node->m_Bounds = main->ComputeBounds(toNode);
        // The bounds contain the scale of this moment; ComputeOwnBounds needs it to work out how
        // much the node has grown since.
        node->m_flBoundsScale = node->GetScales().x;
    }
    node->InvalidateBounds();
    node->InvalidateRenderables();
    const CMapDoc* document = node->GetMapDoc();
    if (document && document->GetSimulation()) document->GetSimulation()->OnNodeChanged(*node);
}

// Between evaluations it grows with the node.
void CMapSmartProp::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    AABB_t box, placed;
    // Begins with a point at the node's origin, so a node without valid bounds still has a place.
    box.Init({}, {});
    if (m_Bounds.IsValid()) box.AddBox(m_Bounds);
    // If the bounds were taken at scale 2 and the node now has 3, the factor is 1.5 and an extent
    // of 10 becomes 15. A stored scale near zero gives the factor 0 instead of a division by it,
    // and the box shrinks to the origin.
    const float scale = m_flBoundsScale > std::numeric_limits<float>::epsilon() ? GetScales().x / m_flBoundsScale : 0;
    box.Scale({scale, scale, scale});
    TransformAABB(GetTransformMatrix(), box.m_vMinBounds, box.m_vMaxBounds, placed.m_vMinBounds, placed.m_vMaxBounds);
    local.AddBox(box);
    world.AddBox(placed);
}
