#pragma once
// The functions that make the handlers, each defined beside its class:
//
//     std::unique_ptr<CCopyRename_Base> CreateMaterialHandler(const HandlerOrigin_t& origin) {
//         return std::make_unique<CCopyRename_Material>(origin);
//     }
//
// They are weak: a test may define one of its own, which then counts.

#include "copyrename/filekinds.h"

#define HANDLER [[gnu::weak]] std::unique_ptr<CCopyRename_Base>
HANDLER CreateAlembicHandler(const HandlerOrigin_t& origin);
HANDLER CreateAnimGraphHandler(const HandlerOrigin_t& origin);
HANDLER CreateBitmapHandler(const HandlerOrigin_t& origin);
HANDLER CreateDataDefinitionHandler(const HandlerOrigin_t& origin);
HANDLER CreateDmxHandler(const HandlerOrigin_t& origin);
HANDLER CreateFbxHandler(const HandlerOrigin_t& origin);
HANDLER CreateMakeSheetHandler(const HandlerOrigin_t& origin);
HANDLER CreateMapHandler(const HandlerOrigin_t& origin);
HANDLER CreateMaterialHandler(const HandlerOrigin_t& origin);
HANDLER CreateModelDocHandler(const HandlerOrigin_t& origin);
HANDLER CreateOtherHandler(const HandlerOrigin_t& origin);
HANDLER CreateParticleSystemHandler(const HandlerOrigin_t& origin);
HANDLER CreatePostProcessHandler(const HandlerOrigin_t& origin);
HANDLER CreateSmartPropHandler(const HandlerOrigin_t& origin);
HANDLER CreateSmdHandler(const HandlerOrigin_t& origin);
HANDLER CreateTextureSourceHandler(const HandlerOrigin_t& origin);
#undef HANDLER
