/* libzorbel, the core of a synthesizer engine: arithmetic on blocks of samples, records of
 * operators with their inputs and outputs, and the engine's sound device. For C and C++. */
#ifndef ZORBEL_ZORBEL_H
#define ZORBEL_ZORBEL_H

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

/* buf2 = gain2 * buf2 + gain1 * buf1 */
void bufmerge(const float* buf1, float gain1, float* buf2, float gain2, int size);
void bufadd(float* buf, float add, int size);
void bufset(float* buf, float value, int size);

typedef struct ZorbelOPParam {
  const char *pname, *description;
  int type, low, high, flags;
} ZorbelOPParam;

typedef struct ZorbelOPIO {
  const char *ioname, *description;
  int samplerate, samplecount, flags;
  float* buf;
} ZorbelOPIO;

typedef struct ZorbelOPSpec {
  const char *opname, *description;
  int pcount;
  ZorbelOPParam param[12];
  int iocount;
  ZorbelOPIO io[8];
  int localsize;
} ZorbelOPSpec;

/* An operator. What its functions take is the engine's matter. */
typedef struct ZorbelOP {
  int index, flags;
  int next, last;
  ZorbelOPSpec* specs;
  int size;
  void (*init)(void);
  void (*destroy)(void);
  void (*reset)(void);
  void (*param)(void);
  void (*operate)(void);
} ZorbelOP;

typedef struct ZorbelIO {
  const char* IOname;
  void* owner;
  int index, flags;
  struct ZorbelIO *last, *next;
  float* bufmem;
  int samplecnt, samplerate;
  void* modifiers;
} ZorbelIO;

/* Makes an operator, zero but for its index, and stores it in `op`. Null without memory. */
ZorbelOP* zorbelOPinit(ZorbelOP** op, int index);
/* Both free an operator. */
void zorbelOPfree(ZorbelOP* op);
void cleanup(ZorbelOP* op);

/* Makes a record with a buffer of zeros and stores it in `io`. The name is not copied. The caller
 * frees the buffer and the record with zorbelfree. Null without memory. */
ZorbelIO* zorbelIOinit(ZorbelIO** io, int index, const char* name, int rate, int samplecount);

void zorbelOPprint(const ZorbelOP* op);
void zorbelSpecPrint(const ZorbelOPSpec* spec);
void zorbelIOprint(const ZorbelOPIO* io);
void zorbelParamPrint(const ZorbelOPParam* param);

void* zorbelmalloc(size_t size);
void* zorbelmalloc0(size_t size);
void zorbelfree(void* p);
void zorbelbzero(void* p, size_t count);

/* Opens a stereo device for periods of `count` frames, through ALSA unless `flags` has
 * ZORBEL_OSS. The low byte of `flags` is the number of periods that ALSA buffers (0: four). Answers
 * the device's fragment size in bytes, or -1. */
enum { ZORBEL_OSS = 0x2000000 };
int zorbelAudioOpen(const char* device, int rate, int count, int flags);
/* An ALSA device starts only when something was written before. 0, or -1 on failure. */
int zorbelAudioStart(void);
int zorbelAudioClose(void);

/* Plays a period: `count` interleaved frames, from -32767 to 32767, then silence. Answers 0 or a
 * negative error number. `count` may not be larger than the period. */
int zorbelAudioWrite(const float* buffer, int count);
/* Records a period. `buffer` gets `count` samples of the left channel, then as many of the right
 * one. Answers 0 or -6. `count` may not be larger than the period. */
int zorbelAudioRead(float* buffer, int count);

/* Filled and used by the engine. */
extern float defaultTable[384];
extern float gainTable[49152];

/* When positive, this descriptor gets a copy of each period that is not silent. */
extern int dupfd;

#ifdef __cplusplus
}
#endif

#endif
