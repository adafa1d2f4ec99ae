/*
 * Sends media between whole app instances that stand for phones, then checks what the receiving
 * one ends up with: download states, sealed files, messages and notices. The helpers put a body on
 * its way with whatever fields a test chooses, so a test can also send what no honest sender
 * would. Downloads aren't awaited by the arrival that starts them, so tests let the clock settle
 * or skip ahead before they look at later effects. After a restart, messages are looked up anew,
 * which shows what was really stored.
 */
import { expect, onTestFinished, test } from "vitest";
import { b64u, toBase64 } from "#crypto/primitives/encoding.ts";
import { minutes, seconds } from "#test/clock.ts";
import { Desktop } from "#test/desktop.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import {
  digestOf,
  filesAt,
  friendsOnMobileData,
  noise,
  receiveMedia,
  sendBody,
  uploaded,
  uploadedInParts,
} from "#test/media.ts";
import { phones } from "#test/phone.ts";
import { png } from "#test/pictures.ts";
import { sendPicture } from "#test/send-media.ts";

/** The header of a JPEG of 16 by 9 pixels. */
const jpeg = Uint8Array.of(0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, 0, 9, 0, 16, 1, 1, 0x11, 0, 0xff, 0xd9);

test("a photo arrives, lies sealed, shows after a restart, and leaves the relay once all have it", async () => {
  const { a, b } = await friends();
  const photo = png(40, 30);
  const blob = await uploaded(a, photo, 2);
  // The sender reports first, so the recipient's report is the last of the two that the upload
  // waits for. Without this line the relay would still have the blob below.
  await a.app.media.held.sayHeld(String(blob.blobId));
  const message = await receiveMedia(a, b, { kind: "image", text: "Look", name: "a.png", ...blob });
  expect(message).toMatchObject({ mediaKind: "image", text: "Look", mediaSize: photo.length });
  expect(b.app.media.downloads.stateOf(message)).toBe("local");
  // The name joins message and blob, so two messages with the same blob have a file each. The list
  // is compared whole, so a leftover part would fail here too.
  expect(await filesAt(b)).toEqual([`${message.id}_${blob.blobId}.enc`]);
  await expect(a.app.relay.downloadBlob(String(blob.blobId))).rejects.toThrow("404");
  await b.restart();
  const [stored] = chatOf(b, a).messages;
  // The relay has just answered 404, so these bytes can only come from the sealed file on the
  // disk.
  expect(stored && (await b.app.media.files.mediaPicture(stored))).toEqual(photo);
});

test("a stranger can't tell by the relay that the user has looked at their photo", async () => {
  const [stranger, b] = await phones(2, { registered: true });
  await stranger.app.contacts.addContact("", "", idOf(b));
  await say(stranger, b, "Hello");
  const blob = await uploaded(stranger, png(40, 30), 2);
  await stranger.app.media.held.sayHeld(String(blob.blobId));
  const message = await receiveMedia(stranger, b, { kind: "image", name: "a.png", ...blob });
  expect(await b.app.media.downloads.ensureMediaLocal(chatOf(b, stranger), message)).toBeDefined();
  // Gives a report to the relay the time to go out. Without it, the check below could pass merely
  // because it came too early.
  await b.clock.settle();
  // This line is the check: it throws if the blob has left the relay. Among friends the same steps
  // end in a 404.
  await stranger.app.relay.downloadBlob(String(blob.blobId));
});

test.each(["accepted", "blocked and unblocked"])(
  "a stranger's files take no room until they are tapped, or the stranger is %s",
  async (answer) => {
    const [a, b] = await phones(2, { registered: true });
    // Only `a` adds the other, so to `b` this is a stranger. All three messages name one blob, yet
    // each has a state of its own.
    await a.app.contacts.addContact("", "", idOf(b));
    const blob = await uploadedInParts(a, noise(99));
    for (const kind of ["image", "voice", "file"]) await receiveMedia(a, b, { kind, ...blob });
    if (answer !== "accepted") await b.app.requests.blockRequest(chatOf(b, a));
    await b.restart();
    const { blocks, media, requests } = b.app;
    const chat = chatOf(b, a);
    await b.app.chatHistory.loadWindow(chat);
    // Reads the states anew at each call, in the order of the messages, so one string shows which
    // of the three has changed.
    const states = () => chat.messages.map((message) => media.downloads.stateOf(message)).join(" ");
    expect([states(), await filesAt(b)]).toEqual(["offered offered offered", []]);
    // Taps the first message only. The other two must stay offered, since a tap on one file says
    // nothing about the stranger's others.
    for (const tapped of chat.messages.slice(0, 1)) await media.downloads.ensureMediaLocal(chat, tapped);
    expect(states()).toBe("local offered offered");
    if (answer === "accepted") requests.acceptRequest(chat);
    else await blocks.setBlocked(idOf(a), false);
    // Nothing is tapped from here on: the two files left must come because of the answer alone.
    await b.clock.settle();
    expect(states()).toBe("local local local");
  },
);

test("an album raises one notification, and a repeat no second message", async () => {
  const { a, b, atB } = await friends();
  b.screen.allowed = true;
  await b.app.settings.set("showMessagePreviews", true);
  // Out of order, and with item 1 twice under the same `mid`. Four bodies thus make three
  // messages, and the first to come, item 2, raises the only notice.
  for (const ai of [2, 0, 1, 1]) await sendBody(a, b, { mid: `w${ai}`, media: { ab: "trip", ai, an: 3 } });
  await b.clock.settle();
  const shown = b.screen.all.map(({ body }) => body);
  expect([atB.messages.length, atB.unread, shown]).toEqual([3, 3, ["📷 3 photos"]]);
});

test("a notice stays for as long as anything of its album does, and shows how a name really ends", async () => {
  const { a, b } = await friends();
  b.screen.allowed = true;
  await b.app.settings.set("showMessagePreviews", true);
  const texts = () => [...b.screen.shown.values()].map(({ body }) => body);
  const takeBack = (mid: string) => sendBody(a, b, { ctl: { op: "unsend", target: mid } });
  // Only two of the three items are sent, yet the notice speaks of three photos: the number comes
  // from `an`, not from what has arrived.
  for (const ai of [0, 1]) await sendBody(a, b, { mid: `w${ai}`, media: { ab: "trip", ai, an: 3 } });
  await takeBack("w0");
  await b.clock.settle();
  expect(texts()).toEqual(["📷 3 photos"]);
  // With the last item that had come, the notice goes too, and `albumIsUntold` forgets the album.
  // Otherwise `w2` would find its key still noted and stay silent.
  await takeBack("w1");
  await b.clock.settle();
  expect(texts()).toEqual([]);
  await sendBody(a, b, { mid: "w2", media: { ab: "trip", ai: 2, an: 3 } });
  await b.clock.settle();
  expect(texts()).toEqual(["📷 3 photos"]);
  // U+202E turns the reading direction, so this name would look like "invoiceexe.pdf". The notice
  // has to drop the character and show the letters in their real order.
  await sendBody(a, b, { mid: "w3", media: { kind: "file", name: "invoice\u202Efdp.exe" } });
  await b.clock.settle();
  expect(texts()).toEqual([expect.stringMatching(/^invoicefdp\.exe/)]);
});

test("a poster shows before its video is here, and goes with the message", async () => {
  const { a, b } = await friendsOnMobileData();
  // On mobile data the videos themselves are held, so the poster is all that can be shown, and the
  // only file that each message has.
  const pst = toBase64(jpeg);
  const videos = [
    await receiveMedia(a, b, { kind: "video", pst, ...(await uploaded(a, noise(99))) }),
    await receiveMedia(a, b, { kind: "video", pst, ttl: 60, ...(await uploadedInParts(a, noise(99))) }),
  ];
  for (const video of videos) expect(await b.app.media.posters.posterOf(video)).toEqual(jpeg);
  await sendBody(a, b, { ctl: { op: "unsend", target: videos[0]?.wireId } });
  // One video goes by being unsent, the other because its 60 seconds are over. The clock has to
  // pass that limit before the sweep, or the second poster would rightly stay.
  await b.clock.skip(seconds(61));
  await b.app.disappearing.sweepExpiredMessages();
  expect(await filesAt(b)).toEqual([]);
});

test("whatever blob a peer names and takes back, no file of another message is lost or changed", async () => {
  const { a, b, atB } = await friends();
  const photo = noise(500);
  const film = noise(2_500_000);
  const whole = await uploaded(a, photo);
  const inParts = await uploadedInParts(a, film);
  const kept = [await receiveMedia(a, b, whole), await receiveMedia(a, b, { kind: "video", ...inParts })];
  // A file that no message names. Some of the ids below spell out its name or a path to it, so a
  // deletion that trusted the id would hit it.
  await b.app.storage.sealAndWrite("media", "local_w1.enc", photo);
  const before = await filesAt(b);
  const stem = String(inParts.blobId).split(".")[0];
  // Made-up ids first, then the blobs of the kept messages under new messages, then the film's id
  // with another ending, and last its true id with a false size and count.
  const attacks = [
    ...["local_w1", "../media/local_w1", "..", `${kept[0]?.id}_${whole.blobId}`].map((blobId) => ({
      ...whole,
      blobId,
    })),
    whole,
    inParts,
    { ...inParts, blobId: `${stem}.guess` },
    { ...inParts, n: 1, size: 1 },
  ];
  for (const attack of attacks) {
    // The poster gives each message something to store, so that the unsending which follows really
    // has files to delete.
    const { wireId } = await receiveMedia(a, b, { kind: "video", pst: toBase64(jpeg), ...attack });
    await sendBody(a, b, { ctl: { op: "unsend", target: wireId } });
  }
  // Leaves time for retries and deletions that still run. A late one could otherwise do its damage
  // after the check.
  await b.clock.skip(minutes(1));
  expect([await filesAt(b), atB.messages]).toEqual([before, kept]);
  const bytes = await Promise.all(kept.map((message) => b.app.media.files.mediaBytes(message)));
  // The list of names would stay the same if a file were overwritten, so the contents are compared
  // as well.
  expect(bytes.map(digestOf)).toEqual([photo, film].map(digestOf));
});

test("what doesn't open reads as gone, leaves nothing, and holds up no text", async () => {
  const { a, b, atB } = await friends();
  const key = toBase64(noise(32));
  const whole = await uploaded(a, noise(500));
  const inParts = await uploadedInParts(a, noise(500));
  // Wrong, empty and absent keys, a blob that isn't there, a wrong root, and a size beyond reason.
  // `bytesToCome` caps such a size at `largeMediaMaxBytes`.
  const broken = [
    { ...whole, key },
    { ...whole, key: "v2:" },
    { ...whole, key: undefined },
    { ...whole, blobId: "not.there" },
    { ...inParts, key },
    { ...inParts, root: b64u(noise(32)) },
    { ...inParts, size: 2 ** 50, n: 2 ** 30 },
  ];
  for (const media of broken) await receiveMedia(a, b, { kind: "video", ...media });
  await say(a, b, "still here");
  expect(atB.messages.at(-1)?.text).toBe("still here");
  await b.clock.skip(minutes(1));
  // The state must be stored, not just remembered: after the restart each video still has to read
  // as gone.
  await b.restart();
  const videos = chatOf(b, a).messages.slice(0, -1);
  expect(videos.map((video) => b.app.media.downloads.stateOf(video))).toEqual(broken.map(() => "gone"));
  for (const video of videos) expect(await b.app.media.stream.mediaPlayable(video)).toBeUndefined();
  expect(await filesAt(b)).toEqual([]);
});

test("a name with a way out of the folder stays inside, and what may not be saved gets no copy", async () => {
  const { a, b } = await friends();
  const { files } = b.app.media;
  const pdf = { kind: "file", name: "../../../Report.PDF", ...(await uploaded(a, noise(9))) };
  const message = await receiveMedia(a, b, pdf);
  expect(message.mediaPath).toMatch(/\/velmura\/files\/[^/]+\.pdf\.enc$/);
  // The slashes of the name become underscores: "../../../Report.PDF" ends as
  // ".._.._.._Report.PDF", a single name inside the folder.
  expect(await files.mediaTmpPlain(message)).toMatch(/\/velmura\/tmp\/\d+_\.\._\.\._\.\._Report\.PDF$/);
  const guarded = await receiveMedia(a, b, { ...pdf, sv: false });
  expect(await files.mediaTmpPlain(guarded)).toBeUndefined();
  // `sv: false` bars the copy by default, but not one that the caller declares isn't for export.
  expect(await files.mediaTmpPlain(guarded, { export: false })).toBeDefined();
});

test("behind a phone's hotspot a film waits, and comes once the user has told the system that it costs nothing", async () => {
  const { a, b, atB, backOnWiFi } = await friendsOnMobileData();
  backOnWiFi();
  const service = "org.freedesktop.NetworkManager";
  // The link already counts as Wi-Fi here, so what holds the film back is the value that the
  // desktop service reports.
  const desktop = await Desktop.start(b.folder, { system: { [service]: { Metered: ["u", 3] } } });
  onTestFinished(() => desktop.stop());
  // The test comes back to the app after each change of the service, and only then expects a new
  // state.
  const comeBack = async () => {
    b.app.lifecycle.onAppResumed();
    await b.clock.settle();
  };
  await comeBack();
  const film = await receiveMedia(a, b, { kind: "video", ...(await uploaded(a, noise(99))) });
  expect(b.app.media.downloads.stateOf(film)).toBe("held");
  desktop.system.services[service] = { Metered: ["u", 4] };
  await comeBack();
  expect(atB.messages.map((message) => b.app.media.downloads.stateOf(message))).toEqual(["local"]);
});

test("evidence of a photo that was held back comes with its proof and its file", async () => {
  const { a, b, atB } = await friendsOnMobileData();
  await sendPicture(a, b);
  const [photo] = atB.messages;
  expect(photo && b.app.media.downloads.stateOf(photo)).toBe("held");
  // The photo is still held and nobody taps it, so the export itself has to fetch it before it can
  // name a file.
  const evidence = photo && (await b.app.evidence.exportEvidence(atB, photo));
  expect(evidence).toMatchObject({ file: expect.stringMatching(/photo\.png$/) });
});
