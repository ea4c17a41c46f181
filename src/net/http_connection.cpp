#include "net/http_connection.h"

#include <curl/curl.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include "base/c_library.h"
#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "net/authorities.h"
#include "net/dial.h"

namespace net {
namespace {

using Time = std::chrono::steady_clock::time_point;

constexpr const char* userAgent = "korvo/1.0";

Time now() { return std::chrono::steady_clock::now(); }

std::chrono::microseconds since(Time begin) {
  return std::chrono::duration_cast<std::chrono::microseconds>(now() - begin);
}

bool has(const Request& request, std::string_view name) {
  return std::ranges::any_of(request.Headers,
                             [&](const Header& header) { return EqualIgnoringCase(header.Name, name); });
}

// Whether the request is safe to send twice.
bool isRepeatable(const Request& request) {
  return request.Method == "GET" || request.Method == "HEAD" || request.Method == "OPTIONS";
}

using List = Owned<curl_slist, curl_slist_free_all>;

void append(List& list, const std::string& line) {
  curl_slist* longer = curl_slist_append(list.get(), line.c_str());
  (void)list.release();
  list.reset(longer);
}

Result<List> headerList(const Request& request) {
  List list;
  for (const Header& header : request.Headers) {
    if ((header.Name + header.Value).find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos)
      return Fail("invalid header field {:?}", header.Name);
    append(list, header.Value.empty() ? header.Name + ";" : header.Name + ": " + header.Value);
  }
  // An empty value suppresses a header that curl would add by itself.
  if (!has(request, "Expect")) append(list, "Expect:");
  if (!has(request, "Content-Type") && request.Form.empty()) append(list, "Content-Type:");
  if (!has(request, "User-Agent")) append(list, std::string("User-Agent: ") + userAgent);
  return list;
}

using Form = Owned<curl_mime, curl_mime_free>;

Result<Form> makeForm(CURL* easy, const std::vector<FormField>& fields) {
  Form form(curl_mime_init(easy));
  for (const FormField& field : fields) {
    curl_mimepart* const part = curl_mime_addpart(form.get());
    curl_mime_name(part, field.Name.c_str());
    if (field.Path.empty()) curl_mime_data(part, field.Value.data(), field.Value.size());
    else if (curl_mime_filedata(part, field.Path.c_str())) return Fail("can't read {}", field.Path);
    curl_mime_filename(part, field.FileName.empty() ? nullptr : field.FileName.c_str());
  }
  return form;
}

Result<HttpUrl> parseProxy(const std::string& text) {
  HttpUrl url = TRY(Wrap(HttpUrl::Parse(text), "parse proxy url"));
  const bool socks = url.Scheme == "socks5" || url.Scheme == "socks5h";
  if (!socks && !url.IsHttp()) return Fail("unsupported proxy scheme {:?}", url.Scheme);
  if (!url.Port) url.Port = 1080;
  return url;
}

// curl keeps the connection itself in `multi_`, from one request to the next. `easy_` is set up anew for
// each, and its callbacks put what they learn into `exchange_`, which lives no longer than the request.
class Connection final : public HttpConnection {
 public:
  Connection(HttpRoute route, std::optional<HttpUrl> proxy)
      : HttpConnection(std::move(route)),
        proxy_(std::move(proxy)),
        multi_(curl_multi_init()),
        easy_(curl_easy_init()) {
    curl_multi_setopt(multi_.get(), CURLMOPT_MAXCONNECTS, 1L);
  }

  Result<Response> Exchange(const Context& context, const Request& request, const HttpUrl& url) override {
    exchange_ = {.context = context, .request = &request, .begin = now()};
    Result<Response> answer = exchange(url);
    exchange_ = {};  // removes an unfinished file
    return answer;
  }

 private:
  // What belongs to the request under way.
  struct Exchanged {
    Context context;
    const Request* request = nullptr;
    Time begin;
    Time tlsBegin;
    int attempts = 0;
    std::size_t size = 0;
    bool cut = false;
    bool plainHttp = false;
    std::optional<Error> failure;
    std::unique_ptr<NewFile> file;
    Form form;
    Response response;
  };

  Result<Response> exchange(const HttpUrl& url) {
    const Request& request = *exchange_.request;
    const List headers = TRY(headerList(request));
    if (!request.Form.empty()) exchange_.form = TRY(makeForm(easy_.get(), request.Form));
    const List names = setUp(request, url, headers.get());
    const CURLcode code = run(exchange_.context);
    TRY(outcome(exchange_.context, code));

    Response& response = exchange_.response;
    response.Status = status();
    response.Url = url.Text;
    if (toFile(request)) {
      TRY(openFile());  // an empty body has not opened it
      TRY(exchange_.file->Commit());
    }
    return std::move(response);
  }

  template <class T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(easy_.get(), option, value);
  }

  // The list must live as long as the exchange.
  List setUp(const Request& request, const HttpUrl& url, curl_slist* headers) {
    curl_easy_reset(easy_.get());
    errorText_[0] = 0;
    set(CURLOPT_ERRORBUFFER, errorText_);
    set(CURLOPT_PRIVATE, this);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_URL, url.Text.c_str());
    set(CURLOPT_HTTPHEADER, headers);
    if (!has(request, "Accept-Encoding") && !has(request, "Range")) set(CURLOPT_ACCEPT_ENCODING, "gzip");
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request.ConnectTime.count()));
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(request.StallTime.count()));
    set(CURLOPT_PREREQFUNCTION, &Connection::beforeRequest);
    set(CURLOPT_PREREQDATA, this);
    set(CURLOPT_HEADERFUNCTION, &Connection::takeHeader);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &Connection::takeBody);
    set(CURLOPT_WRITEDATA, this);
    setMethod(request);
    setProxy();
    if (url.Scheme == "https") setTls();
    return setDialling(request, url);
  }

  void setMethod(const Request& request) {
    if (request.Method == "HEAD") {
      set(CURLOPT_NOBODY, 1L);
      return;
    }
    if (exchange_.form) {
      set(CURLOPT_MIMEPOST, exchange_.form.get());
    } else if (request.Method != "GET" || !request.Body.empty()) {
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.Body.size()));
      set(CURLOPT_POSTFIELDS, request.Body.c_str());
    }
    set(CURLOPT_CUSTOMREQUEST, request.Method.c_str());
  }

  void setProxy() {
    set(CURLOPT_NOPROXY, "");
    if (!proxy_) {
      set(CURLOPT_PROXY, "");
      return;
    }
    const std::string scheme = proxy_->Scheme == "socks5" ? "socks5h" : proxy_->Scheme;
    set(CURLOPT_PROXY, fmt::format("{}://{}", scheme, JoinHostPort(proxy_->Host, proxy_->Port)).c_str());
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    if (proxy_->User.empty()) return;
    set(CURLOPT_PROXYUSERNAME, proxy_->User.c_str());
    set(CURLOPT_PROXYPASSWORD, proxy_->Password.c_str());
  }

  // curl resolves nothing: it gets a made-up address, and a socket that Dial has connected.
  List setDialling(const Request& request, const HttpUrl& url) {
    List names;
    append(names, fmt::format("*:{}:127.0.0.1", proxy_ ? proxy_->Port : url.Port));
    set(CURLOPT_RESOLVE, names.get());
    set(CURLOPT_OPENSOCKETFUNCTION, &Connection::openSocket);
    set(CURLOPT_OPENSOCKETDATA, this);
    set(CURLOPT_SOCKOPTFUNCTION, &Connection::alreadyConnected);
    if (proxy_ && !request.Address.empty()) {
      connectTo_.reset();
      append(connectTo_, fmt::format("::{}:", Bracketed(request.Address)));
      set(CURLOPT_CONNECT_TO, connectTo_.get());
    }
    return names;
  }

  void setTls() {
    const TlsOptions& tls = Route.Tls;
    set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_TLSv1_2));
    set(CURLOPT_SSL_VERIFYPEER, tls.Check == TlsOptions::SkipVerify ? 0L : 1L);
    set(CURLOPT_SSL_VERIFYHOST, tls.Check == TlsOptions::Verify ? 2L : 0L);
    set(CURLOPT_CAINFO, nullptr);
    set(CURLOPT_CAPATH, nullptr);
    if (!tls.CaPem.empty()) setPem(CURLOPT_CAINFO_BLOB, tls.CaPem);
    if (!tls.CertificatePem.empty()) {
      setPem(CURLOPT_SSLCERT_BLOB, tls.CertificatePem);
      setPem(CURLOPT_SSLKEY_BLOB, tls.KeyPem);
    }
    set(CURLOPT_SSL_CTX_FUNCTION, &Connection::prepareTls);
    set(CURLOPT_SSL_CTX_DATA, this);
  }

  void setPem(CURLoption option, const std::string& pem) {
    curl_blob blob = {const_cast<char*>(pem.data()), pem.size(), CURL_BLOB_COPY};
    set(option, &blob);
  }

  CURLcode run(const Context& context) {
    const auto watch = context.OnCancel([&] { curl_multi_wakeup(multi_.get()); });
    curl_multi_add_handle(multi_.get(), easy_.get());
    for (int running = 1; !context.Ended();) {
      curl_multi_perform(multi_.get(), &running);
      if (!running) break;
      curl_multi_poll(multi_.get(), nullptr, 0, PollTime(context), nullptr);
    }
    int left = 0;
    const CURLMsg* message = curl_multi_info_read(multi_.get(), &left);
    const CURLcode code = message ? message->data.result : CURLE_ABORTED_BY_CALLBACK;
    curl_multi_remove_handle(multi_.get(), easy_.get());
    return code;
  }

  Result<void> outcome(const Context& context, CURLcode code) {
    if (exchange_.failure) return tl::unexpected(*exchange_.failure);
    if (code == CURLE_OK || exchange_.cut) return {};
    TRY(context.Check());
    if (exchange_.plainHttp)
      return FailAs(PlainHttpAnswer, "http: server gave HTTP response to HTTPS client");
    const std::string text = errorText_[0] ? errorText_ : curl_easy_strerror(code);
    if (code == CURLE_PEER_FAILED_VERIFICATION) return FailAs(CertificateRefused, "{}", text);
    if (code == CURLE_OPERATION_TIMEDOUT) return FailAs(Expired, "timeout: {}", text);
    return Fail("{}", text);
  }

  // ---- called by curl

  static curl_socket_t openSocket(void* self, curlsocktype, curl_sockaddr*) {
    auto& connection = *static_cast<Connection*>(self);
    Exchanged& exchange = connection.exchange_;
    const HttpRoute& route = connection.Route;
    const Time begin = now();
    const Context context = exchange.context.WithTimeout(exchange.request->ConnectTime);
    auto socket = connection.proxy_
                      ? Dial(context, connection.proxy_->Host, connection.proxy_->Port, Reach::Private)
                      : Dial(context, route.Address.empty() ? route.Host : route.Address, route.Port,
                             route.AllowPrivate ? Reach::Private : Reach::Public);
    if (!socket) {
      exchange.failure = socket.error();
      return CURL_SOCKET_BAD;
    }
    exchange.response.Connecting = since(begin);
    return connection.socket_ = socket->Release();
  }

  // The system would go on sending a request for minutes after its caller has given up. So until an answer
  // begins, closing the connection resets it. After that, the server may still be reading the request.
  void resetWhenClosed(bool isOn) const {
    const linger reset{.l_onoff = isOn, .l_linger = 0};
    setsockopt(socket_, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
  }

  static int alreadyConnected(void*, curl_socket_t, curlsocktype) { return CURL_SOCKOPT_ALREADY_CONNECTED; }

  static CURLcode prepareTls(CURL*, void* context, void* self) {
    auto& connection = *static_cast<Connection*>(self);
    const auto tls = static_cast<SSL_CTX*>(context);
    connection.exchange_.tlsBegin = now();
    SSL_CTX_set_msg_callback(tls, &Connection::watchTls);
    SSL_CTX_set_msg_callback_arg(tls, self);
    if (connection.Route.Tls.Check == TlsOptions::Pin)
      SSL_CTX_set_cert_verify_callback(tls, &Connection::checkPin, self);
    else if (connection.Route.Tls.Check == TlsOptions::Verify && connection.Route.Tls.CaPem.empty())
      TrustMachinesAuthorities(tls);
    return CURLE_OK;
  }

  static void watchTls(int written, int, int type, const void* bytes, std::size_t size, SSL*, void* self) {
    if (!written && type == SSL3_RT_HEADER &&
        std::string_view(static_cast<const char*>(bytes), size) == "HTTP/")
      static_cast<Connection*>(self)->exchange_.plainHttp = true;
  }

  static int checkPin(X509_STORE_CTX* chain, void* self) {
    auto& connection = *static_cast<Connection*>(self);
    const X509* certificate = X509_STORE_CTX_get0_cert(chain);
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!certificate || !X509_digest(certificate, EVP_sha256(), digest, &size)) {
      connection.exchange_.failure = Error{"node presented no certificate", {&CertificateRefused}};
      return 0;
    }
    const std::string_view found(reinterpret_cast<const char*>(digest), size);
    if (HexEncode(found) == LowerAscii(connection.Route.Tls.PinnedSha256)) {
      X509_STORE_CTX_set_error(chain, X509_V_OK);
      return 1;
    }
    connection.exchange_.failure =
        Error{"node certificate does not match pinned SHA-256", {&CertificateRefused}};
    return 0;
  }

  // curl sends a request again when a kept connection turns out to be closed.
  static int beforeRequest(void* self, char*, char*, int, int) {
    auto& connection = *static_cast<Connection*>(self);
    connection.resetWhenClosed(true);
    Exchanged& exchange = connection.exchange_;
    if (exchange.attempts++ == 0 && exchange.tlsBegin != Time())
      exchange.response.TlsHandshake = since(exchange.tlsBegin);
    if (exchange.attempts == 1 || isRepeatable(*exchange.request)) return CURL_PREREQFUNC_OK;
    exchange.failure = Error{"the connection was closed before the answer came", {}};
    return CURL_PREREQFUNC_ABORT;
  }

  static std::size_t takeHeader(char* bytes, std::size_t, std::size_t size, void* self) {
    auto& connection = *static_cast<Connection*>(self);
    Exchanged& exchange = connection.exchange_;
    const std::string_view line(bytes, size);
    if (line.starts_with("HTTP/")) {
      connection.resetWhenClosed(false);
      if (exchange.response.FirstByte.count() == 0) exchange.response.FirstByte = since(exchange.begin);
      exchange.response.Headers.clear();
    } else if (const auto colon = line.find(':'); colon != line.npos) {
      exchange.response.Headers.push_back({std::string(line.substr(0, colon)), Trim(line.substr(colon + 1))});
    }
    return size;
  }

  static std::size_t takeBody(char* bytes, std::size_t, std::size_t size, void* self) {
    auto& connection = *static_cast<Connection*>(self);
    const auto taken = connection.take(std::string_view(bytes, size));
    if (taken) return *taken;
    connection.exchange_.failure = taken.error();
    return 0;
  }

  Result<std::size_t> take(std::string_view bytes) {
    const Request& request = *exchange_.request;
    curl_off_t announced = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &announced);
    const std::size_t room = request.BodyLimit - exchange_.size;
    const bool tooLong = bytes.size() > room || announced > static_cast<curl_off_t>(request.BodyLimit);
    if (tooLong && request.LongBody == Request::Fails)
      return FailAs(TooLarge, "response body exceeds {} bytes", request.BodyLimit);
    exchange_.cut = bytes.size() > room;
    const std::string_view kept = bytes.substr(0, room);
    exchange_.size += kept.size();

    if (toFile(request)) {
      TRY(openFile());
      TRY(exchange_.file->Write(kept));
    } else {
      exchange_.response.Body += kept;
    }
    return kept.size();
  }

  int status() const {
    long status = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_RESPONSE_CODE, &status);
    return static_cast<int>(status);
  }

  bool toFile(const Request& request) const { return !request.File.empty() && status() / 100 == 2; }

  Result<void> openFile() {
    if (!exchange_.file) exchange_.file = TRY(NewFile::Create(exchange_.request->File));
    return {};
  }

  const std::optional<HttpUrl> proxy_;
  Owned<CURLM, curl_multi_cleanup> multi_;
  Owned<CURL, curl_easy_cleanup> easy_;
  char errorText_[CURL_ERROR_SIZE];
  List connectTo_;
  int socket_ = -1;  // of the latest connection
  Exchanged exchange_;
};

}  // namespace

Result<std::unique_ptr<HttpConnection>> HttpConnection::New(HttpRoute route) {
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (ready != CURLE_OK) return Fail("{}", curl_easy_strerror(ready));
  std::optional<HttpUrl> proxy;
  if (!route.Proxy.empty()) proxy = TRY(parseProxy(route.Proxy));
  return std::make_unique<Connection>(std::move(route), std::move(proxy));
}

}  // namespace net
