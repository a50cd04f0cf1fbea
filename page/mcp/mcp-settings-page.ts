/*
 * Runs the MCP settings page: it loads projects, server records and the security policy, and
 * shares them between the hand-added list and the catalog. A refresh fetches all three, stores
 * projects and policy, then redraws the project select, the list and the catalog in that order.
 * Saving, checking and deleting go through act, which hands them to one shared runner and locks
 * the save and probe buttons meanwhile. Their outcome, good or bad, ends up in the one feedback
 * line.
 */
import type { McpConnectionSummary, McpServerSavePayload } from "../../common/mcp-connections";
import type { ProjectSummary } from "../../common/projects";
import type { SecurityPolicyView } from "../../common/security-policy";
import { askConfirm } from "../shell/dialogs";
import { elements } from "../shell/elements";
import { settingsError } from "../shell/error-texts";
import { createLatestRequest } from "../shell/latest-request";
import { createTimedNotice } from "../shell/notices";
import { createOneAtATime } from "../shell/one-at-a-time";
import { userText } from "../shell/user-text";
import { showProjects } from "./form-controls";
import { createManualServers } from "./manual-servers";
import { requireOpenKeyring } from "./open-keyring";
import { mountMcpCatalog } from "./service-catalog";

const REJECTED = "Rejected MCP record";

/** The settings page of outside MCP servers: the catalog of services, and servers added by hand. */
export function mountMcp(focusedProjectId: () => string | null) {
  const { mcp, projects, security } = vantor;
  const parts = elements({
    name: "input#mcp-name",
    transport: "select#mcp-transport",
    url: "input#mcp-url",
    command: "textarea#mcp-command",
    args: "textarea#mcp-arguments",
    project: "select#mcp-project",
    allProjects: "input#mcp-all-projects",
    enabled: "input#mcp-enabled",
    token: "input#mcp-token",
    save: "button#mcp-save",
    probe: "button#mcp-probe",
    custom: "details#mcp-custom",
    list: "ul#mcp-list",
    feedback: "#mcp-error",
  });
  // What the last successful load gave. The servers also change after a save or a delete, which
  // answer with the new records.
  const state = {
    projects: [] as readonly ProjectSummary[],
    policy: null as SecurityPolicyView | null,
    /** The servers that were added by hand. */
    servers: [] as readonly McpConnectionSummary[],
  };
  const latest = createLatestRequest();
  const oneAtATime = createOneAtATime();
  const feedback = createTimedNotice((spec) => {
    parts.feedback.textContent = spec?.title ?? "";
    parts.feedback.classList.toggle("settings-error", spec?.variant === "error");
  });
  const catalog = mountMcpCatalog({
    focusedProjectId,
    // A function rather than the array, because refresh puts a new array into the state and an
    // array handed over once would go stale.
    projects: () => state.projects,
    reload: () => refresh(true),
  });
  const manualServers = createManualServers(parts.list, {
    act,
    onDelete: removeServer,
    reload: () => refresh(true),
  });

  async function refresh(force: boolean) {
    // A failing policy request becomes null, and the page still shows its servers. If the projects
    // or the records fail, the whole load fails and nothing is redrawn.
    const answers = Promise.all([projects.list(), mcp.list(), security.policy().catch(() => null)]);
    try {
      await latest(answers, ([list, records, policy]) => {
        // Must come before showServers, which reads projects and policy from the state and would
        // otherwise draw with the old ones.
        Object.assign(state, { projects: list, policy });
        showProjects(parts.project, list, chooseProjectId(list));
        showServers(records);
        catalog.show(records, policy, force);
      });
    } catch (failure) {
      // Else the page would be empty without a word.
      parts.custom.open = true;
      showFailure(failure, REJECTED);
    }
  }

  /** The selected one while it is there, else the one that has the focus. */
  function chooseProjectId(list: readonly ProjectSummary[]) {
    // Runs before showProjects replaces the options, so the select still holds the user's choice.
    // A focused project missing from the list does no harm: showProjects then selects the empty
    // option.
    const isSelected = list.some(({ id }) => id === parts.project.value);
    return isSelected ? parts.project.value : (focusedProjectId() ?? "");
  }

  function showServers(records: readonly McpConnectionSummary[]) {
    // Records with a service id belong to the catalog, so they are left out here.
    state.servers = records.filter(({ serviceId }) => serviceId === null);
    manualServers.show(state.servers, state.projects, state.policy);
  }

  function showFailure(failure: unknown, fallback: string) {
    showError(settingsError(userText(failure), fallback));
  }

  const showError = (title: string) => feedback.show({ variant: "error", title });

  function act(task: () => Promise<unknown>) {
    return oneAtATime(async () => {
      // Remembered before the buttons are disabled, because afterwards the focus may already have
      // fallen back to the body.
      const pressed = document.activeElement as HTMLElement | null;
      parts.save.disabled = true;
      parts.probe.disabled = true;
      try {
        await task();
      } finally {
        parts.save.disabled = false;
        parts.probe.disabled = false;
        // A disabled button loses the keyboard.
        if (document.activeElement === document.body) pressed?.focus();
      }
    });
  }

  /** A server to save: lines of the form are never split, so a blank can be part of a path. */
  function readForm(): McpServerSavePayload {
    const isHttp = parts.transport.value === "http";
    // Command and arguments become one list, one entry per line, trimmed and without empty lines.
    // A command of "run" with the arguments "-v" and "/my dir/x" on two lines gives run, -v, /my
    // dir/x.
    const lines = `${parts.command.value}\n${parts.args.value}`.split("\n");
    return {
      name: parts.name.value,
      transport: isHttp ? "http" : "stdio",
      command: isHttp ? null : lines.map((line) => line.trim()).filter(Boolean),
      url: isHttp ? parts.url.value : null,
      projectId: parts.project.value || null,
      enabled: parts.enabled.checked,
      allProjects: parts.allProjects.checked,
      token: parts.token.value || null,
    };
  }

  function save() {
    return act(async () => {
      const server = readForm();
      // A server needs a project unless it is meant for all of them. This is checked before
      // anything is sent, and the form stays as it was.
      if (!server.allProjects && !server.projectId) {
        return showError("Choose a project before saving an MCP server.");
      }
      feedback.show({ variant: "info", title: "Saving…" });
      try {
        // The order matters: a locked keyring throws here, while the token is still in its field.
        // Once past this, the field is emptied, and the save uses the copy that readForm took.
        if (server.token) await requireOpenKeyring();
        parts.token.value = "";
        showServers(await mcp.save(server));
        feedback.show({ variant: "success", title: "Saved." });
      } catch (failure) {
        showFailure(failure, REJECTED);
      }
    });
  }

  function probe() {
    return act(async () => {
      // Checks the first hand-added server with an HTTPS address, as saved and not as typed in the
      // form. Servers run by a command have no url and are passed over.
      const server = state.servers.find(({ url }) => url?.startsWith("https:"));
      if (!server) return showError("Save an HTTPS server before checking it.");
      feedback.show({ variant: "info", title: "Checking…" });
      try {
        const { status } = await mcp.probe({ id: server.id });
        const variant = status === "up" ? "success" : "error";
        feedback.show({ variant, title: `Saved HTTPS server is ${status}.` });
      } catch (failure) {
        showFailure(failure, "Rejected MCP probe");
      }
    });
  }

  function removeServer({ id, name }: McpConnectionSummary) {
    return act(async () => {
      // The question is asked inside act, so the save and probe buttons stay disabled while the
      // dialog is open.
      if (!(await askConfirm(`Delete MCP server ${name}?`, "Delete", "danger"))) return;
      feedback.clear();
      try {
        showServers(await mcp.delete({ id }));
        feedback.show({ variant: "success", title: "Connection removed." });
      } catch (failure) {
        showFailure(failure, REJECTED);
      }
    });
  }

  parts.save.addEventListener("click", save);
  parts.probe.addEventListener("click", probe);
  // Comes last, since refresh needs the catalog, the list and showError to exist. It reports its
  // own failures, so nobody waits for it.
  void refresh(true);

  // Without force, the catalog leaves its cards in place while the focus is among them.
  return { refreshProjects: () => refresh(false) };
}
