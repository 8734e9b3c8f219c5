/*
 * Lets the user edit the patterns, runs the analysis of the maps again after each pause in typing,
 * and shows the result as a tree or a report. IdentifyRequiredAssets is the centre: it updates the
 * dependency cache, checks the maps, reads the patterns, fills m_Usage and rebuilds the combined
 * tree. Load calls it at the start, the timer after edits, and the reports before they are
 * written. The full tree goes its own way: it is built from the opened assets when its box is
 * checked.
 */
#include "shiftwell/usage/moveunuseddialog.h"

#include "copyrename/messagebox.h"
#include "iface/globals.h"
#include "morv0/commandline.h"
#include "morv0/logging.h"
#include "morv0/platform.h"
#include "shiftwell/usage/openedfiles.h"
#include "shiftwell/usage/usagereport.h"
#include "shiftwell/widgets/assettreeview.h"
#include "shiftwell/widgets/imagecache.h"
#include "shiftwell/widgets/reportwindow.h"

#include <algorithm>
#include <QCheckBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QPushButton>
#include <QSignalBlocker>

CQMoveUnusedDialog::CQMoveUnusedDialog(const CUtlVector<IAsset*>& maps) : m_Maps(maps) {
    // Closing destroys the window, so nothing may use it after that.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(tr("Move Unused Assets"));
    setWindowIcon(GetImageCache().GetIcon("tools/images/common/sub_object_reference.png"));
    setMinimumSize(840, 580);
    resize(1000, 800);
    // Maps from the settings join those the user chose, but a map that is in both is taken once.
    for (const CUtlString& name : m_Settings.maps)
        if (IAsset* map = g_pAssetSystem->FindAsset(name.c_str()); map && !m_Maps.HasElement(map))
            m_Maps.push_back(map);
    CreateWidgets();
    // Once the window is there: the user may stop it, and it closes then.
    QMetaObject::invokeMethod(this, &CQMoveUnusedDialog::Load, Qt::QueuedConnection);
}

void CQMoveUnusedDialog::CreateWidgets() {
    auto* group = new QGroupBox(tr("Content Folder"));
    auto* fields = new QFormLayout(group);
    fields->addRow(tr("Included Patterns:"), m_pIncluded = new QLineEdit);
    fields->addRow(tr("Excluded Patterns:"), m_pExcluded = new QLineEdit);
    fields->addRow(tr("Ignored Patterns:"), m_pIgnored = new QLineEdit);
    fields->addRow(m_pFullTreeCheck = new QCheckBox(tr("Full asset tree:")));
    connect(m_pFullTreeCheck, &QCheckBox::toggled, this, &CQMoveUnusedDialog::ShowFullTree);

    // Each change of a field starts the three seconds anew, so one analysis follows a whole burst
    // of typing.
    m_EditTimer.setSingleShot(true);
    m_EditTimer.setInterval(3000);
    connect(&m_EditTimer, &QTimer::timeout, this, &CQMoveUnusedDialog::IdentifyRequiredAssets);
    // The empty qOverload picks the start without arguments, which keeps the interval set above.
    for (QLineEdit* field : {m_pIncluded, m_pExcluded, m_pIgnored})
        connect(field, &QLineEdit::textChanged, &m_EditTimer, qOverload<>(&QTimer::start));

    auto* excludeList = new QPushButton(tr("Generate Exclude.Filelist"));
    auto* report = new QPushButton(tr("Generate Report"));
    // Both writers answer an empty text when the analysis didn't get through, and then no window
    // opens.
    const auto show = [](const CBufferString& text) {
        if (!text.empty()) ShowReportWindow("Report", text);
    };
    // The lambda show is local to this method, so it is captured by value.
    connect(excludeList, &QPushButton::clicked, this, [=, this] { show(WriteExcludeList()); });
    connect(report, &QPushButton::clicked, this, [=, this] { show(WriteReport()); });
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(excludeList);
    buttons->addWidget(report);

    m_pCombinedTree = new CQCombinedAssetTree(&m_CombinedModel, 200);
    m_pFullTree = new CQCombinedAssetTree(&m_FullModel, 300);
    m_pFullTree->hide();
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(group);
    layout->addLayout(buttons);
    layout->addWidget(m_pCombinedTree, 1);
    layout->addWidget(m_pFullTree, 1);
}

// --- The analysis ---

static QString JoinPatterns(const CUtlVector<CUtlString>& patterns) {
    QStringList texts;
    for (const CUtlString& pattern : patterns) texts += pattern.c_str();
    return texts.join(' ');
}

void CQMoveUnusedDialog::Load() {
    ShowMessageBox(this,
                   QMessageBox::Information,
                   tr("Loaded File Info"),
                   CommandLine().HasParm("-log_opened_files")
                       ? tr("<h3>WARNING: It is necessary to run with -log_opened_files in GAME MODE to collect the "
                            "initial set of loaded files but not in -tools.\n  </h3> ")
                       : tr("<h3>NOTE: It is necessary to run with -log_opened_files in GAME MODE to collect the "
                            "initial set of loaded files.\n  </h3> "));
    // The host may have gone while the message was open.
    if (IsHostGone()) return;
    const double start = Plat_FloatTime();
    m_OpenedAssets = ReadOpenedAssets(m_Settings.openedFilesLog);
    CUtlVector<CUtlString> mapFolders;
    // The slashes on both sides make the pattern match a whole folder: "/town/" isn't found in
    // "/town_old/".
    for (const IAsset* map : m_Maps) mapFolders.push_back('/' + K_FileBase(map->GetName()) + '/');
    m_pIncluded->setText(JoinPatterns(mapFolders) + ' '); // the next one can be typed right away
    m_pExcluded->setText(JoinPatterns(m_Settings.excludedPatterns));
    m_pIgnored->setText(JoinPatterns(m_Settings.ignoredPatterns));
    if (!IdentifyRequiredAssets()) {
        close();
        return;
    }
    Msg("ZURE Initial Load Elapsed time %f seconds\n", Plat_FloatTime() - start);
}

void CQMoveUnusedDialog::ReadPatterns() {
    const auto read = [](const QLineEdit* field) -> CUtlVector<CUtlString> {
        return K_SplitString(field->text().toStdString(), " ");
    };
    // The order must be that of the members of AssetPatterns_t. Patterns are parted by spaces, so
    // none can contain one.
    m_Patterns = {read(m_pIncluded), read(m_pExcluded), read(m_pIgnored)};
}

bool CQMoveUnusedDialog::IdentifyRequiredAssets() {
    // A run started by a button makes a pending one needless. In Load the timer is running too,
    // because setText has changed the fields.
    m_EditTimer.stop();
    GetAssetsCache().UpdateCacheWithUI(this); // files are saved and moved while the window is open
    // Leaves m_Usage and the tree as they were. FindAssetUsage needs an up-to-date cache, so an
    // update that was stopped ends the run here.
    if (IsHostGone() || !GetAssetsCache().IsUpToDate() || !CheckMaps()) return false;
    ReadPatterns();
    m_Usage = FindAssetUsage(m_Maps, m_Patterns, m_OpenedAssets);
    m_CombinedModel.Rebuild(*m_Usage.used);
    return true;
}

// Compares the maps that have a source now with those of the last successful check. On the first
// run m_FoundMaps is empty, so a map that had no source from the start isn't reported.
bool CQMoveUnusedDialog::CheckMaps() {
    CUtlVector<const IAsset*> found;
    for (const IAsset* map : m_Maps)
        if (*map->GetFilePath(true)) found.push_back(map);
    QStringList gone;
    for (const IAsset* map : m_FoundMaps)
        if (!found.HasElement(map)) gone += QString(map->GetName()).toHtmlEscaped();
    if (!gone.empty()) {
        ShowMessageBox(this,
                       QMessageBox::Warning,
                       tr("Maps Not Found"),
                       tr("<h3>These maps have left their places:</h3>%1<br><br>Open this window again for the maps as "
                          "they are called now.")
                           .arg(gone.join("<br>")));
        return false;
    }
    // Set on success alone: while a map is gone it stays in m_FoundMaps, and every further run
    // fails until it is back.
    m_FoundMaps = std::move(found);
    return true;
}

void CQMoveUnusedDialog::ShowFullTree(bool isShown) {
    if (isShown) {
        // The timer may still be running, so m_Patterns can be older than the fields.
        ReadPatterns();
        m_FullModel.Rebuild(m_OpenedAssets,
                            [this](const CUtlString& path) { return IsExcludedPath(path, m_Patterns); });
    }
    m_pCombinedTree->setVisible(!isShown);
    m_pFullTree->setVisible(isShown);
}

// --- Reports ---

CBufferString CQMoveUnusedDialog::WriteReport() {
    // The full tree is reported as it was built, without a new analysis.
    if (m_pFullTreeCheck->isChecked()) return m_FullModel.WriteFolderReport();
    if (!IdentifyRequiredAssets()) return {};
    return WriteUsageReport(m_Maps, m_Patterns, m_Usage);
}

CBufferString CQMoveUnusedDialog::WriteExcludeList() {
    if (!IdentifyRequiredAssets()) return {};
    return WriteExcludeFileList(m_Maps, m_Patterns, m_Usage, m_Settings);
}
