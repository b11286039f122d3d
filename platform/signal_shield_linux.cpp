#include "platform/signal_shield.h"

#include <pthread.h>
#include <signal.h>

#include <initializer_list>

namespace zem::platform {

// Signals for single threads must arrive: some languages stop all threads with them to collect
// garbage, and a thread that has called the host's functions is one of theirs.
SignalShield::SignalShield() {
  sigset_t held;
  sigemptyset(&held);
  for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGALRM, SIGCHLD, SIGPIPE})
    sigaddset(&held, signal);
  pthread_sigmask(SIG_BLOCK, &held, &host_);
}

SignalShield::~SignalShield() { pthread_sigmask(SIG_SETMASK, &host_, nullptr); }

}  // namespace zem::platform
