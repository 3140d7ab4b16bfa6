// A configuration in another process: one process configures, and an agent holds a copy and prints
// what its listeners hear. The first is restarted, and the agent hears only what differs.

#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <map>

#include "IgmpSnoopingConfig.h"
#include "attrlog/Connection.h"

using namespace Bridging::IgmpSnooping;
using Mox::Connection;
using Mox::Ptr;

namespace {

// A template, so that the wider results of `send` and `read` pass through as they are. A negative
// result ends the process.
template <class Result>
Result checked(Result result) {
  if (result >= 0) return result;
  std::perror("replication");
  std::exit(EXIT_FAILURE);
}

// The process that configures.

void sendAll(Connection& connection, int socket) {
  // `send` may take only a part, so just that part is dropped and the rest is asked for again.
  // `MSG_NOSIGNAL` turns a lost peer into an error that `checked` reports, not a signal that kills
  // the process.
  for (auto bytes = connection.output(); !bytes.empty(); bytes = connection.output()) {
    connection.outputDel(checked(send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL)));
  }
}

// The first run ends with VLANs 10 and 20 and a limit of 150. The second publishes 10 and 30 and a
// limit of 200, so 20 goes, 30 comes and the limit changes, while robustness stays 3.
void configure(int socket, bool isRestarted) {
  auto const config = configFactory("snooping");
  config->robustnessIs(3);
  config->vlanConfigIs(10)->maxGroupsIs(isRestarted ? 200 : 100);
  config->vlanConfigIs(isRestarted ? 30 : 20);

  // The counterpart of `Writers::peer` in `AgentConnection`: both ends name the same single
  // writer.
  auto const connection = Mox::make<Connection>("agent", Connection::Writers::thisEnd);
  connection->publish(config);
  sendAll(*connection, socket);

  // A change after `publish` needs no second call, only its output sent.
  config->vlanConfigIs(10)->maxGroupsIs(isRestarted ? 250 : 150);
  sendAll(*connection, socket);
}

// The agent.

class VlanPrinter : public VlanConfig::Notifiee {
 public:
  explicit VlanPrinter(Ptr<VlanConfig> const& vlan) : vlan_(vlan.ptr()) {
    notifierIs(vlan);
    isRegisteredNotifieeIs(true);
  }
  void onMaxGroups() override {
    std::cout << "  VLAN " << vlan_->vlanId() << " allows " << vlan_->maxGroups() << " groups\n";
  }

 private:
  VlanConfig const* const vlan_;
};

class ConfigPrinter : public Config::Notifiee {
 public:
  explicit ConfigPrinter(Ptr<Config> const& config) : config_(config.ptr()) {
    notifierIs(config);
    isRegisteredNotifieeIs(true);
  }
  void onRobustness() override { std::cout << "  robustness is " << config_->robustness() << '\n'; }
  void onVlanConfig(Bridging::VlanId id) override {
    auto const vlan = config_->vlanConfig(id);
    std::cout << "  VLAN " << id << (vlan ? " has come\n" : " has gone\n");
    // The old listener points at the old object, so a VLAN that comes gets a new one. One that
    // goes leaves a null entry.
    vlans_[id] = vlan ? Mox::make<VlanPrinter>(vlan) : nullptr;
  }

 private:
  Config const* const config_;
  std::map<Bridging::VlanId, Ptr<VlanPrinter>> vlans_;
};

class AgentConnection : public Connection {
 public:
  AgentConnection() : Connection("configurator", Writers::peer) {}
  void onSynced(Ptr<Mox::Entity> const&) override { std::cout << "  the copy is complete\n"; }
};

/** Returns when the peer has gone. */
void follow(int socket, Ptr<Config> const& replica) {
  // The connection is new for each run, but the replica stays, so there is something to compare
  // with.
  auto const connection = Mox::make<AgentConnection>();
  connection->follow(replica);
  std::array<std::byte, 4096> buffer;
  // Zero means the end of the stream. A read may stop anywhere in the data, so `receive` gets
  // pieces of any size.
  while (size_t const size = checked(read(socket, buffer.data(), buffer.size()))) {
    connection->receive({buffer.data(), size});
  }
}

}  // namespace

int main() {
  auto const replica = configFactory("snooping");
  auto const printer = Mox::make<ConfigPrinter>(replica);

  for (bool const isRestarted : {false, true}) {
    // `endl` empties the buffer before `fork`, or a child that exits through `checked` could print
    // the text again.
    std::cout << "The configurator " << (isRestarted ? "is restarted" : "starts") << std::endl;
    int sockets[2];
    checked(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets));
    if (checked(fork()) == 0) {
      configure(sockets[0], isRestarted);
      _exit(EXIT_SUCCESS);
    }
    // Without this, the agent would itself hold the writing end open, and `follow` would never see
    // the end of the stream.
    close(sockets[0]);
    follow(sockets[1], replica);
    close(sockets[1]);
    checked(wait(nullptr));
  }
}
