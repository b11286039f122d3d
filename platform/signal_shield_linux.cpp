#include "platform/signal_shield.h"

#include <pthread.h>
#include <signal.h>

#include <initializer_list>

namespace zem::platform {

SignalShield::SignalShield() {
  sigset_t held;
  sigfillset(&held);
  for (const int own : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT, SIGPROF})
    sigdelset(&held, own);
  pthread_sigmask(SIG_BLOCK, &held, &host_);
}

SignalShield::~SignalShield() { pthread_sigmask(SIG_SETMASK, &host_, nullptr); }

}  // namespace zem::platform
