import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";

interface FakeServerOptions {
  /** Methods that it never reacts to. */
  mute?: string[];
  initializeError?: string;
  /** Ends by force alone. */
  stubborn?: boolean;
}

/** Installs the scripted language server in a folder. Answers what it has received so far. */
export function installFakeServer(folder: string, name: string, options: FakeServerOptions = {}) {
  const script = resolve(import.meta.dirname, "fakes/language-server.mjs");
  const path = join(folder, name);
  const log = join(folder, `${name}.log`);
  const argument = JSON.stringify({ ...options, log });
  mkdirSync(folder, { recursive: true });
  const program = `import(${JSON.stringify(script)}).then(({ serve }) => serve(${argument}));`;
  writeFileSync(path, `#!${process.execPath}\n${program}\n`);
  chmodSync(path, 0o755);
  return {
    path,
    received(): { method?: string; params?: Record<string, unknown> }[] {
      if (!existsSync(log)) return [];
      const lines = readFileSync(log, "utf8").split("\n").filter(Boolean);
      return lines.map((line) => JSON.parse(line));
    },
  };
}
