// Replication in an event loop, with `poll` and non-blocking sockets. A server publishes the
// configuration. An agent follows it, and publishes its status back on the same connection. The
// agent is restarted, and the server hears only what differs.

#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <vector>

#include "IgmpSnoopingStatus.h"
#include "attrlog/Connection.h"

using namespace Bridging::IgmpSnooping;
using Mox::Ptr;

namespace {

int checked(int result) {
  if (result >= 0) return result;
  std::perror("eventLoop");
  std::exit(EXIT_FAILURE);
}

// The loop, which both processes use.

/** A connection with its socket. `Writers` holds for a whole connection, so one that carries a tree
 * in each direction keeps the default: both ends may write. */
class Peer : public Mox::Connection {
 public:
  Peer(Mox::Name const& name, int socket) : Connection(name), socket(socket) {}
  ~Peer() override { ::close(socket); }
  void onSynced(Ptr<Mox::Entity> const&) override { isSynced = true; }

  void write() {
    auto const bytes = output();
    ssize_t const sent = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent >= 0) return outputDel(sent);
    if (errno != EAGAIN && errno != EINTR) close();
  }
  void read() {
    std::array<std::byte, 4096> buffer;
    ssize_t const size = recv(socket, buffer.data(), buffer.size(), 0);
    if (size > 0) return receive(std::span(buffer).first(size));
    if (size == 0 || (errno != EAGAIN && errno != EINTR)) close();
  }

  int const socket;
  bool isSynced = false;
};

/** Waits once, and serves the sockets that are ready. Returns false when a connection has closed.
 */
bool turn(std::vector<Ptr<Peer>> const& peers) {
  std::vector<pollfd> sockets;
  // Nothing announces output, and a `receive` on one connection may fill all the others. So every
  // one is asked before each `poll`.
  for (auto const& peer : peers) {
    short const events = peer->output().empty() ? POLLIN : POLLIN | POLLOUT;
    // `output()` and `receive` may close the connection. `error()` then tells why.
    if (peer->isClosed()) return false;
    sockets.push_back({peer->socket, events, 0});
  }
  if (poll(sockets.data(), sockets.size(), -1) < 0) return errno == EINTR;
  for (size_t i = 0; i < peers.size(); ++i) {
    if (sockets[i].revents & POLLOUT) peers[i]->write();
    if (sockets[i].revents & ~POLLOUT) peers[i]->read();
    if (peers[i]->isClosed()) return false;
  }
  return true;
}

// The agent.

/** Keeps a status for each VLAN that is configured. */
class Agent : public IgmpProtocolConfig::Notifiee {
 public:
  Agent() {
    notifierIs(config);
    isRegisteredNotifieeIs(true);
  }
  void onContextConfig(Bridging::VlanId vlan) override {
    status->contextStatusDel(vlan);
    if (auto const context = config->contextConfig(vlan)) status->contextStatusIs(context);
  }

  Ptr<IgmpProtocolConfig> const config = igmpProtocolConfigFactory("igmp");
  Ptr<IgmpProtocolStatus> const status = igmpProtocolStatusFactory("igmp");
};

/** Ends the process when the server has gone. */
[[noreturn]] void runAgent(int socket) {
  auto const agent = Mox::make<Agent>();
  auto const server = Mox::make<Peer>("server", socket);
  server->follow(agent->config);
  while (turn({server})) {
    // The status waits for the whole configuration. Published at once, it would be empty, and wipe
    // what the server has kept from before a restart. A second `publish` does nothing.
    if (server->isSynced) server->publish(agent->status);
  }
  _exit(EXIT_SUCCESS);
}

// The server.

class StatusPrinter : public IgmpProtocolStatus::Notifiee {
 public:
  StatusPrinter() {
    notifierIs(status);
    isRegisteredNotifieeIs(true);
  }
  void onContextStatus(Bridging::VlanId vlan) override {
    std::cout << "  VLAN " << vlan << (status->contextStatus(vlan) ? " runs\n" : " has stopped\n");
  }

  Ptr<IgmpProtocolStatus> const status = igmpProtocolStatusFactory("igmp");
};

/** Serves one agent, and returns whether it has taken up a VLAN that is configured meanwhile. */
bool serve(int socket, Ptr<IgmpProtocolConfig> const& config, Ptr<IgmpProtocolStatus> const& status,
           Bridging::VlanId vlan) {
  auto const agent = Mox::make<Peer>("agent", socket);
  agent->publish(config);
  agent->follow(status);
  while (!agent->isSynced && turn({agent})) continue;
  std::cout << "  the status is complete\n";

  config->contextConfigIs(vlan);
  // No record is acknowledged. Only the status tells that the agent has seen the change.
  while (!status->contextStatus(vlan) && turn({agent})) continue;
  return !agent->isClosed();
}

}  // namespace

int main() {
  auto const config = igmpProtocolConfigFactory("igmp");
  auto const printer = Mox::make<StatusPrinter>();
  config->contextConfigIs(10);

  for (uint16_t const vlan : {20, 30}) {
    std::cout << "The agent " << (vlan == 20 ? "starts" : "is restarted") << std::endl;
    int sockets[2];
    checked(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, sockets));
    bool const isAgent = checked(fork()) == 0;
    close(sockets[isAgent ? 0 : 1]);
    if (isAgent) runAgent(sockets[1]);
    if (!serve(sockets[0], config, printer->status, vlan)) return EXIT_FAILURE;
    checked(wait(nullptr));
  }
  // These children keep their owner alive.
  config->contextConfigDelAll();
}
