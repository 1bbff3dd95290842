/*
 * Builds SoundFont files in memory from helpers that nest: numbers make records, records make
 * chunks, chunks make lists, and SoundFontOf() wraps them in a RIFF chunk. The first test writes
 * variants of such a file, whole, cut off or with wrong numbers, and compares what Bankdump prints
 * and its exit status. The other two run a C program through the shell, to check the opening of
 * packed files, skipping and attenuation as a C caller sees them.
 */
#include <gtest/gtest.h>

#include <cstdint>

#include "support/command.h"
#include "support/scratch_folder.h"

namespace {

/// Little-endian.
std::string Number(uint32_t value, int bytes) {
  // Takes the first bytes in memory, so the machine must be little-endian itself: 5 in two bytes
  // is 05 00.
  return {reinterpret_cast<const char*>(&value), static_cast<size_t>(bytes)};
}
std::string Word(uint32_t value) { return Number(value, 2); }

// Adds no padding after data of odd size; the callers put that byte where they want it.
std::string Chunk(const std::string& id, const std::string& data) {
  return id + Number(static_cast<uint32_t>(data.size()), 4) + data;
}

std::string Name(std::string name) {
  // Fills up with zeros or cuts: the 21 characters of the "Drums" name lose their last, so the
  // list shows it ending in 3.
  name.resize(20);
  return name;
}

std::string PresetHeader(const std::string& name, int preset, int bank, int bag) {
  // 20 + 2 + 2 + 2 + 12 = 38 bytes. The preset comes before the bank here, but Bankdump prints the
  // bank first: preset 1 of bank 2 is listed as "2 1".
  return Name(name) + Word(preset) + Word(bank) + Word(bag) + std::string(12, '\0');
}

/// One layer for each preset and instrument.
std::string PresetList(const std::string& preset_headers, int last_generator = 1) {
  // Two bags, each a generator's and a modulator's index. The second ends the first's range, so a
  // `last_generator` of 7 reaches beyond the single generator below. Presets and instruments share
  // these bags, hence two complaints in that case.
  const std::string bags = Word(0) + Word(0) + Word(last_generator) + Word(0);
  const std::string instruments = Name("Strings") + Word(0) + Name("EOI") + Word(1);
  return Chunk("LIST", "pdta" + Chunk("phdr", preset_headers) + Chunk("pbag", bags) +
                           Chunk("pmod", std::string(10, 'm')) + Chunk("pgen", Word(41) + Word(0)) +
                           Chunk("inst", instruments) + Chunk("ibag", bags) +
                           Chunk("igen", Word(53) + Word(0)));
}

// A preset's bags end where the next header's begin: Piano has bag 0, Drums goes from 1 to 1 and
// has none, and "EOP" only closes the list.
const std::string PRESETS = PresetHeader("Piano [soft]", 0, 0, 0) +
                            PresetHeader("{Drums\xE9}\t_45678901234", 5, 128, 1) +
                            PresetHeader("EOP", 255, 255, 1);
const std::string CUT_OFF = "the soundfont file is cut off: there may be more presets\n";
const std::string LISTED = "0 0 Piano (soft)\n128 5  Drums   _4567890123\n";

/// With a bank's name of three letters.
std::string SoundFontOf(const std::string& lists, const std::string& padding = {'\0'}) {
  // "abc" has an odd size, so a zero byte follows it and counts in the size of the INFO list. With
  // empty padding the next list starts right after the name.
  const std::string info = Chunk("ifil", Word(2) + Word(1)) + Chunk("INAM", "abc") + padding;
  return Chunk("RIFF", "sfbk" + Chunk("LIST", "INFO" + info) + lists);
}

}  // namespace

TEST(Bankdump, ListsPresets) {
  const house::ScratchFolder scratch;
  const std::string whole = SoundFontOf(Chunk("LIST", "sdta" + Chunk("smpl", "samples!")) +
                                        Chunk("junk", "") + PresetList(PRESETS));
  std::string long_chunk = whole;  // reaches beyond its list and the file
  // Overwrites the four bytes of size after the id with 4294967295. The output must stay that of
  // the whole file, without the message about a cut-off one.
  long_chunk.replace(long_chunk.find("igen") + 4, 4, "\xFF\xFF\xFF\xFF");
  // The cut-off files are the only ones with status 1 that still print a list's worth of results;
  // wrong indices inside a complete file are reported and leave the status 0.
  const struct {
    std::string file, output;
    int status;
  } cases[] = {
      {whole, "*** illegal id in level 0: junk    0\n" + LISTED, 0},
      {long_chunk, "*** illegal id in level 0: junk    0\n" + LISTED, 0},
      {SoundFontOf(PresetList(PRESETS), ""), LISTED, 0},  // Some programs don't pad.
      {SoundFontOf(Chunk("LIST", "sdta" + Chunk("smpl", "odd")) + '\0' + PresetList(PRESETS)),
       LISTED, 0},
      {whole.substr(0, whole.find("EOP")),
       "*** illegal id in level 0: junk    0\n*** illegal bags / gens\n" + LISTED + CUT_OFF, 1},
      {whole.substr(0, whole.find("samples!") + 7), "*** illegal bags / gens\n" + CUT_OFF, 1},
      // Bags and generators that the tables don't have.
      {SoundFontOf(PresetList(PresetHeader("a", 1, 2, 0) + PresetHeader("EOP", 0, 0, 9))),
       "illegal layer numbers 9\n2 1 a\n", 0},
      {SoundFontOf(PresetList(PRESETS, 7)),
       "illegal list numbers 7\nillegal list numbers 7\n" + LISTED, 0},
      {SoundFontOf(""), "*** illegal bags / gens\n", 0},
      {Chunk("RIFF", "WAVE"), "*** not a SoundFont file\nfail to read soundfont file\n", 1},
      {"RIF", "*** not a RIFF file\nfail to read soundfont file\n", 1},
  };
  for (const auto& [file, output, status] : cases) {
    const auto outcome = house::Run("Bankdump " + scratch.write("font.sf2", file));
    EXPECT_EQ(outcome.output, output);
    EXPECT_EQ(outcome.status, status) << output;
  }
  EXPECT_EQ(house::Run("Bankdump").output, "usage: bankdump soundfont\n");
  EXPECT_EQ(house::Run("Bankdump /none").output, "can't open soundfont file\n");
  scratch.write("font.sf2", whole);
  // Writing to /dev/full fails for lack of space, perhaps only when buffered output is flushed,
  // and the status must tell.
  EXPECT_EQ(house::Run("Bankdump " + scratch.path("font.sf2") + " >/dev/full").status, 1);
}

TEST(SoundFontObjects, OpenPackedFiles) {
  const house::ScratchFolder scratch;
  // The output is the extension, the mode, the content and the result of closing. The mode is 1
  // for a command's output, 0 for the file itself and 2 for standard input.
  const struct {
    const char *prepare, *arguments, *output;
  } cases[] = {
      {"printf song | gzip >song.sf2.gz", "song.sf2.gz", ".gz 1 song 0"},
      {"printf song >song.SF2.GZ", "song.SF2.GZ", ".GZ 0 song 0"},
      {"printf song >.gz", ".gz", ".gz 0 song 0"},
      {"printf song | gzip >'$(touch x) \"it'\\''s'.gz", "'$(touch x) \"it'\\''s.gz'",
       ".gz 1 song 0"},
      {"printf song | gzip >-d.gz", "-d.gz", ".gz 1 song 0"},
      {"printf song >a.pk", "a.pk pk 'cat %s - </dev/null'", ".pk 1 song 0"},
      {"printf song >a.gz", "a.gz gz 'cat \"%s\"'", ".gz 1 song 0"},
      // The shell would read the name: no command is run.
      {"printf song >'$(touch x).pk'", "'$(touch x).pk' pk 'sh -c \"cat <%s\"'", ".pk 0 song 0"},
      {"true", "none.gz", ".gz 0 "},
      {"true", "- </dev/null", "none 2  1"},
  };
  for (const auto& [prepare, arguments, output] : cases) {
    // Running inside the folder keeps the names relative, so that "-d.gz" really begins with a
    // dash and could be taken for an option.
    const auto outcome = house::Run("cd " + scratch.path() + "; " + prepare +
                                    "; \"$HOUSE_BUILD/tests/outside-tool\" open " + arguments);
    EXPECT_EQ(outcome.output, output) << arguments;
  }
  // The file x would exist if a shell had carried out the $(touch x) in one of the names.
  EXPECT_NE(house::Run("ls " + scratch.path("x")).status, 0);
}

TEST(SoundFontObjects, SkipAndAttenuation) {
  const house::ScratchFolder scratch;
  const std::string tool = "\"$HOUSE_BUILD/tests/outside-tool\" ";
  // 3000 bytes are more than one block of streamskip(): without a seek it reads 1024, 1024 and
  // 952.
  const std::string file = scratch.write("bytes", std::string(3000, 'x') + "rest");
  EXPECT_EQ(house::Run(tool + "skip 3000 1 <" + file).output, "rest");
  EXPECT_EQ(house::Run("cat " + file + " | " + tool + "skip 3000 0").output, "rest");
  // Only 3004 bytes are there, so the skip has to end with the file instead of waiting for the
  // rest.
  EXPECT_EQ(house::Run("cat " + file + " | " + tool + "skip 9000 0").output, "");

  // Without a number the tool calls awe_init_option(), with one awe_calc_def_atten().
  EXPECT_EQ(house::Run(tool + "attenuation").output, "31");
  EXPECT_EQ(house::Run(tool + "attenuation 2").output, "17");
  EXPECT_EQ(house::Run(tool + "attenuation 0").output, "calc_def_atten: illegal sense 0\n0");
}
