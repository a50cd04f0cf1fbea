import { type App, type AppOptions, outFolder, startApp } from "./app";
import { buildMainWith } from "./build-main";

export { agentScript } from "./scripted-agent";

/**
 * The whole of Vantor with a scripted agent behind every provider. The agent does what the user's
 * message tells it, so a test only has to send messages, by typing or by a request:
 *
 *     const app = await startAppWithAgent();
 *     await app.page.evaluate((text) => vantor.agent.send({ mode: "ask", text }),
 *       agentScript("Tidy up", { say: "On it." }, { approve: "Delete 3 files" }, { hang: true }));
 *
 * `scripted-agent.ts` lists all that it can do: stream, wait, report activity, usage and sub-agents,
 * hand in a plan, raise an approval card, ignore that it was cancelled, hang, die, and go on talking
 * after its answer. A message without a script is answered with "Done." ChatGPT is the chosen
 * provider until a script chooses another one. Access to projects is asked for as with any provider.
 */
export async function startAppWithAgent(options: AppOptions = {}): Promise<App> {
  const { out = outFolder } = options;
  const building = programs.get(out) ?? buildWithAgent(out);
  programs.set(out, building);
  return startApp({ ...options, program: await building });
}

/** By the folder that they are built into. */
const programs = new Map<string, Promise<string>>();

const buildWithAgent = (out: string) =>
  buildMainWith(out, "main-with-agent", {
    module: "main/services.ts",
    importer: "main/application.ts",
    standIn: "test/services-with-agent.ts",
  });
