import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { endProcessGroup, processEnd, spawnInGroup } from "../../../base/process-group";
import { parseUrl } from "../../../common/url";

const SIGN_IN_HOSTS = ["claude.ai", "claude.com", "console.anthropic.com", "platform.claude.com"];

const LOOK_MS = 200;

/** Stands in for a browser and only notes the address. */
const BROWSER = `#!/bin/sh
printf %s "$1" > "$0.new" && mv "$0.new" "$0.page"
`;

interface LoginInput {
  /** The command line, and the environment in which it runs. */
  file: string;
  env: Record<string, string>;
  /** For the stand-in of the browser. */
  folder: string;
  openExternal(url: string): void;
}

/**
 * Signs in by way of the browser. The page that the command opens by itself leads back to it; the one
 * that it prints ends with a code to type in. A browser that it started would end with it, so that
 * Vantor opens the page. On Windows the system does.
 */
export function openLoginProcess({ file, env, folder, openExternal }: LoginInput) {
  // An earlier attempt that is just ending may still note its own.
  const browser = join(folder, randomUUID());
  const page = `${browser}.page`;
  try {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true });
    writeFileSync(browser, BROWSER, { mode: 0o700 });
  } catch {
    return { stop: () => undefined, ended: Promise.resolve() };
  }
  const own = process.platform === "win32" ? {} : { BROWSER: browser };
  const child = spawnInGroup(file, ["auth", "login"], { env: { ...env, ...own }, stdio: "ignore" });

  const look = setInterval(() => {
    if (!existsSync(page)) return;
    clearInterval(look);
    const address = parseUrl(readFileSync(page, "utf8"));
    const isSignIn = address?.protocol === "https:" && SIGN_IN_HOSTS.includes(address.hostname);
    if (isSignIn) openExternal(address.href);
  }, LOOK_MS).unref();

  function stop() {
    clearInterval(look);
    endProcessGroup(child);
  }
  return { stop, ended: processEnd(child).then(stop, stop) };
}
