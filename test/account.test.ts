/*
 * Takes the whole application through sign-in, restart, refresh, an expired session and sign-out,
 * against a fake account service and a secret service. Both starts share one home and one
 * environment, so the second can only be signed in by what the first one stored. Along the way the
 * test compares the rule for `git.push`, and at the end it searches processes, output and files
 * for the service's secrets.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import type {} from "../page/start/page";
import { startApp } from "./app";
import { startAccountService } from "./fakes/account-service";
import { startSecretService } from "./secret-service";
import { temporaryFolder } from "./temporary-folder";

/** A desktop whose browser goes wherever it is led. */
function createBrowser(home: string): string {
  const folder = join(home, "bin");
  mkdirSync(folder);
  // The script fetches the address it is given, and `fetch` follows redirects by itself, so the
  // sign-in completes without a person. Its first line names the Node that runs the test, so it
  // needs none on the `PATH`.
  const program = `#!${process.execPath}\nfetch(process.argv[2]).then((answer) => answer.text());\n`;
  writeFileSync(join(folder, "xdg-open"), program);
  chmodSync(join(folder, "xdg-open"), 0o755);
  return folder;
}

async function openAccountPage(page: Page) {
  await page.click("#title-settings");
  await page.click("[data-settings=account]");
}

test("an account signs in once, brings its organisation's rules, and leaves no token behind", async () => {
  const home = temporaryFolder();
  const service = await startAccountService();
  onTestFinished(service.stop);
  service.state.policy = {
    id: "p1",
    version: 1,
    rules: [{ action_id: "git.push", decision: "BLOCK" }],
  };
  const env = {
    ...(await startSecretService(home)),
    PATH: [createBrowser(home), process.env.PATH].join(delimiter),
    VANTOR_ACCOUNT_BASE_URL: service.origin,
  };
  const start = async () => {
    const app = await startApp({ home, env });
    onTestFinished(app.stop);
    await openAccountPage(app.page);
    return app;
  };
  const pushRule = (page: Page) =>
    page.evaluate(async () => {
      const { domains } = await vantor.security.policy();
      const rules = domains.flatMap((domain) => domain.rules);
      return rules.find(({ actionId }) => actionId === "git.push")?.effective;
    });

  const first = await start();
  await first.page.waitForSelector("#account-status:text-is('Signed out')");
  const usualRule = await pushRule(first.page);
  // Were the push blocked from the outset, the later checks for "block" would prove nothing.
  expect(usualRule).not.toBe("block");
  await first.page.click("text=Sign in with Vantor");
  await first.page.waitForSelector("#account-status:text-is('Signed in')");
  await first.stop();

  const { page, output, stop } = await start();
  await page.waitForSelector("#account-status:text-is('Signed in')");
  await page.waitForSelector("#account-organization:text-is('Example Works')");
  await page.waitForSelector("#status-message:text('Ada Example')");
  expect(await pushRule(page)).toBe("block");

  // Else the next one could join the refresh that the start began.
  await page.click("text=Refresh Team");
  await page.waitForSelector("text=Team state refreshed.");
  service.endRefreshTokens();
  await page.click("text=Refresh Team");
  await page.waitForSelector("#account-status:text-is('Session expired')");
  // An expired session doesn't lift the organisation's rule. Only after the sign-out below is the
  // usual rule back.
  expect(await pushRule(page)).toBe("block");
  await page.click("[data-settings=memory]");
  await page.click("text=Authenticate");
  await page.waitForSelector("#account-query:enabled");
  await page.click("[data-settings=account]");
  await page.waitForSelector("#account-status:text-is('Signed in')");

  // Listed while the account is signed in, with arguments and environments at full width. Such a
  // list can outgrow the default buffer, at which `execFileSync` would throw.
  const processes = execFileSync("ps", ["axeww"], { maxBuffer: Number.POSITIVE_INFINITY });
  const files = filesIn(home);
  await page.click("#account-sign-out");
  await page.click("dialog[open] button:text-is('Sign out')");
  await page.waitForSelector("#account-status:text-is('Signed out')");
  expect(await pushRule(page)).toBe(usualRule);
  await stop();
  // The files are read before the sign-out and again after the stop, since either may remove or
  // write some.
  const readable = Buffer.concat([processes, Buffer.from(output()), ...files, ...filesIn(home)]);
  // With an empty list the loop would pass without having searched for anything.
  expect(service.secrets.length).toBeGreaterThan(6);
  for (const secret of service.secrets) {
    // The browser keeps much of its own data with two bytes a character.
    expect(readable.includes(secret) || readable.includes(secret, 0, "utf16le")).toBe(false);
  }
});

function filesIn(folder: string): Buffer[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name)));
}
