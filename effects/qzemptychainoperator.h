/*
 * Gives code that needs a CHAIN_OPERATOR one without parameters or effect. QZChainOperatorInput
 * uses it while nothing is chosen, and QZAudioTrap inherits the empty parameter methods and
 * overrides init() and process().
 */
#pragma once

#include "base/vmr-operator.h"

/// Stands for no effect: audio passes unchanged.
class QZEmptyChainOperator : public CHAIN_OPERATOR {
 public:
  std::string name() const override { return "<none>"; }
  std::string parameter_names() const override { return ""; }
  void set_parameter(int /*param*/, float /*value*/) override {}
  float get_parameter(int /*param*/) const override { return 0; }
  QZEmptyChainOperator* clone() const override { return new QZEmptyChainOperator; }
  QZEmptyChainOperator* new_instance() const override { return new QZEmptyChainOperator; }
  void init(SAMPLE_BUFFER* /*sbuf*/) override {}
  void process() override {}
};
