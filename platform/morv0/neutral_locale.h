#pragma once
// The C library's own text functions follow the user's language, which Qt switches on: a decimal comma would corrupt
// documents. While a NeutralLocale lives, they don't, on this thread.

#include <clocale>
#include <locale.h>

class NeutralLocale {
public:
    NeutralLocale() : m_Previous(uselocale(Get())) {}
    ~NeutralLocale() { uselocale(m_Previous); }
    NeutralLocale(const NeutralLocale&) = delete;

    static locale_t Get() {
        static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
        return locale;
    }

private:
    locale_t m_Previous;
};
