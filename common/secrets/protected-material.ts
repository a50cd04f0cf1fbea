import type { SafeguardSelfTestResult } from "../security-policy";
import { highEntropyValue } from "./high-entropy";
import { credentialsIn, HIGH_ENTROPY } from "./secret-detectors";

/** Whether something must not reach an agent or leave the machine. */
interface MaterialClassification {
  pathSensitive: boolean;
  contentSensitive: boolean;
  /** Named like a template that is made to be shared. */
  safeExample: boolean;
  protected: boolean;
  reason: "path-and-content" | "path" | "content" | "clear";
}

/**
 * Globs with a slash are compared with the whole path, the others with the file's name. Each word of
 * a prompt is compared with them too, so no plain word may stand here.
 */
const BUILTIN_GLOBS = [
  ".env",
  ".env.*",
  "*.env",
  "*.pem",
  "*.key",
  "*.p12",
  "*.pfx",
  "id_rsa",
  "id_dsa",
  "id_ecdsa",
  "id_ed25519",
  "credentials.json",
  "*/.aws/credentials",
  ".aws/credentials",
  "*.tfstate",
  "*.tfstate.backup",
  "secrets.json",
  "secrets.yaml",
  "secrets.yml",
  "secret.*",
  ".netrc",
  ".pgpass",
  "*.ppk",
  "*credentials.txt",
];

const SAFE_EXAMPLE_NAMES = [
  ".env.example",
  ".env.sample",
  ".env.template",
  "example.env",
  "sample.env",
];

/** Of all patterns together, and of a word in a prompt that is tried as a path. */
const PROTECTED_PATTERN_LIMIT = 512;

export function classifyMaterial(
  path: string,
  content: string,
  extraPatterns: readonly string[] = [],
): MaterialClassification {
  const contentSensitive = !credentialsIn(content).next().done;
  const safeExample = SAFE_EXAMPLE_NAMES.includes(finalName(normalizePath(path)));
  return classification(isSecretPath(path, extraPatterns), contentSensitive, safeExample);
}

export function classifyPrompt(
  text: string,
  extraPatterns: readonly string[] = [],
): MaterialClassification {
  const namesProtectedFile = text
    .split(/\s+/)
    .some((word) => word.length <= PROTECTED_PATTERN_LIMIT && isSecretPath(word, extraPatterns));
  const contentSensitive = [...credentialsIn(text)].some(
    ({ id, value }) => id !== HIGH_ENTROPY || !isAbsolutePath(value),
  );
  return classification(namesProtectedFile, contentSensitive, false);
}

function classification(
  pathSensitive: boolean,
  contentSensitive: boolean,
  safeExample: boolean,
): MaterialClassification {
  const reasons = [pathSensitive && "path", contentSensitive && "content"].filter(Boolean);
  return {
    pathSensitive,
    contentSensitive,
    safeExample,
    protected: pathSensitive || contentSensitive,
    reason: (reasons.join("-and-") || "clear") as MaterialClassification["reason"],
  };
}

/** Paths of temporary and build folders look random as a whole, though no piece of them does. */
function isAbsolutePath(value: string): boolean {
  return (
    value.length <= 512 &&
    /^(?:\/|[A-Za-z]:[\\/])[A-Za-z0-9 ._~+()[\]\\/:@-]*$/.test(value) &&
    !value.split(/[\s\\/]/).some(highEntropyValue)
  );
}

/** Whether a file is named like a secret, wherever it lies and whatever it holds. */
export function isSecretPath(path: string, extraPatterns: readonly string[] = []): boolean {
  const whole = normalizePath(path);
  if (whole === "") return false;
  const name = finalName(whole);
  const matches = (glob: string) => globMatches(glob, glob.includes("/") ? whole : name);
  return (
    (!SAFE_EXAMPLE_NAMES.includes(name) && BUILTIN_GLOBS.some(matches)) ||
    // The user's patterns with a slash may also begin at any folder of the path.
    extraPatterns
      .map(normalizePath)
      .filter(Boolean)
      .some((glob) => matches(glob) || (glob.includes("/") && matches(`*/${glob}`)))
  );
}

/** Paths are compared without regard to letter case on every system. */
function normalizePath(path: string): string {
  return path
    .toLowerCase()
    .replace(/[\\/]+/g, "/")
    .replace(/^\.\//, "");
}

function finalName(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}

/**
 * "*" stands for any text, slashes included, "?" for one character. By hand, since a pattern of
 * many stars would take a regular expression for ever.
 */
function globMatches(glob: string, value: string): boolean {
  let at = 0;
  let star = -1;
  let resumeAt = 0;
  for (let index = 0; index < value.length; ) {
    if (glob[at] === "*") {
      star = at;
      resumeAt = index;
      at += 1;
    } else if (glob[at] === "?" || glob[at] === value[index]) {
      at += 1;
      index += 1;
    } else if (star >= 0) {
      // The last star takes one character more.
      at = star + 1;
      resumeAt += 1;
      index = resumeAt;
    } else {
      return false;
    }
  }
  return /^\**$/.test(glob.slice(at));
}

/** One pattern a line, as the user typed them. */
export function parseProtectedPatterns(text: string): { patterns: string[] } | { error: string } {
  if (text.includes("\0")) return { error: "Protected patterns are invalid." };
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  if (lines.join("\n").length > PROTECTED_PATTERN_LIMIT) {
    return { error: "Protected patterns are too long." };
  }
  const folded = lines.map((line) => line.toLowerCase());
  return {
    patterns: lines.filter((_line, index) => folded.indexOf(folded[index] ?? "") === index),
  };
}

const PLACEHOLDER = "API_KEY=YOUR_API_KEY_HERE";
/** In pieces, or this file would be found too. */
const SYNTHETIC_SECRET = ["API_KEY=", "Zq3Wx8Rt5Yv2Bn7Lm4Kp"].join("");

/** Runs the real rules on material that must, and that must not, be held back. */
export function runSecretSafeguardSelfTest(
  enabled: boolean,
  patterns: readonly string[],
): SafeguardSelfTestResult {
  if (!enabled) {
    return { ok: false, message: "Enable Secret Safeguard before running its self-test." };
  }
  const classify = (path: string, content = "") => classifyMaterial(path, content, patterns);
  const held = [".aws/credentials", "home/.aws/credentials", "prod.tfstate", "prod.tfstate.backup"];
  const ok =
    !classify(".env.example", PLACEHOLDER).protected &&
    classify(".env.production", PLACEHOLDER).pathSensitive &&
    classify("src/config.ts", SYNTHETIC_SECRET).contentSensitive &&
    held.every((path) => classify(path).pathSensitive);
  return ok
    ? {
        ok,
        message:
          "Self-test passed: placeholder allowed; protected path and synthetic secret blocked.",
      }
    : { ok, message: "Secret Safeguard self-test failed closed." };
}
