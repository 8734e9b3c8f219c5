#pragma once
// References of compiled models to resources of the host.
//
// A handle keeps its resource loaded. Documents hold the resource's name; a load context finds the resource with its
// "RESL" service (schemalib/transfer.h), which gets a CResourceHandle to fill. Without that, handles stay empty.

#include "iface/resourcesystem.h"
#include "schemalib/type.h"

#include <utility>

class CResourceHandle {
public:
    CResourceHandle() = default;
    CResourceHandle(ResourceBinding_t* resource);
    CResourceHandle(const CResourceHandle& other) : CResourceHandle(other.m_pResource) {}
    CResourceHandle(CResourceHandle&& other) noexcept : m_pResource(std::exchange(other.m_pResource, nullptr)) {}
    CResourceHandle& operator=(CResourceHandle other) noexcept {
        return std::swap(m_pResource, other.m_pResource), *this;
    }
    ~CResourceHandle();

    ResourceBinding_t* Get() const { return m_pResource; }
    const char* GetName() const { return m_pResource && m_pResource->name ? m_pResource->name : ""; }
    explicit operator bool() const { return m_pResource != nullptr; }
    bool operator==(const CResourceHandle&) const = default;

private:
    ResourceBinding_t* m_pResource = nullptr;
};
void GetResourceName(const CResourceHandle& handle, CUtlString& name);

// A handle for resources of one type.
template <class ResourceInfo> class CStrongHandle : public CResourceHandle {
public:
    using CResourceHandle::CResourceHandle;
};

template <class ResourceInfo> struct TypeOf<CStrongHandle<ResourceInfo>> {
    static constexpr TypeInfo type =
        ResourceTypeOf<CStrongHandle<ResourceInfo>, ResourceTypeCode(ResourceInfo::extension)>::Named(
            ResourceInfo::handleName);
};

#define RESOURCE_INFO(Info, fileExtension)                                                                             \
    struct Info {                                                                                                      \
        static constexpr const char* extension = fileExtension;                                                        \
        static constexpr const char* handleName = "CStrongHandle< " #Info " >";                                        \
    };
RESOURCE_INFO(InfoForResourceTypeCAnimationGroup, "kagrp")
RESOURCE_INFO(InfoForResourceTypeCModel, "kmdl")
RESOURCE_INFO(InfoForResourceTypeCMorphSetData, "kmorf")
RESOURCE_INFO(InfoForResourceTypeCPhysAggregateData, "kphys")
RESOURCE_INFO(InfoForResourceTypeCRenderMesh, "kmesh")
RESOURCE_INFO(InfoForResourceTypeCSequenceGroupData, "kseq")
RESOURCE_INFO(InfoForResourceTypeCTextureBase, "ktex")
RESOURCE_INFO(InfoForResourceTypeIMaterial2, "kmat")
#undef RESOURCE_INFO
