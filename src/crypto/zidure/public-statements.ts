import { base32nopad } from "@scure/base";
import { day } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { voiceId } from "../identity/identity-codes.ts";
import { ed25519Sign, ed25519Verify } from "../primitives/ed25519.ts";
import { b64u, toHex, unb64u, utf8 } from "../primitives/encoding.ts";
import { hmacSha256, type KeyPair, randomBytes, sha256, shaHex } from "../primitives/primitives.ts";

/** What the signature of a post covers. */
export interface PostStatement {
  readonly echo: string;
  readonly id: string;
  readonly parent?: string | undefined;
  readonly body: string;
  readonly title?: string | undefined;
  readonly media?: readonly string[] | undefined;
  readonly ref?: { readonly kind: string; readonly echo: string; readonly id: string } | undefined;
  readonly tags?: readonly string[] | undefined;
  readonly at?: readonly string[] | undefined;
  /** "flash" for one that goes after a day. */
  readonly kind?: string | undefined;
}

/** The look of a profile, as its owner signs it. */
export interface VoiceLook {
  readonly title: string;
  readonly blurb: string;
  readonly box: string;
  readonly pav?: string | undefined;
}

/** A profile's keys, with the changes that led to the present one. */
interface KeyHistory {
  readonly id: string;
  readonly kind: string;
  readonly conductor: string;
  readonly box?: string | undefined;
  readonly boxSig?: string | undefined;
  readonly line: readonly { old: string; new: string; sig_old: string; sig_new: string }[];
}

const longestLine = 32;
const idLength = 16;

/**
 * Whoever asks the public service for something signs a text of it, and is known by that key alone. The service
 * builds the same text from what it was sent.
 */
export const EchoPublicCrypto = {
  postMessage: ({ body, echo, id, parent = "" }: PostStatement) =>
    ["velmura-echo-post-v1", echo, id, parent, shaHex(body)].join("|"),
  postMessage2: (post: PostStatement) =>
    ["velmura-echo-post-v2", post.echo, post.id, post.parent ?? "", ...contentOf(post)].join("|"),
  postMessage3,
  postMessage4: (post: PostStatement) =>
    ["velmura-echo-post-v4", postMessage3(post), "", post.kind === "flash" ? "flash" : "post"].join("|"),
  postStatement,
  /** For whatever moderators do, and for removing one's own post. */
  modMessage: (echo: string, op: string, target = "", extra = "") =>
    ["velmura-echo-mod-v1", echo, op, target, extra].join("|"),
  mediaMessage: (echo: string, bytes: Uint8Array) => ["velmura-echo-media-v1", echo, shaOf(bytes)].join("|"),
  avatarMessage: (echo: string, picture: Uint8Array) =>
    ["velmura-echo-avatar-v1", echo, shaOf(picture)].join("|"),
  /** Without bytes, the photo is to go. */
  pnPhotoMessage: (echo: string, photo: Uint8Array) =>
    ["velmura-echo-pn-photo-v1", echo, photo.length > 0 ? shaOf(photo) : ""].join("|"),
  pnAvatarMessage: (echo: string, code: string) => ["velmura-echo-pn-avatar-v1", echo, code].join("|"),
  voiceCreateMessage: (voice: string, handle: string, { blurb, box, pav = "", title }: VoiceLook) =>
    ["velmura-voice-create-v1", voice, handle, shaHex(title), shaHex(blurb), box, pav].join("|"),
  voiceProfileMessage: (
    voice: string,
    { blurb, box, dm, pav = "", title }: VoiceLook & { readonly dm: boolean },
    day: string,
  ) =>
    ["velmura-voice-profile-v1", voice, shaHex(title), shaHex(blurb), box, pav, dm ? "1" : "0", day].join(
      "|",
    ),
  voiceBoxMessage,
  voiceDeleteMessage: (voice: string, day: string) => ["velmura-voice-delete-v1", voice, day].join("|"),
  inboxMessage: (voice: string, day: string) => ["velmura-voice-inbox-v1", voice, day].join("|"),
  inboxAckMessage: (voice: string, day: string, ids: readonly string[]) =>
    ["velmura-voice-inbox-ack-v1", voice, day, shaHex(ids.join(","))].join("|"),
  verifyAskMessage: (echo: string, kind: string, proof: string, day: string) =>
    ["velmura-echo-verify-v1", echo, kind, shaHex(proof), day].join("|"),
  verifyStatusMessage: (echo: string, day: string) => ["velmura-echo-verify-status-v1", echo, day].join("|"),
  pendingMessage: (echo: string, day: string) => ["velmura-echo-pending-v1", echo, day].join("|"),
  dislikesMessage: (echo: string, post: string, day: string) =>
    ["velmura-echo-dislikes-v1", echo, post, day].join("|"),
  /** Tells that one profile follows another. */
  followMessage: (echo: string, voice: string, day: string) =>
    ["velmura-follow-v1", echo, voice, day].join("|"),
  /** Whether anybody may see whom a profile follows, and who follows it. */
  graphMessage: (voice: string, isPublic: boolean, day: string) =>
    ["velmura-voice-graph-v1", voice, isPublic ? "1" : "0", day].join("|"),
  successionMessage,
  portalMessage: (echo: string, code: string, origin: string) =>
    ["velmura-echo-portal-v1", echo, code, origin].join("|"),
  portalSessionsMessage: (echo: string, day: string) =>
    ["velmura-echo-portal-sessions-v1", echo, day].join("|"),
  /** One session, or "all". */
  portalEndMessage: (echo: string, day: string, session: string) =>
    ["velmura-echo-portal-end-v1", echo, day, session].join("|"),
  broadcastListMessage: (echo: string, day: string) => ["velmura-echo-broadcasts-v1", echo, day].join("|"),
  broadcastDiscardMessage: (echo: string, day: string, booking: string) =>
    ["velmura-echo-broadcast-discard-v1", echo, day, booking].join("|"),
  broadcastMessage: (
    echo: string,
    booking: {
      id: string;
      post: string;
      kind: string;
      ctx: string;
      from: number;
      until: number;
      ceiling: number;
    },
  ) => {
    const { ceiling, ctx, from, id, kind, post, until } = booking;
    return ["velmura-echo-broadcast-v1", echo, id, post, kind, ctx, from, until, ceiling].join("|");
  },

  sign: ({ secret }: KeyPair, text: string) => b64u(ed25519Sign(utf8(text), secret)),
  signedBy,
  pubB64: ({ pub }: KeyPair) => b64u(pub),
  /** Always the same for one key and text, and says nothing of either. */
  blindToken: ({ secret }: KeyPair, text: string) => b64u(hmacSha256(secret, utf8(text))),
  newId: () => b64u(randomBytes(idLength)),
  /** An id that stays the same when this key tries the same post again, and that nobody else knows before. */
  idFor: ({ secret }: KeyPair, attempt: string) =>
    b64u(hmacSha256(secret, utf8(attempt)).subarray(0, idLength)),

  /** "2026-12-26", of a time in milliseconds. */
  utcDay: (at: number) => new Date(at).toISOString().slice(0, 10),
  isoWeek,

  voiceKeyOf,
  boxKeyIsVoices,
  verifyCode: (echo: string) => {
    const digest = sha256(utf8(`velmura-echo-verify-code-v1|${echo}`));
    return `VLM-${base32nopad.encode(digest.subarray(0, 10))}`;
  },
  /** Whether this may be the address of the public page that shows the code. */
  verifyProofOk: (address: string) =>
    address.length >= 12 && address.length <= 300 && proofPage.test(address),
};

const proofPage = /^https:\/\/[A-Za-z\d.-]+\.[A-Za-z]{2,}(\/[^\s<>"]*)?$/;

function postMessage3(post: PostStatement): string {
  const { at = [], echo, id, parent = "", ref, tags = [] } = post;
  const refers = [ref?.kind ?? "", ref?.echo ?? "", ref?.id ?? ""];
  const named = [tags.join(","), at.join(",")];
  return ["velmura-echo-post-v3", echo, id, parent, ...contentOf(post), ...refers, ...named].join("|");
}

/** The statement that covers all that a post has. Whoever took an older one would leave the rest unsigned. */
function postStatement(post: PostStatement): string {
  const { at, kind, media, parent, ref, tags, title } = post;
  if (kind === "flash") return EchoPublicCrypto.postMessage4(post);
  if (ref || tags?.length || at?.length) return postMessage3(post);
  return !parent && (title || media?.length)
    ? EchoPublicCrypto.postMessage2(post)
    : EchoPublicCrypto.postMessage(post);
}

function contentOf({ body, media = [], title = "" }: PostStatement): string[] {
  return [shaHex(body), shaHex(title), media.join(",")];
}

function voiceBoxMessage(voice: string, box: string): string {
  return ["velmura-voice-box-v1", voice, box].join("|");
}

/** Tells that a new key has taken the place of an old one. Both sign it. */
function successionMessage(echo: string, old: string, next: string): string {
  return ["velmura-echo-succession-v1", echo, old, next].join("|");
}

/** Whether the key signed this text. Both travel as URL-safe base64; false for anything else. */
function signedBy(key: string, signature: string, text: string): boolean {
  return orNone(() => ed25519Verify(unb64u(signature), utf8(text), unb64u(key))) ?? false;
}

/** "2026-W07" */
function isoWeek(at: number): string {
  const weekday = new Date(at).getUTCDay() || 7;
  // A week belongs to the year that its Thursday is in.
  const thursday = new Date(at + (4 - weekday) * day);
  const year = thursday.getUTCFullYear();
  const week = Math.floor((thursday.getTime() - Date.UTC(year, 0, 1)) / day / 7) + 1;
  return `${year}-W${String(week).padStart(2, "0")}`;
}

/** The key that a profile has now, if its first one made the profile's id and each handed over to the next. */
function voiceKeyOf({ conductor, id, kind, line }: KeyHistory): string | undefined {
  if (kind !== "voice" || line.length > longestLine) return undefined;
  const first = line[0]?.old ?? conductor;
  const pub = orNone(() => unb64u(first));
  if (pub?.length !== 32 || voiceId(pub) !== id) return undefined;
  let current = first;
  for (const link of line) {
    const text = successionMessage(id, link.old, link.new);
    const isSound = link.old === current && link.new !== "" && link.new !== link.old;
    if (!isSound || !signedBy(link.old, link.sig_old, text) || !signedBy(link.new, link.sig_new, text))
      return undefined;
    current = link.new;
  }
  return current === conductor ? current : undefined;
}

/** Whether a request sealed to the profile's box key can only be opened by whoever has the profile. */
function boxKeyIsVoices(echo: KeyHistory): boolean {
  const { box, boxSig, conductor, id } = echo;
  if (!box || !boxSig || orNone(() => unb64u(box))?.length !== 32) return false;
  return voiceKeyOf(echo) === conductor && signedBy(conductor, boxSig, voiceBoxMessage(id, box));
}

function shaOf(bytes: Uint8Array): string {
  return toHex(sha256(bytes));
}
