import { expect, test, vi } from "vitest";
import { chosenFile } from "#platform/chosen-file.ts";
import { PlatformError, type Speaker } from "#platform/platform.ts";
import { phones } from "#test/phone.ts";

/** A phone whose speaker notes what is sounding, and can't decode any track once that was chosen. */
async function listening() {
  const sounding = new Set<string>();
  const speaker: Speaker = {
    allowed: true,
    // Lets the address of a track through, so `keepRingTrack` keeps the copy.
    check: async (sound) => {
      if ("own" in sound) throw new PlatformError("missing", "no sound");
    },
    own: async () => ({ hasUsual: false, all: [] }),
    // Settles only when it is aborted, like a sound that loops. Whatever isn't an asset of the
    // app, such as a kept track, is refused as damaged.
    play: (sound, { signal } = {}) =>
      new Promise((resolve, reject) => {
        if (!("asset" in sound)) return reject(new PlatformError("damaged", "no sound"));
        sounding.add(sound.asset);
        signal?.addEventListener("abort", () => {
          sounding.delete(sound.asset);
          resolve();
        });
      }),
  };
  const [phone] = await phones(1, { registered: true, parts: { speaker } });
  phone.platform.files.addressOf = async (path) => path;
  // `heard` gives a copy in the order in which the sounds began.
  return { phone, sounds: phone.app.media.sounds, heard: () => [...sounding] };
}

const track = (name: string) => chosenFile(new File(["la"], name));

test("a track that doesn't play leaves no call silent, and a ringback never plays what a peer names", async () => {
  const { sounds, heard } = await listening();
  const ring = sounds.ring(await sounds.keepRingTrack(track("broken.mp3")));
  await vi.waitFor(() => expect(heard()).toEqual(["audio/ringtone.wav"]));
  ring.stop();
  // This isn't the name of a tune, so the ordinary ringing tone plays. "rise" is one and gets its
  // own asset. Neither call stops the other, so both are heard at the end.
  sounds.ringback("file:/secret|x");
  sounds.ringback("rise");
  expect(heard()).toEqual(["audio/ringback.wav", "audio/ring_rise.wav"]);
});

test("a preview ends with the next one, with another player, and after six seconds", async () => {
  const { phone, sounds, heard } = await listening();
  void sounds.togglePreview("chime", "ringtone");
  await phone.clock.skip(4000);
  void sounds.togglePreview("rise", "ringtone");
  // Eight seconds in, the first preview's timer has run out at six. It must not end the second
  // one, which has played for four and stops two seconds later.
  await phone.clock.skip(4000);
  expect([sounds.playingId, heard()]).toEqual(["rise", ["audio/ring_rise.wav"]]);
  await phone.clock.skip(2000);
  expect([sounds.playingId, heard()]).toEqual([undefined, []]);
  void sounds.togglePreview("velmura", "notification");
  // The other player's claim runs the stop function that the preview handed over, without any time
  // passing.
  phone.app.media.playback.claim("video", {}, () => {});
  expect([sounds.playingId, heard()]).toEqual([undefined, []]);
});

test("a contact's track doesn't cost the general one, and only what nobody names is deleted", async () => {
  const { phone, sounds } = await listening();
  const { contacts, secureStore, storage } = phone.app;
  await secureStore.ringtone.save(await sounds.keepRingTrack(track("Song.MP3")));
  // Copied but never stored as a choice, so this is the one to be deleted.
  await sounds.keepRingTrack(track("replaced.ogg"));
  // The ending of this name has a character that the copy's name may not have, so the copy gets no
  // ending at all.
  contacts.setContactRingtone("ann", await sounds.keepRingTrack(track("odd.a|b")));
  await sounds.dropUnusedTracks();
  const kept = await phone.program.platform.files.list(`${storage.root}/sounds`);
  // Takes the clock's digits out of the names and leaves the single 3 of "mp3".
  expect(kept.map(({ name }) => name.replace(/\d{4,}/, "")).sort()).toEqual(["ring-", "ring-.mp3"]);
});

test("a notice sounds once: by the page where that plays the buzz, else by the system", async () => {
  const { phone, sounds, heard } = await listening();
  phone.screen.allowed = true;
  // Shows a notice and tells whether the newest one was silent. None at all counts as not silent.
  const isSilent = async () => {
    await phone.program.push.showGenericNotification("", "message");
    return [...phone.screen.shown.values()].at(-1)?.silent ?? false;
  };
  await sounds.setNotifySound("phone");
  // A notice can't have a track, so this is ignored and "phone" still holds: the system makes the
  // sound and the page plays nothing.
  await sounds.setNotifySound("file:/track|Track");
  expect([await isSilent(), heard()]).toEqual([false, []]);
  await sounds.setNotifySound("velmura");
  expect([await isSilent(), heard()]).toEqual([true, ["audio/notify_buzz.wav"]]);
});
