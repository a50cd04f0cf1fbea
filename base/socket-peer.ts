import type { Socket } from "node:net";

/** The program at the other end of a connection. */
export interface Peer {
  /** It runs as this process's own user. */
  isOwnUser: boolean;
  /** Only Linux tells it. */
  processId?: number | undefined;
}

export type PeerCheck = (connection: Socket) => boolean;

/** Linux: the option of a socket that tells its peer's process, user and group, four bytes each. */
const SOL_SOCKET = 1;
const SO_PEERCRED = 17;
const CREDENTIALS_BYTES = 12;
const USER_OFFSET = 4;

/** True for programs of this process's own user. Fails where the system can't be asked. */
export async function createPeerCheck(): Promise<PeerCheck> {
  const look = await createPeerLook();
  return (connection) => look(connection).isOwnUser;
}

/** Fails where the system can't be asked. */
export async function createPeerLook(): Promise<(connection: Socket) => Peer> {
  // Windows lets nobody but the owner and administrators write to a pipe that was made without
  // further rights, and a connection that can't write gets no answer.
  if (process.platform === "win32") return () => ({ isOwnUser: true });

  const { default: koffi } = await import("koffi");
  const system = koffi.load(null);
  const ownUser = process.getuid?.() ?? -1;
  const peerOf = process.platform === "linux" ? linuxReader() : bsdReader();

  function linuxReader() {
    const getsockopt = system.func(
      "int getsockopt(int, int, int, _Out_ uint8_t *, _Inout_ uint32_t *)",
    );
    return (descriptor: number) => {
      const credentials = Buffer.alloc(CREDENTIALS_BYTES);
      const size = [CREDENTIALS_BYTES];
      const failed = getsockopt(descriptor, SOL_SOCKET, SO_PEERCRED, credentials, size) !== 0;
      if (failed) return undefined;
      return { processId: credentials.readUInt32LE(), user: credentials.readUInt32LE(USER_OFFSET) };
    };
  }
  function bsdReader() {
    const getpeereid = system.func("int getpeereid(int, _Out_ uint32_t *, _Out_ uint32_t *)");
    return (descriptor: number) => {
      const user = [0];
      return getpeereid(descriptor, user, [0]) === 0 ? { user: user[0] } : undefined;
    };
  }

  return (connection) => {
    const descriptor = descriptorOf(connection);
    const { user, ...peer } = (descriptor !== undefined && peerOf(descriptor)) || {};
    return { ...peer, isOwnUser: user === ownUser };
  };
}

/** Node has no public way to it. */
function descriptorOf(connection: Socket): number | undefined {
  const { _handle: handle } = connection as Socket & { _handle?: { fd?: number } | null };
  return handle?.fd !== undefined && handle.fd >= 0 ? handle.fd : undefined;
}
