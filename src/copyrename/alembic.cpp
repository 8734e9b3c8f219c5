// Alembic archives. Models take over the materials that their meshes name; an archive itself is never rewritten.

#include "common/html.h"
#include "copyrename/create.h"
#include "copyrename/scenefile.h"
#include "copyrename/visitor.h"
#include "formats/ogawa.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "morv0/logging.h"

#include <set>

namespace {

constexpr char kErrorMaterial[] = "materials/error.kmat";

// The file stays open for as long as its bytes are asked for.
class ArchiveFile {
public:
    // When the file can't be opened, the source stays without a reader, and Read answers with an
    // empty result instead of using it.
    explicit ArchiveFile(const char* path) : m_File(g_pFullFileSystem->Open(path, "rb")) {
        if (!m_File) return;
        m_Source.size = g_pFullFileSystem->Size(m_File);
        // The function keeps a pointer to this object, so a source from GetSource can be read just
        // as long as the ArchiveFile lives.
        m_Source.read = [this](uint64_t offset, uint64_t size) {
            std::string bytes(size, '\0');
            g_pFullFileSystem->Seek(m_File, int64_t(offset));
            const int64_t count = g_pFullFileSystem->Read(bytes.data(), int64_t(size), m_File);
            // A short read gives a shorter string and a failed one, with a negative count, an
            // empty string. The size of the result tells how much was really read.
            bytes.resize(std::max<int64_t>(count, 0));
            return bytes;
        };
    }
    ~ArchiveFile() {
        if (m_File) g_pFullFileSystem->Close(m_File);
    }
    ArchiveFile(const ArchiveFile&) = delete;

    OgawaResult Read() const { return m_File ? ReadOgawa(m_Source) : OgawaResult{}; }
    const OgawaSource& GetSource() const { return m_Source; }

private:
    const FileHandle_t m_File;
    OgawaSource m_Source;
};

// Listing an archive collects its source scene and its materials as references. In the other pass
// nothing is written to the archive, and what concerns it goes to the report.
class CCopyRename_ABC final : public CCopyRename_SceneFile {
public:
    using CCopyRename_SceneFile::CCopyRename_SceneFile;

    bool FixupReferences(CReferenceVisitor& visit) override {
        const char* path = visit.GetPath().c_str();
        // Must live until ListMaterials is done: the archive holds the tree of objects, but the
        // values of properties are still read from the file through GetSource.
        const ArchiveFile file(path);
        const OgawaResult result = file.Read();
        if (!result.archive) {
            constexpr int kHdf5 = 0; // as the format's own library counts
            if (result.error == OgawaError::AnotherKind)
                Warning("Alembic Ogawa support only, unsupported Alembic archive type :: %d:: %s\n", kHdf5, path);
            else
                Warning("Couldn't open or invalid Alembic archive :: %s\n", path);
            // A listing fails here, since its references would be incomplete. Otherwise the file
            // is still accepted, with a warning in the report.
            if (visit.IsListing()) return false;
            // It goes as it is, as all archives do.
            visit.Report(
                "<font color = yellow>&nbsp;&nbsp;WARNING: This Alembic archive can't be read, so nobody knows "
                "what it refers to: {name}</font><br>\n");
            return true;
        }
        // The source scene matters in both passes, as its move is reported too. Materials matter
        // to the listing alone.
        FixupSourceFile(visit, GetOgawaMetadata(result.archive->metadata, "_ai_Description"));
        if (visit.IsListing()) ListMaterials(file.GetSource(), result.archive->top);
        m_nState = ECopyRenameState::Complete;
        return true;
    }

private:
    void FixupSourceFile(CReferenceVisitor& visit, const std::string& description) {
        // The scene's path is what follows the prefix: "Exported from: C:/a/b.ma" gives
        // "C:/a/b.ma". A description without the prefix, or with nothing after it, names no scene.
        const std::optional<std::string> path = K_StringAfterPrefix(description, "Exported from: ");
        if (!path || path->empty()) return;
        CBufferString warnings; // most scenes come from machines of others
        // What is resolved here is the name that both passes use, so a listed scene is found again
        // among the moved files. The warnings are dropped.
        const std::string found = ResolveDCCFilePath(*path, warnings, &visit.m_Request);
        if (visit.IsListing()) return AddAdditionalFileReference(found);
        if (const CopyRenameFileEntry_t* move = visit.FindMovedFile(found))
            visit.m_Report.Append(
                FormatHtml("<font color = yellow><br>&nbsp;&nbsp;&nbsp;&nbsp;ABC ReMap DCC file: %s<br> "
                           "&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;To: %s<br>\n"
                           "&nbsp;&nbsp;&nbsp;&nbsp;UNIMPLEMENTED</font><br>\n",
                           found,
                           move->destinationPath));
    }

    void ListMaterials(const OgawaSource& source, const OgawaObject& object) {
        if (object.HasSchema("AbcGeom_PolyMesh_v1") || object.HasSchema("AbcGeom_SubD_v1"))
            ListMeshMaterials(source, object);
        // Goes on below meshes as well, because a mesh can have other meshes among its
        // descendants.
        for (const OgawaObject& child : object.children) ListMaterials(source, child);
    }

    void ListMeshMaterials(const OgawaSource& source, const OgawaObject& mesh) {
        // One of a list of materials for each face.
        const OgawaProperty* geometry = mesh.properties.FindChild(".geom");
        // Each step passes a null on, so an archive that lacks one of these levels ends up without
        // values and goes on to the face sets.
        const OgawaProperty* parameters = geometry ? geometry->FindChild(".arbGeomParams") : nullptr;
        const OgawaProperty* indexed = parameters ? parameters->FindChild("kmat") : nullptr;
        const OgawaProperty* values = indexed ? indexed->FindChild(".vals") : nullptr;
        if (values && values->kind == OgawaProperty::Kind::Array) {
            const std::vector<std::string> texts = ReadOgawaTexts(source, *values);
            // The set drops repetitions without regard to case, as the list may name the same
            // material for many faces: "a.kmat", "A.kmat", "b.kmat" add two materials.
            for (const std::string& text : std::set<std::string, NoCaseLess>(texts.begin(), texts.end()))
                AddMaterial(text);
            // An empty list says nothing about the faces, so the face sets are asked instead.
            if (!texts.empty()) return;
        }
        // One for each set of faces, which may be called like it, and one for the rest.
        const auto countNumbers = [&](const OgawaProperty* schema, const char* name) {
            // A missing schema or property counts as zero numbers.
            const OgawaProperty* numbers = schema ? schema->FindChild(name) : nullptr;
            return numbers ? ReadOgawaNumbers<int32_t>(source, *numbers).size() : 0;
        };
        // The mesh's own material, for faces outside all sets. It is empty when the mesh names
        // none.
        const std::optional<std::string> own = FindAlembicMaterial(source, geometry);
        bool hasFaceSets = false;
        size_t facesInSets = 0;
        for (const OgawaObject& child : mesh.children) {
            if (!child.HasSchema("AbcGeom_FaceSet_v1")) continue;
            const OgawaProperty* faces = child.properties.FindChild(".faceset");
            // A set without a material of its own is taken to be named after it.
            AddMaterial(FindAlembicMaterial(source, faces).value_or(child.name));
            hasFaceSets = true;
            // The sum is needed just to see whether the mesh's own material is still used, so
            // without one the arrays aren't read.
            if (own) facesInSets += countNumbers(faces, ".faces");
        }
        // Without face sets the mesh's own material is added, or the error material if it has
        // none. With sets, its own is added when they leave faces over: sets of 4 and 3 faces in a
        // mesh of 10 give 7 < 10, so it counts, while 4 and 6 cover the mesh and it doesn't. Sets
        // on a mesh without its own material add nothing more.
        if (!hasFaceSets || (own && facesInSets < countNumbers(geometry, ".faceCounts")))
            AddMaterial(own.value_or(kErrorMaterial));
    }
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateAlembicHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<CCopyRename_ABC>(origin);
}
