/*
 * Pins down how a connection is judged: an error's words give its kind, the failures noted so far
 * give a verdict, and the interfaces tell whether the machine is online and its link metered. Each
 * case gets a Reachability of its own, so no failure carries over to the next.
 */
import { expect, test } from "vitest";
import type { Platform } from "#platform/platform.ts";
import { classify, Reachability } from "./reachability.ts";

function withInterfaces(interfaces: () => { name: string; addresses: string[] }[]): Reachability {
  // The system gives no answer about metering here, so the expected results rest on the interfaces
  // alone.
  const net = { interfaces: async () => interfaces(), isMetered: async () => undefined };
  const platform = { net, log: () => {} };
  return new Reachability(platform as unknown as Platform);
}

test("an error's words tell its kind", () => {
  // Letter case doesn't matter, and errno 104 outweighs the words "timed out" beside it.
  const kinds = {
    "PlatformError: Failed host lookup: relay": "dns",
    "Connection RESET by peer": "reset",
    "timed out, errno = 104": "reset",
    "connection timed out": "timeout",
    "connection refused": "other",
  };
  for (const [text, kind] of Object.entries(kinds)) expect(classify(text), text).toBe(kind);
  expect(classify()).toBe("other");
});

test("the verdict follows from the last failures", () => {
  const dns = "failed host lookup";
  const reset = "connection reset";
  const late = "timed out";
  // Two failures are too few to change the verdict, while seven resets mean interference and two
  // among seven don't. Three failed lookups mean unreachable, unless a DNS bypass has won; that
  // win doesn't help when the three failures differ in kind.
  const cases: [string[], bypass: boolean, string][] = [
    [[reset, reset], false, "healthy"],
    [Array(7).fill(reset), false, "interfered"],
    [[dns, dns, dns], false, "unreachable"],
    [[dns, dns, dns], true, "interfered"],
    [[reset, dns, late], true, "unreachable"],
    [[reset, reset, late, late, late, late, late], false, "unreachable"],
  ];
  for (const [failures, bypass, verdict] of cases) {
    const reachability = withInterfaces(() => []);
    for (const failure of failures) reachability.noteFailure(failure);
    if (bypass) reachability.noteDnsBypassWin();
    expect(reachability.verdict(false, true), failures.join()).toBe(verdict);
    // With true as the first argument or false as the second, the noted failures don't count.
    expect([reachability.verdict(true, true), reachability.verdict(false, false)]).toEqual([
      "healthy",
      "offline",
    ]);
    // After a join the arguments that gave the verdict above give "healthy", whatever failed
    // before.
    reachability.noteJoined();
    expect(reachability.verdict(false, true)).toBe("healthy");
  }
});

test("only known kinds of links are free of charge, and a machine that doesn't say is online", async () => {
  const up = (...names: string[]) => names.map((name) => ({ name, addresses: ["10.0.0.2"] }));
  // One free link is enough, as WLAN0 beside rmnet0 shows. br0 counts as free, but br-5f1c and
  // virbr0 don't make wwan0 so, and container interfaces alone don't count as online.
  const cases: [() => ReturnType<typeof up>, online: boolean, metered: boolean][] = [
    [() => up("rmnet0", "WLAN0"), true, false],
    [() => up("rmnet0"), true, true],
    [() => up("virbr0", "br0"), true, false],
    [() => up("wwan0", "br-5f1c", "virbr0"), true, true],
    [() => up("docker0", "podman1", "vEthernet (Default Switch)"), false, true],
    [() => [{ name: "eth0", addresses: [] }], false, true],
    [() => [{ name: "utun0", addresses: ["fe80::1"] }], false, true],
    [
      () => {
        // Thrown inside an async function, so it arrives as a rejected promise. The machine then
        // counts as online, but its link as metered.
        throw new Error("no");
      },
      true,
      true,
    ],
  ];
  for (const [interfaces, online, metered] of cases) {
    const reachability = withInterfaces(interfaces);
    expect([await reachability.hasInterface(), await reachability.onMeteredLink()]).toEqual([
      online,
      metered,
    ]);
  }
});
