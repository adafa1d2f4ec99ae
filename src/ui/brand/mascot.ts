import { fromBase64 } from "#crypto/primitives/encoding.ts";

const pictures = import.meta.glob<string>("../../../assets/stickers/velmura_v1/*.webp", {
  eager: true,
  query: "?url",
  import: "default",
});

const contents = import.meta.glob<string>("../../../assets/stickers/velmura_v1/*.webp", {
  query: "?inline",
  import: "default",
});

/** The built-in stickers show the mascot in all its moods. Chats know them by these paths. */
export const mascotMoods = [
  "happy",
  "laugh",
  "love",
  "wink",
  "shock",
  "sad",
  "angry",
  "cool",
  "thumbs_up",
  "heart",
  "fire",
  "party",
] as const;
export type MascotMood = (typeof mascotMoods)[number];

export function mascotAsset(mood: MascotMood): string {
  return `assets/stickers/velmura_v1/${mood}.webp`;
}

/** Where the page finds the picture behind such a path. */
export function stickerAddress(asset: string): string | undefined {
  return pictures[`../../../${asset}`];
}

/** The picture itself, to be sent. */
export async function stickerBytes(asset: string): Promise<Uint8Array | undefined> {
  const address = await contents[`../../../${asset}`]?.();
  return address === undefined ? undefined : fromBase64(address.slice(address.indexOf(",") + 1));
}
