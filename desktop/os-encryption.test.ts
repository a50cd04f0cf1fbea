import { expect, test, vi } from "vitest";
import { createOsEncryption } from "./os-encryption";

/** The library where no secret service runs: unless told otherwise, it takes what there is. */
vi.mock("@napi-rs/keyring", () => ({
  AsyncEntry: class {
    getPassword = async () => null;
    setPassword = async () => undefined;
    constructor(_service: string, _name: string, options?: { linux?: { store?: string } }) {
      if (options?.linux?.store === "secret-service") throw new Error("No secret service");
    }
  },
}));

test("encrypts nothing with a key that would not outlive a restart", async () => {
  expect(await createOsEncryption("Vantor").available()).toBe(false);
});
