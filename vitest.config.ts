import { defineConfig } from "vitest/config";

/** A second, as is usual, is soon over where other programs run. */
const PATIENT = { poll: { timeout: 30_000 } };

/** Vantor asks the user's shell for its search path. What a developer's own starts has no place here. */
const PLAIN_SHELL = { SHELL: "/bin/sh" };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{common,base,bridge,desktop,main,src,page}/**/*.test.ts"],
          // Tests on random or very long texts take their time where other programs run.
          testTimeout: 60_000,
          expect: PATIENT,
          env: PLAIN_SHELL,
        },
      },
      {
        // Each file starts windows of its own: a few at a time, so that none waits for the processor.
        test: {
          name: "window",
          include: ["test/**/*.test.ts"],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: PATIENT,
          env: PLAIN_SHELL,
          maxWorkers: 4,
          // The report names what passed only at the second try.
          retry: process.env.CI ? 1 : 0,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
