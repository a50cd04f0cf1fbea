import type { AttachmentChip } from "../../common/composer";
import { elements } from "../shell/elements";
import { userText } from "../shell/user-text";
import { attachmentTile } from "./attachment-tile";
import type { PanelState } from "./chat-state";

const NO_FILE = "This can't be dropped here. Copy it where it is, and paste it into the message.";

/** The files that go out with the next message. The main process keeps them; here they are shown. */
export function mountAttachments(panel: PanelState, redraw: () => void) {
  const { row, error, frame, prompt, attach } = elements({
    row: "#agent-attachments",
    error: "#agent-paste-error",
    /** Files dropped anywhere on it are attached. */
    frame: ".composer",
    prompt: "textarea#agent-prompt",
    attach: "button#agent-attach",
  });
  let drawn = "";

  function setError(text: string) {
    error.textContent = text;
    error.hidden = text === "";
  }

  async function change(request: () => Promise<AttachmentChip[]>, fallback: string) {
    const chat = panel.current;
    try {
      const attachments = await request();
      setError("");
      if (chat === panel.current) panel.attachments = attachments;
      redraw();
    } catch (failure) {
      setError(userText(failure) || fallback);
      // Of several files the first ones may have been taken.
      await refresh();
    }
  }

  async function remove({ id }: AttachmentChip) {
    // The button goes with its file, and the keyboard must not be left nowhere.
    prompt.focus();
    await change(() => vantor.composer.remove({ id }), "Could not attach files.");
  }

  /** After another chat is shown. */
  async function refresh() {
    const chat = panel.current;
    const attachments = await vantor.composer.list().catch(() => undefined);
    if (!attachments || chat !== panel.current) return;
    panel.attachments = attachments;
    redraw();
  }

  let isPicking = false;
  attach.addEventListener("click", async () => {
    // A double click asks for one dialog, not for two.
    if (isPicking) return;
    isPicking = true;
    setError("");
    await change(vantor.composer.pick, "Could not attach files.");
    isPicking = false;
    // On the button, a blank in the message would open the dialog again.
    if (document.activeElement === attach) prompt.focus();
  });

  prompt.addEventListener("paste", (event) => {
    const items = [...(event.clipboardData?.items ?? [])];
    if (!items.some(({ type }) => type.startsWith("image/"))) return;
    event.preventDefault();
    void change(vantor.composer.paste, "Could not paste image.");
  });

  let depth = 0;
  const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("Files");
  const setDepth = (next: number) => {
    depth = Math.max(0, next);
    frame.classList.toggle("composer-dropping", depth > 0);
  };
  for (const type of ["dragenter", "dragover"] as const) {
    frame.addEventListener(type, (event) => {
      if (!carriesFiles(event) || !event.dataTransfer) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
      if (type === "dragenter") setDepth(depth + 1);
    });
  }
  frame.addEventListener("dragleave", () => setDepth(depth - 1));
  frame.addEventListener("drop", (event) => {
    setDepth(0);
    const files = [...(event.dataTransfer?.files ?? [])];
    if (!carriesFiles(event) && files.length === 0) return;
    event.preventDefault();
    const paths = vantor.composer.paths(files);
    // Web browsers hand over a picture that is no file on the disk.
    if (paths.length === 0) setError(NO_FILE);
    else void change(() => vantor.composer.drop({ paths }), "Could not attach dropped files.");
  });

  return {
    refresh,
    draw() {
      const { current, attachments } = panel;
      const next = JSON.stringify([current?.id, attachments]);
      // What has not changed is left alone: one may just be being clicked.
      if (!current || next === drawn) return;
      drawn = next;
      row.hidden = attachments.length === 0;
      row.replaceChildren(
        ...attachments.map((attachment) =>
          attachmentTile(current.id, attachment, () => remove(attachment)),
        ),
      );
    },
  };
}
