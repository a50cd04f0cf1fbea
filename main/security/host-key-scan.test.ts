/*
 * Runs the host key lookup against real servers on the loopback interface: a fake SSH server, a
 * port without a listener and a server that speaks HTTP. The remaining cases cover the lock that
 * admits one lookup at a time and the check of incoming payloads.
 */
import { createServer } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { startSshServer } from "../../test/fakes/ssh-server";
import { createHostKeyLookup, parseHostKeyRequest, scanHostKey } from "./host-key-scan";

// The order of preference is ed25519, then ecdsa, then rsa, whatever order the server lists its
// keys in.
test.each([
  [["rsa", "ecdsa", "ed25519"], "ed25519", "ssh-ed25519"],
  [["rsa", "ecdsa"], "ecdsa", "ecdsa-sha2-nistp256"],
  [["rsa"], "rsa", "ssh-rsa"],
])("reads the best key of a server that has %s", async (types, best, keyType) => {
  const { port, publicKey, fingerprint, log } = await startSshServer(types);
  expect(await scanHostKey({ host: "127.0.0.1", port })).toEqual({
    ok: true,
    keyType,
    hostKey: publicKey(best),
    fingerprint: fingerprint(best),
  });
  expect(log()).not.toMatch(/vantor-host-key-check/);
});

/** No program gets this port by chance. */
const nobody = { host: "127.0.0.1", port: 1 };

test("says when nobody listens, and when it is no SSH server", async () => {
  expect(await scanHostKey(nobody)).toEqual({
    ok: false,
    message: "127.0.0.1 refused the connection on port 1. Check the port and that SSH is running.",
  });

  const server = createServer((socket) =>
    socket.end("HTTP/1.1 400 Bad Request\r\n\r\n".repeat(99)),
  );
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const address = server.address();
  const other = typeof address === "object" && address ? address.port : 0;
  expect((await scanHostKey({ host: "127.0.0.1", port: other })).ok).toBe(false);
});

test("looks up one server at a time", async () => {
  const lookUp = createHostKeyLookup();
  // Not awaited on purpose: the next call must arrive while this one is still running.
  const first = lookUp(nobody);
  expect(await lookUp(nobody)).toMatchObject({ message: /already running/ });
  expect(await first).toMatchObject({ message: /refused the connection/ });
  expect(await lookUp(undefined)).toMatchObject({ message: /^Enter a valid hostname/ });
  // The lock has to be free again after a failed lookup and after a rejected payload, so this call
  // reaches the network and is refused there.
  expect(await lookUp(nobody)).toMatchObject({ message: /refused/ });
});

// 65536 is one above the highest port. A port given as text, an IPv6 host and an unexpected extra
// field are turned down too.
test.each([
  [{ host: "a.b-c.d", port: 22 }, true],
  [{ host: "a..b", port: 22 }, false],
  [{ host: "-oProxyCommand=x", port: 22 }, false],
  [{ host: "::1", port: 22 }, false],
  [{ host: "a", port: 65536 }, false],
  [{ host: "a", port: "22" }, false],
  [{ host: "a", port: 22, user: "x" }, false],
])("takes %j: %s", (payload, isAccepted) => {
  expect(parseHostKeyRequest(payload) !== undefined).toBe(isAccepted);
});
