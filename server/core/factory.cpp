/*
 * Chooses the socket implementation for each channel the server asks for; callers see just the
 * interfaces and own what they get.
 */
#include "core/factory.h"

#include "core/notify_channel.h"
#include "core/server_channel.h"
#include "core/server_notify_channel.h"

std::unique_ptr<JackServerNotifyChannelInterface>
JackFactoryLinuxServer::MakeServerNotifyChannel() {
  return std::make_unique<JackSocketServerNotifyChannel>();
}

std::unique_ptr<JackNotifyChannelInterface> JackFactoryLinuxServer::MakeNotifyChannel() {
  return std::make_unique<JackSocketNotifyChannel>();
}

std::unique_ptr<JackServerChannelInterface> JackFactoryLinuxServer::MakeServerChannel() {
  return std::make_unique<JackSocketServerChannel>();
}
