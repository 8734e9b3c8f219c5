#pragma once
// One visible line of the file list. It shows another file whenever the user scrolls.

#include "shiftwell/rename/renamelook.h"

#include <array>
#include <QWidget>

class QHBoxLayout;
class QLabel;
class QLineEdit;
class QRadioButton;
class QToolButton;

class CQAssetFileToRenameRow final : public QWidget {
    Q_OBJECT

public:
    explicit CQAssetFileToRenameRow(QWidget* parent = nullptr);

    void Show(const AssetFileToRename_t& line, const RenameLook& look);

    // The columns of the list, for the rows and their heads: three operations, the source, an arrow, the destination.
    static QHBoxLayout* CreateColumns(QWidget* parent, const std::array<QWidget*, 6>& widgets);

signals: // all by the user
    void OperationChosen(FileOp operation);
    void SwitchClicked();
    void NameLocked(bool isTyped);
    void NameTyped(const QString& name);
    void MenuRequested();

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    QWidget* CreateSourceCell();
    QWidget* CreateDestinationCell();
    void ShowMessage();

    std::array<QRadioButton*, 3> m_Operations; // Copy, Move, Keep
    QLabel *m_pIndent, *m_pReference, *m_pIcon, *m_pArrow, *m_pProblem;
    QLineEdit *m_pSource, *m_pDestination;
    QToolButton* m_pLock;
    bool m_bIsSwitch = false;
    CUtlString m_sMessage;
};
