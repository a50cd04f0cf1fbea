import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** The port at which a browser that was given port 0 listens; it writes it into its profile. */
export async function readDebugPort(
  profileFolder: string,
  checkAlive: () => void = () => undefined,
): Promise<string> {
  const file = join(profileFolder, "DevToolsActivePort");
  const limit = Date.now() + 30_000;
  while (Date.now() < limit) {
    const port = existsSync(file) && readFileSync(file, "utf8").split("\n")[0];
    if (port) return port;
    checkAlive();
    await new Promise((later) => setTimeout(later, 20));
  }
  throw new Error("The browser did not start");
}
