/*
 * Puts a label, a button with hints and a text line in a row, and turns the typed text into a name
 * filter. Every change of the text goes through ApplyText, which updates the filter and shows by
 * bold type, a frame and a colour that one is set. The hints only explain the syntax; choosing one
 * doesn't change the text.
 */
#include "shiftwell/widgets/filterbox.h"

#include <QFrame>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QWidgetAction>

namespace {

// Each group stands between two separators. The examples only show how a filter is written.
struct Hint {
    // The meaning is translated when the menu is built, while the example is shown as it stands.
    const char* meaning;
    const char* example;
    bool startsGroup = false;
};
// The constructor walks this array in order, so a new row is enough for a new menu entry.
constexpr Hint kHints[] = {
    {"Match a substring:", ".kmdl"},
    {"Match anything without a substring, add a - prefix:", "-.kmdl"},
    {"Match all substrings (AND), separate with spaces:", "_color .psd", true},
    {"Match any number of substrings (AND), separate with spaces:", "props _color .psd"},
    {"Combine with excluded substrings:", "props color -.ktex"},
    {"Match one substring or another (OR), use | to separate:", ".psd | .png", true},
    {"Match any of multiple substrings (OR):", ".psd | .png | .jpg | .tga | .tif | .tiff"},
    {"Combine everything:", "_color .psd | _color .tga | _ao -.ktex -.txt", true},
    {"Only - and | are special characters:", "/props/ .fbx", true},
};

// The selectors match the object names set in CreateHint, so both have to be changed together.
constexpr char kHintStyle[] =
    "#frame { padding-left: 20px; padding-right: 0px; margin: 0px; }"
    "#left_label { padding: 2px; }"
    "#right_label { padding: 2px; font-weight: bold }"
    "#frame:hover { background-color: palette( highlight ); }"
    "#left_label:hover { background-color: palette( highlight ); color: palette( highlighted-text ); }"
    "#right_label:hover { background-color: palette( highlight ); color: palette( highlighted-text ); }";

// A menu entry with two columns.
QWidgetAction* CreateHint(QMenu* menu, const QString& left, const QString& right) {
    auto* frame = new QFrame;
    frame->setObjectName("frame");
    frame->setStyleSheet(kHintStyle);
    auto* layout = new QHBoxLayout(frame);
    layout->setContentsMargins(0, 0, 0, 0);
    const auto addLabel = [&](const char* name, const QString& text, int stretch) {
        auto* label = new QLabel(text);
        label->setObjectName(name);
        layout->addWidget(label, stretch);
    };
    // The stretch of 1 gives the spare width to the left column, which moves the examples to the
    // right edge.
    addLabel("left_label", left, 1);
    layout->addStretch();
    addLabel("right_label", right, 0);
    auto* action = new QWidgetAction(menu);
    // The action takes ownership of the frame and itself belongs to the menu, so nothing has to be
    // deleted by hand.
    action->setDefaultWidget(frame);
    return action;
}

} // namespace

CQFilterBox::CQFilterBox(QWidget* parent)
    : QWidget(parent), m_pLabel(new QLabel(tr("Filter:"))), m_pText(new QLineEdit) {
    auto* hints = new QPushButton;
    hints->setToolTip(tr("\n<span style=\"color:#b6b6b7;\">\n<table border=\"0\">\n<tbody>\n<tr>\n<td><img "
                         "src=\"game:tools/images/assetbrowser/filter_hint.png\" /></td>\n<td><strong>Hints</strong>"
                         "<br />Click to show help on name filter syntax with examples</td>\n</tr>\n</tbody>\n"
                         "</table>\n</span>\n"));
    hints->setIcon(QIcon("game:tools/images/assetbrowser/filter_hint_dropdown.png"));
    // Hides the arrow that Qt draws on a button with a menu.
    hints->setStyleSheet("::menu-indicator{width:0px;}");
    auto* menu = new QMenu(hints);
    for (const Hint& hint : kHints) {
        if (hint.startsGroup) menu->addSeparator();
        menu->addAction(CreateHint(menu, tr(hint.meaning), hint.example));
    }
    hints->setMenu(menu);

    // The label, button and text line are made without a parent; adding them to this layout makes
    // them children of the box.
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    m_pLabel->setMinimumWidth(41);
    layout->addWidget(m_pLabel);
    layout->addWidget(hints);
    m_pText->setMinimumWidth(250);
    layout->addWidget(m_pText);
    connect(m_pText, &QLineEdit::textChanged, this, &CQFilterBox::ApplyText);
    // Sets the look for an empty line, as no signal comes before the user types.
    ApplyText("");
}

void CQFilterBox::ApplyText(const QString& text) {
    QFont font = m_pLabel->font();
    font.setBold(!text.isEmpty());
    m_pLabel->setFont(font);
    m_pLabel->setFrameShape(text.isEmpty() ? QFrame::NoFrame : QFrame::Box);
    m_pLabel->setLineWidth(text.isEmpty() ? 0 : 1);

    // Has to come before the colour is chosen, since IsEmpty must answer for the new text.
    const bool isChanged = m_Filter.SetText(text.toStdString());
    QPalette palette = m_pText->palette();
    // The green depends on the filter, not on the text: if the filter stays empty for some text,
    // the label is marked but the line remains black.
    palette.setColor(m_pText->backgroundRole(), QColor(0, m_Filter.IsEmpty() ? 0 : 70, 0));
    m_pText->setPalette(palette);
    // Sent last, so that a receiver finds the new filter in GetFilter.
    if (isChanged) emit FilterChanged();
}
