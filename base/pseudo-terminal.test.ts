import { expect, onTestFinished, test, vi } from "vitest";
import { createPtyAdapter, type PtyLaunch } from "./pseudo-terminal";

const adapter = createPtyAdapter();
const launch: PtyLaunch = {
  file: "sh",
  args: [],
  cwd: "/",
  env: { PATH: process.env.PATH ?? "" },
  cols: 90,
  rows: 30,
};

test("a program talks to a terminal of the given size and tells how it ended", async () => {
  const terminal = adapter.open({
    ...launch,
    args: ["-c", 'echo "$TERM"; read x; stty size; exit 3'],
  });
  let shown = "";
  const ended = vi.fn();
  terminal.onData((text) => {
    shown += text;
  });
  terminal.onExit(ended);
  await vi.waitFor(() => expect(shown).toContain("xterm-256color"), 15_000);
  terminal.resize(100, 40);
  terminal.write("\r");
  await vi.waitFor(() => expect(ended).toHaveBeenCalledExactlyOnceWith({ exitCode: 3 }), 15_000);
  expect(shown).toContain("40 100");
});

test("closing ends also what does not mind a closed terminal", async () => {
  const { pid, ...terminal } = adapter.open({
    ...launch,
    args: ["-c", "trap '' HUP TERM; while :; do sleep 1; done"],
  });
  const ended = vi.fn();
  terminal.onExit(ended);
  await new Promise((later) => setTimeout(later, 200));
  terminal.close();
  await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce(), 15_000);
  await vi.waitFor(() => expect(() => process.kill(-pid, 0)).toThrow(), 15_000);
});

test("closing a terminal whose program has ended signals nobody", async () => {
  const terminal = adapter.open({ ...launch, args: ["-c", "exit"] });
  await new Promise<unknown>((resolve) => terminal.onExit(resolve));
  const kill = vi.spyOn(process, "kill");
  onTestFinished(() => kill.mockRestore());
  terminal.close();
  expect(kill).not.toHaveBeenCalled();
});

test.each([
  ["a program that is not there", { file: "no-such-shell" }],
  ["a file that is no program", { file: "/etc/passwd" }],
  ["a folder that is gone", { cwd: "/no/such/folder" }],
])("refuses %s", (_case, wrong) => {
  expect(() => adapter.open({ ...launch, ...wrong })).toThrow();
});
