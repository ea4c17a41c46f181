/*
 * Runs a real TLS server on a local port and checks which certificate it serves, how it treats
 * plain HTTP and when it believes a client certificate. A test writes a certificate and key with
 * write(), loads them into a ServerTls, hands that to start() and looks at the result through
 * ask(). The name in the certificate tells one pair from the next. Time comes from a variable of
 * the test, so reloads happen without waiting.
 */
#include "web/server_tls.h"

#include <fstream>

#include <gmock/gmock.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <sys/fsuid.h>
#include <sys/stat.h>

#include "base/files/files.h"
#include "support/http_client.h"
#include "web/server.h"

namespace {

using web::ServerTls;

// Makes a deleter type out of a C function. The function is part of the type, so the unique_ptr
// needs no pointer to it at run time.
template <auto release>
struct Release {
  void operator()(auto* object) const { release(object); }
};
using Source = std::unique_ptr<BIO, Release<BIO_free_all>>;

// What came back, and the common name on the server's certificate.
struct Reply {
  std::string Text;
  std::string Server;
};

class TlsTest : public testing::Test {
 protected:
  // The body of an answer shows both flags of the request: "true false" is a TLS request without a
  // verified client, "true true" one with.
  void start(std::shared_ptr<ServerTls> tls) {
    server.reset();
    const auto handler = [](web::Request& request) {
      return web::Response{.Body = fmt::format("{} {}", request.OverTls, request.VerifiedClient)};
    };
    server = web::Server::Start(listener, {.Tls = std::move(tls)}, handler, workers).value();
  }

  // Gives an empty Text when the server turns the client away. The context keeps OpenSSL's default
  // of not verifying the server, so the self-made certificates need no setup here.
  Reply ask(const net::KeyPair& client = {}) {
    const std::unique_ptr<SSL_CTX, Release<SSL_CTX_free>> context(SSL_CTX_new(TLS_client_method()));
    if (!client.KeyPem.empty()) {
      const Source certificate(BIO_new_mem_buf(client.CertificatePem.data(), -1));
      const Source key(BIO_new_mem_buf(client.KeyPem.data(), -1));
      X509* x509 = PEM_read_bio_X509(certificate.get(), nullptr, nullptr, nullptr);
      EVP_PKEY* pkey = PEM_read_bio_PrivateKey(key.get(), nullptr, nullptr, nullptr);
      // The context takes references of its own, so both objects are freed here whether or not it
      // accepted them.
      SSL_CTX_use_certificate(context.get(), x509);
      SSL_CTX_use_PrivateKey(context.get(), pkey);
      X509_free(x509);
      EVP_PKEY_free(pkey);
    }
    const Source connection(BIO_new_ssl_connect(context.get()));
    BIO_set_conn_hostname(connection.get(), fmt::format("127.0.0.1:{}", listener->Port()).c_str());
    const std::string request = "GET / HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n";
    // The first write also connects and shakes hands. Under TLS 1.3 a client can finish its side
    // before the server rejects its certificate, so a refusal may show only in the read below.
    if (BIO_write(connection.get(), request.data(), static_cast<int>(request.size())) <= 0) return {};
    Reply reply;
    char buffer[4096];
    // Reads until the server closes, which "Connection: close" asks for; without it the loop would
    // wait on an open connection.
    for (int size; (size = BIO_read(connection.get(), buffer, sizeof buffer)) > 0;)
      reply.Text.append(buffer, size);
    // Leaves only the body. If nothing came, find() gives npos, and npos + 4 wraps to 3; erasing
    // up to three characters of an empty string does nothing.
    reply.Text.erase(0, reply.Text.find("\r\n\r\n") + 4);
    SSL* ssl = nullptr;
    // The pointer is borrowed: the connection still owns the SSL object.
    BIO_get_ssl(connection.get(), &ssl);
    X509_NAME_get_text_by_NID(X509_get_subject_name(SSL_get0_peer_certificate(ssl)), NID_commonName, buffer,
                              sizeof buffer);
    reply.Server = buffer;
    return reply;
  }

  // Files of a certificate for that name.
  ServerTls::Files write(const std::string& name) {
    // The paths are the same on each call, so a second write() replaces the files that a running
    // server was loaded from.
    const ServerTls::Files files{folder.Path() + "/certificate.pem", folder.Path() + "/key.pem", ""};
    const net::KeyPair pair = net::GenerateNodeCA(name).value();
    EXPECT_TRUE(WriteFile(files.Certificate, pair.CertificatePem));
    EXPECT_TRUE(WriteFile(files.Key, pair.KeyPem));
    return files;
  }

  PrivateFolder folder = PrivateFolder::Create().value();
  std::shared_ptr<const web::Listener> listener = web::Listener::Open("127.0.0.1", 0).value();
  WorkerPool workers{2};
  // Declared last so that it is destroyed first, while the workers, listener and folder it was
  // started with still exist.
  std::unique_ptr<web::Server> server;
};

TEST_F(TlsTest, PlainRequestsAreSentToHttps) {
  start(ServerTls::Load(write("panel")).value());
  test::Line silent(listener->Port());  // holds nobody up
  EXPECT_EQ(ask().Text, "true false");

  // The same port also takes plain HTTP. Status 307 makes a client repeat its method and body at
  // the new address, and path and query must survive.
  const test::Answer answer = test::Ask(listener->Port(), "GET /a?b=c");
  EXPECT_EQ(answer.Status, 307);
  EXPECT_EQ(answer.Header("Location"), "https://localhost/a?b=c");
  test::Line garbage(listener->Port());
  garbage.Send("garbage\r\n\r\n");
  EXPECT_EQ(garbage.ReadAnswer().Status, 400);
}

TEST_F(TlsTest, WhoMayComeWithoutTlsStaysOnOneConnection) {
  // An empty name from HostOverTls lets the plain request through to the handler; any other name
  // is where the client is sent. Here only host "a" is redirected, to "b".
  server = web::Server::Start(
               listener,
               {.Tls = ServerTls::Load(write("panel")).value(),
                .HostOverTls = [](const std::string& host) { return host == "a" ? "b" : ""; }},
               [](web::Request& request) { return web::Response{.Body = request.Target}; }, workers)
               .value();
  test::Line line(listener->Port());
  for (const std::string path : {"/1", "/2"}) {
    line.Send(fmt::format("GET {} HTTP/1.1\r\nHost: c\r\n\r\n", path));
    EXPECT_EQ(line.ReadAnswer().Body, path);
  }
  line.Send("GET /3 HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_EQ(line.ReadAnswer().Header("Location"), "https://b/3");
  // Unlike the plain answers before it, the redirect ends the connection.
  EXPECT_EQ(line.ReadToEnd(), "");
  test::Line nameless(listener->Port());
  // HTTP/1.0 allows a request without Host, but then there is no name to decide on or redirect to.
  nameless.Send("GET / HTTP/1.0\r\n\r\n");
  EXPECT_EQ(nameless.ReadAnswer().Status, 400);
}

TEST_F(TlsTest, ChangedFilesAreUsedWithinTenSeconds) {
  UnixMs now = 0;
  const auto files = write("old");
  start(ServerTls::Load(files, [&] { return now; }).value());
  EXPECT_EQ(ask().Server, "old");
  write("new");
  // The files have changed but the clock has not moved, so the pair in memory is still served.
  EXPECT_EQ(ask().Server, "old");
  now += 10'000;
  EXPECT_EQ(ask().Server, "new");
  write("newer");
  // The clock falls from 10,000 to -3,590,000. A plain "ten seconds since the last look" would now
  // hold the new files back for an hour.
  now -= 3'600'000;  // the clock was ahead
  EXPECT_EQ(ask().Server, "newer");
  // The key no longer parses, so the last good pair must stay in use.
  ASSERT_TRUE(WriteFile(files.Key, "damaged"));
  now += 10'000;
  EXPECT_EQ(ask().Server, "newer");
}

TEST_F(TlsTest, AKeyIsUsedAsSoonAsItCanBeRead) {
  // Root can read everything, so this thread gives that up for files.
  const auto lookAsAnother = [](ServerTls& tls) {
    // setfsuid() affects only the calling thread and returns the previous id, which is used to
    // restore it. The server's own threads keep their rights, so Trouble() has to make the first
    // look after the clock moves, before ask() does.
    const int owner = ::setfsuid(65534);
    std::string trouble = tls.Trouble();
    ::setfsuid(owner);
    return trouble;
  };
  // Others may pass through the folder, so that only the mode of the key decides whether it can be
  // read.
  ASSERT_EQ(::chmod(folder.Path().c_str(), 0711), 0);
  UnixMs now = 0;
  const auto files = write("old");
  const auto tls = ServerTls::Load(files, [&] { return now; }).value();
  start(tls);
  EXPECT_EQ(tls->Trouble(), "");
  write("new");
  ASSERT_EQ(::chmod(files.Key.c_str(), 0), 0);
  now += 10'000;
  EXPECT_THAT(lookAsAnother(*tls), testing::HasSubstr("key.pem: Permission denied"));
  EXPECT_EQ(ask().Server, "old");
  // chmod alters neither content nor modification time, so the retry can't depend on those. Five
  // seconds are enough after a failed look.
  ASSERT_EQ(::chmod(files.Key.c_str(), 0644), 0);
  now += 5'000;
  EXPECT_EQ(lookAsAnother(*tls), "");
  EXPECT_EQ(ask().Server, "new");
}

TEST_F(TlsTest, TheNextServerKeepsTheCertificateUntilTheFilesLoad) {
  UnixMs now = 0;
  const Clock clock = [&] { return now; };
  const net::KeyPair authority = net::GenerateNodeCA("master").value();
  auto files = write("old");
  const auto earlier = ServerTls::Load(files, clock).value();
  files.ClientAuthorities = authority.CertificatePem;
  ASSERT_TRUE(WriteFile(files.Key, "still to come"));
  // The key is unreadable at this point, so loading succeeds only because the earlier object lends
  // its pair.
  const auto next = ServerTls::Load(files, clock, earlier).value();
  start(next);
  EXPECT_EQ(ask().Server, "old");
  // The new client authority already counts, although the certificate is still the old one.
  EXPECT_EQ(ask(net::IssueClientCert(authority, "node").value()).Text, "true true");
  EXPECT_THAT(next->Trouble(), testing::HasSubstr("private key"));
  write("new");
  now += 5'000;
  EXPECT_EQ(ask().Server, "new");
  EXPECT_EQ(next->Trouble(), "");
}

TEST_F(TlsTest, APairOfItsOwnStandsInForOneThatDoesNotLoad) {
  // Both paths name a file that is not there: Load refuses, while LoadOrStandIn still yields
  // something to serve TLS with.
  const ServerTls::Files missing{folder.Path() + "/none.pem", folder.Path() + "/none.pem", ""};
  EXPECT_FALSE(ServerTls::Load(missing));
  start(ServerTls::LoadOrStandIn(missing).value());
  EXPECT_EQ(ask().Text, "true false");
}

TEST_F(TlsTest, AKeyOfAnotherKindIsNotTheCertificates) {
  const auto files = write("panel");
  const std::unique_ptr<EVP_PKEY, Release<EVP_PKEY_free>> key(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"));
  // The key is valid by itself and just doesn't belong to the certificate. The temporary BIO is
  // freed at the end of this check, which flushes and closes the file before Load reads it.
  ASSERT_TRUE(PEM_write_bio_PrivateKey(Source(BIO_new_file(files.Key.c_str(), "w")).get(), key.get(), nullptr,
                                       nullptr, 0, nullptr, nullptr));
  EXPECT_FALSE(ServerTls::Load(files));
}

TEST_F(TlsTest, ClientsMayShowACertificateOfTheAuthority) {
  const net::KeyPair authority = net::GenerateNodeCA("master").value();
  auto files = write("panel");
  files.ClientAuthorities = authority.CertificatePem;
  start(ServerTls::Load(files).value());
  EXPECT_EQ(ask().Text, "true false");
  EXPECT_EQ(ask(net::IssueClientCert(authority, "node").value()).Text, "true true");
  const net::KeyPair stranger = net::GenerateNodeCA("stranger").value();
  // The name "node" is the same as before; only the issuer differs. Showing no certificate is
  // fine, but showing a wrong one gets no answer at all.
  EXPECT_EQ(ask(net::IssueClientCert(stranger, "node").value()).Text, "");
  files.ClientAuthorities = "nonsense";
  EXPECT_FALSE(ServerTls::Load(files));
}

}  // namespace
