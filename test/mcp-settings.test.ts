/*
 * Goes through the MCP settings in the whole running app, once with a server program that is added
 * by hand and once with a service that needs a browser sign-in. A shared helper prepares the home
 * folder, puts a replacement for the browser on the search path, starts the app and opens the
 * settings page with a fresh keyring. The tests then work through the page and read the stored
 * connections back through the app's own interface.
 */
import { chmod, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { hear, openChat, prepareHome, send } from "./chat-app";
import { startMcpService } from "./fakes/mcp-service";
import { stdioServer } from "./fakes/mcp-stdio";
import { testCertificate } from "./fakes/mcp-tls";

/** Agrees to everything, as the browser of a user who is signed in already. */
const BROWSER = `#!${process.execPath}
fetch(process.argv[2]);
`;

/** The whole of Vantor on the settings page of outside servers, with an open keyring. */
async function openMcpSettings() {
  const settings = { defaultProvider: "openai-chatgpt" };
  const { home } = await prepareHome({ isAllowed: true, settings });
  const [bin, certificate] = [join(home, "bin"), join(home, "authority.pem")];
  await mkdir(bin);
  // On Linux, links are opened with `xdg-open`. The script gets the address as its argument, and
  // as `fetch` follows redirects, one call runs through the whole sign-in. It needs the executable
  // bit to be started as a program.
  await writeFile(join(bin, "xdg-open"), BROWSER);
  await chmod(join(bin, "xdg-open"), 0o755);
  await writeFile(certificate, testCertificate);
  // The folder comes first on the path, so that the script wins over an installed `xdg-open`. Node
  // reads the extra certificate when a process starts, so it has to be in the environment
  // beforehand.
  const env = { PATH: `${bin}:${process.env.PATH}`, NODE_EXTRA_CA_CERTS: certificate };
  const { app } = await openChat({ home, env });
  await app.page.evaluate(() => vantor.keyring.create({ passphrase: "open sesame" }));
  await app.page.click("#title-settings");
  await app.page.click("[data-settings=mcp]");
  return { app, page: app.page, connections: () => app.page.evaluate(() => vantor.mcp.list()) };
}

test("a program that was added by hand shows its tools after a turn, and the user decides on each", async () => {
  const { app, page, connections } = await openMcpSettings();
  await page.click("text=Advanced — Add Custom MCP");
  const [program = "", ...args] = stdioServer();
  await page.fill("#mcp-name", "Workshop");
  await page.fill("#mcp-command", program);
  await page.fill("#mcp-arguments", args.join("\n"));
  // The project field is filled some time after the page has opened. The form is not submitted
  // until it has a value.
  await expect.poll(() => page.inputValue("#mcp-project")).not.toBe("");
  await page.click("#mcp-save");
  await page.waitForSelector("text=Workshop · stdio · app · saved enabled · no token");

  // Saving alone doesn't show what the program offers. The turn does, and the list of eight tools
  // is there after it.
  await send(app, "execute", { say: "Done" });
  await hear(app, "Completed");
  await page.click("text=Tool permissions · 8 tools");
  await page.uncheck("[aria-label='Enable flood']");
  await page.waitForSelector("text=Effective: off, not offered to the agent");
  const classify = (tool: string, choice: string) =>
    page.selectOption(`[aria-label='Classification for ${tool}']`, choice);
  // Classifying as reading needs a confirmation, while the stricter choice for "hang" further down
  // takes effect without one.
  await classify("echo", "mcp.read");
  await page.click("text='Classify as Read'");
  await page.waitForSelector("text=Read, set by you, until");
  await classify("hang", "mcp.delete");
  await page.waitForSelector("text=1 Disabled");
  // The page may show a change before the stored state can be read, so this is polled. Two actions
  // come without the user's doing: "where" is unknown, and "delete_all" counts as deleting.
  await expect.poll(connections).toMatchObject([
    {
      tools: [
        { name: "echo", action: "mcp.read", classifiedByUser: true },
        { name: "where", action: "mcp.unknown" },
        { name: "hang", action: "mcp.delete" },
        { name: "cancelled" },
        { name: "die" },
        { name: "flood", enabled: false },
        { name: "lie" },
        { name: "delete_all", action: "mcp.delete" },
      ],
    },
  ]);
});

test("the user signs in to a service with the browser, and sees its tools", async () => {
  const service = await startMcpService([
    { name: "list_issues", inputSchema: { type: "object" }, answer: () => "Issue 1" },
  ]);
  // Registered right after the start, so that the service is stopped even if a later step fails.
  onTestFinished(service.stop);
  const { page, connections } = await openMcpSettings();
  const card = page.getByRole("listitem", { name: "Linear, " });
  await card.getByText("Advanced settings").click();
  await card.getByText("Connection settings").click();
  await card.getByLabel("Endpoint", { exact: true }).fill(service.url);
  // Nothing else is needed from the test: the click opens the address with the replaced
  // `xdg-open`, which completes the sign-in.
  await card.getByRole("button", { name: "Connect" }).click();
  await card.getByText("Connected.").waitFor();
  await card.getByText("Permissions & tools").click();
  await card.getByText("list_issues").waitFor();
  expect(await connections()).toMatchObject([{ serviceId: "linear", authState: "healthy" }]);
});
