/*
 * Keeps the user's policy preferences and the Secret Safeguard's settings in two JSON files and
 * answers questions about both. A decision combines the preferences with the organisation's
 * decisions at the moment it is asked for, so neither side's result is stored. The setters take
 * unknown payloads, check them, change a store and answer with the policy as it then stands. The
 * parse functions at the end check what the files hold and throw on a file that can't be accepted.
 */
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { hasExactKeys, isPlainObject } from "../../common/checks";
import {
  classifyPrompt,
  parseProtectedPatterns,
  runSecretSafeguardSelfTest,
} from "../../common/secrets/protected-material";
import type {
  PolicyChangeResult,
  SafeguardSelfTestResult,
  SecurityPolicyView,
} from "../../common/security-policy";
import type { PolicyDecision } from "../../common/settings";
import {
  BLOCK_ALL,
  canTighten,
  effectiveDecision,
  effectivePolicy,
  findPolicyRule,
  isPolicyDecision,
  POLICY_DOMAINS,
  type PolicyChoices,
} from "./policy-table";
import { createRememberedStore } from "./remembered-store";

interface SecuritySettingsInput {
  userDataRoot: string;
  /** Asked for every decision. */
  teamDecisions(): Promise<PolicyChoices>;
}

interface SafeguardSettings {
  enabled: boolean;
  patterns: string[];
}

export type SecuritySettings = ReturnType<typeof createSecuritySettings>;

/** The one place that decides what agents may do and whether the Secret Safeguard is on. */
export function createSecuritySettings({ userDataRoot, teamDecisions }: SecuritySettingsInput) {
  // Keyed by action, so an action has one preference at most.
  const preferences = createRememberedStore(
    createJsonStore<PolicyChoices>({
      path: join(userDataRoot, "local_policy.json"),
      parse: parsePreferences,
      empty: () => new Map(),
      serialize: (choices) => ({
        rules: Array.from(choices, ([actionId, decision]) => {
          // The map holds no domain, so it is looked up in the table. It has to be written,
          // because parsePreference refuses a rule without a known domain.
          return { domain: findPolicyRule(actionId)?.domain, actionId, decision };
        }),
      }),
      indent: 2,
    }),
  );
  const safeguard = createRememberedStore(
    createJsonStore<SafeguardSettings>({
      path: join(userDataRoot, "secret_safeguard.json"),
      parse: parseSafeguard,
      // The safeguard is on until the user switches it off, and also when its file is refused.
      empty: () => ({ enabled: true, patterns: [] }),
      // The list has another name in the file than in memory; parseSafeguard turns it back.
      serialize: ({ enabled, patterns }) => ({ enabled, protected_path_patterns: patterns }),
      indent: 2,
    }),
  );

  // When the organisation's decisions can't be had, everything is blocked, since falling back to
  // the user's preferences could allow what the organisation forbids.
  const team = () => teamDecisions().catch(() => BLOCK_ALL);

  // Builds the view anew at each call. The patterns are copied, so that a caller who changes the
  // view doesn't change the remembered settings.
  async function policy(): Promise<SecurityPolicyView> {
    const { enabled, patterns } = await safeguard.get();
    return {
      domains: effectivePolicy(await preferences.get(), await team()),
      unknown: "block",
      safeguard: {
        enabled,
        requiredByOrganization: false,
        patterns: [...patterns],
        organizationPatterns: [],
        operation: enabled ? "BLOCK" : "OFF",
      },
    };
  }

  // Reads the policy after the change, so a setter must await its store first. A refusal carries
  // the unchanged policy.
  async function answer(ok: boolean, message: string): Promise<PolicyChangeResult> {
    return { ok, message, policy: await policy() };
  }

  return {
    policy,

    /** Paths that no agent's tool may touch, the user's first; none while the safeguard is off. */
    async protectedPatterns(): Promise<string[]> {
      const { enabled, patterns, organizationPatterns } = (await policy()).safeguard;
      return enabled ? [...patterns, ...organizationPatterns] : [];
    },

    async decision(actionId: string): Promise<PolicyDecision> {
      return effectiveDecision(actionId, await preferences.get(), await team());
    },

    /** Who blocks the action. Nobody when it is allowed or asked about. */
    async blockedBy(actionId: string): Promise<"organization" | "user" | undefined> {
      // Asked for once and used for both checks, so that they can't see different decisions.
      const decisions = await team();
      // Comes before the user's preferences, so an action that both block is the organisation's.
      if (decisions.get(actionId) === "block") return "organization";
      const isBlocked = effectiveDecision(actionId, await preferences.get(), decisions) === "block";
      return isBlocked ? "user" : undefined;
    },

    async setPreference(payload: unknown): Promise<PolicyChangeResult> {
      // A key too many is refused as well, even a correct domain.
      if (!hasExactKeys(payload, ["actionId", "decision"])) return answer(false, "Rejected policy");
      const { actionId, decision } = payload;
      if (typeof actionId !== "string" || !isPolicyDecision(decision)) {
        return answer(false, "Rejected policy");
      }
      // Checked against the organisation's decisions of this moment: while they say ask, allow is
      // refused and block is accepted. If they become stricter later, effectiveDecision still
      // takes them into account.
      if (!canTighten(actionId, decision, await team())) {
        return answer(false, "That preference cannot widen the policy.");
      }
      // Built from the current choices inside the change, so that quick changes in a row don't
      // overwrite each other. The current map is copied and not altered, so a failed write leaves
      // the remembered choices as they were.
      await preferences.change((current) => new Map(current).set(actionId, decision));
      return answer(true, "Saved preference.");
    },

    async setSafeguard(payload: unknown): Promise<PolicyChangeResult> {
      if (!hasExactKeys(payload, ["enabled"]) || typeof payload.enabled !== "boolean") {
        return answer(false, "Invalid Secret Safeguard setting.");
      }
      const { enabled } = payload;
      // Spreading the current settings keeps the patterns, so they are there again when the
      // safeguard is switched on.
      await safeguard.change((current) => ({ ...current, enabled }));
      return answer(true, `Secret Safeguard ${enabled ? "enabled" : "disabled"}.`);
    },

    async savePatterns(payload: unknown): Promise<PolicyChangeResult> {
      if (!hasExactKeys(payload, ["patterns"]) || typeof payload.patterns !== "string") {
        return answer(false, "Protected patterns must be a list.");
      }
      // Takes one text with a pattern on each line and gives either the cleaned patterns or an
      // error, whose text becomes the message.
      const parsed = parseProtectedPatterns(payload.patterns);
      if ("error" in parsed) return answer(false, parsed.error);
      await safeguard.change((current) => ({ ...current, ...parsed }));
      return answer(true, "Protected patterns saved.");
    },

    async selfTest(): Promise<SafeguardSelfTestResult> {
      const { enabled, patterns } = await safeguard.get();
      return runSecretSafeguardSelfTest(enabled, patterns);
    },

    /** Whether a prompt holds material that must not reach an agent. Nobody can override it. */
    async turn(text: string): Promise<{ protectedMaterial: boolean; override: false }> {
      const { enabled, patterns } = await safeguard.get();
      // While the safeguard is off the prompt isn't even classified, and the answer is false.
      const protectedMaterial = enabled && classifyPrompt(text, patterns).protected;
      return { protectedMaterial, override: false };
    },
  };
}

/**
 * Keys are lowercased before they are looked up here, so an entry must be in lower case to match:
 * "privatekey" finds privateKey.
 */
const SECRET_KEYS = ["token", "password", "secret", "passphrase", "privatekey", "value"];

/** The settings' files are no place for credentials: one that has any is not ours. */
function requireRecord(value: unknown): Record<string, unknown> {
  if (
    isPlainObject(value) &&
    !Object.keys(value).some((key) => SECRET_KEYS.includes(key.toLowerCase()))
  ) {
    return value;
  }
  throw new Error("Not a security store");
}

/** Choices that the table doesn't allow are dropped: they may be older than its rule. */
function parsePreferences(value: unknown): PolicyChoices {
  const { rules } = requireRecord(value);
  if (!Array.isArray(rules)) throw new Error("Not a policy store");
  // Checked against the table alone, without the organisation's decisions, because those can
  // change while the file is remembered. Of two rules for one action the later wins.
  return new Map(
    rules.map(parsePreference).filter(([actionId, decision]) => canTighten(actionId, decision)),
  );
}

/**
 * Throws on a malformed rule, which refuses the whole file, unlike a well-formed choice that the
 * table forbids.
 */
function parsePreference(rule: unknown): [string, PolicyDecision] {
  if (isPlainObject(rule)) {
    const { domain, actionId, decision } = rule;
    const isDomain = POLICY_DOMAINS.some(({ id }) => id === domain);
    if (isDomain && typeof actionId === "string" && isPolicyDecision(decision)) {
      return [actionId, decision];
    }
  }
  throw new Error("Not a policy rule");
}

/**
 * The stored patterns go through the same parser as typed ones, so the same limits hold for a file
 * edited by hand.
 */
function parseSafeguard(value: unknown): SafeguardSettings {
  const { enabled, protected_path_patterns: patterns } = requireRecord(value);
  if (typeof enabled === "boolean" && Array.isArray(patterns)) {
    // Needed beside the parser, because join turns other values into text: the number 5 would pass
    // as the pattern "5".
    const isText = patterns.every((pattern) => typeof pattern === "string");
    const parsed = parseProtectedPatterns(patterns.join("\n"));
    if (isText && "patterns" in parsed) return { enabled, ...parsed };
  }
  throw new Error("Not a safeguard store");
}
