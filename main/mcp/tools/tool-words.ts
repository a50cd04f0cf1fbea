/** What a tool's name tells about it. No word stands in two of the lists of verbs. */

const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

const READ_VERBS = words(`
  get list search find query read fetch describe whoami discover lookup view show count check
`);

const WRITE_VERBS = words(`
  create update save set add write send post put patch merge push fork move share unshare submit
  resolve apply deploy mark link unlink assign upload prepare restore duplicate convert accept
  request trigger spawn stop invite retire copy rename enable disable install import publish approve
  close reopen subscribe unsubscribe reply comment react schedule sync transfer grant edit modify
  insert append replace commit rebase revert tag label pin unpin archive unarchive start pause resume
  restart rotate reassign attach detach register configure toggle notify promote login logout
`);

const DESTRUCTIVE_WORDS = words(`
  delete remove destroy destruct destructive drop purge wipe erase truncate revoke cancel terminate
  kill reset clear forget rm uninstall nuke obliterate
`);

/** They run whatever they are told. */
const GATEWAY_VERBS = words("execute exec run call invoke eval dispatch perform");

const CONJUNCTIONS = words("and or then");

/** Things that hold people's data, secrets or records of what they did. */
const SENSITIVE_OBJECTS = words(`
  user users member members customer customers skill skills attachment attachments artifact artifacts
  secret secrets token tokens key keys credential credentials password passwords env variable
  variables session sessions audit billing invoice invoices log logs trace traces download signed
  calendar calendars meeting meetings memory email emails contact contacts collaborator collaborators
  profile
`);

type VerbClass = "destructive" | "gateway" | "write" | "read";

const VERB_CLASSES: readonly (readonly [VerbClass, ReadonlySet<string>])[] = [
  ["destructive", DESTRUCTIVE_WORDS],
  ["gateway", GATEWAY_VERBS],
  ["write", WRITE_VERBS],
  ["read", READ_VERBS],
];

/** The words of a tool's name: create-issue, create_issue and createIssue have two. */
export function nameWords(text: string): string[] {
  return (
    text
      .normalize("NFKC")
      .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
      // One capital before the last is enough: whole runs of them would take for ever in a long text.
      .replace(/([A-Z])([A-Z][a-z])/g, "$1 $2")
      .toLowerCase()
      .split(/[^a-z0-9]+/)
      .filter(Boolean)
  );
}

/** Knows a verb with an ending too, such as "lists". */
export function verbClass(word: string): VerbClass | undefined {
  const stems = [word, word.replace(/es$/, ""), word.replace(/s$/, "")].filter(Boolean);
  for (const stem of stems) {
    const found = VERB_CLASSES.find(([, verbs]) => verbs.has(stem));
    if (found) return found[0];
  }
  return undefined;
}

export interface NameReading {
  verb: VerbClass | undefined;
  /** A word of the name destroys something, whatever its verb is. */
  destructive: boolean;
  /** What the tool does besides, as in "get_or_create". */
  following: VerbClass[];
  /** Among the other words there is one that changes something. */
  changesObject: boolean;
  sensitive: boolean;
}

export function readToolName(name: string): NameReading {
  const all = nameWords(name);
  // The verb stands first, or behind what it is about: issue_list, project_issue_get.
  const place = [0, 3, 2, 1].find((index) => verbClass(all[index] ?? "") !== undefined);
  const others = all.filter((_word, index) => index !== place);
  const after = place === undefined ? [] : all.slice(place + 1);
  return {
    verb: place === undefined ? undefined : verbClass(all[place] ?? ""),
    destructive: all.some((word) => DESTRUCTIVE_WORDS.has(word)),
    following: after
      .filter((_word, index) => CONJUNCTIONS.has(after[index - 1] ?? ""))
      .map(verbClass)
      .filter((found) => found !== undefined),
    changesObject: others.some((word) => verbClass(word) === "write"),
    sensitive: others.some((word) => SENSITIVE_OBJECTS.has(word)),
  };
}

/** Parts of an answer that hold more than was plainly asked for. */
const SENSITIVE_FACETS = words(`
  log logs trace traces artifact artifacts secret secrets variable variables token tokens credential
  credentials member members email emails customer customers contact contacts password discussion
  discussions approval approvals conflict conflicts need needs attachment attachments resource
  resources
`);

const INCLUSION_ARGUMENTS = words(`
  include includes expand embed fields facets with select extra view detail scope
`);

/** An argument like includeSecrets. */
export function includesSensitiveThing(argument: string): boolean {
  const [first, ...later] = nameWords(argument);
  return (
    first === "include" &&
    later.some((word) => SENSITIVE_OBJECTS.has(word) || SENSITIVE_FACETS.has(word))
  );
}

/** An argument that chooses what the answer holds. */
export function choosesParts(argument: string): boolean {
  return nameWords(argument).some((word) => INCLUSION_ARGUMENTS.has(word));
}

export function isSensitivePart(value: string): boolean {
  return nameWords(value).some((word) => SENSITIVE_FACETS.has(word) || /^notes?$/.test(word));
}
