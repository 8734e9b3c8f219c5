/*
 * Checks the film tool updates against a table of small documents. Each case names the version it
 * starts from, and the update found for that version must turn the first text into the second.
 * Reading, running and comparing are left to ExpectUpdate.
 */
#include "documents.h"
#include "formatupdaters/filmtool_steps.h"

// Runs the steps from a version on.
static DmUpdateStep_t GetUpdate(int version) { return GetFilmToolFormats()[version - 1].update; }

TEST(FilmToolUpdates, EachVersionReachesTheNewFormat) {
    // Some expected numbers show the rules. In the first case a start of 1.5 becomes 15000, times
    // of 0 and 5 become 0 and 50, and the third value goes because there are only two times. In
    // the last, color parts are cut to whole numbers and kept within 0 to 255: 255.9 gives 255, -3
    // gives 0, 300 gives 255. A light without a direction gets the orientation "0 0 0 1".
    static constexpr UpdateCase kCases[] = {
        {1,
         R"(
            DmeTimeFrame {
                start float 1.5 duration int 3
                a DmeFloatLog {
                    times int_array [0, 5] values float_array [1, 2, 3] usecurvetypes bool 1
                    curvetypes int_array [7, 8] left_edge_value float 9 useedgeinfo int 1
                }
            })",
         R"(
            DmeTimeFrame {
                duration int 3
                a DmeFloatLog {
                    layers element_array [
                        DmeFloatLogLayer {
                            name string DmeFloatLogLayer times int_array [0, 50] values float_array [1, 2]
                            curvetypes int_array [7, 8]
                        }
                    ]
                    curveinfo DmeFloatCurveInfo {name string "curve info" leftEdgeValue float 9}
                }
                startTime int 15000 durationTime int 0 offsetTime int 0
            })"},
        {2,
         R"(
            DmeFloatLog {
                layers element_array [DmeFloatLogLayer {times int_array [1] values float_array [1]}]
                times int_array [2] values float_array [2]
            })",
         R"(DmeFloatLog {layers element_array [DmeFloatLogLayer {times int_array [1, 2] values float_array [1, 2]}]})"},
        {4, R"(DmeCamera {toneMapScale float 2})", R"(DmeCamera {toneMapScale float 1 bloomScale float 2})"},
        {5,
         R"(
            DmeSpotLight {
                direction vector3 "0 0 -1" a DmeProjectedLight {direction vector3 "1 0 0"} b DmeProjectedLight {}
            })",
         R"(
            DmeProjectedLight {
                a DmeProjectedLight {orientation quaternion "0 0 0 1"}
                b DmeProjectedLight {orientation quaternion "0 0 0 1"}
                orientation quaternion "0 0.7071067691 0 0.7071067691"
            })"},
        {7,
         R"(
            DmeAnimationSet {
                presets element_array [P {name string smile}]
                controls element_array [C {midpoint int 1 defaultBalance float 1}, C {transform bool 1}]
            })",
         R"(
            DmeAnimationSet {
                controls element_array [
                    C {defaultBalance float 1 defaultMultilevel float 0.5}, C {transform bool 1}
                ]
                presetGroups element_array [
                    DmePresetGroup {name string custom presets element_array [DmePreset {name string smile}]}
                ]
            })"},
        {9, R"(DmeLight {color vector4 "255.9 -3 300 128.5"})", R"(DmeLight {color color "255 0 255 128"})"},
    };
    for (const auto& [version, before, after] : kCases) {
        // Adds the version to failure messages, as all cases share one test.
        SCOPED_TRACE(version);
        // Each case builds a document of its own, so none depends on the result of another.
        ExpectUpdate(GetUpdate(version), before, after);
    }
}
