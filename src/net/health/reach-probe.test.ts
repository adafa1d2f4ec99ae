/*
 * Runs diagnose and measure against a made-up internet whose answers take their time on a test
 * clock. Each probe is started first, then the clock is skipped past its answers and time limits,
 * and only then is the result awaited.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import type { HttpAnswer, HttpRequest, Platform } from "#platform/platform.ts";
import { TestClock } from "#test/clock.ts";
import { diagnose, measure } from "./reach-probe.ts";

/** An internet on which only some pages answer: with a status, after so many milliseconds. */
function internet(answer: (url: string) => [status: number, ms: number] | undefined) {
  const clock = new TestClock();
  const client = {
    async send({ url, signal }: HttpRequest) {
      // A page without an answer would take 1e9 ms, far beyond the probe's limits, so the signal
      // has to end the wait.
      const [status, ms] = answer(url) ?? [0, 1e9];
      await clock.sleep(ms, signal);
      return { status, headers: {}, bytes: async () => new Uint8Array() } as unknown as HttpAnswer;
    },
    close: async () => {},
  };
  return { clock, http: { client: async () => client } } as unknown as Platform & { clock: TestClock };
}

test("the first page that answers tells what is wrong", async () => {
  const [first = "", second = ""] = build.connectivityChecks;
  // Statuses from 200 to 399 count as an answer, so 399 just passes and a relay that says 503
  // doesn't.
  const cases: [url: string, status: number, verdict: string][] = [
    ["https://relay.invalid/api/health", 200, "relayOk"],
    ["https://relay.invalid/api/health", 503, "offline"],
    [`https://${build.hosts.web}/robots.txt`, 399, "relayDown"],
    [first, 204, "likelyBlocked"],
    [second, 200, "likelyBlocked"],
  ];
  for (const [page, status, verdict] of cases) {
    // 4999 ms is just inside the limit of 5000. The second check answers after 6000 + 5000 + 5000
    // + 4999 = 20,999 ms, within the time skipped below.
    const machine = internet((url) => (url === page ? [status, 4999] : undefined));
    const found = diagnose(machine, build, "https://relay.invalid/");
    await machine.clock.skip(21_000);
    expect(await found, page).toBe(verdict);
  }
});

test("the quality of a link is that of its later exchanges", async () => {
  const measured = async (...answers: [status: number, ms: number][]) => {
    const machine = internet(() => answers.shift());
    const report = measure(machine, "https://relay.invalid");
    await machine.clock.skip(30_000);
    return report;
  };
  // Sorted, the later times are 100, 120 and 300: the middle one is warm, and 300 - 100 is the
  // spread.
  expect(await measured([200, 900], [200, 300], [204, 100], [200, 120])).toEqual({
    cold: 900,
    warm: 120,
    spread: 200,
  });
  expect(await measured([200, 900], [200, 300], [503, 100], [200, 120])).toBeUndefined();
  expect(await measured([200, 10_001])).toBeUndefined();
});
