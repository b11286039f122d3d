#pragma once

#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "zem_core.h"

namespace zem {

class ZEMModelEngineImpl;
class ZEMNet;

// Keeps idle nets, so that the next engine of the same model doesn't load it again.
//
// The pool stays locked while a net loads: nothing inside may call the pool.
class ZEM_API ZEMNetPool {
 public:
  // On failure `net` is empty.
  ZEMErrorCode_ LoadNet(ZEMModelEngineImpl* engine, std::shared_ptr<ZEMNet>& net);
  ZEMErrorCode_ FreeNet(std::shared_ptr<ZEMNet> net);
  ZEMErrorCode_ Clear();

 private:
  std::map<std::string, std::list<std::shared_ptr<ZEMNet>>> idle_nets_;  // oldest first
  std::map<std::string, std::string> file_stamps_;                       // by path
  std::mutex mutex_;
};

}  // namespace zem
