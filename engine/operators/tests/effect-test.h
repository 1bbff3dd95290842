// What tests of chain operators share.
#pragma once

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <vector>

#include "base/samplebuffer.h"
#include "base/vmr-operator.h"

/// Channels of samples.
using AUDIO = std::vector<std::vector<float>>;

/// Sets the rate and then the parameters, in the way in which a chain gets a new operator; those
/// that aren't given become 0.
void Prepare(CHAIN_OPERATOR& effect, int rate, const std::vector<float>& values);

/// An operator alone in a chain.
class CHAIN_OF_ONE {
 public:
  CHAIN_OF_ONE(std::unique_ptr<CHAIN_OPERATOR> effect, int rate, const std::vector<float>& values,
               int channels = 1);

  CHAIN_OPERATOR& effect() { return *effect_; }
  /// Binds the operator to a buffer with that many channels again.
  void Init(int channels);
  /// One period of any length.
  AUDIO Process(const AUDIO& input);
  /// `frames` frames of the same value in one channel, in periods of 1024; answers what comes out.
  std::vector<float> Feed(float value, int frames);

 private:
  SAMPLE_BUFFER buffer_;
  std::unique_ptr<CHAIN_OPERATOR> effect_;
};

/// Runs the operator with its default parameters and with all parameters 0, with channels that come
/// and go, periods of any length, and again after it was released: nothing may grow without end or
/// become something that isn't a number, and while nothing changes, process() must not allocate.
void ExpectRobust(const CHAIN_OPERATOR& prototype);
