/*
 * Runs the topology, ROM, AV/C and picture code against a simulated bus that a text file
 * describes: `selfid` gives the packets, `memory` the quadlets at a node's addresses, `answer` the
 * replies to commands. The fixture names the file in FIREWIRE_BUS and shares it and one handle
 * among the tests, so a test that talks to the bus first sets its own. A replaced file counts as a
 * bus reset, which the tested code has to notice; what it writes to nodes comes back through a log
 * beside the file. The last test drives the whole program by mouse and keyboard.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <functional>

#include "support/command.h"
#include "support/running_program.h"
#include "tools/nodarra/node_window.h"
#include "tools/nodarra/picture.h"

using house::WaitFor;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// The file that says what is on the bus: see testing/hardware/firewire.cpp.
class BusFile {
 public:
  explicit BusFile(const std::string& lines = "") { Set(lines); }
  void Set(const std::string& lines) {
    // The text goes to a second file that is renamed over the first one, which POSIX does in one
    // step. A program that reads the bus meanwhile gets the old lines or the new ones, never half
    // of them.
    std::filesystem::rename(scratch_.write("new", lines), path());
  }
  std::string path() const { return scratch_.path("bus"); }
  /// What was written to nodes since the last call, without questions for the tape's state.
  std::string Log() {
    std::string log = scratch_.read("bus.log").substr(logged_);
    // Advances by the raw length, before the questions are cut out: `logged_` is an offset into
    // the file, and there they stay.
    logged_ += log.size();
    const std::string question = " fffff0000b00 0120d07f\n";
    // Each round cuts one whole line, such as `write 0 fffff0000b00 0120d07f`, from its `write` to
    // the line break. Left in, these questions would mix with the commands that the tests compare.
    for (size_t at; (at = log.find(question)) != log.npos;) {
      const size_t line = log.rfind("write", at);
      log.erase(line, at + question.size() - line);
    }
    return log;
  }

 private:
  house::ScratchFolder scratch_;
  size_t logged_ = 0;
};

/// A ROM with that unit, one quadlet for the GUID's end, and a name of up to 12 letters.
std::string Rom(int node, const std::string& unit, const std::string& guid,
                const std::string& name) {
  // Offsets in a directory count quadlets from the entry itself. The root directory at 0x414 has
  // four entries: 81000005 at 0x420 leads to 0x420 + 5 * 4 = 0x434, the text, and d1000001 at
  // 0x424 to 0x428, the unit directory. The text's header says 5 quadlets, two before the letters
  // and three with them, hence the 12 letters.
  const std::string memory = "memory " + std::to_string(node) + " ";
  return memory + "400 04040000 \"1394\" 60642000 0200a501 " + guid + "\n" + memory +
         "414 00040000 030200a5 0c0083c0 81000005 d1000001\n" + memory + "428 00020000 " + unit +
         "\n" + memory + "434 00050000 0 0 \"" + name + "\"\n";
}
// Two unit directory entries each, the first byte being the key: 12 for the unit's specification
// ID, 13 for its software version. The tests expect an AV/C device from the first pair and an
// SBP-2 device from the second.
const std::string DECK = "1200a02d 13010001", DISK = "1200609e 13010483";

class Nodarra : public testing::Test {
 protected:
  // The folder and the bus file are static locals, so they outlive this function: the working
  // folder must go on existing, and `bus` points to the file in all later tests.
  static void SetUpTestSuite() {
    // The program looks for its lists in the working folder, once.
    static const house::ScratchFolder folder;
    // The blanks and tabs matter. RomsNameTheirNodes expects the vendor's name with the tab in
    // front of it and "My node  " with both blanks behind it. It also tells a type of 0, which
    // gives OTHER, from a missing one, which gives COMPUTER.
    folder.write("oui-resolv.conf", "# vendors\n0200A5\tExample Microsoft\n0200A6 Apple pie\n");
    folder.write("guid-resolv.conf",
                 "#0200a50100000001 no\n0200a50100000001 \tMy node  \t 0\n"
                 "0200a50100000002 No type\n0200a50100000003 A computer\t4\n");
    std::filesystem::current_path(folder.path());
    static BusFile file;
    bus = &file;
    // The file exists and its path is in the environment before the handle is opened.
    setenv("FIREWIRE_BUS", file.path().c_str(), 1);
    handle = raw1394_new_handle();
  }

  /// The library tells of a new bus at the next read.
  static void SeeReset() {
    // The value read doesn't matter. Tests that send commands without a CurrentTopology::update()
    // call this after Set(); otherwise the command would be the first to learn of the reset and
    // would not be sent, as the end of CommandsAndTheirAnswers shows.
    quadlet_t quadlet;
    raw1394_read(handle, raw1394_get_local_id(handle), CSR_BASE, sizeof quadlet, &quadlet);
  }
  static std::string PrintedBy(const std::function<void()>& work) {
    // GoogleTest allows one capture of stderr at a time, so `work` must not call PrintedBy itself.
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
  }

  // Set once by SetUpTestSuite() and shared, so a bus that one test describes is still there when
  // the next one starts.
  static inline BusFile* bus;
  static inline raw1394handle_t handle;
};

MATCHER_P2(Times, count, text, "") {
  int found = 0;
  // Moves on by one letter after a hit, so overlapping hits count too.
  for (size_t at = 0; (at = arg.find(text, at)) != arg.npos; ++at) ++found;
  return found == count;
}

// The node first, then each child with all below it, lower ports first. A chain with the root 2
// gives 2, 1, 0.
std::vector<int> Ids(const TopologyNode& node) {
  std::vector<int> ids = {node.self_id.physical_id};
  for (int n = 1; n <= numberOfChilds(node); ++n) {
    for (const int id : Ids(*getNthChild(node, n))) ids.push_back(id);
  }
  return ids;
}

}  // namespace

TEST_F(Nodarra, TheTreeFollowsThePorts) {
  CurrentTopology topology(handle);
  // The last byte holds the ports 0 to 2, two bits each from the top: 80 is a parent on port 0, b0
  // a parent on port 0 and a child on port 1, 30 just a child on port 1.
  bus->Set("selfid 803f0080 813f00b0 823f0030");  // a chain
  ASSERT_TRUE(topology.update());
  const TopologyNode& chain = *topology.tree().root();
  EXPECT_THAT(Ids(chain), ElementsAre(2, 1, 0));
  EXPECT_EQ(topologyTreeDepth(chain), 3);
  // The parent pointer must still lead to the node in the tree that update() has moved into place,
  // not to a copy.
  EXPECT_EQ(chain.children[1]->children[1]->parent, chain.children[1]);
  // 0 and 28 lie outside of 1 to 27 and give null. 2 lies inside, but this node has one child, so
  // the call ends the program; EXPECT_EXIT runs it in a process of its own.
  EXPECT_EQ(getNthChild(chain, 0), nullptr);
  EXPECT_EQ(getNthChild(chain, 28), nullptr);
  EXPECT_EXIT(getNthChild(chain, 2), testing::ExitedWithCode(1),
              "Error: Unexpected Error in getNthChild");

  bus->Set("selfid 803f0000");
  ASSERT_TRUE(topology.update());
  EXPECT_EQ(topologyTreeDepth(*topology.tree().root()), 1);
  EXPECT_EQ(decode_all_ports_status(topology.tree().root()->self_id), "");

  // Children on the ports 2, 3, 10, 11 and 26 of a node with four packets.
  bus->Set(
      "selfid 803f0080 813f0080 823f0080 833f0080 843f0080 "
      "853f000d 8583000d 85930001 85a0000c");
  // In the packets of node 5, 0d is a child on port 2 and the bit for more packets. The second
  // packet has the ports 3 to 10, the third 11 to 18 and the fourth 19 to 26, so its final 0c is
  // port 26.
  ASSERT_TRUE(topology.update());
  const TopologyNode& hub = *topology.tree().root();
  EXPECT_THAT(Ids(hub), ElementsAre(5, 0, 1, 2, 3, 4));
  EXPECT_EQ(decode_all_ports_status(hub.self_id),
            "Port 2: Connected to child node\nPort 3: Connected to child node\n"
            "Port 10: Connected to child node\nPort 11: Connected to child node\n"
            "Port 26: Connected to child node\n");
}

TEST_F(Nodarra, DamagedMapsLeaveTheOldTree) {
  CurrentTopology topology(handle);
  // A sound tree of two nodes comes first, so that there is one to keep.
  bus->Set("selfid 803f0080 813f0030");
  ASSERT_TRUE(topology.update());
  for (const char* map : {
           "selfid 803f0080 813f00fc",                          // more children than nodes
           "selfid 803f00c0 813f0030",                          // even the first has one
           "selfid 813f0080 803f0030",                          // out of order
           "selfid 803f0080 813f0031",                          // the next packet is missing
           "selfid 803f0080 813f0031 80800000",                 // or another node's
           "selfid 003f0080 813f0030",                          // no self-ID
           "selfid 803f0080 813f0030\nmemory 1 1000 00000000",  // lengths
           "selfid 803f0080 813f0030\nmemory 1 1000 00010000",
           "selfid 803f0080 813f0030\nmemory 1 1000 ffff0000 1 ffffffff",
           "selfid 803f0080 813f0030\nmemory 1 1008 00000002",
           "selfid 803f0080 813f0030\nmemory 1 1008 00030002",
       }) {
    // The `memory` lines overwrite header quadlets of the map, which starts at 0x1000: its length
    // there, and at 0x1008 the node count in the upper half and the packet count in the lower.
    // 00030002 thus claims three nodes with two packets.
    bus->Set(map);
    EXPECT_FALSE(topology.update()) << map;
    EXPECT_THAT(Ids(*topology.tree().root()), ElementsAre(1, 0)) << map;
  }
}

TEST_F(Nodarra, RomsNameTheirNodes) {
  // The texts lie at 0x420 + 0x10 * 4 = 0x460 and 0x424 + 0x14 * 4 = 0x474, and the unit's at
  // 0x43c + 0x12 * 4 = 0x484. That last leaf has a length of 2, which leaves no room for letters,
  // so it counts as a leaf without a text.
  bus->Set(
      "selfid 803f0000\nmemory 0 400 04040000 \"1394\" e0ff8000 0200a501 00000009\n"
      "memory 0 414 00050000 030200a5 0c0083c0 81000010 81000014 d1000001\n"
      "memory 0 42c 00040000 1200a02d 13010001 17000005 81000012\n"
      "memory 0 460 00040000 0 0 \"Recorder\"\nmemory 0 474 00030000 0 0 \"two\"\n"
      "memory 0 484 00020000 0 0\n");
  NodeRomInfo rom;
  ASSERT_EQ(get_rom_info(handle, 0, rom), 0);
  EXPECT_THAT(rom.textual_leafes, ElementsAre("Recorder", "two", std::nullopt));
  // This GUID isn't in guid-resolv.conf, so the first text of the ROM becomes the label.
  EXPECT_EQ(rom.label, "Recorder");
  EXPECT_EQ(rom.vendor_name, "\tExample Microsoft");
  EXPECT_EQ(rom.model_id, 5u);
  EXPECT_EQ(rom.node_type, AVC_DEVICE);
  EXPECT_TRUE(rom.irm_capable && rom.isochronous_capable && !rom.bus_manager_capable);

  // The GUIDs ending in 1 to 3 are in the list and get their label there; the one ending in 4 is
  // not and stays "Unknown". For that label chooseLabel() shows a text that depends on the kind of
  // device.
  const struct {
    std::string guid, unit, label;
    NodeType type;
    std::string shown;
  } cases[] = {
      {"1", "0 0", "My node  ", OTHER, "My node  "},
      {"2", "0 0", "No type", COMPUTER, "No type"},
      {"3", "0 0", "A computer", COMPUTER, "A computer"},
      {"4", "1200609e 13010483", "Unknown", SBP2_DEVICE, "SBP2 Device"},
      {"4", "1200a02d 13000100", "Unknown", CAMERA, "AV/C Device"},
      {"4", "1200a02d 13000102", "Unknown", OTHER, "Windows"},
  };
  for (const auto& [guid, unit, label, type, shown] : cases) {
    // 7f instead of 3f sets the link bit, without which spawnTopologyTree() doesn't read the ROM.
    // The closing line zeroes the header of the text leaf at 0x434, so the ROM offers no name.
    bus->Set("selfid 807f0000\n" + Rom(0, unit, guid, "") + "memory 0 434 0\n");
    CurrentTopology topology(handle);
    ASSERT_TRUE(topology.update());
    const TopologyNode& node = *topology.tree().root();
    EXPECT_EQ(node.rom.label, label);
    EXPECT_EQ(node.rom.node_type, type) << label;
    EXPECT_EQ(chooseLabel(node, 0), shown);
  }
}

TEST_F(Nodarra, DamagedRomsInventNothing) {
  // The root directory has two entries, at 0x418 and 0x41c. 81000002 in the first one leads to
  // 0x418 + 2 * 4 = 0x420.
  const std::string head =
      "selfid 803f0000\nmemory 0 400 04040000 \"1394\" 0 1 2\nmemory 0 414 00020000 ";
  // Ignores the result of get_rom_info(), since what was read before a fault is looked at as well.
  const auto read = [](const std::string& lines) {
    bus->Set(lines);
    NodeRomInfo rom;
    get_rom_info(handle, 0, rom);
    return rom;
  };
  // A text of 248 letters is the longest.
  std::string letters(248, 'x');
  // 0x40 quadlets less the two before the letters are 62, and 62 * 4 = 248. One quadlet more,
  // 0x41, and the text is refused as a whole, not cut.
  EXPECT_EQ(read(head + "81000002 0\nmemory 0 420 00400000 0 0 \"" + letters + "\"").label,
            letters);
  letters += "yyyy";
  EXPECT_EQ(read(head + "81000002 0\nmemory 0 420 00410000 0 0 \"" + letters + "\"").label,
            "Unknown");
  // The entry after the vendor's and half of a text can't be read; a text lies outside the ROM.
  EXPECT_EQ(read(head + "03000007").vendor_id, 7u);
  // The leaf claims two quadlets of letters, but the bus has one of them. The text is dropped, so
  // "half" must not turn up.
  EXPECT_THAT(read(head + "81000002 0\nmemory 0 420 00040000 0 0 \"half\"").textual_leafes,
              ElementsAre(std::nullopt));
  // An offset of 0xffffff quadlets leads far beyond the ROM.
  EXPECT_THAT(read(head + "81ffffff 0").textual_leafes, ElementsAre(std::nullopt));

  NodeRomInfo rom;
  // The first byte gives the length of the bus info block, here 3 where the other ROMs have 4.
  bus->Set("selfid 803f0000\nmemory 0 400 03040000 \"1394\"");
  EXPECT_THAT(PrintedBy([&] { EXPECT_EQ(get_rom_info(handle, 0, rom), -1); }),
              HasSubstr("0/0x0000fffff0000400: wrong bus info block length\n"));

  // The directory claims 65535 entries.
  std::string endless = "selfid 803f0000\nmemory 0 400 04040000 \"1394\" 0 1 2 ffff0000";
  // Four messages are the four attempts at the first entry. More would mean that reading went on
  // through the claimed entries after the failure.
  EXPECT_THAT(PrintedBy([&] { read(endless + "\nbusy 0 418"); }), Times(4, "read failed\n"));
  for (int i = 0; i < 1000; ++i) endless += " 0300000" + std::to_string(i % 10);
  // The ROM ends after 1024 bytes, which are 256 quadlets. Five of the bus info block and the
  // directory's header come first, so 250 entries are read, and the last one, number 249, sets the
  // vendor ID to 9.
  EXPECT_EQ(read(endless).vendor_id, (1024 / 4 - 6 - 1) % 10);
}

TEST_F(Nodarra, CommandsAndTheirAnswers) {
  // Node 0 answers the same question twice: first with 0f, an interim reply, then with 0c, the
  // final one. avc_transaction() has to report the first and wait for the second.
  bus->Set(
      "selfid 803f0080 813f0080 823f0080 833f003c\n"
      "answer 0 0120d07f 0f20d07f\nanswer 0 0120d07f 0c20c375\nbusy 2\n");
  SeeReset();
  quadlet_t answer;
  EXPECT_EQ(PrintedBy([&] { answer = avc_transaction(handle, 0, TRANSPORT_STATE, 4); }),
            "INTERIM\n");
  EXPECT_EQ(answer, 0x0C20C375u);
  EXPECT_STREQ(decode_response(answer), "IMPLEMENTED / STABLE");

  // Silence ends, and is no answer.
  std::array<quadlet_t, 8> subunits;
  // Node 1 has no `answer` line, so 0 stands for silence here.
  EXPECT_EQ(avc_transaction(handle, 1, TRANSPORT_STATE, 4), 0u);
  EXPECT_EQ(avc_subunit_info(handle, 1, subunits), -1);

  // Four attempts, to a node that is always busy and to one that isn't there.
  for (const int node : {2, 9}) {
    const quadlet_t command[] = {0x01FF30FF, 0xFFFFFFFF};
    EXPECT_THAT(
        PrintedBy([&] { EXPECT_EQ(avc_transaction_block(handle, node, command, 3), nullptr); }),
        Times(4, "send oops\n"));
  }

  // `state` is the lower half of the deck's answer to the question for its state, `command` the
  // lower half of what the key must then send. Several keys depend on the state: avc_pause sends
  // c27d at c275 and c275 at c27d, and avc_forward sends c33f while playing but c475 when stopped.
  const struct {
    void (*key)(raw1394handle_t, phyid_t);
    std::string state, command;
  } keys[] = {
      {avc_play, "c460", "c375"},   {avc_play, "c375", "c331"},    {avc_pause, "c275", "c27d"},
      {avc_pause, "c27d", "c275"},  {avc_pause, "c375", "c37d"},   {avc_pause, "c37d", "c375"},
      {avc_pause, "c460", "c37d"},  {avc_forward, "c375", "c33f"}, {avc_forward, "c460", "c475"},
      {avc_rewind, "c375", "c34f"}, {avc_rewind, "c460", "c465"},  {avc_stop, "c375", "c460"},
      {avc_record, "c460", "c275"}, {avc_eject, "c460", "c160"},
  };
  for (const auto& [key, state, command] : keys) {
    bus->Set("selfid 803f0000\nanswer 0 0120d07f 0c20" + state);
    SeeReset();
    // Drops what was logged before, so that the next call returns just what the key wrote.
    bus->Log();
    key(handle, 0);
    EXPECT_EQ(bus->Log(), "write 0 fffff0000b00 0020" + command + "\n") << state;
  }
  // A bus reset that the program learns of by this command: the ID may be another deck's now.
  for (const auto key : {avc_record, avc_play}) {
    bus->Set("selfid 803f0000\ndeck 0");
    key(handle, 0);
    EXPECT_EQ(bus->Log(), "");
  }
}

TEST_F(Nodarra, DescriptorsAreAskedFor) {
  bus->Set(
      "selfid 803f0000\nanswer 0 00ff0805 09ff0805 01000000\nanswer 0 00ff0905 09ff0905 1 2\n"
      "answer 0 01ff30ff 0cff3007");
  SeeReset();
  const uint8_t identifier[] = {5, 6};
  const auto one = std::span(identifier).first(1);
  EXPECT_EQ(PrintedBy([&] {
              // The identifier of one byte fits the first `answer` line, and its reply 09 counts
              // as success. With two bytes the command is another one and fails.
              EXPECT_EQ(avc_open_descriptor(handle, 0, 0, 0xFF0000, one, false), 0);
              EXPECT_EQ(avc_open_descriptor(handle, 0, 0, 0xFF0000, identifier, false), -1);
            }),
            "Open descriptor: ctype: 0x00000000, subunit:0x00FF0000,\n"
            "     descriptor_identifier: 0x05\nOpen descriptor response: 0x09FF0805.\n"
            "Open descriptor: ctype: 0x00000000, subunit:0x00FF0000,\n"
            "     descriptor_identifier: 0x05 0x06\nUnimplemented.\n");
  const quadlet_t* content = avc_read_descriptor(handle, 0, 0xFF0000, one);
  ASSERT_NE(content, nullptr);
  // The content begins with the reply's header 09ff0905, so index 2 is the third quadlet.
  EXPECT_EQ(content[2], 2u);
  EXPECT_EQ(avc_unit_info(handle, 0), nullptr);  // too short
}

TEST_F(Nodarra, AllThatANodeTells) {
  // 807f0690 reads: link bit set, gap count 0x3f = 63, power class 6, a parent on port 0 and
  // nothing connected to port 1. Port 2 is 0, not present, and so gets no line. The parent that
  // port 0 claims does no harm to the tree, which is built from child ports.
  bus->Set("selfid 807f0690\ndeck 0\n" + Rom(0, DECK, "7", "DV Tape Deck"));
  CurrentTopology topology(handle);
  ASSERT_TRUE(topology.update());
  EXPECT_EQ(node_text(handle, *topology.tree().root()),
            R"(SelfID Info
-----------
Physical ID: 0
Link active: Yes
Gap Count: 63
PHY Speed: S100
PHY Delay: <=144ns
IRM Capable: No
Power Class: -6W
Port 0: Connected to parent node
Port 1: Not connected
Init. reset: No

CSR ROM Info
------------
GUID: 0x0200A50100000007
Node Capabilities: 0x000083C0
Vendor ID: 0x000200A5
Unit Spec ID: 0x0000A02D
Unit SW Version: 0x00010001
Model ID: 0x00000000
Nr. Textual Leafes: 1

Vendor: 	Example Microsoft
Textual Leafes: 
DV Tape Deck

AV/C Subunits
-------------
Tape Recorder: 1
)");
}

TEST_F(Nodarra, NoNodeHidesAnotherOne) {
  // A fixed seed gives the same trees in each run, so a failure can be repeated.
  srandom(1);
  for (int nodes = 1; nodes <= 63; ++nodes) {
    // The generated packets have the link bit off, so no ROM is read and the bus of the test
    // before has no influence.
    const TopologyTree tree = spawnTopologyTree(handle, generateTestTopologyMap(nodes));
    ASSERT_NE(tree.root(), nullptr);
    for (const int width : {least_size(*tree.root()).width, 640, 1600}) {
      if (width < least_size(*tree.root()).width) continue;
      const std::vector<PlacedNode> picture = arrange(*tree.root(), width);
      EXPECT_EQ(picture.size(), static_cast<size_t>(nodes));
      for (const PlacedNode& node : picture) {
        EXPECT_TRUE(node.x >= 24 && node.x <= width - 24) << nodes;
        // A click on the node's own place must find this node; if another one covered it, the
        // answer would differ.
        EXPECT_EQ(detectClick(picture, node.x, node.top + 24), node.node) << nodes;
      }
    }
  }
}

TEST_F(Nodarra, ChildrenOfOneNode) {
  CurrentTopology topology(handle);
  bus->Set("selfid 803f0080 813f0080 823f0080 833f00fc");
  ASSERT_TRUE(topology.update());
  std::vector<PlacedNode> picture = arrange(*topology.tree().root(), 640);
  // fc in the root's packet marks children on all three ports 0 to 2.
  EXPECT_EQ(picture[2].x, picture[0].x);  // the middle one of three is straight below
  // Four are not shown.
  bus->Set("selfid 803f0080 813f0080 823f0080 833f0080 843f00fd 84830000");
  // fd is three children and the bit for more packets; the 83 in the second packet adds a fourth
  // child on port 3. The picture then holds the root alone.
  ASSERT_TRUE(topology.update());
  EXPECT_EQ(arrange(*topology.tree().root(), 640).size(), 1u);
}

TEST_F(Nodarra, TheWindowKeepsToItsDeck) {
  const std::string deck = "\n" + Rom(0, DECK, "7", "DV Tape Deck") + Rom(1, DISK, "8", "Disk"),
                    swapped = "\n" + Rom(0, DISK, "8", "Disk") + Rom(1, DECK, "7", "DV Tape Deck");
  const std::string nodes = "selfid 807f0080 817f8490 827f88f6";
  // The program is another process, so it gets a file of its own instead of the shared one.
  BusFile file(nodes + "\ndeck 0" + deck);
  house::RunningProgram program("env FIREWIRE_BUS=" + file.path() + " Nodarra -v2");
  const auto window = [](const std::string& name) {
    // The anchors make xdotool match the whole title, and status 0 means that such a window is
    // visible.
    return house::Run("xdotool search --onlyvisible --name '^" + name + "$'").status == 0;
  };
  const auto act = [](const std::string& actions) {
    EXPECT_EQ(house::Run("xdotool " + actions).status, 0);
  };
  const auto logs = [&](const std::string& line) {
    std::string log;
    // Log() hands out each line once, so the wait keeps the first text that isn't empty and
    // compares that.
    const bool found = WaitFor([&] { return !(log = file.Log()).empty(); });
    EXPECT_TRUE(found) << line;
    EXPECT_EQ(log, line);
  };
  ASSERT_TRUE(WaitFor([&] { return window("Nodarra"); }));
  act("mousemove 160 155 click 1");
  ASSERT_TRUE(WaitFor([&] { return window("DV Tape Deck"); }));
  // Drops what opening the window wrote.
  file.Log();
  act("mousemove 100 100 key Tab Tab space");  // PLAY
  logs("write 0 fffff0000b00 0020c375\n");

  // The deck has another ID now, and the disk has its old one.
  file.Set(nodes + "\ndeck 1" + swapped);
  // The key must wait for this message. Pressed earlier, it could reach the program while that
  // still holds the old IDs.
  EXPECT_TRUE(program.Says("Bus reset - current generation number: 2\n"));
  act("key space");
  // The focus is still on PLAY. The command goes to node 1 now, because the deck is known by its
  // GUID and not by its ID.
  logs("write 1 fffff0000b00 0020c375\n");

  // Without it, its keys reach nobody.
  file.Set(nodes);
  EXPECT_TRUE(program.Says("Bus reset - current generation number: 3\n"));
  act("key space");
  const int asked = program.Count("Getting AV/C status\n");
  // Waits for two more status rounds: the first may have begun before the key was handled, the
  // second shows that the program has moved on. An empty log checked at once would prove nothing.
  EXPECT_TRUE(WaitFor([&] { return program.Count("Getting AV/C status\n") > asked + 1; }));
  EXPECT_EQ(file.Log(), "");
  act("key Escape");
  EXPECT_TRUE(WaitFor([&] { return !window("DV Tape Deck"); }));

  // A dialog by keyboard: what isn't a number is not written.
  act("mousemove 320 300 key alt+t Down Return");
  ASSERT_TRUE(WaitFor([&] { return window("Write Quadlet"); }));
  act("mousemove 100 10 key Tab Tab type abc");
  act("key Return");
  act("key ctrl+a type 0x12345678");
  act("key Return");
  // Exactly one line: had `abc` been written, it would stand before this one.
  logs("write 0 fffff0000000 12345678\n");
  act("key Escape");
  EXPECT_TRUE(WaitFor([&] { return !window("Write Quadlet"); }));
  act("mousemove 320 300 key ctrl+q");
  EXPECT_EQ(program.Wait(), 0);
}
