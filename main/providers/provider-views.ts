import { isModelId } from "../../common/model-ids";
import {
  isClaudeApiDetail,
  isCursorNote,
  isOpenAiDetail,
  isPublicLabel,
  isPublicPath,
  isPublicText,
  KEY_SAVED,
  MAX_TEXT_LENGTH,
  type ModelRow,
  type ProviderConnections,
} from "../../common/provider-snapshots";
import type { ProviderId } from "../../common/settings";

type View = ProviderConnections[ProviderId];

/**
 * The view as the page takes it. Its texts come from outside programs and services, and the page
 * refuses a whole view for one text that it may not show: an address, a path, an error of a server.
 */
export function publicView<V extends View>(view: V): V {
  const fields = Object.entries(view).map(([name, value]) => {
    const shown = SHOWN[name];
    return [name, shown ? shown(value, view) : value];
  });
  return Object.fromEntries(fields) as V;
}

// biome-ignore lint/suspicious/noExplicitAny: each takes the field that it is named for.
const SHOWN: Record<string, (value: any, view: View) => unknown> = {
  stateLabel: (label, { connected }) => publicLabel(label, connected),
  authLabel: (label, { connected }) => publicLabel(label, connected),
  detail: publicDetail,
  note: (note) => (isCursorNote(note) ? note : publicText(note)),
  codexPath: (path) => (isPublicPath(path) ? path : null),
  cliPath: (path) => (isPublicPath(path) ? path : null),
  selectedModel: (id) => (isModelId(id) ? id : null),
  models: (rows: ModelRow[]) => rows.filter(({ id }) => isModelId(id)).flatMap(publicRow),
  families: (rows: { id: string; label: string }[]) => rows.flatMap(publicRow),
};

function publicLabel(label: string, connected: boolean) {
  return publicText(label) || (connected ? "Connected" : "Not connected");
}

function publicDetail(detail: string, { id, connected }: View): string {
  if (id !== "openai-api" && id !== "claude-api") return publicText(detail);
  const isShown = id === "openai-api" ? isOpenAiDetail : isClaudeApiDetail;
  if (isShown(detail)) return detail;
  // Connected, it is the masked key.
  return connected ? KEY_SAVED : publicText(detail);
}

/** Without the addresses, and cut when it is long. Empty when a credential may be in it. */
function publicText(text: string): string {
  // Only whole runs are tried: with each letter of a long one it would take seconds.
  const short = text.replace(/(?<!\S)\S*http\S*/g, "…").slice(0, MAX_TEXT_LENGTH);
  return isPublicText(short) ? short : "";
}

/** Its id stands for a label that can't be shown. What has neither is left out. */
function publicRow<Row extends { id: string; label: string }>(row: Row): Row[] {
  const label = [row.label, row.id].find(isPublicLabel);
  return label ? [{ ...row, label }] : [];
}
