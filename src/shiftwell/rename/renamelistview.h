#pragma once
// The file list of the copy and move window: heads, as many rows as fit, and a scroll bar for the others.

#include "shiftwell/rename/renamelist.h"

#include <QWidget>

class CQAssetFileToRenameRow;
class RowScrollBar;
class QVBoxLayout;

class CQRenameListView final : public QWidget {
    Q_OBJECT

public:
    CQRenameListView(bool isMove, QWidget* parent = nullptr);

    // Shows the lines as they are now. Both must stay until the next call.
    void ShowList(const RenameList& list, const NameFilter& filter, bool colorizeDuplicates);

signals: // all by the user; `line` is an index into the list
    void AllOperationsChosen(FileOp operation);
    void OperationChosen(int line, FileOp operation);
    void SwitchClicked(int line);
    void NameLocked(int line, bool isTyped);
    void NameTyped(int line, const QString& name);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    QWidget* CreateHeads(bool isMove);
    void AddRow();
    void UpdateRows();
    void ShowAssetMenu(int line);

    const RenameList* m_pList = nullptr;
    const NameFilter* m_pFilter = nullptr;
    bool m_bColorize = false;

    QWidget* m_pRowArea;
    QVBoxLayout* m_pRowLayout;
    std::vector<CQAssetFileToRenameRow*> m_Rows;
    RowScrollBar* m_pScrollBar; // its value is the line of the first row
};
