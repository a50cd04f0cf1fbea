import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const PROGRAMS = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];

const INSTALLED = [
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
  "C:\\Program Files (x86)\\Google\\Chrome\\Application\\chrome.exe",
  "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe",
];

/** The first installed browser that can show Vantor's window. */
export function findBrowser(): string {
  const onPath = (process.env.PATH ?? "")
    .split(delimiter)
    // An empty one would mean the folder that Vantor was started in.
    .filter(Boolean)
    .flatMap((folder) => PROGRAMS.map((program) => join(folder, program)));
  const found = [...onPath, ...INSTALLED].find(isExecutable);
  if (!found) throw new Error("Vantor needs Chromium, Chrome or Edge, and found none of them.");
  return found;
}

function isExecutable(path: string) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
