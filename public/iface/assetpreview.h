#pragma once
// Small pictures of assets.

class IAsset;
class QWidget;

class IAssetPreview {
public:
    virtual QWidget* GetWidget() = 0;
    // Null shows nothing.
    virtual void SetAsset(IAsset* asset) = 0;
    // Whether the asset's name stands below the picture.
    virtual void SetShowName(bool show) = 0;

protected:
    ~IAssetPreview() = default;
};

class IAssetPreviewSystem {
public:
    static constexpr const char* VERSION = "AssetPreviewSystem_001";

    virtual IAssetPreview* CreateAssetPreview(QWidget* parent, bool showName = true, int flags = 0) = 0;
    virtual void DestroyAssetPreview(IAssetPreview* preview) = 0;

protected:
    ~IAssetPreviewSystem() = default;
};
