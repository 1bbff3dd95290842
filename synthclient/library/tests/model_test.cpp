/*
 * Checks the data model of patches, nodes, ports and cables without an engine. The fixture builds
 * one small patch anew for each of its tests, which rename, move, copy or shrink it and then look
 * at the paths kept in ports and connections, since these must follow. A table at the end checks
 * how a number is read from the beginning of a text.
 */
#include "synthclient/library/model.hh"

#include <gtest/gtest.h>

#include <cmath>

using namespace LibPeloClient;

namespace {

/// /p with the nodes osc and mix, osc/out -> mix/in, and a port of its own.
struct APatch : testing::Test {
  APatch() {
    for (const std::string name : {"osc", "mix"}) {
      auto node = std::make_shared<NodeModel>("/p/" + name);
      node->ports.push_back(port(node->path() + "/" + (name == "osc" ? "out" : "in")));
      patch->add_node(node);
    }
    patch->add_connection({"/p/osc/out", "/p/mix/in"});
    // The same cable again: the tests below find it once, so a duplicate must be ignored.
    patch->add_connection({"/p/osc/out", "/p/mix/in"});
    patch->ports.push_back(port("/p/level"));
  }
  static std::shared_ptr<PortModel> port(const std::string& path) {
    auto port = std::make_shared<PortModel>();
    port->path = path;
    return port;
  }
  std::shared_ptr<PatchModel> patch = std::make_shared<PatchModel>("/p", 4);
};

TEST_F(APatch, RenamesANodeWithItsPortsAndCables) {
  // "/p/osc" also begins "/p/oscillator/out", which must stay, so a rename has to compare whole
  // path components.
  patch->add_connection({"/p/oscillator/out", "/p/osc/in"});
  patch->rename_node("/p/osc", "/p/lfo");
  EXPECT_FALSE(patch->get_node("osc"));
  EXPECT_EQ(patch->get_node("lfo")->ports[0]->path, "/p/lfo/out");
  EXPECT_EQ(patch->connections, (std::vector<ConnectionModel>{{"/p/lfo/out", "/p/mix/in"},
                                                              {"/p/oscillator/out", "/p/lfo/in"}}));

  testing::internal::CaptureStderr();
  patch->rename_node("/p/none", "/p/mix");
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[PatchModel::rename_node] /p: failed to find node /p/none\n"
            "NODE DUMP: \n\t/p/lfo\n\t/p/mix\n");
  EXPECT_EQ(patch->children.size(), 2u);
}

TEST_F(APatch, TakesAllThatIsInItToANewPath) {
  auto outer = std::make_shared<PatchModel>("/outer", 4);
  patch->set_path("/outer/p");
  outer->add_node(patch);
  outer->set_path("/q");
  EXPECT_EQ(patch->path(), "/q/p");
  EXPECT_EQ(patch->get_node("osc")->ports[0]->path, "/q/p/osc/out");
  EXPECT_TRUE(patch->get_connection("/q/p/osc/out", "/q/p/mix/in"));
  // The patch's own port keeps its path, while those of the nodes inside have moved.
  EXPECT_EQ(patch->ports[0]->path, "/p/level");
}

TEST_F(APatch, IsPolyphonicLikeItsParent) {
  EXPECT_TRUE(patch->polyphonic());
  auto parent = std::make_shared<PatchModel>("/outer", 2);
  // Four voices in a parent with two don't make a polyphonic patch; the numbers must be equal and
  // above one.
  parent->add_node(patch);
  EXPECT_FALSE(patch->polyphonic());
  parent->polyphony = 4;
  EXPECT_TRUE(patch->polyphonic());
  parent->polyphony = patch->polyphony = 1;
  EXPECT_FALSE(patch->polyphonic());
}

TEST_F(APatch, LosesTheCablesOfARemovedNode) {
  patch->remove_node("mix");
  EXPECT_TRUE(patch->connections.empty());
}

TEST_F(APatch, HasCopiesThatShareNothing) {
  patch->metadata["module-x"] = "7";
  const auto copy = patch->copy();
  patch->get_node("osc")->ports[0]->value = 5;
  patch->set_path("/other");
  EXPECT_EQ(copy->path(), "/p");
  EXPECT_EQ(copy->get_node("osc")->ports[0]->value, 0);
  // The nodes of the copy must point to the copy as their parent, not to the original.
  EXPECT_EQ(copy->get_node("osc")->parent.lock(), copy);
  EXPECT_EQ(copy->metadata, patch->metadata);
  EXPECT_EQ(copy->connections.size(), 1u);
}

TEST(Texts, BeginWithNumbers) {
  // "1e99" is too large for a float and gives 0, but the integer ends before the "e" and gives 1.
  // "99999999999" fits a float but no int, hence 0.
  const struct {
    const char* text;
    float number;
    int integer;
  } kCases[] = {
      {"0.5", 0.5, 0}, {" +12/7", 12, 12}, {"-3.25x", -3.25, -3},    {"", 0, 0},    {"x1", 0, 0},
      {"nan", 0, 0},   {"1e99", 0, 1},     {"99999999999", 1e11, 0}, {"+-1", 0, 0}, {"1,5", 1, 1}};
  for (auto& [text, number, integer] : kCases) {
    EXPECT_EQ(leading_number(text), number) << text;
    EXPECT_EQ(leading_integer(text), integer) << text;
  }
}

}  // namespace
