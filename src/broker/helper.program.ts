import { exchange } from "./exchange";

/**
 * Stands beside an agent for as long as its turn may use the saved connections. It looks from outside
 * whether the broker answers, as the agent's own tools will need it to, and then waits to be ended.
 */
const { VANTOR_BROKER_SOCKET: address = "", VANTOR_BROKER_TOKEN: token = "" } = process.env;

// The input ends with Vantor, however that ends.
process.stdin.on("end", () => process.exit()).resume();

const answer = await exchange({ address, request: { v: 1, op: "ping", token } });
if (!("reply" in answer)) {
  console.error("The broker does not answer.");
  process.exit(1);
}
