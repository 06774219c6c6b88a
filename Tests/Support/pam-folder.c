// Preloaded into a server, it makes PAM look for its services in the folder PAM_FOLDER instead of /etc/pam.d.
#include <stdlib.h>

int pam_start_confdir(const char* service, const char* user, const void* conversation, const char* folder,
                      void* handle);

int pam_start(const char* service, const char* user, const void* conversation, void* handle) {
  return pam_start_confdir(service, user, conversation, getenv("PAM_FOLDER"), handle);
}
