#pragma once
// A saved game in memory.
//
//     SavedGame game;
//     game.m_flTime = 1000; // of the game's clock, when it is saved,
//     record.Save(game);
//     game.Load(10);        // and when it is loaded, which may be done again and again
//     record.Restore(game);

#include "iface/saverestore.h"

#include <cstddef>
#include <deque>
#include <span>
#include <string>
#include <vector>

class SavedGame final : public ISave, public IRestore {
public:
    float m_flTime = 0;
    void Load(float time = 0);

    void WriteInt(int32_t value) override;
    void WriteField(const char* name, FieldType_t type, const void* value) override;
    void StartBlock() override;
    void EndBlock() override;
    const char* GetString(uint32_t number) override;
    void StartNamedBlock(const char* name) override;
    void WriteFields(const char* name, const void* record, const SaveRestoreField_t* fields, int count) override;

    int32_t ReadInt() override;
    void ReadField(const char* name, FieldType_t type, void* value) override;
    uint32_t AddString(const char* text) override;
    bool EnterBlock(const char* name) override;
    bool ReadFields(const char* name, void* record, const SaveRestoreField_t* fields, int count) override;

private:
    struct Item {
        std::string name;
        std::vector<std::byte> bytes; // of a value
        std::vector<Item> items;      // of a block
    };
    struct Place {
        Item* block;
        size_t next; // of its items, when loading
    };
    Item& Add(const char* name, std::span<const std::byte> bytes = {});
    Item* Next();
    void Open(Item& block) { m_Open.push_back({&block, 0}); }

    Item m_Root;
    std::vector<Place> m_Open{{&m_Root, 0}};
    bool m_bLoading = false;
    float m_flLoadTime = 0;
    std::deque<std::string> m_Strings;
};
