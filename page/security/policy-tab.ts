/*
 * Paints the security policy into the safeguard's controls and a row for each rule, and sends off
 * what the user changes there. The switch, the patterns and the rule preferences go through
 * change, which makes the request under the shared oneAtATime, shows the outcome beside the
 * control and paints again. The policy last received is kept between calls, so a control whose
 * change failed returns to it. The self-test changes no policy and so has a path of its own.
 */
import type {
  PolicyChangeResult,
  PolicyRuleView,
  SecurityPolicyView,
} from "../../common/security-policy";
import { DECISION_LABELS, type PolicyDecision } from "../../common/settings";
import { askConfirm } from "../shell/dialogs";
import { el } from "../shell/element";
import { settingsError } from "../shell/error-texts";
import { namedParts } from "../shell/named-parts";
import { createTimedNotice, setInlineNotice } from "../shell/notices";
import type { OneAtATime } from "../shell/one-at-a-time";
import { userText } from "../shell/user-text";

/**
 * The policy holds a single operation value for the safeguard, so paint gives all five the same
 * badge.
 */
const OPERATIONS = [
  "Agent access to protected files",
  "Include protected files in AI context",
  "Stage protected files",
  "Commit detected secrets",
  "Push detected secrets",
];

const OPERATION_LABELS = { BLOCK: DECISION_LABELS.block, OFF: "Off" };

const FAILED = "The action could not be completed.";

/** The Secret Safeguard, and what agents may do without asking. */
export function mountPolicyTab(
  section: HTMLElement,
  oneAtATime: OneAtATime,
  onPolicyChanged: () => void,
) {
  const { security } = vantor;
  const parts = namedParts(section, [
    "safeguard",
    "operations",
    "patterns",
    "safeguardActions",
    "savePatterns",
    "selfTest",
    "domains",
  ]);
  const safeguard = parts.safeguard as HTMLInputElement;
  const patterns = parts.patterns as HTMLTextAreaElement;
  /** By action. They stay, so that a choice made by keyboard keeps the focus. */
  const rows = new Map<string, ReturnType<typeof createRuleRow>>();
  // Undefined until a policy has been received; until then change has nothing to paint.
  let policy: SecurityPolicyView | undefined;

  const noticeHost = el("div", { className: "inline-notice-host", hidden: true });
  let noticeAnchor: HTMLElement | undefined;
  // One host serves every notice: it moves behind the latest anchor and leaves the page when the
  // notice is cleared. noticeAnchor must therefore be set before show is called.
  const notice = createTimedNotice((spec) => {
    setInlineNotice(noticeHost, spec, notice.clear);
    if (spec) noticeAnchor?.after(noticeHost);
    else noticeHost.remove();
  });

  function paint(next: SecurityPolicyView) {
    policy = next;
    const { domains, safeguard: settings } = next;
    const { enabled, operation } = settings;
    safeguard.checked = enabled;
    parts.operations.replaceChildren(
      ...OPERATIONS.map((label) =>
        el("li", {}, label, el("span", { className: "badge" }, OPERATION_LABELS[operation])),
      ),
    );
    // What was typed stays until it is saved.
    if (document.activeElement !== patterns && patterns.value === patterns.defaultValue) {
      // defaultValue holds the text last loaded or saved, value what is in the field now. If they
      // differ, something is unsaved and both are left alone.
      patterns.defaultValue = settings.patterns.join("\n");
      // Once a field has been edited, a new defaultValue no longer changes what it displays, so
      // value is set too.
      patterns.value = patterns.defaultValue;
    }
    // The cards are built from the first policy. Later ones are painted into the existing rows,
    // found by actionId.
    if (rows.size === 0) {
      parts.domains.replaceChildren(
        ...domains.map(({ name, mode, rules }) =>
          el(
            "section",
            { className: "settings-card" },
            el("h3", {}, name, el("span", { className: "badge" }, mode)),
            ...rules.map(addRuleRow),
          ),
        ),
      );
    }
    for (const rule of domains.flatMap(({ rules }) => rules)) rows.get(rule.actionId)?.paint(rule);
  }

  function addRuleRow(rule: PolicyRuleView) {
    const row = createRuleRow(rule, (decision) =>
      change(row.element, () => security.setPreference({ actionId: rule.actionId, decision })),
    );
    rows.set(rule.actionId, row);
    return row.element;
  }

  /** Sends a change and says beside its control what became of it. */
  async function change(anchor: HTMLElement, request: () => Promise<PolicyChangeResult>) {
    await oneAtATime(async () => {
      noticeAnchor = anchor;
      try {
        const answer = await request();
        const { ok, message } = answer;
        // Taken from a refusal as well, so that the paint below puts the control back to what
        // holds.
        policy = answer.policy;
        if (ok) onPolicyChanged();
        notice.show(
          ok
            ? { variant: "success", title: message }
            : { variant: "error", title: settingsError(message, FAILED) },
        );
      } catch (failure) {
        notice.show({ variant: "error", title: settingsError(userText(failure), FAILED) });
      }
    });
    // Painted even after a failure, or when another task ran: a control shows only what is stored.
    if (policy) paint(policy);
  }

  /** What another window has saved since this one was painted stays protected. */
  async function savePatterns() {
    const text = patterns.value;
    // A stored pattern that was neither loaded nor typed here came from elsewhere and is kept; one
    // that was loaded but is no longer typed was deleted here. Loaded a, b, typed a, c and stored
    // a, b, d: only d is unseen, so a, c, d is sent.
    const seen = `${patterns.defaultValue}\n${text}`.split("\n").map((line) => line.trim());
    const { safeguard: stored } = await security.policy();
    const others = stored.patterns.filter((pattern) => !seen.includes(pattern));
    const answer = await security.savePatterns({ patterns: [text, ...others].join("\n") });
    // Now the field counts as saved, and paint may fill in the patterns added from elsewhere.
    // After a refusal the two differ, and the typed text stays.
    if (answer.ok) patterns.defaultValue = text;
    return answer;
  }

  async function toggleSafeguard() {
    // The box has already flipped when its event arrives, so this is the wish, not the stored
    // setting. Only turning off asks first; a "no" sends no request and causes no paint, so the
    // box is set back by hand.
    const enabled = safeguard.checked;
    if (!enabled && !(await askConfirm("Turn off Secret Safeguard?", "Turn off", "danger"))) {
      safeguard.checked = true;
      return;
    }
    await change(safeguard.parentElement ?? safeguard, () => security.setSafeguard({ enabled }));
  }

  function runSelfTest() {
    return oneAtATime(async () => {
      noticeAnchor = parts.safeguardActions;
      try {
        const { ok, message } = await security.selfTest();
        notice.show(
          ok
            ? { variant: "success", title: message }
            : { variant: "error", title: settingsError(message, "The self-test failed.") },
        );
      } catch {
        notice.show({ variant: "error", title: FAILED });
      }
    });
  }

  safeguard.addEventListener("change", toggleSafeguard);
  parts.savePatterns.addEventListener("click", () => change(parts.safeguardActions, savePatterns));
  parts.selfTest.addEventListener("click", runSelfTest);

  return {
    /** Nothing that the user is typing is painted over. */
    async refresh() {
      if (document.activeElement !== patterns) paint(await security.policy());
    },
  };
}

function createRuleRow(
  { label, description }: PolicyRuleView,
  onChoose: (decision: PolicyDecision) => void,
) {
  const select = el("select", {
    ariaLabel: `My preference for ${label}`,
    onchange: () => onChoose(select.value as PolicyDecision),
  });
  const text = el("div", { className: "settings-text" }, el("span", {}, label));
  if (description) text.append(el("p", {}, description));
  return {
    element: el("div", { className: "settings-row" }, text, select),
    paint({ choices, effective }: PolicyRuleView) {
      select.replaceChildren(
        ...choices.map((choice) => el("option", { value: choice }, DECISION_LABELS[choice])),
      );
      // The options must be in place first: a select given a value that none of its options has
      // shows no choice.
      select.value = effective;
      select.disabled = choices.length === 1;
    },
  };
}
