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

/** Sleep and screen lock as Linux tells them over D-Bus. Elsewhere only waking up is noticed. */
export async function watchPower(
  emit: (event: PowerEvent) => void,
  platform = process.platform,
): Promise<void> {
  if (platform !== "linux") return watchForWakeUp(emit);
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

/** A timer that comes far too late has slept with the computer. */
function watchForWakeUp(emit: (event: PowerEvent) => void) {
  let lastLook = Date.now();
  setInterval(() => {
    const now = Date.now();
    if (now - lastLook > SLEPT_MS) emit("resume");
    lastLook = now;
  }, LOOK_MS).unref();
}

function powerEventOf({ member, body = [] }: Signal): PowerEvent | undefined {
  if (member === "PrepareForSleep") return body[0] ? "suspend" : "resume";
  if (member === "Lock" || (member === "ActiveChanged" && body[0])) return "lock-screen";
  return undefined;
}
