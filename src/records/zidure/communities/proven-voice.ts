import { asInteger, asObject, asText } from "#core/json.ts";

/** What was found out about a key under which somebody posts as their @handle. */
export interface ProvenVoice {
  /** The id of the profile, which stays when its key changes. */
  readonly profile: string;
  /** When the latest post was made that came from the profile for certain. */
  readonly until: number;
}

export function provenVoiceFromJson(value: unknown): ProvenVoice | undefined {
  const json = asObject(value);
  const profile = asText(json?.profile);
  const until = asInteger(json?.until);
  return profile === undefined || until === undefined ? undefined : { profile, until };
}
