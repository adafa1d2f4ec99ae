/*
 * Two people exchange messages through a relay to check what post-quantum keys change: a peer who
 * has shown one isn't written to while it is missing, and the safety number takes in the new keys,
 * which ends an earlier verification.
 */
import { expect, test } from "vitest";
import { people } from "../../test/person.ts";
import { newConversation } from "../records/conversation.ts";

test("whoever has shown a post-quantum key is never written to without one", async () => {
  const [a, b] = await people(2);
  const contact = { id: "c1", nickname: "Ben", handle: "", online: false, accountId: b.id };
  const chat = newConversation(contact, 0, []);
  a.app.conversations.all.push(chat);
  await b.app.peerKeys.publishPqPrekey();
  expect(await b.read(a, await a.write(b, "hello"))).toBe("hello");
  expect([a.app.sessions.postQuantumWith(b.id), b.app.sessions.postQuantumWith(a.id)]).toEqual([true, true]);

  await a.app.sessions.forget(b.id);
  await b.app.relay.deletePqPrekey();
  // The restart empties peerPqKeys, but the pin is read back from the secure store, so the refusal
  // has to rest on the pin.
  await a.phone.restart();
  await a.comeBack();
  a.app.conversations.all.push(chat);
  expect([await a.write(b, "1"), await a.write(b, "2")]).toEqual(["", ""]);
  const told = chat.messages.map(({ text }) => text);
  // Two writes were refused, yet one notice stands in the chat, because pqDowngradeNoticed
  // remembers the peer for the run.
  expect(told).toEqual([expect.stringMatching(/^Velmura did not send to Ben: the post-quantum key/)]);

  await b.phone.restart();
  await b.comeBack();
  await b.app.peerKeys.publishPqPrekey();
  // A refusal isn't final: the same pin lets writing resume once the prekey is back.
  expect(await b.read(a, await a.write(b, "3"))).toBe("3");
});

test("both people see the same safety number, and another one once both have post-quantum keys", async () => {
  const [a, b] = await people(2);
  const numbers = () =>
    Promise.all([a.app.peerKeys.computeSafetyNumber(b.id), b.app.peerKeys.computeSafetyNumber(a.id)]);
  const [before, same] = await numbers();
  expect(before).toMatch(/^\d{60}$/);
  expect(same).toBe(before);

  a.app.peerKeys.verifiedPeers.add(b.id);
  for (const { app } of [a, b]) await app.peerKeys.publishPqPrekey();
  await b.read(a, await a.write(b, "hello"));
  await a.read(b, await b.write(a, "hello"));
  await b.app.sessions.forget(a.id);
  await b.write(a, "anew");
  const [after, alsoAfter] = await numbers();
  expect(after).toMatch(/^\d{60}$/);
  expect([after === before, after === alsoAfter]).toEqual([false, true]);
  // Learning B's post-quantum signing key cleared the mark set by hand above.
  expect(a.app.peerKeys.isVerified(b.id)).toBe(false);
});
