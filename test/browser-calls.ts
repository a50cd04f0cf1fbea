import type { App } from "./app";
import { hear, send } from "./chat-app";

/** One turn with these calls of the browser tools. Settles with the answers when it is over. */
export async function callAll(app: App, ...calls: Record<string, unknown>[]) {
  await app.page.evaluate(() => {
    window.heard = [];
  });
  const callTools = calls.map((args) => {
    const isLook = ["snapshot", "list", "context"].includes(String(args.op));
    return { callTool: isLook ? "vantor_browser" : "vantor_browser_control", with: args };
  });
  await send(app, "execute", { callTools });
  return async () => {
    await hear(app, "Completed");
    const lines = await app.page.evaluate(() =>
      window.heard.flatMap((event) => ("text" in event ? event.text.split("\n") : [])),
    );
    return lines.filter((line) => line.startsWith("{")).map((line) => JSON.parse(line));
  };
}
