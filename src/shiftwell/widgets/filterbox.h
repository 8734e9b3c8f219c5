#pragma once
// The line above a list in which the user types a name filter, with a menu that explains it.

#include "shiftwell/widgets/namefilter.h"

#include <QWidget>

class QLabel;
class QLineEdit;

class CQFilterBox final : public QWidget {
    Q_OBJECT

public:
    explicit CQFilterBox(QWidget* parent = nullptr);
    const NameFilter& GetFilter() const { return m_Filter; }

signals:
    void FilterChanged(); // once for each new filter

private:
    void ApplyText(const QString& text);

    NameFilter m_Filter;
    QLabel* m_pLabel;
    QLineEdit* m_pText;
};
