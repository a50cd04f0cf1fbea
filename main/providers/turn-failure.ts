import { simpleFailurePhase } from "../../common/failure-phase";
import type { ProviderTurn } from "../agent/turns/provider-adapter";

/** Ends a turn with a text for the user. `isSaid`: the agent's reply ends with it already. */
export function failTurn(
  { onActivity, onText }: ProviderTurn,
  message: string,
  isSaid = false,
): "failed" {
  onActivity({ op: "finish", phase: simpleFailurePhase(message) });
  if (!isSaid) onText(message, "vantor");
  return "failed";
}
