// The keys of entities: texts by name, on an element of their own that the entity's node refers to.

#include "formatupdaters/editing.h"
#include "formatupdaters/map_steps.h"
#include "morv0/parse.h"

// The steps below change the keys through this element and not on the node itself. It is null for
// a node that has none yet, which GetOrCreateKeys relies on. It asks nothing about the node's
// type; GetEntityKeys does, so the path steps, whose nodes have other types, come here directly.
static CDmElement* GetKeys(const CDmElement& node) { return node.GetValueElement("entity_properties"); }
static CDmElement* GetEntityKeys(const CDmElement& node) {
    return IsType(&node, "CMapEntity") ? GetKeys(node) : nullptr;
}

// Empty text counts as not set. Use HasAttribute where a key that is present but empty has to be
// told apart.
static bool HasText(const CDmElement& keys, const char* key) { return *GetText(keys, key) != 0; }

static bool IsClass(const CDmElement& keys, std::initializer_list<const char*> classes) {
    return IsOneOf(GetText(keys, "classname"), classes);
}
// The keys of an entity of these classes, else null.
static CDmElement* GetEntityKeys(const CDmElement& node, std::initializer_list<const char*> classes) {
    CDmElement* keys = GetEntityKeys(node);
    return keys && IsClass(*keys, classes) ? keys : nullptr;
}

// Keys hold texts, so numbers have to be formatted before they are stored.
[[gnu::format(printf, 3, 4)]] static void SetFormatted(CDmElement& keys, const char* key, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    keys.SetValue(key, g_pDataModel->GetSymbol(FormatText(format, arguments)));
    va_end(arguments);
}

// Does nothing when the old key has no text. Otherwise the new key is overwritten, and the text is
// stored there before the attribute that it came from is removed.
static void RenameKey(CDmElement& keys, const char* oldKey, const char* newKey) {
    if (!HasText(keys, oldKey)) return;
    keys.SetValue(newKey, GetText(keys, oldKey));
    keys.RemoveAttribute(oldKey);
}

// Keeps a text that is already there, even an empty one.
static void AddKey(CDmElement& keys, const char* key, const char* text) {
    if (!keys.HasAttribute(key, DmAttributeType_t::String)) keys.SetValue(key, text);
}

// Maps 0 to 255 onto 0 to 1.
constexpr float kByteToUnit = 0.003921569f;

// --- Lights ---------------------------------------------------------------------------------------------

void RenameLights(CDmElement& node) {
    // Applies to entities of every class, as the bounce scale below is not tied to lights.
    CDmElement* keys = GetEntityKeys(node);
    if (!keys) return;
    if (IsClass(*keys, {"light"}))
        keys->SetValue("classname", "light_omni");
    else if (IsClass(*keys, {"light_sun"}))
        keys->SetValue("classname", "light_directional");
    // The old value has four numbers, of which the last alone is used: "255 255 255 128" becomes
    // 0.501961. Any other count of numbers gives "1.0".
    if (!HasText(*keys, "bouncescale")) return;
    int32_t color[4];
    if (ScanInts(GetText(*keys, "bouncescale"), color) == 4)
        SetFormatted(*keys, "bouncescale", "%f", color[3] * kByteToUnit);
    else
        keys->SetValue("bouncescale", "1.0");
}

void SplitLightColor(CDmElement& node) {
    // These are the names that RenameLights gives, so a "light" is reached only after that step
    // has run.
    CDmElement* keys = GetEntityKeys(node, {"light_omni", "light_spot", "light_directional"});
    if (!keys || !HasText(*keys, "_light")) return;
    // The defaults stand in for numbers that are missing. "255 128 0" fills three, the fourth
    // stays 255, and the brightness comes out as 1.000000.
    int32_t color[4] = {0, 0, 0, 255};
    ScanInts(GetText(*keys, "_light"), color);
    SetFormatted(*keys, "color", "%d %d %d", color[0], color[1], color[2]);
    SetFormatted(*keys, "brightness", "%f", color[3] * kByteToUnit);
}

// The world and the nodes below it.
static std::vector<CDmElement*> GetNodes(const CDmElement* root) {
    return GetTree(root->GetValueElement("world"), "children");
}

// Works in two passes, since the entity that holds the direction may come after the lights that
// need it. Directions that a light already has are kept.
bool AddSpecularDirections(CDmElement* root) {
    const char* direction = "64 283 0";
    std::vector<CDmElement*> lights;
    for (const CDmElement* node : GetNodes(root)) {
        // The last env_global_light in the tree decides. One without angles of its own sets the
        // direction back to the default, even if an earlier one had some.
        if (const CDmElement* keys = GetEntityKeys(*node, {"env_global_light"}))
            direction = keys->HasAttribute("specularangles", DmAttributeType_t::String)
                            ? GetText(*keys, "specularangles")
                            : "64 283 0";
        if (CDmElement* keys = GetEntityKeys(*node, {"ent_trel_lightinfo"})) lights.push_back(keys);
    }
    for (CDmElement* light : lights)
        for (const char* key : {"specular_direction_day", "specular_direction_night"}) AddKey(*light, key, direction);
    return true;
}

// Makes one light_environment. With both lights, the sun is renamed and takes over the sky's
// values, while the sky entity stays as it is. A sun alone is just renamed, and a sky alone is
// turned into the new light itself. If there are several of a kind, the last one found counts.
bool MergeSkyAndSun(CDmElement* root) {
    CDmElement *sun = nullptr, *sky = nullptr;
    for (const CDmElement* node : GetNodes(root)) {
        if (CDmElement* keys = GetEntityKeys(*node, {"light_directional"})) sun = keys;
        if (CDmElement* keys = GetEntityKeys(*node, {"light_sky"})) sky = keys;
    }
    CDmElement* light = sun ? sun : sky;
    if (!light) return true;
    light->SetValue("classname", "light_environment");
    if (!sky) return true;
    // Must come before the colour is set to black below: for a sky alone, both lines work on the
    // same element. Its colour "10 20 30" moves to skycolor first, and then color becomes "0 0 0".
    light->SetValue("skycolor", GetText(*sky, "color"));
    light->SetValue("skyintensity", GetText(*sky, "intensity"));
    light->SetValue("lower_hemisphere_is_black", GetText(*sky, "lower_hemisphere_is_black"));
    if (!sun) light->SetValue("color", "0 0 0"); // the sky alone has no sunlight
    return true;
}

void AddFogLighting(CDmElement& node) {
    // A light_directional is not in the list; it gets here under the name that MergeSkyAndSun
    // gives it.
    CDmElement* keys = GetEntityKeys(node, {"light_environment", "light_spot", "light_ortho", "light_omni"});
    if (!keys) return;
    const bool isOmni = IsClass(*keys, {"light_omni"});
    const bool isSet = keys->HasAttribute("fog_lighting", DmAttributeType_t::Int);
    // An omni light that already has the number is set to 0 outright, whatever the node says.
    if (isSet && isOmni) {
        keys->SetValue("fog_lighting", 0);
    } else if (node.HasAttribute("volumefogenabled")) {
        const bool castsShadows =
            node.HasAttribute("castshadows", DmAttributeType_t::Bool) && node.GetValue<bool>("castshadows");
        // Comes out as 1 only for a light that is not omni, has no number yet, casts shadows and
        // has its volume fog enabled. For a node that has volumefogenabled, everything else ends
        // as 0.
        const bool isFoggy = !isSet && !isOmni && castsShadows && node.GetValue<bool>("volumefogenabled");
        keys->SetValue("fog_lighting", isFoggy ? 1 : 0);
    }
    keys->RemoveAttribute("volumefogenabled");
}

// Copies each source colour to the added key, unless the source is empty or the added key is there
// already. One entity class may have several rows.
void AddSecondaryLightColors(CDmElement& node) {
    static constexpr struct {
        const char *entityClass, *source, *added;
    } kColors[] = {
        {"env_global_light", "ambientcolor2", "ambientcolor3"},
        {"ent_trel_lightinfo", "shadow_color_day", "shadow_secondary_color_day"},
        {"ent_trel_lightinfo", "shadow_color_night", "shadow_secondary_color_night"},
    };
    for (const auto& [entityClass, source, added] : kColors)
        if (CDmElement* keys = GetEntityKeys(node, {entityClass}); keys && HasText(*keys, source))
            AddKey(*keys, added, GetText(*keys, source));
}

// --- Files and other single keys ------------------------------------------------------------------------

static void ChangeExtension(CDmElement* keys, const char* key, const char* extension) {
    // Accepts null keys, so callers can hand over the result of GetEntityKeys unchecked.
    // "skies/dusk.abc" with "kmat" becomes "skies/dusk.kmat", and an empty key stays empty.
    if (keys && HasText(*keys, key)) keys->SetValue(key, SetExtension(GetText(*keys, key), extension).c_str());
}

void UpdateSkyMaterial(CDmElement& node) { ChangeExtension(GetEntityKeys(node, {"env_sky"}), "skyname", "kmat"); }

void UpdateSnapshotFile(CDmElement& node) {
    ChangeExtension(GetEntityKeys(node, {"info_particle_system"}), "snapshot_file", "ksnap");
}

void UpdateSpawnFlagsAndGrid(CDmElement& element) {
    // Not the key "spawnflags", which stays.
    if (CDmElement* keys = GetEntityKeys(element); keys && HasText(*keys, "spawnFlags"))
        keys->RemoveAttribute("spawnFlags");
    // Only a whole number is converted; a spacing that is a Float already is left as it is.
    if (CDmAttribute* spacing = element.GetAttribute("gridspacing");
        IsType(&element, "CMapRootElement") && spacing && spacing->GetType() == DmAttributeType_t::Int)
        spacing->ChangeType(DmAttributeType_t::Float);
}

void RenameBoxExtents(CDmElement& node) {
    CDmElement* keys = GetEntityKeys(node, {"env_cubemap_box"});
    if (!keys) return;
    RenameKey(*keys, "boxproject_mins", "box_mins");
    RenameKey(*keys, "boxproject_maxs", "box_maxs");
}

void NormalizeLowQualityKey(CDmElement& node) {
    constexpr const char* kKey = "disableinlowquality";
    CDmElement* keys = GetEntityKeys(node);
    // Null keys also end up as empty text, so the return below covers them and the keys can be
    // used after it.
    const std::string_view text = keys ? GetText(*keys, kKey) : "";
    if (text.empty() || text == "0" || text == "1") return;
    // "true" and numbers other than zero give "1", the rest "0": "2" becomes "1".
    SetFormatted(*keys, kKey, "%d", IsOneOf(text, {"true"}) || K_atoi(text) != 0);
}

// --- Spawn flags ----------------------------------------------------------------------------------------

// Each of the flags switches the key on.
struct FlagKey {
    uint32_t flags;
    const char* key;
};
static constexpr const char* kMotionKey = "enablemotionongravitygrab";
static constexpr const char* kUseOutputKey = "enableuseoutput";
static constexpr const char* kNoGrabKey = "cannotgravitygrab";
static constexpr const char* kNoPuntKey = "cannotgravitypunt";
static constexpr const char* kNoMultipleKey = "disablemultiplegravitygrab";
static constexpr const char* kAnyMassKey = "gravitygrabignoremassandsize";
static constexpr const char* kPriorityKey = "gravity_grab_priority";
// The priority needs two flags because it has three states: the low flag stands for the key value
// 0, the high flag for 2, and neither for no special priority.
static constexpr uint32_t kLowPriority = 1 << 23, kHighPriority = 1 << 24;

static constexpr std::initializer_list<const char*> kPhysicsProps = {
    "attached_prop_physics", "item_item_crate", "prop_physics", "prop_physics_override", "prop_physics_respawnable"};

// Unsigned for the work on bits. SetFlags writes the number back as signed, so a set top bit
// appears as a negative number.
static uint32_t GetFlags(const CDmElement& keys) { return uint32_t(K_atoi(GetText(keys, "spawnflags"))); }
static void SetFlags(CDmElement& keys, uint32_t flags) { SetFormatted(keys, "spawnflags", "%d", int32_t(flags)); }

// Sets the keys but leaves "spawnflags" alone; the caller must store the returned rest. With the
// rows for props, 322 is 256 + 64 + 2: the first two switch on enableuseoutput and
// enablemotionongravitygrab, and 2 is returned. Flags that are not set write no key.
static uint32_t TurnFlagsIntoKeys(CDmElement& keys, std::span<const FlagKey> rows) {
    const uint32_t flags = GetFlags(keys);
    uint32_t rest = flags;
    for (const FlagKey& row : rows) {
        if (flags & row.flags) keys.SetValue(row.key, "1");
        rest &= ~row.flags;
    }
    return rest;
}

void TurnPhysicsBoxFlagsIntoKeys(CDmElement& node) {
    // The same keys sit at other bits than for props, which is why there are two tables: 1 << 18
    // forbids grabbing here, but multiple grabs there.
    static constexpr FlagKey kFlags[] = {
        {1 << 18 | 1 << 21, kNoGrabKey},
        {1 << 17, kMotionKey},
        {1 << 22, kNoPuntKey},
        {1 << 19, kUseOutputKey},
    };
    CDmElement* keys = GetEntityKeys(node, {"func_physbox"});
    if (keys && HasText(*keys, "spawnflags")) SetFlags(*keys, TurnFlagsIntoKeys(*keys, kFlags));
}

void TurnPhysicsPropFlagsIntoKeys(CDmElement& node) {
    static constexpr FlagKey kFlags[] = {
        {1 << 6 | 1 << 25, kMotionKey},
        {1 << 8, kUseOutputKey},
        {1 << 9, kNoGrabKey},
        {1 << 18, kNoMultipleKey},
        {1 << 20, kAnyMassKey},
    };
    CDmElement* keys = GetEntityKeys(node, kPhysicsProps);
    if (!keys || !HasText(*keys, "spawnflags")) return;
    // The priority flags are not in the table, as they share one key with different values. They
    // are still in the rest here and are masked out when it is stored.
    const uint32_t flags = TurnFlagsIntoKeys(*keys, kFlags);
    // The high flag wins when both are set. With neither, the key is not written.
    if (flags & (kLowPriority | kHighPriority)) keys->SetValue(kPriorityKey, flags & kHighPriority ? "2" : "0");
    SetFlags(*keys, flags & ~(kLowPriority | kHighPriority));
}

// Only props read the keys. For other entities a key switches its flag on whatever its value.
void TurnOtherKeysIntoFlags(CDmElement& node) {
    // One bit per key, since this table is used to write flags. A func_physbox does not count as a
    // prop, so if this runs after TurnPhysicsBoxFlagsIntoKeys, its keys become flags again at
    // these bits: 1 << 17 comes back as 1 << 6.
    static constexpr FlagKey kFlags[] = {
        {1 << 6, kMotionKey},
        {1 << 8, kUseOutputKey},
        {1 << 9, kNoGrabKey},
        {1 << 18, kNoMultipleKey},
        {1 << 20, kAnyMassKey},
    };
    CDmElement* keys = GetEntityKeys(node);
    // An entity without text in "spawnflags" keeps its keys.
    if (!keys || IsClass(*keys, kPhysicsProps) || !HasText(*keys, "spawnflags")) return;
    uint32_t flags = GetFlags(*keys);
    for (const FlagKey& row : kFlags) {
        if (keys->HasAttribute(row.key)) flags |= row.flags;
        keys->RemoveAttribute(row.key);
    }
    if (keys->HasAttribute(kPriorityKey)) {
        const int priority = K_atoi(GetText(*keys, kPriorityKey));
        // 2 and 0 have a flag each; other numbers set neither, and the key is removed all the
        // same.
        flags |= priority == 2 ? kHighPriority : priority == 0 ? kLowPriority : 0;
        keys->RemoveAttribute(kPriorityKey);
    }
    SetFlags(*keys, flags);
}

// --- Paths, cables and trajectories ---------------------------------------------------------------------

struct KeySource {
    // The key to write, the node's attribute to read, and the type of that attribute.
    const char *key, *attribute;
    DmAttributeType_t type;
};

// Types other than String, Float and Int are read as a Vector, so a table must not list any that
// is not one.
static void CopyIntoKeys(const CDmElement& node, CDmElement& keys, std::span<const KeySource> rows) {
    for (const auto& [key, attribute, type] : rows) {
        if (type == DmAttributeType_t::String) {
            keys.SetValue(key, GetText(node, attribute));
        } else if (type == DmAttributeType_t::Float) {
            SetFormatted(keys, key, "%f", node.GetValue<float>(attribute));
        } else if (type == DmAttributeType_t::Int) {
            SetFormatted(keys, key, "%i", node.GetValue<int32_t>(attribute));
        } else {
            const Vector vector = node.GetValue<Vector>(attribute);
            SetFormatted(keys, key, "%f %f %f", vector.x, vector.y, vector.z);
        }
    }
}

static CDmElement& GetOrCreateKeys(CDmElement& node) {
    if (CDmElement* keys = GetKeys(node)) return *keys;
    CDmElement* keys = CreateElement(node, "EditGameClassProps", "EditGameClassProps"); // nodes take no other type
    // The link is what lets GetKeys find the element from now on.
    node.SetValue("entity_properties", keys->GetHandle());
    return *keys;
}

static void TurnPathNodeIntoEntity(CDmElement& node) {
    static constexpr KeySource kAppearance[] = {{"radius_scale", "radiusScale", DmAttributeType_t::Float}};
    static constexpr KeySource kPin[] = {{"pin_enabled", "pinEnabled", DmAttributeType_t::Int}};
    CDmElement& keys = GetOrCreateKeys(node);
    const std::vector<CDmElement*> parents = GetReferrers(node, "children");
    // Without a parent the kind of path is unknown, so the node gets its keys but no class.
    // Otherwise the first element that lists the node among its children counts as the parent.
    if (parents.empty()) return;
    const CDmElement& parent = *parents[0];
    const CDmElement* parentKeys = GetKeys(parent);
    const std::string_view parentClass = parentKeys ? GetText(*parentKeys, "classname") : "";
    const bool isCable = IsType(&parent, "CMapCable");
    const bool isRope = IsType(&parent, "CMapPath") && IsOneOf(parentClass, {"path_particle_rope"});
    // A path that has no class yet is treated as path_generic, the class that TurnPathIntoEntity
    // would give it. The result is thus the same whether the path or its node is visited first.
    if (IsType(&parent, "CMapPath") && (parentClass.empty() || IsOneOf(parentClass, {"path_generic"})))
        keys.SetValue("classname", "path_node_generic");
    // Nodes of other paths keep the class that they have; what follows applies to cables and
    // ropes.
    if (!isCable && !isRope) return;
    keys.SetValue("classname", isCable ? "path_node_cable" : "path_node_particle_rope");
    const Color tint = node.GetValue<Color>("tintColor");
    SetFormatted(keys, "color_tint", "%i %i %i", tint.r, tint.g, tint.b);
    CopyIntoKeys(node, keys, kAppearance);
    if (isRope) CopyIntoKeys(node, keys, kPin);
}

void TurnPathIntoEntity(CDmElement& node) {
    using enum DmAttributeType_t;
    static constexpr KeySource kTrajectory[] = {
        {"model_path", "modelPath", String},
        {"final_time", "finalTime", Float},
        {"time_steps", "numTimeSteps", Int},
        {"min_thrust", "minThrust", Float},
        {"max_thrust", "maxThrust", Float},
        {"specific_impulse", "specificImpulse", Int},
        {"initial_mass", "initialMass", Int},
        {"gravity", "gravity", Vector3},
    };
    static constexpr KeySource kTrajectoryNode[] = {
        {"auto_time", "autoTime", Int},
        {"time", "time", Float},
        {"position_tolerance", "posTolerance", Float},
        {"constrain_velocity", "constrainVelocity", Int},
        {"velocity_tolerance", "velTolerance", Float},
        {"velocity", "velocity", Vector3},
    };
    // Changes the type of the node and overwrites its class, then copies the attributes of the
    // trajectory into keys. The attributes on the node stay where they are.
    const auto turnTrajectory = [&](const char* type, const char* entityClass, std::span<const KeySource> rows) {
        node.SetType(type);
        CDmElement& keys = GetOrCreateKeys(node);
        keys.SetValue("classname", entityClass);
        CopyIntoKeys(node, keys, rows);
    };
    if (IsType(&node, "CMapPath", "CMapCable")) {
        CDmElement& keys = GetOrCreateKeys(node);
        const char* entityClass = IsType(&node, "CMapPath") ? "path_generic" : "cable_static";
        // A class that was set before is kept, so a path_particle_rope remains one and its nodes
        // can be recognized as those of a rope.
        if (!HasText(keys, "classname")) keys.SetValue("classname", entityClass);
    } else if (IsType(&node, "CTrajectoryPath")) {
        turnTrajectory("CMapPath", "path_trajectory", kTrajectory);
    } else if (IsType(&node, "CTrajectoryPathNode")) {
        // The new type is not looked at again in this call, so a trajectory node does not also
        // pass through TurnPathNodeIntoEntity here.
        turnTrajectory("CMapPathNode", "path_node_trajectory", kTrajectoryNode);
    } else if (IsType(&node, "CMapPathNode")) {
        TurnPathNodeIntoEntity(node);
    }
}
