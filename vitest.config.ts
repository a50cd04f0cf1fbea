import { defineConfig } from "vitest/config";

/** The usual limits, of seconds, are soon over where other programs run. */
const PATIENT = {
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
  // The report names what passed only at the second try.
  retry: process.env.CI ? 1 : 0,
};

/** Vantor asks the user's shell for its search path. What a developer's own starts has no place here. */
const PLAIN_SHELL = { SHELL: "/bin/sh" };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{common,base,bridge,desktop,main,src,page}/**/*.test.ts"],
          ...PATIENT,
          env: PLAIN_SHELL,
        },
      },
      {
        // Each file starts windows of its own: a few at a time, so that none waits for the processor.
        test: {
          name: "window",
          include: ["test/**/*.test.ts"],
          ...PATIENT,
          env: PLAIN_SHELL,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
