#pragma once
// Names of the parts of an animation graph, as its files have them.

#include "morv0/containers.h"
#include "schemalib/decl.h"

#include <algorithm>
#include <compare>

// --- Ids: unique among the things of one kind in a graph ------------------------------------------------

struct AnimID {
    constexpr AnimID() = default;
    constexpr explicit AnimID(uint32_t id) : m_id(id) {}

    FIELDS(AnimID)
    FIELD(uint32_t, m_id, 0xffffffff) // that is none
    END_FIELDS

    constexpr bool IsValid() const { return m_id != 0xffffffff; }
    constexpr auto operator<=>(const AnimID&) const = default;
};
inline uint32_t HashKey(AnimID id) { return HashInt(id.m_id); }

struct AnimNodeID : AnimID {
    using AnimID::AnimID;
    FIELDS(AnimNodeID)
    END_FIELDS
};
struct AnimComponentID : AnimID {
    using AnimID::AnimID;
    FIELDS(AnimComponentID)
    END_FIELDS
};
struct AnimParamID : AnimID {
    using AnimID::AnimID;
    FIELDS(AnimParamID)
    END_FIELDS
};
struct AnimTagID : AnimID {
    using AnimID::AnimID;
    FIELDS(AnimTagID)
    END_FIELDS
};
struct AnimStateID : AnimID {
    using AnimID::AnimID;
    FIELDS(AnimStateID)
    END_FIELDS
};
// The index of a script in the graph's CAnimScriptManager.
struct AnimScriptHandle : AnimID {
    using AnimID::AnimID;
    FIELDS(AnimScriptHandle)
    END_FIELDS
};

// The form that names take in expressions: blanks become underscores, signs are left out.
CUtlString ReduceIdentifierText(std::string_view text);

// --- Nodes ----------------------------------------------------------------------------------------------

// The ids of the nodes from the graph's root down to a node.
struct CAnimNodePath {
    static constexpr int kMaxCount = 11;

    FIELDS(CAnimNodePath)
    FIELD(AnimNodeID[kMaxCount], m_path)
    FIELD(int32_t, m_nCount) // the ids beyond it are none
    END_FIELDS

    std::span<const AnimNodeID> Ids() const { return {m_path, size_t(std::clamp<int32_t>(m_nCount, 0, kMaxCount))}; }
    AnimNodeID GetNodeID() const { return Ids().empty() ? AnimNodeID() : Ids().back(); }
    bool Append(AnimNodeID id); // false when the path is full

    // A path comes before the longer ones that begin with it.
    std::weak_ordering operator<=>(const CAnimNodePath& other) const;
    bool operator==(const CAnimNodePath& other) const { return (*this <=> other) == 0; }
};
uint32_t HashKey(const CAnimNodePath& path);

// --- Poses ----------------------------------------------------------------------------------------------

#define POSE_TYPES(ROW) ROW(POSETYPE_STATIC, 0) ROW(POSETYPE_DYNAMIC, 1) ROW(POSETYPE_INVALID, 255)
ENUM(PoseType_t, uint8_t, POSE_TYPES)

// Names a pose while poses are evaluated: one that the graph's file holds, or the result of an operation.
struct CPoseHandle {
    FIELDS(CPoseHandle)
    FIELD(uint16_t, m_nIndex, 0xffff)
    FIELD(PoseType_t, m_eType, PoseType_t::POSETYPE_INVALID)
    END_FIELDS

    constexpr bool IsValid() const { return m_nIndex != 0xffff && m_eType != PoseType_t::POSETYPE_INVALID; }
    constexpr bool operator==(const CPoseHandle&) const = default;
};
