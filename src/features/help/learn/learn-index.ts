/*
 * Turns the text of a video index into the videos that may be listed. `parseIndex` takes the
 * catalog and its signature out of an outer JSON object, verifies the signature over the decoded
 * bytes, and only then reads those bytes as JSON. The schemas check each entry. A fault in the
 * index as a whole throws a `LearnException`, while a fault in one entry costs only that entry.
 * The page then splits the result with `grouped` and shows lengths with `durLabel`.
 */
import * as v from "valibot";
import { asMap, asText, readJsonObject } from "#core/json.ts";
import { ed25519Verify } from "#crypto/primitives/ed25519.ts";
import { fromUtf8, readBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";

export const learnBase = "/assets/media/beta/learn";
/** Signed with the catalog, so that the signature is good for nothing else. */
export const learnLabel = utf8("VLMLEARN1\n");
/**
 * Exported because the store compares an error's message with it to log a bad signature apart from
 * other refusals.
 */
export const unsigned = "The video index is not signed by Velmura — nothing shown";
const unreadable = "The video index could not be read";

/** Its message is for the user to read. */
export class LearnException extends Error {
  override readonly name = "LearnException";
}

const matching = (pattern: RegExp) => v.pipe(v.string(), v.regex(pattern));
/**
 * From 1 byte to 16 << 20, which is 16,777,216 bytes or 16 MiB.
 */
const size = v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(16 << 20));
const digest = matching(/^[0-9a-f]{64}$/);

/**
 * The patterns for names allow no slash, so a name put behind `learnBase` stays one segment of the
 * address.
 */
const rendition = v.object({
  file: matching(/^[a-z0-9-]{1,48}-v\d{1,3}\.mp4$/),
  bytes: size,
  sha256: digest,
  poster: matching(/^[a-z0-9-]{1,48}-v\d{1,3}\.webp$/),
  poster_bytes: size,
  poster_sha256: digest,
  /** Seconds. */
  dur: v.pipe(v.number(), v.gtValue(0), v.maxValue(600)),
});

const video = v.object({
  id: matching(/^[a-z0-9-]{1,40}$/),
  title: v.pipe(v.string(), v.nonEmpty(), v.maxLength(60)),
  summary: v.pipe(v.string(), v.maxLength(120)),
  section: v.fallback(v.optional(v.string()), undefined),
  files: v.object({ dark: rendition, light: rendition }),
});

export type LearnFile = v.InferOutput<typeof rendition>;
/** Its `section` is the title that it is listed under. */
export type LearnVideo = v.InferOutput<typeof video>;

/** The videos of an index that this publisher has signed. An entry that breaks a rule is left out. */
export function parseIndex(text: string, publisher: Uint8Array): LearnVideo[] {
  const outer = readJsonObject(text);
  const signed = readBase64(outer?.catalog);
  const signature = readBase64(outer?.sig);
  if (outer?.v !== 1 || !signed || !signature) throw new LearnException(unreadable);
  // The length is tested first, so `ed25519Verify` is only asked about signatures of 64 bytes.
  if (signature.length !== 64 || !ed25519Verify(signature, concatBytes(learnLabel, signed), publisher))
    throw new LearnException(unsigned);

  const catalog = catalogOf(signed);
  if (catalog?.v !== 1 || !Array.isArray(catalog.videos)) throw new LearnException(unreadable);
  if (catalog.env !== "beta") throw new LearnException("The video index is for another edition of Velmura");
  const sections = asMap(catalog.sections, (title) =>
    /^.{1,40}$/s.test(asText(title) ?? "") ? asText(title) : undefined,
  );
  const videos = new Map<string, LearnVideo>();
  for (const entry of catalog.videos) {
    const { success, output } = v.safeParse(video, entry);
    // The first entry with an id wins over later ones. Here `section` changes from a key to the
    // title found under it, or to undefined if the catalog has no title of 1 to 40 characters for
    // that key.
    if (success && !videos.has(output.id))
      videos.set(output.id, { ...output, section: sections.get(output.section ?? "") });
  }
  return [...videos.values()];
}

function catalogOf(bytes: Uint8Array): Record<string, unknown> | undefined {
  try {
    // Signed bytes can still be something other than UTF-8; the undefined that this leads to is
    // reported as an index that can't be read.
    return readJsonObject(fromUtf8(bytes));
  } catch {
    return undefined;
  }
}

/** Neighbours with the same section. A section that comes back later begins another group. */
export function grouped(videos: readonly LearnVideo[]): [LearnVideo, ...LearnVideo[]][] {
  const groups: [LearnVideo, ...LearnVideo[]][] = [];
  for (const one of videos) {
    const last = groups.at(-1);
    if (last && last[0].section === one.section) last.push(one);
    else groups.push([one]);
  }
  return groups;
}

export function durLabel({ dur }: LearnFile): string {
  // Rounding comes before the split, so the seconds never show as 60: 59.6 becomes 60 and gives
  // 1:00, and 75 gives 1:15.
  const seconds = Math.round(dur);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}
