/*
 * Measures the end of a recorded call with files of 200 MB, and how fast the Records view opens.
 * No call takes place: begin gives the recorder an invented live call and a platform recorder that
 * only notes its paths, and Node.js then copies prepared MP4 files there. Stopping is timed in the
 * page until the recording is listed, against sealing the same file alone. The film is made from
 * one real encoded picture, which has to be taken before begin replaces the platform's recorder.
 */
import { copyFile, rm } from "node:fs/promises";
import {
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  FilePathSource,
  FilePathTarget,
  Input,
  MP4,
  Mp4OutputFormat,
  Output,
} from "mediabunny";
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import type { Call } from "#features/calls/engine/call.ts";
import type { CallTape } from "#platform/call-tape.ts";
import type { Platform } from "#platform/platform.ts";
import { Velmura } from "#test/velmura.ts";
import { growthDuring, pagesOf } from "../history/transfers.ts";
import { newcomerAtHome } from "../newcomer.ts";
import { median, report } from "../report.ts";

const large = 200_000_000;
const rounds = 3;

/**
 * From the end of a recording of 200 MB until it is listed: sound alone at most 3 times what sealing the same file takes,
 * and with a picture to join, neither page nor host grows by more than 100 MB. Records with 2,000 entries opens in at most
 * twice the time of 20.
 */
export async function benchRecordings(
  relay: string,
  browser: Browser,
  { files }: Pick<Platform, "files">,
): Promise<void> {
  const velmura = await Velmura.start(relay, browser);
  const page = await newcomerAtHome(velmura);
  const [sound, film, shortSound] = ["sound", "film", "short"].map(
    (name) => `${files.documents}/${name}.mp4`,
  ) as [string, string, string];
  const keyFrame = await filmed(page);
  await writeSound(sound, large);
  // Only a tenth, 20 MB, so that the film makes up nearly all of the data when pictures are
  // joined.
  await writeSound(shortSound, large / 10);
  await writeFilm(film, keyFrame, large);

  const [times, bareTimes]: [number[], number[]] = [[], []];
  for (let round = 0; round < rounds; round++) {
    times.push(await stopWith(page, sound));
    bareTimes.push(await sealAlone(page, sound));
  }
  report(
    "a recording of 200 MB",
    ["until it is listed", median(times)],
    ["sealing alone", median(bareTimes)],
  );

  const [pageGrown, hostGrown] = await growthDuring(
    () => stopWith(page, shortSound, film),
    [await pagesOf(browser), [velmura.pid]],
  );
  const hasFilm = await page.evaluate(() => {
    const { recordings } = (window.velmura as Program).app.calls;
    return recordings.get(recordings.names[0] ?? "")?.video;
  });
  // Without this check a film that was dropped would look like low growth.
  if (!hasFilm) throw new Error("the pictures weren't joined");
  console.log(`  joining 200 MB of pictures, the page grew by ${pageGrown} MB, the host by ${hostGrown}`);

  const [many, few]: [number[], number[]] = [[], []];
  for (let round = 0; round < 7; round++)
    for (const [entries, into] of [
      [2000, many],
      [20, few],
    ] as const)
      into.push(await page.evaluate(openRecords, entries));
  report("Records opens", ["2,000 entries", median(many)], ["20", median(few)]);
  await Promise.all([sound, film, shortSound].map((path) => rm(path)));
  await velmura.stop();
}

/** Gives the time from the end of the recording until it is listed. Its files are put in the place of the recorder's. */
async function stopWith(page: Page, sound: string, film?: string): Promise<number> {
  const paths = await page.evaluate(begin, film !== undefined);
  // The sound's path comes first and the film's second, in the order the recorder asked for them.
  await copyFile(sound, paths[0] ?? "");
  if (film) await copyFile(film, paths[1] ?? "");
  return page.evaluate(async () => {
    const { calls } = (window.velmura as Program).app;
    const before = calls.recordings.names.length;
    const started = performance.now();
    calls.recorder.stopCallRecording();
    await calls.recorder.finished();
    // The list has to be longer than before, or a failed save would count as a time.
    if (calls.recordings.names.length === before) throw new Error("the recording is lost");
    return performance.now() - started;
  });
}

async function sealAlone(page: Page, sound: string): Promise<number> {
  const plain = await page.evaluate(() => (window.velmura as Program).app.storage.newScratchFile("plain"));
  // A copy, because both it and the sealed file are deleted afterwards and the sound is used
  // again. Copying stays outside the timing.
  await copyFile(sound, plain);
  return page.evaluate(async (plain) => {
    const { app, platform } = window.velmura as Program;
    const started = performance.now();
    await platform.jobs.sealFile({ plain, sealed: `${plain}.enc` });
    const took = performance.now() - started;
    for (const path of [plain, `${plain}.enc`]) await app.storage.disposeTmp(path);
    return took;
  }, plain);
}

/** Runs in the page: a recording of a call that isn't there, by a recorder that writes nothing. */
async function begin(hasFilm: boolean): Promise<string[]> {
  const { app, platform } = window.velmura as Program;
  const { engine, recorder } = app.calls;
  const paths: string[] = [];
  // A promise's function runs at once, so isFilming is the real resolver before anything can call
  // it.
  let isFilming = () => {};
  const filming = new Promise<void>((resolve) => {
    isFilming = resolve;
  });
  const film: CallTape["film"] = async (path) => {
    paths.push(path);
    isFilming();
    return { addCall: async () => true, addFrame: async () => {}, stop: async () => {} };
  };
  // Stays replaced on this page after begin returns. Stopping reports 3,600,000 ms, an hour,
  // whatever the files hold.
  platform.rtc.record = async (path) => {
    paths.push(path);
    return { film, filmTrack: (path) => film(path, { like: undefined }), stop: async () => 3_600_000 };
  };
  const session = { callId: "bench", peer: "nobody", incoming: false, phase: "active", video: hasFilm };
  // Consent is given on the spot: start runs within the request, so nobody has to answer.
  const consent: Pick<Call["consent"], "requestRecording" | "setLocalRecording"> = {
    setLocalRecording: () => true,
    requestRecording({ start }) {
      start();
      return true;
    },
  };
  const live = { state: session, scope: { isOver: false }, consent };
  // Set on the engine itself only while the recorder starts. Without configurable the property
  // couldn't be deleted below.
  Object.defineProperty(engine, "live", { configurable: true, value: live });
  recorder.requestRecording();
  // With a film both paths must be there, since the caller copies a file to each. The film's comes
  // last, so it's the one to wait for.
  await (hasFilm ? filming : app.until(() => paths.length > 0));
  // Long enough for a frame.
  await app.clock.sleep(500);
  Reflect.deleteProperty(engine, "live");
  return paths;
}

/** A picture as the recorder encodes it: the path of a film that has little else. */
function filmed(page: Page): Promise<string> {
  return page.evaluate(async () => {
    const { app, platform } = window.velmura as Program;
    const sound = await app.storage.newScratchFile("a");
    const path = await app.storage.newScratchFile("b");
    const tape = await platform.rtc.record(sound, () => {});
    const film = await tape.film(path, { width: 1280, height: 720 });
    // Random colours hardly compress, so the encoded picture is large and a file of 200 MB needs
    // fewer of them. Every fourth byte is the alpha, kept at 255.
    const rgba = new Uint8ClampedArray(1280 * 720 * 4).map((_, at) =>
      at % 4 === 3 ? 255 : Math.random() * 255,
    );
    for (let frame = 0; frame < 3; frame++) await film.addFrame({ width: 1280, height: 720, rgba });
    await film.stop();
    await tape.stop();
    return path;
  });
}

async function writeSound(path: string, size: number): Promise<void> {
  // Without fast start the index goes to the end of the file, so the packets needn't be held back
  // until it's known.
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: false }),
    target: new FilePathTarget(path),
  });
  const source = new EncodedAudioPacketSource("opus");
  output.addAudioTrack(source);
  await output.start();
  const decoderConfig = { codec: "opus", sampleRate: 48_000, numberOfChannels: 1 };
  const data = new Uint8Array(1000).fill(9);
  // 200 MB make 200,000 packets of 1,000 bytes. At 0.02 s each they last 4,000 s, a little over an
  // hour.
  for (let at = 0; at < size / data.length; at++)
    await source.add(new EncodedPacket(data, "key", at * 0.02, 0.02), { decoderConfig });
  await output.finalize();
}

async function writeFilm(path: string, like: string, size: number): Promise<void> {
  const track = await new Input({ formats: [MP4], source: new FilePathSource(like) }).getPrimaryVideoTrack();
  const codec = await track?.getCodec();
  const decoderConfig = await track?.getDecoderConfig();
  // The first packet is a key frame, so each copy of it can be decoded without another. A picture
  // of 500 KB would give 400 copies, 80 s of film.
  const frame = track && (await new EncodedPacketSink(track).getFirstPacket());
  if (!frame || !codec || !decoderConfig) throw new Error("nothing was filmed");
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: false }),
    target: new FilePathTarget(path),
  });
  const source = new EncodedVideoPacketSource(codec);
  output.addVideoTrack(source);
  await output.start();
  for (let at = 0; at < size / frame.data.length; at++)
    await source.add(frame.clone({ timestamp: at * 0.2, duration: 0.2 }), { decoderConfig });
  await output.finalize();
}

/** Runs in the page: from the tap until the first row is drawn. */
async function openRecords(entries: number): Promise<number> {
  const { app } = window.velmura as Program;
  const { recordings } = app.rows;
  // The old entries go first, so the list has exactly as many as asked for.
  for (const name of [...recordings.all.keys()]) recordings.delete(name);
  for (let at = 1; at <= entries; at++)
    recordings.set(`rec-${at}`, { key: "k", ts: at, ms: 60_000, video: false, noExport: false });
  await app.rows.saved();
  const tap = (testId: string) => document.querySelector<HTMLElement>(`[data-testid=${testId}]`)?.click();
  tap("rail-tab-1");
  await app.clock.sleep(300);
  // Leaves Records for the other view, so that the timed tap has something to open even after an
  // earlier round.
  tap("calls-view-logs");
  await app.clock.sleep(500);
  const started = performance.now();
  tap("calls-view-records");
  // Looks once per frame, so the result is right to within about one frame.
  while (!document.querySelector("[data-testid=recording-menu]")) await new Promise(requestAnimationFrame);
  return performance.now() - started;
}
