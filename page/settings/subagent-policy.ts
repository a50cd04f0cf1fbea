import { isOneOf } from "../../common/checks";
import { POLICY_DECISIONS } from "../../common/settings";
import { findElement, requireElement } from "../shell/page-regions";

const LABELS = { allow: "Auto", ask: "Ask", block: "Deny" };
const EXPLANATION =
  "Auto enables supported providers. Ask prompts once per request. Deny disables sub-agents.";

/** The Advanced settings' choice about sub-agents, which the security policy may narrow. */
export function createSubagentPolicy() {
  const select = requireElement("select#advanced-subagent-policy");
  const status = requireElement("#advanced-subagent-status");

  async function refreshSubagentPolicy() {
    const [{ subagentPolicy }, { domains }] = await Promise.all([
      vantor.settings.get(),
      vantor.security.policy(),
    ]);
    const rule = domains
      .find(({ id }) => id === "agent")
      ?.rules.find(({ actionId }) => actionId === "agent.subagent_spawn");
    const allowed = rule?.effective ?? subagentPolicy;
    // The list goes from the loosest to the strictest.
    const isNarrowed = POLICY_DECISIONS.indexOf(allowed) > POLICY_DECISIONS.indexOf(subagentPolicy);
    select.value = subagentPolicy;
    select.disabled = rule?.choices.join() === "block";
    if (select.disabled) status.textContent = "Set by Team policy.";
    else if (isNarrowed) {
      status.textContent = `Effective setting: ${LABELS[allowed]} (security policy is more restrictive).`;
    } else status.textContent = EXPLANATION;
  }

  /** What can't be read now is shown with the next change. */
  const showAgain = () => refreshSubagentPolicy().catch(() => undefined);

  select.addEventListener("change", async () => {
    const subagentPolicy = select.value;
    if (!isOneOf(subagentPolicy, POLICY_DECISIONS)) return;
    select.disabled = true;
    await vantor.settings.patch({ subagentPolicy }).catch(() => undefined);
    await showAgain();
    // Disabled, it lost the focus: the next arrow key would go nowhere.
    if (document.activeElement === document.body) select.focus();
  });
  findElement("button[data-settings=advanced]")?.addEventListener("click", showAgain);

  return { refreshSubagentPolicy };
}
