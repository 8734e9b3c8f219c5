#pragma once
// Saved games. The host asks for each member of a special type to be written and read by its own operations. Whole
// records are written as blocks with a name and a table of their members, so that a later version can read them.

#include <cstdint>

// The types of single values, with the numbers that saved games hold.
enum FieldType_t : uint8_t {
    FIELDTYPE_VOID = 0,
    FIELDTYPE_FLOAT = 1,
    FIELDTYPE_STRING = 2, // a text that somebody else keeps
    FIELDTYPE_VECTOR = 3,
    FIELDTYPE_QUATERNION = 4,
    FIELDTYPE_INTEGER = 5,
    FIELDTYPE_BOOLEAN = 6,
    FIELDTYPE_CHARACTER = 8,
    FIELDTYPE_COLOR = 9,
    FIELDTYPE_EMBEDDED = 10, // a record in the record
    FIELDTYPE_EHANDLE = 13,
    FIELDTYPE_POSITION_VECTOR = 14,
    FIELDTYPE_TIME = 15, // a float: seconds on the game's clock, which loading moves to the clock of then
    FIELDTYPE_VECTOR2D = 25,
    FIELDTYPE_INT64 = 26,
    FIELDTYPE_VECTOR4D = 27,
    FIELDTYPE_RESOURCE = 28,
    FIELDTYPE_CSTRING = 30,
    FIELDTYPE_HSCRIPT = 31,
    FIELDTYPE_VARIANT = 32,
    FIELDTYPE_UINT64 = 33,
    FIELDTYPE_FLOAT64 = 34,
    FIELDTYPE_UINT32 = 37,
    FIELDTYPE_STRINGTOKEN = 38,
    FIELDTYPE_QANGLE = 39,
    FIELDTYPE_HSCRIPT_LIGHTBINDING = 48,
    FIELDTYPE_JS_VALUE = 49,
    FIELDTYPE_JS_OBJECT = 50,
    FIELDTYPE_JS_ARRAY = 51,
    FIELDTYPE_JS_RAW_ARGS = 52,
    FIELDTYPE_UINT8 = 57,
};

// A member of a record.
struct SaveRestoreField_t {
    FieldType_t type = FIELDTYPE_VOID;
    const char* name = nullptr;
    uint32_t offset = 0;                        // in the record
    uint32_t size = 0;                          // of one value
    int count = 1;                              // how many there are, one after the other
    const SaveRestoreField_t* fields = nullptr; // of an embedded record
    int fieldCount = 0;
};

class ISave {
public:
    virtual void WriteInt(int32_t value) = 0;
    // `value` points to the value itself; of a text, to a const char*.
    virtual void WriteField(const char* name, FieldType_t type, const void* value) = 0;
    virtual void StartBlock() = 0;
    virtual void EndBlock() = 0;
    virtual const char* GetString(uint32_t number) = 0; // see IRestore::AddString
    virtual void StartNamedBlock(const char* name) = 0; // EndBlock ends it
    virtual void WriteFields(const char* name, const void* record, const SaveRestoreField_t* fields, int count) = 0;

protected:
    ~ISave() = default;
};

class IRestore {
public:
    virtual int32_t ReadInt() = 0;
    // A text is kept by the save system.
    virtual void ReadField(const char* name, FieldType_t type, void* value) = 0;
    virtual void StartBlock() = 0;
    virtual void EndBlock() = 0;
    // Texts by number, for values that are 32 bits wide.
    virtual uint32_t AddString(const char* text) = 0;
    // These are false, and nothing is read, when what comes next has another name. Members that weren't saved, or in
    // another number, stay as they are.
    virtual bool EnterBlock(const char* name) = 0;
    virtual bool ReadFields(const char* name, void* record, const SaveRestoreField_t* fields, int count) = 0;

protected:
    ~IRestore() = default;
};

struct SaveRestoreFieldInfo_t {
    const char* name;
    void* field; // the first value
    int count;   // how many there are, one after the other
};

class ISaveRestoreOps {
public:
    virtual void Save(const SaveRestoreFieldInfo_t& info, ISave& save) = 0;
    virtual void Restore(const SaveRestoreFieldInfo_t& info, IRestore& restore) = 0;
    virtual bool IsEmpty(const SaveRestoreFieldInfo_t& info) = 0;
    virtual void MakeEmpty(const SaveRestoreFieldInfo_t&) {}
    virtual bool Parse(const SaveRestoreFieldInfo_t&, const char* /*text*/) { return false; }

protected:
    ~ISaveRestoreOps() = default;
};
