import { DISK_FAULTS } from "../../common/disk-faults";

const FAULTS: Partial<Record<string, string>> = {
  ...DISK_FAULTS,
  EACCES: "Vantor may not write to its folder",
  EPERM: "Vantor may not write to its folder",
};

/** Why something could not be written to Vantor's own folder, as the end of a sentence. */
export function diskFault(error: unknown): string {
  const { code = "" } = error as NodeJS.ErrnoException;
  return FAULTS[code] ?? (code ? `the disk reports ${code}` : "the disk has failed");
}
