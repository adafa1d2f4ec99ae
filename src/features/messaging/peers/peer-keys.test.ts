/*
 * Runs two registered phones against each other to check what `PeerKeys` holds about a peer: the
 * post-quantum pin, and the safety number with the verified mark that rests on it. Each test
 * builds up a state, changes the keys, and looks at what follows from that. The later steps need
 * the state that the earlier ones leave behind.
 */
import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { idOf, read, write } from "#test/letters.ts";
import { phones } from "#test/phone.ts";

test("whoever has shown a post-quantum key is never written to without one", async () => {
  const [a, b] = await phones(2, { registered: true });
  await a.app.contacts.addContact("Ben", "", idOf(b));
  await b.app.peerKeys.publishPqPrekey();
  expect(await read(b, a, await write(a, b, "hello"))).toBe("hello");
  expect([a.app.sessions.postQuantumWith(idOf(b)), b.app.sessions.postQuantumWith(idOf(a))]).toEqual([
    true,
    true,
  ]);

  await a.app.sessions.forget(idOf(b));
  await b.app.relay.deletePqPrekey();
  // The pin is in the stored rows, but the checked prekeys are in a map that a restart empties, so
  // only the pin can still stop a plain session.
  await a.restart();
  expect([await write(a, b, "1"), await write(a, b, "2")]).toEqual(["", ""]);
  const told = a.app.conversations.byAccount(idOf(b))?.messages.map(({ text }) => text);
  // Two refused messages give one notice, since `refusePqDowngrade` remembers whom it has told
  // about.
  expect(told).toEqual([expect.stringMatching(/^Velmura did not send to .Ben.: the post-quantum key/)]);

  await b.restart();
  await b.app.peerKeys.publishPqPrekey();
  await a.clock.skip(seconds(20));
  expect(await read(b, a, await write(a, b, "3"))).toBe("3");
});

test("both people see the same safety number, and another one once both have post-quantum keys", async () => {
  const [a, b] = await phones(2, { registered: true });
  const numbers = () =>
    Promise.all([a.app.peerKeys.computeSafetyNumber(idOf(b)), b.app.peerKeys.computeSafetyNumber(idOf(a))]);
  for (const { app, relay } of [a, b]) {
    const { identity_key = "", signing_key = "" } = await app.relay.fetchBundle(app.relayAccountId ?? "");
    // With no `pq_signing_key` in this answer, neither side learns the other's, and
    // `computeSafetyNumber` then leaves out its own too.
    relay.test.answer(`/api/keys/${app.relayAccountId}`, 200, { identity_key, signing_key }, { times: 1 });
  }
  const [before, same] = await numbers();
  expect(before).toMatch(/^\d{60}$/);
  expect(same).toBe(before);

  a.app.contacts.setVerified(idOf(b), true);
  for (const { app } of [a, b]) await app.peerKeys.publishPqPrekey();
  await a.clock.skip(seconds(20));
  await read(b, a, await write(a, b, "hello"));
  await read(a, b, await write(b, a, "hello"));
  await b.app.sessions.forget(idOf(a));
  await write(b, a, "anew");
  const [after, alsoAfter] = await numbers();
  expect(after).toMatch(/^\d{60}$/);
  expect([after === before, after === alsoAfter]).toEqual([false, true]);
  // Learning b's ML-DSA-65 key changes the number, so the mark set for the old one must go.
  expect(a.app.peerKeys.isVerified(idOf(b))).toBe(false);
});
