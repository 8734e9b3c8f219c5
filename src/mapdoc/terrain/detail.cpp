/*
 * Covers a terrain with smart props in two stages. Update scatters the points, compares its
 * settings with m_Built, flags the objects that a change touches and requests a procedural update.
 * The job then collects the flagged objects in Prepare, places and evaluates them in parallel in
 * Execute, and loads their models in Finish. It holds pointers into m_Objects, so that vector must
 * keep its size from Prepare to Finish.
 */
#include "mapdoc/terrain/detail.h"

#include "mapdoc/smartprops/surroundings.h"
#include "mapdoc/terrain/blocks.h"
#include "mapdoc/terrain/layer.h"
#include "mapdoc/terrain/terrain.h"
#include "morv0/logging.h"
#include "morv0/random.h"
#include "morv0/threads.h"

CLASS(CMapTerrainDetail, CMapTerrainFeature, .label = "Detail Objects",
      .metadata = {{"terrain_elemment_graph_category", "Features"}})

// --- Points ---------------------------------------------------------------------------------------------

std::vector<Vector2D> TerrainDetailPoints_t::Scatter() const {
    constexpr int64_t kMostPoints = 1 << 22;
    const int columns = CountTerrainCells(extent.x, spacing), rows = CountTerrainCells(extent.y, spacing);
    std::vector<Vector2D> points;
    // Multiplied in 64 bits, as the product could overflow an int. A grid of 2048 by 2048 is
    // exactly 4194304 points and still passes; below this limit the int product in the loop is
    // fine.
    if (int64_t(columns) * rows > kMostPoints) {
        Warning("Terrain detail: an object spacing of %g is too small for this terrain.\n", spacing);
        return points;
    }
    CUniformRandomStreamImpl random(randomSeed);
    for (int i = 0; i < columns * rows; ++i) {
        // Numbers are drawn even when randomAmount is 0, so another amount scales the same offsets
        // and doesn't reshuffle them.
        const float x = random.RandomFloat(-0.5f, 0.5f) * randomAmount;
        const float y = random.RandomFloat(-0.5f, 0.5f) * randomAmount;
        random.RandomFloat(); // maps that exist count on three numbers for each point
        // Cells are counted along the rows, and an unmoved point lies in the middle of its cell,
        // with the terrain's centre at 0. Four columns over an extent of 256 give x = -96, -32, 32
        // and 96, and the offset adds at most 32 either way.
        points.push_back({((float(i % columns) + x + 0.5f) / float(columns) - 0.5f) * extent.x,
                          ((float(i / columns) + y + 0.5f) / float(rows) - 0.5f) * extent.y});
    }
    return points;
}

void CMapTerrainDetail::SetRandomAmount(const float& amount) {
    // The comparison also turns NaN into 0. An amount of 1.7 becomes 1.
    Set(&CMapTerrainDetail::m_flRandomAmount, amount > 0 ? std::min(amount, 1.0f) : 0);
}

CUtlVector<Vector> CMapTerrainDetail::GetPointsOnSurface() const {
    CUtlVector<Vector> points;
    for (const Object& object : m_Objects) points.push_back({object.point.x, object.point.y, 0});
    // Without a surface the points stay at height 0.
    if (const CMapTerrainLayer* surface = FindSurface()) surface->PlaceOnSurface(points);
    return points;
}

// --- Objects --------------------------------------------------------------------------------------------

void CMapTerrainDetail::GetInputs(CUtlVector<CTerrainInput*>& inputs) {
    // The displacement has to stay first, since GetSourceLayers replaces entry 0.
    inputs.insert(inputs.end(), {&m_DisplacementInput, &m_DensityInput, &m_TintInput});
}

CMapTerrainLayer* CMapTerrainDetail::FindSurface() const {
    if (CMapTerrainLayer* layer = m_DisplacementInput.FindLayer(*this)) return layer;
    const CMapTerrain* terrain = GetTerrain();
    return terrain ? terrain->FindGroundLayer() : nullptr;
}

void CMapTerrainDetail::GetSourceLayers(CUtlVector<CMapTerrainLayer*>& layers) {
    CMapTerrainFeature::GetSourceLayers(layers);
    // Puts the ground in the place of an unconnected displacement input, so that it counts as a
    // source of this feature.
    layers[0] = FindSurface();
}

void CMapTerrainDetail::Update(TerrainUpdateRecord_t& record) {
    // Tries again later while the node is in no document.
    if (!GetMapDoc()) return QueueUpdate();
    const Settings settings{{GetTerrainSize(), m_flObjectSpacing, m_flRandomAmount, m_nRandomSeed},
                            GetTerrainTransform(),
                            m_ModelName,
                            m_bOrientToSurface};
    if (settings.points != m_Built.points) {
        const std::vector<Vector2D> points = settings.points.Scatter();
        // Objects that remain keep their old parts until the job replaces them. They are all
        // flagged below, because other points also make the settings differ.
        m_Objects.resize(points.size());
        for (size_t i = 0; i < points.size(); ++i) m_Objects[i].point = points[i];
    }
    if (settings.model != m_Built.model) m_pDefinition = FindSmartPropDefinition(m_ModelName.Get());
    // Has to be worked out before m_Built takes the new settings, or no difference would be left.
    const bool isAll = settings != m_Built || record.readsOtherLayers;
    m_Built = settings;

    // The slope at a point depends on the samples around it.
    float reach = 1;
    if (const CMapTerrainLayer* surface = FindSurface(); surface && surface->GetSamples().Count() > 0)
        reach = std::max(GetTerrainSize().x / float(surface->GetSamples().width),
                         GetTerrainSize().y / float(surface->GetSamples().height));
    const std::vector<AABB_t> regions = record.GetSourceRegions();
    for (Object& object : m_Objects) {
        const auto [x, y] = object.point;
        // Or-ed, so that a flag from an earlier update lasts until a job takes the object.
        object.needsPlacing |= isAll || std::ranges::any_of(regions, [&](const AABB_t& region) {
                                   return x >= region.m_vMinBounds.x - reach && x <= region.m_vMaxBounds.x + reach &&
                                          y >= region.m_vMinBounds.y - reach && y <= region.m_vMaxBounds.y + reach;
                               });
    }
    // When all of the terrain is up to date: smart props look for the ground.
    if (isAll || std::ranges::count(m_Objects, true, &Object::needsPlacing) > 0) RequestProceduralUpdate();
}

// Each object is a smart prop that nobody has changed.
class CTerrainDetailJob final : public IMapProceduralJob {
public:
    // Keeps a handle, not a pointer, as the node may be gone by the time Prepare looks it up. Then
    // m_Objects stays empty, and Execute and Finish have nothing to do.
    explicit CTerrainDetailJob(CMapTerrainDetail& node) : m_hNode(node.GetHandle()) {}

    void Prepare() override {
        m_pNode = g_pDataModel->GetElement<CMapTerrainDetail>(m_hNode);
        if (!m_pNode || !m_pNode->GetMapDoc()) return;
        // Taking an object clears its flag, so a change after this moment flags it for another
        // job.
        for (CMapTerrainDetail::Object& object : m_pNode->m_Objects)
            if (std::exchange(object.needsPlacing, false)) m_Objects.push_back(&object);
        m_pSurface = m_pNode->FindSurface();
        m_pDensity = m_pNode->m_DensityInput.FindLayer(*m_pNode);
        m_Surroundings.emplace(*m_pNode->GetOwningWorld()); // a prefab's ground is where its own map has it
        m_Markup = CollectMarkupAttributes(*m_pNode, {});
        m_pDefinition = m_pNode->m_pDefinition;
        if (m_pDefinition) m_Parameters.Sync(m_pDefinition->GetRoot().CollectParameters());
    }
    void Execute() override {
        // Place writes its results to the object it is given, and no object is in the list twice.
        ParallelFor(m_Objects.size(), [this](size_t i) { Place(*m_Objects[i]); });
    }
    void Finish() override {
        // This also covers the case where Prepare found no node, before m_pNode is used.
        if (m_Objects.empty()) return;
        for (CMapTerrainDetail::Object* object : m_Objects)
            LoadSmartPropModels(object->parts, *m_pNode, 255, object->models);
        m_pNode->InvalidateRenderables();
        if (IMapDocSimulation* simulation = m_pNode->GetMapDoc()->GetSimulation()) simulation->OnNodeChanged(*m_pNode);
    }

private:
    void Place(CMapTerrainDetail::Object& object) {
        const Vector point(object.point.x, object.point.y, 0);
        matrix3x4_t frame;
        MatrixInitialize(frame, point, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
        // Without a surface the frame stays level at height 0. Either way it is in the terrain's
        // space until the next step brings it into the world.
        if (m_pSurface) frame = m_pSurface->GetSamples().GetSurfaceFrame(point);
        ConcatTransforms(m_pNode->GetTransformMatrix(), frame, frame);
        // Objects that don't follow the surface get zero angles in the world, so they also ignore
        // a rotation of the terrain.
        AngleMatrixWithPosition(
            m_pNode->m_bOrientToSurface ? MatrixAngles(frame) : QAngle(), frame.Position(), object.transform);
        float amount = 1;
        if (m_pDensity) m_pDensity->GetSamples().GetValues({&object.point, 1}, 1, {&amount, 1});
        // Density is a switch, not a probability: 0 hides the object, and 0.01 shows it as 1 does.
        // Without a density layer the amount stays 1.
        object.isVisible = !(amount <= 0) && frame.Position().IsValid(); // holes have no surface
        // Cleared before the return, so that an object that has become hidden loses its old parts.
        object.parts.Clear();
        if (!m_pDefinition || !object.isVisible) return;
        SmartPropEvaluationInput_t input;
        CTransformFromAxes(input.objectTransform,
                           object.transform.Column(0),
                           object.transform.Column(1),
                           object.transform.Column(2),
                           object.transform.Position());
        const auto number = uint32_t(&object - m_pNode->m_Objects.data());
        // The seed follows from the object's index, so placing one object again gives the same
        // variant. Unsigned arithmetic wraps around where signed numbers would overflow: seed 1
        // and object 2 give 0x9e3779b3.
        input.startSeed = int32_t(uint32_t(m_pNode->m_nRandomSeed) * 0x9e3779b1 + number);
        input.parameterValues = &m_Parameters;
        input.evaluator = &*m_Surroundings;
        input.markupAttributes = &m_Markup;
        object.parts = EvaluateSmartProp(*m_pDefinition, input).result;
    }

    const DmElementHandle_t m_hNode;
    CMapTerrainDetail* m_pNode = nullptr;
    std::vector<CMapTerrainDetail::Object*> m_Objects;
    const CMapTerrainLayer *m_pSurface = nullptr, *m_pDensity = nullptr;
    std::optional<CMapSurroundings> m_Surroundings;
    CMarkupAttributes m_Markup;
    CSmartPropParameterValues m_Parameters;
    std::shared_ptr<const CSmartPropDefinition> m_pDefinition;
};

void CMapTerrainDetail::CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) {
    jobs.push_back(std::make_unique<CTerrainDetailJob>(*this));
}

void CMapTerrainDetail::ReloadDefinition() {
    m_pDefinition = nullptr;
    // Empty settings make the next Update look the model up again and place all objects anew.
    m_Built = {};
    QueueUpdate();
}

void CMapTerrainDetail::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTerrainFeature::OnRemovedFromMapDoc(document);
    m_Objects.clear();
    // Reset together with the objects, so that Update scatters the points again once the node is
    // back in a document.
    m_Built = {};
    QueueUpdate();
}
