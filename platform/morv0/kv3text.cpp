/*
 * Loads and saves whole documents by handling their first line here and passing the value to the
 * text or binary reader and writer. Data in memory goes through Load, which empties the target,
 * runs the reader it is given, and on failure empties the target again and builds the message.
 * Saving goes through Save, which lets the writer fill a string of its own and hands it over only
 * on success. A KV3Problem carries the reason, and for reading the place, from the inner functions
 * to these two.
 */
#include "morv0/kv3text.h"

#include "iface/filesystem.h"
#include "morv0/buffer.h"
#include "morv0/byteordermark.h"
#include "morv0/kv3files.h"
#include "morv0/logging.h"

namespace {

// The names and identifiers are views into the data given to ParseHeader and hold only as long as
// it does.
struct Header {
    KV3ID_t encoding, format;
    size_t size = 0; // the value begins behind it
};

// Each part ends in a blank, also the one before `-->`, and ParseHeader insists on it.
std::string HeaderLine(const KV3ID_t& encoding, const KV3ID_t& format) {
    auto part = [](const char* what, const KV3ID_t& id) {
        return std::string(what) + ":" + std::string(id.name) + ":version{" + std::string(id.identifier) + "} ";
    };
    return "<!-- kv3 " + part("encoding", encoding) + part("format", format) + "-->\n";
}

// Eats the line piece by piece from the front of `rest`; the chain of && stops at the first piece
// that doesn't fit, so after a false result the header may be half filled.
bool ParseHeader(std::string_view data, Header* header) {
    std::string_view rest = data;
    auto skip = [&](std::string_view text) {
        if (!rest.starts_with(text)) return false;
        rest.remove_prefix(text.size());
        return true;
    };
    // Without the end character this takes everything, and the skip that follows then fails on the
    // empty rest.
    auto takeUntil = [&](char end) {
        std::string_view taken = rest.substr(0, rest.find(end));
        rest.remove_prefix(taken.size());
        return taken;
    };
    auto part = [&](std::string_view what, KV3ID_t* id) {
        if (!skip(what)) return false;
        id->name = takeUntil(':');
        if (!skip(":version{")) return false;
        id->identifier = takeUntil('}');
        return skip("} ");
    };
    skip(kByteOrderMark);
    bool isHeader =
        skip("<!-- kv3 ") && part("encoding:", &header->encoding) && part("format:", &header->format) && skip("-->");
    skip("\r");
    // The data may end right behind the first line; then the value's reader gets an empty text.
    isHeader = isHeader && (rest.empty() || skip("\n"));
    // What was eaten is the difference of the lengths, so a byte order mark and the line break are
    // counted too.
    header->size = data.size() - rest.size();
    return isHeader;
}

// The identifier alone decides; names serve for the messages.
bool IsSameID(const KV3ID_t& a, const KV3ID_t& b) { return K_stricmp_fast(a.identifier, b.identifier) == 0; }

bool ReadDocument(KeyValues3& root, std::string_view data, const KV3ID_t& format, KV3Problem* problem) {
    Header header;
    if (!ParseHeader(data, &header)) {
        *problem = {1, 1, "the first line of a kv3 file is missing: <!-- kv3 encoding:… format:… -->"};
        return false;
    }
    if (!IsSameID(format, g_KV3Format_Generic) && !IsSameID(format, header.format)) {
        *problem = {1,
                    1,
                    "the file has the format '" + std::string(header.format.name) + "' {" +
                        std::string(header.format.identifier) + "}, not '" + std::string(format.name) + "' {" +
                        std::string(format.identifier) + "}"};
        return false;
    }
    std::string_view value = data.substr(header.size);
    // Gets the whole data besides the value, so that line numbers in errors count the first line
    // as well.
    if (IsSameID(header.encoding, g_KV3Encoding_Text)) return ReadKV3Text(root, data, value, problem);
    if (IsSameID(header.encoding, g_KV3Encoding_BinaryBC)) return ReadKV3Binary(root, value, problem);
    *problem = {1, 1, "the encoding '" + std::string(header.encoding.name) + "' is unknown"};
    return false;
}

// Runs `read` on the value, or on one in a context that stands in for it.
template <class Read> bool Load(KeyValues3* value, CUtlString* error, std::string_view sourceName, Read read) {
    // A value without a context is read into the root of a temporary one and copied out before
    // that context goes away. A failed load leaves the root null, so the copy makes the value null
    // too. The inner call relies on context.Root() having a context.
    if (!value->GetContext()) {
        CKeyValues3Context context;
        bool loaded = Load(context.Root(), error, sourceName, read);
        value->CopyFrom(*context.Root());
        return loaded;
    }
    value->GetContext()->EnableAnnotations();
    value->SetToNull();
    value->SetFlags(0);
    // ReadComment adds to the comments behind a value, so those of an earlier load would otherwise
    // remain in front of the new ones.
    if (value->GetAnnotation()) *value->GetAnnotationForWrite() = {};
    KV3Problem problem;
    if (read(*value, &problem)) return true;

    // The reader may have stopped in the middle, so what it built is dropped.
    value->SetToNull();
    if (value->GetAnnotation()) *value->GetAnnotationForWrite() = {};
    if (error) {
        std::string place(sourceName);
        // A line of 0 means that no place is known; then only the source name, if there is one,
        // stands before the reason.
        if (problem.line) place += "(" + std::to_string(problem.line) + ", " + std::to_string(problem.column) + ")";
        *error = place.empty() ? problem.reason : place + ": " + problem.reason;
    }
    return false;
}

// `text` comes with what must stand first, the header line or nothing, and the writer continues
// behind it.
template <class Write> bool Save(std::string text, CUtlString* error, std::string* out, Write write) {
    KV3Problem problem;
    if (!write(&text, &problem)) {
        if (error) *error = problem.reason;
        return false;
    }
    *out = std::move(text);
    return true;
}

} // namespace

bool LoadKV3(KeyValues3* value, CUtlString* error, std::string_view data, const KV3ID_t& format,
             std::string_view sourceName) {
    return Load(value, error, sourceName, [&](KeyValues3& root, KV3Problem* problem) {
        return ReadDocument(root, data, format, problem);
    });
}

bool LoadKV3(CKeyValues3Context* context, CUtlString* error, std::string_view data, const KV3ID_t& format,
             std::string_view sourceName) {
    return LoadKV3(context->Root(), error, data, format, sourceName);
}

bool LoadKV3(CKeyValues3Context* context, CUtlString* error, const CUtlBuffer& data, const KV3ID_t& format,
             std::string_view sourceName) {
    return LoadKV3(context->Root(), error, data.View(), format, sourceName);
}

bool LoadKV3FromFile(CKeyValues3Context* context, CUtlString* error, IFileSystem* files, const char* path,
                     const char* searchPath, const KV3ID_t& format) {
    CUtlBuffer data;
    if (files->ReadFile(path, searchPath, data)) return LoadKV3(context, error, data, format, path);
    // Load isn't reached on this path, so the root is emptied here.
    context->Root()->SetToNull();
    if (error) *error = std::string(path) + ": the file can't be read";
    return false;
}

bool LoadKV3Text_NoHeader(KeyValues3* value, CUtlString* error, std::string_view text, std::string_view sourceName) {
    return Load(value, error, sourceName, [&](KeyValues3& root, KV3Problem* problem) {
        // The text is its own whole document here, so positions count from its start.
        return ReadKV3Text(root, text, text, problem);
    });
}

bool SaveKV3(const KV3ID_t& encoding, const KV3ID_t& format, const KeyValues3& value, CUtlString* error,
             std::string* out) {
    auto write = IsSameID(encoding, g_KV3Encoding_BinaryBC) ? WriteKV3Binary : WriteKV3Text;
    return Save(HeaderLine(encoding, format), error, out, [&](std::string* text, KV3Problem* problem) {
        return write(value, text, problem);
    });
}

bool SaveKV3(const KV3ID_t& encoding, const KV3ID_t& format, const KeyValues3& value, CUtlString* error,
             CUtlBuffer* out) {
    std::string text;
    // The document is completed in a string first, so a failure puts nothing into the buffer.
    if (!SaveKV3(encoding, format, value, error, &text)) return false;
    out->Put(text.data(), int64_t(text.size()));
    return true;
}

bool SaveKV3Text_NoHeader(const KeyValues3& value, CUtlString* error, std::string* out) {
    return Save(
        {}, error, out, [&](std::string* text, KV3Problem* problem) { return WriteKV3Text(value, text, problem); });
}

void DebugPrintKV3(const KeyValues3* value) {
    std::string text;
    KV3Problem problem;
    if (!value)
        text = "(no value)\n";
    else if (!WriteKV3Text(*value, &text, &problem))
        text += "\n… " + problem.reason + "\n";
    // Passed as an argument, because a % in the document would be taken for a format if the text
    // stood first.
    DevMsg("%s", text.c_str());
}
