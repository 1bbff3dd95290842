#include "system/sealpipe/tls.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <poll.h>

#include <cstdlib>
#include <mutex>

#include "system/sealpipe/log.h"
#include "system/sealpipe/settings.h"
#include "system/sealpipe/waiting.h"

namespace {

constexpr int HANDSHAKE_TIME =
    300;  // seconds of silence; somebody may have to choose a certificate

SSL_CTX* context;

std::mutex session_lock;
SSL_SESSION* latest_session;  // one counted reference; guarded by session_lock

[[noreturn]] void fail_start(const char* text) {
  log_tls_error(text);
  std::exit(1);
}

int keep_session(SSL*, SSL_SESSION* session) {
  const std::lock_guard guard(session_lock);
  SSL_SESSION_free(latest_session);
  latest_session = session;
  return 1;  // the reference is ours
}

void resume_latest_session(SSL* tls) {
  const std::lock_guard guard(session_lock);
  if (latest_session && !SSL_set_session(tls, latest_session))
    write_log(LOG_WARNING, "Cannot set SSL session id to most recent used");
}

/// The first Diffie-Hellman parameters among what the file holds.
EVP_PKEY* read_dh_parameters(BIO* file) {
  while (EVP_PKEY* parameters = PEM_read_bio_Parameters(file, nullptr)) {
    if (EVP_PKEY_is_a(parameters, "DH") || EVP_PKEY_is_a(parameters, "DHX")) return parameters;
    EVP_PKEY_free(parameters);
  }
  return nullptr;
}

bool load_dh_parameters(const char* name) {
  BIO* const file = BIO_new_file(name, "r");
  if (!file) {
    log_errno(name);
    return false;
  }
  EVP_PKEY* const parameters = read_dh_parameters(file);
  BIO_free(file);
  if (!parameters) {
    write_log(LOG_NOTICE, "Could not load DH parameters from %s", name);
    return false;
  }
  write_log(LOG_DEBUG, "Using Diffie-Hellman parameters from %s", name);
  const int bits = EVP_PKEY_get_bits(parameters);
  if (!SSL_CTX_set0_tmp_dh_pkey(context, parameters)) {
    log_tls_error("SSL_CTX_set0_tmp_dh_pkey");
    EVP_PKEY_free(parameters);
    return false;
  }
  write_log(LOG_INFO, "Diffie-Hellman initialized with %d bit key", bits);
  return true;
}

void load_certificate(const char* file) {
  if (!SSL_CTX_use_certificate_chain_file(context, file)) {
    write_log(LOG_ERR, "Error reading certificate file: %s", file);
    fail_start("SSL_CTX_use_certificate_chain_file");
  }
  write_log(LOG_DEBUG, "Certificate: %s", file);
  if (!SSL_CTX_use_PrivateKey_file(context, file, SSL_FILETYPE_PEM))
    fail_start("SSL_CTX_use_PrivateKey_file");
  if (!SSL_CTX_check_private_key(context)) fail_start("Private key does not match the certificate");
}

bool is_installed(X509_STORE_CTX* check, const X509_NAME* subject) {
  STACK_OF(X509)* const found = X509_STORE_CTX_get1_certs(check, subject);
  const bool installed = sk_X509_num(found) > 0;
  sk_X509_pop_free(found, X509_free);
  return installed;
}

int verify_peer(int ok, X509_STORE_CTX* check) {
  const X509_NAME* const name = X509_get_subject_name(X509_STORE_CTX_get_current_cert(check));
  const std::string subject = name_line(name);
  const int depth = X509_STORE_CTX_get_error_depth(check);
  if (settings.verify_level == 0) {
    write_log(LOG_NOTICE, "VERIFY IGNORE: depth=%d, %s", depth, subject.c_str());
    return 1;
  }
  if (!ok) {
    write_log(LOG_WARNING, "VERIFY ERROR: depth=%d, error=%s: %s", depth,
              X509_verify_cert_error_string(X509_STORE_CTX_get_error(check)), subject.c_str());
    return 0;
  }
  if (settings.verify_level == 3 && depth == 0 && !is_installed(check, name)) {
    write_log(LOG_WARNING, "VERIFY ERROR ONLY MY: no cert for %s", subject.c_str());
    return 0;
  }
  write_log(LOG_NOTICE, "VERIFY OK: depth=%d, %s", depth, subject.c_str());
  return 1;
}

void set_up_verification() {
  const int sources = settings.certificate_sources;
  const char* const file = settings.ca_file.c_str();
  std::string directory = settings.ca_directory;
  write_log(LOG_DEBUG, "cert_defaults is %d", sources);
  write_log(LOG_DEBUG, "cert_dir is %s", directory.c_str());
  write_log(LOG_DEBUG, "cert_file is %s", file);
  if (sources & 1) {
    write_log(LOG_DEBUG, "Initializing SSL library verify paths");
    if (!SSL_CTX_set_default_verify_paths(context)) fail_start("X509_set_default_verify_paths");
  }
  if (sources & 2) {
    write_log(LOG_DEBUG, "installing defaults where not set");
    if (directory.empty()) directory = CERTIFICATE_FOLDER;
  }
  if (*file) {
    if (!SSL_CTX_load_verify_file(context, file)) {
      write_log(LOG_ERR, "Error loading verify certificates from %s", file);
      fail_start("SSL_CTX_load_verify_locations");
    }
    SSL_CTX_set_client_CA_list(context, SSL_load_client_CA_file(file));
    write_log(LOG_DEBUG, "Loaded verify certificates from %s", file);
  }
  if (!directory.empty()) {
    if (!SSL_CTX_load_verify_dir(context, directory.c_str())) {
      write_log(LOG_ERR, "Error setting verify directory to %s", directory.c_str());
      fail_start("SSL_CTX_load_verify_locations");
    }
    write_log(LOG_DEBUG, "Set verify directory to %s", directory.c_str());
  }
  const int needed = *settings.verify_level >= 2 ? SSL_VERIFY_FAIL_IF_NO_PEER_CERT : 0;
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER | needed, verify_peer);
  if (settings.verify_level == 3)
    write_log(LOG_NOTICE, "Peer certificate location %s", directory.c_str());
}

void log_statistics() {
  write_log(LOG_DEBUG, "%4ld items in the session cache", SSL_CTX_sess_number(context));
  const struct {
    long count;
    const char* what;
  } rows[] = {
      {SSL_CTX_sess_connect(context), "client connects (SSL_connect())"},
      {SSL_CTX_sess_connect_good(context), "client connects that finished"},
      {SSL_CTX_sess_connect_renegotiate(context), "client renegotiatations requested"},
      {SSL_CTX_sess_accept(context), "server connects (SSL_accept())"},
      {SSL_CTX_sess_accept_good(context), "server connects that finished"},
      {SSL_CTX_sess_accept_renegotiate(context), "server renegotiatiations requested"},
      {SSL_CTX_sess_hits(context), "session cache hits"},
      {SSL_CTX_sess_misses(context), "session cache misses"},
      {SSL_CTX_sess_timeouts(context), "session cache timeouts"},
  };
  for (const auto& [count, what] : rows) write_log(LOG_DEBUG, "%4ld %s", count, what);
}

void tls_info(const SSL* tls, int where, int result) {
  if (settings.log_level < LOG_DEBUG) return;
  if (where & SSL_CB_LOOP) {
    const char* const side = where & SSL_ST_CONNECT  ? "connect"
                             : where & SSL_ST_ACCEPT ? "accept"
                                                     : "undefined";
    write_log(LOG_DEBUG, "SSL state (%s): %s", side, SSL_state_string_long(tls));
  } else if (where & SSL_CB_ALERT) {
    write_log(LOG_DEBUG, "SSL alert (%s): %s: %s", where & SSL_CB_READ ? "read" : "write",
              SSL_alert_type_string_long(result), SSL_alert_desc_string_long(result));
  } else if (where & SSL_CB_HANDSHAKE_DONE) {
    log_statistics();
  }
}

}  // namespace

void FreeTls::operator()(SSL* tls) const {
  SSL_set_shutdown(tls, SSL_SENT_SHUTDOWN | SSL_RECEIVED_SHUTDOWN);  // the session stays good
  SSL_free(tls);
  ERR_clear_error();
}

void tls_context_init() {
  context = SSL_CTX_new(settings.client ? TLS_client_method() : TLS_server_method());
  if (!context) fail_start("SSL_CTX_new");
  const char* const pem_file = settings.pem_file.c_str();
  if (!settings.client && !load_dh_parameters(pem_file))
    write_log(LOG_WARNING, "Diffie-Hellman initialization failed");
  SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_BOTH);
  SSL_CTX_set_timeout(context, settings.session_timeout);
  if (settings.client) SSL_CTX_sess_set_new_cb(context, keep_session);
  if (settings.uses_certificate) load_certificate(pem_file);
  if (settings.verify_level) set_up_verification();
  SSL_CTX_set_info_callback(context, tls_info);
  if (!settings.ciphers.empty()) {
    if (!SSL_CTX_set_cipher_list(context, settings.ciphers.c_str()))
      fail_start("SSL_CTX_set_cipher_list");
    // The ciphers of later versions are no part of that list.
    SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION);
  }
  ERR_clear_error();
}

void tls_context_free() {
  SSL_SESSION_free(latest_session);
  latest_session = nullptr;
  SSL_CTX_free(context);
}

void log_tls_error(const char* text) {
  if (const unsigned long error = ERR_get_error()) {
    char reason[256];
    ERR_error_string_n(error, reason, sizeof reason);
    write_log(LOG_ERR, "%s: %s", text, reason);
    ERR_clear_error();
  } else {
    write_log(LOG_ERR, "%s: Peer suddenly disconnected", text);
  }
}

std::string name_line(const X509_NAME* name) {
  char* const line = X509_NAME_oneline(name, nullptr, 0);
  std::string result = printable(line ? line : "");
  OPENSSL_free(line);
  return result;
}

bool tls_handshake(Connection& connection) {
  connection.tls.reset(SSL_new(context));
  SSL* const tls = connection.tls.get();
  if (!tls) {
    log_tls_error("SSL_new");
    return false;
  }
  write_log(LOG_DEBUG, "Relying on OpenSSL RSA Blinding.");
  constexpr unsigned char ID[] = "sealpipe SID";
  SSL_set_session_id_context(tls, ID, sizeof ID - 1);
  if (settings.client) {
    resume_latest_session(tls);
    SSL_set_fd(tls, connection.remote);
    SSL_set_connect_state(tls);
    // A machine with several services shows the certificate of the one that is named, or none.
    if (settings.remote && !settings.remote->name.empty())
      SSL_set_tlsext_host_name(tls, settings.remote->name.c_str());
  } else {
    SSL_set_rfd(tls, connection.local_in);
    SSL_set_wfd(tls, connection.local_out);
    SSL_set_accept_state(tls);
  }
  for (;;) {
    ERR_clear_error();
    const int result = SSL_do_handshake(tls);
    if (result == 1) break;
    const int error = SSL_get_error(tls, result);
    const bool reads = error == SSL_ERROR_WANT_READ, writes = error == SSL_ERROR_WANT_WRITE;
    if ((!reads && !writes) || wait_ready(reads ? SSL_get_rfd(tls) : SSL_get_wfd(tls),
                                          reads ? POLLIN : POLLOUT, HANDSHAKE_TIME) <= 0) {
      log_tls_error(settings.client ? "SSL_connect" : "SSL_accept");
      return false;
    }
  }
  char ciphers[1024];
  if (SSL_CIPHER_description(SSL_get_current_cipher(tls), ciphers, sizeof ciphers)) {
    std::string_view text = ciphers;
    text.remove_suffix(1);  // its line end
    write_log(LOG_INFO, "Negotiated ciphers: %.*s", static_cast<int>(text.size()), text.data());
  }
  return true;
}
