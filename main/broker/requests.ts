/*
 * Answers the requests to list, save and delete broker connections. What the handlers show or
 * check against is gathered anew for each request, so a project that was hidden or a secret that
 * was added meanwhile counts at once. Listing and deleting need only the visible projects, while
 * saving also needs the profiles and names that a connection may refer to.
 */
import {
  CONNECTIONS_DELETE_CHANNEL,
  CONNECTIONS_LIST_CHANNEL,
  CONNECTIONS_SAVE_CHANNEL,
} from "../../bridge/channels";
import { handle, ignored } from "../core/requests";
import { sshKeyNamesByProject } from "../security/ssh-keys";
import type { Services } from "../services";
import {
  type ConnectionSurroundings,
  deleteConnection,
  saveConnection,
} from "./connection-editing";
import { parseConnectionDelete, parseConnectionSave } from "./connection-request";

/** Registers every request channel of this subsystem. */
export function registerBrokerRequests(services: Services): void {
  const { connections, requireKeyring } = services;

  handle(CONNECTIONS_LIST_CHANNEL, ignored, async () => {
    const visible = await visibleProjectIds(services);
    const records = await connections.load();
    // Looked at after both loads, so a keyring that was locked during them still gives an empty
    // list.
    if (!requireKeyring().isUnlocked()) return [];
    // A connection without a project is listed whichever projects are visible.
    return records.filter(({ projectId }) => projectId === null || visible.includes(projectId));
  });
  handle(CONNECTIONS_SAVE_CHANNEL, parseConnectionSave, async (save) =>
    saveConnection(connections, requireKeyring(), save, await surroundings(services)),
  );
  handle(CONNECTIONS_DELETE_CHANNEL, parseConnectionDelete, async (connection) =>
    deleteConnection(connections, connection, await visibleProjectIds(services)),
  );
}

async function visibleProjectIds({ projectRoots }: Services): Promise<string[]> {
  return (await projectRoots.loadProjects()).filter(({ visible }) => visible).map(({ id }) => id);
}

async function surroundings(services: Services): Promise<ConnectionSurroundings> {
  const keyring = services.requireKeyring();
  const projectIds = await visibleProjectIds(services);
  const { profiles } = await services.terminalProfiles();
  const secrets = await keyring.list();
  // A global secret counts for each project: with one global and one of project A, A gets two
  // names and B gets one.
  const namesFor = (projectId: string) =>
    secrets
      .filter((secret) => secret.scope === "global" || secret.projectId === projectId)
      .map(({ name }) => name);
  return {
    projectIds,
    profileIds: profiles
      .filter(({ id, enabled, agentPolicy }) => enabled && agentPolicy !== "block" && id !== "")
      .map(({ id }) => id),
    secretNames: new Map(projectIds.map((id) => [id, namesFor(id)])),
    sshKeyNames: await sshKeyNamesByProject(keyring, secrets, projectIds),
  };
}
