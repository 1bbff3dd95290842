#pragma once

#include "common/channels.h"

/// Makes the server's sides of all channels.
class JackFactoryLinuxServer : public JackFactoryImpl {
 public:
  std::unique_ptr<JackServerNotifyChannelInterface> MakeServerNotifyChannel() override;
  std::unique_ptr<JackNotifyChannelInterface> MakeNotifyChannel() override;
  std::unique_ptr<JackServerChannelInterface> MakeServerChannel() override;
};
