/*
 * Keeps the runtime's tunable variables, for foot locking, IK and their debug switches, in one
 * list that other macros expand, so that a variable is written down once and its declaration and
 * table entry cannot drift apart. The list macro takes the name of another macro and applies it to
 * each row. CONVARS does so here, which gives including files the variables, and convars.cpp hands
 * the same list to CONVAR_TABLE under the name g_AnimGraphConVars. The commands declared at the
 * end are not part of the list, but work on two of its integer variables.
 */
#pragma once
// The switches of the animation runtime.

#include "morv0_perproject/convar.h"

// A row gives type, name, default, text and a number, in that order, and may stop early:
// ik_debug_groundtraces has only type and name, so a macro passed as ROW must accept two to five
// arguments. They go by position, so nullptr holds the place of the text where a row has a number
// but no text. The number combines bits: 0x6000 is 0x2000 and 0x4000 together. Each line but the
// last must end in its backslash, and a // comment between rows would swallow the rest of the
// list, because lines are joined before comments are removed.
#define ANIM_GRAPH_CONVARS(ROW)                                                                                        \
    ROW(bool, animgraph_compression_ik_enable, true, nullptr, 2)                                                       \
    ROW(bool, animgraph_enable_dirty_netvar_optimization, true)                                                        \
    ROW(bool,                                                                                                          \
        animgraph_footlock_auto_ledge_detection,                                                                       \
        true,                                                                                                          \
        "Attempt to detect when the foot is partially hanging off a ledge and stop it tilting to reach the bottom",    \
        0x2000)                                                                                                        \
    ROW(bool,                                                                                                          \
        animgraph_footlock_auto_stair_detection,                                                                       \
        true,                                                                                                          \
        "Attempt to detect when the foot is on a stair and will stop it from tilting to reach the next step",          \
        0x2000)                                                                                                        \
    ROW(bool, animgraph_footlock_calculate_tilt, true, nullptr, 0x2000)                                                \
    ROW(int32_t, animgraph_footlock_debug_foot_index, -1, nullptr, 0x2000)                                             \
    ROW(int32_t, animgraph_footlock_debug_type, 2, nullptr, 0x2000)                                                    \
    ROW(bool, animgraph_footlock_draw_footbase, false)                                                                 \
    ROW(bool,                                                                                                          \
        animgraph_footlock_enabled,                                                                                    \
        true,                                                                                                          \
        "A master convar that effectively disables the entire footlock node.",                                         \
        0x2000)                                                                                                        \
    ROW(bool, animgraph_footlock_ground_roll, true)                                                                    \
    ROW(bool, animgraph_footlock_hip_offset_enable, true)                                                              \
    ROW(bool, animgraph_footlock_ik_enable, true, "Enable IK.", 0x4000)                                                \
    ROW(int32_t, animgraph_footlock_tilt_mode, 1)                                                                      \
    ROW(bool, animgraph_footlock_trace_ground_enabled, true, "Convar for toggling foot lock ground tracking.", 0x2000) \
    ROW(bool, animgraph_footlock_use_hip_shift, true)                                                                  \
    ROW(bool, animgraph_force_full_network_updates, false)                                                             \
    ROW(bool, animgraph_verify_dirty_netvar_optimization, false)                                                       \
    ROW(bool, animgraph_ik_debug, false)                                                                               \
    ROW(bool, animgraph_motionmatching_print_compressionstats, false, nullptr, 0x2000)                                 \
    ROW(bool, animgraph_slowdownonslopes_enabled, true, nullptr, 0x2000)                                               \
    ROW(bool, ik_constraints_enabled, true)                                                                            \
    ROW(bool, ik_debug_all_chains_unique_color_per_chain, false)                                                       \
    ROW(int32_t, ik_debug_ccd, 0)                                                                                      \
    ROW(const char*, ik_debug_chain_to_filter_by, "", nullptr, 0x6000)                                                 \
    ROW(int32_t, ik_debug_constraints, -1)                                                                             \
    ROW(int32_t, ik_debug_dogleg3bone, 0)                                                                              \
    ROW(bool, ik_debug_dogleg3bone_enabled, true)                                                                      \
    ROW(bool, ik_debug_fabrik_backwards_enabled, true)                                                                 \
    ROW(int32_t, ik_debug_fabrik_backwards_iterations, 0)                                                              \
    ROW(bool, ik_debug_fabrik_forwards_enabled, true)                                                                  \
    ROW(int32_t, ik_debug_fabrik_forwards_iterations, 0)                                                               \
    ROW(bool, ik_debug_groundtraces)                                                                                   \
    ROW(bool, ik_debug_perlin_solver, false, nullptr, 0x2000)                                                          \
    ROW(int32_t, ik_debug_planetilt, 0)                                                                                \
    ROW(float, ik_debug_planetilt_axis_length, 20)                                                                     \
    ROW(bool, ik_debug_targets, false)                                                                                 \
    ROW(bool, ik_enable, true, "Enable IK.", 0x4000)                                                                   \
    ROW(bool, ik_fabrik_align_chain, true)                                                                             \
    ROW(bool, ik_fabrik_backwards_enabled, true)                                                                       \
    ROW(bool, ik_fabrik_forwards_enabled, true)                                                                        \
    ROW(int32_t, ik_fabrik_override_num_iterations, -1)                                                                \
    ROW(bool, ik_final_fixup_enable, true)                                                                             \
    ROW(int32_t, ik_hinge_debug_bone_index, -1, nullptr, 0x6000)                                                       \
    ROW(bool, ik_planetilt_enable, true)                                                                               \
    ROW(int32_t, labelled_debug_helper_arc_segments, 20, nullptr, 0x6000)                                              \
    ROW(bool, labelled_debug_helper_enabled, true, nullptr, 0x6000)                                                    \
    ROW(float, labelled_debug_helper_scale, 1, nullptr, 0x6000)                                                        \
    ROW(bool, labelled_debug_helper_show_position, false, nullptr, 0x6000)                                             \
    ROW(bool, labelled_debug_helper_show_text, true, nullptr, 0x6000)                                                  \
    ROW(bool, labelled_debug_helper_skeleton_show_bone_names, true, nullptr, 0x6000)
// The type in a row becomes part of the variable's C++ type, so changing it affects the code that
// uses the variable. The two iteration rows must stay int32_t, since the toggle commands bind them
// to a ConVar<int32_t> reference and copy an int32_t over the stored value. Both begin at 0, with
// no bit set. A new row needs no further line here or in convars.cpp, because both expand the
// whole list, while a renamed one must also be renamed wherever code mentions it, as the toggle
// commands do.
CONVARS(ANIM_GRAPH_CONVARS)

// They switch single bits of ik_debug_fabrik_forwards_iterations and ik_debug_fabrik_backwards_iterations.
extern const std::span<ConCommandRow> g_AnimGraphCommands;
