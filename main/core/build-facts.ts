import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";

// Set by the build. Tests run the sources themselves and count as a checkout.
declare const __VANTOR_PACKAGED__: boolean | undefined;
declare const __VANTOR_VERSION__: string | undefined;

/** False in a checkout. No environment variable can change it. */
export const isPackaged = typeof __VANTOR_PACKAGED__ === "undefined" ? false : __VANTOR_PACKAGED__;

export const applicationVersion =
  typeof __VANTOR_VERSION__ === "undefined" ? "0.0.0" : __VANTOR_VERSION__;

/** The application's own executable, where a script is to be run by it. */
export const applicationExecutable = process.execPath;

export interface AppImage {
  /** Holds all of Vantor, and replaces itself with the next version. */
  file: string;
  /** Where it has unpacked itself. */
  folder: string;
}

/** What the program that this one comes from says of itself: it may be any, not only Vantor. */
export const inheritedAppImage = takeAppImage();

/** Terminals and agents pass their environment on, and the next program would take it for its own. */
function takeAppImage(): AppImage | undefined {
  const { APPIMAGE: file, APPDIR: folder } = process.env;
  delete process.env.APPIMAGE;
  delete process.env.APPDIR;
  return file && folder ? { file, folder } : undefined;
}

/** Holds Vantor's own packages. Sources and built programs lie equally deep in it. */
export const appFolder = join(import.meta.dirname, "..", "..");

/** For what an installation brings along beside the application. */
export const resourcesFolder = join(appFolder, "resources");

/** The folder that the system keeps for applications' data of this user. */
function applicationDataFolder(): string {
  const { APPDATA, XDG_CONFIG_HOME: chosen } = process.env;
  if (process.platform === "win32") return APPDATA ?? join(homedir(), "AppData", "Roaming");
  const isMac = process.platform === "darwin";
  // The demo and the tests keep their data apart by it, on macOS too.
  if (chosen && isAbsolute(chosen) && !(isMac && isPackaged)) return chosen;
  return isMac ? join(homedir(), "Library", "Application Support") : join(homedir(), ".config");
}

/** Every store lies below this folder. A checkout never touches an installed build's stores. */
export function userDataRoot(): string {
  return join(applicationDataFolder(), isPackaged ? "Vantor" : "Vantor Dev");
}
