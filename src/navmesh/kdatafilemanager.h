#pragma once
// The records of data files, found by name.
//
//   CKDataFileManager<CNavGenHullParams> hulls;
//   hulls.AddResource(resource);
//   const CNavGenHullParams* human = hulls.Find("human");
//
// Each member of a file is a record of the declared class. Where several files have a record of one name, that of the
// file added last counts.

#include "common/resourcehandlelist.h"
#include "morv0/keyvalues3.h"
#include "morv0/logging.h"
#include "morv0/text.h"
#include "schemalib/serialize.h"

#include <algorithm>
#include <map>
#include <ranges>

// What data files say about themselves, beside their records.
inline constexpr std::string_view kDataFileKeys[] = {
    "generic_data_type", "_editor", "_not_pickable", "_base", "_multibase"};

template <class T> class CKDataFileManager : public CResourceHandleList {
public:
    const CUtlVector<T>& GetRecords() const { return m_Records; }
    // In any letter case; null when there is none.
    const T* Find(TextView name) const {
        const auto found = m_Index.find(name);
        return found == m_Index.end() ? nullptr : &m_Records[found->second];
    }

    void Reload() {
        m_Records.clear();
        m_Index.clear();
        for (const ResourceBinding_t* resource : GetResources() | std::views::reverse)
            if (resource->data) LoadRecords(*static_cast<CKeyValues3Context*>(resource->data)->Root());
    }

private:
    void OnResourcesAdded() override { Reload(); }

    void LoadRecords(const KeyValues3& root) {
        for (int i = 0; i < root.GetMemberCount(); ++i) {
            const char* name = root.GetMemberName(i);
            if (m_Index.contains(name) || std::ranges::count(kDataFileKeys, std::string_view(name))) continue;
            T record;
            CUtlString error;
            // What is no error elsewhere, such as a text in place of a number, would give a record that can't be right.
            if (!root.GetMember(i)->IsTable() || !LoadObject(record, *root.GetMember(i), &error) || !error.IsEmpty()) {
                Msg("Failed to load %s: %s\n", name, error.Get());
                continue;
            }
            m_Index[name] = m_Records.AddToTail(std::move(record));
        }
    }

    CUtlVector<T> m_Records;
    std::map<std::string, int, NoCaseLess> m_Index;
};
