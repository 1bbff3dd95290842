/* libzorbelaudio: one sound device that plays and records 16-bit frames, through ALSA or OSS;
 * files of what was played, and a tap that sends it over the network. For C and C++.
 *
 * One thread at a time may use a device record. Most functions print what goes wrong. */
#ifndef ZORBEL_DUPLEXDEV_H
#define ZORBEL_DUPLEXDEV_H

#include <alsa/asoundlib.h>
#include <linux/soundcard.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* duplexDev.cflags */
enum {
  DEV_CAPTURE_8BIT = 0x40,
  DEV_PLAYBACK_8BIT = 0x80,
  DEV_FRAGMENTS = 0x100,      /* OSS: many small fragments, of the driver's choice */
  DEV_TRACE = 0x200,          /* print the calls that set a device up */
  DEV_OWN_CAPTURE_FD = 0x400, /* OSS: `fd2` is a duplicate of `fd` */
  DEV_CLASSIC = 0x2000 /* OSS: two fragments of `OSegmentSize`, whatever DEV_FRAGMENTS says */
};

/* duplexDev.flags */
enum { DEV_CAPTURES = 11, DEV_PLAYS = 12, DEV_DUPLEX = 13 };

/* duplexDev.siflags */
enum { DEV_ALSA = 0x4 };

/* The caller owns the record and fills it before audioOpen, which then gives it a new transfer
 * buffer (but not for OSS without DEV_FRAGMENTS). */
typedef struct duplexDev {
  int devID;       /* 0 to 31, a number for each open ALSA device */
  int samplecount; /* frames in a period */
  int OSegmentSize, OWorkSpaceSize;
  int fd, fd2; /* playback or both, capture; -1 when closed */
  char devName[128], mixerName[128];
  int genCaps; /* what the OSS driver can do */
  int cflags, flags;
  int readSampleRate, writeSampleRate;
  int channels;
  int Command;   /* 1: running */
  int fragSize;  /* bytes in a fragment of the device */
  char* fragBuf; /* from malloc; holds a fragment, and also a period */
  int preLoad;   /* periods that ALSA buffers */
  int siflags;
} duplexDev;

enum { DEV_OPEN_DUPLEX = 0x400, DEV_OPEN_CAPTURE = 0x800, DEV_OPEN_PLAYBACK = 0x1000 };

/* Answers the descriptor, for ALSA 0. On failure -10, for ALSA -1. */
int audioOpen(duplexDev* dev, int devID, int openFlags);
int audioClose(duplexDev* dev);

/* Interleaved frames. Each waits for the device. audioRead answers the frames that it has read,
 * audioWrite the frames (ALSA) or bytes (OSS) written; both a negative number on failure. After an
 * underrun ALSA plays on as soon as the next writes have filled its buffer. */
int audioRead(duplexDev* dev, void* buffer, int frames);
int audioWrite(duplexDev* dev, const void* buffer, int frames);

/* An ALSA device stands until it is started, and plays only when something was written before. */
int setAudioStart2(duplexDev* dev, int devID);
int setAudioStop2(duplexDev* dev, int devID);

/* The OSS output buffer, in `bufferInfo`; null for ALSA and when the device doesn't tell. */
audio_buf_info* getAudioOSpace2(duplexDev* dev, int devID);

/* Null for OSS, the record for ALSA. */
duplexDev* channelStatus(duplexDev* dev);
duplexDev* headStatus(duplexDev* dev);
duplexDev* alsaChannelStatus(duplexDev* dev);
duplexDev* alsaHeadStatus(duplexDev* dev);

/* Makes the calling process a real-time process; 0 or -1. */
int setscheduler(duplexDev* dev);

/* The steps of audioOpen. */
int initAudioDevice2(duplexDev* dev, int devID, int fragSize);
int ossAudioInit(duplexDev* dev, int devID, int fragSize);
int newInitAudioDevice2(duplexDev* dev, int devID, int fragSize);
/* `streams` holds 0x1000 for playback and 0xb for capture. */
int alsaDevOpen(duplexDev* dev, int devID, int streams, int fragSize);
/* `direction`: "playback" or "capture". `handle` may be open after a failure, too. */
int alsaChannelConfigure(duplexDev* dev, snd_pcm_t** handle, snd_pcm_hw_params_t* hwParams,
                         snd_pcm_sw_params_t* swParams, const char* direction);
int alsaDevAudioStart(duplexDev* dev);
int alsaDevClose(duplexDev* dev);
/* Prints the state of an ALSA device. The process ends with status 1 when there is none. */
int showstat(snd_pcm_t* handle, long frames);

/* Mastering: what is played, in a file. */
enum { MASTER_CDR = 0x100, MASTER_WAV = 0x200 }; /* `type`; others: raw samples */

/* Answers a descriptor or -1. */
int openMaster(duplexDev* dev, int type, const char* fileName, int count);
/* Answers the bytes written: fewer than `size`, or -1, when the disk is full. For a CD the samples
 * in `buffer` get the other byte order. */
int writeMaster(duplexDev* dev, int type, int fd, void* buffer, int size);
/* `count`: all bytes written. Answers 0, or -1 when the file is not complete. */
int closeMaster(duplexDev* dev, int fd, int type, int count);
int writeWaveHdr(duplexDev* dev, int fd, int count);
int cdrFormat(void* buffer, int frames);
int cdrPad(int fd, int size);

/* The tap sends the buffers of one `type` to a UDP port; `host` may be null for this machine, and
 * `port` 0 for 5001. Answers the socket, -1 for an unknown host, or -2. */
int initAudioNetTap(const char* host, int port, int type);
/* Answers the bytes sent, 1024 at most, or -1. */
int sendAudioBuffer(const void* buffer, int size, int type);

typedef struct WaveHeader {
  char riff[4];
  uint32_t riffSize;
  char wave[4], fmt[4];
  uint32_t fmtSize;
  uint16_t format, channels;
  uint32_t rate, byteRate;
  uint16_t blockAlign, bits;
  char data[4];
  uint32_t dataSize;
} WaveHeader;

/* A program that links the library must not have other variables of these names. */
extern audio_buf_info bufferInfo;
extern WaveHeader header;
extern snd_output_t* output;
extern int socket_descriptor;                       /* the tap's, or -1 */
extern int direction;                               /* the `type` that the tap sends */
extern int process_id, user_id, group_id, recvFlag; /* for the caller's own use */

#ifdef __cplusplus
}
#endif

#endif
