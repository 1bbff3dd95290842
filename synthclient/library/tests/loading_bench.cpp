// How much longer the loading of a patch takes than the pauses that it makes for the engine's sake.
#include <chrono>
#include <cstdio>
#include <iostream>

#include "support/scratch_folder.h"
#include "synthclient/library/patch_librarian.hh"
#include "synthclient/testing/fake_engine.h"

using namespace LibPeloClient;

int main() {
  for (std::ostream* chatter : {&std::cout, &std::cerr}) chatter->setstate(std::ios::failbit);

  constexpr int kNodes = 200;
  std::string nodes, controls;
  for (int i = 0; i < kNodes; i++) {
    const std::string name = "node" + std::to_string(i);
    nodes += "<node><name>" + name +
             "</name><type>LADSPA</type><plugin-label>sine</plugin-label>"
             "<library-name>oscillators.so</library-name><module-x>10</module-x></node>\n";
    controls += "<control><node-name>" + name +
                "</node-name><port-name>Frequency</port-name><value>1</value></control>";
  }
  house::ScratchFolder folder;
  PatchModel patch("/bench", 1);
  patch.filename = folder.write("bench.pelo", "<patch>" + nodes + "<preset><name>default</name>" +
                                                  controls + "</preset></patch>");

  FakeEngine engine;
  EmptyClientHooks hooks;
  OSCController sender(&hooks);
  sender.attach(engine.url(), 0);
  PatchLibrarian librarian("", sender, hooks);
  const auto start = std::chrono::steady_clock::now();
  if (librarian.load_patch(patch).empty()) return 1;
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;

  // Each node and the line break behind it, then the preset; then each control.
  constexpr double kPauses = (2 * kNodes + 1) * 11 + kNodes;
  printf("%-28s %9.0f ms    pauses %9.0f   ratio %5.2f   goal %s\n", "load a patch of 200 nodes",
         time.count(), kPauses, time.count() / kPauses, "< 1.10");
}
