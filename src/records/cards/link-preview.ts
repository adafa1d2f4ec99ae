import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { admitPicture, type Picture } from "../media/picture.ts";

export const maxPreviewImage = 65_536;
const longestUrl = 8192;

/** What the sender's device found out about a link in a message. */
export interface LinkPreview {
  url: string;
  host: string;
  title: string;
  description: string;
  image?: Picture | undefined;
}

/** The form that travels inside messages and is stored with them. */
export function linkPreviewToJson({ url, host, title, description, image }: LinkPreview) {
  return {
    u: url,
    h: host,
    ...(title && { t: title }),
    ...(description && { d: description }),
    ...(image && { i: toBase64(image) }),
  };
}

/** Checks and trims what somebody else wrote; nothing when it isn't a preview. */
export function linkPreviewFromJson(value: unknown): LinkPreview | undefined {
  if (typeof value !== "object" || value === null) return undefined;
  const { u, t, d, i } = value as Record<string, unknown>;
  if (typeof u !== "string" || u.length > longestUrl || !URL.canParse(u)) return undefined;
  const { protocol, hostname } = new URL(u);
  if (protocol !== "http:" && protocol !== "https:") return undefined;
  const image = i ? readBase64(i) : undefined;
  return {
    url: u,
    host: hostname,
    title: clip(typeof t === "string" ? t : "", 120),
    description: clip(typeof d === "string" ? d : "", 220),
    image: image && image.length <= maxPreviewImage ? admitPicture(image, "card") : undefined,
  };
}

/** One line of at most so many characters. */
export function clip(text: string, length: number): string {
  return shortened(text.replace(/\s+/g, " ").trim(), length);
}

/** At most so many characters of a text, with its lines as they are. No emoji is cut in two. */
export function shortened(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length - 1).replace(/[\ud800-\udbff]$/, "")}…` : text;
}
