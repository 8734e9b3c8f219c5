#pragma once
// What one load or save of objects carries along: the table being read or filled, where it stands in the document,
// the errors so far, and services that readers of special members ask for.
//
// A context lives on the stack for one transfer. Errors don't stop it: readers and writers report and go on, and the
// caller looks at m_bSuccess afterwards. Most callers want LoadObject and SaveObject of serialize.h instead.

#include "morv0/keyvalues3.h"
#include "morv0/parse.h"
#include "morv0/strings.h"

#include <cstdint>
#include <variant>
#include <vector>

// Objects nest less deep than this, both in files and in memory.
inline constexpr int kMaxObjectDepth = 64;

// Services are found by four characters: TransferInterfaceID("RESL").
consteval uint32_t TransferInterfaceID(const char (&text)[5]) {
    uint32_t id = 0;
    for (int i = 0; i < 4; ++i) id |= uint32_t(uint8_t(text[i])) << (8 * i);
    return id;
}

class CKV3TransferContextBase : public IErrorListener {
public:
    // A line for each error, with its place in front.
    void ReportError(const ErrorRecord_t& error) override;
    bool GetContextPath(CBufferString& path) override;

    // Up to four; a fifth is ignored.
    void AddInterface(uint32_t id, void* service);
    void* FindInterface(uint32_t id) const; // null when there is none

    bool m_bSuccess = true; // until the first error; warnings don't count
    CBufferString m_ErrorText;
    const char* m_pContextName = ""; // stands in front of every error's place

protected:
    ~CKV3TransferContextBase() = default;

private:
    struct Slot {
        uint32_t id = 0xffffffff;
        void* service = nullptr;
    };
    Slot m_Interfaces[4];
};

class CKV3TransferLoadContext final : public CKV3TransferContextBase {
public:
    bool GetContextPath(CBufferString& path) override; // "m_Manifests[2].m_nSourceLine"

    void PushObject(const KeyValues3* table) { m_Objects.push_back(table); }
    void PopObject() { m_Objects.pop_back(); }
    const KeyValues3* CurrentObject() const { return m_Objects.empty() ? nullptr : m_Objects.back(); }
    int ObjectDepth() const { return int(m_Objects.size()); }

    // The texts are not copied.
    void PushMemberName(const CKV3MemberName& name);
    void PushArrayIndex(int index) { m_Path.emplace_back(index); }
    void PushMemberText(const char* text) { m_Path.emplace_back(text); }
    void PopMemberPath() { m_Path.pop_back(); }

private:
    std::vector<const KeyValues3*> m_Objects;
    std::vector<std::variant<const char*, int, uint32_t>> m_Path; // a name, an index, or the hash of a lost name
};

enum class KV3ObjectKind : int { Plain = 1, Polymorphic = 2, Null = 3 }; // polymorphic ones name their class

class CKV3TransferSaveContext final : public CKV3TransferContextBase {
public:
    // Makes `value` what an object of that kind is written into. False, with an error, for any other kind.
    bool PrepareObjectValue(KeyValues3& value, KV3ObjectKind kind, const char* className = "");

    void PushObject(KeyValues3* table) { m_Objects.push_back(table); }
    void PopObject() { m_Objects.pop_back(); }
    KeyValues3* CurrentObject() const { return m_Objects.empty() ? nullptr : m_Objects.back(); }
    int ObjectDepth() const { return int(m_Objects.size()); }

private:
    std::vector<KeyValues3*> m_Objects;
};

// A new member of the context's current table. One that is there already is an error, and written over.
KeyValues3& AddSavedMember(CKV3TransferSaveContext& context, const CKV3MemberName& name);

// Registered as "RESL": finds the resources that members refer to.
class IKV3TransferInterface_ResourceLoad {
public:
    // Makes the handle refer to the resource that `value` names; `type` is the file extension, its first character
    // in the lowest byte. False, with an empty handle, when the value names no such resource.
    virtual bool LoadResource(CKV3TransferLoadContext& context, const KeyValues3* value, uint64_t type,
                              void* handle) = 0;

protected:
    ~IKV3TransferInterface_ResourceLoad() = default;
};
