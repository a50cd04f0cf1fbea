import { KEY_NOTICES } from "../../common/api-key-notices";
import { elements } from "../shell/elements";
import { type ProviderCard, STATUS_UNREADABLE } from "./provider-card";

export interface KeyTarget {
  title: string;
  card: ProviderCard;
  request(payload: { key: string }): Promise<{ connected: boolean; detail: string }>;
}

/** Asks for an API key. It is handed on at once, and nothing of it stays in the page. */
export function mountKeyDialog(onProviderReady: () => void) {
  const { dialog, title, input, error, save, cancel } = elements({
    dialog: "dialog#openai-api-key-dialog",
    title: "#openai-api-key-title",
    input: "input#openai-api-key-input",
    error: "#openai-api-key-error",
    save: "button#openai-api-key-save",
    cancel: "button#openai-api-key-cancel",
  });
  let target: KeyTarget | undefined;

  async function saveKey() {
    const key = input.value.trim();
    input.value = "";
    error.textContent = key === "" ? KEY_NOTICES.required : "";
    if (key === "" || !target) return;
    const asked = target;
    save.disabled = true;
    const problem = await connect(asked, key);
    // Cancelled meanwhile, the dialog may be asking for another key by now.
    if (target !== asked) return;
    save.disabled = false;
    if (problem) error.textContent = problem;
    else dialog.close();
  }

  /** Why the provider is not connected; empty when it is. */
  async function connect({ card, request }: KeyTarget, key: string) {
    try {
      const view = await request({ key });
      card.paint(view);
      onProviderReady();
      return view.connected ? "" : view.detail || "The API key was not saved.";
    } catch {
      return STATUS_UNREADABLE;
    }
  }

  /** Nobody is to type a key that can't be kept. */
  async function checkKeyring(asked: KeyTarget) {
    const { state } = await vantor.keyring.status();
    if (target !== asked || state === "unlocked") return;
    error.textContent = KEY_NOTICES[state === "absent" ? "absent" : "locked"];
    input.disabled = true;
    save.disabled = true;
    cancel.focus();
  }

  dialog.addEventListener("submit", (event) => {
    event.preventDefault();
    void saveKey();
  });
  cancel.addEventListener("click", () => dialog.close());
  dialog.addEventListener("close", () => {
    input.value = "";
    // The button that opened the dialog is disabled once the provider is connected.
    target?.card.keepFocus();
    target = undefined;
  });

  return function open(next: KeyTarget) {
    target = next;
    title.textContent = next.title;
    input.value = "";
    error.textContent = "";
    input.disabled = false;
    save.disabled = false;
    dialog.showModal();
    input.focus();
    // What can't be read now shows when the key is saved.
    void checkKeyring(next).catch(() => undefined);
  };
}
