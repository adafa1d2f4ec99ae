/*
 * Runs simulated phones against each other to check that the devices of one account agree on a
 * chat. The first test sends real messages through the relay, before and after a device is
 * revoked. The others hand items straight to the receiving side, to check who may send such copies
 * and what each kind of item changes.
 */
import { expect, test } from "vitest";
import { seconds } from "../../test/clock.ts";
import { type Phone, phones } from "../../test/phone.ts";
import { utf8 } from "../crypto/encoding.ts";
import type { Json } from "../records/message.ts";

/**
 * Texts in stored order, marked by side; a chat that doesn't exist yet gives an empty list, and
 * system messages are left out.
 */
function textsWith({ app }: Phone, peer: Phone): string[] {
  const chat = app.conversations.byAccount(peer.app.relayAccountId ?? "");
  return (chat?.messages ?? [])
    .filter(({ system }) => !system)
    .map(({ mine, text }) => `${mine ? "me" : "them"}: ${text}`);
}

async function write(from: Phone, to: Phone, text: string): Promise<void> {
  const chat = from.app.incoming.connectedConversationFor(to.app.relayAccountId ?? "");
  from.app.outgoing.sendMessage(chat, text);
  // Sending isn't awaited, so the clock has to move on before a test looks at the result.
  await from.clock.skip(seconds(1));
}

test("whoever writes, all devices of both sides show the same chat once", async () => {
  const [a, b] = await phones(2, { registered: true });
  const account = a.app.relayAccountId ?? "";
  const tablet = await a.another();
  a.relay.test.double(account, 3);
  await write(a, b, "from the phone");
  await write(tablet, b, "from the tablet");
  await write(b, a, "from the friend");
  expect(textsWith(b, a)).toEqual(["them: from the phone", "them: from the tablet", "me: from the friend"]);
  const own = ["me: from the phone", "me: from the tablet", "them: from the friend"];
  expect([textsWith(a, b), textsWith(tablet, b)]).toEqual([own, own]);

  const { deviceId = "" } = tablet.app.devices;
  expect(await a.app.devices.revokeDevice(deviceId)).toBeUndefined();
  await a.clock.skip(seconds(1));
  // Emptied in place, so that the check below sees only what arrives after the revocation.
  a.relay.test.received.length = 0;
  await write(a, b, "without the tablet");
  await write(b, a, "really?");
  expect(textsWith(a, b)).toEqual([...own, "me: without the tablet", "them: really?"]);
  expect(a.relay.test.received.filter(({ dev }) => dev === deviceId)).toEqual([]);
  // The revoked tablet keeps its old chat but gets neither of the two later messages.
  expect(textsWith(tablet, b)).toEqual(own);
});

test("nobody else can say that a device of the user sent something", async () => {
  const [a, b] = await phones(2, { registered: true });
  const from = a.app.relayAccountId ?? "";
  const copy = { to: b.app.relayAccountId, mid: "w1-x", text: "never written" };
  // The friend encrypts a copy in its own session, and the next line delivers it under the user's
  // own account as sender. The claimed account alone must not be enough.
  const ciphertext = await b.app.sessions.ratchetEncrypt(from, utf8(JSON.stringify({ ss: copy })));
  await a.app.incoming.handleIncoming({ id: "1", from, ciphertext });
  expect(textsWith(a, b)).toEqual([]);
  expect(a.log.join()).toContain("sender_key_refused");
});

test("what another device did to a message, or chose, holds here too", async () => {
  const [a, b] = await phones(2, { registered: true });
  const { app } = a;
  const friend = b.app.relayAccountId ?? "";
  // An item goes to the friend's chat unless it brings its own `to`, which the spread puts over
  // the default.
  const handle = (item: Json) => app.selfSync.handleSelfSync({ to: friend, ...item }, undefined);
  // The receipt comes before its message, and must still count once the copy arrives: the status
  // below is "read".
  await app.receipts.handleReceipt({ id: "w1-x", kind: "read", from: friend });
  await handle({ mid: "w1-x", text: "see https://velmura.invalid", sv: false, ttl: 60 });
  const [message] = app.conversations.byAccount(friend)?.messages ?? [];
  // The copy came without a time, so its 60 seconds run from the present clock: 60 * 1000 = 60_000
  // ms.
  expect(message).toMatchObject({ mine: true, status: "read", perms: 1, expiresAt: a.clock.now() + 60_000 });

  const lp = { u: "https://velmura.invalid", t: "Title" };
  await handle({ ctl: { op: "lp", target: "w1-x", lp } });
  await handle({ ctl: { op: "edit", target: "w1-x", text: " " } });
  await handle({ ctl: { op: "edit", target: "w1-x", text: "see you" } });
  await handle({ ctl: { op: "keeporig", on: true } });
  await handle({ ctl: { op: "unheard of", text: "no message" } });
  // `message` was taken before the edits, so this also needs them to change the stored object
  // instead of replacing it.
  expect(message).toMatchObject({ text: "see you", edited: true, linkPreview: { title: "Title" } });
  expect(app.originals.keepsOriginalsFrom(friend)).toBe(true);
  expect(textsWith(a, b)).toEqual(["me: see you"]);

  const own = app.relayAccountId;
  // The first item falls to the friend's chat, and the second has a key of another length; neither
  // may be kept. The third is stored, and the fourth, without a key, clears it.
  const webKeys: [Json, string | undefined][] = [
    [{ ctl: { op: "webkey", k: "AAAAAAAAAAAAAAAAAAAAAAAAAAA=" } }, undefined],
    [{ to: own, ctl: { op: "webkey", k: "AAAAAAAAAAAAAAAAAAAAAAAAAA==" } }, undefined],
    [{ to: own, ctl: { op: "webkey", k: "AAAAAAAAAAAAAAAAAAAAAAAAAAA=" } }, "AAAAAAAAAAAAAAAAAAAAAAAAAAA="],
    [{ to: own, ctl: { op: "webkey" } }, undefined],
  ];
  // The order matters: the last item proves that a key is cleared only because the one before it
  // stored one.
  for (const [item, kept] of webKeys) {
    await handle(item);
    expect(await app.secureStore.webKey.read()).toBe(kept);
  }
});
