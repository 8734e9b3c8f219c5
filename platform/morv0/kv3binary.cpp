// The binary encoding of KV3 documents.
//
// Each value is a byte for its basic type and the way it is kept, one for its specific type, one for its flags, and
// its data: numbers take 8 bytes, a text ends with a zero byte, containers begin with their count (4 bytes) and
// blobs with their size (8 bytes). Members have their name, with its zero byte, before their value.

#include "morv0/keyvalues3_storage.h"
#include "morv0/kv3files.h"

// Turns a tree of values into bytes and back, both depth first and with the same order of fields,
// so a change to Write needs its counterpart in the reading methods. Write appends to the caller's
// string, while Read takes bytes off the front of Input::rest and hands the data to ReadData,
// which calls Read again for elements and members. Failure at any level returns false up to the
// root. Numbers are copied as they lie in memory, in the byte order of the machine.
struct KV3BinaryForm {
    using Storage = KeyValues3::Storage;
    static constexpr int kMinimumSize = 3; // of a value
    // Memory for so many elements or members is taken at once. For more they must be there: many nested containers
    // could each claim to fill the whole file.
    static constexpr uint32_t kTrustedCount = 4096;

    // --- Writing ---

    struct Output {
        std::string& bytes;
        std::string& problem;

        // The type of the argument decides how many bytes are written, so a changed return type of
        // a getter would change the format.
        template <class T> void Put(T number) { bytes.append(reinterpret_cast<const char*>(&number), sizeof(number)); }
        void PutText(const char* text) { bytes.append(text, std::strlen(text) + 1); }
    };

    static bool Write(const KeyValues3& value, Output& out, int depth) {
        Storage storage = value.m_storage;
        // However a text or blob is kept in memory, it is written in one form, the only one that
        // ReadData accepts.
        if (value.IsString()) storage = Storage::InlineText;
        if (value.GetType() == KV3BasicType::BinaryBlob) storage = Storage::Blob;
        if (storage == Storage::Invalid || value.m_specific == KV3SpecificType::Pointer)
            return out.problem = "a pointer or a value without a type can't be saved", false;
        if (depth > kKV3MaxDepth) return out.problem = "values are nested too deep", false;

        out.Put(storage);
        out.Put(value.m_specific);
        out.Put(value.m_flags);
        switch (storage) {
        case Storage::Null: break;
        case Storage::Bool: out.Put(value.m_bool); break;
        case Storage::Int:
        case Storage::UInt:
        // The three kinds of number share their 8 bytes, so m_uint carries each bit for bit, and
        // ReadData puts a double back without rounding.
        case Storage::Double: out.Put(value.m_uint); break;
        case Storage::InlineText: out.PutText(value.GetString()); break;
        case Storage::Blob:
            out.Put(value.GetBinaryBlobSize());
            if (value.GetBinaryBlobSize())
                out.bytes.append(reinterpret_cast<const char*>(value.GetBinaryBlob()), value.GetBinaryBlobSize());
            break;
        case Storage::Array:
            out.Put(value.GetArrayElementCount());
            for (int i = 0; i < value.GetArrayElementCount(); ++i)
                if (!Write(*value.GetArrayElement(i), out, depth + 1)) return false;
            break;
        case Storage::Table:
            out.Put(value.GetMemberCount());
            for (int i = 0; i < value.GetMemberCount(); ++i) {
                out.PutText(value.GetMemberName(i));
                if (!Write(*value.GetMember(i), out, depth + 1)) return false;
            }
            break;
        default: // packed
            // Widened to 4 bytes, which is what ReadPacked takes for the count.
            out.Put(int(value.m_packedCount));
            out.bytes.append(reinterpret_cast<const char*>(value.PackedBytes()),
                             value.m_packedCount * KeyValues3::PackedElementSize(storage));
        }
        return true;
    }

    // --- Reading: everything is checked, since the file may hold anything ---

    struct Input {
        std::string_view rest;
        // One builder serves the whole document, so tables at different places in it can share
        // their names.
        KV3TreeBuilder build;

        // Copies the bytes because the data may lie at any address, aligned or not. If too few are
        // left, nothing is taken.
        template <class T> bool Take(T* number) {
            if (rest.size() < sizeof(T)) return false;
            std::memcpy(number, rest.data(), sizeof(T));
            rest.remove_prefix(sizeof(T));
            return true;
        }
        bool TakeText(std::string_view* text) {
            size_t end = rest.find('\0');
            if (end == rest.npos) return false;
            *text = rest.substr(0, end);
            rest.remove_prefix(end + 1);
            return true;
        }
    };

    static bool Read(KeyValues3& value, Input& in, int depth) {
        Storage storage;
        KV3SpecificType specific;
        uint8_t flags;
        if (depth > kKV3MaxDepth || !in.Take(&storage) || !in.Take(&specific) || !in.Take(&flags)) return false;
        // The low 4 bits of the storage byte are the basic type: 0x23 & 15 gives 3. The specific
        // type must suit it.
        auto type = KV3BasicType(uint8_t(storage) & 15);
        if (specific == KV3SpecificType::Pointer || !KeyValues3::ValidateSpecificType(type, specific)) return false;
        if (!ReadData(value, storage, in, depth)) return false;
        // Set after ReadData, which resets the value and gives it a specific type of its own.
        value.m_specific = specific;
        value.m_flags = flags;
        return true;
    }

    static bool ReadData(KeyValues3& value, Storage storage, Input& in, int depth) {
        value.Reset(Storage::Null, KV3SpecificType::Null);
        switch (storage) {
        case Storage::Null: return true;
        case Storage::Bool: {
            uint8_t data;
            if (!in.Take(&data)) return false;
            value.SetBool(data != 0);
            return true;
        }
        case Storage::Int:
        case Storage::UInt:
        case Storage::Double: {
            uint64_t data;
            if (!in.Take(&data)) return false;
            value.Reset(storage, KV3SpecificType::Null);
            value.m_uint = data;
            return true;
        }
        case Storage::InlineText: {
            std::string_view text;
            if (!in.TakeText(&text)) return false;
            value.SetString(text);
            return true;
        }
        case Storage::Blob: {
            uint64_t size;
            if (!in.Take(&size) || size > in.rest.size()) return false;
            value.SetBinaryBlob(in.rest.data(), size);
            // Marks where the blob came from. Write saves it as Blob again, and a file that names
            // BlobFromFile itself is refused by the default case.
            value.m_storage = Storage::BlobFromFile;
            in.rest.remove_prefix(size);
            return true;
        }
        case Storage::Array: return ReadArray(value, in, depth);
        case Storage::Table: return ReadTable(value, in, depth);
        case Storage::Floats:
        case Storage::Doubles:
        case Storage::Int16s:
        case Storage::Int32s:
        case Storage::InlineUInt8s:
        case Storage::InlineInt16s: return ReadPacked(value, storage, in);
        default: return false;
        }
    }

    static bool ReadPacked(KeyValues3& value, Storage storage, Input& in) {
        uint32_t count;
        if (!in.Take(&count)) return false;
        bool isInline = storage == Storage::InlineUInt8s || storage == Storage::InlineInt16s;
        size_t size = count * KeyValues3::PackedElementSize(storage);
        bool fits = isInline ? size <= sizeof(value.m_inline) : count > 0; // an empty array has no memory to free
        // A count of 32 or more is refused whatever the size came to, so a huge count can't pass
        // through an overflow of the product. Inline elements must also fit into m_inline, where a
        // count of 0 is allowed.
        if (count >= 32 || size > in.rest.size() || !fits) return false;
        if (isInline) {
            value.Reset(storage, KV3SpecificType::Array);
            std::memcpy(value.m_inline, in.rest.data(), size);
            value.m_packedCount = uint8_t(count);
        } else {
            value.SetPackedBytes(storage, in.rest.data(), int(count), KV3SpecificType::Array);
        }
        in.rest.remove_prefix(size);
        return true;
    }

    static bool ReadArray(KeyValues3& value, Input& in, int depth) {
        uint32_t count;
        // Each value takes at least 3 bytes, so 3000 remaining bytes allow a count of 1000 at
        // most. Dividing avoids the overflow that count * 3 could have.
        if (!in.Take(&count) || count > in.rest.size() / kMinimumSize) return false;
        value.SetToEmptyArray();
        value.ReserveElements(int(std::min(count, kTrustedCount)));
        for (uint32_t i = 0; i < count; ++i)
            if (!Read(*value.ArrayAddToTail(), in, depth + 1)) return false;
        return true;
    }

    // Members are gathered first and handed over together, since SetMembers needs the whole list
    // to find names it can share.
    static bool ReadTable(KeyValues3& value, Input& in, int depth) {
        uint32_t count;
        if (!in.Take(&count) || count > in.rest.size() / kMinimumSize) return false;
        std::vector<KV3TreeBuilder::Member> members;
        members.reserve(std::min(count, kTrustedCount));
        for (uint32_t i = 0; i < count; ++i) {
            KV3TreeBuilder::Member& member = members.emplace_back();
            member.value = in.build.NewValue();
            std::string_view name;
            if (!in.TakeText(&name)) return false;
            // The hash ignores case, so "Name" and "name" get the same one, and SetMembers sets
            // sameHashes if a table has both.
            member.hash = MurmurHash2LowerCase(name);
            member.name = in.build.KeepName(member.hash, name);
            if (!Read(*member.value, in, depth + 1)) return false;
        }
        // SetMembers gives the position of a repeated name, which makes the whole document
        // invalid; -1 means there was none.
        return in.build.SetMembers(value, members) < 0;
    }
};

// On failure the string keeps what was appended up to the value that can't be saved.
bool WriteKV3Binary(const KeyValues3& value, std::string* out, KV3Problem* problem) {
    KV3BinaryForm::Output output{*out, problem->reason};
    return KV3BinaryForm::Write(value, output, 0);
}

// The root must have a context, for the builder. Bytes left over after the root value count as
// damage, too, and after a failure the root may hold a part of the document.
bool ReadKV3Binary(KeyValues3& root, std::string_view data, KV3Problem* problem) {
    KV3BinaryForm::Input input{data, KV3TreeBuilder(*root.GetContext())};
    if (KV3BinaryForm::Read(root, input, 0) && input.rest.empty()) return true;
    problem->reason = "the binary data is damaged";
    return false;
}
