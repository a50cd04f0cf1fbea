import type { MessageBus } from "@homebridge/dbus-native";
import type { PowerEvent } from "./desktop";

interface Signal {
  member?: string;
  body?: unknown[];
}

const SYSTEM_SIGNALS = [
  "interface='org.freedesktop.login1.Manager',member='PrepareForSleep'",
  "interface='org.freedesktop.login1.Session',member='Lock'",
];
/** Each desktop announces its screen lock under a name of its own. */
const SESSION_SIGNALS = ["freedesktop", "gnome", "cinnamon", "mate", "xfce"].map(
  (name) => `interface='org.${name}.ScreenSaver',member='ActiveChanged'`,
);

const LOOK_MS = 5000;
const SLEPT_MS = 15_000;

/**
 * Sleep and screen lock as Linux tells them over D-Bus. Waking up is noticed everywhere, also where
 * nobody tells of it, as in a virtual machine whose host has slept.
 */
export async function watchPower(
  emit: (event: PowerEvent) => void,
  platform = process.platform,
): Promise<void> {
  const noteAwake = watchForWakeUp(emit);
  if (platform !== "linux") return;
  // Its types leave the session's bus out.
  const { default: dbus } = (await import("@homebridge/dbus-native")) as unknown as {
    default: { systemBus(): MessageBus; sessionBus(): MessageBus };
  };

  function listen(openBus: () => MessageBus, signals: readonly string[]) {
    try {
      const bus = openBus();
      bus.connection.on("error", () => undefined);
      bus.connection.on("message", (signal: Signal) => {
        const event = powerEventOf(signal);
        if (event === "resume") noteAwake();
        if (event) emit(event);
      });
      for (const signal of signals) {
        const call = {
          destination: "org.freedesktop.DBus",
          path: "/org/freedesktop/DBus",
          interface: "org.freedesktop.DBus",
          member: "AddMatch",
          signature: "s",
          body: [`type='signal',${signal}`],
        };
        bus.invoke(call, () => undefined);
      }
    } catch {
      // There is no such bus here.
    }
  }

  listen(dbus.systemBus, SYSTEM_SIGNALS);
  if (process.env.DBUS_SESSION_BUS_ADDRESS) listen(dbus.sessionBus, SESSION_SIGNALS);
}

/**
 * A timer that comes far too late has slept with the computer. Whoever hears of the waking elsewhere
 * says so, or it would be told again some seconds later, when the keyring may be open once more.
 */
function watchForWakeUp(emit: (event: PowerEvent) => void): () => void {
  let lastLook = Date.now();
  setInterval(() => {
    const now = Date.now();
    if (now - lastLook > SLEPT_MS) emit("resume");
    lastLook = now;
  }, LOOK_MS).unref();
  return () => {
    lastLook = Date.now();
  };
}

function powerEventOf({ member, body = [] }: Signal): PowerEvent | undefined {
  if (member === "PrepareForSleep") return body[0] ? "suspend" : "resume";
  if (member === "Lock" || (member === "ActiveChanged" && body[0])) return "lock-screen";
  return undefined;
}
