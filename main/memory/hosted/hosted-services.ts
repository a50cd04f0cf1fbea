/*
 * Builds the memory settings, the hosted sync and the queue of job summaries around one settings
 * store and one data folder. A settled job goes into the queue, and the passes of the sync take it
 * out again. Services behind `later` are looked up when a callback runs, not while these are being
 * built.
 */
import { quietly } from "../../../base/quietly";
import type { Job } from "../../../common/jobs";
import type { ReadyServices, Services } from "../../services";
import { createHostedSync, type HostedSync } from "./hosted-sync";
import { createJobWritebacks } from "./job-writebacks";
import { createMemorySettings, type MemorySettings } from "./memory-settings";
import { createQuorleStore, type QuorleStore } from "./quorle-file";

export interface HostedMemoryServices {
  memoryFile: QuorleStore;
  memorySettings: MemorySettings;
  hostedSync: HostedSync;
  /** The hosted memory is told of it by and by. */
  noteSettledJob(job: Job): void;
}

export function createHostedMemoryServices(
  { userDataRoot, settings }: ReadyServices,
  later: () => Services,
): HostedMemoryServices {
  // Shared by the settings and the sync, so a change made in the settings is what the next pass
  // loads.
  const memoryFile = createQuorleStore(userDataRoot);
  const keyring = () => later().requireKeyring();
  const writebacks = createJobWritebacks(userDataRoot);
  return {
    memoryFile,
    memorySettings: createMemorySettings({
      file: memoryFile,
      settings,
      keyring,
      accountStatus: () => later().requireAccount().status(),
      // Drops the shared answers, so that nobody is shown the state from before the change.
      onChange: () => later().memoryLooks.forget(),
    }),
    hostedSync: createHostedSync({
      userDataRoot,
      settings: memoryFile,
      keyring,
      projectRoots: async () => (await later().projectRoots.loadProjects()).map(({ path }) => path),
      scanMemoryDocuments: () => later().scanMemoryDocuments({ forAgents: true }),
      writebacks,
    }),
    noteSettledJob(job) {
      void quietly(async () => {
        // While memory is off, nobody would ever empty the queue.
        if ((await memoryFile.load()).enabled) await writebacks.add(job);
      });
    },
  };
}
