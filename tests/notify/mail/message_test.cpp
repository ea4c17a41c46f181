/*
 * Checks the text of built messages, mostly by letting Python's mail parser read it back. `shown`
 * pipes a message through that parser, and what comes out must equal what was put into the letter,
 * however it was encoded or folded on the way. The raw text is examined for line lengths, the
 * Message-ID and the body.
 */
#include "notify/mail/message.h"

#include <gmock/gmock.h>

#include "base/process/child_process.h"
#include "base/text/text.h"

namespace {

using notify::Letter;
using testing::ContainsRegex;
using testing::HasSubstr;

// The headers as Python's mail parser reads them.
std::string shown(const Letter& letter) {
  // Message-ID is left out here and matched by a pattern below. The subject is printed as a Python
  // literal so that blanks and control characters in it become visible.
  constexpr const char* script = R"(
import email, email.policy, sys
mail = email.message_from_bytes(sys.stdin.buffer.read(), policy=email.policy.default)
sys.stdout.reconfigure(encoding='utf-8')
for name, value in mail.items():
    if name != 'Message-ID': print(f'{name}: {value!r}' if name == 'Subject' else f'{name}: {value}')
)";
  // The time given is 10:35:09 UTC; at +03:30 that makes the 14:05:09 expected below.
  const TimeZone zone = TimeZone::Load("Asia/Tehran").value();
  const Finished read = RunCommand({}, {.Program = "/usr/bin/python3",
                                        .Arguments = {"-c", script},
                                        .Input = notify::BuildMessage(letter, 1'769'855'709'000, zone)})
                            .value();
  EXPECT_EQ(read.Errors, "");
  return read.Output;
}

TEST(MailMessageTest, ReadsAsItWasWritten) {
  EXPECT_EQ(shown({.From = {"", "panel@example.org"}, .To = {"a@b", "c@d"}, .Subject = "Plain, with: signs"}),
            "Date: Sat, 31 Jan 2026 14:05:09 +0330\n"
            "From: panel@example.org\n"
            "To: a@b, c@d\n"
            "Subject: 'Plain, with: signs'\n"
            "MIME-Version: 1.0\n"
            "Content-Type: text/html; charset=\"utf-8\"\n");
  // The signs "=", "?" and "_" have a meaning of their own inside encoded words, so they must be
  // encoded too.
  const std::string longTitle = "Сервер упал " + std::string(60, 'x') + " ❗️ = ? _\r\n";
  // The line break in the name must not start a Bcc header: it disappears, and the rest stays
  // within the quoted name.
  const std::string mail = shown(
      {.From = {"Панель, \"Korvo\"\r\nBcc: x@y", "panel@example.org"}, .To = {"a@b"}, .Subject = longTitle});
  EXPECT_THAT(mail, HasSubstr("\nFrom: \"Панель, \\\"Korvo\\\"Bcc: x@y\" <panel@example.org>\n"));
  EXPECT_THAT(mail, HasSubstr("\nSubject: 'Сервер упал " + std::string(60, 'x') + " ❗️ = ? _"));
  EXPECT_THAT(shown({.From = {"A \"B\" C", "d@e"}, .To = {"a@b"}}),
              HasSubstr("\nFrom: \"A \\\"B\\\" C\" <d@e>\n"));
}

TEST(MailMessageTest, BreaksLinesThatServersRefuse) {
  std::string html;
  for (int i = 0; i < 1000; ++i) html += "word ";
  // "nobody" has no domain, hence the "localhost" in the Message-ID.
  const std::string message =
      notify::BuildMessage({.From = {"", "nobody"}, .Html = html}, 0, TimeZone::Utc());
  EXPECT_THAT(message, ContainsRegex("\nMessage-ID: <[0-9a-f]{32}@localhost>\r\n"));
  for (const std::string& line : Split(message, '\n')) EXPECT_LE(line.size(), 998);

  // 100 addresses of 20 characters with their separators make 2,198, which has to be folded. The
  // subject offers no blank to fold at, yet must come back whole.
  const std::vector<std::string> many(100, "somebody@example.org");
  const std::string subject(1500, 'x');
  const Letter crowded{.From = {"", "a@b"}, .To = many, .Subject = subject};
  for (const std::string& line : Split(notify::BuildMessage(crowded, 0, TimeZone::Utc()), '\n'))
    EXPECT_LE(line.size(), 998);
  EXPECT_THAT(shown(crowded), HasSubstr("\nTo: " + Join(many, ", ") + "\nSubject: '" + subject + "'\n"));
  std::string body = message.substr(message.find("\r\n\r\n") + 4);
  // A line break in the body took the place of a blank, so turning the breaks back restores the
  // HTML.
  std::ranges::replace(body, '\n', ' ');
  EXPECT_EQ(body, html);
}

}  // namespace
