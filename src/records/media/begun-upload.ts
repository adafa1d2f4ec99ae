import { asInteger, asObject, asText } from "#core/json.ts";

/** An upload in parts, which a later try can go on with. The relay remembers it for a day after the last part. */
export interface BegunUpload {
  at?:
    | { upload: string; cap: string; partSize: number; parts: number; holders: number | undefined }
    | undefined;
  /** How many parts the relay has. */
  sent: number;
}

export function readBegunUpload(json: unknown): BegunUpload | undefined {
  const { at, sent } = asObject(json) ?? {};
  const { cap, holders, parts, partSize, upload } = asObject(at) ?? {};
  const id = asText(upload);
  const name = asText(cap);
  const each = asInteger(partSize);
  const count = asInteger(parts);
  const done = asInteger(sent);
  if (id === undefined || name === undefined || !each || !count || done === undefined) return undefined;
  return {
    at: { upload: id, cap: name, partSize: each, parts: count, holders: asInteger(holders) },
    sent: done,
  };
}
