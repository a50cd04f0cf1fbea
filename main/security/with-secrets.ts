import type { Keyring } from "./keyring";
import { wipeBytes } from "./vault-file";

/**
 * Lends secrets to one operation: copies that are wiped when it is done, also when that takes a
 * while. A project's own secret goes before a global one of its name. Nothing is run, and nothing
 * answered, when one of them is missing or the keyring is locked.
 */
export function withSecrets<T>(
  { copySecretForOperation }: Pick<Keyring, "copySecretForOperation">,
  names: readonly string[],
  projectId: string | null,
  use: (...secrets: Buffer[]) => T,
): T | undefined {
  const copies = names.map((name) =>
    copySecretForOperation(
      projectId === null
        ? { name, scope: "global" }
        : { name, scope: "project", projectId, allowGlobalFallback: true },
    ),
  );
  const secrets = copies.filter((copy) => copy !== undefined);
  const wipe = () => secrets.forEach(wipeBytes);
  let isWaitedFor = false;
  try {
    if (secrets.length < names.length) return undefined;
    const result = use(...secrets);
    if (!(result instanceof Promise)) return result;
    isWaitedFor = true;
    return result.finally(wipe) as T;
  } finally {
    if (!isWaitedFor) wipe();
  }
}
