/*
 * Copies a batch of files, leads the references inside the copies to the new names and compiles
 * the result. A batch with a move in it goes to CopyOrMoveAssets as a whole. Otherwise paths and
 * version control are settled before the first change, and then each entry is copied and fixed up
 * in turn. The compile waits for the last entry and is skipped after any failure. The result
 * collects the report, the success and the number of files fixed up on the way.
 */
#include "shiftwell/runs/batch.h"

#include "common/html.h"
#include "iface/assetsystem.h"
#include "iface/filesystem.h"
#include "iface/globals.h"
#include "iface/p4.h"
#include "morv0/buffer.h"
#include "morv0/kv3text.h"
#include "morv0/text.h"
#include "shiftwell/runs/assetrun.h"
#include "shiftwell/runs/compile.h"
#include "shiftwell/runs/fileoperations.h"
#include "shiftwell/runs/report.h"

#include <algorithm>

// --- Rewriting references ---

static void FixupKV3ResourceReferences(const CopyRenameBatch_t& batch, KeyValues3* root, CBufferString* report) {
    for (CKeyValues3Iterator it(root); it.IsValid(); it.Advance()) {
        const KV3SpecificType type = it.Current()->GetSpecificType();
        // A plain string stays as it is, even if it reads like the name of an asset.
        if (type != KV3SpecificType::Resource && type != KV3SpecificType::ResourceName) continue;
        // A copy, since the value changes below while the loop still compares. With the entries a
        // to b and b to c, a reference to a becomes b and is not led on to c.
        const std::string reference = it.Current()->GetString();
        for (const CopyRenameFileBase_t& entry : batch.entries) {
            if (entry.sourceName != reference) continue;
            // The type is passed along so that the value remains a resource reference.
            it.Current()->SetString(entry.destinationName, type);
            report->Append(
                FormatHtml(" - Fixed-up reference: '%s' -> '%s'<br>\n", entry.sourceName, entry.destinationName));
        }
    }
}

static bool FixupKpcfReferences(const CopyRenameBatch_t& batch, const char* file, CBufferString* report) {
    const auto fail = [&](const std::string& problem) {
        report->Append(FormatHtml("<font color=red>ERROR: %s.</font><br>\n", problem));
        return false;
    };
    report->Append(FormatHtml("Fixing up references in KPCF file:<br>%s<br><br>\n", file));
    CUtlBuffer data;
    if (!g_pFullFileSystem->ReadFile(file, nullptr, data)) return fail("Failed to read file");

    CKeyValues3Context document;
    document.EnableAnnotations(); // keeps the comments
    CUtlString error;
    if (!LoadKV3(&document, &error, data, g_KV3Format_ParticleSystem)) return fail("Failed to load kv3: " + error);
    FixupKV3ResourceReferences(batch, document.Root(), report);

    // The whole text is built in memory first. If loading or saving fails, the file keeps what it
    // had.
    CUtlBuffer fixed;
    if (!SaveKV3(g_KV3Encoding_Text, g_KV3Format_ParticleSystem, *document.Root(), &error, &fixed))
        return fail("Failed to save kv3: " + error);
    return g_pFullFileSystem->WriteFile(file, nullptr, fixed) || fail("Failed to write fixed-up data");
}

// The extension stands without its dot. Another format needs a function of this form and a row
// here.
constexpr struct {
    bool (*fixup)(const CopyRenameBatch_t& batch, const char* file, CBufferString* report);
    std::string_view extension;
} kFixups[] = {{FixupKpcfReferences, "kpcf"}};

static bool FixupFile(const CopyRenameBatch_t& batch, const CUtlString& path, CopyRenameResult_t& result) {
    const std::string extension = GetFileExtension(path);
    const auto* row = std::ranges::find_if(kFixups, [&](const auto& r) { return r.extension == extension; });
    if (row == std::end(kFixups)) {
        result.report->Append(FormatHtml(
            "WARNING: Could not fixup destination file '%s' - unhandled extension '%s'.<br>\n", path, extension));
        // The file has been copied by now, but the batch counts as failed and will not be
        // compiled.
        return false;
    }
    // In a preview the copy has not been made, so there is nothing to read. The file is still
    // counted, as one that would be fixed up.
    if (!batch.bExecute)
        result.report->Append(
            FormatHtml("<font color = orange>PREVIEW: Fix up references for file:<br>%s<br></font>\n", path));
    else if (!row->fixup(batch, path.c_str(), result.report))
        return false;
    ++result.nFixedUp;
    return true;
}

// --- The batch ---

static bool CompileFiles(const CopyRenameBatch_t& batch, const CopyRenameResult_t& result) {
    if (!batch.bExecute) {
        result.report->Append("Would compile resulting files. [PREVIEW]<br>\n");
        // The caller replaces its verdict with this answer, so earlier failures have to be passed
        // on.
        return result.bSuccess;
    }
    result.report->Append("Compiling resulting files...<br>\n");
    if (!result.bSuccess) {
        result.report->Append("<font color=red>Skipping compile due to earlier failures - see above.</font><br>\n");
        return false;
    }
    // A failure does not end the loop: the report shows the outcome for each file.
    bool succeeded = true;
    for (const CopyRenameFileBase_t& entry : batch.entries) {
        result.report->Append(FormatHtml("%s: \n", entry.destinationName));
        succeeded &= CompileForReport(entry.destinationPath, batch.changelistDescription, result.report);
    }
    return succeeded;
}

static void CopyFiles(const CopyRenameBatch_t& batch, CopyRenameResult_t& result) {
    if (batch.bExecute && batch.bUsePerforce && !batch.changelistDescription.empty())
        g_pP4->SetChangelistDescription(batch.changelistDescription.c_str());

    // Filled in the order of the entries, so that conflicts[i] belongs to entries[i].
    std::vector<const CopyRenameFileBase_t*> files;
    for (const CopyRenameFileBase_t& entry : batch.entries) files.push_back(&entry);
    const std::vector<DestinationConflict> conflicts = FindDestinationConflicts(files);

    // Sources that were not copied are still needed: no later file may take their place.
    CUtlVector<CUtlString> keptSources;
    const auto copy = [&](int index) {
        const CopyRenameFileBase_t& entry = batch.entries[index];
        const bool isKept = std::ranges::any_of(keptSources, [&](const CUtlString& source) {
            return g_pFullFileSystem->IsSameFile(source.c_str(), entry.destinationPath.c_str());
        });
        // The conflicts were worked out before the first copy and can't know which ones fail. If b
        // to c fails, b is kept, and a later a to b is refused instead of overwriting it.
        const DestinationConflict conflict = isKept ? DestinationConflict::Taken : conflicts[index];
        if (conflict == DestinationConflict::None) return CopyContentFile(batch, entry, result.report);
        AddReportLine(*result.report, ReportLine::Error, DescribeConflict(conflict), entry.destinationPath);
        return false;
    };
    for (int i = 0; i < batch.entries.Count(); ++i) {
        const CopyRenameFileBase_t& entry = batch.entries[i];
        if (i > 0) result.report->Append("<hr>");
        result.report->Append(
            FormatHtml("From: %s<br>&nbsp;&nbsp;To: %s<br><br>\n", entry.sourceName, entry.destinationName));
        if (copy(i)) {
            // The fixup runs even if an earlier file has failed. If it fails itself, the source is
            // not kept, because its copy exists.
            result.bSuccess &= FixupFile(batch, entry.destinationPath, result);
        } else {
            keptSources.push_back(entry.sourcePath);
            result.bSuccess = false;
        }
    }
    if (batch.bCompile) result.bSuccess = CompileFiles(batch, result);
    // Comes after the compile and names every destination, those of failed copies included.
    if (batch.bExecute)
        for (const CopyRenameFileBase_t& entry : batch.entries)
            g_pAssetSystem->NotifyPathChanged(entry.destinationPath.c_str());
}

void CopyFixupAndCompile(const CopyRenameBatch_t& batch, CopyRenameResult_t& result) {
    // The flags and the answer on version control are changed in this copy, and the caller's batch
    // stays as it was.
    CopyRenameBatch_t own = batch;
    own.bListOnly = own.bFixupOnly = false;
    // Files outside the batch have to follow a move, whoever asks for it.
    if (std::ranges::any_of(own.entries, &CopyRenameFileBase_t::bMove)) return CopyOrMoveAssets(own, result);
    // Set before any step, since the later ones only take success away and add to the count.
    result.bSuccess = true;
    result.nFixedUp = 0;
    if (!CheckDestinationPaths(own, result)) return;
    // Without a parent nobody can be asked, so a real run that wants version control but can't
    // reach it fails before the first copy. A preview goes on.
    if (SettlePerforce(own, nullptr)) return CopyFiles(own, result);
    FailBatch(result, "Version control can't be reached. Nothing was changed.");
}
