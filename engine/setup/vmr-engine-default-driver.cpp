/*
 * Drives the engine from a single loop: carry out queued commands, then process one period while
 * it runs, or sleep until a command comes. Queued starts, stops and exits call back into the
 * driver from inside that loop.
 */
#include "setup/vmr-engine-default-driver.h"

int VMR_ENGINE_DEFAULT_DRIVER::exec(VMR_DRIVEN_ENGINE* engine) {
  engine_repp = engine;
  exit_request_rep = false;
  engine->init_engine_state();
  while (true) {
    engine->check_command_queue();
    if (exit_request_rep) break;
    const int status = engine->status();
    if (status == VMR_DRIVEN_ENGINE::engine_status_running)
      engine->engine_iteration();
    else if (engine->batch_mode() && status != VMR_DRIVEN_ENGINE::engine_status_stopped)
      break;
    else
      engine->wait_for_commands();
    engine->check_stop_conditions();
  }
  // A batch run can leave the loop without exit(), so the stop is made here.
  stop();
  return 0;
}

void VMR_ENGINE_DEFAULT_DRIVER::start() {
  if (!engine_repp->is_prepared()) engine_repp->prepare_operation();
  engine_repp->start_operation();
}

void VMR_ENGINE_DEFAULT_DRIVER::stop() {
  if (engine_repp->is_prepared()) engine_repp->stop_operation();
}

void VMR_ENGINE_DEFAULT_DRIVER::exit() {
  stop();
  exit_request_rep = true;
}
