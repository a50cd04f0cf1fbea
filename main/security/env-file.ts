interface EnvPair {
  name: string;
  value: string;
}

/** The assignments of a .env text. Lines of any other form are passed over. */
export function parseEnv(text: string): EnvPair[] {
  return text
    .replace(/^\ufeff/, "")
    .split(/\r\n|\r|\n/)
    .flatMap((line) => {
      // A name is at most 128 characters long, the longest that the keyring takes.
      const [, name, value = ""] =
        /^\s*(?:export \s*|(?!export ))([A-Za-z_][\w-]{0,127})\s*=(.*)$/is.exec(line) ?? [];
      return name === undefined ? [] : [{ name, value: unquote(value.trim()) }];
    });
}

const ESCAPES: Record<string, string> = { n: "\n", r: "\r", t: "\t" };

function unquote(value: string): string {
  const [, quote, inner = ""] = /^(["'])(.*)\1$/s.exec(value) ?? [];
  if (quote === "'") return inner;
  if (quote === '"') {
    return inner.replace(/\\(.)/gs, (_escape, character) => ESCAPES[character] ?? character);
  }
  const [quoted] = /^(?:'[^']*'|"(?:[^"\\]|\\.)*")(?= +#)/s.exec(value) ?? [];
  return quoted ? unquote(quoted) : value.replace(/ #.*$/s, "").trimEnd();
}
