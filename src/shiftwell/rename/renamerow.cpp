/*
 * One reusable row of the file list, with operation buttons, source, arrow and destination. Show
 * puts a line and its look into the widgets and can be called again with another line at any time,
 * so it must set everything that an earlier line may have left behind. What the user does goes out
 * as signals without a line number, which the list view adds. Those signals come from clicks and
 * typing only, so that filling the row by code doesn't report a change.
 */
#include "shiftwell/rename/renamerow.h"

#include "copyrename/messagebox.h"

#include <QButtonGroup>
#include <QEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMouseEvent>
#include <QRadioButton>
#include <QToolButton>

namespace {

constexpr int kIconSize = 16, kOperationWidth = 40;

QString ToQt(const std::string& text) { return QString::fromStdString(text); }

// Null hides the label. Loading an image again for every line would make scrolling slow.
void SetIcon(QLabel* label, const char* name) {
    label->setVisible(name);
    // The object name serves as a memory of the image that is loaded. A label that was hidden
    // keeps both, so showing the same icon again loads nothing.
    if (!name || label->objectName() == name) return;
    label->setObjectName(name);
    label->setPixmap(QIcon(QString("game:tools/images/common/%1.png").arg(name)).pixmap(kIconSize));
}

void SetLook(QLineEdit* field, const CUtlString& text, const RenameLook& look) {
    // The cursor would jump to the end while the user types.
    if (const QString newText = ToQt(text); field->text() != newText) {
        const QSignalBlocker blocker(field);
        field->setText(newText);
        // Long names are shown from their beginning; setText leaves the cursor, and so the visible
        // part, at the end.
        field->setCursorPosition(0);
    }
    // Whoever has a style sheet doesn't get the window's colours.
    const QColor background = look.isHighlighted ? QColor(0, 70, 0) : field->window()->palette().color(QPalette::Base);
    const QString style =
        QString("QLineEdit { color : %1; background-color : %2; }").arg(QColor(look.color).name(), background.name());
    // Setting a style sheet makes Qt work out the style again even if it is the same, which would
    // add up over all rows while scrolling.
    if (field->styleSheet() != style) field->setStyleSheet(style);
}

QLabel* CreateIcon() {
    auto* label = new QLabel;
    label->setFixedWidth(kIconSize);
    return label;
}

// The buttons vanish on lines without a choice of operation. Without this, the columns to their
// right would move to the left there.
void KeepPlaceWhenHidden(QWidget* widget) {
    QSizePolicy policy = widget->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    widget->setSizePolicy(policy);
}

QWidget* CreateCell(std::initializer_list<QWidget*> widgets) {
    auto* cell = new QWidget;
    auto* layout = new QHBoxLayout(cell);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(2);
    for (QWidget* widget : widgets) layout->addWidget(widget, qobject_cast<QLineEdit*>(widget) ? 1 : 0);
    return cell;
}

} // namespace

CQAssetFileToRenameRow::CQAssetFileToRenameRow(QWidget* parent) : QWidget(parent) {
    auto* group = new QButtonGroup(this);
    // The same order as the columns, as the heads in the list view, and as the indices that Show
    // uses.
    constexpr FileOp kOperations[] = {FileOp::Copy, FileOp::Move, FileOp::Keep};
    for (size_t i = 0; i < m_Operations.size(); ++i) {
        m_Operations[i] = new QRadioButton(" ");
        KeepPlaceWhenHidden(m_Operations[i]);
        group->addButton(m_Operations[i]);
        // clicked, unlike toggled, isn't emitted by setChecked, so Show can check a button without
        // choosing an operation for the line.
        connect(m_Operations[i], &QRadioButton::clicked, this, [this, operation = kOperations[i]] {
            emit OperationChosen(operation);
        });
    }
    m_pArrow = CreateIcon();
    QWidget *source = CreateSourceCell(), *destination = CreateDestinationCell();
    CreateColumns(this, {m_Operations[0], m_Operations[1], m_Operations[2], source, m_pArrow, destination});
}

// Lays out rows and heads alike, which is what lines them up. The order is three operations,
// source, arrow and destination. The first three get a fixed width, and the two texts share what
// is left equally.
QHBoxLayout* CQAssetFileToRenameRow::CreateColumns(QWidget* parent, const std::array<QWidget*, 6>& widgets) {
    auto* layout = new QHBoxLayout(parent);
    layout->setContentsMargins(0, 0, 0, 0);
    for (size_t i = 0; i < widgets.size(); ++i) {
        const bool isText = i == 3 || i == 5;
        if (i < 3) widgets[i]->setFixedWidth(kOperationWidth);
        // Whatever the texts: else the columns of one row would not stand below those of another.
        if (isText) widgets[i]->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        // The flag doubles as the stretch factor: 1 for the texts, 0 for the others.
        layout->addWidget(widgets[i], isText);
    }
    return layout;
}

QWidget* CQAssetFileToRenameRow::CreateSourceCell() {
    m_pIndent = new QLabel;
    m_pReference = CreateIcon();
    m_pIcon = CreateIcon();
    m_pIcon->installEventFilter(this);
    m_pSource = new QLineEdit;
    m_pSource->setEnabled(false);
    // The field is disabled and would not handle a right click itself, but an event filter sees
    // the event before the field does.
    m_pSource->installEventFilter(this);
    return CreateCell({m_pIndent, m_pReference, m_pIcon, m_pSource});
}

QWidget* CQAssetFileToRenameRow::CreateDestinationCell() {
    m_pProblem = CreateIcon();
    m_pProblem->installEventFilter(this);
    m_pDestination = new QLineEdit;
    // textEdited reports only what the user types. With textChanged, every setText from code could
    // come back as a typed name.
    connect(m_pDestination, &QLineEdit::textEdited, this, &CQAssetFileToRenameRow::NameTyped);

    m_pLock = new QToolButton;
    m_pLock->setCheckable(true);
    m_pLock->setToolTip(tr("Manually enter target filename. (Overrides rename rules)"));
    QIcon icon("game:tools/images/common/unlock_sm.png");
    // The button switches to the closed lock by itself when it is checked, which means that the
    // name is typed by hand.
    icon.addFile("game:tools/images/common/lock_sm.png", {}, QIcon::Normal, QIcon::On);
    m_pLock->setIcon(icon);
    connect(m_pLock, &QToolButton::clicked, this, &CQAssetFileToRenameRow::NameLocked);
    return CreateCell({m_pProblem, m_pDestination, m_pLock});
}

void CQAssetFileToRenameRow::Show(const AssetFileToRename_t& line, const RenameLook& look) {
    const FileOp operation = line.GetOperation();
    // Everything that is neither Copy nor Move checks the third button. For operations that can't
    // be chosen this isn't seen, because the buttons are hidden below.
    const int shown = operation == FileOp::Copy ? 0 : operation == FileOp::Move ? 1 : 2;
    m_Operations[shown]->setChecked(true);
    for (QRadioButton* button : m_Operations) button->setVisible(look.hasOperations);

    constexpr int kDeepest = 10;
    // Deeper files are drawn like those at depth 10, so that the indent doesn't use up the room
    // for the name.
    const int depth = std::min(line.depth, kDeepest);
    m_pIndent->setVisible(depth > 0);
    // Depth 1 gives one icon's width, 16, and depth 3 gives 5 * 16 = 80. At depth 0 the formula
    // would be negative, hence the maximum.
    m_pIndent->setFixedWidth(std::max(0, 2 * depth - 1) * kIconSize);
    SetIcon(m_pReference, depth > 0 ? "sub_object_reference" : nullptr);
    SetIcon(m_pIcon, look.icon);
    m_pIcon->setToolTip(ToQt(look.iconTip));
    m_bIsSwitch = look.isSwitch;
    SetLook(m_pSource, look.source, look);
    m_pSource->setToolTip(ToQt(look.sourceTip));

    SetIcon(m_pArrow, look.isArrowActive ? "arrow_right" : "arrow_right_disabled");
    // Must follow SetIcon, which makes the label visible whenever it gets a name.
    m_pArrow->setVisible(look.hasArrow);
    SetIcon(m_pProblem, look.problemIcon);
    m_pProblem->setToolTip(ToQt(look.message));
    m_sMessage = look.message;
    m_pDestination->parentWidget()->setVisible(line.handler); // headings take the whole width
    // An empty name that the user is typing stays in sight.
    m_pDestination->setVisible(!look.destination.empty() || look.hasLock);
    SetLook(m_pDestination, look.destination, look);
    // Typing needs both: a line that may have its own name, and the lock set on it. Otherwise the
    // name is shown but can't be changed.
    m_pDestination->setEnabled(look.hasLock && line.isNameTyped);
    m_pDestination->setToolTip(ToQt(look.destinationTip));
    m_pLock->setVisible(look.hasLock);
    m_pLock->setChecked(line.isNameTyped);
}

// Watches the source field, its icon and the problem icon. Returning true ends the event here.
bool CQAssetFileToRenameRow::eventFilter(QObject* object, QEvent* event) {
    if (object == m_pSource && event->type() == QEvent::ContextMenu) {
        emit MenuRequested();
        return true;
    }
    // Lets through all that isn't a mouse press, and presses on the source field. What remains is
    // a press on one of the two icons.
    if (event->type() != QEvent::MouseButtonPress || object == m_pSource) return QWidget::eventFilter(object, event);
    if (object == m_pProblem)
        ShowMessage();
    else if (m_bIsSwitch)
        emit SwitchClicked();
    return true;
}

// Its first word says how bad it is.
void CQAssetFileToRenameRow::ShowMessage() {
    const size_t blank = m_sMessage.find(' ');
    // Without a blank there is no title to split off, so no box opens. This covers the empty
    // message too.
    if (blank == m_sMessage.npos) return;
    const std::string title = m_sMessage.substr(0, blank);
    // Looks for the word within the title, so punctuation after it does no harm: "Error: Disk
    // full" gives the title "Error:", the text "Disk full" and the critical icon. Any other first
    // word gives the information icon.
    const auto says = [&](const char* word) { return K_stristr_fast(title, word) != std::string::npos; };
    ShowMessageBox(this,
                   says("Error")     ? QMessageBox::Critical
                   : says("Warning") ? QMessageBox::Warning
                                     : QMessageBox::Information,
                   ToQt(title),
                   ToQt(m_sMessage.substr(blank + 1)));
}
