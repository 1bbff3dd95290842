/*
 * Turns the patchbank elements of a display's configuration into one flat vector of banks.
 * ReadPatchBanks walks the elements, FindPatches locates and checks the file that an element
 * names, and ReadPatchList appends its patches and combis to the shared vector, so banks keep the
 * configuration's order. An element without a usable file is skipped, and reading goes on with the
 * next.
 */
#include <algorithm>
#include <cstdio>
#include <utility>

#include "looper/ui/gyrel_configreader.h"

namespace {

/// Null when there is none that can be used, which has been said.
XmlFile FindPatches(const std::string& name) {
  // The user's folder comes first, so a file there hides one of the same name in the shared
  // folder.
  std::string path = GetUserFolder() + "/" + name;
  if (!FileExists(path)) path = GetSharedFolder() + "/" + name;
  if (!FileExists(path)) {
    PrintWarning("\n*** INIT: ERROR: Can't find patches file '%s' in folders:\n\n%s\n%s\n",
                 name.c_str(), GetUserFolder().c_str(), GetSharedFolder().c_str());
  } else if (XmlFile file = ReadXmlFile(path)) {
    const xmlNode* const root = xmlDocGetRootElement(file.get());
    // ReadPatchBanks dereferences the root without a test and relies on this check.
    if (root && IsElement(*root, "patchlist")) return file;
    PrintWarning("\n*** INIT: ERROR: Patches file '%s' invalid format.\n", name.c_str());
    return {};
  }
  PrintWarning("\n*** INIT: ERROR: Problem parsing patches file '%s'.\n", name.c_str());
  return {};
}

PatchItem ReadPatch(const xmlNode& patch, const std::string& name) {
  PatchItem item;
  item.name = name;
  item.bank = GetNumber<int>(patch, "bank").value_or(0);
  item.prog = GetNumber<int>(patch, "program").value_or(0);
  item.channel = GetNumber<int>(patch, "channel").value_or(0);
  return item;
}

CombiZone ReadZone(const xmlNode& element, int midiport) {
  CombiZone zone;
  // Only a list of exactly two numbers is taken, each clamped to the MIDI notes 0 to 127;
  // otherwise the zone keeps the range it was constructed with.
  const auto range = ExtractArray<float>(GetAttribute(element, "keyrange").value_or(""), ">");
  if (range.size() == 2) {
    zone.kr_lo = static_cast<int>(std::clamp(range[0], 0.f, 127.f));
    zone.kr_hi = static_cast<int>(std::clamp(range[1], 0.f, 127.f));
  }
  const auto port = GetNumber<int>(element, "midiport");
  // Kept apart from the number, which can't tell a port of the zone's own from the patchbank's
  // default.
  zone.port_r = port.has_value();
  zone.port = port.value_or(midiport);
  // Here -1 stands for a bank or program that isn't given, where ReadPatch takes 0.
  zone.bank = GetNumber<int>(element, "bank").value_or(-1);
  zone.prog = GetNumber<int>(element, "program").value_or(-1);
  zone.channel = GetNumber<int>(element, "channel").value_or(0);
  std::printf("  ZONE [%d>%d]: midiport[%s]:%d bank: %d prog: %d chan: %d\n", zone.kr_lo,
              zone.kr_hi, zone.port_r ? "REDIRECT" : "DEFAULT", zone.port, zone.bank, zone.prog,
              zone.channel);
  return zone;
}

PatchItem ReadCombi(const xmlNode& combi, int midiport) {
  PatchItem item;
  item.name = GetAttribute(combi, "name").value_or("");
  // The zones carry these for a combi.
  item.bank = item.prog = item.channel = -1;
  // Counted in a pass of its own, so that the number is printed before the lines that ReadZone
  // prints.
  int count = 0;
  for (const xmlNode* node = combi.children; node; node = node->next) {
    count += IsElement(*node, "zone");
  }
  std::printf("\nCOMBI: Numzones: %d\n", count);
  for (const xmlNode* node = combi.children; node; node = node->next) {
    if (IsElement(*node, "zone")) item.zones.push_back(ReadZone(*node, midiport));
  }
  return item;
}

/// `patchbank` says what all banks of the file have in common.
void ReadPatchList(const xmlNode& patchbank, const xmlNode& patchlist,
                   std::vector<PatchBank>& banks) {
  const int midiport = GetNumber<int>(patchbank, "midiport").value_or(0);
  const bool separatechannels = GetNumber<int>(patchbank, "separatechannels").value_or(0) != 0;
  const bool suppresschg = GetNumber<int>(patchbank, "suppressprogramchanges").value_or(0) != 0;
  // A request for a new bank, carried out when the next item arrives; a file without items
  // therefore adds no bank.
  bool begins = true;
  std::optional<int> channel;  ///< of the patch before
  for (const xmlNode* node = patchlist.children; node; node = node->next) {
    const bool is_combi = IsElement(*node, "combi");
    const auto name = GetAttribute(*node, "name");
    // A combi is taken even without a name, a patch only with one.
    if (!is_combi && (!IsElement(*node, "patch") || !name)) continue;
    PatchItem item = is_combi ? ReadCombi(*node, midiport) : ReadPatch(*node, *name);
    if (separatechannels && !is_combi) {
      // Compared with the patch before only: channels 0, 0, 1, 0 make three banks. Combis neither
      // start a bank here nor change the channel, but join the current one.
      begins = begins || channel != item.channel;
      channel = item.channel;
    }
    if (std::exchange(begins, false)) banks.push_back({midiport, suppresschg, {}});
    std::vector<PatchItem>& items = banks.back().items;
    item.id = static_cast<int>(items.size());
    // Set on every tenth item of a bank, with ids 9, 19 and so on.
    item.division = item.id % 10 == 9;
    items.push_back(std::move(item));
  }
}

}  // namespace

std::vector<PatchBank> ReadPatchBanks(const xmlNode& display) {
  std::vector<PatchBank> banks;
  for (const xmlNode* node = display.children; node; node = node->next) {
    if (!IsElement(*node, "patchbank")) continue;
    const auto patches = GetAttribute(*node, "patches");
    if (!patches) continue;
    const XmlFile file = FindPatches(*patches);
    if (!file) continue;
    // The nodes belong to the document in `file`, which must outlive this call.
    ReadPatchList(*node, *xmlDocGetRootElement(file.get()), banks);
  }
  return banks;
}
