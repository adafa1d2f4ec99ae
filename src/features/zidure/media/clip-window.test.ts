/*
 * Sends a video and a photo through the real upload path in a window, then looks at the result
 * from both ends. The first part runs inside the app and returns only plain values. The second
 * reads the files that the relay has stored, and the last plays the clip in the feed.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { ALL_FORMATS, BufferSource, Input } from "mediabunny";
import { expect, test } from "vitest";
import { atHome, inWindow } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";

test("a clip and a photo go public without the place where they were taken, and the clip plays", {
  timeout: 120_000,
}, async () => {
  const { page, relay } = await atHome();
  const told = await inWindow(
    page,
    async (app, files) => {
      const { access, posting, profile, uploads } = app.zidure;
      await access.acceptEchoConsent();
      // Consent alone is not enough to go on: the public side must have become available before a
      // voice is made.
      await app.until(() => access.publicEchoesAvailable);
      await profile.createVoice("ana", "Ana", "", "paw:0");
      const home = profile.myVoice?.id ?? "";
      const path = `${app.program.platform.files.support}/clip.mp4`;
      await app.program.platform.files.write(path, new Uint8Array(files.clip));
      const statuses: string[] = [];
      const clip = await uploads.uploadPublicVideo(home, path, (status) => void statuses.push(status));
      const prepared = await uploads.prepareEchoImage(new Uint8Array(files.photo));
      const photo = prepared && (await uploads.uploadPublicMedia(home, prepared));
      // An upload that gave no id is dropped here, and the expectations on `told` and on the
      // stored files catch it.
      const media = [clip, photo].flatMap((one) => (one && "id" in one ? one.id : []));
      const refusal = await posting.postPublic(home, "", { media });
      return { clip, photo, refusal, statuses };
    },
    { clip: [...sample("clip.mp4")], photo: [...sample("from-camera.jpg")] },
  );
  expect(told).toMatchObject({ clip: { id: expect.stringMatching(/^vid/) }, refusal: undefined });
  // Other statuses may come between these, and their order is not checked.
  expect(told.statuses).toEqual(
    expect.arrayContaining(["Transcoding…", "Transcoding… 100%", "Drawing the poster…", "Uploading clip…"]),
  );
  const { files, store } = relay.zidure;
  const media = store.all<{ type: string; file: string }>("SELECT type, file FROM media");
  // Two uploads leave three files, since the clip brings a poster of its own.
  expect(media.map(({ type }) => type).sort()).toEqual(["image/jpeg", "image/jpeg", "video/mp4"]);
  // latin1 turns each byte into one character, so words inside a binary file can be searched for.
  const bytesOf = (file = "") => readFileSync(join(files.folder, file));
  for (const { file } of media)
    expect(bytesOf(file).toString("latin1")).not.toMatch(/(Filmed|Taken) at home/);
  const clip = bytesOf(media.find(({ type }) => type === "video/mp4")?.file);
  const video = new Input({ formats: ALL_FORMATS, source: new BufferSource(clip) });
  // The name that mediabunny gives to H.264.
  expect(await (await video.getPrimaryVideoTrack())?.getCodec()).toBe("avc");

  await inWindow(page, ({ home, zidure: { front, v4 } }) => {
    v4.finishOnboarding("public", []);
    front.loaderEnded();
    home.show(2);
  });
  await page.getByTestId("media-clip").click();
  // A time above zero means that the video really runs and was not merely loaded.
  const played = () => page.locator("video").evaluate(({ currentTime }: HTMLVideoElement) => currentTime);
  await expect.poll(played, { timeout: 30_000 }).toBeGreaterThan(0);
});
