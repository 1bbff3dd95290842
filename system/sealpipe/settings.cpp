#include "system/sealpipe/settings.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <openssl/crypto.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdio>
#include <cstdlib>

#include "basics/number_text.h"
#include "system/sealpipe/log.h"
#include "system/sealpipe/sockopts.h"

Settings settings;

namespace {

constexpr char HELP[] =
    "\nsealpipe [-h] [-V] [-c | -T] [-D level] [-C cipherlist] [-p pemfile] [-v level] "
    "[-A certfile] [-a directory] [-S sources] [-t timeout] [-u ident_username] "
    "[-s setuid_user] [-g setgid_group] [-n protocol] [-R randfile] [-E egdsock] [-B bytes] "
    "[-P { dir/ | filename | none } ] [-d [host:]port [-f] ] "
    "[-r [host:]port | { -l | -L } program [-- args] ]\n"
    R"(
  -h              print this help screen
  -V              print sealpipe version and compile-time defaults

  -d [host:]port  daemon mode (host defaults to INADDR_ANY)
  -r [host:]port  connect to remote service (host defaults to INADDR_LOOPBACK)
  -l program      execute local inetd-type program
  -L program      open local pty and execute program

  -c              client mode (remote service uses SSL)
  -f              foreground mode (don't fork, log to stderr)
  -I host         local IP address to be used as source for remote connections
  -T              transparent proxy mode on hosts that support it
  -p pemfile      private key and certificate chain PEM filename
  -v level        verify peer certificate
  -a directory    client certificate directory for -v options
  -A certfile     CA certificate for -v options
  -S sources      which certificate source defaults to use
  -t timeout      session cache timeout
  -u user         use IDENT (RFC 1413) username checking
  -n proto        negotiate SSL with specified protocol
                  currently supported: smtp, pop3, nntp
  -N name         service name to use for tcp wrapper checking
  -s username     setuid() to username in daemon mode
  -g groupname    setgid() to groupname in daemon mode
  -P arg          specify pid file { dir/ | filename | none }
  -C list         set permitted SSL ciphers
  -E socket       path to Entropy Gathering Daemon socket
  -B bytes        how many bytes to read from random seed files
  -R file         path to file with random seed data
                  /dev/urandom is used when this option is not specified
  -W              do not overwrite random seed datafiles with new random data
  -D [fac.]lev    debug level (e.g. daemon.info)
  -O a|l|r:option=value[:value]
                  set an option on accept/local/remote socket
  -o file         append log messages to a file

)";

struct Name {
  const char* text;
  int value;
};

constexpr Name FACILITIES[] = {
    {"auth", LOG_AUTH},        {"cron", LOG_CRON},     {"daemon", LOG_DAEMON},
    {"kern", LOG_KERN},        {"lpr", LOG_LPR},       {"mail", LOG_MAIL},
    {"news", LOG_NEWS},        {"syslog", LOG_SYSLOG}, {"user", LOG_USER},
    {"uucp", LOG_UUCP},        {"local0", LOG_LOCAL0}, {"local1", LOG_LOCAL1},
    {"local2", LOG_LOCAL2},    {"local3", LOG_LOCAL3}, {"local4", LOG_LOCAL4},
    {"local5", LOG_LOCAL5},    {"local6", LOG_LOCAL6}, {"local7", LOG_LOCAL7},
    {"authpriv", LOG_AUTHPRIV}};

constexpr Name LEVELS[] = {{"emerg", LOG_EMERG},
                           {"alert", LOG_ALERT},
                           {"crit", LOG_CRIT},
                           {"err", LOG_ERR},
                           {"warning", LOG_WARNING},
                           {"notice", LOG_NOTICE},
                           {"info", LOG_INFO},
                           {"debug", LOG_DEBUG},
                           {"0", 0},
                           {"1", 1},
                           {"2", 2},
                           {"3", 3},
                           {"4", 4},
                           {"5", 5},
                           {"6", 6},
                           {"7", 7}};

template <size_t size>
const Name* find_name(const Name (&names)[size], const std::string& text) {
  const Name* found = std::find_if(std::begin(names), std::end(names), [&](const Name& name) {
    return strcasecmp(name.text, text.c_str()) == 0;
  });
  return found == std::end(names) ? nullptr : found;
}

[[noreturn]] void refuse(const std::string& reason) {
  write_log(LOG_ERR, "%s", reason.c_str());
  std::fprintf(stderr, "\nTry 'sealpipe -h' for more information.\n\n");
  std::exit(1);
}

/// A whole number from 0 (or `min`) on; refuses all else.
template <typename Number>
Number number_argument(const std::string& complaint, const char* text, Number min, Number max) {
  const std::optional<Number> number = ReadNumber<Number>(text, min, max);
  if (!number) refuse(complaint);
  return *number;
}

std::vector<in_addr> resolve(const std::string& host) {
  const hostent* const found = gethostbyname(host.c_str());
  if (!found || found->h_addrtype != AF_INET) {
    write_log(LOG_ERR, "gethostbyname: %s (%d)", hstrerror(h_errno), h_errno);
    std::exit(1);
  }
  std::vector<in_addr> addresses;
  for (char** address = found->h_addr_list; *address; ++address)
    addresses.push_back(*reinterpret_cast<const in_addr*>(*address));
  return addresses;
}

uint16_t read_port(const std::string& text) {
  if (const servent* const service = getservbyname(text.c_str(), "tcp"))
    return ntohs(static_cast<uint16_t>(service->s_port));
  const std::optional<uint16_t> port = ReadNumber<uint16_t>(text, 1);
  if (!port) {
    write_log(LOG_ERR, "Invalid port: %s", text.c_str());
    std::exit(2);
  }
  return *port;
}

/// "[host:]port"
Endpoint read_endpoint(const std::string& text, in_addr_t default_address) {
  const size_t colon = text.rfind(':');
  if (colon == text.npos) return {{{htonl(default_address)}}, read_port(text)};
  const std::string host = text.substr(0, colon);
  in_addr address;
  return {resolve(host), read_port(text.substr(colon + 1)),
          inet_aton(host.c_str(), &address) ? "" : host};
}

/// "[facility.]level"
void read_log_level(const std::string& text) {
  const size_t point = text.find('.');
  const Name* const level = find_name(LEVELS, point == text.npos ? text : text.substr(point + 1));
  const Name* const facility =
      point == text.npos ? nullptr : find_name(FACILITIES, text.substr(0, point));
  if (!level || (point != text.npos && !facility)) refuse("Illegal debug argument: " + text);
  settings.log_level = level->value;
  if (facility) settings.log_facility = facility->value;
}

std::string with_points(std::string name) {
  std::replace_if(
      name.begin(), name.end(), [](unsigned char c) { return !std::isalnum(c); }, '.');
  return name;
}

void print_version() {
  std::fprintf(stderr,
               "\n%s\n\n"
               "Default behaviour:\n"
               "\trun in inetd mode (unless -d used)\n"
               "\trun in background (unless -f used)\n"
               "\trun in ssl server mode (unless -c used)\n\n"
               "Compile time defaults:\n"
               "\t-v level\tno verify\n"
               "\t-a directory\t%s\n"
               "\t-A file\t\t%s\n"
               "\t-S sources\t%d\n"
               "\t-t timeout\t%ld seconds\n"
               "\t-B bytes\t%d\n"
               "\t-D level\t%d\n"
               "\t-P pid dir\t%s\n"
               "\t-p pemfile\tin server mode: %s\n"
               "\t\t\tin client mode: none\n\n",
               version_text().c_str(), CERTIFICATE_FOLDER, "(none)", 3, settings.session_timeout,
               settings.random_bytes, settings.log_level, settings.pid_file.c_str(),
               settings.pem_file.c_str());
  print_sockopts();
}

}  // namespace

std::string version_text() {
  return std::string("sealpipe 3.26 on i686-pc-linux-gnu PTHREAD+LIBWRAP with ") +
         OpenSSL_version(OPENSSL_VERSION);
}

void read_options(int argc, char** argv) {
  Settings& s = settings;
  std::string chosen_name;
  opterr = 0;
  for (int letter;
       (letter = getopt(argc, argv, "A:a:cp:v:d:fTl:L:r:s:g:t:u:n:N:hC:D:O:E:R:WB:VP:S:o:I:")) !=
       -1;) {
    switch (letter) {
      case 'h':
        std::fputs(HELP, stderr);
        std::exit(0);
      case 'V':
        print_version();
        std::exit(0);
      case 'd':
        if (s.listen) refuse("Multiple -d not allowed");
        s.listen = read_endpoint(optarg, INADDR_ANY);
        break;
      case 'r':
        if (s.remote) refuse("Multiple -r not allowed");
        s.remote = read_endpoint(optarg, INADDR_LOOPBACK);
        if (s.program.empty()) s.service_name = with_points(optarg);
        break;
      case 'l':
      case 'L':
        if (!s.program.empty()) refuse("Multiple -l or -L not allowed");
        s.program = optarg;
        s.pty = letter == 'L';
        s.service_name = s.program.substr(s.program.rfind('/') + 1);
        break;
      case 'c':
        s.client = true;
        break;
      case 'f':
        s.foreground = true;
        break;
      case 'I':
        s.source = resolve(optarg)[0];
        break;
      case 'T':
        s.transparent = true;
        break;
      case 'p':
        s.pem_file = optarg;
        s.uses_certificate = true;
        break;
      case 'v':
        s.verify_level = number_argument("Bad verify level", optarg, 0, 3);
        break;
      case 'a':
        s.ca_directory = optarg;
        break;
      case 'A':
        s.ca_file = optarg;
        break;
      case 'S':
        s.certificate_sources =
            number_argument("Bad -S value '" + std::string(optarg) + "'", optarg, 0, 3);
        break;
      case 't':
        s.session_timeout = number_argument("Illegal session timeout: " + std::string(optarg),
                                            optarg, 1L, std::numeric_limits<long>::max());
        break;
      case 'u':
        s.ident_user = optarg;
        break;
      case 'n':
        s.protocol = optarg;
        break;
      case 'N':
        chosen_name = with_points(optarg);
        break;
      case 's':
        s.user = optarg;
        break;
      case 'g':
        s.group = optarg;
        break;
      case 'P':
        s.pid_file = optarg;
        break;
      case 'C':
        s.ciphers = optarg;
        break;
      case 'E':
        s.egd_socket = optarg;
        break;
      case 'B':
        s.random_bytes = number_argument("Bad -B value '" + std::string(optarg) + "'", optarg, 0,
                                         std::numeric_limits<int>::max());
        break;
      case 'R':
        s.random_file = optarg;
        break;
      case 'W':
        s.overwrites_random_files = false;
        break;
      case 'D':
        read_log_level(optarg);
        break;
      case 'O':
        if (!set_sockopt(optarg)) refuse("Illegal socket option: " + std::string(optarg));
        break;
      case 'o':
        s.log_file = optarg;
        break;
      default:
        refuse("Illegal option: '" + std::string(1, static_cast<char>(optopt)) + "'");
    }
  }
  if (!s.remote && s.program.empty()) refuse("Either -r, -l (or -L) option must be used");
  if (s.listen && s.remote && !s.program.empty())
    refuse("-d, -r and -l (or -L) options are not allowed together");
  if (!s.client) s.uses_certificate = true;

  s.arguments.assign(argv + optind, argv + argc);
  if (!s.arguments.empty()) s.service_name = s.arguments[0];
  if (!chosen_name.empty()) s.service_name = chosen_name;
  if (s.arguments.empty()) s.arguments = {s.service_name};
}
