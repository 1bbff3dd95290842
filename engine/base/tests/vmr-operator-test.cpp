/*
 * Tests parameter descriptions and prototype copies with Gain, a minimal operator that has two
 * parameters. Gain doesn't override describe_parameter(), so the tests see what the base class
 * makes of the names and values that Gain supplies.
 */
#include "base/vmr-operator.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

class Gain : public CHAIN_OPERATOR {
 public:
  std::string name() const override { return "Gain"; }
  std::string parameter_names() const override { return "amp-%,channel"; }
  void set_parameter(int param, float value) override { values_[param - 1] = value; }
  // Parameters count from 1: param 1 reads values_[0], and numbers other than 1 and 2 read as 0.
  float get_parameter(int param) const override {
    return param >= 1 && param <= 2 ? values_[param - 1] : 0;
  }
  Gain* clone() const override { return new Gain(*this); }
  Gain* new_instance() const override { return new Gain; }
  void init(SAMPLE_BUFFER*) override {}
  void process() override {}

 private:
  float values_[2] = {100, 1};
};

TEST(Operator, DescribesItsParametersWithoutKnowledgeOfBounds) {
  Gain gain;
  gain.set_parameter(1, 50);
  OPERATOR::PARAMETER_INFO info;
  // Set beforehand, so that the test can see them cleared.
  info.bounded_above = info.toggled = true;
  gain.describe_parameter(1, &info);
  EXPECT_EQ(info.description, "amp-%");
  EXPECT_EQ(info.default_value, 50);
  EXPECT_FALSE(info.bounded_above || info.bounded_below || info.toggled);

  testing::internal::CaptureStderr();
  // Only two names exist, so 3 breaks the precondition. The call still returns, with a warning and
  // an emptied description.
  gain.describe_parameter(3, &info);
  EXPECT_NE(testing::internal::GetCapturedStderr().find(
                "Warning: DBC_REQUIRE failed - \"param <= number_of_params()\", vmr-operator, "),
            std::string::npos);
  EXPECT_EQ(info.description, "");
}

TEST(Operator, PrototypesMakeCopiesAndNewOnes) {
  Gain gain;
  gain.set_parameter(1, 50);
  const CHAIN_OPERATOR& prototype = gain;
  // The caller owns what clone() and new_instance() return. The copy has the changed 50, the new
  // one the initial 100.
  EXPECT_EQ(std::unique_ptr<CHAIN_OPERATOR>(prototype.clone())->get_parameter(1), 50);
  EXPECT_EQ(std::unique_ptr<CHAIN_OPERATOR>(prototype.new_instance())->get_parameter(1), 100);
}

}  // namespace
