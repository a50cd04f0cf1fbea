import { once } from "node:events";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { onTestFinished } from "vitest";
import { testCertificate, testKey, trustTestCertificate } from "./mcp-tls";

interface HostedRequest {
  line: string;
  authorization: string | undefined;
  body: string;
}

/**
 * The hosted memory service on this machine, for the running test. It answers with the status that
 * it is told to.
 */
export async function startHostedMemory(statusFor: (request: HostedRequest) => number = () => 200) {
  trustTestCertificate();
  const requests: HostedRequest[] = [];
  const server = createServer({ cert: testCertificate, key: testKey }, async (incoming, answer) => {
    const request = {
      line: `${incoming.method} ${incoming.url}`,
      authorization: incoming.headers.authorization,
      body: await text(incoming),
    };
    requests.push(request);
    answer.writeHead(statusFor(request), { location: "/elsewhere" }).end();
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  return { origin: `https://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}

/** An open keyring with this one global item, or a locked one. */
export function keyringWith(value: string | undefined, name = "memory_key") {
  const copies: Buffer[] = [];
  return {
    copies,
    isUnlocked: () => value !== undefined,
    copySecretForOperation(request: { name: string }) {
      if (value === undefined || request.name !== name) return undefined;
      const copy = Buffer.from(value);
      copies.push(copy);
      return copy;
    },
  };
}
