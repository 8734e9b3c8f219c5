/*
 * Stores saved data as a tree of items: values with their bytes, and blocks with items of their
 * own. m_Open is the stack of open blocks; writing appends to the innermost one, and reading moves
 * through its items. Single values have to be read in the order in which they were written, while
 * ReadFields looks up the fields of a record by name. Load has to come before reading, since it
 * goes back to the root.
 */
#include "standin/savedgame.h"

#include <algorithm>
#include <cstring>

// For single values; records bring the sizes of their fields in their own tables.
static size_t GetSize(FieldType_t type) {
    switch (type) {
    case FIELDTYPE_BOOLEAN:
    case FIELDTYPE_CHARACTER:
    case FIELDTYPE_UINT8: return 1;
    case FIELDTYPE_VECTOR2D:
    case FIELDTYPE_INT64:
    case FIELDTYPE_UINT64:
    case FIELDTYPE_FLOAT64: return 8;
    case FIELDTYPE_VECTOR:
    case FIELDTYPE_POSITION_VECTOR:
    case FIELDTYPE_QANGLE: return 12;
    case FIELDTYPE_QUATERNION:
    case FIELDTYPE_VECTOR4D: return 16;
    default: return 4;
    }
}

static std::span<const std::byte> BytesOf(const void* value, size_t size) {
    return {static_cast<const std::byte*>(value), size};
}

// --- Blocks ---------------------------------------------------------------------------------------------------

void SavedGame::Load(float time) {
    // Starting again at the first item is what allows repeated loading. From here on, StartBlock
    // enters blocks instead of adding them.
    m_Open = {{&m_Root, 0}};
    m_flLoadTime = time;
    m_bLoading = true;
}

SavedGame::Item& SavedGame::Add(const char* name, std::span<const std::byte> bytes) {
    // Just the innermost block grows. The vectors of the blocks around it don't change until it is
    // closed, so the pointers in m_Open stay valid.
    return m_Open.back().block->items.emplace_back(Item{name, {bytes.begin(), bytes.end()}, {}});
}

SavedGame::Item* SavedGame::Next() {
    Place& place = m_Open.back();
    return place.next < place.block->items.size() ? &place.block->items[place.next] : nullptr;
}

void SavedGame::StartNamedBlock(const char* name) { Open(Add(name)); }

// Looks at the next item alone. If its name differs, the position stays, so the caller can try
// another name.
bool SavedGame::EnterBlock(const char* name) {
    Item* item = Next();
    if (!item || item->name != name) return false;
    ++m_Open.back().next;
    Open(*item);
    return true;
}

void SavedGame::StartBlock() {
    if (m_bLoading)
        EnterBlock("");
    else
        StartNamedBlock("");
}
void SavedGame::EndBlock() { m_Open.pop_back(); }

// --- Values ---------------------------------------------------------------------------------------------------

void SavedGame::WriteInt(int32_t value) { Add("", BytesOf(&value, sizeof value)); }
int32_t SavedGame::ReadInt() {
    // Remains 0 when no item is left, since ReadField then changes nothing.
    int32_t value = 0;
    ReadField("", FIELDTYPE_INTEGER, &value);
    return value;
}

void SavedGame::WriteField(const char* name, FieldType_t type, const void* value) {
    if (type != FIELDTYPE_STRING) {
        Add(name, BytesOf(value, GetSize(type)));
        return;
    }
    // The value is a pointer to the text's pointer, and the text must not be null. Its zero byte
    // is stored too, because ReadField hands out the stored bytes as a C string.
    const char* text = *static_cast<const char* const*>(value);
    Add(name, BytesOf(text, std::strlen(text) + 1));
}

// The name isn't compared; the position decides. A string that is read points into the item
// instead of being copied. For other types, the smaller of both sizes is copied.
void SavedGame::ReadField(const char*, FieldType_t type, void* value) {
    const Item* item = Next();
    if (!item) return;
    ++m_Open.back().next;
    if (type == FIELDTYPE_STRING)
        *static_cast<const char**>(value) = reinterpret_cast<const char*>(item->bytes.data());
    else
        std::memcpy(value, item->bytes.data(), std::min(GetSize(type), item->bytes.size()));
}

const char* SavedGame::GetString(uint32_t number) { return m_Strings[number].c_str(); }
// The number is the index, so the first string gets 0. A deque doesn't move its strings when it
// grows at the end, so what GetString returned stays valid.
uint32_t SavedGame::AddString(const char* text) {
    m_Strings.push_back(text);
    return uint32_t(m_Strings.size() - 1);
}

// --- Records --------------------------------------------------------------------------------------------------

void SavedGame::WriteFields(const char* name, const void* record, const SaveRestoreField_t* fields, int count) {
    StartNamedBlock(name);
    for (const SaveRestoreField_t& field : std::span(fields, size_t(count))) {
        const std::byte* values = static_cast<const std::byte*>(record) + field.offset;
        if (field.type != FIELDTYPE_EMBEDDED) {
            Item& item = Add(field.name, {values, size_t(field.size) * size_t(field.count)});
            // Times are stored relative to the time of saving: 1005 saved at 1000 becomes 5, and
            // after Load(10) ReadFields makes it 15.
            for (size_t i = 0; field.type == FIELDTYPE_TIME && i < item.bytes.size(); i += sizeof(float)) {
                float time;
                std::memcpy(&time, &item.bytes[i], sizeof time);
                time -= m_flTime;
                std::memcpy(&item.bytes[i], &time, sizeof time);
            }
            continue;
        }
        // An array of records becomes one block with an unnamed block per element, which lets
        // ReadFields compare their number.
        StartNamedBlock(field.name);
        for (int i = 0; i < field.count; ++i)
            WriteFields("", values + size_t(i) * field.size, field.fields, field.fieldCount);
        EndBlock();
    }
    EndBlock();
}

bool SavedGame::ReadFields(const char* name, void* record, const SaveRestoreField_t* fields, int count) {
    if (!EnterBlock(name)) return false;
    std::vector<Item>& items = m_Open.back().block->items;
    for (const SaveRestoreField_t& field : std::span(fields, size_t(count))) {
        // Fields may have been added, removed or moved since saving. One that isn't found, or
        // whose size or count differs, keeps the value that the record already has.
        const auto item = std::ranges::find(items, field.name, &Item::name);
        if (item == items.end()) continue;
        std::byte* values = static_cast<std::byte*>(record) + field.offset;
        if (field.type == FIELDTYPE_EMBEDDED) {
            if (item->items.size() != size_t(field.count)) continue;
            Open(*item);
            for (int i = 0; i < field.count; ++i)
                ReadFields("", values + size_t(i) * field.size, field.fields, field.fieldCount);
            EndBlock();
        } else if (item->bytes.size() == size_t(field.size) * size_t(field.count)) {
            std::ranges::copy(item->bytes, values);
            for (int i = 0; field.type == FIELDTYPE_TIME && i < field.count; ++i)
                reinterpret_cast<float*>(values)[i] += m_flLoadTime;
        }
    }
    EndBlock();
    return true;
}
