// How well the pool spares a disk its seeks: groups of blocks, in order, that are read or written
// to sort a scattered file system, with the default pool and with the smallest.

#include <algorithm>
#include <cstdio>
#include <random>

#include "system/blocksettle/settle.h"

namespace {

class Nothing : public Display {
 public:
  void progress(const std::string&) override {}
  void warn(const std::string&) override {}
  void table(const std::string&, const std::vector<std::string>&) override {}
};

}  // namespace

int main() {
  constexpr int FIRST = 700, ZONES = 65535;
  Relocation relocation{ZoneMap(ZONES), ZoneMap(ZONES)};
  for (int zone = FIRST; zone < ZONES; ++zone) relocation.n2d_map[zone] = zone;
  std::mt19937 random(1);
  std::shuffle(relocation.n2d_map.begin() + FIRST, relocation.n2d_map.end(), random);
  for (int zone = FIRST; zone < ZONES; ++zone) relocation.d2n_map[relocation.n2d_map[zone]] = zone;

  Nothing display;
  const auto groups = [&](int64_t pool_size) {
    const MoveStatistics statistics = Mover(relocation, FIRST, pool_size, 0, display).run(nullptr);
    return statistics.read_groups + statistics.write_groups + statistics.forces;
  };
  const unsigned ours = groups(Settings().pool_size), smallest = groups(Mover::SMALLEST_POOL);
  std::printf("%-28s %9u seeks 20 buffers      %9u   ratio %5.2f\n", "Blocksettle, 64 MB", ours,
              smallest, static_cast<double>(ours) / smallest);
}
