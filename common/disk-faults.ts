/** What is wrong with a disk that takes nothing more, by the system's own code. */
export const DISK_FAULTS = {
  ENOSPC: "the disk is full",
  EDQUOT: "the disk is full",
  EROFS: "the disk can only be read",
} as const;

/** A network mount that is gone may keep whoever looks at it waiting for ever. */
export const DISK_SILENT = "The disk does not answer.";
