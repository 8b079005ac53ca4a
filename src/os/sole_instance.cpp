#include "os/sole_instance.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "os/error.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr const char* lock_name = "instance.lock";
constexpr const char* socket_name = "instance.socket";
constexpr size_t longest_message = 4096;
constexpr timeval time_to_speak{.tv_sec = 1, .tv_usec = 0};

Descriptor open_socket() {
  return Descriptor(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
}

/// Addresses have little room, so the way there leads over the open folder.
sockaddr_un address_in(const Descriptor& folder) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  fmt::format_to_n(address.sun_path, sizeof address.sun_path - 1, "/proc/self/fd/{}/{}", folder.get(),
                   socket_name);
  return address;
}

bool hand_over(const Descriptor& folder, std::string_view message) {
  const Descriptor socket = open_socket();
  const sockaddr_un address = address_in(folder);
  if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return false;
  // An empty message would look like an end.
  const std::string sent = ":" + std::string(message.substr(0, longest_message - 1));
  if (::send(socket.get(), sent.data(), sent.size(), MSG_NOSIGNAL) < 0) return false;
  char answer;
  return TEMP_FAILURE_RETRY(::recv(socket.get(), &answer, 1, 0)) == 1;
}

Result<Descriptor> listen_in(const Descriptor& folder) {
  Descriptor socket = open_socket();
  const sockaddr_un address = address_in(folder);
  ::unlinkat(folder.get(), socket_name, 0);  // of one that was killed
  if (::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      ::listen(socket.get(), SOMAXCONN) != 0)
    return fail_system();
  return socket;
}

std::optional<LaterStart> next_start(const Descriptor& listener) {
  // The connection closes with the last copy of the function that holds it.
  const auto client = std::make_shared<Descriptor>(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC));
  ::setsockopt(client->get(), SOL_SOCKET, SO_RCVTIMEO, &time_to_speak, sizeof time_to_speak);
  char message[longest_message];
  const ssize_t size = ::recv(client->get(), message, sizeof message, 0);
  if (size <= 0) return std::nullopt;
  return LaterStart{.message = std::string(message + 1, static_cast<size_t>(size) - 1),
                    .accept = [client] { ::send(client->get(), "!", 1, MSG_NOSIGNAL); }};
}

}  // namespace

Result<std::unique_ptr<SoleInstance>> SoleInstance::claim(const std::string& path, std::string_view message) {
  // Those who start hold the folder's lock, one after another. So whoever finds the other lock taken also
  // finds somebody listening, unless that one is ending.
  const Descriptor folder(::open(system_path(path), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!folder || TEMP_FAILURE_RETRY(::flock(folder.get(), LOCK_EX)) != 0) return fail_system();
  Descriptor lock(::openat(folder.get(), lock_name, O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!lock) return fail_system();
  if (::flock(lock.get(), LOCK_EX | LOCK_NB) != 0) {
    if (hand_over(folder, message)) return nullptr;
    if (TEMP_FAILURE_RETRY(::flock(lock.get(), LOCK_EX)) != 0) return fail_system();
  }
  Descriptor listener = TRY(listen_in(folder));
  return std::unique_ptr<SoleInstance>(new SoleInstance(std::move(lock), std::move(listener)));
}

Result<> SoleInstance::listen(TaskGroup& tasks, std::function<void(LaterStart)> on_start) const {
  return tasks.start("later starts", [this, &tasks, on_start = std::move(on_start)] {
    const OnCancel wake(tasks.token(), [this] { ::shutdown(listener_.get(), SHUT_RDWR); });
    while (!tasks.token().cancelled())
      if (auto start = next_start(listener_)) on_start(*std::move(start));
  });
}

}  // namespace corvid
