/*
 * Holds the fields for the rules and settings of a copy or move and translates them into the two
 * structures that are passed on. The widgets themselves are the only state: GetRules and
 * GetSettings read them anew on each call. A change in any button or text field emits Changed, and
 * a button also updates which fields are enabled. SetDefaults and SuggestReplacement fill the
 * fields by code and keep Changed back while they do so.
 */
#include "shiftwell/rename/renameoptions.h"

#include "shiftwell/runs/destination.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPixmap>
#include <QRadioButton>

namespace {

// The active mod's content folder, without a separator at its end.
std::string GetContentFolder() {
    CUtlString folder;
    GetFirstContentSearchPath(&folder);
    // Must come before the test below, which only knows '/'. With a separator left at the end, the
    // mod's name could not be taken from the last part of the path.
    FixSlashes(folder);
    if (folder.ends_with('/')) folder.pop_back();
    return folder;
}

std::string GetText(const QLineEdit* field) { return field->text().toStdString(); }
void SetText(QLineEdit* field, const std::string& text) { field->setText(QString::fromStdString(text)); }

// One line of widgets. Fields take the room that is left.
QHBoxLayout* CreateLine(std::initializer_list<QWidget*> widgets) {
    auto* line = new QHBoxLayout;
    for (QWidget* widget : widgets) line->addWidget(widget, qobject_cast<QLineEdit*>(widget) ? 1 : 0);
    return line;
}
// The stretch at the end keeps the two buttons together on the left instead of spreading them over
// the width.
QHBoxLayout* CreateChoices(QWidget* first, QWidget* second) {
    QHBoxLayout* line = CreateLine({first, second});
    line->setSpacing(30);
    line->addStretch();
    return line;
}

// The lines stand close, since the file list below needs the room.
QVBoxLayout* CreateLines(QGroupBox* group) {
    auto* layout = new QVBoxLayout(group);
    layout->setContentsMargins(8, 3, 8, 3);
    layout->setSpacing(2);
    return layout;
}

} // namespace

CQRenameOptions::CQRenameOptions(QWidget* parent) : QWidget(parent) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(2);
    layout->addWidget(CreateNameGroup());
    layout->addWidget(CreateSettingsGroup());
    layout->addWidget(CreateFolderGroup());

    // The groups must exist by now, as only the children found here are connected. toggled and
    // textChanged also come when code changes a widget, not only the user. Switching between two
    // radio buttons toggles both, so Changed is then emitted twice.
    for (auto* button : findChildren<QAbstractButton*>())
        connect(button, &QAbstractButton::toggled, this, [this] {
            UpdateEnabled();
            emit Changed();
        });
    for (auto* field : findChildren<QLineEdit*>())
        connect(field, &QLineEdit::textChanged, this, &CQRenameOptions::Changed);
    // No button has been toggled yet, so the fields get their first state here.
    UpdateEnabled();
}

QGroupBox* CQRenameOptions::CreateNameGroup() {
    auto* group = new QGroupBox(tr("Name Remapping"));
    auto* layout = CreateLines(group);
    m_pReplace = new QCheckBox(tr("Replace:"));
    m_pReplaceFrom = new QLineEdit;
    m_pReplaceArrow = new QLabel;
    m_pReplaceTo = new QLineEdit;
    layout->addLayout(CreateLine({m_pReplace, m_pReplaceFrom, m_pReplaceArrow, m_pReplaceTo}));
    m_pFolder = new QCheckBox(tr("Destination Folder:"));
    m_pFolderName = new QLineEdit;
    layout->addLayout(CreateLine({m_pFolder, m_pFolderName}));
    m_pGenerate = new QCheckBox(tr("Generate Filenames.  Base Name:"));
    m_pBaseName = new QLineEdit;
    layout->addLayout(CreateLine({m_pGenerate, m_pBaseName}));
    return group;
}

QGroupBox* CQRenameOptions::CreateSettingsGroup() {
    auto* group = new QGroupBox(tr("Settings"));
    auto* layout = CreateLines(group);
    m_pOverwrite = new QCheckBox(tr("Overwrite Existing Files?"));
    m_pNoPerforce = new QCheckBox(tr("Disable Perforce Operations?"));
    layout->addLayout(CreateChoices(m_pOverwrite, m_pNoPerforce));
    m_pChangelist = new QLineEdit(tr("Copy Move and/or Delete Assets"));
    layout->addLayout(CreateLine({new QLabel(tr("Perforce Changelist:")), m_pChangelist}));
    layout->addWidget(m_pCompile = new QCheckBox(tr("Compile Resulting Resources?")));
    return group;
}

QGroupBox* CQRenameOptions::CreateFolderGroup() {
    auto* group = new QGroupBox(tr("Content Folder"));
    auto* layout = CreateLines(group);
    // These two have no text yet, since it names mods: SetDefaults writes the one for the active
    // mod, and SetOriginalMods the one for the originals.
    m_pPromote = new QRadioButton;
    m_pKeepMods = new QRadioButton;
    layout->addLayout(CreateChoices(m_pPromote, m_pKeepMods));
    // All four radio buttons end up as children of the same group box, though they stand on
    // different lines. That is what makes them exclude each other.
    m_pOverride = new QRadioButton(tr("Override target content folder"));
    m_pOverrideFolder = new QLineEdit;
    layout->addLayout(CreateLine({m_pOverride, m_pOverrideFolder}));
    m_pCopyToMod = new QRadioButton(tr("Copy to mod:"));
    m_pModName = new QLineEdit;
    layout->addLayout(CreateLine({m_pCopyToMod, m_pModName}));
    return group;
}

// Disabled fields keep their text, and GetRules returns it as well; the flag next to it tells
// whether it applies.
void CQRenameOptions::UpdateEnabled() {
    m_pReplaceFrom->setEnabled(m_pReplace->isChecked());
    m_pReplaceTo->setEnabled(m_pReplace->isChecked());
    m_pReplaceArrow->setPixmap(QIcon(m_pReplace->isChecked() ? "game:tools/images/common/arrow_right.png"
                                                             : "game:tools/images/common/arrow_right_disabled.png")
                                   .pixmap(16));
    m_pFolderName->setEnabled(m_pFolder->isChecked());
    m_pBaseName->setEnabled(m_pGenerate->isChecked());
    m_pChangelist->setEnabled(!m_pNoPerforce->isChecked());
    m_pOverrideFolder->setEnabled(m_pOverride->isChecked());
    m_pModName->setEnabled(m_pCopyToMod->isChecked());
}

// --- What the fields hold ---

void CQRenameOptions::SetDefaults(const CUtlString& fileName, bool isMove) {
    // Blocks only the signals of this widget, which means Changed. The buttons inside still emit
    // toggled, so UpdateEnabled runs as usual.
    const QSignalBlocker blocker(this);
    std::string folder = GetFileFolder(fileName);
    if (!folder.empty()) folder += '/';
    // For "models/props/a.vmdl", a move suggests "models/props/move_to" and a copy
    // "models/props/". A file without a folder gives "move_to" or an empty field, without a
    // leading slash.
    SetText(m_pFolderName, isMove ? folder + "move_to" : folder);
    SetText(m_pBaseName, K_FileBase(fileName) + "_2");

    const std::string content = GetContentFolder(), mod = K_UnqualifiedFileName(content);
    SetText(m_pOverrideFolder, content);
    SetText(m_pModName, mod + "_2");
    m_pPromote->setText(tr("Promote to active mod (%1)").arg(QString::fromStdString(mod)));

    // Unchecks the other three radio buttons as well. Overwriting, Perforce, the changelist text
    // and generated names are not reset here.
    m_pKeepMods->setChecked(true);
    m_pReplace->setChecked(false);
    m_pFolder->setChecked(isMove);
    m_pCompile->setChecked(true);
}

void CQRenameOptions::SuggestReplacement(const CUtlString& commonName) {
    // The second test is for a user who has typed something and deleted it again: the field is
    // empty but modified, and stays as it is. setText clears that mark, so text from code doesn't
    // count as typed. Once a suggestion is in the field, later ones are ignored.
    if (!m_pReplaceFrom->text().isEmpty() || m_pReplaceFrom->isModified()) return;
    const QSignalBlocker blocker(this);
    std::string name = commonName;
    // "models/props/" becomes "models/props" and "models/props_2". With the slash left on, the
    // suffix would make a new name inside the folder.
    if (name.ends_with('/')) name.pop_back();
    SetText(m_pReplaceFrom, name);
    SetText(m_pReplaceTo, name + "_2");
}

void CQRenameOptions::SetOriginalMods(const QString& names) {
    m_pKeepMods->setText(tr("Keep in same mod(s) as originals (%1)").arg(names));
}

bool CQRenameOptions::IsCopyToMod() const { return m_pCopyToMod->isChecked(); }

CopyRenameRules_t CQRenameOptions::GetRules() const {
    CopyRenameRules_t rules;
    rules.bReplace = m_pReplace->isChecked();
    rules.sReplaceFrom = GetText(m_pReplaceFrom);
    rules.sReplaceTo = GetText(m_pReplaceTo);
    rules.bDestinationFolder = m_pFolder->isChecked();
    rules.sDestinationFolder = GetText(m_pFolderName);
    // Takes off one leading separator, so that "/models" is read as "models". The test for an
    // empty text must come first, as there is no first character then.
    if (!rules.sDestinationFolder.empty() && IsPathSeparator(rules.sDestinationFolder[0]))
        rules.sDestinationFolder.erase(0, 1);
    rules.bGenerateNames = m_pGenerate->isChecked();
    rules.sBaseName = GetText(m_pBaseName);
    rules.bOverwrite = m_pOverwrite->isChecked();

    // True for the three choices other than keeping the mods. In that one case sContentFolder
    // stays at its default.
    rules.bOverrideContentFolder = !m_pKeepMods->isChecked();
    if (m_pPromote->isChecked()) rules.sContentFolder = GetContentFolder();
    if (m_pOverride->isChecked()) rules.sContentFolder = GetText(m_pOverrideFolder);
    // The new mod lies beside the active one: if that is "game/content/base" and the field says
    // "base_2", the result is "game/content/base_2".
    if (m_pCopyToMod->isChecked())
        rules.sContentFolder = ComposeFileName(GetFileFolder(GetContentFolder()), GetText(m_pModName));
    return rules;
}

CopyRenameSettings_t CQRenameOptions::GetSettings() const {
    CopyRenameSettings_t settings;
    settings.bOverwrite = m_pOverwrite->isChecked();
    // The check box says the opposite of the setting: checked means no Perforce.
    settings.bUsePerforce = !m_pNoPerforce->isChecked();
    settings.bCompile = m_pCompile->isChecked();
    settings.changelistDescription = GetText(m_pChangelist);
    // Only the folder that the user enters is handed over here. For the active mod and for copying
    // to a mod, the folder is found in GetRules alone.
    if (m_pOverride->isChecked()) {
        settings.overrideContentFolder = GetText(m_pOverrideFolder);
        FixSlashes(settings.overrideContentFolder);
    }
    return settings;
}
