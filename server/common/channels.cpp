/*
 * Supplies the default platform objects: a FIFO for signalling, a process sync, a POSIX thread and
 * a Linux memory lock. The four channel makers answer null, so a factory whose process needs a
 * channel must override that maker. Each object belongs to the caller.
 */
#include "common/channels.h"

std::unique_ptr<JackFactoryImpl> JackGlobals::fInstance;

std::unique_ptr<JackSynchro> JackFactoryImpl::MakeSynchro() { return std::make_unique<JackFifo>(); }

std::unique_ptr<JackServerNotifyChannelInterface> JackFactoryImpl::MakeServerNotifyChannel() {
  return nullptr;
}

std::unique_ptr<JackClientChannelInterface> JackFactoryImpl::MakeClientChannel() { return nullptr; }

std::unique_ptr<JackNotifyChannelInterface> JackFactoryImpl::MakeNotifyChannel() { return nullptr; }

std::unique_ptr<JackServerChannelInterface> JackFactoryImpl::MakeServerChannel() { return nullptr; }

std::unique_ptr<JackSyncInterface> JackFactoryImpl::MakeInterProcessSync() {
  return std::make_unique<JackProcessSync>();
}

std::unique_ptr<JackThread> JackFactoryImpl::MakeThread(JackRunnableInterface* runnable) {
  return std::make_unique<JackPosixThread>(runnable);
}

std::unique_ptr<JackMemoryLock> JackFactoryImpl::MakeMemoryLocker() {
  return std::make_unique<JackLinuxMemoryLock>();
}
