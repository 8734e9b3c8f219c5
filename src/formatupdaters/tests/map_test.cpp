/*
 * Runs the update steps for maps one at a time on small documents and compares the whole tree
 * afterwards. A case names the version its step begins with, and ExpectMapUpdate turns that into
 * an index into g_MapSteps. Because the steps run alone, a case must already have the form that
 * the earlier steps leave behind. Entity builds the entities for the cases about keys.
 * WeldPositions is checked on its own against a plain search, and the last test sends one map
 * through all steps in order.
 */
#include "documents.h"
#include "formatupdaters/steps.h"
#include "formatupdaters/welding.h"

#include <random>

// By the version that the step begins with.
static void ExpectMapUpdate(int version, const std::string& before, const std::string& after) {
    SCOPED_TRACE(version);
    // The list starts with the step from version 1, so version 1 is at index 0; a version of 0
    // would read before the list.
    ExpectUpdate(g_MapSteps[version - 1], before, after);
}

// Besides the change itself, many cases hold something that must stay as it is: an attribute the
// step doesn't follow, an index out of range, a value that marks "not set". Those parts matter as
// much as the changed ones when a step is edited.
TEST(MapUpdates, NodesAndMeshesTakeTheirNewForm) {
    // Version 3 welds positions: 0.01 apart is 0.0001 squared, below the limit of 0.001, so
    // indices 0, 1, 2 become 0, 0, 1, and 9, which points at nothing, stays. Version 4 drops nodes
    // that only the list refers to, together with the flag at the same index. Version 16 turns
    // linear colours into sRGB and cuts off the fraction: 128 gives about 187.8 and is stored as
    // 187; alpha stays. Version 17 keeps the low byte, so 257 becomes 1. In version 22 a type
    // without a matching subtype must not read past the shorter array.
    static constexpr UpdateCase kCases[] = {
        {2,
         R"(CMapRootElement {a mapclass {} children element_array [MapClass {}] x element_array [MapClass {}]})",
         R"(CMapRootElement {a MapNode {} children element_array [MapNode {}] x element_array [MapClass {}]})"},
        {3,
         R"(
            DmeMesh {
                baseStates element_array [
                    V {
                        name string Bind position$0 vector3_array ["0 0 0", "0.01 0 0", "1 0 0"]
                        position$0Indices int_array [0, 1, 2, 9]
                    }
                ]
            })",
         R"(
            DmeMesh {
                baseStates element_array [
                    V {
                        name string Bind position$0 vector3_array ["0 0 0", "1 0 0"]
                        position$0Indices int_array [0, 0, 1, 9]
                    }
                ]
            })"},
        {4,
         R"(
            CVisibilityMgr {nodes element_array [A {}, element #1] hiddenFlags int_array [1, 2] b element #1}
            B {id elementid #1})",
         R"(
            CVisibilityMgr {nodes element_array [element #1] hiddenFlags int_array [2] b element #1}
            B {id elementid #1})"},
        {5,
         R"(CMapSolid {mesh CTolmerMesh {dmemesh M {baseStates element_array [V {flipVCoordinates bool 1}]}}})",
         R"(CMapMesh {dmemesh M {baseStates element_array [V {flipVCoordinates bool 0}]}})"},
        {6,
         R"(
            CMapRootElement {
                world CMapWorld {children element_array [CMapSelectionSet {}, A {}, CMapSelectionSet {x int 1}]}
            })",
         R"(
            CMapRootElement {
                world CMapWorld {children element_array [A {}]}
                rootSelectionSet CMapSelectionSet {
                    name string RootSelectionSet
                    children element_array [CMapSelectionSet {}, CMapSelectionSet {x int 1}]
                }
            })"},
        {7,
         R"(CDmePolygonMeshDataStream {semanticName string VertexPaintBlendParams data vector4_array ["1 2 3 4"]})",
         R"(CDmePolygonMeshDataStream {semanticName string VertexPaintBlendParams data vector4_array ["2 3 4 0"]})"},
        {8,
         R"(
            CMapGroup {
                name string unnamed mapNodeName string x id int 3 a EditGameClassProps {name string door}
                b EditGameClassProps {name string unnamed}
            })",
         R"(
            CMapGroup {
                nodeID int 3 a EditGameClassProps {targetname string door}
                b EditGameClassProps {name string unnamed}
            })"},
        {9,
         R"(
            CMapPrefab {
                variableOverrideKeys string_array [color, ""]
                entity_properties P {connections element_array [C {}] color string red targetname string door}
            })",
         R"(
            CMapPrefab {
                connectionsData element_array [C {}] variableOverrideNames string_array [color]
                variableOverrideValues string_array [red] targetName string door
            })"},
        {14,
         R"(CDmeTrelTileGrid {cellsNodeID int_array [7, 8]})",
         R"(CDmeTrelTileGrid {cellConfiguration int_array [2, 7, -1, 2, 8, -1]})"},
        {15,
         R"(CMapGroupProxy {targetGroup A {nodeID int 5 b CMapTileProxy {}}})",
         R"(CMapGroupProxy {targetGroupNodeID int 5})"},
        {16,
         R"(
            CDmeTrelTileGrid {
                name string BaseLayer blendColor color_array ["0 128 255 9"]
                a CDmePolygonMeshDataStream {
                    semanticName string vertexpainttintcolor data vector4_array ["0 -1 0.0031308 2"]
                }
            })",
         R"(
            CDmeTrelTileGrid {
                name string defaultLayer blendColor color_array ["0 187 254 9"]
                a CDmePolygonMeshDataStream {
                    semanticName string vertexpainttintcolor data vector4_array ["0 0 0.0404499359 2"]
                }
            })"},
        {17,
         R"(CDmeTrelTileGrid {blendTransition int_array [3, 257] blendMaxPathOpacity int 1})",
         R"(CDmeTrelTileGrid {blendTransitionAndPath color_array ["3 255 0 0", "1 255 0 0"]})"},
        {20,
         R"(
            R {visbility V {nodes element_array [element #1, A {}] hiddenFlags int_array [1, 2]} b element #1}
            CMapProxyInstance {id elementid #1 back A {}})",
         R"(R {visbility V {nodes element_array [A {}] hiddenFlags int_array [2]}})"},
        {22,
         R"(CMapVariableSet {variableTypes int_array [31, 31, 4, 45] variableSubTypes int_array [1952542059, 5, 0]})",
         R"(CMapVariableSet {variableTypeNames string_array [resource:material, resource, integer, ""]})"},
        {25,
         R"(CMapEntity {connectionsData element_array [C {targetType int 1}]})",
         R"(CMapEntity {connectionsData element_array [C {targetType int 7}]})"},
        {27,
         R"(R {a CMapTrelTileGrid {} b CMapWorld {backgroundMap bool 1 disallowOverride bool 1}})",
         R"(R {a CMapTrelTileGrid {compileAsOverride bool 0} b CMapWorld {mapUsageType string background}})"},
        {28,
         R"(CMapMesh {physicsSimplificationError float 4 a CMapMesh {physicsSimplificationError float -1}})",
         R"(
            CMapMesh {
                physicsSimplificationError float 2 a CMapMesh {physicsSimplificationError float -1}
                physicsSimplificationOverride bool 1
            })"},
        {30,
         R"(CMapMesh {disableShadows bool 1 a CMapTileMesh {disableShadows2 int 2}})",
         R"(CMapMesh {disableShadows int 1 a CMapTileMesh {disableShadows int 2}})"},
    };
    ExpectUpdates(g_MapSteps, kCases);
}

// An entity with keys in the form "key=value|…".
static std::string Entity(const std::string& keys) {
    std::string text = "CMapEntity { entity_properties EditGameClassProps { ";
    // Each part needs a "=". Only the first one splits, so a value may hold further ones, but
    // neither "|" nor a quote.
    for (const std::string& key : K_SplitString(keys, "|")) {
        const size_t middle = key.find('=');
        text += key.substr(0, middle) + " string \"" + key.substr(middle + 1) + "\" ";
    }
    return text + "} }";
}

// Flags are tested with sums of bits, so that the bits which move and the bit which stays show up
// in one number.
TEST(MapUpdates, KeysOfEntitiesAreRewritten) {
    // Version 10 takes the fourth number of bouncescale, 128 / 255 = 0.501961, and limits 1.5 to
    // 1.0. Version 12 uses a brightness of 1 if _light has no fourth number. Version 31 splits
    // 4456449 = 4194304 + 262144 + 1: the two high bits become keys and 1 stays. Version 32 does
    // the same with 8388673 = 8388608 + 64 + 1. Version 33 goes the other way and folds two keys
    // into 16777216 + 512, but leaves prop_physics alone. In version 34 only a true value in
    // either case gives 1 here; "yes" gives 0.
    static constexpr UpdateCase kCases[] = {
        {10, "classname=Light|bouncescale=0 0 0 128", "classname=light_omni|bouncescale=0.501961"},
        {10, "classname=light_sun|bouncescale=1.5", "classname=light_directional|bouncescale=1.0"},
        {11, "classname=env_sky|skyname=a/b.tga", "classname=env_sky|skyname=a/b.kmat"},
        {12,
         "classname=light_spot|_light=255 128 0",
         "classname=light_spot|_light=255 128 0|color=255 128 0|brightness=1.000000"},
        {13, "spawnFlags=1|spawnflags=2", "spawnflags=2"},
        {19, "classname=env_cubemap_box|boxproject_mins=1 2 3", "classname=env_cubemap_box|box_mins=1 2 3"},
        {24,
         "classname=info_particle_system|snapshot_file=a.txt",
         "classname=info_particle_system|snapshot_file=a.ksnap"},
        {26,
         "classname=ent_trel_lightinfo|shadow_color_day=1|shadow_color_night=2|shadow_secondary_color_night=3",
         "classname=ent_trel_lightinfo|shadow_color_day=1|shadow_color_night=2|shadow_secondary_color_night=3|shadow_"
         "secondary_color_day=1"},
        {31,
         "classname=func_physbox|spawnflags=4456449",
         "classname=func_physbox|spawnflags=1|cannotgravitygrab=1|cannotgravitypunt=1"},
        {32,
         "classname=prop_physics|spawnflags=8388673",
         "classname=prop_physics|spawnflags=1|enablemotionongravitygrab=1|gravity_grab_priority=0"},
        {33, "cannotgravitygrab=0|gravity_grab_priority=2|spawnflags=0", "spawnflags=16777728"},
        {33,
         "classname=prop_physics|cannotgravitygrab=0|spawnflags=0",
         "classname=prop_physics|cannotgravitygrab=0|spawnflags=0"},
        {34, "disableinlowquality=TRUE", "disableinlowquality=1"},
        {34, "disableinlowquality=yes", "disableinlowquality=0"},
    };
    // Both sides are built by Entity, so the expected keys must be listed in the order in which
    // the step leaves them.
    for (const auto& [version, before, after] : kCases) ExpectMapUpdate(version, Entity(before), Entity(after));
}

TEST(MapUpdates, LightsOfTheWorldAreMerged) {
    // The steps for lights look for entities among the children of the world, so the cases need
    // this frame around them.
    const auto world = [](const std::string& children) {
        return "R { world CMapWorld { children element_array [ " + children + " ] } }";
    };
    const std::string sky = "classname=light_sky|color=1 2 3|intensity=4";
    // The sky's colour and intensity arrive in the sun under new names. lower_hemisphere_is_black
    // is empty because the sky entity here has no such key, yet the key is still added.
    const std::string skyKeys = "|skycolor=1 2 3|skyintensity=4|lower_hemisphere_is_black=";
    const std::string sun = "classname=light_environment|color=9 9 9";
    // The directional light becomes the light_environment and takes over the sky's values; the sky
    // entity itself stays in the map unchanged.
    ExpectMapUpdate(21,
                    world(Entity("classname=light_directional|color=9 9 9") + ", " + Entity(sky)),
                    world(Entity(sun + skyKeys) + ", " + Entity(sky)));
    // A sky without a sun keeps its colour.
    ExpectMapUpdate(
        21, world(Entity(sky)), world(Entity("classname=light_environment|color=0 0 0|intensity=4" + skyKeys)));

    const std::string info = "classname=ent_trel_lightinfo|specular_direction_day=1 1 1";
    const std::string global = ", " + Entity("classname=env_global_light|specularangles=5 6 7");
    // The night direction is copied from the angles of the global light, which stays in the map as
    // it was.
    ExpectMapUpdate(18, world(Entity(info) + global), world(Entity(info + "|specular_direction_night=5 6 7") + global));
    // Without a global light the step falls back on a fixed direction rather than leaving the key
    // out.
    ExpectMapUpdate(18, world(Entity(info)), world(Entity(info + "|specular_direction_night=64 283 0")));
}

// The entity's keys are ints here, not strings as Entity would make them, so the cases are written
// out by hand.
TEST(MapUpdates, FogLightingFollowsTheNode) {
    // Both cases have the same two flags on the node; only the entity's keys differ.
    const auto light = [](const std::string& keys) {
        return "CMapEntity { volumefogenabled bool 1 castshadows bool 1 entity_properties P { " + keys + " } }";
    };
    // The old key is replaced by fog_lighting and doesn't stay beside it.
    ExpectMapUpdate(23,
                    light("classname string light_spot volumefogenabled int 1"),
                    light("classname string light_spot fog_lighting int 1"));
    // An existing fog_lighting isn't trusted: it goes from 1 to 0 although both flags on the node
    // are on.
    ExpectMapUpdate(23,
                    light("classname string light_omni fog_lighting int 1"),
                    light("classname string light_omni fog_lighting int 0"));
}

TEST(MapUpdates, PathsBecomeEntities) {
    // The class of the path decides the class of its nodes. Normally it follows from the element's
    // type, but in the last case the path already has a classname, so its properties stay
    // untouched and the nodes become path_node_particle_rope. Values are copied into the
    // properties as text and also stay on the node: a radiusScale of 2 gives "2.000000", and the
    // tint "1 2 3 4" loses its alpha. An attribute that is missing is written as zero or as empty
    // text. A CTrajectoryPath and its nodes also take the general types CMapPath and CMapPathNode.
    static constexpr UpdateCase kCases[] = {
        {29,
         R"(CMapCable {children element_array [CMapPathNode {radiusScale float 2 tintColor color "1 2 3 4"}]})",
         R"(
            CMapCable {
                children element_array [
                    CMapPathNode {
                        radiusScale float 2 tintColor color "1 2 3 4"
                        entity_properties EditGameClassProps {
                            name string EditGameClassProps classname string path_node_cable
                            color_tint string "1 2 3" radius_scale string 2.000000
                        }
                    }
                ]
                entity_properties EditGameClassProps {name string EditGameClassProps classname string cable_static}
            })"},
        {29,
         R"(CTrajectoryPath {finalTime float 1.5 children element_array [CTrajectoryPathNode {autoTime bool 1}]})",
         R"(
            CMapPath {
                finalTime float 1.5
                children element_array [
                    CMapPathNode {
                        autoTime bool 1
                        entity_properties EditGameClassProps {
                            name string EditGameClassProps classname string path_node_trajectory
                            auto_time string 1 time string 0.000000 position_tolerance string 0.000000
                            constrain_velocity string 0 velocity_tolerance string 0.000000
                            velocity string "0.000000 0.000000 0.000000"
                        }
                    }
                ]
                entity_properties EditGameClassProps {
                    name string EditGameClassProps classname string path_trajectory model_path string ""
                    final_time string 1.500000 time_steps string 0 min_thrust string 0.000000
                    max_thrust string 0.000000 specific_impulse string 0 initial_mass string 0
                    gravity string "0.000000 0.000000 0.000000"
                }
            })"},
        {29,
         R"(CMapPath {children element_array [CMapPathNode {}]})",
         R"(
            CMapPath {
                children element_array [
                    CMapPathNode {
                        entity_properties EditGameClassProps {
                            name string EditGameClassProps classname string path_node_generic
                        }
                    }
                ]
                entity_properties EditGameClassProps {name string EditGameClassProps classname string path_generic}
            })"},
        {29,
         R"(
            CMapPath {
                entity_properties P {classname string path_particle_rope} children element_array [CMapPathNode {}]
            })",
         R"(
            CMapPath {
                entity_properties P {classname string path_particle_rope}
                children element_array [
                    CMapPathNode {
                        entity_properties EditGameClassProps {
                            name string EditGameClassProps classname string path_node_particle_rope
                            color_tint string "0 0 0" radius_scale string 0.000000 pin_enabled string 0
                        }
                    }
                ]
            })"},
    };
    ExpectUpdates(g_MapSteps, kCases);
}

// The expected result comes from comparing each position with all those kept so far, which is slow
// but simple enough to be believed.
TEST(MapUpdates, WeldingFindsTheEarliestPositionThatIsCloseEnough) {
    // The standard fixes the numbers mt19937 gives for a seed, and the remainder is used instead
    // of a distribution, whose results may differ between libraries. So the same positions are
    // tested everywhere.
    std::mt19937 random(1);
    std::vector<Vector> positions;
    for (int i = 0; i < 3000; ++i) {
        // Coordinates run from -0.25 to 0.2495. Two positions weld below a distance of about
        // 0.032, so 3000 of them in this small cube give many that have several kept neighbours,
        // and they lie on both sides of zero.
        const auto coordinate = [&] { return float(random() % 1000) * 0.0005f - 0.25f; };
        positions.push_back({coordinate(), coordinate(), coordinate()});
    }
    // Every comparison with NAN is false, so this position must be kept on its own and no later
    // one may join it.
    positions[7].x = NAN;
    const MergedPositions welded = WeldPositions(positions);
    std::vector<Vector> kept;
    for (size_t i = 0; i < positions.size(); ++i) {
        // The limit applies to the squared distance and is exclusive.
        const auto isClose = [&](const Vector& other) { return (positions[i] - other).LengthSqr() < 0.001f; };
        // If none is close, the search ends at the size of the list, which is just the index the
        // position gets when it is added below. Only kept positions are compared, so closeness
        // isn't passed on: of 0, 0.03 and 0.06 on one axis the second joins the first, but the
        // third is 0.0036 from the first when squared and is kept.
        const size_t expected = std::ranges::find_if(kept, isClose) - kept.begin();
        // A single wrong index would shift those that follow, so the test stops at the first one.
        ASSERT_EQ(welded.newIndices[i], int(expected)) << i;
        if (expected == kept.size()) kept.push_back(positions[i]);
    }
    // Catches positions that were kept although no index refers to them.
    EXPECT_EQ(welded.positions.size(), kept.size());
}

TEST(MapUpdates, AMapOfTheFirstVersionReachesTheCurrentOne) {
    // The light passes through several steps that rely on each other: light_sun becomes
    // light_directional in version 10 and only then light_environment in version 21, and its name
    // becomes targetname in version 8. The fourth number of _light gives the brightness, 255 / 255
    // = 1. The parent points back to the world, so the steps also meet a circle.
    const Document document(
        R"(
            CMapRootElement {gridspacing int 16 world element #1}
            CMapWorld {
                id elementid #1 backgroundMap bool 0
                children element_array [
                    CMapEntity {
                        parent element #1
                        entity_properties EditGameClassProps {
                            name string sun classname string light_sun _light string "1 2 3 255"
                        }
                    }
                ]
            })");
    // The order matters, as each step expects the form the one before it leaves; going on after a
    // failed step would only give misleading differences.
    for (const DmUpdateStep_t step : g_MapSteps) ASSERT_TRUE(step(document.Root()));
    // The selection set is added even though the map had none, and backgroundMap 0 turns into the
    // usage type "standard". No sky keys appear on the light because the map has no light_sky.
    EXPECT_EQ(document.Text(), Normalized(R"(
            CMapRootElement {
                gridspacing float 16 world element #1
                rootSelectionSet CMapSelectionSet {name string RootSelectionSet children element_array []}
            }
            CMapWorld {
                id elementid #1
                children element_array [
                    CMapEntity {
                        parent element #1
                        entity_properties EditGameClassProps {
                            classname string light_environment _light string "1 2 3 255" targetname string sun
                            color string "1 2 3" brightness string 1.000000
                        }
                    }
                ]
                mapUsageType string standard
            })"));
}
