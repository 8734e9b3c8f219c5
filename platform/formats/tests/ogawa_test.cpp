/*
 * Checks the Ogawa reader in two ways: by flattening whole archives into lines of text, and by
 * feeding it damaged or foreign bytes. An archive's bytes are wrapped in an OgawaSource, ReadOgawa
 * builds the tree from it, and the Describe functions walk that tree depth first. Property texts
 * are fetched through the same source during the walk, so both source and bytes must still exist
 * then.
 */
#include "formats/ogawa.h"

#include "morv0/files.h"

#include <gtest/gtest.h>

namespace {

using Texts = std::vector<std::string>;

std::string ReadArchive(const char* name) {
    // A file that can't be read gives an empty string, and the first test then stops at its
    // ASSERT_TRUE.
    return ReadWholeFile(FromNativePath(std::string("alembic/") + name)).value_or("");
}

// The source keeps a reference to the string, which must outlive it. The offset is tested because
// substr throws for a position beyond the end; a size that reaches too far is merely cut.
OgawaSource Source(const std::string& bytes) {
    return {bytes.size(), [&bytes](uint64_t offset, uint64_t size) {
                return offset > bytes.size() ? std::string() : bytes.substr(offset, size);
            }};
}

// "mesh/wood" and so on, with every text property below it, so that a whole archive can be compared.
void Describe(const OgawaSource& source, const OgawaProperty& property, const std::string& path, Texts& out) {
    for (const OgawaProperty& child : property.children) {
        // Names such as ".geom" bring a dot of their own, hence the double dots: "/group/tree" +
        // '.' + ".geom" gives "/group/tree..geom".
        std::string name = path + '.' + child.name;
        for (const std::string& text : ReadOgawaTexts(source, child)) out.push_back(name + '=' + text);
        Describe(source, child, name, out);
    }
}
void Describe(const OgawaSource& source, const OgawaObject& object, const std::string& path, Texts& out) {
    Describe(source, object.properties, path, out);
    for (const OgawaObject& child : object.children) {
        std::string name = path + '/' + child.name;
        // An object's line comes before its properties and children, and the expected lists depend
        // on this order.
        out.push_back(name + ' ' + GetOgawaMetadata(child.metadata, "schema"));
        Describe(source, child, name, out);
    }
}

} // namespace

TEST(Ogawa, ArchivesGiveTheirObjectsAndTexts) {
    struct Case {
        const char* file;
        Texts contents;
    };
    const Case cases[] = {
        {"indexed.abc",
         {"/group AbcGeom_Xform_v3",
          "/group/tree AbcGeom_PolyMesh_v1",
          "/group/tree..geom..arbGeomParams.kmat..vals=materials/tree/bark.kmat",
          "/group/tree..geom..arbGeomParams.kmat..vals=materials/tree/leaf",
          "/group/tree..geom..arbGeomParams.kmat..vals=Materials/Tree/Bark.kmat"}},
        {"facesets.abc",
         {"/crate AbcGeom_PolyMesh_v1",
          "/crate/wood AbcGeom_FaceSet_v1",
          "/crate/wood..faceset..userProperties.FBX_kmatPath=materials/crate/wood.kmat",
          "/crate/iron AbcGeom_FaceSet_v1",
          "/crate/iron..faceset..arbGeomParams.kmat=materials\\crate\\iron.tga",
          "/bare AbcGeom_PolyMesh_v1"}},
    };
    for (const Case& c : cases) {
        std::string bytes = ReadArchive(c.file);
        OgawaSource source = Source(bytes);
        OgawaResult result = ReadOgawa(source);
        ASSERT_TRUE(result.archive) << c.file;
        Texts contents;
        Describe(source, result.archive->top, "", contents);
        EXPECT_EQ(contents, c.contents);
    }
    std::string bytes = ReadArchive("indexed.abc");
    EXPECT_EQ(GetOgawaMetadata(ReadOgawa(Source(bytes)).archive->metadata, "_ai_Description"),
              "Exported From: C:/art/source/tree.ma");
}

TEST(Ogawa, DamagedArchivesAreRefusedOrReadInPart) {
    std::string whole = ReadArchive("facesets.abc");
    for (size_t size = 0; size < whole.size(); ++size) {
        std::string cut = whole.substr(0, size);
        EXPECT_FALSE(ReadOgawa(Source(cut)).archive) << size;
    }
    // Wrong offsets, sizes and counts: whatever comes of them, the reader ends and stays within the file.
    for (size_t i = 8; i < whole.size(); ++i) {
        // The first eight bytes stay intact, so damage begins at the root's position. In the
        // highest byte of a stored position, \xff also sets the bit that marks data, while \x7f
        // gives a huge position without it.
        for (char value : {'\0', '\x7f', '\xff'}) {
            std::string broken = whole;
            broken[i] = value;
            OgawaSource source = Source(broken);
            // Damage may go unnoticed by ReadOgawa, so the texts are read as well. Their contents
            // aren't compared.
            if (OgawaResult result = ReadOgawa(source); result.archive) {
                Texts contents;
                Describe(source, result.archive->top, "", contents);
            }
        }
    }
}

TEST(Ogawa, AnotherKindOfArchiveIsTold) {
    // The bytes before the first space are the signature of HDF5 files.
    std::string hdf5 = "\x89HDF\r\n\x1a\n and what follows";
    EXPECT_EQ(ReadOgawa(Source(hdf5)).error, OgawaError::AnotherKind);
    EXPECT_EQ(ReadOgawa(Source("text")).error, OgawaError::NotAnArchive);
}
