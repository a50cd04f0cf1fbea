/*
 * Builds the broker's part of the services and hooks it into the agent host and the status strip.
 * The connection store exists at once, but the broker is made on first demand, since it needs
 * services that `later` supplies. Opening is what creates it through the hooks; asking for its
 * address or footprint does not.
 */
import { join } from "node:path";
import type { ConnectionRecord } from "../../common/connections";
import { type Lazy, lazy } from "../../common/lazy";
import { sshCommandDecision } from "../security/ssh-command-policy";
import type { ReadyServices, Services } from "../services";
import { type Broker, createBroker } from "./broker";
import { type BrokerConnectionStore, createBrokerConnectionStore } from "./connection-store";

export interface BrokerServices {
  connections: BrokerConnectionStore;
  loadConnections(): Promise<ConnectionRecord[]>;
  /** Its socket opens with the first turn that may execute. */
  requireBroker: Lazy<Broker>;
}

const NOT_STARTED = { listening: false, attachFailed: false, active: false };

export function createBrokerServices(
  { agentHostParts, statusStripSources, userDataRoot }: ReadyServices,
  later: () => Services,
): BrokerServices {
  const connections = createBrokerConnectionStore(userDataRoot);

  // `later` is called inside the function, not while the services are still being put together.
  const requireBroker = lazy(() => {
    const { approvals, projectRoots, requireKeyring, requireSecurity, turnGrants } = later();
    const { decision } = requireSecurity();
    return createBroker({
      userDataRoot,
      turnGrants,
      approvals,
      decision,
      helperScript: join(import.meta.dirname, "helper.program.mjs"),
      keyring: requireKeyring,
      loadConnections: connections.load,
      listProjects: projectRoots.listProjects,
      // Profiles and the decision are fetched on each call, so a changed setting applies to the
      // next command.
      async sshPolicy(profileId) {
        const [{ profiles }, shell] = await Promise.all([
          later().terminalProfiles(),
          decision("shell.restart"),
        ]);
        return sshCommandDecision(profileId, profiles, shell);
      },
    });
  });

  agentHostParts.openBroker = () => requireBroker().open();
  // `existing` keeps a mere question from creating the broker; without one the answer is null.
  agentHostParts.brokerTool = () => requireBroker.existing()?.address() ?? null;
  statusStripSources.broker = () => requireBroker.existing()?.footprint() ?? NOT_STARTED;

  return { connections, loadConnections: connections.load, requireBroker };
}
