/*
 * Runs two phones over a test relay to check how an envelope is sealed for a peer, and what
 * happens while the relay lacks part of a peer's keys. The first test calls the sealing methods
 * directly and opens the envelopes by hand. The others go through contacts, chats and the clock,
 * and judge by the status of the messages.
 */
import { expect, test } from "vitest";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import { previewCrypto } from "#crypto/sessions/preview-crypto.ts";
import type { Conversation } from "#records/conversation.ts";
import { minutes } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";
import { wrapPv } from "../sending/preview-wrapper.ts";

async function pair() {
  const [a, b] = await phones(2, { registered: true });
  const idOf = ({ app }: Phone) => app.relayAccountId as string;
  return { a, b, ids: { a: idOf(a), b: idOf(b) } };
}

/** The controls in the envelopes that the relay has had for a phone. */
async function controlsFor({ app, clock, relay }: Phone): Promise<Record<string, unknown>[]> {
  await clock.settle();
  const controls = [];
  for (const { ciphertext } of relay.test.received.filter(({ to }) => to[0] === app.relayAccountId)) {
    const { from = "", inner = "" } = (await app.sealing.openSealed(ciphertext)) ?? {};
    const { body } = await app.sessions.ratchetDecrypt(from, inner);
    // A body that can't be decrypted is pushed as it is, so the length counts envelopes whether or
    // not they can be read.
    controls.push(body && JSON.parse(fromUtf8(body)).ctl);
  }
  return controls;
}

test("envelopes are sealed as the peer has said that it can open them, and only there they name their sender", async () => {
  const { a, b, ids } = await pair();
  for (const id of [ids.a, ids.b]) a.relay.test.hold(id);
  // The second call finds the first still under way and returns, so one envelope is expected.
  await Promise.all([b.app.sealing.announceSealedTo(ids.a), b.app.sealing.announceSealedTo(ids.a)]);
  const announced = await controlsFor(a);
  expect(announced).toHaveLength(1);
  const [control = {}] = announced;
  const device = b.app.devices.deviceId as string;
  expect(control).toMatchObject({ op: "sealed", dev: device, caps: ["sealed", "pv3", "sb2", "gk1", "x3v2"] });

  // Sealed with the pairwise key that comes from the sender's own preview key, since `sealFor` has
  // to open the preview before it can bind it to the envelope.
  const preview = previewCrypto.seal(
    "hi",
    previewCrypto.pairwiseNpk(a.app.sealing.myNpkB64 ?? "", ids.b) ?? "",
  );
  const wrapped = wrapPv("envelope", preview ?? "");
  const seal = (dev?: string) => a.app.sealing.sealFor(ids.b, wrapped, dev);
  const open = async (sealed = "") => (await b.app.sealing.openSealed(sealed))?.inner;
  await a.app.peerDevices.ensurePeerDeviceBundles(ids.b);
  // With "pv3" the preview moves out behind the "~" and only "envelope" is left inside; without it
  // the whole wrapper is sealed. A device that never announced anything, such as "another", gets
  // the plain "ss1" form, whatever the others can do.
  const cases: [caps: string[], to: string | undefined, form: RegExp, inner: string][] = [
    [["sealed"], device, /^ss1\.[^~]+$/, wrapped],
    [["sealed", "sb2"], device, /^ss2\.[^~]+$/, wrapped],
    [["sealed", "sb2", "pv3"], "another", /^ss1\.[^~]+$/, wrapped],
    [["sealed", "sb2", "pv3"], device, /^ss2\.[^~]+~.+$/, "envelope"],
    [["sealed", "sb2", "pv3"], undefined, /^ss2\.[^~]+~.+$/, "envelope"],
    [["sealed", "x3v2"], device, /^ss3\.[^~]+$/, wrapped],
  ];
  for (const [caps, to, form, inner] of cases) {
    // The caps of each round replace those of the last: the final case has no "~" although "pv3"
    // was learned just before.
    await a.app.sealing.learnSealedCtl({ from: ids.b, fields: { ...control, caps }, relayAt: undefined });
    // `sealFor` may give false or undefined; as an empty text either one fails the pattern.
    const sealed = (await seal(to)) || "";
    expect([sealed, await open(sealed)], caps.join()).toEqual([expect.stringMatching(form), inner]);
    // The sender can't open it, as it is sealed to the peer's keys.
    expect(await a.app.sealing.openSealed(sealed)).toBeUndefined();
  }

  // That the peer was told is kept in the rows with the build number, so the same build stays
  // silent after a restart.
  await b.restart();
  await b.app.sealing.announceSealedTo(ids.a);
  expect(await controlsFor(a)).toHaveLength(1);
});

test("a text waits here while its peer can't open what the relay takes, and leaves as soon as it can", async () => {
  const [a, b] = await phones(2);
  await a.register();
  // Set between the two registrations, so that only the second phone's caps fail to arrive. Its
  // prekey goes up before them.
  a.relay.test.answer("/api/keys/caps", 500);
  await b.register();
  const chatWith = async ({ app }: Phone, { app: { relayAccountId = "" } }: Phone) => {
    await app.contacts.addContact("", "", relayAccountId);
    return app.conversations.byAccount(relayAccountId) as Conversation;
  };
  const chat = await chatWith(a, b);
  await a.app.outgoing.sendMessage(chat, "hello");
  await a.clock.skip(minutes(1));
  expect(chat.messages).toMatchObject([{ status: "sending" }]);
  expect(a.log.join()).toContain('"why":"peer_cannot_open"');

  // The peer's first message brings along how to seal to them, which frees the waiting text
  // without the relay's caps.
  await b.app.outgoing.sendMessage(await chatWith(b, a), "I can now");
  await a.clock.skip(minutes(1));
  expect(chat.messages).toMatchObject([{ text: "hello", status: "delivered" }, { text: "I can now" }]);
});

test("what the relay hadn't taken of a newcomer's keys goes there with their next connection, and friends can write first", async () => {
  const [a, b] = await phones(2);
  await a.register();
  // Fails a single time, so `publish` stays open for another try, which the cut and mended wire
  // brings about.
  a.relay.test.answer("/api/keys/caps", 503, {}, { times: 1 });
  await b.register();
  b.wire.cut();
  await b.clock.skip(minutes(1));
  b.wire.mend();
  await b.clock.skip(minutes(2));
  const { relayAccountId = "" } = b.app;
  await a.app.contacts.addContact("", "", relayAccountId);
  const chat = a.app.conversations.byAccount(relayAccountId) as Conversation;
  // The newcomer has written nothing, so this can be sealed only with what the relay has by now.
  await a.app.outgoing.sendMessage(chat, "hello");
  await a.clock.skip(minutes(1));
  expect(chat.messages).toMatchObject([{ status: "sent" }]);
});
