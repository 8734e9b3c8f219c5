// The element classes of logs: one of each for every type of values.

#include "curvelog/log.h"

// Both macros have to be defined ahead of the include below, since the header takes the list's
// name and its file from them.
#define CLASS_LIST g_CurveLogClasses
#define CLASS_LIST_FILE "curvelog/classes.inc"
#include "schemalib/make_class_list.h"

// These three are no templates and get their names in full. The typed classes below have them as
// bases, so code can handle a log or a layer without knowing its type of values.
CLASS(CDmeCurveInfo, CDmElement, .name = "DmeCurveInfo")
CLASS(CDmeLogLayer, CDmElement, .name = "DmeLogLayer")
CLASS(CDmeLog, CDmElement, .name = "DmeLog")

template <class Class> static constexpr auto fieldsOf = MakeFieldTable<Class>();

// Documents name the classes without their C.
#define TYPED_CLASS(Class, Base, cppName)                                                                              \
    template <class T>                                                                                                 \
    constinit const ClassInfo Class<T>::s_classInfo = MakeClassInfo<Class<T>, Base>(                                   \
        LogValueType<T>::cppName, fieldsOf<Class<T>>, {.name = LogValueType<T>::cppName + 1});                         \
    template <class T> const ClassInfo& Class<T>::GetClassInfo() const { return s_classInfo; }
// The last argument is the member of LogValueType<T> that holds the class's C++ name. Starting one
// letter later leaves out the C, so "CDmeXLog" is known as "DmeXLog". The definitions are
// templates and yield no object by themselves: CLASS_OF instantiates them for one type of values.
// Its extern declaration is needed because a const pointer would otherwise be local to this file.
TYPED_CLASS(CDmeTypedCurveInfo, CDmeCurveInfo, curveInfoClass)
TYPED_CLASS(CDmeTypedLogLayer, CDmeLogLayer, layerClass)
TYPED_CLASS(CDmeTypedLog, CDmeLog, logClass)

#define CLASS_OF(T, Typed, Class)                                                                                      \
    template const ClassInfo Typed<T>::s_classInfo;                                                                    \
    template const ClassInfo& Typed<T>::GetClassInfo() const;                                                          \
    extern const ClassInfo* const classInfo_##Class;                                                                   \
    constinit const ClassInfo* const classInfo_##Class = &Class::s_classInfo;
#define CLASSES_OF(T, Word, ...)                                                                                       \
    CLASS_OF(T, CDmeTypedCurveInfo, CDme##Word##CurveInfo)                                                             \
    CLASS_OF(T, CDmeTypedLogLayer, CDme##Word##LogLayer)                                                               \
    CLASS_OF(T, CDmeTypedLog, CDme##Word##Log)                                                                         \
    template class CDmeTypedCurveInfo<T>;
LOG_VALUE_TYPES(CLASSES_OF)
