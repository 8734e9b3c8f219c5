/*
 * Shows a picture and the name of one asset in a small widget. SetAsset looks for the picture by
 * walking from the asset through what it refers to, and falls back on the icon of its type. The
 * widget may be deleted by its Qt parent before the preview is destroyed, which the preview
 * notices through a QPointer.
 */
#include "standin/assetpreview.h"

#include "iface/assetsystem.h"
#include "morv0/files.h"
#include "morv0/text.h"
#include "standin/host.h"

#include <QLabel>
#include <QPixmap>
#include <QPointer>
#include <QVBoxLayout>

namespace {

constexpr int kPictureSize = 256;

// The asset itself when it is an image, else the nearest image that it is made of, else the icon of its type.
QPixmap PictureOf(IAsset* asset) {
    CUtlVector<IAsset*> files{asset};
    for (size_t i = 0; i < files.size(); ++i) {
        IAsset* file = files[i];
        const AssetType_t* type = file->GetAssetType();
        const QString path = QString::fromStdString(ToNativePath(file->GetFilePath(true)));
        // Files of other types get no path and so a null picture. An image that Qt can't load is
        // null as well, and the search goes on.
        if (const QPixmap picture(type && TextView(type->name) == "Image" ? path : QString()); !picture.isNull())
            return picture.scaled(kPictureSize, kPictureSize, Qt::KeepAspectRatio, Qt::SmoothTransformation);
        CUtlVector<IAsset*> references;
        // Extra references are put in the list first, so their images win over those of ordinary
        // references at the same distance.
        file->GetExtraReferences(&references);
        file->GetReferences(&references);
        for (IAsset* reference : references)
            if (!files.HasElement(reference)) files.push_back(reference);
    }
    return asset->GetAssetType() ? QPixmap(asset->GetAssetType()->icon) : QPixmap();
}

class AssetPreview final : public IAssetPreview {
public:
    AssetPreview(QWidget* parent, bool showName)
        : m_pWidget(new QWidget(parent)), m_pPicture(new QLabel), m_pName(new QLabel) {
        auto* layout = new QVBoxLayout(m_pWidget);
        layout->addWidget(m_pPicture, 1);
        layout->addWidget(m_pName);
        m_pPicture->setAlignment(Qt::AlignCenter);
        m_pName->setAlignment(Qt::AlignCenter);
        // The layout has given the label its parent by now; made visible without one, it would
        // open as a window of its own.
        m_pName->setVisible(showName);
    }
    ~AssetPreview() { delete m_pWidget.data(); }

    QWidget* GetWidget() override { return m_pWidget; }
    // Null empties both labels. They are children of the widget, so this needs the widget alive.
    void SetAsset(IAsset* asset) override {
        m_pPicture->setPixmap(asset ? PictureOf(asset) : QPixmap());
        m_pName->setText(asset ? asset->GetDisplayName() : "");
    }
    void SetShowName(bool show) override { m_pName->setVisible(show); }

private:
    QPointer<QWidget> m_pWidget; // its parent may have deleted it already
    QLabel* m_pPicture;
    QLabel* m_pName;
};

class AssetPreviewSystem final : public IAssetPreviewSystem {
public:
    IAssetPreview* CreateAssetPreview(QWidget* parent, bool showName, int) override {
        return new AssetPreview(parent, showName);
    }
    // The preview must come from CreateAssetPreview, as the cast isn't checked.
    void DestroyAssetPreview(IAssetPreview* preview) override { delete static_cast<AssetPreview*>(preview); }
};

} // namespace

std::shared_ptr<IAssetPreviewSystem> MakeAssetPreviewSystem(StandInHost&) {
    return std::make_shared<AssetPreviewSystem>();
}
