// The handles of smart props, and how what the user does with them becomes a part of the settings.

#include "mapdoc/smartprops/smartproplocator.h"

#include "mapdoc/helperfactory.h"
#include "mapdoc/smartprops/smartprop.h"

#include <unordered_set>

CLASS(CMapSmartPropLocator, CMapLocator, .label = "Smart Prop Locator")

// --- The handle -----------------------------------------------------------------------------------------

CUtlString CMapSmartPropLocator::GetDisplayName() const {
    // The order follows the numbers of SmartPropLocatorType_t, which count from 1 here: type 2
    // reads kTypes[1] and gives "Sizer: " and the name. Any number outside 1 to 3 would read past
    // the table and gets the fixed text.
    static constexpr const char* kTypes[] = {"Locator", "Sizer", "Rotator"};
    if (m_nLocatorType < 1 || m_nLocatorType > 3) return "Invalid locator type";
    return CUtlString::CreateFormatted("%s: %s", kTypes[m_nLocatorType - 1], m_LocatorName.Get());
}

// The answer depends on the flags, so UpdateLocator stores them before it calls
// UpdateDisplayModel.
const char* CMapSmartPropLocator::GetDisplayModel() const {
    return Allows(LOCATOR_EDITABLE) ? CMapLocator::GetDisplayModel() : "";
}

// Allows() is true as soon as one of the given bits is set, so the first test hides everything
// only if all three are missing. The separate scales stay hidden in any case, as a handle scales
// uniformly. With translation alone allowed, the angles, the scales and the uniform scale are
// hidden and the origin is shown.
uint32_t CMapSmartPropLocator::GetHiddenFields() const {
    if (!Allows(LOCATOR_ALLOW_TRANSLATION | LOCATOR_ALLOW_ROTATION | LOCATOR_ALLOW_SCALE)) return MAPFIELD_ALL;
    return (Allows(LOCATOR_ALLOW_TRANSLATION) ? 0u : MAPFIELD_ORIGIN) |
           (Allows(LOCATOR_ALLOW_ROTATION) ? 0u : MAPFIELD_ANGLES) | MAPFIELD_SCALES |
           (Allows(LOCATOR_ALLOW_SCALE) ? 0u : MAPFIELD_UNIFORM_SCALE);
}

// Removes only the stored edit. The node itself keeps its place until the next SyncLocators moves
// it.
void CMapSmartPropLocator::Reset() {
    if (auto* prop = ElementCast<CMapSmartProp>(GetParent())) prop->RemoveLocatorEdit(*this);
}

void CMapSmartPropLocator::CreateHelpers() {
    KeyValues3 settings(KV3BasicType::Table);
    if (m_nLocatorType == int(SmartPropLocatorType_t::SIZER)) {
        // The strings are the keys of this class's own fields: "extentsMin" is m_vExtentsMin, and
        // so on. If a key in the header changes, it has to change here too.
        settings.SetMemberString("box_min", "extentsMin");
        settings.SetMemberString("box_max", "extentsMax");
        for (const char* name : {"auto_center", "constrain_to_origin", "draw_unselected_box"})
            settings.SetMemberBool(name, false);
        // The order must be that of the flag bits, which start at SIZER_MIN_X: i = 3 asks for
        // SIZER_MIN_X << 3 and sets "enable_handle_max_x".
        static constexpr const char* kSides[] = {"min_x", "min_y", "min_z", "max_x", "max_y", "max_z"};
        for (int i = 0; i < 6; ++i)
            settings.SetMemberBool(CUtlString::CreateFormatted("enable_handle_%s", kSides[i]).Get(),
                                   Allows(SIZER_MIN_X << i));
        AttachEditorHelper(*this, "box_oriented", settings);
    } else if (m_nLocatorType == int(SmartPropLocatorType_t::ROTATOR)) {
        settings.SetMemberString("angle_key", "editValue");
        settings.SetMemberString("radius_key", "displayScale");
        settings.SetMemberString("snapangle_key", "snapangle");
        settings.SetMemberBool("has_limits", Allows(ROTATOR_LIMITS));
        if (Allows(ROTATOR_LIMITS)) {
            settings.SetMemberFloat("min_angle", m_vExtentsMin.x);
            settings.SetMemberFloat("max_angle", m_vExtentsMax.x);
        }
        settings.SetMemberColor("color", {170, 170, 110, 43});
        AttachEditorHelper(*this, "axisrotate", settings);
    }
}

// --- From the settings to the handles -------------------------------------------------------------------

static bool IsFor(const CMapSmartPropLocator& node, const SmartPropLocator_t& locator) {
    // K_stricmp_fast gives 0 for equal names, so names that differ only in case mean the same
    // handle, while the path must match exactly.
    return node.m_ElementPath == locator.elementPath && !K_stricmp_fast(node.m_LocatorName, locator.name);
}

static const SmartPropLocator_t* FindLocator(const SmartPropView_t* view, const CMapSmartPropLocator& node) {
    if (view)
        for (const SmartPropLocator_t& locator : view->locators)
            if (IsFor(node, locator)) return &locator;
    return nullptr;
}

// Writes the evaluated locator, with the user's edit already in it, into the node. The extents are
// multiplied by the scale of the base transform, which TakeOverLocator undoes: at scale 2, a
// minimum of -8 becomes -16 on the node.
static void UpdateLocator(CMapSmartPropLocator& node, const SmartPropLocator_t& locator,
                          const CSmartPropElementConfigs& configs, const CTransform& propTransform) {
    const SmartPropLocatorConfig_t* config = FindLocatorConfig(configs, locator);
    Vector min, max;
    locator.GetExtents(config, min, max);
    node.Set(&CMapSmartPropLocator::m_vExtentsMin, min * locator.baseTransform.scale);
    node.Set(&CMapSmartPropLocator::m_vExtentsMax, max * locator.baseTransform.scale);
    node.Set(&CMapSmartPropLocator::m_flEditValue, locator.GetValue(config));
    node.Set(&CMapSmartPropLocator::m_flDisplayScale, locator.size);
    node.SetTransform(ConcatCTransforms(propTransform, locator.GetTransform(config)));
    // Compared before the next lines overwrite the old values. A handle of the same kind keeps its
    // helpers through a sync; only another type, other flags or another snapping step has them
    // built anew.
    const bool isOfSameKind = node.m_nLocatorType == int(locator.type) && node.m_nLocatorFlags == locator.flags &&
                              node.m_flSnappingIncrement == locator.snappingIncrement;
    node.m_nLocatorType = int(locator.type);
    node.m_nLocatorFlags = locator.flags;
    node.m_flSnappingIncrement = locator.snappingIncrement;
    node.UpdateDisplayModel();
    if (!isOfSameKind) node.RebuildHelpers();
}

static CTransform GetNodeTransform(const CMapNode& node, float scale) {
    return {node.GetOrigin(), scale, AngleQuaternion(node.GetAngles())};
}

// The handles are no part of the document that undo could bring back: they follow from the rest.
void CMapSmartProp::SyncLocators() {
    CMapDoc* document = GetMapDoc();
    const CDisableUndo disableUndo;
    // While the smart prop itself is being transformed, no child is added or removed. Handles that
    // already exist are still updated, and missing or surplus ones wait for a later sync.
    const bool keepsChildren = GetTransformState() != 0;
    // Keeps OnEdited from taking the changes below for the user's and writing them into the
    // settings. It is cleared on the last line, so nothing in between may return early.
    m_bUpdatingLocators = true;

    // These point into the views, which must therefore stay unchanged until the loop over them is
    // done.
    std::vector<const SmartPropLocator_t*> locators; // the main view's are first, and count
    std::unordered_set<SmartPropLocatorKey_t, SmartPropLocatorKey_t::Hash> known;
    const auto add = [&](const SmartPropView_t& view) {
        for (const SmartPropLocator_t& locator : view.locators)
            if (known.insert({locator.elementPath, locator.name}).second) locators.push_back(&locator);
    };
    if (const SmartPropView_t* main = GetMainView()) add(*main);
    for (const SmartPropView_t& view : m_Views) add(view);

    // Several nodes can have the same key, as after an undo, so this has to be a multimap. Each
    // locator takes one node out, and what is left at the end is surplus.
    std::unordered_multimap<SmartPropLocatorKey_t, CMapSmartPropLocator*, SmartPropLocatorKey_t::Hash> unused;
    for (CMapNode* child : GetChildNodes())
        if (auto* node = ElementCast<CMapSmartPropLocator>(child))
            unused.insert({{node->m_ElementPath, node->m_LocatorName}, node});
    for (const SmartPropLocator_t* locator : locators) {
        const auto found = unused.find({locator->elementPath, locator->name});
        CMapSmartPropLocator* node = found == unused.end() ? nullptr : found->second;
        if (node)
            unused.erase(found);
        else if (!keepsChildren)
            node = g_pDataModel->CreateElement<CMapSmartPropLocator>("", GetFileId());
        if (!node) continue;
        node->m_ElementPath = locator->elementPath;
        node->m_LocatorName = locator->name;
        UpdateLocator(*node, *locator, m_Settings.m_ElementConfigs, GetNodeTransform(*this, 1));
        if (!node->GetParent()) document->AddNode(node, this);
    }
    if (!keepsChildren)
        for (const auto& [key, node] : unused) {
            // A key that no view knows any more means that the definition has dropped the locator,
            // so its node is deleted. Otherwise the node is a duplicate of one that was just
            // updated.
            if (!known.contains(key)) {
                document->DeleteNode(node);
            } else { // undo has brought it back beside its successor, and may do so again
                const DmElementHandle_t handle = node->GetHandle();
                RemoveChild(node);
                g_pDataModel->HideElement(handle);
            }
        }
    m_bUpdatingLocators = false;
}

// --- And back -------------------------------------------------------------------------------------------

void CMapSmartProp::OnEdited(const MapNodeEdit_t& edit) {
    CMapTransform::OnEdited(edit);
    if (m_bUpdatingLocators) return;
    // When the smart prop itself is transformed, it carries its handles along. That is no edit of
    // theirs, and their place relative to it stays the same.
    const auto* moved = GetTransformState() == 0 ? ElementCast<CMapSmartPropLocator>(edit.changedChild) : nullptr;
    if (moved) TakeOverLocator(*moved);
    if (const auto* removed = ElementCast<CMapSmartPropLocator>(edit.removedChild)) {
        RemoveLocatorEdit(*removed);
        // Needed here because RemoveLocatorEdit returns early if the handle had no edit. Without
        // it such a handle would stay away after being deleted.
        QueueEvaluation(); // it comes back as the definition has it
    }
}

// Solves base * delta = place for the delta: with the base at 5 and the handle at 15, the edit is
// 10. Parts that the flags don't allow are set to "no change", so they never reach the settings.
static CTransform ComputeEdit(const CMapSmartPropLocator& node, const SmartPropLocator_t& locator,
                              const CTransform& place) {
    CTransform delta = ConcatCTransforms(InvertCTransform(locator.baseTransform), place);
    if (!node.Allows(LOCATOR_ALLOW_TRANSLATION)) delta.position = {};
    if (!node.Allows(LOCATOR_ALLOW_ROTATION)) delta.orientation = {};
    if (!node.Allows(LOCATOR_ALLOW_SCALE)) delta.scale = 1;
    return delta;
}

void CMapSmartProp::TakeOverLocator(const CMapSmartPropLocator& node) {
    const SmartPropLocator_t* locator = FindLocator(GetMainView(), node);
    if (!locator) return;
    // The place relative to the smart prop, whose own scale is taken as 1, just as SyncLocators
    // does. A prop at 100 and a handle at 115 give 15.
    const CTransform place =
        ConcatCTransforms(InvertCTransform(GetNodeTransform(*this, 1)), GetNodeTransform(node, node.GetScales().x));
    // One entry for each handle, holding its latest place. A new move also starts the count of
    // rounds in KeepMovedLocators afresh.
    std::erase_if(m_MovedLocators, [&](const auto& moved) { return moved.first == node.GetHandle(); });
    m_MovedLocators.emplace_back(node.GetHandle(), place);
    m_nLocatorRounds = 0;

    SmartPropElementConfig_t& element = GetSettingsForModify().m_ElementConfigs.FindOrAdd(node.m_ElementPath);
    element.m_bUsed = true;
    SmartPropLocatorConfig_t& config = element.FindOrAddLocatorConfig(node.m_LocatorName);
    // Takes back the scaling of UpdateLocator. At scale 2, a side dragged to -20 with -8 in the
    // definition gives -20 * 0.5 + 8 = -2. A scale of zero can't be inverted, so 1 is used.
    const float scale = locator->baseTransform.scale != 0 ? 1 / locator->baseTransform.scale : 1;
    config.m_DeltaTransform = ComputeEdit(node, *locator, place);
    config.m_vDeltaMin = node.m_vExtentsMin * scale - locator->extentsMin;
    config.m_vDeltaMax = node.m_vExtentsMax * scale - locator->extentsMax;
    config.m_flDeltaValue = node.m_flEditValue - locator->value;
}

// A handle may have carried another one that was moved as well. That belongs where the user has put it.
void CMapSmartProp::KeepMovedLocators() {
    // Compares each stored edit with the one that the newly evaluated base calls for. Say B starts
    // at 10 below A, and both are dragged by 20: B is stored with 20, but A's edit has by now
    // moved B's base to 30, where the user put B. So B's edit becomes 0.
    bool hasChanged = false;
    if (m_MovedLocators.size() < 2) return m_MovedLocators.clear();
    for (const auto& [handle, place] : m_MovedLocators) {
        const auto* node = g_pDataModel->GetElement<CMapSmartPropLocator>(handle);
        const SmartPropLocator_t* locator = node ? FindLocator(GetMainView(), *node) : nullptr;
        const SmartPropLocatorConfig_t* config =
            locator ? FindLocatorConfig(m_Settings.m_ElementConfigs, *locator) : nullptr;
        // A handle that is gone, or whose edit was removed in the meantime, is passed over, so
        // that its edit isn't brought back.
        if (!config) continue;
        const CTransform edit = ComputeEdit(*node, *locator, place), &known = config->m_DeltaTransform;
        // Without a tolerance, rounding alone could count as a change and cost further
        // evaluations.
        constexpr float kSame = 0.001f;
        if ((edit.position - known.position).Length() < kSame && std::abs(edit.scale - known.scale) < kSame &&
            QuaternionAngleDiff(edit.orientation, known.orientation) < kSame * 10)
            continue;
        SmartPropElementConfig_t& element = *m_Settings.m_ElementConfigs.Find(node->m_ElementPath);
        element.FindOrAddLocatorConfig(node->m_LocatorName).m_DeltaTransform = edit;
        hasChanged = true;
    }
    // Each time, at least one more of a chain is right.
    if (hasChanged && ++m_nLocatorRounds <= m_MovedLocators.size()) return QueueEvaluation();
    // Reached once nothing differs or the rounds are used up: three moved handles allow three more
    // evaluations. The list must be emptied, or later evaluations would pull the handles back to
    // these places.
    m_MovedLocators.clear();
}

// Looks in the settings read-only first, so that GetSettingsForModify is called only if there is
// an edit to remove. The element's other settings stay.
void CMapSmartProp::RemoveLocatorEdit(const CMapSmartPropLocator& locator) {
    const SmartPropElementConfig_t* element = m_Settings.m_ElementConfigs.Find(locator.m_ElementPath);
    if (!element || !element->FindLocatorConfig(locator.m_LocatorName)) return;
    GetSettingsForModify().m_ElementConfigs.Find(locator.m_ElementPath)->RemoveLocatorConfig(locator.m_LocatorName);
}
