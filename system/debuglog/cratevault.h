/* What the programs of the backup suite have, and debug.o calls. Texts that these answer stay
 * theirs, and are good until the next call. */
#pragma once

#include <sys/time.h>
#include <sys/types.h>
#include <time.h>

#ifdef __cplusplus
extern "C" {
#endif

/* The running program's name. */
const char* get_pname(void);
/* A time as a part of a file name. Later times sort behind earlier ones. */
const char* construct_timestamp(const time_t* time);
/* A name without what file names may not hold. */
const char* sanitise_filename(const char* name);

/* The clock that measures the program's own run. */
int clock_is_running(void);
struct timeval curclock(void);
const char* walltime_str(struct timeval time);

/* Makes the folders of a path up to its last slash. 0, or -1 with errno. */
int mkpdir(const char* path, mode_t mode, uid_t owner, gid_t group);

/* Whom the suite's files belong to; -1 until it is known. */
extern uid_t client_uid;
extern gid_t client_gid;

/* Reports, and ends the program. */
void error(const char* format, ...) __attribute__((noreturn, format(printf, 1, 2)));

#ifdef __cplusplus
}
#endif
