#include "tools/soundfont/soundfont.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "tools/common/program.h"
#include "tools/soundfont/streamskip.h"

namespace {

/// Little-endian numbers, one after the other. There must be enough bytes.
class Record {
 public:
  explicit Record(const char* bytes) : bytes_(bytes) {}

  template <typename Number>
  Number Take() {
    Number number;
    std::memcpy(&number, bytes_, sizeof number);
    bytes_ += sizeof number;
    return number;
  }

 private:
  const char* bytes_;
};

struct Chunk {
  std::array<char, 4> id;
  uint32_t size;
  bool operator==(const char* name) const { return std::memcmp(id.data(), name, 4) == 0; }
};

class Loader {
 public:
  Loader(SoundFont& font, std::FILE* stream, bool seekable)
      : font_(font), stream_(stream), seekable_(seekable) {}

  bool Load() {
    Chunk chunk;
    if (!ReadHeader(chunk) || !(chunk == "RIFF")) {
      std::fputs("*** not a RIFF file\n", stderr);
      return false;
    }
    if (!ReadId(chunk) || !(chunk == "sfbk")) {
      std::fputs("*** not a SoundFont file\n", stderr);
      return false;
    }
    while (ReadHeader(chunk)) {
      if (chunk == "LIST") {
        ReadList(chunk.size);
      } else {
        std::fprintf(stderr, "*** illegal id in level 0: %4.4s %4u\n", chunk.id.data(), chunk.size);
        Skip(chunk.size);
      }
      SkipPadding(chunk.size);
    }
    if (preset_bags_.empty() || font_.preset_generators.empty() || instrument_bags_.empty() ||
        font_.instrument_generators.empty()) {
      std::fputs("*** illegal bags / gens\n", stderr);
    } else {
      BuildLayers(font_.presets, preset_bags_, font_.preset_generators);
      BuildLayers(font_.instruments, instrument_bags_, font_.instrument_generators);
    }
    return true;
  }

 private:
  using Reader = void (Loader::*)(uint32_t size);
  struct Entry {
    const char* id;
    Reader read;
  };

  bool ReadId(Chunk& chunk) { return std::fread(chunk.id.data(), 4, 1, stream_) == 1; }
  bool ReadHeader(Chunk& chunk) { return ReadId(chunk) && std::fread(&chunk.size, 4, 1, stream_); }
  void Skip(uint32_t size) {
    if (size == 0) return;
    streamskip(size - 1, stream_, seekable_);
    if (std::getc(stream_) == EOF) font_.is_cut_off = true;  // One can seek behind the end.
  }
  /// Behind a chunk of odd size there is a zero, which some programs forget. Answers whether it was
  /// there; at the end of the file nobody misses it.
  bool SkipPadding(uint32_t size) {
    if (size % 2 == 0) return false;
    const int next = std::getc(stream_);
    if (next > 0) std::ungetc(next, stream_);
    return next <= 0;
  }

  void ReadList(uint32_t size) {
    static constexpr Entry INFO[] = {{"ifil", &Loader::ReadVersion}, {"INAM", &Loader::ReadName}};
    static constexpr Entry SOUNDS[] = {{"snam", &Loader::ReadSampleNames},
                                       {"smpl", &Loader::ReadSampleData}};
    static constexpr Entry PRESETS[] = {
        {"phdr", &Loader::ReadPresets},          {"pbag", &Loader::ReadPresetBags},
        {"pgen", &Loader::ReadPresetGenerators}, {"inst", &Loader::ReadInstruments},
        {"ibag", &Loader::ReadInstrumentBags},   {"igen", &Loader::ReadInstrumentGenerators},
        {"shdr", &Loader::ReadSampleHeaders}};
    Chunk list;
    if (!ReadId(list)) {
      font_.is_cut_off = true;
      return;
    }
    size = size < 4 ? 0 : size - 4;
    if (list == "INFO") {
      font_.info_position = ftello(stream_);
      font_.info_size = size;
      ReadChunks(size, INFO);
    } else if (list == "sdta") {
      ReadChunks(size, SOUNDS);
    } else if (list == "pdta") {
      ReadChunks(size, PRESETS);
    } else {
      std::fprintf(stderr, "*** illegal id in level 1: %4.4s\n", list.id.data());
      Skip(size);
    }
  }

  /// The chunks of a list of that size. None reaches beyond its list.
  template <size_t N>
  void ReadChunks(int64_t rest, const Entry (&known)[N]) {
    Chunk chunk;
    while (rest > 0) {
      if (!ReadHeader(chunk)) {
        font_.is_cut_off = true;
        return;
      }
      rest -= 8;
      chunk.size = static_cast<uint32_t>(std::clamp<int64_t>(rest, 0, chunk.size));
      rest -= chunk.size;
      const auto entry =
          std::find_if(known, known + N, [&](const Entry& entry) { return chunk == entry.id; });
      try {
        (this->*(entry == known + N ? &Loader::Skip : entry->read))(chunk.size);
      } catch (const std::bad_alloc&) {
        fail("can't malloc buffer for size %u!!\n", chunk.size);
      }
      if (rest > 0 && SkipPadding(chunk.size)) --rest;
    }
  }

  /// As much of a chunk as the file has. A damaged size takes no more memory than that.
  std::string ReadBytes(uint32_t size) {
    std::string bytes;
    for (size_t read = 1; read > 0 && bytes.size() < size;) {
      const size_t old = bytes.size(), wanted = std::min<size_t>(size - old, 1 << 16);
      bytes.resize(old + wanted);
      read = std::fread(bytes.data() + old, 1, wanted, stream_);
      bytes.resize(old + read);
    }
    if (bytes.size() < size) font_.is_cut_off = true;
    return bytes;
  }

  /// Calls `take(record, index)` for each record of a chunk; answers their number.
  template <typename Function>
  size_t ReadRecords(uint32_t size, size_t record_size, const Function& take) {
    const std::string bytes = ReadBytes(size);
    const size_t count = bytes.size() / record_size;
    for (size_t i = 0; i < count; ++i) take(Record(bytes.data() + i * record_size), i);
    return count;
  }

  void ReadVersion(uint32_t size) {
    ReadRecords(size, 4, [&](Record record, size_t) {
      font_.major = record.Take<uint16_t>();
      font_.minor = record.Take<uint16_t>();
    });
  }

  void ReadName(uint32_t size) { font_.name = ReadBytes(size).c_str(); }

  void ReadSampleNames(uint32_t size) {
    if (font_.major >= 2) {
      std::fputs("*** version 2 has obsolete format??\n", stderr);
      Skip(size);
      return;
    }
    const size_t count = size / 20;
    if (!font_.samples.empty() && font_.samples.size() != count) {
      std::fprintf(stderr, "*** different # of samples ?? (%zu : %zu)\n", font_.samples.size(),
                   count);
      Skip(size);
      return;
    }
    ReadRecords(size, 20, [&](Record record, size_t i) {
      if (i == font_.samples.size()) font_.samples.push_back({});
      font_.samples[i].name = record.Take<StoredName>();
    });
  }

  void ReadSampleData(uint32_t size) {
    font_.sample_position = ftello(stream_);
    font_.sample_size = size;
    Skip(size);
  }

  void ReadPresets(uint32_t size) {
    font_.presets.clear();
    const size_t count = ReadRecords(size, 38, [&](Record record, size_t) {
      Preset preset = {};
      preset.name = record.Take<StoredName>();
      preset.preset = record.Take<uint16_t>();
      preset.bank = record.Take<uint16_t>();
      preset.bag = record.Take<uint16_t>();
      font_.presets.push_back(preset);
    });
    if (count < size / 38) font_.presets.emplace_back();  // The one that ends the list is missing.
  }

  void ReadInstruments(uint32_t size) {
    font_.instruments.clear();
    ReadRecords(size, 22, [&](Record record, size_t) {
      Instrument instrument = {};
      instrument.name = record.Take<StoredName>();
      instrument.bag = record.Take<uint16_t>();
      font_.instruments.push_back(instrument);
    });
  }

  void ReadBags(uint32_t size, std::vector<uint16_t>& bags) {
    bags.clear();
    ReadRecords(size, 4, [&](Record record, size_t) { bags.push_back(record.Take<uint16_t>()); });
  }
  void ReadPresetBags(uint32_t size) { ReadBags(size, preset_bags_); }
  void ReadInstrumentBags(uint32_t size) { ReadBags(size, instrument_bags_); }

  void ReadGenerators(uint32_t size, std::vector<Generator>& generators) {
    generators.clear();
    ReadRecords(size, 4,
                [&](Record record, size_t) { generators.push_back(record.Take<Generator>()); });
  }
  void ReadPresetGenerators(uint32_t size) { ReadGenerators(size, font_.preset_generators); }
  void ReadInstrumentGenerators(uint32_t size) {
    ReadGenerators(size, font_.instrument_generators);
  }

  void ReadSampleHeaders(uint32_t size) {
    const bool old = font_.major < 2;
    std::vector<Sample> samples;
    bool in_rom = true;
    ReadRecords(size, old ? 16 : 46, [&](Record record, size_t i) {
      Sample sample = {};
      if (!old) {
        sample.name = record.Take<StoredName>();
      } else if (i < font_.samples.size()) {
        sample.name = font_.samples[i].name;
      }
      sample.start = record.Take<uint32_t>();
      sample.end = record.Take<uint32_t>();
      sample.loop_start = record.Take<uint32_t>();
      sample.loop_end = record.Take<uint32_t>();
      if (old) {  // the samples of the card's ROM come first
        in_rom = in_rom && sample.start != 0;
        sample.rate = 44100;
        sample.root_key = 60;
        sample.type = in_rom ? 0x8001 : 1;
      } else {
        sample.rate = record.Take<uint32_t>();
        sample.root_key = record.Take<uint8_t>();
        sample.pitch_correction = record.Take<int8_t>();
        sample.link = record.Take<uint16_t>();
        sample.type = record.Take<uint16_t>();
      }
      samples.push_back(sample);
    });
    font_.samples = std::move(samples);
  }

  /// A record's layers are the bags from its own index to that of the next record. No bag belongs
  /// to two records.
  template <typename Owner>
  static void BuildLayers(std::vector<Owner>& owners, const std::vector<uint16_t>& bags,
                          const std::vector<Generator>& generators) {
    int used = 0;
    for (size_t i = 0; i + 1 < owners.size(); ++i) {
      const int first = owners[i].bag, last = owners[i + 1].bag;
      if (first == last) continue;
      if (last < first || first < used || last >= static_cast<int>(bags.size())) {
        std::fprintf(stderr, "illegal layer numbers %d\n", last - first);
        continue;
      }
      used = last;
      for (int bag = first; bag < last; ++bag) {
        const int begin = bags[bag], end = bags[bag + 1];
        if (end < begin || end > static_cast<int>(generators.size())) {
          std::fprintf(stderr, "illegal list numbers %d\n", end - begin);
          break;
        }
        owners[i].layers.emplace_back(generators.data() + begin, end - begin);
      }
    }
  }

  SoundFont& font_;
  std::FILE* const stream_;
  const bool seekable_;
  std::vector<uint16_t> preset_bags_, instrument_bags_;
};

}  // namespace

bool LoadSoundFont(SoundFont& font, std::FILE* stream, bool seekable) {
  return Loader(font, stream, seekable).Load();
}
