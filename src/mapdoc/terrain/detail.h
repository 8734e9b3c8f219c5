#pragma once
// Smart props all over a terrain: one at each point of a jittered grid, where the density allows it.

#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/terrain/samples.h"
#include "mapdoc/terrain/terrainelement.h"

struct TerrainDetailPoints_t {
    Vector2D extent; // of the terrain
    float spacing = 64, randomAmount = 1;
    int randomSeed = 1;
    bool operator==(const TerrainDetailPoints_t&) const = default;

    // As many columns and rows as fit. Points move by up to half the distance between them, always the same for a seed.
    std::vector<Vector2D> Scatter() const;
};

class CMapTerrainDetail : public CMapTerrainFeature, public ISmartPropUser {
public:
    FIELDS(CMapTerrainDetail)
    FIELD(CUtlString, m_ModelName, {}, .key = "modelName", .label = "Model", .editor = EDIT_RESOURCE,
          .editorArgument = "ksmart")
    FIELD(CTerrainInput, m_DisplacementInput, CTerrainInput("displacementInput"), .key = "displacementInput",
          .label = "Displacement",
          .help = "Layer containing the height or displacement values defining the surface on which the objects will "
                  "be placed.")
    FIELD(CTerrainInput, m_DensityInput, CTerrainInput("densityInput"), .key = "densityInput", .label = "Density",
          .help = "Layer which defines the density of object placement over the terrain.")
    FIELD(CTerrainInput, m_TintInput, CTerrainInput("tintInput"), .key = "tintInput", .label = "Tint",
          .help = "Layer which provides a tint color to be applied to objects")
    FIELD(float, m_flObjectSpacing, 64, .key = "objectSpacing", .label = "Object Spacing",
          .help = "Controls the average distance between any two object locations. However with random offsets object "
                  "locations may be closer.")
    FIELD(float, m_flRandomAmount, 1, .key = "randomAmount", .label = "Randomness",
          .help = "0 to 1 value controlling how much random offset is applied to each point. A value of 0 will "
                  "generate a regular grid of points.",
          .min = 0, .max = 1, .accept = LIMITED(0, 1), .set = SETTER(SetRandomAmount))
    FIELD(int32_t, m_nRandomSeed, 1, .key = "randomSeed", .label = "Random Seed",
          .help = "A seed value used when generating the point positions. Changing the value will change the random "
                  "distribution")
    FIELD(bool, m_bOrientToSurface, false, .key = "orientToSurface", .label = "Orient To Surface")
    FIELD(bool, m_bDrawPoints, false, .key = "drawPoints", .label = "Draw Points", .group = "Debug", .notStored = true)
    END_FIELDS

    struct Object {
        Vector2D point;        // in the terrain's space
        matrix3x4_t transform; // in the world
        bool isVisible = false;
        CSmartPropEvaluationResult parts; // empty while it isn't visible
        MapModels_t models;
        bool needsPlacing = true;
    };
    std::span<const Object> GetObjects() const { return m_Objects; }
    CUtlVector<Vector> GetPointsOnSurface() const; // for m_bDrawPoints, in the terrain's space

    void SetRandomAmount(const float& amount);
    void GetInputs(CUtlVector<CTerrainInput*>& inputs) override;
    void GetSourceLayers(CUtlVector<CMapTerrainLayer*>& layers) override;
    void Update(TerrainUpdateRecord_t& record) override;
    void OnTerrainTransformChanged(const TerrainTransform_t&) override { QueueUpdate(); }
    void OnRemovedFromMapDoc(CMapDoc* document) override;
    void Render(CToolRenderContext& context) override;
    const char* GetSmartPropName() const override { return m_ModelName.Get(); }
    const CSmartPropDefinition* GetCurrentDefinition() const override { return m_pDefinition.get(); }
    void ReloadDefinition() override;
    void CreateProceduralUpdateJobs(std::vector<std::unique_ptr<IMapProceduralJob>>& jobs) override;

private:
    friend class CTerrainDetailJob;
    CMapTerrainLayer* FindSurface() const; // the ground's where no other one is connected

    struct Settings { // what the objects were made for
        TerrainDetailPoints_t points;
        TerrainTransform_t transform;
        CUtlString model;
        bool orientToSurface = false;
        bool operator==(const Settings&) const = default;
    };
    Settings m_Built;
    std::vector<Object> m_Objects;
    std::shared_ptr<const CSmartPropDefinition> m_pDefinition;
};
