/*
 * Checks how Machine finds a bus and how its questions behave when services are slow, silent,
 * missing or gone. The delays are chosen around the 2000 ms that all ways without a patience of
 * their own share.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { Desktop, hangs } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { type Bus, busPath } from "./bus.ts";
import { type Machine, patiently } from "./machine.ts";

test.each<[Bus, NodeJS.ProcessEnv, string | undefined]>([
  ["session", { DBUS_SESSION_BUS_ADDRESS: "unix:path=/run/my%20bus,guid=1" }, "/run/my bus"],
  ["session", { DBUS_SESSION_BUS_ADDRESS: "tcp:host=a;unix:guid=1,abstract=/tmp/b" }, "\0/tmp/b"],
  ["session", { DBUS_SESSION_BUS_ADDRESS: "unixexec:path=/bin/sh" }, undefined],
  ["session", { XDG_RUNTIME_DIR: "/run/user/7" }, "/run/user/7/bus"],
  ["session", {}, undefined],
  ["system", { DBUS_SESSION_BUS_ADDRESS: "unix:path=/a" }, "/run/dbus/system_bus_socket"],
  ["system", { DBUS_SYSTEM_BUS_ADDRESS: "unix:path=/a" }, "/a"],
])("the %s bus of %j is found, and no program is run for it", (which, env, path) => {
  expect(busPath(which, env)).toBe(path);
});

test("a service that was only slow to start is asked again at once", async () => {
  let starts: Promise<void> | undefined;
  const desktop = await Desktop.start(await emptyFolder(), {
    system: {
      "org.a.Late": {
        Mode: async () => {
          // The first question starts this wait and later ones join it. At 2300 ms it outlasts the
          // first question but still ends in an answer.
          starts ??= sleep(2300);
          await starts;
          return ["s", "low"];
        },
      },
    },
  });
  onTestFinished(() => desktop.stop());
  // Both questions must use this same function, since a rest is kept for each function.
  const mode = (machine: Machine) => machine.bus("system", "org.a.Late", "/").get("Mode");
  expect(await desktop.machine.ask(mode)).toBeUndefined();
  // The way rests for a minute after timing out, so "low" can come this soon only because the late
  // answer lifted the rest.
  await expect.poll(() => desktop.machine.ask(mode)).toBe("low");
});

test("whatever a service does to a question, the next way is asked in time, or the answer stays unknown", async () => {
  const desktop = await Desktop.start(await emptyFolder(), {
    system: { "org.a.Hangs": { Mode: hangs }, "org.a.Works": { Mode: ["s", "low"] } },
  });
  onTestFinished(() => desktop.stop());
  const { machine, system } = desktop;
  const mode = (name: string) => (machine: Machine) =>
    machine.bus("system", name, "/").get("Mode") as Promise<string>;
  const fails = () => Promise.reject(new Error("no such program"));
  expect(await machine.ask(mode("org.a.Missing"), fails, mode("org.a.Works"))).toBe("low");

  const since = performance.now();
  // The hanging way uses up the shared time, so the working one after it is never asked.
  expect(await machine.ask(mode("org.a.Hangs"), mode("org.a.Works"))).toBeUndefined();
  expect(performance.now() - since).toBeLessThan(3000);
  const patient = patiently(
    4000,
    (_, signal) =>
      new Promise<string>((done) => {
        // At 2500 ms the shared signal would have aborted, but this way has its own 4000 ms.
        setTimeout(() => done(signal.aborted ? "late" : "allowed"), 2500);
      }),
  );
  expect(await machine.ask(patient)).toBe("allowed");

  // Losing the bus after about 100 ms fails the question early, which leaves time for the next
  // way.
  const asked = machine.ask(mode("org.a.Hangs"), async () => "another way");
  setTimeout(() => system.stop(), 100);
  expect(await asked, "the bus has ended in mid-question").toBe("another way");
  // This service answered before; with its bus gone the failure becomes undefined and isn't
  // thrown.
  expect(await machine.ask(mode("org.a.Works"))).toBeUndefined();
});
