/** What the bar at the foot of the window shows. */
export interface StatusStripSnapshot {
  keyringUnlocked: boolean;
  brokerListening: boolean;
  /** The broker could not start for the last turn that wanted it. */
  brokerAttachFailed: boolean;
  brokerActive: boolean;
  runtimeMessage: string;
  /** That chats or jobs can't be saved, and why. Empty as long as they are. */
  unsaved: string;
  grantLabel: string;
  /** One folder a line. */
  grantTooltip: string;
  projectRoots: string[];
  knowledgeAccessible: string[];
}
