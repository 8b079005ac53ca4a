// Starts programs. The one place that forks; os/process is what others use.
#pragma once

#include <sys/types.h>

#include "os/descriptor.h"
#include "os/process.h"
#include "os/process_tree.h"

namespace corvid {

struct Pipe {
  Descriptor reader;
  Descriptor writer;
};
/// Its descriptors are never 0, 1 or 2, even when ours are closed.
Result<Pipe> open_pipe();

struct PseudoTerminal {
  Descriptor ours;  // never blocks
  Descriptor theirs;
};
Result<PseudoTerminal> open_pseudo_terminal(const TerminalSize& size);
/// Programs that run there learn of it.
Result<> resize_terminal(const Descriptor& terminal, const TerminalSize& size);

/// What becomes the new program's standard streams. One that is missing is the null device.
struct StandardStreams {
  Descriptor input;
  Descriptor output;
  Descriptor errors;
  Descriptor terminal;  // in place of all three; the program controls it
};

/// The new process leads a session of its own, and the caller must reap it. When we are killed, it has
/// `grace` to end.
Result<pid_t> spawn(const ProcessCommand& command, StandardStreams streams, std::chrono::milliseconds grace,
                    EndsWith others);
/// For a child that may take its time to end: nobody need reap it any more.
void reap_later(pid_t child);
/// Starts a program that doesn't die with us, and that nobody need reap.
Result<> spawn_detached(const ProcessCommand& command, Descriptor input = {});

/// Lets us have as many files open as the system allows at all. Programs begin with room for 1024, which some
/// tens of conversations with their servers fill. What we start begins with what we had: it may count on it.
void allow_many_open_files();

}  // namespace corvid
