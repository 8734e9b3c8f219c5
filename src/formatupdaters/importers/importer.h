#pragma once
// Text files of older tools as element documents.
//
// An importer is an encoding whose files have no first line that names them: the caller names the importer instead. It
// is a row here, with a function that makes elements of a text and perhaps one that writes them.

#include "datamodel/documents.h"
#include "morv0/keyvalues.h"

#include <span>
#include <string>
#include <vector>

class CDmAttribute;
class CDmElement;

struct ImportSource {
    std::string_view text;
    std::string name; // of the file, for messages and for files beside it
    DmFileId_t file;  // that the elements belong to
};

struct Importer {
    const char *name, *description;
    const char* format; // of the document
    // The root, or null with a warning.
    CDmElement* (*read)(const ImportSource& source);
    // False, with a warning, when the text can't hold the document. Null: there is no such text.
    bool (*write)(const CDmElement& root, std::string* text) = nullptr;
};

std::span<const Importer> GetImporters();
std::unique_ptr<IDmSerializer> MakeImporterSerializer(const Importer& importer);

// --- The importers ---

CDmElement* ReadKeyValues(const ImportSource& source); // any key-value text: keyvalues.cpp
CDmElement* ReadCommentary(const ImportSource& source);
bool WriteKeyValues(const CDmElement& root, std::string* text);

CDmElement* ReadActBusy(const ImportSource& source); // what idle characters do: actbusy.cpp
bool WriteActBusy(const CDmElement& root, std::string* text);

CDmElement* ReadMaterial(const ImportSource& source); // material.cpp
bool WriteMaterial(const CDmElement& root, std::string* text);

CDmElement* ReadMakeSheet(const ImportSource& source);            // sheets of textures: makesheet.cpp
CDmElement* ReadTextureConfiguration(const ImportSource& source); // texture.cpp

// --- For importers of key-value text ---

// The block that the file consists of, also when it is missing.
bool ReadTopBlock(const ImportSource& source, KeyValues* block);
bool SaveKeyValues(const KeyValues& keys, std::string* text);

std::vector<const CDmAttribute*> GetAttributes(const CDmElement& element); // without the name, the oldest first
// The same number, so that it reads back as a float.
std::string ToFloatText(const std::string& number);
