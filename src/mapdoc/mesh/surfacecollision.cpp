/*
 * Works out how a surface collides from its material and the entity that owns it. ReadMaterial
 * turns attributes into a solidity, a group and a text of names; GetSurfaceCollision has the
 * physics turn these into a group number and a mask. The entity's class comes last, because
 * ApplyEntityClass may replace the group and clears a bit that the material's mask can hold.
 * Without an entity the bits of the world are added instead.
 */
#include "mapdoc/mesh/surfacecollision.h"

#include "fgdlib/family.h"
#include "fgdlib/gamedata.h"
#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "modeldata/collisionproperties.h"

namespace {

constexpr const char* kConditional = "conditionallysolid";

enum class Solidity { Kept, Never, Always }; // Always: whatever another attribute says

// The order matters: a later group replaces an earlier one, names are joined in this order, and
// ReadMaterial knows the last row by its address.
constexpr struct {
    const char* attribute;
    const char* group = "";
    const char* interactAs = "";
    Solidity solidity = Solidity::Kept;
} kMaterialRows[] = {
    {"mapbuilder.nodraw"},
    {"mapbuilder.nonsolid", "", "", Solidity::Never},
    {"mapbuilder.ladder", "", "ladder"},
    {"mapbuilder.infectedladder", "", "ClimbVersus"},
    {"mapbuilder.blocklos", kConditional, "blocklos"},
    {"mapbuilder.blocksound", kConditional, "blocksound"},
    {"mapbuilder.passbullets", kConditional, "passbullets"},
    {"mapbuilder.npcclip", kConditional, "npcclip"},
    {"mapbuilder.otherclip", kConditional},
    {"mapbuilder.playerclip", kConditional, "playerclip"},
    {"mapbuilder.sky", kConditional, "sky"},
    {"mapbuilder.water", kConditional, "water", Solidity::Always},
    {"mapbuilder.teleportclip", kConditional, "teleportclip"},
    {"mapbuilder.navclip", kConditional, "navclip"},
    {"translucent", kConditional, "window"}, // the last one
};

// Bits of the game's masks.
constexpr uint64_t kStaticGeometry = 0x400, kMapGeometry = 0x40000000, kWhatMoves = 0xC3001;

struct Collision {
    bool isSolid = true;
    CUtlString group, interactAs; // "solid, player"

    // An empty name adds no separator either, so rows without a name leave the text as it is.
    void Add(const char* name) {
        if (!interactAs.IsEmpty() && *name) interactAs += ", ";
        interactAs += name;
    }
};

Collision ReadMaterial(const CMaterialHandle& material) {
    constexpr CUtlStringToken kIsNoWindow{0x84CE10DDu}, kCollisionProperty{0xEEB9D970u};
    const auto has = [&](const char* name) { return GetMaterialInt(material, CUtlStringToken(name)) != 0; };
    const bool canBeWindow = !has("mapbuilder.nodraw") && GetMaterialInt(material, kIsNoWindow) == 0;
    Collision collision;
    bool isAlwaysSolid = false;
    for (const auto& row : kMaterialRows) {
        if (!has(row.attribute) || (&row == std::end(kMaterialRows) - 1 && !canBeWindow)) continue;
        // Once a row with Always was met, the surface stays solid: nonsolid sets false, then water
        // sets it back to true, and a Never after that would change nothing.
        isAlwaysSolid |= row.solidity == Solidity::Always;
        if (row.solidity != Solidity::Kept) collision.isSolid = isAlwaysSolid;
        if (*row.group) collision.group = row.group;
        collision.Add(row.interactAs);
    }
    const char* name = GetMaterialText(material, kCollisionProperty);
    // Comes after the rows, so a property that is found makes even a nonsolid material solid and
    // replaces the group, while its names join those already there.
    if (const CCollisionProperty* property = *name ? FindCollisionProperty(name) : nullptr) {
        collision.isSolid = true;
        collision.group = property->m_CollisionGroup;
        collision.Add(property->GetInteractAsText().c_str());
    }
    // The separator goes too: "water, window" becomes "water".
    if (K_stristr_fast(collision.interactAs, "water") != std::string::npos)
        collision.interactAs = ReplaceText(collision.interactAs, ", window", "");
    return collision;
}

} // namespace

bool SurfaceCollision_t::operator==(const SurfaceCollision_t& other) const {
    constexpr size_t kCompared = 6; // the others change nothing about a shape
    return attributes == other.attributes && std::ranges::equal(std::span(properties.values).first<kCompared>(),
                                                                std::span(other.properties.values).first<kCompared>());
}

void ApplyEntityClass(const CFGDClass& entityClass, bool isSimulated, CollisionAttributes_t& attributes) {
    const bool canFall = FindInFamily(entityClass, [](const CFGDClass& tested) {
        return K_stricmp_fast(tested.m_Name, "BasePhysicsSimulated") == 0;
    });
    const bool isStaticProp = entityClass.m_Metadata.GetMemberBool("static_prop");
    // A point class meets what moves. A solid class doesn't, unless BasePhysicsSimulated is in its
    // family, and a static prop does when it is simulated.
    if ((entityClass.m_nType != FGDCLASS_SOLID && (!isStaticProp || isSimulated)) || canFall)
        attributes.interactWith |= kWhatMoves;
    const CUtlStringToken group(entityClass.m_Metadata.GetMemberString("collision_group"));
    // A class that names no group, or one that the physics doesn't know, leaves the group as it
    // was. g_pPhysics must be set when a group is named.
    if (const int found = group.m_nHashCode ? g_pPhysics->FindCollisionGroup(group) : -1; found >= 0)
        attributes.group = uint8_t(found);
    if (!isStaticProp) attributes.interactAs &= ~kStaticGeometry;
}

SurfaceCollision_t GetSurfaceCollision(const CMaterialHandle& material, const CFGDClass* entityClass,
                                       bool isSimulated) {
    SurfaceCollision_t surface;
    CollisionAttributes_t& attributes = surface.attributes;
    attributes.group = CollisionAttributes_t::GROUP_NONE;
    // The entity isn't looked at in this case, so the group stays GROUP_NONE.
    if (!g_pPhysics || !g_pMaterialSystem2 || !material || !g_pMaterialSystem2->GetMaterial(material.Get()))
        return surface;
    g_pPhysics->FindSurfaceProperties(
        CUtlStringToken(GetMaterialText(material, CUtlStringToken("PhysicsSurfaceProperties"))), &surface.properties);

    const Collision collision = ReadMaterial(material);
    if (collision.isSolid) {
        attributes.interactAs = g_pPhysics->GetInteractionMask(collision.interactAs.c_str());
        const int group = g_pPhysics->FindCollisionGroup(CUtlStringToken(collision.group));
        attributes.group = group >= 0 ? uint8_t(group) : CollisionAttributes_t::GROUP_DEFAULT;
        // The default mask is for materials that say nothing. A ladder has no group either, but
        // its name gives it a mask, which stays as it is.
        if (group < 0 && collision.interactAs.IsEmpty())
            attributes.interactAs |= g_pPhysics->GetDefaultInteractionMask();
    }
    if (entityClass) {
        ApplyEntityClass(*entityClass, isSimulated, attributes);
    } else {
        attributes.interactAs |= kMapGeometry;
        if (isSimulated) attributes.interactWith |= kWhatMoves;
    }
    return surface;
}
