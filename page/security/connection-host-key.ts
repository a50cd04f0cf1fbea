/*
 * Offers a button that reads a server's host key and a panel in which the user accepts or cancels
 * it. fetchKey checks the address, asks the main process and passes a good answer to confirm,
 * whose "Use this key" button is the one place that writes to the form. Editing the host or port
 * resets the panel, so a key on display belongs to the address in the form.
 */
import { el } from "../shell/element";
import { guidance } from "./connection-fields";
import { hostKeyFetchProblem, hostKeyNotes } from "./connection-rules";

const IDLE =
  "Reads the server's public key, like the first-connection prompt in a terminal. No credentials are sent.";

interface HostKeyFields {
  host: HTMLInputElement;
  port: HTMLInputElement;
  hostKey: HTMLTextAreaElement;
}

/** Fetches a server's key. It reaches the form only when the user has confirmed its fingerprint. */
export function createHostKeyFetch({ host, port, hostKey }: HostKeyFields): HTMLElement[] {
  const status = guidance(IDLE);
  // The tabIndex of -1 lets code focus the panel without making it a tab stop.
  const panel = el("div", { className: "connection-host-key", hidden: true, tabIndex: -1 });
  const fetch = el("button", { type: "button", onclick: fetchKey }, "Fetch host key");

  function reset() {
    panel.replaceChildren();
    panel.hidden = true;
    status.textContent = IDLE;
  }

  // Trims and converts the same way before and after the request, so added spaces do not count as
  // another server.
  const target = () => ({ host: host.value.trim(), port: Number(port.value) });

  async function fetchKey() {
    reset();
    const asked = target();
    const problem = hostKeyFetchProblem(asked.host, asked.port);
    if (problem !== undefined) {
      status.textContent = problem;
      return;
    }
    // Stays disabled until the answer arrives, so two requests cannot overlap.
    fetch.disabled = true;
    status.textContent = `Contacting ${asked.host}:${asked.port}… no credentials are sent.`;
    // A rejected call becomes an ordinary failed answer, so the code below always runs and enables
    // the button again.
    const answer = await vantor.connections
      .fetchHostKey(asked)
      .catch(() => ({ ok: false as const, message: "The host key could not be read." }));
    fetch.disabled = false;
    // A disabled button loses the keyboard.
    if (document.activeElement === document.body) fetch.focus();
    // Meanwhile the form may be about another server.
    const now = target();
    // If port 22 was asked and the form now says 2222, the answer is dropped without a message.
    if (now.host !== asked.host || now.port !== asked.port) return;
    if (answer.ok) confirm(answer);
    else status.textContent = answer.message;
  }

  function confirm(fetched: Parameters<typeof hostKeyNotes>[0]) {
    status.textContent = "";
    const use = () => {
      hostKey.value = fetched.hostKey;
      // Setting a value from code fires no event, so one is sent for listeners on the field or
      // above it.
      hostKey.dispatchEvent(new Event("input", { bubbles: true }));
      reset();
      // Must follow reset, which puts the idle text back.
      status.textContent = "Host key filled in. Save the connection to pin it.";
      hostKey.focus();
    };
    const cancel = () => {
      reset();
      fetch.focus();
    };
    panel.replaceChildren(
      el("strong", {}, `The server presented a ${fetched.keyType} host key.`),
      el("code", {}, fetched.fingerprint),
      ...hostKeyNotes(fetched, hostKey.value).map((note) => el("p", {}, note)),
      el(
        "div",
        { className: "connection-host-key-actions" },
        el("button", { type: "button", onclick: use }, "Use this key"),
        el("button", { type: "button", onclick: cancel }, "Cancel"),
      ),
    );
    panel.hidden = false;
    // Not its button, and only for whoever has waited: a key meant for elsewhere would accept it.
    if (document.activeElement === fetch) panel.focus();
  }

  // Covers edits during the request as well as after it.
  for (const field of [host, port]) field.addEventListener("input", reset);
  return [el("div", { className: "connection-fetch" }, fetch, status), panel];
}
