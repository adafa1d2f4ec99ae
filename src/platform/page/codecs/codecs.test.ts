/*
 * Runs the platform's video and microphone functions inside a browser window and judges what they
 * make. Samples go into the page as plain arrays of numbers and are turned into addresses there;
 * results come back the same way, and mediabunny reads them in the test process. That second
 * reader checks tracks, codecs and packets independently of the page's own measuring.
 */
import { ALL_FORMATS, BufferSource, Input } from "mediabunny";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { inWindow } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { openWindow } from "#test/window.ts";

const slow = { timeout: 120_000 };

/** The two kinds of address that players have: one of the host's, and one in memory. */
function addressesOf(page: Page, bytes: Uint8Array): Promise<[string, string]> {
  // The host's address is declared as video/mp4 whatever the bytes are, so for a sound or a photo
  // only the content can show that it is no video.
  return inWindow(
    page,
    async ({ program: { platform } }, numbers): Promise<[string, string]> => {
      const path = `${platform.files.support}/${crypto.randomUUID()}`;
      const content = new Uint8Array(numbers);
      await platform.files.write(path, content);
      return [await platform.files.addressOf(path, "video/mp4"), URL.createObjectURL(new Blob([content]))];
    },
    [...bytes],
  );
}

function read(numbers: number[]): Input {
  return new Input({ formats: ALL_FORMATS, source: new BufferSource(new Uint8Array(numbers)) });
}

test("a video is measured and pictured upright, and what is none fails rather than hangs", slow, async () => {
  const { page } = await openWindow();
  const others = [sample("note.m4a"), sample("photo.jpg"), new Uint8Array()];
  const addresses = [];
  // One sample after the other, two addresses each, so the results further down keep this order.
  for (const bytes of [sample("upright.mp4"), ...others]) addresses.push(...(await addressesOf(page, bytes)));
  const seen = await inWindow(
    page,
    async ({ program }, all) => {
      const { videos } = program.platform;
      const look = async (address: string) => {
        const { durationMs, width, height } = await videos.measure(address);
        const poster = await createImageBitmap(new Blob([(await videos.poster(address)) as BlobPart]));
        return [Math.round(durationMs / 1000), width, height, poster.width, poster.height];
      };
      // A failure becomes its code, so one bad address doesn't reject the whole Promise.all. An
      // address that never settled would hang here until the time limit.
      return Promise.all(all.map((address) => look(address).catch(({ code }) => code)));
    },
    [...addresses, "/shown/nothing"],
  );
  // The two addresses of the upright video come first: 4 seconds, 180 by 320, and a poster of the
  // same size. The seven failures are three other samples with two addresses each, and the path
  // that leads nowhere.
  expect(seen).toEqual([...Array(2).fill([4, 180, 320, 180, 320]), ...Array(7).fill("damaged")]);
});

test("a trimmed video has its sound, and neither the frames that were cut nor its tags", slow, async () => {
  const { page } = await openWindow();
  const [address] = await addressesOf(page, sample("clip.mp4"));
  const { bytes, skies } = await inWindow(
    page,
    async ({ program }, whole) => {
      const { videos } = program.platform;
      const trimmed = await videos.trim(whole, { startMs: 1000, endMs: 3000 });
      const frames = await videos.frames(URL.createObjectURL(new Blob([trimmed as BlobPart])), 4);
      // A canvas of one pixel keeps just the top left corner of each frame, which is enough to
      // tell the colour there.
      const pen = new OffscreenCanvas(1, 1).getContext("2d");
      const skies = [];
      for (const frame of frames) {
        pen?.drawImage(await createImageBitmap(new Blob([frame as BlobPart])), 0, 0);
        // Alpha is cut off: at 255 for an opaque pixel it could be the largest value, and the
        // index would then name no colour.
        const colour = [...(pen?.getImageData(0, 0, 1, 1).data.slice(0, 3) ?? [])];
        skies.push(["red", "green", "blue"][colour.indexOf(Math.max(...colour))]);
      }
      return { bytes: [...trimmed], skies };
    },
    address,
  );
  const trimmed = read(bytes);
  // Four frames from the two seconds that were kept: the first half is green, the second blue. A
  // red one would come from before the cut.
  expect(skies).toEqual(["green", "green", "blue", "blue"]);
  // Two seconds at ten frames each. Frames kept from before the start or after the end would raise
  // the count, even if a player skipped them.
  expect(await (await trimmed.getPrimaryVideoTrack())?.computePacketStats()).toMatchObject({
    packetCount: 20,
  });
  expect(await (await trimmed.getPrimaryAudioTrack())?.getCodec()).toBe("aac");
  expect(Buffer.from(bytes).includes("Filmed at home")).toBe(false);
  // Half of it is left, and it still fits wherever the whole did.
  expect(bytes.length).toBeLessThan((2 / 3) * sample("clip.mp4").length);
});

test(
  "a smaller video is whole and upright, says how far it is, and has none of the file's tags",
  slow,
  async () => {
    const { page } = await openWindow();
    const [address] = await addressesOf(page, sample("upright.mp4"));
    const { bytes, measures, told } = await inWindow(
      page,
      async ({ program }, whole) => {
        const { videos } = program.platform;
        const told: number[] = [];
        const smaller = await videos.smaller(whole, (done) => void told.push(done));
        const made = URL.createObjectURL(new Blob([smaller as BlobPart]));
        return { bytes: [...smaller], measures: await videos.measure(made), told };
      },
      address,
    );
    // The same size as the first test measures for this sample, so width and height haven't been
    // swapped.
    expect(measures).toMatchObject({ width: 180, height: 320 });
    expect(Math.round(measures.durationMs / 1000)).toBe(4);
    // Progress is a share of the whole, and the last report has to be 1.
    expect(told.at(-1)).toBe(1);
    expect(Buffer.from(bytes).includes("Filmed at home")).toBe(false);
  },
);

test("a browser that can't decode sound gives the AAC that it has recorded", slow, async () => {
  const { page } = await openWindow();
  // Only requests made from here on are caught, so this has to stand before the recording that
  // needs the worker.
  await page.route(/video-worker/, async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: `delete self.AudioDecoder;${await response.text()}` });
  });
  const work = async ({ program }: AppState, recorded: number[]) => {
    // Takes the place of the browser's recorder and hands over the sample as what was recorded.
    // The data comes before the stop event, as with a real one. Data reaches only a handler set as
    // ondataavailable, and the end only a listener added for "stop".
    window.MediaRecorder = class extends EventTarget {
      ondataavailable = (_: { data: Blob }) => {};
      start() {}
      stop() {
        this.ondataavailable({ data: new Blob([new Uint8Array(recorded)]) });
        this.dispatchEvent(new Event("stop"));
      }
    } as unknown as typeof MediaRecorder;
    const format = { bitRate: 32_000, sampleRate: 24_000, channels: 1 };
    const recording = await program.platform.microphone.record(format, () => {});
    // Without a recording this is an empty array, in which no track can be read, so the test
    // fails.
    return [...((await recording?.stop()) ?? [])];
  };
  const track = await read(await inWindow(page, work, [...sample("note.m4a")])).getPrimaryAudioTrack();
  expect(await track?.getCodec()).toBe("aac");
});

test("the microphone gives the AAC that other devices play, whatever the browser records", slow, async () => {
  const { page } = await openWindow();
  const bytes = await inWindow(page, async ({ program }) => {
    const format = { bitRate: 32_000, sampleRate: 24_000, channels: 1 };
    const recording = await program.platform.microphone.record(format, () => {});
    // Both must hold before it stops: a second has passed, and a level above -50 was heard once. A
    // missing recording counts as -100 and never ends the loop.
    const until = performance.now() + 1000;
    let heard = false;
    // The browser's fake microphone beeps now and then.
    while (!heard || performance.now() < until) {
      heard ||= (recording?.level ?? -100) > -50;
      // Gives the page time between looks; without this wait the loop would block it and the level
      // could not change.
      await new Promise((later) => setTimeout(later, 10));
    }
    return [...((await recording?.stop()) ?? [])];
  });
  const config = await (await read(bytes).getPrimaryAudioTrack())?.getDecoderConfig();
  expect(config).toMatchObject({ codec: "mp4a.40.2", sampleRate: 24_000, numberOfChannels: 1 });
});
