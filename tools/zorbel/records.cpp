// Records of operators with their inputs and outputs, and the engine's memory.

#include <algorithm>
#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "tools/zorbel/zorbel.h"

// Creates, prints and frees the records that describe operators and their inputs and outputs, and
// holds two global tables whose byte sizes are checked at compile time. Records start out zeroed,
// so unset pointers are null and the printing can tell. Printing walks down from an operator to
// its specification and from there to the inputs, outputs and parameters. Memory comes from thin
// wrappers around the C allocator, and what they hand out goes back through zorbelfree.
float defaultTable[384];
float gainTable[49152];
static_assert(sizeof defaultTable == 1536 && sizeof gainTable == 196608);

namespace {

void print_address(const char* name, const void* address) {
  std::printf("%s\t%" PRIxPTR "\n", name, reinterpret_cast<uintptr_t>(address));
}

void print_address(const char* name, void (*function)()) {
  print_address(name, reinterpret_cast<const void*>(function));
}

void print_text(const char* name, const char* text) {
  // Passing null for %s is undefined, so a missing text prints as an empty one.
  std::printf("%s\t%s\n", name, text ? text : "");
}

}  // namespace

ZorbelOP* zorbelOPinit(ZorbelOP** op, int index) {
  *op = static_cast<ZorbelOP*>(zorbelmalloc0(sizeof(ZorbelOP)));
  // On failure both the caller's pointer and the answer are null.
  if (*op) (*op)->index = index;
  return *op;
}

// Frees the record alone; what specs points to is left as it is.
void zorbelOPfree(ZorbelOP* op) { zorbelfree(op); }
void cleanup(ZorbelOP* op) { zorbelfree(op); }

ZorbelIO* zorbelIOinit(ZorbelIO** io, int index, const char* name, int rate, int samplecount) {
  *io = nullptr;
  // A negative count would turn into a huge size in the multiplication below.
  if (samplecount < 0) return nullptr;
  auto* const made = static_cast<ZorbelIO*>(zorbelmalloc0(sizeof(ZorbelIO)));
  auto* const samples = static_cast<float*>(zorbelmalloc0(samplecount * sizeof(float)));
  // One of the two blocks may exist when the other failed. Both can be passed on, as freeing null
  // does nothing.
  if (!made || !samples) {
    zorbelfree(made);
    zorbelfree(samples);
    return nullptr;
  }
  // The pointer is kept, not the text, so the name must outlive the record.
  made->IOname = name;
  made->index = index;
  // A block of its own: 4096 samples take 16384 bytes, which must be freed besides the record.
  made->bufmem = samples;
  made->samplecnt = samplecount;
  made->samplerate = rate;
  // Stored last, so the caller's pointer stays null unless the record is complete.
  return *io = made;
}

void zorbelOPprint(const ZorbelOP* op) {
  std::printf("\tindex\t%i\n\tflags\t%i\n\tnext\t%i\n\tlast\t%i\n", op->index, op->flags, op->next,
              op->last);
  print_address("\tspec", op->specs);
  std::printf("\tsize\t%i\n", op->size);
  print_address("\tinit", op->init);
  print_address("\tdest", op->destroy);
  print_address("\treset", op->reset);
  print_address("\tparam", op->param);
  print_address("\toperate", op->operate);
  // An operator without a specification is fine here, but op itself must not be null.
  if (op->specs) zorbelSpecPrint(op->specs);
}

void zorbelSpecPrint(const ZorbelOPSpec* spec) {
  print_text("\tname", spec->opname);
  print_text("\tdesc", spec->description);
  std::printf("\tpcount\t%i\n", spec->pcount);
  print_address("\tparam", spec->param);
  std::printf("\tiocount\t%i\n", spec->iocount);
  print_address("\tio", spec->io);
  std::printf("\tlclsize\t%i\n", spec->localsize);
  // The count is printed as it stands, but the loop stops at the end of the array, and a negative
  // count prints no entries.
  const int ios = std::min<int>(spec->iocount, std::size(spec->io));
  for (int i = 0; i < ios; ++i) zorbelIOprint(&spec->io[i]);
  const int params = std::min<int>(spec->pcount, std::size(spec->param));
  for (int i = 0; i < params; ++i) zorbelParamPrint(&spec->param[i]);
}

void zorbelIOprint(const ZorbelOPIO* io) {
  print_text("\t\tname", io->ioname);
  print_text("\t\tdesc", io->description);
  std::printf("\t\trate\t%i\n\t\tcount\t%i\n\t\tflags\t%x\n", io->samplerate, io->samplecount,
              io->flags);
  print_address("\t\tbuf", io->buf);
}

void zorbelParamPrint(const ZorbelOPParam* param) {
  print_text("\t\tname", param->pname);
  print_text("\t\tdesc", param->description);
  std::printf("\t\ttype\t%i\n\t\tlow\t%i\n\t\thigh\t%i\n\t\tflags\t%i\n", param->type, param->low,
              param->high, param->flags);
}

// The contents are undefined until written; zorbelmalloc0 is the one that clears.
void* zorbelmalloc(size_t size) { return std::malloc(size); }
void* zorbelmalloc0(size_t size) { return std::calloc(size, 1); }
void zorbelfree(void* p) { std::free(p); }
// Counts bytes, not elements: 256 floats need 1024.
void zorbelbzero(void* p, size_t count) { std::memset(p, 0, count); }
