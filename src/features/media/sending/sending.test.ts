import { readdir, readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { toHex } from "#crypto/primitives/encoding.ts";
import { sha256, x25519Pair } from "#crypto/primitives/primitives.ts";
import { originTag } from "#crypto/sessions/origin-tag.ts";
import { messageBody } from "#features/messaging/sending/outbox/message-body.ts";
import { audioContentType, audioNoteName, isAudioNote } from "#records/media/audio-note.ts";
import { newMessage } from "#records/message.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { chatOf, friends } from "#test/friends.ts";
import { chainedTrio, groupChat, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { filesAt } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import {
  noise,
  plainFile,
  sendFile,
  sendLarge,
  sendPicture,
  sendVideo,
  sendVoice,
} from "#test/send-media.ts";

async function holdsInTheClear({ folder }: Phone, bytes: Uint8Array): Promise<boolean> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const content = entry.isFile() && (await readFile(`${entry.parentPath}/${entry.name}`).catch(() => {}));
    if (Buffer.isBuffer(content) && content.includes(Buffer.from(bytes.subarray(0, 64)))) return true;
  }
  return false;
}

test("each kind reaches the peer and the user's other device byte for byte, and then leaves the relay", async () => {
  const { a, b, atB } = await friends();
  const tablet = await a.another();
  await a.app.devices.refreshDevices();
  await a.clock.skip(minutes(1));
  const senders = {
    image: sendPicture,
    file: sendFile,
    voice: sendVoice,
    video: sendVideo,
    large: sendLarge,
  };
  for (const [kind, send] of Object.entries(senders)) {
    const bytes = noise();
    const sent = await send(a, b, { bytes });
    await a.clock.skip(seconds(10));
    const { blobId = "", contentType, mediaKind, mediaName, status, wireId } = sent;
    expect([mediaKind, status]).toEqual([kind === "large" ? "file" : kind, "delivered"]);
    for (const [phone, chat] of [
      [b, atB],
      [tablet, chatOf(tablet, b)],
    ] as const) {
      const [got = sent] = chat.messages.slice(-1);
      const mine = phone === tablet;
      expect(got).toMatchObject({ contentType, mediaKind, mediaName, mediaSize: 2000, mine, wireId });
      expect(await phone.app.media.files.mediaBytes(got)).toEqual(bytes);
    }
    await expect(a.app.relay.downloadBlob(blobId), kind).rejects.toThrow("404");
    expect(await holdsInTheClear(a, bytes), kind).toBe(false);
  }
});

test.each([
  ["in one piece", sendVideo],
  ["in parts", sendLarge],
])("a video %s doesn't tell where it was filmed", async (_, send) => {
  const { a, b, atB } = await friends();
  const clip = sample("clip.mp4");
  await send(a, b, { bytes: clip, isVideo: true, type: "video/mp4" });
  await a.clock.skip(seconds(10));
  const [got] = atB.messages.slice(-1);
  const bytes = Buffer.from((got && (await b.app.media.files.mediaBytes(got))) ?? []);
  expect([bytes.length, bytes.includes("Filmed at home")]).toEqual([clip.length, false]);
});

test("a photo that is too large to go as one, and leaves as a file, doesn't tell where it was taken", async () => {
  const { a, b, atB } = await friends();
  const photo = sample("from-camera.jpg");
  const { mediaSize } = await sendLarge(a, b, { bytes: photo, type: "image/jpeg", name: "Panorama.JPG" });
  await a.clock.skip(seconds(10));
  const [got] = atB.messages.slice(-1);
  const bytes = Buffer.from((got && (await b.app.media.files.mediaBytes(got))) ?? []);
  expect([bytes.includes("Taken at home"), bytes.length]).toEqual([false, mediaSize]);
});

test.for([trio, chainedTrio])(
  "in a group an item is uploaded once, and stays for a week after the last member has it: %$",
  async (make) => {
    const { a, b, c, gid } = await make();
    c.wire.cut();
    const bytes = noise();
    const { blobId = "" } = await sendPicture(a, groupChat(a, gid), { bytes });
    await a.clock.skip(seconds(10));
    c.wire.mend();
    await a.clock.skip(minutes(1));
    for (const member of [b, c]) {
      const got = groupChat(member, gid).messages.filter(({ mediaKind }) => mediaKind === "image");
      expect(await Promise.all(got.map((one) => member.app.media.files.mediaBytes(one)))).toEqual([bytes]);
    }
    expect(a.log.filter((line) => line.includes("upload_ok"))).toHaveLength(1);
    // Anybody could have said that they have it.
    await a.app.relay.downloadBlob(blobId);
    await a.clock.jump(hours(24 * 8));
    await expect(a.app.relay.downloadBlob(blobId)).rejects.toThrow("404");
  },
);

test("timer, permissions, caption and reply travel with an item, as far as its kind has them", async () => {
  const { a, b, atA, atB } = await friends();
  const { disappearing, media, outgoing } = a.app;
  await disappearing.setDisappearing(atA, 3600);
  const inAnHour = a.clock.now() + minutes(60);
  const reply = { text: "where?", wire: "w1" };
  outgoing.armNoSave = true;
  await media.sending.sendSticker(atA, png(64, 64), "cat.webp");
  await a.clock.settle();
  await sendPicture(a, b, { caption: "here", reply, viewOnce: true });
  await sendPicture(a, b, { msgTtlSec: 0, fwdHops: 3 });
  await sendFile(a, b);
  outgoing.armNoSave = true;
  await sendFile(a, b, { name: "song.MP3", type: "", caption: "listen" });
  // Readers sort by the time of writing, which stands still here.
  const written = atA.messages.filter(({ mine }) => mine);
  expect(written.map(({ wireId }) => atB.messages.find((got) => got.wireId === wireId))).toMatchObject([
    { mediaKind: "sticker", perms: 0, expiresAt: inAnHour },
    { text: "here", replyToText: "where?", replyToWire: "w1", viewOnce: true, perms: 7, expiresAt: inAnHour },
    { perms: 0, expiresAt: 0, forwardHops: 3 },
    { mediaKind: "file", expiresAt: 0 },
    { mediaKind: "voice", contentType: "audio/mpeg", mediaName: "song.MP3", perms: 7, expiresAt: inAnHour },
    { mediaKind: "none", text: "listen", perms: 7 },
  ]);
});

test("a body has the keys that other devices read, and no others", () => {
  const file = { wireId: "w", blobId: "b", mediaKey: "k", mediaSize: 3, mediaName: "p.jpg" };
  const mediaOf = (more: object, extras = {}) => {
    const message = newMessage("m1", true, "", 5, {
      mediaKind: "image",
      status: "sending",
      ...file,
      ...more,
    });
    return JSON.stringify(messageBody(message, { h: "me" }, 5, extras));
  };
  const always = '"blobId":"b","key":"k","contentType":"application/octet-stream","name":"p.jpg","size":3';
  expect(mediaOf({})).toBe(`{"mid":"w","h":"me","sts":5,"media":{"kind":"image",${always}}}`);
  const all = { text: "t", viewOnce: true, expiresAt: 4505, perms: 7, forwardHops: 3 };
  expect(mediaOf({ ...all, albumId: "A", albumIdx: 1, albumN: 2 }, { pst: "P", pd: "D" })).toContain(
    `"text":"t","vo":true,"ttl":5,${always},"pst":"P","sv":false,"fw":false,"cp":false,"fwd":true,"fwdn":3,"pd":"D","ab":"A","ai":1,"an":2}`,
  );
  expect(mediaOf({ blobId: undefined })).toBeUndefined();
});

test("the note of who first sent an item is bound to its plain bytes", async () => {
  const { a, b, atB } = await friends();
  const { pub } = x25519Pair();
  Object.assign(a.app.outgoing.stamps, { escrowPub: pub, originTagsOn: true });
  for (const send of [sendFile, sendLarge]) {
    const bytes = noise();
    const { wireId = "" } = await send(a, b, { bytes });
    const origin = await b.app.messageStore.originOf(atB.contact.id, wireId, idOf(a));
    expect(origin?.h).toBe(originTag.contentHash({ media: { kind: "file", pd: toHex(sha256(bytes)) } }));
  }
});

test("what is refused leaves no message and no plain file, and says why", async () => {
  const { a, b, atA } = await friends();
  Object.assign(a.relay.test.limits, { mediaBytes: 2_065_536, oneRequestBytes: 1_065_536 });
  a.relay.test.close(idOf(a));
  await a.clock.skip(seconds(20));
  const { blocks, media } = a.app;
  const { limits, sending } = media;
  const ways = [1_000_000, 1_000_001, 2_000_001].map((size) => limits.mediaWay(size));
  expect(ways).toEqual(["oneRequest", "parts", undefined]);

  const file = (length: number) => plainFile(a, new Uint8Array(length));
  await sending.sendVideo(atA, await file(1_234_567));
  expect(sending.takeSendNotice()).toBe(
    "This video is 1.2MB. Send a file this large from a chat, with Attach.",
  );
  await sending.sendLargeItem(atA, await file(2_500_000), "", "All.zip", false);
  expect(sending.takeSendNotice()).toBe('"All.zip" is 2.5MB. That is too large to send: the limit is 2MB.');
  await sending.sendLargeItem(atA, await file(0), "", "Empty", false);
  await sending.sendVoice(atA, `${a.app.storage.dirFor("tmp")}/none`);
  await blocks.setBlocked(idOf(b), true);
  await sending.sendVoice(atA, await file(10));
  expect([sending.takeSendNotice(), atA.messages, await filesAt(a)]).toEqual([undefined, [], []]);

  a.wire.cut();
  await a.restart();
  expect(a.app.media.limits.largeMediaMaxBytes).toBe(2_000_000);
});

test("on a full disk nothing looks sent, and the next try keeps what the user forbade", async () => {
  const { a, atA } = await friends();
  const { media, outgoing } = a.app;
  const path = await plainFile(a, noise());
  const armed = { perms: "armed" } as const;
  outgoing.armNoSave = true;
  a.disk.fill();
  await expect(media.sending.sendImage(atA, png(9, 9), "image/png", "p.png", armed)).rejects.toThrow();
  await expect(media.sending.sendLargeItem(atA, path, "", "All.zip", false, armed)).rejects.toThrow();
  expect([atA.messages, await filesAt(a), outgoing.armNoSave]).toEqual([[], [], true]);
});

test("an item in a notebook counts as sent, and nothing of it goes to the relay", async () => {
  const [a] = await phones(1, { registered: true });
  const notes = a.app.conversations.create({ id: "f:1", nickname: "Notes", handle: "", online: false });
  for (const send of [sendVoice, sendLarge]) {
    const bytes = noise();
    const message = await send(a, notes, { bytes });
    expect([message.status, message.blobId]).toEqual(["sent", undefined]);
    expect(await a.app.media.files.mediaBytes(message)).toEqual(bytes);
  }
});

const theora = Buffer.from(`OggS${"\0".repeat(22)}\x01\x2a\x80theora\0`, "latin1");

test.for<[type: string, name: string, head: Uint8Array | undefined, goesAs: string | undefined]>([
  ["AUDIO/X-WAV", "take", undefined, "audio/x-wav voice.wav"],
  ["", "Take.OPUS", undefined, "audio/ogg Take.OPUS"],
  ["application/ogg", "a.bin", undefined, "audio/mp4 voice.m4a"],
  ["application/ogg", "a.bin", theora, undefined],
  ["video/ogg", "a.ogg", undefined, undefined],
  ["", "mp3", undefined, undefined],
])("a file of type %j named %j is taken for audio only when it is", ([type, name, head, goesAs]) => {
  const as = `${audioContentType(name, type)} ${audioNoteName(name, type)}`;
  expect(isAudioNote(type, name, head) ? as : undefined).toBe(goesAs);
});
