/*
 * Connects the inputs for theme, accents, fonts and sizes to the stored appearance and writes the
 * result as style properties on the root element. An edit goes out as a patch, and the appearance
 * that comes back, not the typed text, is what gets kept and painted. Painting hangs on the theme
 * event, so its listener has to be in place before the appearance is first shown at the end of the
 * mount.
 */
import { isOneOf } from "../../../common/checks";
import { type Appearance, type ThemeChoice, themes } from "../../../common/settings";
import { el } from "../element";
import { findElement, requireElement } from "../page-regions";
import { parseAccent } from "./accent-colors";
import {
  appearanceStyles,
  effectiveAppearance,
  LIGHT_ACCENT_STYLE_KEYS,
} from "./appearance-styles";
import { currentTheme, type ResolvedTheme, type ShowTheme } from "./theme";

interface AppearanceHooks {
  showTheme: ShowTheme;
  /** Shown when the stored appearance can't be read. */
  fallbackTheme: ThemeChoice;
}

/**
 * The keys double as property names in a patch, the values are element ids. Fields listed here are
 * sent as strings, those in SIZE_FIELDS as numbers or null.
 */
const TEXT_FIELDS = {
  accentPrimary: "appearance-primary-accent",
  accentSecondary: "appearance-secondary-accent",
  uiFont: "appearance-ui-font",
  monoFont: "appearance-mono-font",
  editorFont: "appearance-editor-font",
} as const;
const SIZE_FIELDS = {
  baseFontSize: "appearance-base-size",
  editorFontSize: "appearance-editor-size",
  proseLineHeight: "appearance-line-height",
  paragraphSpacing: "appearance-paragraph-spacing",
} as const;
type Field = keyof typeof TEXT_FIELDS | keyof typeof SIZE_FIELDS;

/** The Appearance page, and with it the user's colours, fonts and sizes on the whole window. */
export async function mountAppearance({ showTheme, fallbackTheme }: AppearanceHooks) {
  const theme = requireElement("select#theme");
  const fields = new Map<Field, HTMLInputElement>();
  for (const [field, id] of Object.entries({ ...TEXT_FIELDS, ...SIZE_FIELDS })) {
    fields.set(field as Field, required(findElement(`input#${id}`)));
  }
  const hints = (["accentPrimary", "accentSecondary"] as const).map((accent) => {
    const hint = el("p", { hidden: true, role: "status" }, "Use six digits, such as #E69405.");
    fields.get(accent)?.previousElementSibling?.append(hint);
    return [accent, hint] as const;
  });
  const reset = required(findElement("button#appearance-reset"));
  const warning = required(findElement("#appearance-contrast"));

  // A failed read ends like an empty one: the fallback theme is shown and no listener is attached,
  // so the inputs send nothing.
  const stored = await vantor.appearance.get().catch(() => undefined);
  if (!stored) {
    showTheme(fallbackTheme);
    return;
  }
  let appearance: Appearance = stored;

  function paint(resolved: ResolvedTheme, spared?: Element | null) {
    const { style } = document.documentElement;
    const styles = appearanceStyles(appearance, resolved);
    // Properties from an earlier paint stay on the root element until they are removed. After a
    // switch from light with an own accent to dark, the old light values would otherwise remain.
    for (const token of LIGHT_ACCENT_STYLE_KEYS) if (!styles[token]) style.removeProperty(token);
    for (const [token, value] of Object.entries(styles)) style.setProperty(token, value);

    const effective = effectiveAppearance(appearance, resolved);
    for (const [accent, hint] of hints) {
      const own = appearance[accent] ?? "";
      const isColor = own.trim() === "" || parseAccent(own) !== undefined;
      fields.get(accent)?.setAttribute("aria-invalid", String(!isColor));
      hint.hidden = isColor;
    }
    for (const [field, input] of fields) {
      if (input === spared) continue;
      // A stored choice is shown just as it is stored, so "3366ff" stays "3366ff". Without one,
      // the dark theme's primary accent appears in capitals as "#E69405".
      const own = String(effective[field]);
      input.value = String(
        appearance[field] ?? (field.startsWith("accent") ? own.toUpperCase() : own),
      );
    }
    warning.textContent = effective.warnings;
    warning.hidden = effective.warnings === "";
  }

  function show(answer: Appearance) {
    appearance = answer;
    // The event that follows paints all but the field that the user is in.
    showTheme(appearance.baseTheme);
  }

  async function save(change: Partial<Appearance>, field?: HTMLInputElement) {
    const sent = field?.value;
    const answer = await vantor.appearance.patch(change).catch(() => undefined);
    // What was refused stays in its field, so that it can be mended.
    if (!answer) return;
    show(answer);
    // The theme event spares the focused field, so a change confirmed with Enter is painted here
    // instead. If the user typed on during the wait, the text no longer equals what was sent and
    // is left alone.
    if (field === document.activeElement && field?.value === sent) paint(currentTheme());
  }

  document.addEventListener("vantor-theme", ({ detail }: CustomEventInit<ResolvedTheme>) =>
    paint(detail ?? currentTheme(), document.activeElement),
  );
  theme.addEventListener("change", () => {
    if (isOneOf(theme.value, themes)) save({ baseTheme: theme.value });
  });
  for (const field of Object.keys(TEXT_FIELDS) as (keyof typeof TEXT_FIELDS)[]) {
    const input = fields.get(field);
    // Not when it is merely left: the theme's own value would become the user's choice.
    input?.addEventListener("change", () => save({ [field]: input.value }, input));
  }
  for (const field of Object.keys(SIZE_FIELDS) as (keyof typeof SIZE_FIELDS)[]) {
    const input = fields.get(field);
    input?.addEventListener("change", () => {
      // An emptied number field yields NaN, which is sent as null, the mark for no choice. Once {
      // baseFontSize: null } is accepted, the field shows the default 13.
      const size = input.valueAsNumber;
      save({ [field]: Number.isNaN(size) ? null : size }, input);
    });
    // A wheel that scrolls the page would turn the number that was typed last.
    input?.addEventListener("wheel", () => input.blur(), { passive: true });
  }
  reset.addEventListener("click", () => vantor.appearance.reset().then(show, () => undefined));

  show(appearance);
}

function required<T>(element: T | null): T {
  if (!element) throw new Error("Missing appearance");
  return element;
}
