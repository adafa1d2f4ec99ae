/*
 * Starts a relay within the test's process and ties it to that test, which stops it at its end. In
 * `relayAlone`, relay and devices take their time from one clock.
 */
import { onTestFinished } from "vitest";
import type { RelayOptions } from "#relay/relay.ts";
import type { Limits } from "#relay/server/limits.ts";
import { TestClock } from "./clock.ts";
import { emptyFolder } from "./folder.ts";
import { PlainDevice } from "./plain/plain-device.ts";
import { startWithSwitches, type TestRelay } from "./relay-switches.ts";

/** A relay of the test's own, and devices that speak to it. A fault of the relay's fails the test. */
export async function relayAlone(limits: Partial<Limits> = {}) {
  const clock = new TestClock();
  const relay = await startRelay({ clock, folder: await emptyFolder(), limits });
  const device = (address = "") =>
    Object.assign(new PlainDevice(relay.url, undefined, () => clock.now()), { address });
  return { relay, clock, device };
}

export async function startRelay(
  options: Omit<RelayOptions, "port"> & { port?: number },
): Promise<TestRelay> {
  const faults: string[] = [];
  const log = (what: string, error: unknown) => faults.push(`${what}: ${error}`);
  // The caller's options come last and win: with a `log` of its own, `faults` stays empty and
  // fails nothing.
  const relay = await startWithSwitches({ port: 0, log, remind() {}, ...options });
  onTestFinished(async () => {
    // Stopped before the check, so that faults logged while stopping count too.
    await relay.stop();
    if (faults.length > 0) throw new Error(`the relay failed:\n${faults.join("\n")}`);
  });
  return relay;
}
