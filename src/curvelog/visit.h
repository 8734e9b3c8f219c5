#pragma once
// From the type of a log's values to the code for it.

#include "curvelog/log.h"

#include <type_traits>

// Calls `use` with std::type_identity<T>(); without logs of that type, gives an empty result.
template <class Use> auto WithLogType(DmAttributeType_t type, Use&& use) {
    using Result = decltype(use(std::type_identity<float>()));
    switch (type) {
#define CASE(T, ...)                                                                                                   \
    case DmValueType<T>::type: return use(std::type_identity<T>());
        LOG_VALUE_TYPES(CASE)
#undef CASE
    default: return Result();
    }
}

// Calls `use` with the typed layer.
template <class Layer, class Use> auto WithLayer(Layer& layer, Use&& use) {
    return WithLogType(layer.GetDataType(), [&]<class T>(std::type_identity<T>) {
        using Typed = std::conditional_t<std::is_const_v<Layer>, const CDmeTypedLogLayer<T>, CDmeTypedLogLayer<T>>;
        return use(static_cast<Typed&>(layer));
    });
}

// The same for two layers, unless their types differ.
template <class Use> auto WithLayers(CDmeLogLayer& layer, const CDmeLogLayer& source, Use&& use) {
    return WithLayer(layer, [&]<class T>(CDmeTypedLogLayer<T>& typed) {
        using Result = decltype(use(typed, typed));
        if (source.GetDataType() != typed.GetDataType()) return Result();
        return use(typed, static_cast<const CDmeTypedLogLayer<T>&>(source));
    });
}
