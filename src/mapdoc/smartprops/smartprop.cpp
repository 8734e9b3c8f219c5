// What a placed smart prop keeps, and how it follows its definition.

#include "mapdoc/smartprops/smartprop.h"

#include "mapdoc/helperfactory.h"
#include "mapdoc/resources.h"
#include "mapdoc/smartprops/parameter.h"
#include "mapdoc/smartprops/smartproplocator.h"
#include "schemalib/serialize.h"

// Keeps a placed smart prop's settings in step with a definition that is looked up when something
// first asks for it. A new file name or a reload clears m_bDefinitionLoaded; the next
// GetDefinition finds the definition, sorts stored values and shapes by its names, rebuilds the
// parameter attributes and applies map variables. Edits go through QueueEvaluation, whose flag
// m_bSettingsChanged says that the views may no longer match the settings. Saving relies on that
// flag before it trims painted vertices by what the views show. Code that needs the parameter
// attributes goes through GetParameters, which triggers the load.
ENUM_ROWS(SmartPropShadows_t, SMARTPROP_SHADOWS)
ENUM_ROWS(SmartPropBakedLighting_t, SMARTPROP_BAKED_LIGHTING)
ENUM_ROWS(SmartPropLightmapScale_t, SMARTPROP_LIGHTMAP_SCALES)
ENUM_ROWS(SmartPropCollision_t, SMARTPROP_COLLISIONS)
CLASS(SmartPropVertexStream_t, void)
CLASS(SmartPropVertexData_t, void)
CLASS(SmartPropModelVertexData_t, void)
CLASS(SmartPropElementVertexData_t, void)
CLASS(CMapSmartProp, CMapTransform, .label = "Smart Prop")

CMapSmartProp::CMapSmartProp() = default;
CMapSmartProp::~CMapSmartProp() = default;

CUtlString CMapSmartProp::GetDisplayName() const {
    return CUtlString::CreateFormatted("Smart Prop (%s)", m_SmartPropFilename.Get());
}

// The file name alone decides; differing parameter values, shapes or tint still count as
// equivalent.
bool CMapSmartProp::IsEquivalentTo(const CMapNode& other) const {
    const auto* prop = ElementCast<CMapSmartProp>(const_cast<CMapNode*>(&other));
    return prop && prop->m_SmartPropFilename == m_SmartPropFilename;
}

bool CMapSmartProp::CarriesTransforms() const {
    const CMapDoc* document = GetMapDoc();
    return document && !document->AreProceduralUpdatesEnabled();
}

void CMapSmartProp::CreateHelpers() { AttachEditorHelper(*this, "smartPropConfigurationHelper"); }

// --- The definition -------------------------------------------------------------------------------------

const CSmartPropDefinition* CMapSmartProp::GetDefinition() {
    // The flag is set before the lookup. A failed lookup is thus remembered as null and not
    // repeated until a reload, and a call that comes back here from OnDefinitionLoaded returns at
    // once instead of recursing.
    if (std::exchange(m_bDefinitionLoaded, true)) return m_pDefinition.get();
    m_pDefinition = FindSmartPropDefinition(m_SmartPropFilename.Get());
    OnDefinitionLoaded();
    return m_pDefinition.get();
}

// The old definition stays in m_pDefinition until GetDefinition is called, so GetCurrentDefinition
// can still return it after this.
void CMapSmartProp::ReloadDefinition() {
    m_bDefinitionLoaded = false;
    QueueEvaluation();
}

// The predicate refers to the name without copying it, so the name must outlive it. Case is
// ignored.
static auto IsNamed(const CUtlString& name) {
    return [&name](const CMapNodeReference& shape) { return !K_stricmp_fast(shape.m_Name, name); };
}

// Values and shapes stay with what has their names, or wait until that is back. Without a definition nothing is known
// of them, and all are kept.
void CMapSmartProp::SyncSettings() {
    if (!m_pDefinition) return;
    const CSmartPropRoot& root = m_pDefinition->GetRoot();
    const CUtlVector<SmartPropParameterDesc_t> parameters = root.CollectParameters();
    // Asked before Sync below, which may change the values that this answer depends on.
    const bool isOther = m_Settings.m_ParameterValues.IsOfOther(parameters, m_SmartPropFilename);
    // The order of this pool is the order of preference, as the first match wins: shapes in use,
    // then waiting ones, then those of other smart props.
    CUtlVector<CMapNodeReference> old = std::move(m_ShapeReferences), shapes;
    old.insert(old.end(), m_WaitingShapes.begin(), m_WaitingShapes.end());
    if (isOther) old.insert(old.end(), m_ShapesOfOthers.begin(), m_ShapesOfOthers.end());
    for (const CUtlString& name : root.CollectPathInputs()) {
        // With inputs A and B and a pool of b, C, B, input A gets an empty reference, B gets the
        // first b respelled as B, and C is left over. Erasing by name also removes the second B,
        // so a duplicate can't return later.
        const auto shape = std::ranges::find_if(old, IsNamed(name));
        shapes.push_back(shape == old.end() ? CMapNodeReference() : *shape);
        shapes.back().m_Name = name;
        std::erase_if(old, IsNamed(name));
    }
    m_ShapeReferences = std::move(shapes);
    // What is left goes to one list. For another smart prop it replaces m_ShapesOfOthers, which
    // loses nothing because that list was already in the pool; otherwise m_ShapesOfOthers stays
    // untouched.
    m_WaitingShapes = {};
    (isOther ? m_ShapesOfOthers : m_WaitingShapes) = std::move(old);
    OwnShapeReferences();
    m_Settings.m_ParameterValues.Sync(parameters, m_SmartPropFilename);
}

// The order matters: values are sorted first, map variables need the new m_Parameters, and
// listeners hear of the change once the attributes are complete. Clearing m_Parameters destroys
// the attributes that GetAttributes and FindAttribute handed out, so such pointers must not be
// kept across a load.
void CMapSmartProp::OnDefinitionLoaded() {
    SyncSettings();
    m_Parameters.clear();
    if (m_pDefinition)
        for (const SmartPropParameterDesc_t& parameter : m_pDefinition->GetRoot().CollectParameters())
            m_Parameters.push_back(std::make_unique<CMapSmartPropParameter>(parameter));
    ApplyMapVariables();
    if (const CMapDoc* document = GetMapDoc()) document->FireEvent(kMapNodeAttributeListChanged, this);
}

// They may have changed while the definition lacked what is bound to them.
void CMapSmartProp::ApplyMapVariables() {
    const CMapRootElement* root = GetRootElement();
    if (!root || !root->m_Variables) return;
    const CDisableUndo disableUndo;
    for (const auto& parameter : m_Parameters) {
        // A parameter that is bound to nothing, or to a variable without a value, keeps what it
        // has.
        const char* variable = GetBoundVariable(parameter->GetName());
        const char* value = variable ? root->m_Variables->GetShownValue(variable) : nullptr;
        if (value) SetOwnProperty(parameter->GetName(), value);
    }
}

// --- Changes --------------------------------------------------------------------------------------------

void CMapSmartProp::QueueEvaluation() {
    m_bSettingsChanged = true;
    RequestProceduralUpdate();
}

// Write through the reference right away and don't keep it: a later write would neither mark the
// node nor queue an evaluation.
CSmartPropInstanceData& CMapSmartProp::GetSettingsForModify() {
    MarkModified();
    QueueEvaluation();
    return m_Settings;
}

void CMapSmartProp::SetSmartPropFilename(const CSmartPropResourceName& name) {
    if (name == m_SmartPropFilename) return;
    MarkModified();
    // Values without a recorded smart prop belong to the old name. It has to be noted before the
    // name is replaced, or the next sync couldn't tell that they came from another one.
    CResourceName& smartProp = m_Settings.m_ParameterValues.m_SmartProp;
    if (smartProp.IsEmpty()) smartProp = m_SmartPropFilename; // as they came from the file
    m_SmartPropFilename = name;
    // Painted data is keyed by element paths, which mean nothing in another definition.
    m_ElementVertexData.clear();
    ReloadDefinition();
    OnNodeChanged(MAPNODE_CHANGED);
}

void CMapSmartProp::SetConstrainedToPrefab(const bool& constrained) {
    Set(&CMapSmartProp::m_bConstrainToPrefab, constrained);
    QueueEvaluation();
}

void CMapSmartProp::SetShapeReferences(const CUtlVector<CMapNodeReference>& references) {
    Set(&CMapSmartProp::m_ShapeReferences, references);
}

void CMapSmartProp::OnNodeChanged(MapNodeChange_t change) {
    CMapTransform::OnNodeChanged(change);
    // This requests an update without setting m_bSettingsChanged, unlike QueueEvaluation, so a
    // change of the node alone doesn't declare its settings changed.
    if (!IsLoading() && change != MAPNODE_DATA_CHANGED) RequestProceduralUpdate();
}

// The member is recognized by its address. New references need this node as owner before the
// evaluation uses them.
void CMapSmartProp::OnMemberChanged(const void* member) {
    CMapTransform::OnMemberChanged(member);
    if (member != &m_ShapeReferences) return;
    OwnShapeReferences();
    QueueEvaluation();
}

// The user has chosen another shape: a member of a member.
void CMapSmartProp::OnChanged(const ToolAttrPath& path, IBaseToolAttr* attribute) {
    CMapTransform::OnChanged(path, attribute);
    if (path.m_ClassToken == CUtlStringToken(CMapNodeReference::s_classInfo.cppName)) QueueEvaluation();
}

// Other nodes above it may be marked with other values.
void CMapSmartProp::OnParentChanged() {
    if (IsMovingInWorld() && GetParent()) QueueEvaluation();
}

void CMapSmartProp::OnInstancePathsChanged() {
    CMapTransform::OnInstancePathsChanged();
    RequestProceduralUpdate();
}

void CMapSmartProp::OnNodeItDependsOnChanged(CMapNode* node, MapNodeChange_t change) {
    CMapTransform::OnNodeItDependsOnChanged(node, change);
    QueueEvaluation();
}

void CMapSmartProp::OnAddedToMapDoc(CMapDoc* document) {
    CMapTransform::OnAddedToMapDoc(document);
    ReloadDefinition(); // it may have changed while the node was deleted
}

void CMapSmartProp::OnRemovedFromMapDoc(CMapDoc* document) {
    CMapTransform::OnRemovedFromMapDoc(document);
    // With no views left, SaveKV3 can't tell which painted parts are gone and keeps them all.
    m_Views.clear();
}

// The choice affects drawing alone, so this redraws without an evaluation.
void CMapSmartProp::SetSelectedElement(const SmartPropElementPath_t& path) {
    if (m_SelectedElement == path) return;
    m_SelectedElement = path;
    InvalidateRenderables();
}

void CMapSmartProp::SetHoveredElement(const SmartPropElementPath_t& path) {
    if (m_HoveredElement == path) return;
    m_HoveredElement = path;
    InvalidateRenderables();
}

void CMapSmartProp::ExecuteCommand(SmartPropCommand_t command) {
    using enum SmartPropChoiceCommand_t;
    // Indexed by SmartPropCommand_t, so both must keep the same order: Next is 3 and finds Next.
    // Reset on a single element becomes a reroll, and the None for Evaluate is never reached
    // because that command returns earlier.
    static constexpr SmartPropChoiceCommand_t kChoices[] = {Reroll, None, Reroll, Next, Previous, Clear};
    const SmartPropElementPath_t& element = m_SelectedElement.empty() ? m_HoveredElement : m_SelectedElement;
    if (command == SmartPropCommand_t::Evaluate) return QueueEvaluation();
    // A selected or else hovered element gets a command that waits for the next evaluation.
    // Without one, Reset and Reroll act on the whole prop and discard waiting commands, while
    // Next, Previous and Clear do nothing.
    if (!element.empty()) {
        GetSettingsForModify();
        m_Commands.push_back({element, kChoices[int(command)]});
    } else if (command == SmartPropCommand_t::Reset) {
        GetSettingsForModify().m_ElementConfigs = {};
        m_Commands.clear();
    } else if (command == SmartPropCommand_t::Reroll) {
        GetSettingsForModify().m_ElementConfigs.Reset(CSmartPropElementConfigs::RESET_SEEDS);
        m_Commands = {{{}, Reroll}};
    }
}

// --- Attributes -----------------------------------------------------------------------------------------

std::span<const std::unique_ptr<CMapSmartPropParameter>> CMapSmartProp::GetParameters() {
    // Called for its side effect of filling m_Parameters. Without a definition the list is empty.
    GetDefinition();
    return m_Parameters;
}

void CMapSmartProp::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CMapTransform::GetAttributes(path, attributes);
    for (const auto& parameter : GetParameters()) attributes.push_back(parameter.get());
}

IBaseToolAttr* CMapSmartProp::FindAttribute(const char* name) {
    // The node's own attributes win over a parameter of the same name.
    if (IBaseToolAttr* attribute = CMapTransform::FindAttribute(name)) return attribute;
    for (const auto& parameter : GetParameters())
        if (K_stricmp_fast(parameter->GetName(), name) == 0) return parameter.get();
    return nullptr;
}

void CMapSmartProp::GetPropertyNames(CUtlVector<CUtlString>& names) {
    CMapTransform::GetPropertyNames(names);
    for (const auto& parameter : GetParameters()) names.push_back(parameter->GetName());
}

// --- Copies and files -----------------------------------------------------------------------------------

void CMapSmartProp::CopyFrom(const CMapNode& source, uint32_t flags) {
    // Taken before the base class copies the fields, to see below whether the definition still
    // fits.
    const CSmartPropResourceName oldName = m_SmartPropFilename;
    if (const auto* prop = ElementCast<CMapSmartProp>(const_cast<CMapNode*>(&source)); prop && prop != this) {
        if (!(flags & MAPCOPY_STATE)) MarkModified();
        m_Settings = prop->m_Settings;
        m_WaitingShapes = prop->m_WaitingShapes;
        m_ShapesOfOthers = prop->m_ShapesOfOthers;
        // Waiting commands and moved handles refer to the state that is being overwritten.
        m_Commands.clear();
        m_MovedLocators.clear();
        m_bSettingsChanged = true;
    }
    CMapTransform::CopyFrom(source, flags);
    OwnShapeReferences();
    if (!(oldName == m_SmartPropFilename))
        m_bDefinitionLoaded = false;
    else if (m_bDefinitionLoaded)
        SyncSettings(); // the source may be older than the definition
}

void CMapSmartProp::RemapReferences(const CloneMap& clones, bool dropOthers) {
    CMapTransform::RemapReferences(clones, dropOthers);
    // Shapes in use are remapped in a copy and stored through the setter, so that the change is
    // noticed. The waiting lists don't feed an evaluation and are changed in place.
    CUtlVector<CMapNodeReference> references = m_ShapeReferences;
    for (CMapNodeReference& reference : references) reference.Remap(clones, dropOthers);
    for (auto* list : {&m_WaitingShapes, &m_ShapesOfOthers})
        for (CMapNodeReference& reference : *list) reference.Remap(clones, dropOthers);
    SetShapeReferences(references);
}

static bool MayBeShown(const CSmartPropEvaluationResult& result, const SmartPropElementPath_t& path,
                       const CUtlString& model) {
    // The content of a skipped element isn't known from the result, so its paint counts as
    // possibly shown.
    return result.IsInSkippedElement(path) ||
           std::ranges::any_of(result.GetInstances(), [&](const SmartPropOutputInstance_t& part) {
               return part.elementPath == path && !K_stricmp_fast(result.GetInstanceModel(part).GetName(), model);
           });
}

// The node's data may be older than the definition. What was painted on parts that are gone leaves with the next save,
// once it is known which these are.
static CUtlVector<SmartPropElementVertexData_t> KeepUsedVertexData(const CUtlVector<SmartPropElementVertexData_t>& data,
                                                                   std::span<const SmartPropView_t> views) {
    CUtlVector<SmartPropElementVertexData_t> used;
    for (const SmartPropElementVertexData_t& element : data) {
        SmartPropElementVertexData_t kept{element.m_ElementPath, {}};
        // One view is enough to keep a model: if one instance shows model a and another shows
        // model b, paint for both stays. An element left without models is dropped.
        for (const SmartPropModelVertexData_t& model : element.m_Models)
            if (std::ranges::any_of(views, [&](const SmartPropView_t& view) {
                    return MayBeShown(view.result, element.m_ElementPath, model.m_ModelName);
                }))
                kept.m_Models.push_back(model);
        if (!kept.m_Models.empty()) used.push_back(kept);
    }
    return used;
}

// The file also has what waits, which may be back when the map is opened again.
void CMapSmartProp::PreSaveToFile() {
    // Assigned directly and not through the setter, so saving queues no evaluation. The copy
    // restores the list that matches the definition's inputs.
    const CUtlVector<CMapNodeReference> present = m_ShapeReferences;
    m_ShapeReferences.insert(m_ShapeReferences.end(), m_WaitingShapes.begin(), m_WaitingShapes.end());
    CMapTransform::PreSaveToFile();
    m_ShapeReferences = present;
}

void CMapSmartProp::SaveKV3(CKV3TransferSaveContext& context) const {
    CMapTransform::SaveKV3(context);
    m_Settings.Save(context);
    // Paint is trimmed only when the views come from the current settings. The trimmed list is a
    // local copy, and m_ElementVertexData itself stays whole.
    const bool isKnown = m_pDefinition && !m_bSettingsChanged && !m_Views.empty();
    const auto vertexData = isKnown ? KeepUsedVertexData(m_ElementVertexData, m_Views) : m_ElementVertexData;
    if (!vertexData.empty())
        SaveValue(TypeOf<decltype(m_ElementVertexData)>::type,
                  &vertexData,
                  *context.CurrentObject()->AddMember("elementVertexData"),
                  context);
}

void CMapSmartProp::LoadKV3(CKV3TransferLoadContext& context) {
    CMapTransform::LoadKV3(context);
    for (const char* name : {"configuration", "parameters", "parameterValues"}) TakeMember(context, name);
    m_Settings.Load(context);
    if (const KeyValues3* data = TakeMember(context, "elementVertexData"))
        LoadValue(TypeOf<decltype(m_ElementVertexData)>::type, &m_ElementVertexData, *data, context);
}

void CMapSmartProp::PostLoadFromFile() {
    CMapTransform::PostLoadFromFile();
    // The prop scales uniformly, so the smallest magnitude is used for all axes and signs are
    // lost: 2, -0.5, 1 becomes 0.5 on each.
    const float scale = std::min({std::abs(m_vecScales.x), std::abs(m_vecScales.y), std::abs(m_vecScales.z)});
    m_vecScales = {scale, scale, scale};
}

void CMapSmartProp::ProcessResources(IMapResourceReplacementTable& table) {
    CMapTransform::ProcessResources(table);
    CResourceName name = m_SmartPropFilename;
    if (!name.IsEmpty() && table.ReplaceResource(MAPRESOURCE_USED, name)) {
        MarkModified();
        // Goes round SetSmartPropFilename, which would clear the painted data; here it is kept,
        // and its model names are replaced below.
        static_cast<CResourceName&>(m_SmartPropFilename) = name;
        // It has moved, or another one takes its place. The names tell, unless they may have changed with the file.
        if (!m_bDefinitionLoaded || !m_pDefinition) m_Settings.m_ParameterValues.m_SmartProp.Clear();
        ReloadDefinition();
    }
    const auto replace = [&](const char* text, const auto& store) {
        // Works on a copy, since the text may point into the very string that store overwrites.
        // Unchanged text leaves the node unmarked.
        CUtlString changed = text;
        if (!ProcessTextOfAnyKind(table, MAPRESOURCE_NOT_NEEDED, changed)) return;
        MarkModified();
        store(changed);
    };
    for (SmartPropElementVertexData_t& element : m_ElementVertexData)
        for (SmartPropModelVertexData_t& model : element.m_Models)
            replace(model.m_ModelName.Get(), [&](const CUtlString& text) { model.m_ModelName = text; });
    CSmartPropParameterValues& values = m_Settings.m_ParameterValues;
    // Waiting values are included, so that their names are up to date when their parameters
    // return.
    for (auto* list : {&values.m_Values, &values.m_WaitingValues})
        for (SmartPropParameterValue_t& value : *list)
            if (value.m_Value.IsString())
                replace(value.m_Value.GetString(), [&](const CUtlString& text) {
                    value.m_Value.SetString(text);
                    QueueEvaluation();
                });

    if (!table.IncludesGeneratedContent()) return;
    for (const SmartPropView_t& view : m_Views) {
        // The model name is a copy: the table learns of it, but the evaluated result keeps its
        // own.
        for (CResourceName model : view.result.GetModels()) table.ReplaceResource(MAPRESOURCE_USED, model);
        for (const auto& model : view.models)
            if (model)
                for (const MapModelDrawCall_t& call : model->GetDrawCalls())
                    if (CUtlString material = call.material.GetName(); !material.IsEmpty())
                        ProcessResourceText(table, MAPRESOURCE_USED, material);
    }
}
