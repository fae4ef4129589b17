// An HTTPS server on 127.0.0.1 whose certificate fits its address, but is signed by nobody else. It takes one
// connection and answers nothing.
#pragma once

#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <future>
#include <memory>
#include <string>

namespace support {

// The acceptor listens on a free port of the loopback address before serve() starts on a thread of
// its own, so url() is valid from construction on. The future is declared last and so destroyed
// first: its destructor waits for serve(), which still uses the acceptor. A client must therefore
// connect, or that wait has no end.
class UntrustedServer {
 public:
  std::string url() const { return "https://127.0.0.1:" + std::to_string(acceptor_.local_endpoint().port()); }

  // Waits for the end of the connection.
  bool got_a_request() { return got_a_request_.get(); }

 private:
  template <typename T>
  using Owned = std::unique_ptr<T, void (*)(T*)>;

  static Owned<X509> certificate_of(EVP_PKEY* key) {
    Owned<X509> certificate(X509_new(), X509_free);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
    X509_NAME* const name = X509_get_subject_name(certificate.get());
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("127.0.0.1"),
                               -1, -1, 0);
    // Issuer and subject are the same name and the key signs itself, so no chain leads to an
    // authority that a client knows.
    X509_set_issuer_name(certificate.get(), name);
    X509_set_pubkey(certificate.get(), key);
    X509_sign(certificate.get(), key, EVP_sha256());
    return certificate;
  }

  bool serve() {
    const Owned<EVP_PKEY> key(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"), EVP_PKEY_free);
    const Owned<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    // The context takes its own reference, so the temporary certificate may go at the end of this
    // statement.
    SSL_CTX_use_certificate(context.get(), certificate_of(key.get()).get());
    SSL_CTX_use_PrivateKey(context.get(), key.get());
    asio::ip::tcp::socket socket = acceptor_.accept();
    const Owned<SSL> connection(SSL_new(context.get()), SSL_free);
    SSL_set_fd(connection.get(), socket.native_handle());
    char first = 0;
    // A client that refuses the certificate breaks off the handshake. One decrypted byte shows
    // that it went on and sent data.
    return SSL_accept(connection.get()) == 1 && SSL_read(connection.get(), &first, 1) == 1;
  }

  asio::io_context context_;
  asio::ip::tcp::acceptor acceptor_{context_, {asio::ip::address_v4::loopback(), 0}};
  std::future<bool> got_a_request_ = std::async(std::launch::async, [this] { return serve(); });
};

}  // namespace support
