/*
 * Takes pictures, sound and clips for an echo, and serves them again. filesIn picks the parts of a
 * body that go into files, and the handlers take these from call.kept in the same order. Each
 * handler checks the content, the uploader and the proof of work before it writes a row to media,
 * which has no post yet. Rows that no post takes within a day are deleted by sweep, and the hourly
 * limit counts rows of the same table.
 */
import { day, hour, minute } from "#core/durations.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { KeptFile } from "../server/disk/files.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import { Answer, type Call, type Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { bytesAnswer } from "./answers.ts";
import { pictureIn, readMp4 } from "./media-types.ts";
import { readForm } from "./multipart.ts";
import type { Zidure } from "./zidure.ts";

const megabyte = 1024 * 1024;
/**
 * Bytes of the file itself, after any base64 is decoded. The method of the same name adds room for
 * what surrounds the file in a request.
 */
const largest = { picture: 2 * megabyte, audio: 16 * megabyte, video: 25 * megabyte, sealed: 26 * megabyte };
/** The words around a file. */
const aroundFile = 100_000;
/** Recorders stop a moment after the limit. */
const slackMs = 1000;
/**
 * A recording exactly as long as this still passes, since the handlers refuse only what is longer:
 * a clip of 61,000 ms is taken, one of 61,001 isn't.
 */
const longestMs = { audio: 15 * minute + slackMs, video: minute + slackMs };

/**
 * What one row of media is made from. The file can be undefined because it is taken from call.kept
 * by position, and #write throws when it is.
 */
interface Upload {
  echo: string;
  pn: string;
  /** "aud" or "vid" for what is that, so that its id says so. */
  prefix: string;
  type: string;
  ms: number;
  file: KeptFile | undefined;
}

/** Media that wait for their post, or belong to one. */
export class Uploads {
  constructor(private readonly zidure: Zidure) {}

  /**
   * The keys are method and path. call.part counts the names in braces from 0, so the echo is part
   * 0 and the medium part 1.
   */
  readonly calls: Calls = {
    "POST /api/echo/{echo}/media": (call) => {
      const echo = call.part(0);
      const { body } = call;
      // The picture is decoded first because the signature is made over its bytes, not over the
      // base64 in the body.
      const picture = pictureIn(body.textOrEmpty("b64"), largest.picture);
      const pn = this.#uploader(call, picture.bytes, body.textOrEmpty("pn"), body.textOrEmpty("sig"));
      this.zidure.expectWork(body.maybeObject("pow"));
      const [file] = call.kept;
      return new Answer(201, { id: this.keep({ echo, pn, prefix: "", type: picture.type, ms: 0, file }) });
    },

    "POST /api/echo/{echo}/audio": (call) => {
      const { film, pn } = this.#film(call, "audio");
      // Without the second condition, a film sent as audio would get the limit of 15 minutes in
      // place of one. An unreadable file has no film and is refused here too.
      if (!film?.tracks.has("soun") || film.tracks.has("vide")) throw new Refusal(400, "bad_audio");
      if (film.ms > longestMs.audio) throw new Refusal(400, "too_long");
      const [file] = call.kept;
      const upload = { echo: call.part(0), pn, prefix: "aud", type: "audio/mp4", ms: film.ms, file };
      return new Answer(201, { id: this.keep(upload), duration_ms: film.ms });
    },

    "POST /api/echo/{echo}/video": (call) => {
      const { film, form, pn } = this.#film(call, "video");
      // A sound track isn't asked for, so silent clips pass.
      if (!film?.tracks.has("vide")) throw new Refusal(400, "bad_video");
      if (film.ms > longestMs.video) throw new Refusal(400, "too_long");
      // The poster is checked before anything is written, so a bad one leaves no clip behind. A
      // missing one goes through the same check as empty bytes.
      const poster = pictureIn(form.get("poster") ?? new Uint8Array(), largest.picture);
      const echo = call.part(0);
      // This order is that of the fields which filesIn names for a video.
      const [file, posterFile] = call.kept;
      const id = this.keep({ echo, pn, prefix: "vid", type: "video/mp4", ms: film.ms, file });
      // The poster bypasses keep because its id must follow from the clip's: whoever knows the
      // clip's id adds a "p".
      this.#write(`${id}p`, { echo, pn, prefix: "", type: poster.type, ms: 0, file: posterFile });
      return new Answer(201, { id, duration_ms: film.ms });
    },

    "GET /api/echo/{echo}/media/{media}": (call) => {
      // Media without a post are served too: the LEFT JOIN leaves p.expires and p.status NULL, and
      // IS NOT 'held' is true for NULL where <> would not be. Media of a post that expires at this
      // very moment are no longer found.
      const found = this.zidure.store.get<{ type: string; file: string; size: number }>(
        `SELECT m.type, file, size FROM media m LEFT JOIN posts p ON p.n = m.post
          WHERE m.id = ? AND m.echo = ? AND (p.expires IS NULL OR p.expires > ?) AND p.status IS NOT 'held'`,
        call.part(1),
        call.part(0),
        this.zidure.now,
      );
      // An unknown id, the wrong echo, an expired post and a held one all get the same answer.
      if (!found) throw new Refusal(404, "not_found");
      const { file, size, type } = found;
      return bytesAnswer(type, this.zidure.files.read(file, 0, size), size);
    },
  };

  /** What of an upload of this kind goes into files. */
  filesIn(kind: string, call: Call): Uint8Array[] {
    // The handler decodes the picture again for itself. What is given here must be the same bytes
    // that it checks.
    if (kind === "media") return [pictureIn(call.body.textOrEmpty("b64"), largest.picture).bytes];
    const form = readForm(call.bytes, call.headers["content-type"]);
    const fields = kind === "video" ? ["video", "poster"] : [kind === "audio" ? "audio" : "file"];
    // A missing field gives empty bytes and isn't left out, so that the files after it keep their
    // places in call.kept.
    return fields.map((field) => form.get(field) ?? new Uint8Array());
  }

  /** The largest body of an upload of this kind. */
  largest(kind: string): number {
    // Inside JSON, a picture is a third longer.
    if (kind === "media") return (largest.picture * 4) / 3 + aroundFile;
    // Without "this.", largest is the constant at the top, not this method. A sealed upload may
    // have 26 * 1,048,576 + 100,000 = 27,362,976 bytes.
    if (kind === "sealed_media") return largest.sealed + aroundFile;
    // A video's body also carries its poster. Any kind not named above gets the video's limit as
    // well.
    return kind === "audio" ? largest.audio + aroundFile : largest.video + largest.picture + aroundFile;
  }

  /** What no post took goes after a day. */
  sweep(): Pieces {
    // Goes piece by piece, each deleting no more rows than it is told and giving back how many
    // went. The partial index media_untaken fits this condition. The statement removes rows, not
    // the files they name.
    const { now, store } = this.zidure;
    const sql = "DELETE FROM media WHERE post IS NULL AND made_at <= ? LIMIT ?";
    return store.inPieces((most) => store.run(sql, now - day, most).changes);
  }

  /**
   * What audio and video have in common. The MP4 is read last, so only files of somebody who may
   * post here are parsed.
   */
  #film(call: Call, kind: "audio" | "video") {
    const form = readForm(call.bytes, call.headers["content-type"]);
    const file = form.get(kind) ?? Buffer.alloc(0);
    // The limit for the whole body isn't enough: a video's leaves room for a poster, which a clip
    // sent alone could fill.
    if (file.length > largest[kind]) throw new Refusal(413, "too_big");
    const [pn, sig, pow] = ["pn", "sig", "pow"].map((name) => form.get(name)?.toString());
    const uploader = this.#uploader(call, file, pn ?? "", sig ?? "");
    this.zidure.expectWork(pow);
    return { form, pn: uploader, film: readMp4(file) };
  }

  /** Refuses whoever may not post here, and gives their key. */
  #uploader(call: Call, file: Uint8Array, pn: string, signature: string): string {
    const { shelf } = this.zidure;
    const echo = this.zidure.echo(call.part(0));
    // The rate limit is counted on what the token check gives back, so a call without a valid
    // token is refused before it counts.
    this.zidure.limitWrites(this.zidure.tokens.expectAttune(call.headers, echo.id));
    // Muting and the hourly limit below go by pn, so the signature has to show first that the
    // caller holds that key.
    this.zidure.expectSigned(pn, signature, EchoPublicCrypto.mediaMessage(echo.id, file));
    // Whoever has no row in members yet isn't muted.
    if (shelf.member(echo.id, pn)?.muted) throw new Refusal(403, "muted");
    if (echo.closed) throw new Refusal(403, "closed");
    this.limit(pn);
    return pn;
  }

  /** Refuses whoever has brought too much in the last hour. */
  limit(pn: string): void {
    // Counts rows, and a clip with its poster makes two. With a limit of 10, five clips fill the
    // hour. The check comes before the rows are written, so at nine rows a clip is still taken and
    // makes them eleven.
    const { now, relay, store } = this.zidure;
    const recent = "SELECT count(*) AS uploads FROM media WHERE pn = ? AND made_at > ?";
    const uploads = store.get<{ uploads: number }>(recent, pn, now - hour)?.uploads ?? 0;
    if (uploads >= relay.limits.publicUploadsPerHour) throw new Refusal(429, "rate_limited");
  }

  /** Gives the id that a post names it by. */
  keep(upload: Upload): string {
    // The empty id makes the loop run at least once. 15 bytes become 20 characters without
    // padding. A picture's id that starts with "aud" or "vid" by chance is drawn again, while ids
    // with a prefix are taken at once.
    let id = "";
    // A picture's id mustn't say that it is something else.
    while (!id || (!upload.prefix && /^(aud|vid)/.test(id))) id = upload.prefix + b64u(randomBytes(15));
    this.#write(id, upload);
    return id;
  }

  /**
   * The column post is left out and so is NULL until a post takes the medium, which sweep relies
   * on. The prefix isn't stored, as it is already part of the id.
   */
  #write(id: string, { echo, file, ms, pn, type }: Upload): void {
    if (!file) throw new Error("an upload without a file");
    // Two rows can't share a file: the unique index files_of_media would refuse the second.
    this.zidure.store.run(
      `INSERT INTO media (id, echo, pn, type, ms, made_at, file, size)
        VALUES (@id, @echo, @pn, @type, @ms, @made_at, @file, @size)`,
      {
        id,
        echo,
        pn,
        type,
        ms,
        made_at: this.zidure.now,
        file: file.name,
        size: file.size,
      },
    );
  }
}
