/*
 * Draws a strip between two ends: the link itself and a child locator that the user drags. The
 * link holds that end as an offset and angles from itself, and the strip, the bounds and the keys
 * for the game are made from these; the locator only shows them and passes drags back. An edit of
 * the members moves the locator through PlaceLocator, and a moved locator changes the members
 * through FollowLocator, which stops when both agree, so the two don't set each other off without
 * end. The lists of preview units come from the game's table, filtered by the link's movement.
 */
#include "mapdoc/navlinks/navlink.h"

#include "iface/globals.h"
#include "iface/resourcesystem.h"
#include "mapdoc/editoroptions.h"
#include "mapdoc/entitymodels/modelhelper.h"
#include "mapdoc/mapdoc.h"
#include "mapdoc/nodedrawing.h"
#include "morv0/keyvalues.h"
#include "morv0/keyvalues3.h"

CLASS(CMapNavLink, CMapEntity, .label = "NavLink")
CLASS(CMapNavLinkLocator, CMapLocator, .label = "NavLink Locator")

// --- The strip ------------------------------------------------------------------------------------------

void CMapNavLink::SetWidth(const float& width) {
    // An equal width returns before MarkModified, so it neither marks the map nor tells anyone.
    if (m_flWidth == width) return;
    MarkModified();
    m_flWidth = width;
    OnNodeChanged(MAPNODE_CHANGED);
}

// The corners go round the strip, as drawing a quad needs. With the defaults, an unturned link at
// the origin has a left of (0, 64, 0), and the yaw of 180 makes endLeft (0, -64, 0). The corners
// are then y = 64 and -64 at x = 0, and y = -64 and 64 at x = 128. Without the half turn the sides
// would cross.
std::array<Vector, 4> CMapNavLink::GetCorners() const {
    Vector left, endLeft;
    AngleBasisVectors(GetAngles(), nullptr, &left, nullptr);
    // Angles are added one by one, not combined as rotations. FollowLocator subtracts them in the
    // same way, and both have to stay alike.
    AngleBasisVectors(GetAngles() + m_angLocator, nullptr, &endLeft, nullptr);
    left *= m_flWidth / 2;
    endLeft *= m_flWidth / 2;
    const Vector start = GetOrigin(), end = start + m_vLocatorOffset;
    return {start + left, start - left, end + endLeft, end - endLeft};
}

void CMapNavLink::ComputeOwnBounds(AABB_t& world, AABB_t& local) const {
    // The corners are in the world, so each is taken into the link's space by itself. Converting
    // the finished world box instead would give too large a local one when the link is turned.
    const matrix3x4_t toLocal = GetInverseTransformMatrix();
    for (const Vector& corner : GetCorners()) {
        world.AddPoint(corner);
        local.AddPoint(toLocal.TransformVector(corner));
    }
}

void CMapNavLink::Render(CToolRenderContext& context) {
    const auto* model = FindHelper<CModelHelper>();
    if (GetEditorOptions().m_General.m_bShowGameObjectsOnly || (model && model->GetInstance())) return;
    const std::array<Vector, 4> corners = GetCorners();
    const Vector strip[4] = {corners[0], corners[1], corners[2], corners[3]};
    {
        const ToolModeScope fill(context, TOOLMODE_TRANSLUCENT);
        context.DrawQuad(strip, {44, 44, 255, uint8_t(IsSelected() ? 100 : 15)}, true);
    }
    const ToolModeScope edges(context, TOOLMODE_WIRE_TRANSLUCENT);
    context.DrawWireQuad(strip, {44, 44, 255, uint8_t(IsSelected() ? 140 : 60)});
}

// --- Its end --------------------------------------------------------------------------------------------

CMapNavLinkLocator* CMapNavLink::GetLocator() const {
    CMapNavLinkLocator* locator = nullptr;
    ForEachChildNode([&](CMapNode& child) {
        // The visit goes on after a hit; the test keeps the first locator found.
        if (!locator) locator = ElementCast<CMapNavLinkLocator>(&child);
    });
    return locator;
}

void CMapNavLink::PlaceLocator() {
    const Vector origin = GetOrigin() + m_vLocatorOffset;
    const QAngle angles = GetAngles() + m_angLocator;
    if (CMapNavLinkLocator* locator = GetLocator()) locator->SetOriginAndAngles(origin, angles);
}

void CMapNavLink::AddLocator() {
    auto* locator = GetLocator() ? nullptr : g_pDataModel->CreateElement<CMapNavLinkLocator>("", GetFileId());
    if (!locator) return;
    // Placed before it becomes a child, so that whatever AddChild sets off finds it where the
    // members say and FollowLocator has nothing to take over.
    locator->SetOriginAndAngles(GetOrigin() + m_vLocatorOffset, GetAngles() + m_angLocator);
    AddChild(locator);
}

// Locators are in no file.
void CMapNavLink::RefreshAfterLoadOrUndo() {
    CMapEntity::RefreshAfterLoadOrUndo();
    if (GetParentWorld()) AddLocator();
}

void CMapNavLink::OnEdited(const MapNodeEdit_t& edit) {
    CMapEntity::OnEdited(edit);
    // A link without its end couldn't be changed any more: who deletes the locator alone gets another one.
    if (edit.hasJoined || edit.attribute == m_Children.GetAttribute()) AddLocator();
    if (edit.member == &m_vLocatorOffset || edit.member == &m_angLocator) PlaceLocator();
    if (const auto* locator = ElementCast<CMapNavLinkLocator>(edit.changedChild)) FollowLocator(*locator);
}

void CMapNavLink::FollowLocator(const CMapNavLinkLocator& locator) {
    const Vector offset = locator.GetOrigin() - GetOrigin();
    const QAngle angles = locator.GetAngles() - GetAngles();
    // Compares the sums that PlaceLocator sets, not the differences, which rounding can change.
    // With an origin of 16777216 and an offset of 1, the float sum is 16777216 again and the
    // difference 0: comparing that with 1 would overwrite the offset though nobody moved the
    // locator.
    if (locator.GetOrigin() == GetOrigin() + m_vLocatorOffset && locator.GetAngles() == GetAngles() + m_angLocator)
        return;
    MarkModified();
    m_vLocatorOffset = offset;
    m_angLocator = angles;
    OnNodeChanged(MAPNODE_CHANGED);
}

void CMapNavLink::SetPivotPosition(const Vector& position) {
    CMapEntity::SetPivotPosition(position);
    // The locator has stayed while the origin moved, so the offset has to be taken anew. With the
    // end at x = 128, a pivot moved from 0 to 32 makes it 96; the old offset would put the end of
    // the strip at 160.
    if (const CMapNavLinkLocator* locator = GetLocator()) FollowLocator(*locator);
}

void CMapNavLink::CopyFrom(const CMapNode& source, uint32_t flags) {
    CMapEntity::CopyFrom(source, flags);
    // The copied offset and angles count from this link's own place, so a locator that it already
    // has must move to match.
    if (!(flags & MAPCOPY_STATE)) PlaceLocator();
}

// --- For the game ---------------------------------------------------------------------------------------

bool CMapNavLink::WriteEntityKeyValues(KeyValues& keys) const {
    if (!CMapEntity::WriteEntityKeyValues(keys)) return false;
    // %f writes six decimals: smaller fractions are lost, and 0.0000004 becomes 0.000000.
    const auto text = [](float x, float y, float z) { return CUtlString::CreateFormatted("%f %f %f", x, y, z); };
    keys.SetFloat("width", m_flWidth);
    keys.SetString("locatoroffset", text(m_vLocatorOffset.x, m_vLocatorOffset.y, m_vLocatorOffset.z));
    keys.SetString("locatorangles", text(m_angLocator.x, m_angLocator.y, m_angLocator.z));
    keys.SetString("nav_link_movement", m_strMovementForward);
    keys.SetString("nav_link_movement_reverse", m_strMovementReverse);
    return true;
}

// --- Units that can cross it ----------------------------------------------------------------------------

CUtlVector<ToolAttrStringChoice_t> GetUnitsWithMovement(const KeyValues3& units, const char* movement) {
    CUtlVector<ToolAttrStringChoice_t> choices;
    choices.push_back({"", "---", {}});
    for (int i = 0; i < units.GetMemberCount(); ++i) {
        const KeyValues3* known = units.GetMember(i)->FindMember("m_vecNavLinkMovementNames");
        if (!known) continue;
        // A unit may name one movement as plain text or several in an array. The loop below runs
        // for arrays alone, and one match among the names is enough.
        bool knows = !known->IsArray() && TextView(known->GetString()) == movement;
        for (int k = 0; known->IsArray() && k < known->GetArrayElementCount(); ++k)
            knows |= TextView(known->GetArrayElement(k)->GetString()) == movement;
        if (knows) choices.push_back({units.GetMemberName(i), units.GetMemberName(i), {}});
    }
    return choices;
}

static bool GetPreviewChoices(const ToolAttrPath& path, CUtlString CMapNavLink::*movement,
                              CUtlVector<ToolAttrStringChoice_t>& choices) {
    const ResourceBinding_t* resource =
        g_pResourceSystem ? g_pResourceSystem->FindOrLoadResource("scripts/npc_units.kdata", "CMapNavLink") : nullptr;
    // Stays empty when the table can't be loaded, and the list then has just the "---" choice.
    KeyValues3 units;
    if (resource && resource->data) units = *static_cast<CKeyValues3Context*>(resource->data)->Root();
    const auto* link = ElementCast<CMapNavLink>(static_cast<CMapNode*>(path.m_pObject));
    choices = GetUnitsWithMovement(units, link ? (link->*movement).Get() : "");
    return true;
}

// A hook is told the attribute's path but not the direction, so each direction has a hook that
// names its own movement member.
const ToolAttrHooks g_NavLinkPreviewHooks{
    .textChoices = [](void*, const ToolAttrPath& path, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        return GetPreviewChoices(path, &CMapNavLink::m_strMovementForward, choices);
    }};
const ToolAttrHooks g_NavLinkReversePreviewHooks{
    .textChoices = [](void*, const ToolAttrPath& path, IBaseToolAttr*, CUtlVector<ToolAttrStringChoice_t>& choices) {
        return GetPreviewChoices(path, &CMapNavLink::m_strMovementReverse, choices);
    }};
