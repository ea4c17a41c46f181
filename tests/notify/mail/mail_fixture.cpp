/*
 * Runs an SMTP server as a Python child process and hands the mails it accepts to the tests. The
 * constructor stores certificate and key, starts the script and returns once the port answers. The
 * script prints a mail as one line of JSON, the output callback appends that line to a queue
 * guarded by the mutex, and Next takes out the oldest line and parses it.
 */
#include "notify/mail/mail_fixture.h"

#include "base/files/files.h"
#include "base/json/json.h"
#include "net/dial.h"

namespace test {
namespace {

using namespace std::chrono_literals;

// A "late" address is refused at its first attempt and accepted at the next, because `known`
// outlives the connection. With "upgrades" a login needs TLS first. Without the flush a mail could
// stay in Python's output buffer while Next waits for it.
constexpr const char* script = R"(
import asyncio, email, email.policy, json, ssl, sys
from aiosmtpd.smtp import SMTP, AuthResult

security, port, folder, excluded = sys.argv[1], int(sys.argv[2]), sys.argv[3], sys.argv[4:]
tls = None
if security != 'plain':
    tls = ssl.create_default_context(ssl.Purpose.CLIENT_AUTH)
    tls.load_cert_chain(folder + '/certificate.pem', folder + '/key.pem')

known = set()

class Handler:
    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.startswith('late') and address not in known:
            known.add(address)
            return '451 4.7.1 greylisted, please try again later'
        if address.startswith('refused'):
            return '550 5.7.1 relaying denied'
        envelope.rcpt_tos.append(address)
        return '250 OK'

    async def handle_DATA(self, server, session, envelope):
        mail = email.message_from_bytes(envelope.content, policy=email.policy.default)
        print(json.dumps({
            'tls': session.ssl is not None or security == 'tls',
            'login': session.auth_data.login.decode() if session.auth_data else '',
            'from': envelope.mail_from,
            'to': ' '.join(envelope.rcpt_tos),
            'headers': ''.join(f'{name}: {value}\n' for name, value in mail.items()),
            'body': mail.get_content(),
        }), flush=True)
        return '250 OK'

def authenticate(server, session, envelope, mechanism, data):
    return AuthResult(success=data.login == b'me' and data.password == b'secret', handled=False, auth_data=data)

async def serve():
    make = lambda: SMTP(Handler(), authenticator=authenticate, auth_require_tls=security == 'upgrades', auth_exclude_mechanism=excluded,
                        tls_context=tls if security == 'upgrades' else None)
    server = await asyncio.get_running_loop().create_server(
        make, ['127.0.0.1', '127.0.0.2'], port, ssl=tls if security == 'tls' else None)
    await server.serve_forever()
asyncio.run(serve())
)";

// Indexed by MailServer::Security, so the order must match that enum; the script compares its
// first argument with these words.
constexpr const char* names[] = {"plain", "upgrades", "tls"};

}  // namespace

MailServer::MailServer(Security security, Login login) {
  if (!WriteFile(folder_ / "certificate.pem", Certificate.CertificatePem) ||
      !WriteFile(folder_ / "key.pem", Certificate.KeyPem))
    throw std::runtime_error("no room for the certificate");
  Command serve{
      .Program = "/usr/bin/python3",
      .Arguments = {"-W", "ignore", "-c", script, names[security], std::to_string(Port), folder_.Path()}};
  // Arguments after the folder are mechanisms the script excludes. Without PLAIN, LOGIN is what
  // remains.
  if (login == OnlyLogin) serve.Arguments.push_back("PLAIN");
  const auto take = [this](std::string_view line) {
    if (!line.starts_with('{')) return;  // a warning
    const std::lock_guard lock(mutex_);
    lines_.emplace_back(line);
    changed_.notify_all();
  };
  // The callback uses the mutex, the condition and the lines. Being the last member, process_ is
  // destroyed before them.
  process_ = ChildProcess::Start(serve, {.Line = take, .Ended = [](const auto&) {}}).value();
  // The 30 s cover all attempts together, and Sleep returns false once they are used up. A bare
  // connection prints no mail, so the probing leaves nothing for Next.
  const Context patience = Context().WithTimeout(30s);
  while (!net::Dial(patience, "127.0.0.1", static_cast<std::uint16_t>(Port), net::Reach::Private))
    if (!patience.Sleep(10ms)) throw std::runtime_error("aiosmtpd did not start");
}

MailServer::Mail MailServer::Next() {
  std::unique_lock lock(mutex_);
  // Returns at once if a mail is already queued. After 30 s without one the caller gets an empty
  // Mail, so a test fails at its comparisons instead of hanging.
  if (!changed_.wait_for(lock, 30s, [this] { return !lines_.empty(); })) return {};
  const std::string line = lines_.front();
  lines_.erase(lines_.begin());
  const json::value mail = ParseJson(line).value();
  const auto text = [&](const char* key) { return std::string(FindText(mail, key)); };
  return {.OverTls = mail.at("tls").as_bool(),
          .Login = text("login"),
          .From = text("from"),
          .To = text("to"),
          .Headers = text("headers"),
          .Body = text("body")};
}

}  // namespace test
