/*
 * Describes the uploads and downloads of pictures, sound and clips; nothing is sent until the
 * function that each call returns is given the service. Uploads go as JSON or as a form and fail
 * with an `EchoApiError` on any status but 201. Downloads give the bytes, or nothing on any status
 * but 200, so their callers can't tell a missing file from a refusal.
 */
import { minute } from "#core/durations.ts";
import { asText } from "#core/json.ts";
import { pathOf } from "#net/address.ts";
import type { PowSolution } from "#net/pow-solver.ts";
import { type Asked, asked, exchange, fetched, refusalOf } from "./asked.ts";
import { photoVersion, whole } from "./echo-calls.ts";
import type { Part } from "./form.ts";

/** Who uploads: the key that posts, and its signature over the file. */
interface Signed {
  readonly pn: string;
  readonly sig: string;
  /**
   * Left out of the request altogether when there is none. Uploads carry it in their body as
   * "pow", not in the header that `exchange` writes for `proof`.
   */
  readonly proof?: PowSolution | undefined;
}

/** What public posts and profiles carry, on the way there and back. */
export const mediaCalls = {
  uploadMedia: (echo: string, token: string, b64: string, { pn, proof, sig }: Signed) =>
    asked(
      "media",
      {
        to: pathOf`POST /api/echo/${echo}/media`,
        token,
        ok: [201],
        limit: minute,
        body: { b64, pn, sig, ...(proof && { pow: proof }) },
      },
      ({ id }) => asText(id),
    ),

  // Paced, because a fixed limit would cut off a long recording on a slow line. Without `limit`
  // the usual 20 seconds would hold.
  uploadAudio: (echo: string, token: string, audio: Uint8Array, by: Signed) =>
    asked(
      "audio",
      {
        to: pathOf`POST /api/echo/${echo}/audio`,
        token,
        ok: [201],
        limit: "paced",
        form: [...fieldsOf(by), ["audio", audio, "voice.m4a", "audio/mp4"]],
      },
      whole,
    ),

  // Both files travel in one body, so the three minutes cover the clip and its poster together.
  uploadVideo: (echo: string, token: string, video: Uint8Array, poster: Uint8Array, by: Signed) =>
    asked(
      "video",
      {
        to: pathOf`POST /api/echo/${echo}/video`,
        token,
        ok: [201],
        limit: 3 * minute,
        form: [
          ...fieldsOf(by),
          ["video", video, "clip.mp4", "video/mp4"],
          ["poster", poster, "poster.jpg", "image/jpeg"],
        ],
      },
      whole,
    ),

  /** For communities, whose files only their members can open. */
  v4SealedMedia: (
    community: string,
    token: string,
    sealed: Uint8Array,
    kind: "image" | "video",
    by: Signed,
  ) =>
    asked(
      "sealed_media",
      {
        to: pathOf`POST /api/echo/${community}/sealed_media`,
        token,
        ok: [201],
        limit: 2 * minute,
        form: [...fieldsOf(by), ["kind", kind], ["file", sealed, "sealed.bin", "application/octet-stream"]],
      },
      ({ id }) => asText(id),
    ),

  fetchMedia: (echo: string, media: string) => fetched(pathOf`GET /api/echo/${echo}/media/${media}`),

  // `URLSearchParams` escapes the version, so "a&b" is sent as "v=a%26b" and can't add a second
  // parameter.
  fetchAvatar: (echo: string, version: string) =>
    fetched(`${pathOf`GET /api/echo/${echo}/avatar`}?${new URLSearchParams({ v: version })}`),

  /** Whatever lies at one of the `addresses`. */
  fetchAt: (address: string, unwanted?: AbortSignal) => fetched(`GET ${address}`, { unwanted }),

  v4Bytes: (community: string, media: string) =>
    fetched(pathOf`GET /api/echo/${community}/media/${media}`, { limit: minute }),

  /** The version of somebody's photo in an echo; nothing when they have none. */
  pnPhotoSha:
    (echo: string, pn: string): Asked<string | undefined> =>
    async (service) => {
      // Goes to `exchange` directly, since the answer is a picture and `asked` would fail to read
      // it as JSON.
      const reply = await exchange(service, { to: pathOf`GET /api/echo/${echo}/pn/${pn}/photo` });
      // 404 is an ordinary outcome here. Any other refusal gets its code from the status alone,
      // such as "photo_500".
      if (reply.status !== 200 && reply.status !== 404) throw refusalOf("photo", reply, { unread: true });
      // The quotes around the tag are dropped, and 64 lowercase hex digits must remain; a weak
      // tag, which begins with "W/", gives nothing.
      return reply.status === 200 ? photoVersion(reply.headers.etag) : undefined;
    },
};

/**
 * Form fields hold text, so the proof is written as a JSON string here, while `uploadMedia` sends
 * it as an object.
 */
function fieldsOf({ pn, proof, sig }: Signed): Part[] {
  return [["pn", pn], ["sig", sig], ...(proof ? [["pow", JSON.stringify(proof)] as const] : [])];
}
