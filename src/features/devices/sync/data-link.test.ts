/*
 * Connects two `DataLink`s through plain function calls in place of a relay, and checks how `open`
 * ends: with a working channel, or with the reason why there is none.
 */
import { expect, test } from "vitest";
import { type Phone, phones } from "#test/phone.ts";
import { DataLink, type LinkSignal } from "./data-link.ts";

const channel = { label: "talk", protocol: "velmura-talk" };

/** `signal` may change what travels. */
function linksOf(a: Phone, b: Phone, signal = (one: LinkSignal): unknown => one) {
  const links: DataLink[] = [];
  const link = (phone: Phone, other: number) =>
    new DataLink(phone.app, {
      channel,
      log: () => {},
      // Goes through JSON as a real signal would, so nothing can rely on sharing an object. The
      // other link is looked up at the time of the call, because neither is in the list while they
      // are being made.
      signal: (one) => links[other]?.onSignal(JSON.parse(JSON.stringify(signal(one)))),
    });
  links.push(link(a, 1), link(b, 0));
  return links as [DataLink, DataLink];
}

test("a channel opens whichever device is the first to be ready, and ends with either", async () => {
  const [a, b] = await phones(2);
  const [first, second] = linksOf(a, b);
  const there = first.open(true);
  // The first side's offer is out before the second has called `open`. There it waits in the queue
  // of signals until a connection exists.
  await a.clock.settle();
  const [one, other] = await Promise.all([there, second.open(false)]);
  await one.sendText("hello");
  await one.sendBytes(Uint8Array.of(1));
  await one.close();
  const heard = [];
  // The loop ends because the other side has closed the channel, after both frames have come.
  for await (const frame of other.frames) heard.push(frame);
  expect(heard).toEqual(["hello", Uint8Array.of(1)]);
  await expect(one.sendText("late")).rejects.toThrow("closed");
});

test("whoever waits for a channel hears why there is none", async () => {
  const [a, b] = await phones(2);
  const outcome = (opening: Promise<unknown>) => opening.then(() => "open", String);

  const [cancelled] = linksOf(a, b);
  const waits = outcome(cancelled.open(true));
  cancelled.dispose();
  expect(await waits).toContain("cancelled");

  // Spoils just the answer, so the offer is still accepted and the failure shows on the side that
  // began.
  const answers = (signal: LinkSignal) => (signal.op === "answer" ? { ...signal, sdp: "x" } : signal);
  const [refused, refuses] = linksOf(a, b, answers);
  void outcome(refuses.open(false));
  expect(await outcome(refused.open(true))).toContain("could not connect");

  const [alone] = linksOf(a, b);
  const late = outcome(alone.open(true));
  // As long as the default limit, since no `limit` is given.
  await a.clock.skip(60_000);
  expect(await late).toContain("timed out");
});
