/** What the bar at the foot of the window shows. */
export interface StatusStripSnapshot {
  keyringUnlocked: boolean;
  brokerListening: boolean;
  /** The broker could not start for the last turn that wanted it. */
  brokerAttachFailed: boolean;
  brokerActive: boolean;
  runtimeMessage: string;
  /** Why what agents answer can't be saved, as the end of a sentence. Empty as long as it is. */
  unsavedReason: string;
  grantLabel: string;
  /** One folder a line. */
  grantTooltip: string;
  projectRoots: string[];
  knowledgeAccessible: string[];
}
