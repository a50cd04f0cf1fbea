/*
 * Keeps the shells found on the machine together with the user's choices, and answers with a
 * catalog that leaves out paths and arguments. Reads and changes alike run through `update`, which
 * fills an empty store from discovery, applies a function from old store to new and hands back the
 * result. `summarizeStore` then works out the effective default and policies, while the store
 * keeps only what was chosen. Data from disk must pass `parseStore`, and discovered shells meet
 * the same name and path checks in `fitShells` before they get in.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { createJsonStore } from "../../base/json-store";
import { isOneOf, isPlainObject, isRootId, textOf } from "../../common/checks";
import { POLICY_DECISIONS, type PolicyDecision } from "../../common/settings";
import type { TerminalProfileCatalog } from "../../common/terminal";
import { type DiscoveredShell, discoverShells, shellPlace } from "./shell-discovery";

/** A shell that a terminal can start. */
interface ShellProfile {
  /**
   * Made once when a shell is first taken in and carried over by a refresh, so a session or
   * transcript that holds it still finds its profile.
   */
  id: string;
  name: string;
  executable: string;
  args: string[];
  enabled: boolean;
  /** Null: the default one. */
  agentPolicy: PolicyDecision | null;
}

interface ProfileStore {
  defaultAgentPolicy: PolicyDecision;
  /**
   * Null until the user picks one. It may name a profile that is disabled, so `summarizeStore`
   * decides which default is shown.
   */
  defaultProfileId: string | null;
  profiles: ShellProfile[];
}

interface ShellProfilesInput {
  userDataRoot: string;
  discover?(): DiscoveredShell[];
}

export type ShellProfiles = ReturnType<typeof createShellProfiles>;

/** The machine's shells with what the user chose for each, kept in `terminals.json`. */
export function createShellProfiles(input: ShellProfilesInput) {
  const { userDataRoot, discover = discoverShells } = input;
  const store = createJsonStore<ProfileStore | undefined>({
    path: join(userDataRoot, "terminals.json"),
    parse: parseStore,
    // Undefined is kept apart from a store with no profiles: only the former makes `update` run
    // discovery.
    empty: () => undefined,
    serialize: (profiles) => profiles && storedForm(profiles),
    indent: 2,
  });

  /** The first one to ask fills the store, also after a broken file. */
  async function update(change: (current: ProfileStore) => ProfileStore): Promise<ProfileStore> {
    // Discovery runs only when nothing is stored. The change is applied to the fresh list in the
    // same step, so even a first call that sets something works on a filled store.
    const next = await store.update((current) => change(current ?? seeded(fitShells())));
    return next as ProfileStore;
  }

  /** A profile that the next start could not read would cost the user all of them. */
  const fitShells = () => discover().filter(({ name, file }) => isName(name) && isExecutable(file));

  const catalogAfter = async (change: (current: ProfileStore) => ProfileStore) =>
    summarizeStore(await update(change));

  // Gives the stored profile with its path and arguments, also when it is disabled: the caller has
  // to look at `enabled` before it starts anything.
  async function find(id: string): Promise<ShellProfile | undefined> {
    const { profiles } = await update((current) => current);
    return profiles.find((profile) => profile.id === id);
  }

  return {
    catalog: () => catalogAfter((current) => current),
    find,
    /** The shells of now; those that were there before keep what the user chose. */
    refresh: () => catalogAfter((current) => mergeDiscoveredShells(current, fitShells())),
    setPolicy: (id: string, agentPolicy: PolicyDecision) =>
      catalogAfter((current) => withProfile(current, id, { agentPolicy })),
    setEnabled: (id: string, enabled: boolean) =>
      catalogAfter((current) => withProfile(current, id, { enabled })),
    // The empty change alters nothing. `withProfile` is called for its check, which throws on an
    // unknown id before that could become the default.
    setDefault: (id: string) =>
      catalogAfter((current) => ({ ...withProfile(current, id, {}), defaultProfileId: id })),
    setDefaultPolicy: (defaultAgentPolicy: PolicyDecision) =>
      catalogAfter((current) => ({ ...current, defaultAgentPolicy })),
    /** What agents may do with this profile's terminals. One that is gone is shut. */
    async agentPolicy(id: string): Promise<PolicyDecision> {
      const { defaultAgentPolicy, profiles } = await update((current) => current);
      const profile = profiles.find((each) => each.id === id);
      return profile ? (profile.agentPolicy ?? defaultAgentPolicy) : "block";
    },
  };
}

/**
 * With no default chosen, the catalog presents the first shell in the order of discovery as the
 * default.
 */
function seeded(shells: readonly DiscoveredShell[]): ProfileStore {
  return {
    defaultAgentPolicy: "ask",
    defaultProfileId: null,
    profiles: shells.map(newProfile),
  };
}

const newProfile = ({ name, file, args }: DiscoveredShell): ShellProfile => ({
  id: randomUUID(),
  name,
  executable: file,
  args: [...args],
  enabled: true,
  agentPolicy: null,
});

/**
 * The result has one profile for each discovered shell, in that order. Name, path and arguments
 * come from discovery, while id, enabled and policy come from the old profile at the same place.
 * An old profile whose shell was not found drops out, and its choices with it.
 */
function mergeDiscoveredShells(
  current: ProfileStore,
  shells: readonly DiscoveredShell[],
): ProfileStore {
  const isDefault = ({ id }: ShellProfile) => id === current.defaultProfileId;
  const known = current.profiles.map((profile) => ({
    profile,
    place: shellPlace(profile.executable),
  }));
  const profiles = shells.map((shell) => {
    const place = shellPlace(shell.file);
    // A shell was once offered for each path that leads to it.
    const same = known.filter((each) => each.place === place).map(({ profile }) => profile);
    // Several old profiles can share a place, and one must win: the default, else the first
    // enabled, else the first. With A disabled and B enabled at one place and neither the default,
    // B's id and policy live on and A is gone.
    const used = same.find(isDefault) ?? same.find((each) => each.enabled) ?? same[0];
    const { id, enabled, agentPolicy } = used ?? newProfile(shell);
    return { ...newProfile(shell), id, enabled, agentPolicy };
  });
  // The default is cleared when its profile did not survive, so that it never points at an id
  // missing from the new list.
  const isThere = profiles.some(({ id }) => id === current.defaultProfileId);
  return { ...current, profiles, defaultProfileId: isThere ? current.defaultProfileId : null };
}

/**
 * Throws for an unknown id instead of returning the store unchanged, so a caller with an outdated
 * id hears of it. The current store is copied, not altered.
 */
function withProfile(current: ProfileStore, id: string, change: Partial<ShellProfile>) {
  if (!current.profiles.some((profile) => profile.id === id)) {
    throw new Error("Rejected terminal request");
  }
  const profiles = current.profiles.map((profile) =>
    profile.id === id ? { ...profile, ...change } : profile,
  );
  return { ...current, profiles };
}

function summarizeStore(store: ProfileStore): TerminalProfileCatalog {
  const { defaultAgentPolicy, profiles } = store;
  const enabled = profiles.filter((profile) => profile.enabled);
  // A disabled default gives way to the first enabled profile, and with none enabled there is no
  // default. With B stored but disabled and A and C enabled, A is shown; the store still says B,
  // so enabling B brings it back.
  const chosen = enabled.find(({ id }) => id === store.defaultProfileId) ?? enabled[0];
  const defaultProfileId = chosen?.id ?? null;
  return {
    defaultAgentPolicy,
    defaultProfileId,
    profiles: profiles.map(({ id, name, enabled, agentPolicy }) => ({
      id,
      name,
      enabled,
      agentPolicy: agentPolicy ?? defaultAgentPolicy,
      policyExplicit: agentPolicy !== null,
      isDefault: id === defaultProfileId,
    })),
  };
}

const isName = textOf(1, 80);
const isPath = textOf(1, 4096);
const isArgument = textOf(0, 64);
/**
 * Only a path from a root will do: `/bin/zsh` and `C:\x.exe` pass, while a bare `zsh`, which would
 * depend on a search path, does not.
 */
const isExecutable = (value: unknown): value is string =>
  isPath(value) && /^(?:\/|[a-z]:\\)/i.test(value);
const isPolicy = (value: unknown) => isOneOf(value, POLICY_DECISIONS);

/** Any profile that is broken makes the whole file so. */
function parseStore(value: unknown): ProfileStore {
  // Without a list of profiles there is nothing to keep, so this throws. A bad default or default
  // policy is milder and falls back to null or "ask".
  if (!isPlainObject(value) || !Array.isArray(value.profiles)) throw new Error("No profiles");
  const { defaultAgentPolicy, defaultProfileId } = value;
  return {
    defaultAgentPolicy: isPolicy(defaultAgentPolicy) ? defaultAgentPolicy : "ask",
    defaultProfileId: isRootId(defaultProfileId) ? defaultProfileId : null,
    profiles: value.profiles.map(parseProfile),
  };
}

function parseProfile(value: unknown): ShellProfile {
  if (!isPlainObject(value)) throw new Error("No profile");
  const { id, name, executable, args, enabled, agentPolicy } = value;
  // What is needed to identify and start the shell must be right. The user's choices below are
  // read leniently: only an exact `false` disables, and an unknown policy counts as none of its
  // own.
  if (
    !isRootId(id) ||
    !isName(name) ||
    !isExecutable(executable) ||
    !(Array.isArray(args) && args.length <= 8 && args.every(isArgument))
  ) {
    throw new Error("A broken profile");
  }
  return {
    id,
    name,
    executable,
    args,
    enabled: enabled !== false,
    agentPolicy: isPolicy(agentPolicy) ? agentPolicy : null,
  };
}

/** A profile without a policy of its own has no key for it. */
function storedForm({ defaultAgentPolicy, defaultProfileId, profiles }: ProfileStore) {
  return {
    defaultAgentPolicy,
    defaultProfileId,
    profiles: profiles.map(({ agentPolicy, ...profile }) =>
      agentPolicy === null ? profile : { ...profile, agentPolicy },
    ),
  };
}
