/*
 * Checks how controls, rigs, clips, session settings and particle operators come out of numbered
 * update steps, with a text before and a text after. The tests keep their cases in constexpr
 * tables and hand them to ExpectUpdates with g_MovieSteps, g_SessionSteps or g_ParticleSteps. The
 * number that opens a case has a meaning only within the step table it is passed with. In the
 * texts, element #1 or element #a refers to the element with that id, which is how a case shows
 * that two places share one element.
 */
#include "documents.h"
#include "formatupdaters/steps.h"

// Follows transform controls in both directions: under number 2 one control becomes a position
// part and a rotation part, and under 16 such parts become one control again. Numbers 6 and 8
// cover the forms in between, a control type of its own and a tree of control groups. The cases
// are separate documents, so the output of one isn't the input of the next.
TEST(MovieUpdates, TransformControlsAreSplitGroupedAndMerged) {
    // Number 2 takes Head out of the list and appends its two parts after Jaw, spelled head as in
    // the selection group. The position part keeps 1 2 3 and the channel, which now names that
    // part as its fromElement; the rotation part has no value to take and gets the identity
    // quaternion 0 0 0 1. Number 6 goes by the transform flag: the flagged control changes its
    // type and loses pivotOffset, while the plain DmElement keeps both.
    static constexpr UpdateCase kCases[] = {
        {2,
         R"(
            DmeAnimationSet {
                selectionGroups element_array [
                    DmElement {name string face selectedControls string_array [Jaw, head]}
                ]
                controls element_array [
                    DmElement {
                        name string Head transform bool 1 valuePosition vector3 "1 2 3" position DmeChannel {}
                    },
                    DmElement {name string Jaw}
                ]
            })",
         R"(
            DmeAnimationSet {
                selectionGroups element_array [
                    DmElement {
                        name string face
                        controls element_array [
                            DmElement {name string Jaw isGroup bool 0},
                            DmElement {
                                name string head isGroup bool 1
                                controls element_array [
                                    DmElement {name string "head - pos" isGroup bool 0},
                                    DmElement {name string "head - rot" isGroup bool 0}
                                ]
                            }
                        ]
                        isGroup bool 1
                    }
                ]
                controls element_array [
                    DmElement {name string Jaw}, element #a,
                    DmElement {
                        name string "head - rot" transform bool 1 isPosition bool 0 isOrientation bool 1
                        baseName string head valueOrientation quaternion "0 0 0 1"
                    }
                ]
            }
            DmElement {
                id elementid #a name string "head - pos" transform bool 1 isPosition bool 1 isOrientation bool 0
                baseName string head valuePosition vector3 "1 2 3" position DmeChannel {fromElement element #a}
            })"},
        {6,
         R"(
            DmeAnimationSet {
                controls element_array [
                    DmElement {transform bool 1 pivotOffset int 1}, DmElement {pivotOffset int 1}
                ]
            })",
         R"(
            DmeAnimationSet {
                controls element_array [DmeTransformControl {transform bool 1}, DmElement {pivotOffset int 1}]
            })"},
        {8,
         R"(
            DmeAnimationSet {
                controls element_array [DmElement {name string Jaw}] selectionGroups element_array [element #1]
            }
            DmElement {
                id elementid #1 name string face isGroup bool 1 treeColor color "1 2 3 4"
                controls element_array [DmElement {name string jaw}, element #1]
            })",
         R"(
            DmeAnimationSet {
                controls element_array [element #a]
                rootControlGroup DmeControlGroup {
                    name string rootGroup
                    children element_array [
                        DmeControlGroup {
                            name string face children element_array [] controls element_array [element #a]
                            groupColor color "1 2 3 4" controlColor color "200 200 200 255"
                        }
                    ]
                    controls element_array [] groupColor color "200 200 200 255"
                    controlColor color "200 200 200 255"
                }
            }
            DmElement {id elementid #a name string Jaw})"},
        {16,
         R"(
            DmePreset {
                controlValues element_array [
                    V {name string "Arm - pos" valuePosition vector3 "1 2 3"}, V {name string Jaw},
                    V {name string "arm - rot" valueOrientation quaternion "0 0 1 0"},
                    V {
                        name string "Leg - pos" valuePosition vector3 "1 2 3"
                        valueOrientation quaternion "0 0 1 0"
                    }
                ]
            })",
         R"(
            DmePreset {
                controlValues element_array [
                    DmElement {
                        name string Arm valuePosition vector3 "1 2 3" valueOrientation quaternion "0 0 1 0"
                    },
                    V {name string Jaw},
                    V {
                        name string "Leg - pos" valuePosition vector3 "1 2 3"
                        valueOrientation quaternion "0 0 1 0"
                    }
                ]
            })"},
        {16,
         R"(
            DmeAnimationSet {
                controls element_array [element #1, element #2]
                rootControlGroup DmeControlGroup {
                    controls element_array []
                    children element_array [
                        DmeControlGroup {
                            name string Arm controls element_array [element #1, element #2]
                            children element_array []
                        }
                    ]
                }
            }
            DmeTransformControl {
                id elementid #1 name string "Arm - pos" baseName string Arm valuePosition vector3 "1 2 3"
                position DmeChannel {}
            }
            DmeTransformControl {
                id elementid #2 name string "Arm - rot" baseName string Arm valueOrientation quaternion "0 0 1 0"
                orientation DmeChannel {}
            })",
         R"(
            DmeAnimationSet {
                controls element_array [element #a]
                rootControlGroup DmeControlGroup {controls element_array [element #a] children element_array []}
            }
            DmeTransformControl {
                id elementid #a name string Arm positionChannel DmeChannel {fromElement element #a}
                orientationChannel DmeChannel {fromElement element #a} valuePosition vector3 "1 2 3"
                valueOrientation quaternion "0 0 1 0"
            })"},
        // In a group with others, in none, and one that was never split.
        {16,
         R"(
            DmeAnimationSet {
                controls element_array [
                    element #1, element #2,
                    DmeTransformControl {name string "Leg - pos" baseName string Leg position DmeChannel {}},
                    DmeTransformControl {name string "Leg - rot" baseName string Leg orientation DmeChannel {}},
                    DmeTransformControl {
                        name string Hip valuePosition vector3 "1 2 3" position DmeChannel {}
                        valueOrientation qangle "0 0 0" orientation DmeChannel {}
                    }
                ]
                rootControlGroup DmeControlGroup {
                    controls element_array []
                    children element_array [
                        DmeControlGroup {
                            name string arms children element_array []
                            controls element_array [
                                element #1, element #2, DmElement {name string Fist},
                                DmeTransformControl {baseName string Elbow position DmeChannel {name string elbow}}
                            ]
                        }
                    ]
                }
            }
            DmeTransformControl {
                id elementid #1 name string "Arm - rot" baseName string Arm orientation DmeChannel {}
            }
            DmeTransformControl {
                id elementid #2 name string "Arm - pos" baseName string Arm position DmeChannel {}
            })",
         R"(
            DmeAnimationSet {
                controls element_array [
                    DmeTransformControl {
                        name string Hip valuePosition vector3 "1 2 3" positionChannel DmeChannel {}
                        valueOrientation quaternion "0 0 0 1" orientationChannel DmeChannel {}
                    },
                    element #a, element #b
                ]
                rootControlGroup DmeControlGroup {
                    controls element_array []
                    children element_array [
                        DmeControlGroup {
                            name string arms children element_array []
                            controls element_array [
                                DmElement {name string Fist},
                                DmeTransformControl {baseName string Elbow position DmeChannel {name string elbow}},
                                element #a
                            ]
                        }
                    ]
                }
            }
            DmeTransformControl {
                id elementid #a name string Arm positionChannel DmeChannel {fromElement element #a}
                orientationChannel DmeChannel {fromElement element #a} valuePosition vector3 "0 0 0"
                valueOrientation quaternion "0 0 0 1"
            }
            DmeTransformControl {
                id elementid #b name string Leg positionChannel DmeChannel {fromElement element #b}
                orientationChannel DmeChannel {fromElement element #b} valuePosition vector3 "0 0 0"
                valueOrientation quaternion "0 0 0 1"
            })"},
    };
    // Number 8 matches names without regard to case, so the placeholder jaw becomes a reference to
    // the control Jaw. The group's entry for itself is dropped, or the new tree would contain a
    // cycle. Number 16 pairs parts the same way, but Leg - pos in the preset stays, since it
    // already holds both values. A group left with nothing but the merged control is dissolved
    // into its parent; arms has other members, so it stays and gets Arm at its end. Hip was whole:
    // its channels are renamed and its zero qangle becomes 0 0 0 1.
    ExpectUpdates(g_MovieSteps, kCases);
}

// Covers the change from a value with a balance to a left and a right value, then multilevel
// controls and the removal of flags. The stereo numbers fit one rule: a side is rest + (value -
// rest) * share, where the left share is 2 * (1 - balance) and the right share is 2 * balance,
// both capped at 1. A balance of 0.5 thus gives both sides the full value.
TEST(MovieUpdates, BalancedControlsGetTwoSides) {
    // Frown rests at 0, so value 1 with balance 0.25 has shares 1 and 0.5 and gives 1 and 0.5.
    // JawV rests at 0.5, so balance 1 leaves 0.5 on the left and the full 0.8 on the right,
    // printed as the nearest float. The preset Zero gets 0.5 on both sides in spite of its
    // balance. In the operator, the control with two raw names rests at 0.5, and 1 with balance
    // 0.75 gives 0.5 + 0.5 * 0.5 = 0.75 on the left; with an empty name list it rests at 0 and
    // gives 0.5.
    static constexpr UpdateCase kCases[] = {
        {3,
         R"(
            DmePreset {
                name string smile
                controlValues element_array [
                    V {name string JawV value float 0.8 balance float 1},
                    V {name string Frown value float 1 balance float 0.25}, V {value float 1}
                ]
            })",
         R"(
            DmePreset {
                name string smile
                controlValues element_array [
                    V {name string JawV leftValue float 0.5 rightValue float 0.8000000119},
                    V {name string Frown leftValue float 1 rightValue float 0.5}, V {value float 1}
                ]
            })"},
        {3,
         R"(DmePreset {name string Zero controlValues element_array [V {value float 0.5 balance float 1}]})",
         R"(DmePreset {name string Zero controlValues element_array [V {leftValue float 0.5 rightValue float 0.5}]})"},
        {3,
         R"(
            DmeCombinationOperator {
                controls element_array [
                    C {stereo bool 1 rawControlNames string_array [a, b]}, C {},
                    C {stereo bool 1 rawControlNames string_array []}
                ]
                controlValues vector3_array ["1 0.75 3", "1 0.75 3"]
                controlValuesLagged vector3_array ["1 0.75 3", "1 0.75 3", "1 0.75 3"]
            })",
         R"(
            DmeCombinationOperator {
                controls element_array [
                    C {stereo bool 1 rawControlNames string_array [a, b]}, C {},
                    C {stereo bool 1 rawControlNames string_array []}
                ]
                controlValues vector3_array ["0.75 1 3", "1 0.75 3"]
                controlValuesLagged vector3_array ["0.75 1 3", "1 0.75 3", "0.5 1 3"]
            })"},
        {9,
         R"(DmePreset {controlValues element_array [V {name string Jaw multilevel float 0.5}, V {}]})",
         R"(
            DmePreset {
                controlValues element_array [
                    V {name string Jaw}, DmElement {name string multi_Jaw value float 0.5}, V {}
                ]
            })"},
        {9,
         R"(
            DmeAnimationSet {
                controls element_array [A {}, element #1]
                rootControlGroup DmeControlGroup {children element_array [] controls element_array [element #1]}
            }
            C {id elementid #1 name string Jaw multi bool 1 multilevel float 0.5 multilevelchannel DmeChannel {}})",
         R"(
            DmeAnimationSet {
                controls element_array [element #1, element #a, A {}]
                rootControlGroup DmeControlGroup {
                    children element_array [
                        DmeControlGroup {
                            name string Jaw children element_array []
                            controls element_array [element #1, element #a] groupColor color "200 200 200 255"
                            controlColor color "200 200 200 255"
                        }
                    ]
                    controls element_array []
                }
            }
            C {id elementid #1 name string Jaw}
            DmElement {
                id elementid #a name string multi_Jaw value float 0.5 defaultValue float 0
                channel DmeChannel {fromElement element #a fromAttribute string value}
            })"},
        {10,
         R"(
            DmeAnimationSet {
                controls element_array [
                    C {combo bool 1 value int 1 defaultLeftValue float 1 defaultRightValue float 2},
                    C {combo bool 0 leftValue int 1}, C {isPosition bool 1 position int 1 valueOrientation int 1},
                    C {transform bool 1 position int 1 valueOrientation int 1}
                ]
            })",
         R"(
            DmeAnimationSet {
                controls element_array [
                    C {defaultValue float 1.5}, C {}, C {position int 1}, C {position int 1 valueOrientation int 1}
                ]
            })"},
    };
    // Number 9 moves a multilevel into an element of its own, multi_Jaw, placed directly after
    // Jaw. In an animation set the pair goes to the front of the controls and into a new group
    // named Jaw, and the old multilevelchannel becomes the channel of the new control. Number 10
    // uses the flags and then drops them: combo 1 averages the defaults 1 and 2 to 1.5, combo 0
    // discards leftValue, and isPosition keeps the position but not the orientation.
    ExpectUpdates(g_MovieSteps, kCases);
}

// Merges two animated inputs into two animated outputs, which can't be done key by key because
// value and balance have keys at different times. It also takes the calculator operator out of the
// path: before, the channels ran through #4 to the outputs, and afterwards the outputs read
// leftValue and rightValue from the control itself.
TEST(MovieUpdates, TheLogsOfValueAndBalanceAreMerged) {
    // The value log has keys at 0 and 100, which as ints count ten-thousandths of a second and so
    // become 0.0000 and 0.0100; the balance log has one key at 0.0050. The merged times are the
    // union of both, where the value is 0, 0.5 and 1. The single balance of 0.25 holds over the
    // whole range, so the shares are 1 and 0.5, giving 0, 0.5, 1 on the left and 0, 0.25, 0.5 on
    // the right. The surplus balance 9 has no time and doesn't count.
    static constexpr UpdateCase kCases[] = {{3,
                                             R"(
            DmeFilmClip {
                animationSets element_array [
                    DmeAnimationSet {controls element_array [element #1] operators element_array [element #4]}
                ]
                track DmeChannelsClip {channels element_array [element #2, element #3, element #5, element #6]}
            }
            C {
                id elementid #1 name string Jaw combo bool 1 value float 1 balance float 0.5
                valuechannel element #2 balancechannel element #3
            }
            DmeChannel {
                id elementid #2 toElement element #4 mode int 3
                log DmeFloatLog {
                    layers element_array [DmeFloatLogLayer {times int_array [0, 100] values float_array [0, 1]}]
                }
            }
            DmeChannel {
                id elementid #3 toElement element #4
                log DmeFloatLog {
                    layers element_array [
                        DmeFloatLogLayer {times time_array [0.0050] values float_array [0.25, 9]}
                    ]
                }
            }
            DmeBalanceToStereoCalculatorOperator {id elementid #4}
            DmeChannel {
                id elementid #5 fromElement element #4 fromAttribute string result_left
                log DmeFloatLog {
                    layers element_array [DmeFloatLogLayer {times time_array [] values float_array []}]
                }
            }
            DmeChannel {
                id elementid #6 fromElement element #4 fromAttribute string result_right
                log DmeFloatLog {
                    layers element_array [DmeFloatLogLayer {times time_array [] values float_array []}]
                }
            })",
                                             R"(
            DmeFilmClip {
                animationSets element_array [
                    DmeAnimationSet {controls element_array [element #1] operators element_array []}
                ]
                track DmeChannelsClip {channels element_array [element #5, element #6]}
            }
            DmeChannel {
                id elementid #5 fromElement element #1 fromAttribute string leftValue
                log DmeFloatLog {
                    layers element_array [
                        DmeFloatLogLayer {
                            times time_array [0.0000, 0.0050, 0.0100] values float_array [0, 0.5, 1]
                        }
                    ]
                }
                mode int 3
            }
            C {
                id elementid #1 name string Jaw combo bool 1 leftValue float 1 rightValue float 1
                defaultLeftValue float 0 defaultRightValue float 0 leftvaluechannel element #5
                rightvaluechannel element #6
            }
            DmeChannel {
                id elementid #6 fromElement element #1 fromAttribute string rightValue
                log DmeFloatLog {
                    layers element_array [
                        DmeFloatLogLayer {
                            times time_array [0.0000, 0.0050, 0.0100] values float_array [0, 0.25, 0.5]
                        }
                    ]
                }
                mode int 3
            })"}};
    // Channels #5 and #6 stay and take the merged logs, while #2, #3 and the operator #4 disappear
    // from the lists that held them. Both end with mode 3, which in the input stands on the value
    // channel. The control's own value 1 with balance 0.5 becomes 1 on both sides, and the
    // defaults it lacked are filled with 0.
    ExpectUpdates(g_MovieSteps, kCases);
}

// Covers two rearrangements that depend on who refers to an element. Display sets move from the
// group to the animation sets whose controls use them, so one used by two sets has to be copied.
// When the groups of a rig are sorted anew, the controls must remain the same elements in the
// tree, the control list and the element list.
TEST(MovieUpdates, RigsGroupTheirControls) {
    // Number 11 starts with one display set used by the controls of both a and b. Afterwards the
    // two animation sets own different elements with the same name, and a control points to the
    // one in its own set; a reference left on the other would tie the two together again. The D
    // named unused has no control that refers to it and is gone.
    static constexpr UpdateCase kCases[] = {
        {11,
         R"(
            DmeFilmClip {
                group DmeAnimationSetGroup {displaySets element_array [element #1, D {name string unused}]}
                a DmeAnimationSet {controls element_array [C {displaySet element #1}]}
                b DmeAnimationSet {controls element_array [C {displaySet element #1}]}
            }
            D {id elementid #1 name string arms})",
         R"(
            DmeFilmClip {
                group DmeAnimationSetGroup {}
                a DmeAnimationSet {
                    controls element_array [C {displaySet element #a}] displaySets element_array [element #a]
                }
                b DmeAnimationSet {
                    controls element_array [C {displaySet element #1}] displaySets element_array [element #1]
                }
            }
            D {id elementid #1 name string arms} D {id elementid #a name string arms})"},
        {18,
         R"(
            DmeRig {
                displaySetElements element_array []
                animSetList element_array [
                    DmeRigAnimSetElements {
                        animationSet element #1 elementList element_array [element #2, element #3]
                    }
                ]
            }
            DmeAnimationSet {
                id elementid #1 displaySets element_array [DmeControlDisplaySet {}]
                controls element_array [element #2, DmeTransformControl {name string dead}]
                rootControlGroup DmeControlGroup {
                    controls element_array []
                    children element_array [
                        DmeControlGroup {name string Body controls element_array [element #2, element #3]},
                        DmeControlGroup {
                            name string Arms
                            children element_array [
                                DmeControlGroup {
                                    name string Fingers_R controls element_array [C {displaySet int 1}]
                                }
                            ]
                        },
                        DmeControlGroup {name string Empty children element_array []}
                    ]
                }
            }
            DmeTransformControl {id elementid #2 positionChannel C {}}
            C {id elementid #3 name string "no transform"})",
         R"(
            DmeRig {
                animSetList element_array [
                    DmeRigAnimSetElements {
                        animationSet DmeAnimationSet {
                            controls element_array [element #2]
                            rootControlGroup DmeControlGroup {
                                controls element_array []
                                children element_array [
                                    DmeControlGroup {
                                        name string Body controls element_array [element #3] visible bool 0
                                        snappable bool 1 groupColor color "0 128 255 255"
                                        controlColor color "200 200 200 255"
                                    },
                                    DmeControlGroup {
                                        name string RigBody controls element_array [element #2]
                                        groupColor color "0 128 255 255" controlColor color "200 200 200 255"
                                    },
                                    DmeControlGroup {
                                        name string Fingers
                                        children element_array [
                                            DmeControlGroup {
                                                name string RightFingers controls element_array [C {}]
                                            }
                                        ]
                                        groupColor color "0 128 255 255" controlColor color "200 200 200 255"
                                    }
                                ]
                            }
                        }
                        elementList element_array [element #2, element #3]
                        hiddenGroups string_array [Body, Arms, Legs, Root, Other, Unknown]
                    }
                ]
            }
            DmeTransformControl {id elementid #2 positionChannel C {}}
            C {id elementid #3 name string "no transform"})"},
    };
    // Number 18 splits Body by content: #2, a transform control with a channel, goes to the new
    // RigBody, while #3 stays in Body, which becomes hidden and snappable. Fingers_R leaves Arms
    // to become RightFingers under Fingers, and Arms, now without members, goes away, as does
    // Empty. The control dead, which has no channel and isn't in the element list, leaves the
    // control list. The names in hiddenGroups aren't a record of the groups present: Legs is there
    // though the rig has no such group.
    ExpectUpdates(g_MovieSteps, kCases);
}

// Three tables of cases share this test, and each goes to ExpectUpdates with its own step table.
// The movie cases put animation sets into groups and, under a later number, take them out again.
TEST(MovieUpdates, ClipsKeepTheirAnimationSetsAndBookmarks) {
    // Number 4 wraps hero in a group of the same name and lifts its bookmarks to that group.
    // Number 12 gathers bookmarks on the clip: its own list comes first as default set, even
    // though it is empty, so activeBookmarkSet 0 has an entry to point at. The group hero adds a
    // second set, but the nested group with an empty list adds none.
    static constexpr UpdateCase kCases[] = {
        {4,
         R"(
            DmeFilmClip {
                animationSets element_array [
                    DmeAnimationSet {
                        name string hero bookmarks element_array [B {}]
                        presetGroups element_array [DmePresetGroup {presetRemap R {}}]
                    }
                ]
            })",
         R"(
            DmeFilmClip {
                animationSetGroups element_array [
                    DmeAnimationSetGroup {
                        name string hero bookmarks element_array [B {}]
                        animationSets element_array [
                            DmeAnimationSet {name string hero presetGroups element_array [DmePresetGroup {}]}
                        ]
                        children element_array []
                    }
                ]
            })"},
        {12,
         R"(
            DmeFilmClip {
                bookmarks element_array []
                animationSetGroups element_array [
                    G {
                        name string hero bookmarks element_array [B {}]
                        children element_array [G {bookmarks element_array []}]
                    }
                ]
            })",
         R"(
            DmeFilmClip {
                animationSetGroups element_array [G {name string hero children element_array [G {}]}]
                activeBookmarkSet int 0
                bookmarkSets element_array [
                    DmeBookmarkSet {name string "default set" bookmarks element_array []},
                    DmeBookmarkSet {name string hero bookmarks element_array [B {}]}
                ]
            })"},
        {13,
         R"(
            DmeFilmClip {
                animationSetGroups element_array [
                    G {
                        animationSets element_array [A {}]
                        children element_array [G {animationSets element_array [B {}]}]
                    },
                    G {animationSets element_array [C {}]}
                ]
            })",
         R"(DmeFilmClip {animationSets element_array [A {}, B {}, C {}]})"},
    };
    // The order of the flat list is what number 13 pins down: a group gives its own sets first,
    // then those of its children, and then its next sibling follows. With A and a nested B in the
    // first group and C in the second, the result is A, B, C; a walk level by level would give A,
    // C, B.
    ExpectUpdates(g_MovieSteps, kCases);
    // Number 15 lifts MovieSettings out of the render settings to the session. A setting that is
    // present and still in use is kept, such as width 1920, and a missing one gets a default, such
    // as height 720; framerate, StereoFlip and manipulatorSettings don't survive. Number 21
    // exchanges just the ending of a snapshot path, so a/b.txt becomes a/b.ksnap.
    static constexpr UpdateCase kSessionCases[] = {
        {15,
         R"(
            S {
                name string sessionSettings manipulatorSettings int 1
                renderSettings R {
                    MovieSettings M {width int 1920 framerate int 24} StereoFlip int 1 toneMapScale float 2
                }
            })",
         R"(
            S {
                name string sessionSettings
                renderSettings R {
                    toneMapScale float 2 ambientOcclusionMode int 0 showAmbientOcclusion int 0
                    drawGameRenderablesMask int 216 drawToolRenderablesMask int 15
                }
                movieSettings M {
                    width int 1920 videoTarget int 2 audioTarget int 2 stereoscopic bool 0 stereoSingleFile bool 0
                    clearDecals bool 0 height int 720 filename string ""
                }
                posterSettings element ""
            })"},
        {21,
         R"(
            DmeGameParticleSystem {
                snapshotOverride string a/b.txt a DmeGameParticleSystem {snapshotOverride string ""}
            })",
         R"(
            DmeGameParticleSystem {
                snapshotOverride string a/b.ksnap a DmeGameParticleSystem {snapshotOverride string ""}
            })"},
    };
    // These numbers count in g_SessionSteps: 15 rearranges settings here, while 15 in g_MovieSteps
    // renames vertex data.
    ExpectUpdates(g_SessionSteps, kSessionCases);
    // The name follows functionName where that one is replaced, so x is overwritten together with
    // ALPHA_FADE. The nested operator has a function name that needs no replacement and keeps its
    // name x, which shows that the two aren't simply made equal. It hangs on an attribute of the
    // first operator, so the case covers an element below the root too.
    static constexpr UpdateCase kParticleCases[] = {
        {1,
         R"(
            DmeParticleOperator {
                name string x functionName string ALPHA_FADE
                a DmeParticleOperator {name string x functionName string "Noise Scalar"}
            })",
         R"(
            DmeParticleOperator {
                name string "Alpha Fade and Decay" functionName string "Alpha Fade and Decay"
                a DmeParticleOperator {name string x functionName string "Noise Scalar"}
            })"},
    };
    // Number 1 belongs to g_ParticleSteps here; with g_MovieSteps the same number converts times.
    ExpectUpdates(g_ParticleSteps, kParticleCases);
}
