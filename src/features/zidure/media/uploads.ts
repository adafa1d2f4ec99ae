/*
 * Sends pictures, voice notes and clips for public posts, and answers with an id or with words for
 * the user. Each kind checks its own size limit, then hands its bytes, wording and API call to
 * `#upload`, which checks the gate and the key, signs, sends and translates failures. Clips take a
 * longer way there: they are measured, made smaller and given a poster first. Pictures are
 * expected to have gone through `prepareEchoImage` or `echoGifClean` before they are uploaded.
 */
import { Family } from "#core/family.ts";
import { asInteger, asText } from "#core/json.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { PowSolution } from "#net/pow-solver.ts";
import { logError } from "#platform/log-error.ts";
import type { EchoApi } from "../service/echo-api.ts";
import { EchoApiError } from "../service/echo-api-error.ts";
import { noAnswer, notOnline, refusalText, switchedOff } from "../service/refusal-texts.ts";
import { echoGifClean } from "./gifs.ts";
import { isUnfit, mostInPicture, prepareEchoImage } from "./prepare-echo-image.ts";

/**
 * In bytes: 16,777,216 for a voice note and 26,214,400 for a clip. A file of exactly that size
 * still passes.
 */
const mostInAudio = 16 << 20;
const mostInVideo = 25 << 20;
/** Half a second more than a minute, since recorders stop a moment late. */
const longestClip = 60_500;

export interface UploadOptions {
  /** For a post under the user's @handle, in place of their mark. */
  readonly asVoice?: boolean;
}

/** The id of what was uploaded, or why it wasn't. */
export type Uploaded = { readonly id: string } | { readonly err: string };

/**
 * What goes along with a file: the public key, the signature made with its pair, and the proof
 * that `echoProved` hands over, if there is one.
 */
interface Signed {
  readonly pn: string;
  readonly sig: string;
  readonly proof: PowSolution | undefined;
}

/** What the user reads of a failure of one kind of upload. */
interface Wording {
  /**
   * Texts by the service's error code. `other` words a code that has no entry, and `broken` stands
   * for errors that are no `EchoApiError`.
   */
  readonly refusals: Readonly<Record<string, string>>;
  readonly other: (code: string) => string;
  readonly broken: string;
}

/**
 * Spread first into each wording, so an entry with the same code further down would take
 * precedence.
 */
const ofAll = {
  muted: "The Conductor has muted you here.",
  closed: "This is closed to new posts.",
  pow: "Could not prove the upload — try again.",
  offline: notOnline,
};

const ofPicture: Wording = {
  refusals: {
    ...ofAll,
    too_big: "That picture is too large — try another.",
    bad_image: "That file is not a picture we can use.",
    rate_limited: "Slow down — too many pictures in an hour.",
    echoes_closed: switchedOff,
  },
  other: (code) => `Could not upload the picture (${code}).`,
  broken: noAnswer,
};

const tooLongAudio = "That voice note is too long.";
const ofAudio: Wording = {
  refusals: {
    ...ofAll,
    too_big: tooLongAudio,
    too_long: tooLongAudio,
    bad_audio: "That recording could not be used — record it again.",
    rate_limited: "Slow down — too many uploads in an hour.",
  },
  other: (code) => `Could not upload the voice note (${code}).`,
  broken: "Could not upload the voice note.",
};

const tooLongVideo = "Clips are 60 seconds at most — trim it first.";
const noPoster = "Could not draw a poster for that clip.";
const unprepared = "Could not prepare that clip — try another.";
const ofVideo: Wording = {
  refusals: {
    ...ofAll,
    too_big: "That clip is too large — try a shorter one.",
    too_long: tooLongVideo,
    bad_image: noPoster,
    bad_video: "That file is not a clip we can use.",
    rate_limited: "Slow down — too many clips in an hour.",
    echoes_closed: switchedOff,
  },
  other: (code) => `Could not upload the clip (${code}).`,
  broken: "Could not prepare or send that clip — try again.",
};

/** Brings the media of a public post to the service, which gives each an id for the post to name. */
export class PublicUploads extends Family {
  /** A picture of the user's, as it may go public. Nothing for one that can't. */
  prepareEchoImage(picture: Uint8Array): Promise<Uint8Array | undefined> {
    return prepareEchoImage(this.app.program.platform.pictures, picture);
  }

  /** A GIF of the user's, as it may go public. Nothing for one that can't. */
  echoGifClean(gif: Uint8Array): Promise<Uint8Array | undefined> {
    return echoGifClean(this.app.program.platform.pictures, gif);
  }

  /** The picture has been prepared by now. */
  async uploadPublicMedia(echo: string, picture: Uint8Array, options: UploadOptions = {}): Promise<Uploaded> {
    if (picture.length > mostInPicture)
      return { err: "That picture is too large after resizing — try another." };
    // Only the sending uses this text form, which is about a third longer. Both the size limit and
    // the signature go by the raw bytes.
    const b64 = b64u(picture);
    return await this.#upload(echo, picture, options, ofPicture, "media_up", async (api, token, by) => ({
      id: await api.uploadMedia(echo, token, b64, by),
    }));
  }

  /** A voice note, as an MP4. */
  async uploadPublicAudio(echo: string, audio: Uint8Array, options: UploadOptions = {}): Promise<Uploaded> {
    if (audio.length > mostInAudio) return { err: tooLongAudio };
    return await this.#upload(echo, audio, options, ofAudio, "audio_up", (api, token, by) =>
      api.uploadAudio(echo, token, audio, by),
    );
  }

  /** The video at this path is made smaller first. `onStatus` is told how far it is. */
  async uploadPublicVideo(
    echo: string,
    path: string,
    onStatus: (status: string) => void,
    options: UploadOptions = {},
  ): Promise<Uploaded> {
    const { files, videos } = this.app.program.platform;
    // `#upload` asks for the gate and the key again. Asking here as well spares the user a long
    // transcoding that could not be sent, and the later check covers what changed in the meantime.
    const { publicGate } = this.app.zidure.access;
    if (publicGate) return { err: publicGate };
    if (!this.#key(echo, options)) return { err: notOnline };
    try {
      const address = await files.addressOf(path, "video/mp4");
      const { durationMs } = await videos.measure(address, this.app.ended);
      // Measured before transcoding, so a clip that is too long fails quickly. One of 60,500 ms
      // passes, one of 60,501 doesn't.
      if (durationMs > longestClip) return { err: tooLongVideo };
      onStatus("Transcoding…");
      // Progress outside 0 to 1 is clamped: 0.426 shows as 43%, and 1.2 as 100%.
      const tell = (done: number) => {
        const percent = Math.round(Math.min(1, Math.max(0, done)) * 100);
        onStatus(`Transcoding… ${percent}%`);
      };
      const clip = await videos.smaller(address, tell, this.app.ended);
      // The limit applies to the transcoded clip, since that is what gets sent; the source may be
      // larger.
      if (clip.length > mostInVideo)
        return { err: "That clip is over 25 MB after transcoding — try a shorter one." };
      onStatus("Drawing the poster…");
      // Drawn from the source video, not from the smaller clip. It is missing when the frame can't
      // be decoded or stays too large at the lowest quality.
      const poster = await this.#posterOf(address);
      if (!poster) return { err: noPoster };
      onStatus("Uploading clip…");
      return await this.#upload(echo, clip, options, ofVideo, "video_up", (api, token, by) =>
        api.uploadVideo(echo, token, clip, poster, by),
      );
    } catch (error) {
      // Refusals by the service don't arrive here, because `#upload` returns them as `err`. This
      // is for measuring, transcoding and drawing that failed.
      if (isUnfit(error)) return { err: unprepared };
      logError(this.app.log, "video_up_fail", error);
      return { err: ofVideo.broken };
    }
  }

  /** Whether the user should think again before this picture goes public. Where nothing can judge it, it passes. */
  async publicPhotoLooksExplicit(picture: Uint8Array): Promise<boolean> {
    const { mediaGuard } = this.app.program;
    await mediaGuard.ensure({ network: false });
    const { pack } = mediaGuard;
    // Without a pack there is no threshold to compare with, so the picture passes.
    if (!pack) return false;
    const score = await mediaGuard.scoreBytes(picture);
    this.app.log("safety", "send_checked", { n: 1, public: true });
    // A score equal to `nudge` already counts as explicit. When no score could be made, the
    // picture passes too.
    return score !== undefined && score >= pack.nudge;
  }

  async #upload(
    echo: string,
    file: Uint8Array,
    options: UploadOptions,
    { broken, other, refusals }: Wording,
    event: string,
    send: (api: EchoApi, token: string, by: Signed) => Promise<Readonly<Record<string, unknown>>>,
  ): Promise<Uploaded> {
    const { access } = this.app.zidure;
    if (access.publicGate) return { err: access.publicGate };
    const key = this.#key(echo, options);
    if (!key) return { err: notOnline };
    // Signed once, over the echo and the raw file. Neither token nor proof is part of it, so the
    // same signature serves each time the callback below is run.
    const sig = EchoPublicCrypto.sign(key.pair, EchoPublicCrypto.mediaMessage(echo, file));
    try {
      const answer = await access.echoProved(
        (proof) => key.ask((api, token) => send(api, token, { pn: key.pub, sig, proof })),
        key.api,
      );
      const id = asText(answer.id);
      const ms = asInteger(answer.duration_ms);
      // An answer without an id counts as a service error. Thrown inside the `try`, it is worded
      // by `refusalText` like a refusal, not as `broken`.
      if (!id) throw new EchoApiError("no_id", 502);
      // The size is in whole kibibytes, rounded down: 1,500 bytes are logged as 1. `ms` is there
      // only when the answer gave a duration.
      this.app.log("echo", event, { kb: file.length >> 10, ...(ms !== undefined && { ms }) });
      return { id };
    } catch (error) {
      const text = refusalText(this.app, error, refusals, other);
      return { err: error instanceof EchoApiError ? text : broken };
    }
  }

  async #posterOf(address: string): Promise<Uint8Array | undefined> {
    const { videos } = this.app.program.platform;
    try {
      return await this.prepareEchoImage(await videos.poster(address, this.app.ended));
    } catch (error) {
      // A frame that can't be read becomes a missing poster, which has its own words. Other errors
      // go on to the caller, which logs them.
      if (isUnfit(error)) return undefined;
      throw error;
    }
  }

  #key(echo: string, { asVoice = false }: UploadOptions) {
    return this.app.zidure.as(echo, { voice: asVoice });
  }
}
