/*
 * Checks how elements of movies, sessions and models take a newer form: times, joints, vertex
 * names, particle systems, lights and axis systems. Cases made of a number, a text before and a
 * text after go to ExpectUpdates with the step table they belong to. The same number stands for
 * different work in different tables, such as 20 for animation data in g_MovieSteps and for light
 * colours in g_SessionSteps. The last test also calls steps by index to check that they report
 * failure.
 */
#include "documents.h"
#include "formatupdaters/steps.h"

TEST(MovieUpdates, ElementsTakeTheirNewForm) {
    // Ints count ten-thousandths of a second and floats count seconds, so 15000 and 1.5 both
    // become 1.5000, and 0.00005, half a unit, rounds up to 0.0001. The string offset is renamed
    // but keeps its value, since it isn't a number. Under 7, joints are found through their
    // transforms: #1 leads to the joint in children, and the T without a joint is dropped.
    static constexpr UpdateCase kCases[] = {
        {1,
         R"(
            DmeTimeFrame {
                startTime int 15000 durationTime float 1.5 offsetTime string x
                a DmeFloatCurveInfo {rightEdgeTime int 7} b DmeFilmClip {lights int 1 fadeIn float 0.00005}
            })",
         R"(
            DmeTimeFrame {
                start time 1.5000 duration time 1.5000 offset string x
                a DmeFloatCurveInfo {rightEdgeTime time 0.0007} b DmeFilmClip {fadeIn time 0.0001}
            })"},
        {3,
         R"(DmeFloatLogLayer {times int_array [0, 100]})",
         R"(DmeFloatLogLayer {times time_array [0.0000, 0.0100]})"},
        {7,
         R"(
            DmeModel {
                jointTransforms element_array [element #1, T {}]
                children element_array [DmeJoint {transform element #1}]
            }
            T {id elementid #1})",
         R"(
            DmeModel {children element_array [element #a] jointList element_array [element #a]}
            DmeJoint {id elementid #a transform T {}})"},
        {14,
         R"(DmeDag {parentConstraint int 1 a DmeRigIKConstraintOperator {embeddedTarget int 1}})",
         R"(DmeDag {a DmeRigIKConstraintOperator {}})"},
        {15,
         R"(
            DmeVertexData {
                Positions int 1 jointIndices int 2 jointIndicesIndices int 3 other int 4
                vertexFormat string_array [positions, jointWeightsIndices, weightweight$0]
            })",
         R"(
            DmeVertexData {
                position$0 int 1 blendindices$0 int 2 blendindices$0Indices int 3 other int 4
                vertexFormat string_array [position$0, blendweights$0Indices, weightweight$0]
            })"},
        {17,
         R"(
            DmeAnimationSet {
                presetGroups element_array [
                    P {name string procedural}, P {presets element_array [DmePreset {procedural int 1}]}
                ]
            })",
         R"(DmeAnimationSet {presetGroups element_array [P {presets element_array [DmePreset {}]}]})"},
        {20,
         R"(
            DmElement {
                skeleton DmeModel {}
                animationList DmeAnimationList {
                    animations element_array [DmeChannelsClip {frameRate int 24 timeFrame T {duration time 2.5}}]
                }
            })",
         R"(
            $prefix_element$ {anim_frameRate float 24 anim_duration time 2.5000}
            DmElement {
                skeleton DmeModel {}
                animationList DmeAnimationList {
                    animations element_array [
                        DmeChannelsClip {frameRate int 24 timeFrame T {duration time 2.5000}}
                    ]
                }
            })"},
    };
    // Vertex names are matched without regard to case, and a trailing Indices is carried over:
    // jointIndicesIndices gives blendindices$0Indices. The name weightweight$0 isn't one to
    // replace and stays as it is. Number 20 copies the frame rate, as a float, and the duration
    // into the prefix element and leaves the clip's own values in place.
    ExpectUpdates(g_MovieSteps, kCases);
}

TEST(MovieUpdates, ParticleSystemsAreSwitchedByChannels) {
    // The log takes simulationTime from 0 to 5 over 10 seconds, so the end time 5 is reached at 10
    // and the emission stop 2.5 at 5. The new channels have their keys at those log times, not at
    // the system's own times. A switch takes two keys one unit apart, such as 1 at 4.9999 and 0 at
    // 5.0000, so that the change falls between neighbouring times.
    static constexpr UpdateCase kCases[] = {
        {19,
         R"(
            DmeFilmClip {
                scene DmeDag {children element_array [element #1]}
                track DmeChannelsClip {
                    timeFrame T {scale float 0.5}
                    channels element_array [
                        DmeChannel {
                            toElement element #1 toAttribute string simulationTime
                            log L {layers element_array [Y {times time_array [0, 10] values float_array [0, 5]}]}
                        }
                    ]
                }
            }
            DmeGameParticleSystem {
                id elementid #1 startTime time 0 endTime time 5 emissionStopTime time 2.5 simulationTime time 0
            })",
         R"(
            DmeFilmClip {
                scene DmeDag {children element_array [element #1]}
                track DmeChannelsClip {
                    timeFrame T {scale float 0.5}
                    channels element_array [
                        DmeChannel {
                            name string "simulating channel"
                            log DmeBoolLog {
                                name string "bool log"
                                layers element_array [
                                    DmeBoolLogLayer {
                                        name string "bool log" times time_array [-0.0001, 0.0000, 9.9999, 10.0000]
                                        values bool_array [0, 1, 1, 0]
                                    }
                                ]
                            }
                            mode int 3 toElement element #1 fromElement element #1 toAttribute string simulating
                            fromAttribute string simulating
                        },
                        DmeChannel {
                            name string "emitting channel"
                            log DmeBoolLog {
                                name string "bool log"
                                layers element_array [
                                    DmeBoolLogLayer {
                                        name string "bool log" times time_array [-0.0001, 0.0000, 4.9999, 5.0000]
                                        values bool_array [0, 1, 1, 0]
                                    }
                                ]
                            }
                            mode int 3 toElement element #1 fromElement element #1 toAttribute string emitting
                            fromAttribute string emitting
                        }
                    ]
                }
            }
            DmeGameParticleSystem {
                id elementid #1 simulating bool 0 emitting bool 0 simulationTimeScale float 0.5
            })"},
        {19,
         R"(DmeFilmClip {scene DmeGameParticleSystem {startTime time 0}})",
         R"(
            DmeFilmClip {
                scene DmeGameParticleSystem {simulating bool 0 emitting bool 0 simulationTimeScale float 1}
            })"},
    };
    // Without a channel that drives simulationTime there is nothing to derive switches from, so
    // the second system has both flags at 0 and a time scale of 1.
    ExpectUpdates(g_SessionSteps, kCases);
}

TEST(MovieUpdates, LightsAreMovedByTheirTransform) {
    // The light's position is local to its transform, which turns by 180 degrees about z: 1 2 3
    // becomes -1 -2 3, and adding 10 0 0 gives 9 -2 3. The keys of the channel need the same
    // treatment, 1 0 0 to 9 0 0, and the channel must point to the transform, as the light no
    // longer has a position. A zero direction gives no rotation, so the orientation stays.
    static constexpr UpdateCase kCases[] = {
        {5,
         R"(
            DmeSpotLight {
                id elementid #1 position vector3 "1 2 3" direction vector3 "0 0 0"
                transform T {position vector3 "10 0 0" orientation quaternion "0 0 1 0"}
                a DmeChannel {
                    toElement element #1 toAttribute string position
                    log L {layers element_array [Y {values vector3_array ["1 0 0"]}]}
                }
            })",
         R"(
            DmeSpotLight {
                transform element #a
                a DmeChannel {
                    toElement element #a toAttribute string position
                    log L {layers element_array [Y {values vector3_array ["9 0 0"]}]}
                }
            }
            T {id elementid #a position vector3 "9 -2 3" orientation quaternion "0 0 1 0"})"},
        {5,
         R"(DmeDirectionalLight {position vector3 "1 2 3" direction vector3 "0 1 0"})",
         R"(
            DmeDirectionalLight {
                transform DmeTransform {
                    name string transform position vector3 "1 2 3"
                    orientation quaternion "0 0 0.7071067095 0.7071067691"
                }
            })"},
    };
    // Direction 0 1 0 is a quarter turn about z from the x axis, hence about 0.7071 for both z and
    // w. The two differ after the seventh digit because they are float results, so reordering the
    // arithmetic may change the text.
    ExpectUpdates(g_MovieSteps, kCases);
}

TEST(MovieUpdates, ColoursOfLightsStayAnimated) {
    // Hue and saturation become a colour at full brightness: saturation 0 gives white, and hue 1/3
    // with saturation 1 gives green. In the second case both logs are needed for a key: at time 0
    // the colour is 1 1 1 and at time 1 it is red, 1 0 0, so the logs hold 1, 1 for red and 1, 0
    // for green and blue.
    static constexpr UpdateCase kCases[] = {
        {20,
         R"(DmeLight {hue float 0 saturation float 0 a DmeLight {hue float 0.333333343 saturation float 1}})",
         R"(DmeLight {a DmeLight {color color "0 255 0 255"} color color "255 255 255 255"})"},
        {20,
         R"(
            R {
                light element #1 set DmeAnimationSet {controls element_array [element #2]}
                group DmeControlGroup {controls element_array [element #2]}
                track DmeChannelsClip {
                    channels element_array [
                        DmeChannel {
                            toElement element #1 toAttribute string hue fromElement element #2
                            log L {layers element_array [Y {times time_array [0, 1] values float_array [0, 0]}]}
                        },
                        DmeChannel {
                            toElement element #1 toAttribute string saturation
                            log L {layers element_array [Y {times time_array [0, 1] values float_array [0, 1]}]}
                        }
                    ]
                }
            }
            DmeLight {id elementid #1 hue float 0 saturation float 0} C {id elementid #2 name string hue})",
         R"(
            R {
                light element #1
                set DmeAnimationSet {
                    controls element_array [element #a, element #b, element #c]
                    operators element_array [element #d]
                }
                group DmeControlGroup {controls element_array [element #a, element #b, element #c]}
                track DmeChannelsClip {
                    channels element_array [
                        element #e, element #f, element #g,
                        DmeChannel {
                            name string "color channel"
                            log DmeColorLog {
                                name string "color log"
                                layers element_array [DmeColorLogLayer {name string "color log"}]
                            }
                            mode int 1 toElement element #1 fromElement element #d toAttribute string color
                            fromAttribute string color
                        }
                    ]
                }
            }
            DmeChannel {
                id elementid #e name string "red channel"
                log DmeFloatLog {
                    name string "float log"
                    layers element_array [
                        DmeFloatLogLayer {
                            name string "float log" times time_array [0.0000, 1.0000] values float_array [1, 1]
                        }
                    ]
                }
                mode int 3 toElement element #d fromElement element #a toAttribute string red
                fromAttribute string value
            }
            DmElement {
                id elementid #a name string color_red value float 1 defaultValue float 1 channel element #e
            }
            DmePackColorOperator {id elementid #d name string color_pack}
            DmeChannel {
                id elementid #f name string "green channel"
                log DmeFloatLog {
                    name string "float log"
                    layers element_array [
                        DmeFloatLogLayer {
                            name string "float log" times time_array [0.0000, 1.0000] values float_array [1, 0]
                        }
                    ]
                }
                mode int 3 toElement element #d fromElement element #b toAttribute string green
                fromAttribute string value
            }
            DmElement {
                id elementid #b name string color_green value float 1 defaultValue float 1 channel element #f
            }
            DmeChannel {
                id elementid #g name string "blue channel"
                log DmeFloatLog {
                    name string "float log"
                    layers element_array [
                        DmeFloatLogLayer {
                            name string "float log" times time_array [0.0000, 1.0000] values float_array [1, 0]
                        }
                    ]
                }
                mode int 3 toElement element #d fromElement element #c toAttribute string blue
                fromAttribute string value
            }
            DmElement {
                id elementid #c name string color_blue value float 1 defaultValue float 1 channel element #g
            }
            DmeLight {id elementid #1 color color "255 255 255 255"})"},
    };
    // Three controls take the place of the hue control in both the animation set and the control
    // group. Their channels feed the pack operator, whose colour goes on to the light through a
    // fourth channel listed after them. The animation lies in the three float logs; the layer of
    // the colour log has no keys.
    ExpectUpdates(g_SessionSteps, kCases);
}

TEST(MovieUpdates, ModelsGetTheAxesOfTheirTool) {
    // The export tags decide forwardParity: it is -2 with maya, even where the input has 1, and 1
    // where there are no tags. Maya is recognised in either spelling and written in lower case. In
    // the first case the axis system says 3 and the string says y, and 3 is kept; without an axis
    // system, Z gives 3.
    static constexpr UpdateCase kCases[] = {
        {21,
         R"(
            DmElement {
                model DmeModel {upAxis string y axisSystem DmeAxisSystem {upAxis int 3 forwardParity int 1}}
                ExportTags T {name string tags app string Maya}
            })",
         R"(
            DmElement {
                model DmeModel {
                    axisSystem DmeAxisSystem {
                        name string axisSystem upAxis int 3 forwardParity int -2 coordSys int 0
                    }
                }
                exportTags T {name string exportTags app string maya}
            })"},
        {21,
         R"(DmElement {model DmeModel {upAxis string Z} exportTags T {app string maya}})",
         R"(
            DmElement {
                model DmeModel {
                    axisSystem DmeAxisSystem {
                        name string axisSystem upAxis int 3 forwardParity int -2 coordSys int 0
                    }
                }
                exportTags T {name string exportTags app string maya}
            })"},
        {21,
         R"(DmeElement {skeleton DmeModel {upAxis string Z name string other}})",
         R"(
            DmElement {
                skeleton DmeModel {
                    name string other
                    axisSystem DmeAxisSystem {
                        name string axisSystem upAxis int 3 forwardParity int 1 coordSys int 0
                    }
                }
                exportTags DmeExportTags {name string exportTags}
            })"},
        {21, R"(DmElement {x DmeModel {}})", R"(DmElement {x DmeModel {}})"},
    };
    // The DmeModel under x gets no axis system and its root no export tags, unlike those under
    // model and skeleton, so the lack of an up axis is no failure there.
    ExpectUpdates(g_ModelSteps, kCases);
    // A step that fails has no text after to compare with, so this document is run by hand. Its
    // model is under model but has neither upAxis nor axisSystem.
    const Document unknown(R"(DmElement {model DmeModel {}})");
    // Index 20, counted from 0, is the twenty-first step, the number used in the cases above.
    EXPECT_FALSE(g_ModelSteps[20](unknown.Root())) << "nothing says where up is";
    // Both calls get the root of the same document, so this one also relies on the first not
    // having added an axis system before it returned false.
    EXPECT_FALSE(g_MovieSteps[20](unknown.Root()));
}
