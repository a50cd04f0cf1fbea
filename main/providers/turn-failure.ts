import { simpleFailurePhase } from "../../common/failure-phase";
import type { ProviderTurn } from "../agent/turns/provider-adapter";

/** Ends a turn with a text for the user. */
export function failTurn({ onActivity, onText }: ProviderTurn, message: string): "failed" {
  onActivity({ op: "finish", phase: simpleFailurePhase(message) });
  onText(message, "vantor");
  return "failed";
}
