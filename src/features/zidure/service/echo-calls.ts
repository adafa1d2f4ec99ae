import { asText } from "#core/json.ts";
import { pathOf } from "#net/address.ts";
import type { Json } from "#platform/platform.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { WaveCard } from "#records/zidure/public-post.ts";
import { type Answer, asked, askedIfThere, readAll } from "./asked.ts";

type Body = { readonly [key: string]: Json | undefined };

/** An @handle's page: its profile, and the posts from the cursor on. */
export interface VoicePage {
  readonly voice: PublicEcho;
  readonly cards: WaveCard[];
  readonly next: string | undefined;
}

const photoDigest = /^[\da-f]{64}$/;

/** Profiles and communities, which share one space of handles, and what somebody looks like inside one. */
export const echoCalls = {
  show: (echo: string) =>
    askedIfThere("show", { to: pathOf`GET /api/echo/${echo}`, unread: true }, (answer) => {
      const found = PublicEcho.fromJson(answer);
      // The user may be about to follow it, and to sign that with their handle.
      if (found.id !== echo) throw new Error("the answer is about another echo");
      return found;
    }),

  voice: (handle: string, cursor?: string) =>
    askedIfThere<VoicePage>(
      "voice",
      { to: pathOf`GET /api/echo/voice/${handle}`, query: { cursor } },
      ({ next, posts, voice }) =>
        typeof voice === "object" && voice
          ? { voice: PublicEcho.fromJson(voice), cards: cardsOf(posts), next: asText(next) }
          : undefined,
    ),

  voiceOfKey: (key: string) =>
    askedIfThere("voice_of", { to: pathOf`GET /api/echo/voice-of/${key}` }, PublicEcho.fromJson),

  handleCheck: (handle: string) =>
    asked("handle", { to: pathOf`GET /api/echo/handle/${handle}` }, ({ available, reason, suggestions }) => ({
      available: available === true,
      reason: asText(reason) ?? "",
      suggestions: readAll(suggestions, asText),
    })),

  create: (body: Body) => asked("create", { to: "POST /api/echo", body, ok: [201] }, PublicEcho.fromJson),

  voiceProfile: (voice: string, body: Body) =>
    asked("profile", { to: pathOf`POST /api/echo/${voice}/profile`, body }, PublicEcho.fromJson),

  deleteVoice: (voice: string, body: Body) =>
    asked("delete", { to: pathOf`POST /api/echo/${voice}/delete`, body }),

  /** Gives the version of the new picture. */
  setAvatar: (echo: string, body: { b64: string; by: string; sig: string }) =>
    asked("avatar", { to: pathOf`POST /api/echo/${echo}/avatar`, body }, ({ avatar }) => asText(avatar)),

  /** Gives the status: each of these says that the entry is done with. */
  succession: (echo: string, token: string, body: Body) =>
    asked(
      "succession",
      {
        to: pathOf`POST /api/echo/${echo}/succession`,
        token,
        body,
        ok: [200, 202, 404, 409],
        mayBeEmpty: true,
      },
      (_, { status }) => status,
    ),

  directory: () =>
    asked("directory", { to: "GET /api/echo/directory", unread: true }, ({ echoes }) =>
      readAll(echoes, PublicEcho.fromJson),
    ),

  standing: (echo: string, token: string, pn: string) =>
    asked("standing", { to: pathOf`GET /api/echo/${echo}/standing/${pn}`, token }, whole),

  verifyAsk: (echo: string, token: string, body: Body) =>
    asked("verify", { to: pathOf`POST /api/echo/${echo}/verify`, token, body }, whole),

  verifyStatus: (echo: string, day: string, sig: string) =>
    asked("verify", { to: pathOf`GET /api/echo/${echo}/verify`, query: { day, sig } }, whole),

  /** Gives the photo's version; nothing once it is removed. */
  setPnPhoto: (echo: string, token: string, body: { pn: string; b64: string; sig: string }) =>
    asked(
      "photo",
      { to: pathOf`POST /api/echo/${echo}/me/photo`, token, body },
      ({ photo }) => asText(photo) || undefined,
    ),

  setPnAvatar: (echo: string, token: string, body: { pn: string; code: string; sig: string }) =>
    asked("pav", { to: pathOf`POST /api/echo/${echo}/me/avatar`, token, body }, ({ avatar }) =>
      asText(avatar),
    ),
};

export function cardsOf(posts: unknown): WaveCard[] {
  return readAll(posts, WaveCard.fromJson).filter(({ echo }) => echo.id !== "");
}

export function whole(answer: Answer): Answer {
  return answer;
}

/** The version of a photo, as its "etag" tells; nothing unless that is a digest. */
export function photoVersion(etag = ""): string | undefined {
  const version = etag.replaceAll('"', "").trim();
  return photoDigest.test(version) ? version : undefined;
}
