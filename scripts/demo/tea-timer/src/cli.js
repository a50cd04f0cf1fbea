/*
 * Looks up a tea by name, green by default, and counts down its time on a single line of the
 * terminal.
 */
import { teas } from "./teas.js";
import { brew, formatTime } from "./timer.js";

const [name = "green"] = process.argv.slice(2);
const tea = teas[name];
if (tea) {
  console.log(`Heat the water to ${tea.water} °C.`);
  await brew(tea.seconds, (left) => process.stdout.write(`\r${formatTime(left)} `));
  console.log("\nYour tea is ready.");
} else {
  console.error(`I know ${Object.keys(teas).join(", ")}.`);
  process.exitCode = 1;
}
