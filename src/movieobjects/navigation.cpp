/*
 * Copies navigation settings and edited navigation meshes between runtime structures and element
 * attributes. Both directions expand the same member lists, so a member added to a list is written
 * and read back. Hulls are stored as one array for each of their members and put together again by
 * index; property pairs are split into two arrays in the same way. Symbols and pairs are handled
 * apart from the lists, since they need converting. Reading ends in a call that gets what was
 * collected before it: ResolveAgentHulls for settings, ConstructFromArrays for meshes.
 */
#include "movieobjects/navigation.h"

#include "navmesh/editmesh.h"

#include <algorithm>

CLASS(CDmeNavData, CDmElement)
CLASS(CDmeNavEditMesh, CDmElement)

// --- Settings -------------------------------------------------------------------------------------------

// Members that are called the same in the element and in the settings.
#define NAV_SETTINGS(ROW)                                                                                              \
    ROW(m_bUseProjectDefaults)                                                                                         \
    ROW(m_flTileSize)                                                                                                  \
    ROW(m_flCellSize)                                                                                                  \
    ROW(m_flCellHeight)                                                                                                \
    ROW(m_nRegionMinSize)                                                                                              \
    ROW(m_nRegionMergeSize)                                                                                            \
    ROW(m_flDetailSampleDist)                                                                                          \
    ROW(m_flDetailSampleMaxError)                                                                                      \
    ROW(m_nVertsPerPoly)                                                                                               \
    ROW(m_nEdgeMaxLen)                                                                                                 \
    ROW(m_flEdgeMaxError)                                                                                              \
    ROW(m_flSmallAreaOnEdgeRemovalSize)                                                                                \
    ROW(m_bVertexNormals)

#define NAV_HULL_SETTINGS(ROW)                                                                                         \
    ROW(m_bEnabled)                                                                                                    \
    ROW(m_flRadius)                                                                                                    \
    ROW(m_flHeight)                                                                                                    \
    ROW(m_bShortHeightEnabled)                                                                                         \
    ROW(m_flShortHeight)                                                                                               \
    ROW(m_flMaxClimb)                                                                                                  \
    ROW(m_nMaxSlope)                                                                                                   \
    ROW(m_flMaxJumpDownDist)                                                                                           \
    ROW(m_flMaxJumpHorizDistBase)                                                                                      \
    ROW(m_flMaxJumpUpDist)                                                                                             \
    ROW(m_nBorderErosion)

template <class T, class GetValue> static void SetArray(CDmArrayRef<T>& array, size_t count, GetValue&& getValue) {
    // Collects the values in a list of its own first, so that the attribute is written once and
    // not once for each entry. A count of 0 still writes, with an empty list.
    CUtlVector<T> values(count);
    for (size_t i = 0; i < count; ++i) values[i] = getValue(i);
    array.CopyArray(values);
}

// The hull count and the hull arrays come from the same list, so after this call each of these
// arrays has m_nHulls entries. GetSettings depends on that to read back all hulls.
void CDmeNavData::SetFromSettings(const CNavGenParams& settings) {
#define SET(member) member = settings.member;
    NAV_SETTINGS(SET)
#undef SET
    m_sAgentHullPreset.Set(settings.m_sAgentHullPreset.Get());
    m_sAgentHullsKDataOverride.Set(settings.m_sAgentHullsKDataOverride.Get());
    const CUtlVector<CNavGenHullParams>& hulls = settings.m_vecHulls;
    m_nHulls = hulls.Count();
// Turns the list of hulls into one array for each member: two hulls with radii 16 and 32 make
// m_flRadius {16, 32}. SET is defined anew because a hull member needs a loop where a plain one
// needs an assignment.
#define SET(member) SetArray(member, hulls.size(), [&](size_t i) { return hulls[i].member; });
    NAV_HULL_SETTINGS(SET)
#undef SET
}

CNavGenParams CDmeNavData::GetSettings() const {
    CNavGenParams settings;
#define GET(member) settings.member = member;
    NAV_SETTINGS(GET)
#undef GET
    CUtlVector<CNavGenHullParams> hulls(std::clamp(m_nHulls.Get(), 0, m_bEnabled.Count()));
    // The count was limited to the entries of m_bEnabled: a stored m_nHulls of 5 with 3 entries
    // makes 3 hulls, and a negative one makes none.
    for (int i = 0; i < hulls.Count(); ++i) {
// The other arrays can be shorter than m_bEnabled, so each is checked by itself: with 3 hulls and
// 2 radii, hull 2 keeps the radius that CNavGenHullParams starts with.
#define GET(member)                                                                                                    \
    if (i < member.Count()) hulls[i].member = member[i];
        NAV_HULL_SETTINGS(GET)
#undef GET
    }
    // Comes last because it takes the finished hulls. This method doesn't write the two names or
    // the hulls into the settings itself; they go in only as arguments here.
    ResolveAgentHulls(settings, m_sAgentHullPreset->String(), m_sAgentHullsKDataOverride->String(), hulls);
    return settings;
}

// --- Edited meshes --------------------------------------------------------------------------------------

#define NAV_EDIT_MESH_ARRAYS(ROW)                                                                                      \
    ROW(m_ConnectionsTargetArea, connectionsTargetArea)                                                                \
    ROW(m_ConnectionsOpposite, connectionsOpposite)                                                                    \
    ROW(m_ConnectionsNext, connectionsNext)                                                                            \
    ROW(m_ConnectionsSide, connectionsSide)                                                                            \
    ROW(m_ConnectionsTraversable, connectionsTraversable)                                                              \
    ROW(m_AreasUniqueId, areasUniqueId)                                                                                \
    ROW(m_AreasTag, areasTag)                                                                                          \
    ROW(m_AreasConnections, areasConnections)                                                                          \
    ROW(m_AreasVertices, areasVertices)                                                                                \
    ROW(m_TagsPropertySet, tagsPropertySet)                                                                            \
    ROW(m_TagsNext, tagsNext)

void CDmeNavEditMesh::SetFromNavMesh(const CNavEditMesh& mesh) {
    const NavEditMeshArrays_t arrays = mesh.CopyToArrays();
#define SET(member, array) member.CopyArray(arrays.array);
    NAV_EDIT_MESH_ARRAYS(SET)
#undef SET
    const auto getSymbol = [](const CUtlString& text) { return g_pDataModel->GetSymbol(text.Get()); };
    const auto& properties = arrays.properties;
    // Entry i of both arrays belongs to one pair: {a, 1} and {b, 2} are stored as names {a, b} and
    // values {1, 2}.
    SetArray(m_PropertiesNames, properties.size(), [&](size_t i) { return getSymbol(properties[i].first); });
    SetArray(m_PropertiesValues, properties.size(), [&](size_t i) { return getSymbol(properties[i].second); });
}

// Leaves all checks of the arrays to ConstructFromArrays, the only call here that touches the
// mesh.
bool CDmeNavEditMesh::ApplyToNavMesh(CNavEditMesh& mesh) const {
    NavEditMeshArrays_t arrays;
#define GET(member, array) arrays.array = member.Get();
    NAV_EDIT_MESH_ARRAYS(GET)
#undef GET
    for (int i = 0; i < m_PropertiesNames.Count(); ++i)
        arrays.properties.push_back(
            {m_PropertiesNames[i].String(), i < m_PropertiesValues.Count() ? m_PropertiesValues[i].String() : ""});
    // The names decide how many pairs there are: a name with no value at its index gets an empty
    // text, and values past the last name are left out.
    return mesh.ConstructFromArrays(arrays);
}
