/*
 * Opens the dialogs that add, replace, edit, copy, move and delete key pairs, and sends each
 * request to the keyring. They are built on openFormDialog: a submit that answers undefined closes
 * the dialog, a text or field problem keeps it open, and a thrown error is shown by the dialog
 * itself. After a successful change onChanged runs with a notice, so that the page can show the
 * new contents. A secret comes from a typed value or from an attached key file, and choosing one
 * discards the other.
 */
import {
  isSecretName,
  type KeyringEntry,
  MAX_SECRET_DESCRIPTION,
  MAX_SECRET_VALUE,
  type SecretDependent,
  type SecretPlace,
  type SecretReference,
  type SecretTransfer,
} from "../../common/keyring";
import { el } from "../shell/element";
import { createOneAtATime } from "../shell/one-at-a-time";
import { requireElement } from "../shell/page-regions";
import { caption, type FormDialog, labelled, openFormDialog } from "./form-dialog";
import { deleteWarning, type KeyringProject, moveBlockedText } from "./key-pair-texts";

/**
 * Needed because the value field itself sets no length limit.
 */
const TOO_LONG = `The value is larger than the Keyring limit of ${MAX_SECRET_VALUE} characters.`;

interface KeyPairDialogsHooks {
  /** Shows what the keyring holds now, then this text. */
  onChanged(notice: string): void;
}

/**
 * Cuts an entry down to what identifies it. The null check also narrows projectId to a string,
 * which the project form of a reference requires; a global reference carries no projectId at all.
 */
function referenceOf({ name, scope, projectId }: KeyringEntry): SecretReference {
  return scope === "project" && projectId !== null
    ? { name, scope, projectId }
    : { name, scope: "global" };
}

/** Values and key files go one way only: no dialog ever shows what is stored. */
export function createKeyPairDialogs({ onChanged }: KeyPairDialogsHooks) {
  const host = requireElement("#keyring-dialogs");
  const { keyring } = vantor;

  // `place` is what gets sent; `scope` is only the wording shown in the caption.
  function openAdd(place: SecretPlace, scope: string) {
    const name = textField(64);
    const description = textField(MAX_SECRET_DESCRIPTION);
    const value = valueField();
    // The dialog is passed as a function because it doesn't exist yet: its body needs these
    // controls first. Reading the constant here would throw.
    const keyFile = createKeyFileControls(value, () => dialog);
    const dialog = openFormDialog(host, {
      title: "Add key pair",
      body: [
        labelled("Reference name (letters, numbers, dots, dashes or underscores)", name),
        labelled("Label / description", description),
        caption(`Scope: ${scope}`),
        labelled("Value", value),
        keyFile.element,
        caption(
          "Values are write-only: once saved, Vantor never shows them. For an SSH private key use Import private key… so the file keeps its line breaks.",
        ),
      ],
      primary: "Create encrypted item",
      focus: name,
      async submit() {
        const reference = name.value.trim();
        const details = { ...place, name: reference, description: description.value };
        const attachmentId = keyFile.attachmentId();
        // An attached file takes its own path, with the name as typed, and skips the checks below.
        // Those are for a typed value.
        if (attachmentId !== undefined) {
          return saveKeyFile({ ...details, attachmentId, replace: false });
        }
        if (reference === "") return { field: name, text: "Enter a reference name." };
        if (!isSecretName(reference)) {
          const text = "Use letters, numbers, dots, dashes or underscores for the name.";
          return { field: name, text };
        }
        if (value.value === "") {
          return { field: value, text: "Enter a value, or import a private key file." };
        }
        // A value of exactly the limit is still accepted.
        if (value.value.length > MAX_SECRET_VALUE) return { field: value, text: TOO_LONG };
        // Only the same name in the same place is a clash. A global "deploy" doesn't stop a
        // project from having its own.
        if (await findStored({ ...place, name: reference })) {
          const text = `A key pair named ${reference} already exists here. Choose another name, or use Replace on the existing one.`;
          return { field: name, text };
        }
        await keyring.put({ ...details, value: value.value });
        // Emptied only after the keyring has accepted it, so a failed request leaves the value in
        // place for another try.
        value.value = "";
        onChanged(`Created ${reference}.`);
        return undefined;
      },
    });
  }

  // The import button is shown for SSH keys only. The controls exist in either case, so submit can
  // ask for an attachment without knowing which case it is; where the button is not shown, the
  // answer is undefined.
  function openReplace(entry: KeyringEntry, isSshKey: boolean) {
    const { name, description } = entry;
    const value = valueField();
    const keyFile = createKeyFileControls(value, () => dialog);
    const dialog = openFormDialog(host, {
      title: "Replace encrypted value",
      body: [
        caption(
          `This overwrites the encrypted value for ${name}. Connections keep using the same reference. The old value cannot be recovered.`,
        ),
        labelled("New value", value),
        ...(isSshKey ? [keyFile.element] : []),
      ],
      primary: "Replace",
      focus: value,
      async submit() {
        const attachmentId = keyFile.attachmentId();
        if (attachmentId !== undefined) {
          // Without a new description the keyring keeps the old one.
          return saveKeyFile({
            ...referenceOf(entry),
            description: "",
            attachmentId,
            replace: true,
          });
        }
        if (value.value === "") {
          return isSshKey ? "Enter a new value or import a key file." : "Enter the new value.";
        }
        if (value.value.length > MAX_SECRET_VALUE) return TOO_LONG;
        const reference = referenceOf(entry);
        // put writes the description together with the value. It is read again here so that a
        // description edited since this entry was listed is not set back to the old text; the
        // listed one serves if the entry is no longer found.
        const now = await findStored(reference);
        await keyring.put({
          ...reference,
          description: now?.description ?? description,
          value: value.value,
        });
        value.value = "";
        onChanged(`Replaced the value of ${name}.`);
        return undefined;
      },
    });
  }

  // Turns the keyring's answer into what a dialog's submit returns: the message on failure, which
  // keeps the dialog open, or undefined on success.
  async function saveKeyFile(request: Parameters<typeof keyring.saveAttached>[0]) {
    const result = await keyring.saveAttached(request);
    if (!result.ok) return result.message;
    onChanged(result.message);
    return undefined;
  }

  function openEdit(entry: KeyringEntry) {
    const description = textField(MAX_SECRET_DESCRIPTION, entry.description);
    const name = textField(128, entry.name);
    // The name identifies the entry and can't be changed here. Read-only, unlike disabled, still
    // lets it be focused and copied.
    name.readOnly = true;
    openFormDialog(host, {
      title: "Edit Key Pair metadata",
      body: [
        labelled("Reference name", name),
        labelled("Label / description", description),
        caption("Metadata changes do not replace the encrypted value."),
      ],
      primary: "Save metadata",
      focus: description,
      async submit() {
        // Sends no value, so the stored secret is not part of this request.
        await keyring.updateMetadata({ ...referenceOf(entry), description: description.value });
        onChanged(`Saved the description of ${entry.name}.`);
        return undefined;
      },
    });
  }

  async function openTransfer(
    action: "copy" | "move",
    entry: KeyringEntry,
    projects: readonly KeyringProject[],
  ) {
    const { name } = entry;
    const isMove = action === "move";
    const [verb, past] = isMove ? ["Move", "Moved"] : ["Copy", "Copied"];
    // Asked before the dialog is built, because the body and the state of the button depend on the
    // answer.
    const dependents = await dependentsOf(entry);
    // The entry's own project is no target. A global entry has a null projectId, so all projects
    // remain.
    const targets = projects.filter(({ id }) => id !== entry.projectId);
    // A copy leaves the original where its connections look for it, so only a move is held back.
    const isBlocked = isMove && dependents.length > 0;
    const project = el(
      "select",
      { disabled: targets.length === 0 },
      ...targets.map(({ id, name }) => el("option", { value: id }, name)),
    );
    const outcome = isMove ? "It leaves its current scope." : "The original stays.";
    // Nothing here calls setEnabled, so a dialog that starts disabled can only be cancelled or
    // closed.
    openFormDialog(host, {
      title: `${verb} to project`,
      body: [
        caption(
          targets.length === 0
            ? "Open another project to copy or move this Key Pair into it."
            : `${verb} ${name} to a project. ${outcome}`,
        ),
        labelled("Project", project),
        ...(isBlocked ? [caption(moveBlockedText(name, dependents))] : []),
      ],
      primary: verb,
      startsDisabled: targets.length === 0 || isBlocked,
      focus: project,
      async submit() {
        // The action doubles as the name of the keyring method, copy or move. The cast is needed
        // because sourceOf builds one loose shape for both scopes.
        await keyring[action]({
          ...sourceOf(entry),
          toScope: "project",
          toProjectId: project.value,
        } as SecretTransfer);
        onChanged(`${past} ${name}.`);
        return undefined;
      },
    });
  }

  async function openDelete(entry: KeyringEntry) {
    const { name } = entry;
    const dependents = await dependentsOf(entry);
    const isUsed = dependents.length > 0;
    const understood = el("input", {
      type: "checkbox",
      // Runs long after `dialog` has been assigned. Clearing the tick disables the button again.
      onchange: () => dialog.setEnabled(understood.checked),
    });
    // Built in either case but put into the dialog only when something uses the entry; with no
    // dependents the sentence would name nobody.
    const warning = [
      caption(deleteWarning(name, dependents)),
      el(
        "label",
        { className: "form-dialog-tick" },
        understood,
        "I understand dependent connections may stop working.",
      ),
    ];
    const dialog = openFormDialog(host, {
      title: "Delete Key Pair",
      body: [caption(`Delete ${name} from the vault?`), ...(isUsed ? warning : [])],
      primary: "Delete",
      startsDisabled: isUsed,
      async submit() {
        // Sent only when the user was shown the dependents and ticked the box. If the lookup
        // failed, or a connection began to use the entry later, the request goes without it and
        // the keyring decides.
        const acknowledged = isUsed ? { acknowledgeDependents: true } : {};
        await keyring.delete({ ...referenceOf(entry), ...acknowledged });
        onChanged(`Deleted ${name}.`);
        return undefined;
      },
    });
  }

  // The dialogs ask the keyring first: a second click meanwhile would open a second one.
  const oneAtATime = createOneAtATime();
  // Adding, replacing and editing open their dialog without waiting for anything, so they need no
  // guard against a second click.
  return {
    openAdd,
    openReplace,
    openEdit,
    openTransfer: (...transfer: Parameters<typeof openTransfer>) =>
      oneAtATime(() => openTransfer(...transfer)),
    openDelete: (entry: KeyringEntry) => oneAtATime(() => openDelete(entry)),
  };
}

/** Connections that can't be told count as none here; the keyring looks again for itself. */
export function dependentsOf(entry: KeyringEntry): Promise<SecretDependent[]> {
  return vantor.keyring.dependents(referenceOf(entry)).catch(() => []);
}

/**
 * Spreading false adds nothing, so fromProjectId is left out for a global entry and not sent as
 * null.
 */
function sourceOf({ name, scope, projectId }: KeyringEntry) {
  return { name, fromScope: scope, ...(projectId !== null && { fromProjectId: projectId }) };
}

/** Asked anew: another window may have added or changed it, and that would be overwritten. */
async function findStored(secret: SecretReference): Promise<KeyringEntry | undefined> {
  // Entries hold null as the project of a global secret. Giving the reference the same null lets
  // one comparison serve both scopes.
  const projectId = secret.scope === "project" ? secret.projectId : null;
  const entries = await vantor.keyring.list();
  return entries.find((entry) => entry.name === secret.name && entry.projectId === projectId);
}

function textField(maxLength: number, value = "") {
  return el("input", { type: "text", autocomplete: "off", spellcheck: false, maxLength, value });
}

/** Without a `maxLength`: a pasted value would be cut, and nobody could see it. */
function valueField() {
  return el("input", { type: "password", autocomplete: "off" });
}

/** Lets the user pick a key file, which stays in the main process until it is saved. */
function createKeyFileControls(value: HTMLInputElement, dialog: () => FormDialog) {
  let attachmentId: string | undefined;
  const attached = el("p", { className: "text-muted", ariaLive: "polite" });
  const pick = el("button", { type: "button", onclick: attach }, "Import private key…");

  // Only a successful pick changes the attachment. After a cancelled or failed one, an earlier
  // file stays attached.
  async function attach() {
    pick.disabled = true;
    try {
      const result = await vantor.keyring.attachSshKey();
      if (result.ok) {
        attachmentId = result.attachmentId;
        // Setting the value from code fires no input event, so the listener below doesn't drop the
        // attachment that was just made.
        value.value = "";
        attached.textContent = `Attached: ${result.fileName} (${result.keyType}). Save to store it encrypted. Typing a value replaces this attachment.`;
        // Takes away an earlier message, such as the one asking for a value.
        dialog().setError("");
      } else if (!result.cancelled) dialog().setError(result.message);
    } catch {
      dialog().setError("The key file could not be read.");
    }
    pick.disabled = false;
    // A disabled button loses the keyboard.
    if (document.activeElement === document.body) pick.focus();
  }

  // Typing drops the file, so what is saved is what the user entered last.
  value.addEventListener("input", () => {
    attachmentId = undefined;
    attached.textContent = "";
  });

  return {
    element: el("div", { className: "form-dialog-key-file" }, pick, attached),
    // A function, because the id changes while the dialog is open; a plain property would stay
    // undefined.
    attachmentId: () => attachmentId,
  };
}
