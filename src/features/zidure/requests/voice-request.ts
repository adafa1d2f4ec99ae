import { asText } from "#core/json.ts";
import { PublicFields } from "#records/zidure/public-fields.ts";
import { EchoPost, VoiceRef } from "#records/zidure/public-post.ts";

/** Somebody who has found the user's @handle asks to talk to them in private. */
export interface VoiceRequest {
  /** The service's own. */
  readonly id: string;
  readonly at: number;
  /** They ask under their @handle, or under the mark that they have in some echo. */
  readonly kind: "voice" | "mark";
  readonly pub: string;
  readonly handle: string | undefined;
  readonly echo: string | undefined;
  readonly note: string;
  /** Names the account that they say is theirs, and lets the user write to it. */
  readonly invite: string;
  /** Their profile, as the service had it when they asked. */
  readonly voice: VoiceRef | undefined;
  /** What that echo is called, where the user knows it. */
  readonly echoHandle: string | undefined;
}

export const VoiceRequest = {
  /** Fails for whatever isn't one. */
  fromJson(value: unknown): VoiceRequest | undefined {
    const json = new PublicFields(value);
    const kind = json.get("kind");
    const handle = asText(json.get("handle"));
    if (kind !== "mark" && (kind !== "voice" || handle === undefined)) return undefined;
    return {
      id: json.text("id"),
      at: json.whole("at", 0),
      kind,
      pub: json.text("pub"),
      handle,
      echo: asText(json.get("echo")),
      note: json.text("note"),
      invite: json.text("invite"),
      voice: VoiceRef.fromJson(json.get("voice")),
      echoHandle: asText(json.get("echo_handle")),
    };
  },

  toJson({ at, echo, echoHandle, handle, id, invite, kind, note, pub, voice }: VoiceRequest) {
    return {
      id,
      at,
      kind,
      pub,
      ...(handle !== undefined && { handle }),
      ...(echo !== undefined && { echo }),
      note,
      invite,
      ...(voice && { voice: VoiceRef.toJson(voice) }),
      ...(echoHandle !== undefined && { echo_handle: echoHandle }),
    };
  },

  /** Four letters and a digit. */
  tag: ({ pub }: VoiceRequest) => EchoPost.tag({ pn: pub }),

  /** The name under which the user remembers them. */
  metAs(request: VoiceRequest): string {
    const { echoHandle, handle, kind } = request;
    if (kind === "voice") return `@${handle}`;
    const letters = VoiceRequest.tag(request).slice(0, 4);
    return echoHandle ? `${letters} · ${echoHandle}` : letters;
  },

  nameOf: (request: VoiceRequest) =>
    request.kind === "voice" && request.voice ? VoiceRef.nameOf(request.voice) : VoiceRequest.metAs(request),
};
