import type { ClaudeAccountConnection, CursorConnection } from "../../../common/provider-snapshots";
import type { ProviderAdapter } from "../../agent/turns/provider-adapter";

interface AccountSession<View> {
  view(): View;
  /** This provider is the saved default. */
  setSelected(selected: boolean): void;
  /** The program that the user has set; null looks for it. */
  setOverride(path: string | null): void;
  /** Starts a sign-in in the browser, unless the user is signed in. */
  connect(): Promise<View>;
  disconnect(): Promise<View>;
  /** The provider as the agent host uses it. */
  adapter: ProviderAdapter;
  /** Vantor quits. */
  stop(): void;
}

export interface ClaudeAccountSession extends AccountSession<ClaudeAccountConnection> {
  /** Asks the command line for the state of the sign-in. */
  status(): Promise<ClaudeAccountConnection>;
}

export interface CursorAccountSession extends AccountSession<CursorConnection> {
  setPreferences(preferences: { enabled: Record<string, boolean>; selected: string | null }): void;
  /** Without `force` the answer may be up to 15 seconds old. */
  status(force?: boolean): Promise<CursorConnection>;
  /** The file is a working Cursor command line. */
  acceptPath(file: string): Promise<boolean>;
  /** Tells that the file that the user picked is none. */
  rejectPath(): CursorConnection;
}
