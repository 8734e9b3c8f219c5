/*
 * Chains nested scopes through s_pInnermost, and makes each id as the MD5 of the source id
 * followed by a counter that starts at 1. Scopes must end in the reverse order of their beginning.
 */
#include "datamodel/derivedids.h"

#include "morv0/hash.h"

#include <cstring>
#include <utility>

static CDmDerivedIds* s_pInnermost;

CDmDerivedIds::CDmDerivedIds(const DmElementId_t& source)
    : m_Source(source), m_pOuter(std::exchange(s_pInnermost, this)) {}
CDmDerivedIds::~CDmDerivedIds() { s_pInnermost = m_pOuter; }

DmElementId_t CDmDerivedIds::Next() {
    if (!s_pInnermost) return {};
    ++s_pInnermost->m_nCount;
    std::array<char, sizeof(m_Source) + sizeof(m_nCount)> bytes;
    memcpy(bytes.data(), &s_pInnermost->m_Source, sizeof(m_Source));
    memcpy(bytes.data() + sizeof(m_Source), &s_pInnermost->m_nCount, sizeof(m_nCount));
    return {MD5({bytes.data(), bytes.size()})}; // no sum, since some documents number their ids
}
