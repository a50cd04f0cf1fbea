import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished, vi } from "vitest";

/** One request as it came. */
export interface ApiRequest {
  url: string;
  key: string | undefined;
  // biome-ignore lint/suspicious/noExplicitAny: a test looks at whatever it wants to know.
  body: any;
}

export interface ApiAnswer {
  status?: number;
  body: unknown;
}

/**
 * Stands in for the service that the Claude API provider asks. An answer that never comes is a
 * service that hangs.
 */
export async function startAnthropicApi(
  answer: (request: ApiRequest) => ApiAnswer | Promise<ApiAnswer>,
) {
  const requests: ApiRequest[] = [];
  const server = createServer(async (incoming, response) => {
    let text = "";
    for await (const piece of incoming.setEncoding("utf8")) text += piece;
    const key = incoming.headers["x-api-key"]?.toString();
    const request = { url: incoming.url ?? "", key, body: text && JSON.parse(text) };
    requests.push(request);
    const { status = 200, body } = await answer(request);
    response.writeHead(status).end(typeof body === "string" ? body : JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubEnv("VANTOR_ANTHROPIC_ADDRESS", address);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.closeAllConnections();
    server.close();
  });
  return { address, requests };
}
