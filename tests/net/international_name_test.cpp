#include "net/international_name.h"

#include <gtest/gtest.h>

namespace net {
namespace {

TEST(InternationalNameTest, HasAnAsciiForm) {
  for (const auto& [name, ascii] :
       {std::pair("Пример.рф", "xn--e1afmkfd.xn--p1ai"),
        {"bücher.example", "xn--bcher-kva.example"},
        {"例え.テスト", "xn--r8jz45g.xn--zckzah"},
        {"موقع.وزارة-الاتصالات.مصر", "xn--4gbrim.xn----ymcbaaajlc6dj7bxne2c.xn--wgbh1c"},
        {"*.münchen.example.", "*.xn--mnchen-3ya.example."},
        {"panel.example。com", "panel.example.com"},
        {"☕.example", "xn--53h.example"},
        {"a.example／b", "a.example／b"},
        {"ab--ü.example", "ab--ü.example"},
        {"Panel.example", "Panel.example"},
        {"2001:db8::1", "2001:db8::1"},
        {"a\xff.example", "a\xff.example"},
        {"", ""}})
    EXPECT_EQ(AsciiName(name), ascii);
}

}  // namespace
}  // namespace net
