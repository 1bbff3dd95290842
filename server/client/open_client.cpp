// Opening and closing clients of a server in another process, for the API.

#include <memory>
#include <mutex>

#include "client/lib_client.h"
#include "client/socket_client_channel.h"
#include "common/channels.h"

namespace {

class JackFactoryLinuxClient : public JackFactoryImpl {
 public:
  std::unique_ptr<JackClientChannelInterface> MakeClientChannel() override {
    return std::make_unique<JackSocketClientChannel>();
  }
};

}  // namespace

JackClient* OpenClient(const char* name, int* result) {
  static std::once_flag once;
  // The factory must exist before the client, whose constructor makes its objects through it. Two
  // threads may open their first clients at once.
  std::call_once(once, [] { JackGlobals::fInstance = std::make_unique<JackFactoryLinuxClient>(); });
  auto client = std::make_unique<JackLibClient>();
  *result = client->Open(name);
  // A client that failed is deleted here; otherwise the caller owns it until DeleteClient.
  return *result < 0 ? nullptr : client.release();
}

void DeleteClient(JackClient* client) { delete client; }
