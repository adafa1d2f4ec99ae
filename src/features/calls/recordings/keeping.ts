import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { errorText } from "#platform/log-text.ts";
import type { Fields } from "#platform/platform.ts";
import type { CallRecording } from "#records/calls/call-recording.ts";

/** What a recording has left in temporary files. */
export interface Taped {
  readonly sound: string;
  /** Silent. Nothing where nobody was to be seen. */
  readonly film: string | undefined;
  readonly ms: number;
}

export type RecordedCall = Pick<CallRecording, "call" | "group" | "incoming" | "noExport" | "peer">;

/** Writes a line into the log. Calls between two and those of groups have lines of their own. */
export type Say = (event: string, fields?: Fields) => void;

/**
 * A video of a call between two that has no more bytes has no picture in it. That of a group's stage may well be as small,
 * since hardly anything moves there.
 */
const emptyFilm = 4096;

/** Seals what was recorded, and lists it. Fails when nothing of it could be kept; no plain file is left in any case. */
export async function keepRecording(
  app: AppState,
  { film, ms, sound }: Taped,
  call: RecordedCall,
  say: Say,
): Promise<void> {
  const { calls, ended: signal, program, storage } = app;
  const { files, jobs } = program.platform;
  const sizeOf = async (path: string | undefined) => (path && (await files.stat(path))?.size) || 0;
  const filmed = await sizeOf(film);
  const hasPictures = film !== undefined && filmed > (call.group ? 0 : emptyFilm);
  if (hasPictures) say("video_mix", { a: await sizeOf(sound), v: filmed, ms });
  const video = hasPictures ? await joined(app, { film, sound }, say) : undefined;
  // The disk may have no room for all of them at once.
  for (const path of video ? [film, sound] : [film]) await storage.disposeTmp(path);
  let sealed: string | undefined;
  try {
    sealed = await storage.newScratchFile("rec.enc");
    const plain = video?.path ?? sound;
    const bytes = await sizeOf(plain);
    const key = await jobs.sealFile({ plain, sealed, signal });
    // The file gets its place last, so that a program which is killed before leaves nothing there that no key opens.
    const { name, ts } = await calls.recordings.place(sealed, video ? "mp4" : "m4a");
    const thumb = video && (await sealedThumb(app, ts, video.still));
    const recording = { ...call, key, ts, ms, video: video !== undefined, thumb };
    await calls.recordings.add(name, { ...recording, contentType: video && "video/mp4" });
    const notes = call.call === undefined ? 0 : calls.notes.linkTo(name, call.call);
    say("sealed", { ms, bytes, video: video !== undefined, part: call.group?.part, notes });
  } finally {
    for (const path of [sealed, sound, film, video?.path]) await storage.disposeTmp(path);
  }
}

/** Sound and pictures in one file, with a still. Nothing when that can't be made: the sound is kept without them. */
async function joined(
  app: AppState,
  { film, sound }: { film: string; sound: string },
  say: Say,
): Promise<{ path: string; still: Uint8Array } | undefined> {
  const { ended: signal, program, storage } = app;
  const { files, jobs, videos } = program.platform;
  const path = await storage.newScratchFile("rec.mp4");
  let failure = "remux_fail";
  try {
    await jobs.joinTracks({ pictures: film, sound, joined: path, signal });
    failure = "video_unreadable";
    return { path, still: await videos.poster(await files.addressOf(path, "video/mp4"), signal) };
  } catch (error) {
    say(failure, { why: errorText(error) });
    await storage.disposeTmp(path);
    return undefined;
  }
}

/** Seals a still of the recording, which is worth keeping without one, too. */
async function sealedThumb(app: AppState, ts: number, still: Uint8Array): Promise<CallRecording["thumb"]> {
  const name = `rec-${ts}.jpg.enc`;
  try {
    const { key } = await app.storage.sealAndWrite("recordings", name, still);
    return { name, key };
  } catch (error) {
    logError(app.log, "rec_thumb_fail", error);
    return undefined;
  }
}
