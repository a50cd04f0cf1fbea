/*
 * Resolves a theme choice to dark or light, records both the choice and the result on the root
 * element, and then announces the result with a "vantor-theme" event. A choice of "system" repeats
 * this whenever the system's colour scheme changes, until it is stopped.
 */
import type { ThemeChoice } from "../../../common/settings";
import { requireElement } from "../page-regions";

export type ResolvedTheme = "dark" | "light";
type ApplyTheme = (preference: ThemeChoice) => () => void;
export type ShowTheme = (theme: ThemeChoice) => void;

const systemIsDark = () => window.matchMedia("(prefers-color-scheme: dark)");

/**
 * Anything but the two fixed themes, even a missing attribute, falls back to the system.
 */
function resolveTheme(preference: unknown, systemDark: boolean): ResolvedTheme {
  if (preference === "light" || preference === "dark") return preference;
  return systemDark ? "dark" : "light";
}

export function currentTheme(): ResolvedTheme {
  return resolveTheme(document.documentElement.dataset.theme, systemIsDark().matches);
}

/** Follows the system where the preference says so, until the returned function is called. */
const applyTheme: ApplyTheme = (preference) => {
  const media = systemIsDark();
  const apply = () => {
    const detail = resolveTheme(preference, media.matches);
    document.documentElement.dataset.theme = detail;
    document.documentElement.dataset.themePreference = preference;
    document.dispatchEvent(new CustomEvent<ResolvedTheme>("vantor-theme", { detail }));
  };
  apply();
  if (preference !== "system") return () => undefined;
  media.addEventListener("change", apply);
  return () => media.removeEventListener("change", apply);
};

/** Shows one theme at a time, in the window and in the control that chooses it. */
export function createThemeShow(): ShowTheme {
  const control = requireElement("select#theme");
  let stopFollowing: ReturnType<ApplyTheme> | undefined;
  return (theme) => {
    control.value = theme;
    // The old choice must stop following first; otherwise a later change of the system would
    // overwrite a fixed theme.
    stopFollowing?.();
    stopFollowing = applyTheme(theme);
  };
}
