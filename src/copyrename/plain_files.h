#pragma once

#include "copyrename/handler.h"

// A source image. It names no files, but others belong to it.
class CCopyRename_Bitmap final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor& visit) override;
};

// A plain source file that another file names. It is only copied or moved.
class CCopyRename_Additional final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    FileOp GetFileAction() const override;
    bool FixupReferences(CReferenceVisitor&) override;
};

// The root above several selected assets.
class CCopyRename_Placeholder final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor&) override;
};

// A file of a kind of which nothing is known.
class CCopyRename_Other final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool FixupReferences(CReferenceVisitor& visit) override;
};

// A file whose kind has no handler yet. It may name anything, so an operation that would have to rewrite it is refused.
class CCopyRename_Unbuilt final : public CCopyRename_Base {
public:
    using CCopyRename_Base::CCopyRename_Base;
    bool CanFixup(const CopyRenameRequest_t& request, CBufferString& report) override;
    bool CanRewrite() const override { return false; }
    bool FixupReferences(CReferenceVisitor& visit) override;
};
