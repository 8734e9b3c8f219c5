#pragma once
// Tells the host's save system what declared records consist of.

#include "iface/saverestore.h"
#include "schemalib/decl.h"

#include <map>
#include <vector>

class CSaveTables {
public:
    // Without the members that aren't stored. The tables stay where they are as long as this object does.
    std::span<const SaveRestoreField_t> Get(const ClassInfo& record);
    std::span<const SaveRestoreField_t> GetForArray(const TypeInfo& element); // of each element, which may be a value

private:
    SaveRestoreField_t Describe(const char* name, const TypeInfo& type, uint32_t offset);
    std::map<const ClassInfo*, std::vector<SaveRestoreField_t>> m_Records;
    std::map<const TypeInfo*, SaveRestoreField_t> m_Elements;
};
