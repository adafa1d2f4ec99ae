/*
 * Puts RelayDialler on a made-up network and checks which addresses it tries, what it logs and
 * what it remembers. `network` builds the dialler over a Platform whose look-up and connections
 * end as the test says. `dial` starts an attempt and then moves the TestClock, without which a
 * silent address would never reach its limit. Within one network the suspicion against the host
 * and the log carry over from one `dial` to the next.
 */
import { expect, test } from "vitest";
import { type Platform, PlatformError, type Socket } from "#platform/platform.ts";
import { minutes, seconds, TestClock } from "#test/clock.ts";
import { Reachability } from "../health/reachability.ts";
import { RelayDialler, raceError } from "./relay-dialler.ts";

const host = "relay.velmura.invalid";
const forged = new PlatformError("tls", "self-signed certificate");
const reset = new PlatformError("reset", "connection reset: 1.1.1.1");
const refused = new PlatformError("refused", "connection refused");

/** A network on which each address stands for what becomes of a connection to it. */
function network(found: string[] | "silence" | Error, behind: Record<string, "open" | "silence" | Error>) {
  const clock = new TestClock();
  const log: string[] = [];
  const dialled: string[] = [];
  const closed: string[] = [];
  const platform = {
    clock,
    log: (_: string, event: string, fields = {}) => void log.push(`${event} ${JSON.stringify(fields)}`),
    net: {
      lookUp: async () => {
        if (found === "silence") return new Promise(() => {});
        if (found instanceof Error) throw found;
        return found.map((address) => ({ address, family: address.includes(":") ? 6 : 4 }));
      },
      connect: async ({ address, limit }: { address: string; limit: number }) => {
        dialled.push(address);
        const fate = behind[address] ?? refused;
        if (fate === "silence") await clock.sleep(limit).then(() => Promise.reject(new Error("timed out")));
        if (fate instanceof Error) throw fate;
        return { remoteAddress: address, close: async () => void closed.push(address) } as Socket;
      },
    },
  } as unknown as Platform;
  const reachability = new Reachability(platform);
  const dialler = new RelayDialler(platform, { frontends: { [host]: ["B", "C"] } }, reachability);
  // The relay's own addresses come first and duplicates fall out, so A and B joined with the
  // built-in B and C make a race of three.
  dialler.applyFrontends(new Map([[host, ["A", "B"]]]));
  const dial = async () => {
    dialled.length = 0;
    const outcome = dialler.dial({ host, port: 443, secure: true }).then(
      (socket) => socket.remoteAddress,
      (error: Error) => error.message,
    );
    // Twelve seconds outlast the worst case: 4 for the look-up and then 7 for all connections
    // together.
    await clock.skip(seconds(12));
    return outcome;
  };
  return { clock, log, dialled, closed, reachability, dialler, dial };
}

test("a name that can't be looked up is replaced by the front ends", async () => {
  // Silence ends at the look-up's limit, #lookUp turns an empty list into an error, and the third
  // fails by itself; `dial` treats the three alike.
  for (const found of ["silence" as const, [], new PlatformError("lookup", "failed host lookup")]) {
    const { dial, dialled, dialler, log, reachability } = network(found, {
      A: refused,
      B: "silence",
      C: "open",
    });
    expect(await dial()).toBe("C");
    expect(dialled).toEqual(["A", "B", "C"]);
    expect(log).toEqual([
      `dns_fallback {"host":"${host}","race":3}`,
      `fallback_win {"host":"${host}","ip":"C"}`,
    ]);
    expect(dialler.isSuspect(host)).toBe(true);
    for (let count = 0; count < 3; count++) reachability.noteFailure("Failed host lookup");
    expect(reachability.verdict(false, true)).toBe("interfered");
  }
});

test("a name that leads astray is found out, and remembered for half an hour", async () => {
  for (const [why, error] of [
    ["tls", forged],
    ["reset", reset],
  ] as const) {
    const { clock, dial, dialled, log } = network(["1.1.1.1", "2.2.2.2"], {
      "1.1.1.1": error,
      "2.2.2.2": refused,
      C: "open",
    });
    expect(await dial()).toBe("C");
    expect(log).toEqual([
      `dns_rescue {"host":"${host}","why":"${why}","race":3}`,
      `rescue_win {"host":"${host}","ip":"C"}`,
    ]);
    // After 29 minutes and the first dial's 12 seconds the host is still suspect, so found
    // addresses and front ends share one race and nothing is logged. Two minutes later the
    // suspicion has lapsed: the same five are dialled, but in two races with a new rescue between
    // them.
    await clock.skip(minutes(29));
    expect(await dial()).toBe("C");
    expect(dialled).toEqual(["1.1.1.1", "2.2.2.2", "A", "B", "C"]);
    expect(log).toHaveLength(2);
    await clock.skip(minutes(2));
    await dial();
    expect(dialled).toEqual(["1.1.1.1", "2.2.2.2", "A", "B", "C"]);
    expect(log).toHaveLength(4);
  }
});

test("of several connections the first one counts, and a refusal is what it says", async () => {
  // Sorting puts 1 and 2 first and the cut leaves four, so ::3 and ::4 are never dialled. Address
  // 2 connects as well, but loses and is closed.
  const both = network(["::1", "::2", "::3", "1", "::4", "2"], { 1: "open", 2: "open" });
  expect(await both.dial()).toBe("1");
  expect(both.dialled).toEqual(["1", "2", "::1", "::2"]);
  expect(both.closed).toEqual(["2"]);

  // A would answer, but a refusal is no sign of a hijacked name, so the error is passed on without
  // trying the front ends.
  const none = network(["1", "2"], { A: "open" });
  expect(await none.dial()).toBe("connection refused");
  expect(none.log).toEqual([]);
  expect([raceError([refused, reset, forged]), raceError([refused, reset, refused])]).toEqual([
    forged,
    reset,
  ]);
});
