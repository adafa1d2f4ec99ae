import { asObject, asText } from "#core/json.ts";

/** What both sides compare when each has set a picture. */
interface Dated {
  readonly at: number;
  /** The blob that carries it; empty when the picture was taken away. */
  readonly id: string;
}

/** A picture that somebody has set, and that is still to be fetched. The key opens its blob. */
export interface AwaitedPicture extends Dated {
  readonly byMe: boolean;
  readonly key: string;
}

/** The background picture of a chat of two, which both sides see. The key opens its file. */
export interface ChatPicture extends AwaitedPicture {
  /** Of the sealed file; empty when the picture was taken away. */
  readonly path: string;
}

export function chatPictureToJson({ path, at, byMe, id, key }: AwaitedPicture & { path?: string }) {
  return { p: path ?? "", at, m: byMe, id, k: key };
}

export function chatPictureFromJson(value: unknown): ChatPicture | undefined {
  const { p: path, at, m, id, k } = asObject(value) ?? {};
  if (typeof path !== "string" || typeof at !== "number" || !Number.isInteger(at)) return undefined;
  return { path, at, byMe: m === true, id: asText(id) ?? "", key: asText(k) ?? "" };
}

/** Whether another picture takes the place of this one. Both sides keep the same one when two were set at once. */
export function beatenBy(picture: Dated, at: number, id: string): boolean {
  return at > picture.at || (at === picture.at && id > picture.id);
}
