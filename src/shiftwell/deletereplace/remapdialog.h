#pragma once
// Lets the user pick the asset that takes another one's place in every file that refers to it.

#include "copyrename/hostconnection.h"
#include "morv0/text.h"

#include <QDialog>

class CCopyRename_Base;
class IAssetBrowser;
class IAssetPreview;

class IRemapCallbacks {
public:
    // Null and null when the user has cancelled. The dialog may be deleted by it.
    virtual void OnRemapChosen(CCopyRename_Base* handler, const char* newName) = 0;

protected:
    ~IRemapCallbacks() = default;
};

class CQRemapDialog final : public QDialog, public UsesHost {
    Q_OBJECT

public:
    // `current` is the asset that was chosen before; "" for none.
    CQRemapDialog(CCopyRename_Base* handler, TextView current, IRemapCallbacks* callbacks);
    ~CQRemapDialog() override;

    void accept() override;
    void reject() override;

    IAssetBrowser* GetBrowser() const { return m_pBrowser; }

protected:
    void showEvent(QShowEvent* event) override;

private:
    CCopyRename_Base* const m_pHandler;
    IRemapCallbacks* const m_pCallbacks;
    IAssetPreview* m_pPreview = nullptr;
    IAssetBrowser* m_pBrowser = nullptr;
};
