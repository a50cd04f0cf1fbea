/** Folders that tools build, fetch or keep: nobody looks for anything in there. */
export const TOOL_FOLDERS = [
  ".git",
  "node_modules",
  "build",
  "vendor",
  "third_party",
  ".venv",
  "__pycache__",
  ".vs",
  ".idea",
  "bin",
  "obj",
  "dist",
  "out",
  ".tmpcl",
];
