/*
 * Gives the tests a simple kind of file whose loading and rewriting they can steer through the
 * global variables. Load and FixupReferences run the normal path of a handler: the visitor sees
 * each line as a reference, and the lines are put together again with the new names. The counter
 * and the callback let a test follow or disturb the workers.
 */
#include "list_handler.h"

#include "copyrename/fixup.h"
#include "copyrename/handlermap.h"

#include <algorithm>

std::atomic<int> g_nFilesListed = 0;
std::function<void(int)> g_OnFileListed;
bool g_bListsCanBeRewritten = true;

void FinishLoading(CCopyRename_LoadContext& context) {
    while (!context.IsLoadingDone()) context.ProcessLoadingMainThread();
}

namespace {

constexpr FixupTexts_t kTexts{.begin = "Fixing {name}\n", .preview = "PREVIEW {path}\n", .saved = "SAVED {path}\n"};

class ListHandler final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool CanRewrite() const override { return g_bListsCanBeRewritten; }
    // A document waits until no direct child is still loading. Two documents that name each other
    // would both wait here, so the context has to end that.
    bool IsReadyForMainThreadLoad() const override {
        return std::ranges::none_of(GetDirectChildren(), &CCopyRename_Base::IsLoadPending);
    }
    bool Load() override {
        if (!CCopyRename_Base::Load()) return false;
        // The first load of a "doc" file sets the flag and goes on to queue itself for the main
        // thread. The second finds it set and stops here, so the file is listed twice but queued
        // once.
        if (!m_sFileName.starts_with("doc") || std::exchange(m_bHasWaited, true)) return true;
        m_bMainThreadLoadPending = true;
        m_Handlers.WaitForMainThread(this);
        return true;
    }
    bool FixupReferences(CReferenceVisitor& visit) override {
        if (visit.IsListing()) {
            const int before = g_nFilesListed++;
            if (g_OnFileListed) g_OnFileListed(before);
        }
        return FixupFile(visit, kTexts, [&](std::string& content, CBufferString& error) {
            if (content.find("broken") != std::string::npos) return error.Append("UNREADABLE\n"), false;
            std::string result;
            for (const CUtlString& line : K_SplitString(content, "\n")) {
                const bool isOptional = line[0] == '?', isAdditional = line[0] == '+';
                // The condition is 0 or 1 and so skips just the mark, if there is one.
                const TextView name = std::string_view(line).substr(isOptional || isAdditional);
                if (isAdditional && visit.IsListing()) AddAdditionalFileReference(name);
                // Additional files aren't shown to the visitor, so their lines stay as written
                // even when such a file moves.
                const auto newName = isAdditional ? std::nullopt : visit(name, isOptional);
                result += newName ? *newName + '\n' : line + '\n';
            }
            content = result;
            return true;
        });
    }

private:
    bool m_bHasWaited = false;
};

} // namespace

std::unique_ptr<CCopyRename_Base> CreateDataDefinitionHandler(const HandlerOrigin_t& origin) {
    return std::make_unique<ListHandler>(origin);
}
