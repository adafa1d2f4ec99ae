/*
 * Runs whole phones against a test relay and a clock that is moved by hand, and follows one face
 * set from its owner to others. A face is told apart by the length of its photo, so reading that
 * length back shows which one a phone holds. Log lines count the sendings, and the files left in
 * the profile folder show whether old sets were deleted. Sending and fetching go on beside the
 * messages, so the clock is moved on before most checks.
 */
import { expect, test } from "vitest";
import { sealMedia } from "#crypto/media/media.ts";
import { sendCard } from "#features/cards/send-card.ts";
import { encodeMmRef } from "#records/media/mm-ref.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { sendBody } from "#test/groups.ts";
import { type Phone, phones } from "#test/phone.ts";
import { jpegHeader } from "#test/pictures.ts";
import { decodeFaceSet, encodeFaceSet } from "../rig/face-card.ts";

const idOf = ({ app }: Phone) => app.relayAccountId ?? "";
/**
 * The length is the photo's own, and `shown` reads it back: 100, 200 and 300 are three different
 * faces.
 */
const faceOf = (length: number) => {
  const card = { edge: 320, jpeg: jpegHeader(320, 320, length), mask: undefined, rig: undefined };
  return encodeFaceSet({ style: "photo", moods: new Map([["neutral", card]]) });
};
const own = { packId: "faces", templateId: "wave", identity: "self" };

/** As another device of theirs would have made it. */
async function reactWithOwnFace(from: Phone, to: Phone): Promise<void> {
  // Goes straight to `sendCard`, because `sendExpression` refuses a reaction with the user's own
  // face.
  await sendCard(from.app, chatOf(from, to), "expression", encodeMmRef(own), {});
  await from.clock.skip(seconds(5));
}

/** How long the photo is in the face that a phone has of somebody. */
async function shown({ app }: Phone, of: Phone): Promise<number | undefined> {
  // The row holds both the path and the key; without a row there is nothing to open, and the
  // answer is undefined.
  const kept = app.rows.peerFaceCards.get(idOf(of));
  const bytes = kept && (await app.storage.readSealed(kept.path, kept.key));
  return bytes && decodeFaceSet(bytes)?.moods.get("neutral")?.jpeg.length;
}

async function filesOf({ app, platform }: Phone): Promise<string[]> {
  const files = await platform.files.list(app.storage.dirFor("profile"));
  return files.map(({ name }) => name).filter((name) => name.includes("face_"));
}

const count = ({ log }: Phone, event: string) => log.filter((line) => line.includes(event)).length;

test("a face goes to those who have seen it in a reaction, follows its changes, and goes with the chat", async () => {
  const { a, b, atB } = await friends();
  await a.app.faces.cards.setMyFaceCard(faceOf(100));
  await say(a, b, "hello");
  expect(await shown(b, a)).toBe(undefined);
  await reactWithOwnFace(a, b);
  expect(await shown(b, a)).toBe(100);
  // Counted before the second reaction, which must not send the face again: `#sentTo` already has
  // this friend.
  const sent = count(a, "face_sent");
  await reactWithOwnFace(a, b);
  expect(count(a, "face_sent")).toBe(sent);

  await a.app.faces.cards.setMyFaceCard(faceOf(200));
  // Who has the face is held in memory only, while the audience and the path of the own set are
  // read from the secure store again.
  await a.restart();
  await reactWithOwnFace(a, b);
  // One file on each side means that the replaced set of 100 was deleted on both.
  expect([await shown(b, a), (await filesOf(a)).length, (await filesOf(b)).length]).toEqual([200, 1, 1]);
  await b.app.conversations.deleteConversation(atB);
  expect([await shown(b, a), await filesOf(b)]).toEqual([undefined, []]);
});

test("whoever lacks a face asks for it once, and a stranger is asked only when they are let in", async () => {
  const [a, b] = await phones(2, { registered: true });
  await a.app.faces.cards.setMyFaceCard(faceOf(100));
  await a.app.contacts.addContact("", "", idOf(b));
  await reactWithOwnFace(a, b);
  // Its sender offers it at once, and it got lost.
  b.app.rows.peerFaceCards.delete(idOf(a));
  await a.clock.skip(minutes(2));
  // The sender is still a stranger here, so `#ask` stops at the gate and no request leaves,
  // however many reactions come.
  for (const mid of ["one", "two"]) await sendBody(a, b, { mid, mm: { p: "faces", t: "wave", i: "self" } });
  await a.clock.skip(seconds(5));
  expect([await shown(b, a), count(a, "face_sent")]).toEqual([undefined, 1]);

  // Being let in makes the earlier reactions count. The three of them lead to one request, as
  // `#asked` holds the account until the face is there.
  b.app.requests.acceptRequest(chatOf(b, a));
  await a.clock.skip(seconds(5));
  expect([await shown(b, a), count(a, "face_sent")]).toEqual([100, 2]);
  // Somebody who never saw such a reaction gets nothing.
  await b.app.faces.cards.setMyFaceCard(faceOf(300));
  // The request alone earns nothing: this account isn't in the audience, which only a reaction
  // with the own face adds to.
  await a.app.controls.sendControl(idOf(b), { op: "face_req" }, { late: 0 });
  await a.clock.skip(seconds(5));
  expect([await shown(a, b), count(b, "face_sent")]).toEqual([undefined, 0]);
});

test("a face that the relay can't give for now comes by itself, also after a crash", async () => {
  const { a, b } = await friends();
  await a.app.faces.cards.setMyFaceCard(faceOf(100));
  b.relay.test.answer("/api/b", 503, {}, { times: 2 });
  await reactWithOwnFace(a, b);
  await a.clock.skip(minutes(2));
  expect(await shown(b, a)).toBe(100);

  await a.app.faces.cards.setMyFaceCard(faceOf(200));
  b.relay.test.answer("/api/b", 503, {}, { times: 2 });
  await reactWithOwnFace(a, b);
  // `#resting` is lost with the process. What brings the face after the start is the request that
  // was queued when the download failed.
  await b.kill();
  await b.start();
  await a.clock.skip(minutes(2));
  expect(await shown(b, a)).toBe(200);
});

test("what is no face set leaves the old one, and the next text arrives", async () => {
  const { a, b } = await friends();
  await a.app.faces.cards.setMyFaceCard(faceOf(100));
  await reactWithOwnFace(a, b);
  const whole = faceOf(90);
  // Seals and uploads real bytes; `more` then overrides single fields of the record, so that it
  // can contradict them.
  const upload = async (bytes: Uint8Array, more: object = {}) => {
    const { blob, keyB64: key } = await sealMedia(bytes);
    const blobId = await a.app.relay.uploadBlob("image/jpeg", blob, { holders: 1 });
    await sendBody(a, b, { face: { blobId, key, contentType: "image/jpeg", size: bytes.length, ...more } });
  };
  // One byte over the limit of 524,288, so the record is refused before anything is fetched. A
  // size of 0 falls below the minimum of 1 in the same way.
  await upload(whole, { size: 524_289 });
  await upload(whole, { size: 0 });
  await upload(whole, { key: "x" });
  await upload(whole.subarray(0, -1));
  // The stated size of 9 passes the record's check, so the real length has to be caught after the
  // download.
  await upload(new Uint8Array(524_289), { size: 9 });
  for (const face of [null, [], { remove: "yes" }, { blobId: "../x", key: "", size: 5 }])
    await sendBody(a, b, { face });
  await a.clock.skip(seconds(5));
  await say(a, b, "still here");
  expect([await shown(b, a), chatOf(b, a).messages.at(-1)?.text]).toEqual([100, "still here"]);
  expect(count(b, "mm_face_download_fail")).toBeGreaterThan(2);
  await upload(whole);
  // The last record of a person wins: even if the fetch of the face before it is still running,
  // nothing of it may stay.
  await sendBody(a, b, { face: { remove: true } });
  await a.clock.skip(seconds(5));
  expect([await shown(b, a), await filesOf(b)]).toEqual([undefined, []]);
});
