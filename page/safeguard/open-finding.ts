import type { FindingReference } from "../../common/safeguard-findings";
import { lastPathPiece } from "./folder-report";

export interface FindingOpener {
  showEditor(): void;
  /** True when the file is what the user sees now. */
  openGrantedFile(rootId: string, relativePath: string, name: string): Promise<boolean>;
  /** Both count from 0. */
  revealPosition(line: number, column: number): void;
  setStatus(text: string): void;
  closeReport(): void;
}

/** Opens a finding's file at its line. Answers false when there is nothing to open. */
export async function navigateSafeguardFinding(
  finding: FindingReference,
  opener: FindingOpener,
): Promise<boolean> {
  const location = await vantor.safeguardScope.open(finding);
  if ("error" in location) {
    opener.setStatus(location.error);
    return false;
  }
  const { rootId, relativePath } = location;
  opener.showEditor();
  const name = lastPathPiece(relativePath);
  const isShown = await opener.openGrantedFile(rootId, relativePath, name);
  if (isShown && finding.line > 0) opener.revealPosition(finding.line - 1, 0);
  opener.closeReport();
  return true;
}
