/*
 * Connects the keyring's request channels to the keyring, the idle lock and the file dialogs. Most
 * handlers pass the payload on unread, because the keyring checks it itself; import and dependents
 * parse theirs first, since they need the result before the keyring is asked. Creating and
 * unlocking also restart the idle time and broadcast the new status. Deleting and moving a single
 * secret go through guards that are given the loaded connections. Files are chosen in a dialog
 * opened here, so the page supplies no path.
 */
import { readFile, stat } from "node:fs/promises";
import {
  KEYRING_ACTIVITY_CHANNEL,
  KEYRING_ATTACH_SSH_KEY_CHANNEL,
  KEYRING_BATCH_CHANNEL,
  KEYRING_COPY_CHANNEL,
  KEYRING_CREATE_CHANNEL,
  KEYRING_DELETE_CHANNEL,
  KEYRING_DEPENDENTS_CHANNEL,
  KEYRING_IMPORT_CHANNEL,
  KEYRING_LIST_CHANNEL,
  KEYRING_LOCK_CHANNEL,
  KEYRING_MOVE_CHANNEL,
  KEYRING_PUT_CHANNEL,
  KEYRING_SAVE_ATTACHED_CHANNEL,
  KEYRING_STATE_EVENT_CHANNEL,
  KEYRING_STATUS_CHANNEL,
  KEYRING_UNLOCK_CHANNEL,
  KEYRING_UPDATE_METADATA_CHANNEL,
} from "../../bridge/channels";
import type { KeyringStatus } from "../../common/keyring";
import { handle, handleNotice, ignored, passOn } from "../core/requests";
import type { Services } from "../services";
import {
  isMcpCredentialChunkName,
  MAX_ENV_LENGTH,
  parseIdentity,
  parseImportTarget,
} from "./keyring-payloads";
import { guardedDelete, guardedMove, secretDependents } from "./secret-dependents";
import { attachSshPrivateKey, saveAttachedSshKey } from "./ssh-keys";

/**
 * None of these waits in the global queue: a lock must take effect at once, and the keyring puts
 * its own changes in order.
 */
export function registerKeyringRequests(services: Services): void {
  const { broadcast, desktop, idleLock, requireKeyring, sshKeyStaging } = services;
  const loadConnections = () => services.loadConnections();

  // If the create or unlock fails, the await throws and neither the idle time nor the listeners
  // are touched. The idle lock sets its timer just while the keyring is unlocked, so it has to be
  // told after the unlock and not before.
  async function announced(answer: Promise<KeyringStatus>): Promise<KeyringStatus> {
    const status = await answer;
    idleLock.noteActivity();
    broadcast(KEYRING_STATE_EVENT_CHANNEL, status);
    return status;
  }

  handle(KEYRING_STATUS_CHANNEL, ignored, () => requireKeyring().status());
  handle(KEYRING_CREATE_CHANNEL, passOn, (payload) => announced(requireKeyring().create(payload)));
  handle(KEYRING_UNLOCK_CHANNEL, passOn, (payload) => announced(requireKeyring().unlock(payload)));
  handle(KEYRING_LOCK_CHANNEL, ignored, () => services.lockKeyring());
  handleNotice(KEYRING_ACTIVITY_CHANNEL, () => idleLock.noteActivity());

  handle(KEYRING_LIST_CHANNEL, passOn, async (payload) => {
    const entries = await requireKeyring().list(payload);
    // Hides the credential pieces from the page. The dependents handler below works on the
    // unfiltered list.
    return entries.filter(({ name }) => !isMcpCredentialChunkName(name));
  });
  handle(KEYRING_PUT_CHANNEL, passOn, (payload) => requireKeyring().put(payload));
  handle(KEYRING_UPDATE_METADATA_CHANNEL, passOn, (payload) =>
    requireKeyring().updateMetadata(payload),
  );
  handle(KEYRING_COPY_CHANNEL, passOn, (payload) => requireKeyring().copy(payload));
  handle(KEYRING_BATCH_CHANNEL, passOn, (payload) => requireKeyring().batch(payload));
  // The list is asked for without a payload, so it spans the global scope and all projects.
  handle(KEYRING_DEPENDENTS_CHANNEL, parseIdentity, async (secret) =>
    secretDependents(await loadConnections(), await requireKeyring().list(), secret),
  );
  handle(KEYRING_DELETE_CHANNEL, passOn, async (payload) =>
    guardedDelete(requireKeyring(), await loadConnections(), payload),
  );
  handle(KEYRING_MOVE_CHANNEL, passOn, async (payload) =>
    guardedMove(requireKeyring(), await loadConnections(), payload),
  );

  handle(KEYRING_IMPORT_CHANNEL, parseImportTarget, async (target, { window }) => {
    const [path] = await desktop.openFile({
      title: "Import .env",
      filters: [{ name: "Environment", extensions: ["env"] }],
      parent: window,
    });
    // A dialog that was cancelled gives an empty list, so path is undefined and the file system is
    // not touched.
    if (path === undefined) return { imported: 0, skipped: 0, cancelled: true };
    // The keyring is fetched after the dialog has closed. If it was locked in the meantime,
    // importEnv refuses.
    const result = await requireKeyring().importEnv({ ...target, text: await readEnv(path) });
    return { ...result, cancelled: false };
  });

  // The dialog is handed over as a function, so attachSshPrivateKey decides whether and when it
  // opens.
  handle(KEYRING_ATTACH_SSH_KEY_CHANNEL, ignored, (_payload, { window }) =>
    attachSshPrivateKey(requireKeyring(), sshKeyStaging, () =>
      desktop.openFile({
        title: "Import SSH private key",
        showHidden: true,
        // Most private keys have no extension.
        filters: [
          { name: "All files", extensions: ["*"] },
          { name: "PEM or key files", extensions: ["pem", "key"] },
        ],
        parent: window,
      }),
    ),
  );
  handle(KEYRING_SAVE_ATTACHED_CHANNEL, passOn, (payload) =>
    saveAttachedSshKey(requireKeyring(), sshKeyStaging, payload),
  );
}

/**
 * The size is looked at first, so that a huge file is not loaded into memory: the limit is 4 x
 * 1,000,000 bytes. The exact limit in characters is applied later by parseImport.
 */
async function readEnv(path: string): Promise<string> {
  // No text of the allowed length has more bytes.
  if ((await stat(path)).size > 4 * MAX_ENV_LENGTH) throw new Error("Rejected keyring request");
  // Decoding as UTF-8 does not fail on malformed bytes; it puts replacement characters in their
  // place.
  return readFile(path, "utf8");
}
