const MAX_EDITOR_GROUPS = 4;

/**
 * Up to four groups over two panes. The first group is the active tab in the primary pane; of the
 * others the secondary pane shows one at a time.
 */
export interface EditorSplitState<Tab> {
  /** A split that found no further tab counts as a group too. */
  groupCount: number;
  /** The panes lie one above the other. */
  horizontal: boolean;
  /** What each group shows; empty when there is no split. */
  groupTabs: readonly Tab[];
  /** The group in the secondary pane. */
  secondarySlot: number;
}

interface SplitOutcome<Tab> {
  /** Nothing when the split was refused. */
  state?: EditorSplitState<Tab>;
  message: string;
}

export function initialEditorSplitState<Tab>(): EditorSplitState<Tab> {
  return { groupCount: 1, horizontal: false, groupTabs: [], secondarySlot: 1 };
}

export function canSplitEditor({ groupCount }: { groupCount: number }, tabCount: number): boolean {
  return tabCount > 0 && groupCount < MAX_EDITOR_GROUPS;
}

export function canCloseSplit({ groupCount }: { groupCount: number }): boolean {
  return groupCount > 1;
}

export function splitEditor<Tab>(
  state: EditorSplitState<Tab>,
  horizontal: boolean,
  active: Tab | undefined,
  tabs: readonly Tab[],
): SplitOutcome<Tab> {
  if (active === undefined) return { message: "Open a file before splitting." };
  if (state.groupCount >= MAX_EDITOR_GROUPS) {
    return { message: "Maximum of 4 editor groups — close a split to add another." };
  }
  const partner = tabs.find((tab) => tab !== active && !state.groupTabs.includes(tab)) ?? active;
  if (!canCloseSplit(state)) {
    return {
      state: { groupCount: 2, horizontal, groupTabs: [active, partner], secondarySlot: 1 },
      message: horizontal ? "Split down (2 groups)" : "Split right (2 groups)",
    };
  }
  const known = state.groupTabs.includes(active) ? state.groupTabs : [active, ...state.groupTabs];
  const groupTabs = (known.includes(partner) ? known : [...known, partner]).slice(
    0,
    MAX_EDITOR_GROUPS,
  );
  const groupCount = Math.min(MAX_EDITOR_GROUPS, Math.max(state.groupCount + 1, groupTabs.length));
  const secondarySlot = Math.max(1, groupTabs.indexOf(partner));
  return {
    state: { groupCount, horizontal: state.horizontal || horizontal, groupTabs, secondarySlot },
    message: `Editor groups: ${groupCount}/4 — secondary shows group ${secondarySlot + 1}`,
  };
}

/** Takes away the group in the secondary pane. */
export function closeActiveSplit<Tab>(state: EditorSplitState<Tab>): Required<SplitOutcome<Tab>> {
  const { groupTabs, secondarySlot } = state;
  if (!canCloseSplit(state)) return { state, message: "" };
  if (state.groupCount <= 2 || groupTabs.length <= 2) {
    return { state: initialEditorSplitState(), message: "Split closed" };
  }
  const closed = secondarySlot < groupTabs.length ? secondarySlot : groupTabs.length - 1;
  const left = groupTabs.filter((_tab, at) => at !== closed);
  const groupCount = Math.max(2, Math.min(left.length, state.groupCount - 1));
  return {
    state: {
      ...state,
      groupCount,
      groupTabs: left,
      secondarySlot: Math.max(1, Math.min(secondarySlot, left.length - 1)),
    },
    message: `Editor groups: ${groupCount}/4`,
  };
}

/** The primary pane shows the active tab, whichever that is. */
export function syncPrimarySplitTab<Tab>(
  state: EditorSplitState<Tab>,
  active: Tab | undefined,
): EditorSplitState<Tab> {
  if (!canCloseSplit(state) || active === undefined) return state;
  return { ...state, groupTabs: [active, ...state.groupTabs.slice(1)] };
}

/** After a tab was closed: its groups go, and with fewer than two left the split goes as well. */
export function withoutClosedTab<Tab>(
  state: EditorSplitState<Tab>,
  closed: Tab,
  active: Tab | undefined,
): EditorSplitState<Tab> {
  const others = state.groupTabs.slice(1).filter((tab) => tab !== closed);
  if (active === undefined || others.length === 0) return initialEditorSplitState();
  const groupCount = Math.min(state.groupCount, others.length + 1);
  const movedUp = state.groupTabs.slice(1, state.secondarySlot).includes(closed) ? 1 : 0;
  return {
    ...state,
    groupCount,
    groupTabs: [active, ...others],
    secondarySlot: Math.min(state.secondarySlot - movedUp, groupCount - 1),
  };
}

export function focusNextSplitGroup<Tab>(state: EditorSplitState<Tab>): EditorSplitState<Tab> {
  const slots = Math.min(state.groupCount, state.groupTabs.length);
  if (slots < 2) return state;
  const next = state.secondarySlot + 1;
  return { ...state, secondarySlot: next < slots ? next : 1 };
}

export function secondaryTab<Tab>({
  groupTabs,
  secondarySlot,
}: EditorSplitState<Tab>): Tab | undefined {
  return groupTabs.length < 2
    ? undefined
    : groupTabs[Math.min(secondarySlot, groupTabs.length - 1)];
}
