import { expect, test } from "vitest";
import { withSecrets } from "./with-secrets";

function keyringWith(values: Record<string, string>) {
  const lent: Buffer[] = [];
  return {
    lent,
    copySecretForOperation({ name }: { name: string }) {
      const value = values[name];
      if (value === undefined) return undefined;
      const copy = Buffer.from(value);
      lent.push(copy);
      return copy;
    },
  };
}

const isWiped = (secret: Buffer) => secret.every((byte) => byte === 0);

test("wipes what it lends: at once, after the work, and when that fails", async () => {
  const keyring = keyringWith({ user: "ada", password: "hunter2" });
  const names = ["user", "password"];
  expect(withSecrets(keyring, names, null, (user, password) => `${user}:${password}`)).toBe(
    "ada:hunter2",
  );
  expect(keyring.lent.every(isWiped)).toBe(true);

  const later = withSecrets(keyring, names, null, async (user) => {
    await Promise.resolve();
    return user.toString();
  });
  // The earlier copies are zeros already; the two new ones must still be readable, since the work
  // has stopped at its await.
  expect(keyring.lent.every(isWiped)).toBe(false);
  expect(await later).toBe("ada");
  expect(keyring.lent.every(isWiped)).toBe(true);

  const fail = () => {
    throw new Error("refused");
  };
  expect(() => withSecrets(keyring, names, null, fail)).toThrow("refused");
  expect(keyring.lent.every(isWiped)).toBe(true);
});

test("runs nothing when a secret is missing", () => {
  const keyring = keyringWith({ user: "ada" });
  expect(withSecrets(keyring, ["user", "password"], null, () => "ran")).toBeUndefined();
  // The one copy that was found has to be wiped too, although nothing ran with it.
  expect(keyring.lent.every(isWiped)).toBe(true);
});
