import type { MessageBus } from "@homebridge/dbus-native";

const QUESTION = {
  destination: "org.a11y.Bus",
  path: "/org/a11y/bus",
  interface: "org.freedesktop.DBus.Properties",
  member: "Get",
  signature: "ss",
  // "ScreenReaderEnabled" tells only of those that were started in the system's settings.
  body: ["org.a11y.Status", "IsEnabled"],
};

/** True while programs are asked to be readable by others, as a screen reader does. Only Linux tells. */
export async function isReadOut(): Promise<boolean> {
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return false;
  // Its types leave the session's bus out.
  const { default: dbus } = (await import("@homebridge/dbus-native")) as unknown as {
    default: { sessionBus(): MessageBus };
  };
  const bus = dbus.sessionBus();
  return new Promise((resolve) => {
    bus.connection.on("error", () => resolve(false));
    bus.invoke(QUESTION, (failure, answer) => {
      const [, values] = failure ? [] : answer;
      resolve(values?.[0] === true);
      bus.connection.stream.end();
    });
  });
}
