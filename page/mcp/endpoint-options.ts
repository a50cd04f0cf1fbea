/*
 * Offers tick boxes and fields for settings that are part of a service's address. The text of the
 * endpoint input is the only state: a control rewrites that text, and `show` sets the controls
 * from it again. Typing in the input takes the second half of this path alone. Services other than
 * the three named in `build` get no rows.
 */
import { el } from "../shell/element";
import { field, tickBox } from "./form-controls";
import {
  isReadonlyEndpoint,
  keepSupabaseGroups,
  readSupabaseOptions,
  SUPABASE_TOOL_GROUPS,
  type SupabaseEndpointOptions,
  setGithubReadonly,
  setLinearReadonly,
  writeSupabaseOptions,
} from "./service-endpoints";

interface EndpointOptions {
  rows: HTMLElement[];
  show(url: string): void;
}

/** What some services let one choose by their address, which is all that is kept of it. */
export function createEndpointOptions(
  serviceId: string,
  endpoint: HTMLInputElement,
  onProblem: (title: string) => void,
) {
  const options = build();
  const show = () => {
    // While the typed text is not yet a URL, the controls stay as they were last set.
    if (URL.canParse(endpoint.value)) options.show(endpoint.value);
  };
  endpoint.addEventListener("input", show);
  return { rows: options.rows, show };

  function build(): EndpointOptions {
    if (serviceId === "github") return githubOptions(rewrite);
    if (serviceId === "linear") return linearOptions(endpoint);
    if (serviceId === "supabase") return supabaseOptions(rewrite, onProblem);
    return { rows: [], show: () => undefined };
  }

  /** What is no address yet stays as it is. */
  function rewrite(change: (url: string) => string) {
    // A value set by script fires no "input" event, so `show` is called by hand afterwards. It
    // also puts a box back when `change` returned the address unaltered.
    if (URL.canParse(endpoint.value)) endpoint.value = change(endpoint.value);
    show();
  }
}

type Rewrite = (change: (url: string) => string) => void;

function githubOptions(rewrite: Rewrite): EndpointOptions {
  const { box, row } = tickBox("Expose only read-only GitHub tools", () =>
    rewrite((url) => setGithubReadonly(url, box.checked)),
  );
  return {
    rows: [row],
    show(url) {
      box.checked = isReadonlyEndpoint(url);
    },
  };
}

function linearOptions(endpoint: HTMLInputElement): EndpointOptions {
  // Takes the input itself and not `rewrite`, because the new address depends on the tick alone.
  // It therefore replaces the text even if that is no URL.
  const { box, row } = tickBox("Use Linear's read-only endpoint (hard provider limit)", () => {
    endpoint.value = setLinearReadonly(box.checked);
  });
  const note =
    "When enabled, Linear does not expose mutating tools even if the OAuth token also carries write.";
  return {
    rows: [row, el("p", { className: "text-muted" }, note)],
    show(url) {
      box.checked = isReadonlyEndpoint(url);
    },
  };
}

function supabaseOptions(rewrite: Rewrite, onProblem: (title: string) => void): EndpointOptions {
  // The other options are read from the current address first, so changing one of them leaves the
  // rest in place.
  const change = (part: Partial<SupabaseEndpointOptions>) =>
    rewrite((url) => writeSupabaseOptions(url, { ...readSupabaseOptions(url), ...part }));

  const projectRef = field("Project ref");
  // "change" fires when the entry is finished, not at each key, so the address isn't rewritten
  // with half a project ref.
  projectRef.input.onchange = () => change({ projectRef: projectRef.input.value });
  const readOnly = tickBox("Read-only database access", () =>
    change({ readOnly: readOnly.box.checked }),
  );
  const groups = SUPABASE_TOOL_GROUPS.map((group) => {
    const { box, row } = tickBox(group, () =>
      rewrite((url) => {
        const before = readSupabaseOptions(url);
        const kept = keepSupabaseGroups(before.groups, group, box.checked);
        if (!kept) {
          onProblem("Keep at least one tool group selected.");
          // The address stays, and the `show` that follows in `rewrite` ticks the box again that
          // the user has just cleared.
          return url;
        }
        // Puts the groups into one fixed order, whatever the order of ticking. Clearing a group
        // and ticking it again thus gives the same list, and the form doesn't look edited because
        // of a mere reordering.
        const inOrder = SUPABASE_TOOL_GROUPS.filter((each) => kept.includes(each));
        return writeSupabaseOptions(url, { ...before, groups: inOrder });
      }),
    );
    return { group, box, row };
  });
  const list = el("div", { className: "mcp-scope-list", role: "group", ariaLabel: "Tool groups" });
  list.append(...groups.map(({ row }) => row));

  return {
    rows: [projectRef.row, list, readOnly.row],
    show(url) {
      const options = readSupabaseOptions(url);
      projectRef.input.value = options.projectRef;
      readOnly.box.checked = options.readOnly;
      for (const { group, box } of groups) box.checked = options.groups.includes(group);
    },
  };
}
