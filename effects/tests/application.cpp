// What Qt needs before the first widget of a test.
#include <gtest/gtest.h>

#include <QApplication>
#include <clocale>
#include <memory>

namespace {

class QtEnvironment : public testing::Environment {
 public:
  void SetUp() override {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    application_ = std::make_unique<QApplication>(argc_, argv_);
    // After QApplication, whose constructor on Unix adopts the environment's locale, perhaps with
    // decimal commas.
    std::setlocale(LC_NUMERIC, "C");
  }
  void TearDown() override { application_.reset(); }

 private:
  // QApplication refers to these for its whole life, so they are members and declared before it.
  int argc_ = 1;
  char name_[5] = "test";
  char* argv_[2] = {name_, nullptr};
  std::unique_ptr<QApplication> application_;
};

const auto* const kQt = testing::AddGlobalTestEnvironment(new QtEnvironment);

}  // namespace
