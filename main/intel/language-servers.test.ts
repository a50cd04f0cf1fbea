/*
 * Checks how the set of servers behaves when one starts but never answers "initialize", using a
 * fake server program, stub callbacks and a short time limit.
 */
import { expect, onTestFinished, test } from "vitest";
import type { LspStatusEvent } from "../../common/language-services";
import { installFakeServer } from "../../test/language-servers";
import { temporaryFolder } from "../../test/temporary-folder";
import { createLanguageServers } from "./language-servers";

test("gives up a server that never gets ready, and leaves the slot to the user", async () => {
  const folder = temporaryFolder();
  const server = installFakeServer(folder, "server", { mute: ["initialize"] });
  const statuses: LspStatusEvent[] = [];
  const servers = createLanguageServers({
    loadRoots: async () => [{ id: "app", path: folder }],
    findServer: async () => ({ file: server.path, args: [], env: process.env }),
    projectInUse: () => undefined,
    focusedProjectId: () => null,
    onStatus: (event) => statuses.push(event),
    onReady: () => expect.unreachable(),
    onLost: () => undefined,
    onNotification: () => undefined,
    initTimeoutMs: 500,
  });
  onTestFinished(servers.killAll);
  // Two starts at once must share one attempt: the statuses below may hold a single error.
  await Promise.all([
    servers.start({ slot: "json", manual: true }),
    servers.start({ slot: "json", manual: false }),
  ]);
  const message = "Language server did not initialize";
  await expect.poll(() => statuses).toEqual([{ state: "error", message, slot: "json" }]);
  // An automatic start after the failure leaves the error in place, and resolves without a new
  // attempt.
  await servers.start({ slot: "json", manual: false });
  expect(servers.state("json")).toEqual({ state: "error", error: message });
  // The restart resolves before the server is ready, so the state is "starting" although this
  // server will stay silent again.
  await servers.restart("json");
  expect(servers.state("json").state).toBe("starting");
});
