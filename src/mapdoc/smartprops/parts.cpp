// The single models of a smart prop: under the mouse, and for the map's build.

#include "mapdoc/buildrecords.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/hittest.h"
#include "mapdoc/nodedrawing.h"
#include "mapdoc/smartprops/smartprop.h"

// --- Under the mouse ------------------------------------------------------------------------------------

static bool IsPrefix(const SmartPropElementPath_t& path, const SmartPropElementPath_t& longer) {
    // An empty path is a prefix of nothing, so without a hovered or selected element no part is
    // highlighted. The path 4, 2 covers 4, 2 itself and 4, 2, 7, but not 4, 3.
    return !path.empty() && path.size() <= longer.size() && std::equal(path.begin(), path.end(), longer.begin());
}

bool CMapSmartProp::IsHighlighted(const SmartPropOutputInstance_t& part) const {
    // A selected element takes precedence, and hovering has no effect on the highlight until the
    // selection is empty.
    return IsPrefix(m_SelectedElement.empty() ? m_HoveredElement : m_SelectedElement, part.elementPath);
}

static bool IsSamePlace(const matrix3x4_t& a, const matrix3x4_t& b) {
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column)
            if (std::abs(a[row][column] - b[row][column]) > 0.001f) return false;
    return true;
}

// The id of a hit is the number of the part.
void CMapSmartProp::HitTestOwnContent(CHitTestQuery& query, const matrix3x4_t& transform) {
    // The query brings a transform and no instance path, so the view is recognized by its place.
    // If several stand in the same place, the first one is taken.
    const auto view = std::ranges::find_if(
        m_Views, [&](const SmartPropView_t& candidate) { return IsSamePlace(candidate.pathTransform, transform); });
    if (view == m_Views.end() || !IsVisible()) return;
    for (size_t i = 0; i < view->models.size(); ++i) {
        if (!view->models[i]) continue;
        // The copy is emptied of earlier hits, so that what it holds afterwards comes from this
        // model alone. Otherwise hits of other parts would get this part's number and be added a
        // second time.
        CHitTestQuery ofModel = query;
        while (!ofModel.GetResults().empty()) ofModel.RemoveHit(0);
        view->models[i]->HitTest(ofModel, this); // which stands where it is seen
        for (HitTestResult_t hit : ofModel.GetResults()) {
            // FindHitView and its callers use this number as an index into the view's models and
            // parts.
            hit.id = uint32_t(i);
            query.AddHit(std::move(hit));
        }
    }
}

void CMapSmartProp::Render(CToolRenderContext& context) {
    const MapRenderInstance_t* seen = GetMapRenderInstance(context);
    // Without a render instance the node is drawn outside of any instance, which is the view with
    // the empty path.
    const auto view = std::ranges::find(m_Views, seen ? seen->path : CMapInstancePath(), &SmartPropView_t::path);
    matrix3x4_t toNode;
    // A path transform that can't be inverted, such as one with a scale of zero, leaves the view
    // undrawn.
    if (view == m_Views.end() || !MatrixInverseGeneral(view->pathTransform, toNode)) return;
    const ToolTransformScope place(context, toNode); // the models stand where they are seen
    MapModelDrawing_t drawing{.isNonSolid = m_nPropCollisionMode == SmartPropCollision_t::NotSolid,
                              .isTintedByInstances = true};
    // A cull distance of zero or less means no fading, and the start distance is then ignored too.
    if (m_flCullDistance > 0) drawing.fadeStart = m_flFadeStartDistance, drawing.fadeEnd = m_flCullDistance;
    if (m_nDisableShadows != SmartPropShadows_t::All) drawing.shadowMode = int(m_nDisableShadows);
    for (size_t i = 0; i < view->models.size(); ++i) {
        if (!view->models[i]) continue;
        // The same number as in HitTestOwnContent, so both ways of finding a part lead to the same
        // model.
        drawing.hitId = uint32_t(i);
        drawing.isHighlighted = IsHighlighted(view->result.GetInstances()[int(i)]);
        view->models[i]->Render(context, drawing);
    }
}

static const SmartPropView_t* FindHitView(const CMapSmartProp& node, const HitTestResult_t& hit) {
    if (hit.owner != &node) return nullptr;
    const auto isSeenSo = [&](const SmartPropView_t& view) {
        // The sizes are compared first because std::equal is given no end for the second path. The
        // hit stores its path as untyped pointers, so instances are compared by address.
        return view.path.size() == hit.path.size() &&
               std::equal(view.path.begin(), view.path.end(), hit.path.begin(), [](const CMapInstance* a, void* b) {
                   return a == b;
               });
    };
    const auto found = std::ranges::find_if(node.GetViews(), isSeenSo);
    // The hit may be older than the last evaluation, which can have left fewer parts. A view that
    // is returned therefore has a valid slot for the hit's number, though the model in it may be
    // null.
    return found == node.GetViews().end() || hit.id >= found->models.size() ? nullptr : &*found;
}

void CMapSmartProp::SetHoveredElement(const HitTestResult_t& hit) {
    const SmartPropView_t* view = FindHitView(*this, hit);
    // A hit elsewhere, or on a node that isn't selected, clears the hovered element.
    if (!view || !IsSelected()) return SetHoveredElement(SmartPropElementPath_t());
    const CUtlVector<SmartPropOutputInstance_t>& parts = view->result.GetInstances();
    const SmartPropElementPath_t& path = parts[int(hit.id)].elementPath;
    // Looks for the handle with the longest path that still contains the part. With handles at 1
    // and 1, 2, a hit on the part 1, 2, 5 gives 1, 2. If no handle contains the part, the path
    // stays empty and nothing is hovered.
    SmartPropElementPath_t nearest;
    for (const SmartPropOutputInstance_t& part : parts)
        if (part.isHandle && IsPrefix(part.elementPath, path) && part.elementPath.size() > nearest.size())
            nearest = part.elementPath;
    SetHoveredElement(nearest);
}

CMaterialHandle CMapSmartProp::GetMaterialAtHit(const HitTestResult_t& hit) const {
    const SmartPropView_t* view = FindHitView(*this, hit);
    const IMapModelInstance* model = view ? view->models[hit.id].get() : nullptr;
    // The hit names the material by its address, with zero for none. The draw call has the model's
    // original material, so the one of the current group is returned, which is what the user sees.
    if (model)
        for (const MapModelDrawCall_t& call : model->GetDrawCalls())
            if (hit.part && reinterpret_cast<uint64_t>(call.material.Get()) == hit.part)
                return model->GetMaterialOfGroup(call.material);
    return {};
}

std::vector<CUtlString> CMapSmartProp::GetAssetNamesAtHit(const HitTestResult_t& hit) const {
    // The order is material, model, smart prop, from the most specific to the most general. Names
    // that could not be found are empty and are removed at the end.
    std::vector<CUtlString> names{GetMaterialAtHit(hit).GetName()};
    if (const SmartPropView_t* view = FindHitView(*this, hit))
        names.push_back(view->result.GetInstanceModel(view->result.GetInstances()[int(hit.id)]).GetName());
    names.push_back(m_SmartPropFilename.GetName());
    std::erase_if(names, [](const CUtlString& name) { return name.IsEmpty(); });
    return names;
}

// --- For the map's build --------------------------------------------------------------------------------

const SmartPropModelVertexData_t* FindVertexData(const CMapSmartProp& node, const SmartPropElementPath_t& path,
                                                 const char* modelName) {
    // The element path must match exactly, while model names are compared without regard to case.
    // The result points into the node's data and is valid until that changes.
    for (const SmartPropElementVertexData_t& element : node.m_ElementVertexData)
        if (element.m_ElementPath == path)
            for (const SmartPropModelVertexData_t& model : element.m_Models)
                if (K_stricmp_fast(model.m_ModelName, modelName) == 0) return &model;
    return nullptr;
}

static void AddDrawCalls(MapEntityRecord_t& record, const IMapModelInstance& model,
                         const SmartPropModelVertexData_t* painted) {
    const std::vector<MapModelDrawCall_t> calls = model.GetDrawCalls();
    for (const MapModelDrawCall_t& call : calls) {
        const CMaterialHandle material = model.GetMaterialOfGroup(call.material);
        // An override is written only where the chosen group replaces the material by another one
        // that has a name.
        if (!(material == call.material) && *material.GetName())
            record.materialOverrides.push_back({call.mesh, call.drawCall, material.GetName(), {}});
    }
    if (!painted) return;
    for (const SmartPropVertexStream_t& stream : painted->m_VertexData.m_Streams) {
        // Generic because it is used both on the record's vertex data and on the model's draw
        // calls, which name their mesh and draw call alike.
        const auto isFor = [&](const auto& call) {
            return call.mesh == stream.m_nMeshIndex && call.drawCall == stream.m_nDrawCall;
        };
        // Streams of the same mesh and draw call are gathered in one entry: three streams for mesh
        // 0, draw call 1 give one entry with three streams.
        auto found = std::ranges::find_if(record.vertexData, isFor);
        if (found == record.vertexData.end()) {
            const auto call = std::ranges::find_if(calls, isFor);
            // Paint may refer to a draw call that the model doesn't have; its entry is still
            // written, with an empty material.
            const CUtlString material = call == calls.end() ? "" : model.GetMaterialOfGroup(call->material).GetName();
            record.vertexData.push_back({stream.m_nMeshIndex, stream.m_nDrawCall, material, {}});
            // Adding an entry may have moved the others, so the iterator is taken anew.
            found = std::prev(record.vertexData.end());
        }
        found->streams.push_back({stream.m_Name, stream.m_Data});
    }
}

static void WriteKeys(const CMapSmartProp& node, const SmartPropOutputInstance_t& part, KeyValues3& keys) {
    const auto& [red, green, blue, alpha] = part.tint;
    keys.SetMemberString("rendercolor", CUtlString::CreateFormatted("%i %i %i", red, green, blue));
    // Multiplies before dividing, as whole numbers: a part with alpha 200 on a node with 128 gets
    // 25600 / 255, which is 100.
    keys.SetMemberInt("renderamt", alpha * node.m_nRenderAlpha / 255);
    // The same condition as in Render, so the distances are written just when the editor fades the
    // models too.
    if (node.m_flCullDistance > 0) {
        keys.SetMemberFloat("fademindist", node.m_flFadeStartDistance);
        keys.SetMemberFloat("fademaxdist", node.m_flCullDistance);
    }
    keys.SetMemberString("lightingorigin", node.m_LightingOriginName);
    keys.SetMemberString("lightgroup", node.m_LightingGroup);
    // The key is left out for modes below this one, so the order of the enumeration matters here.
    if (node.m_nPropCollisionMode >= SmartPropCollision_t::NotSolid)
        keys.SetMemberInt("solid", int(node.m_nPropCollisionMode));
    keys.SetMemberInt("disableshadows", int(node.m_nDisableShadows));
    keys.SetMemberInt("bakelighting", int(node.m_nPropBakedLightingMode));
    keys.SetMemberInt("lightmapscalebias", int(node.m_nPropLightmapScaleBias));
    const std::pair<const char*, bool> switches[] = {
        {"bakelightdoublesided", node.m_bPropBakeLightingDoubleSided},
        {"precomputelightprobes", node.m_bPropPrecomputeLightProbes},
        {"visoccluder", node.m_bPropIsVisOccluder},
        {"rendertocubemaps", node.m_bPropRenderToCubemaps},
        {"detailgeometry", node.m_bPropDetailGeometry},
        {"disableinlowquality", node.m_bPropDisabledInLowQuality},
        {"baketoworld", node.m_bPropBakeToWorld},
        {"disablemerging", node.m_bPropDisableMerging},
        {"renderwithdynamic", node.m_bPropRenderWithDynamic},
    };
    for (const auto& [key, value] : switches) keys.SetMemberBool(key, value);
}

void CMapSmartProp::CollectEntityRecords(std::vector<MapEntityRecord_t>& records) const {
    // Each view adds its own records, so a node that is seen through three instances is written
    // three times, each time where that copy stands.
    for (const SmartPropView_t& view : m_Views)
        for (int i = 0; i < view.result.GetInstances().Count(); ++i) {
            const SmartPropOutputInstance_t& part = view.result.GetInstances()[i];
            const CResourceName& model = view.result.GetInstanceModel(part);
            // Parts with another type of resource leave no record, so records and parts don't
            // share their numbers.
            if (!model.HasResourceType(ResourceType("kmdl"))) continue;
            // The reference holds until the next record is added, which may move the list.
            MapEntityRecord_t& record = records.emplace_back();
            record.className = "prop_static";
            record.model = model.GetName();
            record.origin = part.transform.position;
            record.angles = QuaternionAngles(part.transform.orientation);
            record.scales = part.GetCombinedScale();
            record.keyValues.SetMemberString("model", model.GetName());
            WriteKeys(*this, part, record.keyValues);
            // If the model could not be loaded, the record is still written, but without material
            // overrides and paint.
            if (view.models[size_t(i)])
                AddDrawCalls(record, *view.models[size_t(i)], FindVertexData(*this, part.elementPath, model.Get()));
        }
}

void CollectSmartPropModels(const CSmartPropEvaluationResult& result, const MapModels_t& models,
                            std::vector<MapModelRecord_t>& records) {
    const CFGDClass* gameClass = GetEditorOptions().GetGameData().FindClass("prop_static");
    for (size_t i = 0; i < models.size(); ++i) {
        // Parts without a model are passed over; the index still counts them, as it has to fit the
        // list of parts.
        if (!models[i]) continue;
        const SmartPropOutputInstance_t& part = result.GetInstances()[int(i)];
        MapModelRecord_t& record = records.emplace_back(models[i].get(), gameClass);
        // The scale in the transform is 1 because the part's whole scale goes into the field
        // below, and it would be applied twice otherwise.
        record.transform = {part.transform.position, 1, part.transform.orientation};
        record.scales = part.GetCombinedScale();
    }
}

void CMapSmartProp::CollectModels(std::span<CMapInstance* const> path, std::vector<MapModelRecord_t>& models) const {
    // Takes the view whose path has the same instances in the same order; an empty path asks for
    // the node outside of any instance.
    for (const SmartPropView_t& view : m_Views)
        if (std::ranges::equal(view.path, path)) CollectSmartPropModels(view.result, view.models, models);
}
