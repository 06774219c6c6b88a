#include "Display.h"

#include <FL/Fl.H>
#include <FL/x.H>
#include <signal.h>

namespace setup {
namespace {

// FLTK has one display for the life of the process, and the handlers of Xlib have no argument of ours.
std::mutex turn;
bool isLost = false;
XErrorHandler hostsErrorHandler = nullptr;
XIOErrorHandler hostsIOErrorHandler = nullptr;
sigset_t hostsSignalMask;

sigset_t BrokenPipe() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  return signals;
}

int OnError(Display* display, XErrorEvent* event) {
  return display == fl_display ? 0 : hostsErrorHandler(display, event);
}

int OnIOError(Display* display) {
  return display == fl_display ? 0 : hostsIOErrorHandler(display);
}

void InsteadOfExit(Display* display, void*) {
  isLost = true;
  Fl::remove_fd(ConnectionNumber(display));
}

void Open() {
  Display* const display = XOpenDisplay(nullptr);
  if (!display) return;
  XSetIOErrorExitHandler(display, InsteadOfExit, nullptr);
  fl_open_display(display);
  // For the whole process, which has no windows of FLTK's own, or the display would be open.
  Fl::scheme("gtk+");
  Fl::background(240, 240, 240);
  Fl::background2(255, 255, 255);
}

}  // namespace

TDisplay::TDisplay() : turn_(turn) {
  const sigset_t brokenPipe = BrokenPipe();
  pthread_sigmask(SIG_BLOCK, &brokenPipe, &hostsSignalMask);  // Xlib writes also when the display has gone
  hostsErrorHandler = XSetErrorHandler(OnError);
  hostsIOErrorHandler = XSetIOErrorHandler(OnIOError);
  if (!fl_display) Open();
  if (IsOpen()) XSync(fl_display, False);  // it may have gone since the last dialog
}

TDisplay::~TDisplay() {
  // The window goes now, and no error of ours is left for the host's handler.
  if (IsOpen()) XSync(fl_display, False);
  XSetErrorHandler(hostsErrorHandler);
  XSetIOErrorHandler(hostsIOErrorHandler);
  const sigset_t brokenPipe = BrokenPipe();
  const timespec now = {};
  if (!sigismember(&hostsSignalMask, SIGPIPE)) sigtimedwait(&brokenPipe, nullptr, &now);  // ours, if there is one
  pthread_sigmask(SIG_SETMASK, &hostsSignalMask, nullptr);
}

bool TDisplay::IsOpen() const {
  return fl_display && !isLost;
}

}  // namespace setup
