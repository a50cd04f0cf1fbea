import { ChangeSet, type ChangeSpec, type Text } from "@codemirror/state";

/** How many lines are looked through for the place where two texts go on alike. */
const REACH = 400;

/** What makes one text the other, line by line: so a place in the old one is found in the new one. */
export function lineChanges(before: Text, after: Text): ChangeSet {
  const old = before.toJSON();
  const now = after.toJSON();
  const changes: ChangeSpec[] = [];
  let at = 0;
  let to = 0;
  while (at < old.length && old[at] === now[to]) {
    at += 1;
    to += 1;
  }
  let oldEnd = old.length;
  let nowEnd = now.length;
  while (oldEnd > at && nowEnd > to && old[oldEnd - 1] === now[nowEnd - 1]) {
    oldEnd -= 1;
    nowEnd -= 1;
  }

  while (at < oldEnd || to < nowEnd) {
    const [gone, come] = nextCommonLine();
    replaceLines(gone, now.slice(to, to + come));
    at += gone;
    to += come;
    while (at < oldEnd && to < nowEnd && old[at] === now[to]) {
      at += 1;
      to += 1;
    }
  }
  return ChangeSet.of(changes, before.length);

  /** How many lines lie before it, in either text. */
  function nextCommonLine(): [gone: number, come: number] {
    for (let distance = 1; distance < REACH; distance += 1) {
      for (let gone = 0; gone <= distance; gone += 1) {
        const come = distance - gone;
        if (at + gone >= oldEnd || to + come >= nowEnd) continue;
        const line = old[at + gone] ?? "";
        // Blank lines and brackets are alike everywhere.
        if (line === now[to + come] && /\w/.test(line)) return [gone, come];
      }
    }
    return [oldEnd - at, nowEnd - to];
  }

  function replaceLines(gone: number, lines: string[]) {
    const paired = Math.min(gone, lines.length);
    for (let index = 0; index < paired; index += 1) {
      const line = before.line(at + index + 1);
      changes.push({ from: line.from, to: line.to, insert: lines[index] ?? "" });
    }
    const isFirst = at + paired === 0;
    changes.push({
      from: isFirst ? 0 : before.line(at + paired).to,
      to: isFirst ? before.line(gone + 1).from : before.line(at + gone).to,
      insert: lines
        .slice(paired)
        .map((line) => (isFirst ? `${line}\n` : `\n${line}`))
        .join(""),
    });
  }
}
