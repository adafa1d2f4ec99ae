import type { AppState } from "#core/hall.ts";
import type { EchoApi } from "../service/echo-api.ts";
import type { PublicKey } from "./echo-keys.ts";

/** A name of the user's in one echo, with all that belongs to it alone. Two names that share any of it are known as one person's. */
export interface Acting extends PublicKey {
  /** Asks over the connection that only @handles, or only marks, use. */
  readonly api: EchoApi;
  /** Asks over that connection with the token that this name has for the echo today. */
  ask<Result>(request: (api: EchoApi, token: string) => Promise<Result>): Promise<Result>;
}

export function actingAs(
  { zidure }: AppState,
  echo: string,
  name: { readonly voice: boolean },
): Acting | undefined {
  const { access, keys, profile, tokens } = zidure;
  const voice = name.voice || echo === profile.myVoiceId;
  const key = voice ? keys.voice : keys.in(echo);
  if (!key) return undefined;
  // While it moves to new words, the user's profile isn't theirs to act in, and still nobody else looks at it all day.
  const isOwn = voice || echo === profile.ownVoice?.id;
  const api = isOwn ? access.voiceApi : access.echoApi;
  return {
    pair: key.pair,
    pub: key.pub,
    api,
    ask: (request) => tokens.withAttune(echo, (token) => request(api, token), { voice: isOwn }),
  };
}
