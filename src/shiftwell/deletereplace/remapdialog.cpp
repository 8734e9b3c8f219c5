/*
 * Shows the asset to be replaced above a browser of candidates and passes the choice to the
 * callbacks. The constructor fills the window from the host's preview and browser systems, each of
 * which may be absent; accept and reject close the window first and report afterwards. A name
 * without an extension leaves the window empty. The preview and the browser were created by the
 * host's systems, so the destructor gives them back there, unless the host has left.
 */
#include "shiftwell/deletereplace/remapdialog.h"

#include "copyrename/handler.h"
#include "copyrename/nestedloop.h"
#include "iface/assetbrowser.h"
#include "iface/assetpreview.h"
#include "iface/assetsystem.h"
#include "iface/globals.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QVBoxLayout>

static QLabel* MakeLabel(const QString& text, int pixelSize) {
    auto* label = new QLabel(text);
    QFont font = label->font();
    font.setPixelSize(pixelSize);
    label->setFont(font);
    return label;
}

CQRemapDialog::CQRemapDialog(CCopyRename_Base* handler, TextView current, IRemapCallbacks* callbacks)
    : m_pHandler(handler), m_pCallbacks(callbacks) {
    const CUtlString& name = handler->m_sFileName;
    const std::string extension = GetFileExtension(name);
    if (extension.empty()) return; // nothing can take its place
    const CUtlString shortName = K_UnqualifiedFileName(name);
    setWindowTitle(tr("Replace: %1").arg(shortName.c_str()));
    resize(500, 900);
    auto* layout = new QVBoxLayout(this);

    layout->addWidget(MakeLabel(tr(" Replace: "), 26));
    if (g_pAssetPreviewSystem) {
        m_pPreview = g_pAssetPreviewSystem->CreateAssetPreview(this);
        m_pPreview->SetAsset(g_pAssetSystem->FindAsset(name.c_str()));
        m_pPreview->GetWidget()->setMinimumSize(386, 386);
        layout->addWidget(m_pPreview->GetWidget());
    }
    layout->addWidget(MakeLabel(QString(" %1 ").arg(name.c_str()), 12));

    layout->addWidget(MakeLabel(tr(" With: "), 26));
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &CQRemapDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &CQRemapDialog::reject);
    if (!g_pAssetBrowserSystem) {
        layout->addWidget(MakeLabel(tr(" This host has no asset browser to choose from. "), 12));
        layout->addWidget(buttons);
        // Without a browser nothing can be selected, so Cancel is the only way out.
        buttons->button(QDialogButtonBox::Ok)->setEnabled(false);
        return;
    }
    // Files of the same name elsewhere are likely ones.
    const AssetBrowserFilter_t filter{shortName, {g_pAssetSystem->GetAssetTypeForExtension(extension.c_str())}};
    m_pBrowser = g_pAssetBrowserSystem->CreateAssetBrowser(this, filter, shortName.c_str());
    QWidget* browser = m_pBrowser->GetWidget();
    // The height is still the 900 from the resize above, so each side is at least (900 - 34) / 2 =
    // 433 pixels.
    browser->setMinimumSize((height() - 34) / 2, (height() - 34) / 2);
    m_pBrowser->SetBrowserFlag(true);
    // Without an earlier choice the asset itself is selected, which accept treats like a cancel if
    // it is left so.
    const CUtlString selected = current.empty() ? name : CUtlString(current);
    m_pBrowser->SelectAsset(g_pAssetSystem->FindAsset(selected.c_str()), true);
    m_pBrowser->RefreshBrowser();
    layout->addWidget(browser);
    layout->addWidget(buttons);
}

CQRemapDialog::~CQRemapDialog() {
    if (HasHostLeft()) return; // its widgets go with their parent
    if (m_pBrowser) g_pAssetBrowserSystem->DestroyAssetBrowser(m_pBrowser);
    if (m_pPreview) g_pAssetPreviewSystem->DestroyAssetPreview(m_pPreview);
}

// On a small screen, the picture and the list give way, so that the buttons can be reached.
void CQRemapDialog::showEvent(QShowEvent* event) {
    constexpr int kTitleBar = 40;
    // The title bar isn't part of the widget's height: with 800 pixels available, 760 remain for
    // the contents.
    const int room = screen()->availableGeometry().height() - kTitleBar;
    if (m_pPreview && m_pBrowser && minimumSizeHint().height() > room) {
        for (QWidget* widget : {m_pPreview->GetWidget(), m_pBrowser->GetWidget()}) widget->setMinimumHeight(0);
        // The layout must take in the lowered minimums before the resize, or the old ones would
        // still hold the window at its former height.
        layout()->activate();
        resize(width(), room);
    }
    QDialog::showEvent(event);
}

// The callback may delete this dialog, so it comes last: the base class closes the window before
// it, the name is kept in a local variable, and no member is touched after the call. Choosing the
// asset itself, in whatever case it is spelled, is reported as null and null.
void CQRemapDialog::accept() {
    QDialog::accept();
    const IAsset* asset = m_pBrowser ? m_pBrowser->GetSelectedAsset() : nullptr;
    const CUtlString name = asset ? asset->GetName() : "";
    const bool isSame = K_stricmp_fast(name, m_pHandler->m_sFileName) == 0;
    m_pCallbacks->OnRemapChosen(isSame ? nullptr : m_pHandler, isSame ? nullptr : name.c_str());
}

void CQRemapDialog::reject() {
    QDialog::reject();
    m_pCallbacks->OnRemapChosen(nullptr, nullptr);
}
