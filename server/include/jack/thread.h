#ifndef JACK_THREAD_H
#define JACK_THREAD_H

#include <jack/types.h>
#include <pthread.h>

#ifdef __cplusplus
extern "C" {
#endif

/* All answer 0, or -1 with a message to the error function. */
int jack_client_create_thread(jack_client_t* client, pthread_t* thread, int priority, int realtime,
                              void* (*start_routine)(void*), void* arg);
int jack_acquire_real_time_scheduling(pthread_t thread, int priority);
int jack_drop_real_time_scheduling(pthread_t thread);

#ifdef __cplusplus
}
#endif

#endif
