#pragma once
// Alembic archives of the Ogawa kind: their objects and properties.
//
// Archives can be larger than the memory, so the reader asks for the bytes that it needs. Samples are only read when
// they are asked for.

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

// A file of this size, of which `read` gives `size` bytes at an offset, or fewer when it can't.
struct OgawaSource {
    uint64_t size = 0;
    std::function<std::string(uint64_t offset, uint64_t size)> read;
};

struct OgawaProperty {
    enum class Kind { Compound, Scalar, Array };
    std::string name;
    Kind kind = Kind::Compound;
    bool isText = false;                 // a string, or an array of strings
    uint8_t numberType = 0;              // of other samples: ReadOgawaNumbers
    uint8_t numberCount = 0;             // in each value: 3 for vectors
    std::string metadata;                // "geoScope=vtx;isGeomParam=true"
    std::vector<OgawaProperty> children; // of a compound

    uint64_t group = 0; // where the samples are

    const OgawaProperty* FindChild(std::string_view childName) const; // or null
};

struct OgawaObject {
    std::string name;
    std::string metadata; // "schema=AbcGeom_PolyMesh_v1;schemaBaseType=AbcGeom_GeomBase_v1"
    OgawaProperty properties;
    std::vector<OgawaObject> children;

    bool HasSchema(std::string_view schema) const;
};

struct OgawaArchive {
    std::string metadata; // "_ai_Application=Modeler 1.0;_ai_Description=Exported from: c:/art/tree.ma"
    OgawaObject top;
};

enum class OgawaError { NotAnArchive, AnotherKind }; // the second is an Alembic archive that Ogawa didn't write
struct OgawaResult {
    std::optional<OgawaArchive> archive;
    OgawaError error = OgawaError::NotAnArchive; // when there is no archive
};
OgawaResult ReadOgawa(const OgawaSource& source);

// The value of a key in the metadata of an object, a property or the archive, or "".
std::string GetOgawaMetadata(std::string_view metadata, std::string_view key);

// The texts of the property's first sample. Empty when it holds no texts, or a table of more than one dimension.
std::vector<std::string> ReadOgawaTexts(const OgawaSource& source, const OgawaProperty& property);

// The numbers of the property's first sample, those of vectors one after the other. Empty when they are no T;
// those that are true or false are bytes.
template <class T> std::vector<T> ReadOgawaNumbers(const OgawaSource& source, const OgawaProperty& property);

// The material that a mesh or a set of its faces names in its parameters; `schema` is their ".geom" or ".faceset", and
// may be null. Nothing when it names none.
std::optional<std::string> FindAlembicMaterial(const OgawaSource& source, const OgawaProperty* schema);
