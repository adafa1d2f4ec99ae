import { type PictureHeader, readPictureHeader } from "./picture-header.ts";

declare const admitted: unique symbol;

/**
 * Bytes that may be given to a decoder. A few kilobytes can unfold to gigabytes of pixels, so whatever shows or draws a
 * picture takes only this type, and only `admitPicture` gives it.
 */
export type Picture = Uint8Array & { readonly [admitted]: true };

/** Up to the photo of a camera with 64 megapixels. */
export const mostPixels = 65_000_000;

/** Bytes. No photo is larger, and so nothing larger is read into memory to find out whether it is one. */
export const largestPhoto = 200_000_000;

const avatarTypes = ["image/png", "image/jpeg", "image/webp"];

/** What a picture may be, by what it is for. */
const uses = {
  /** The card of a web page has a small square; that of a shared post or profile has a JPEG. */
  card: (header) => (header.type === "image/jpeg" ? fits(header, 480, 600) : fits(header, 144, 144)),
  /** The picture that a web page names, of which a card's is made. */
  webPage: ({ width, height }) => width * height <= 25_000_000,
  /** A file that the user chose, before it is scaled. */
  chosen: ({ width, height }) => width * height <= mostPixels,
  /** A photo or a sticker in a chat, which may have been sent unscaled. */
  message: ({ width, height }) => width * height <= mostPixels,
  /** What strangers show to everybody. It is sent with 1,600 pixels at most, and a feed has many that no list scales. */
  post: (header) => fits(header, 4096, 4096),
  /** A frame of a video. */
  poster: (header) => fits(header, 4096, 4096),
  avatar: (header) => avatarTypes.includes(header.type) && fits(header, 4096, 4096),
  /** The frames of a reaction, or the face of one of its characters. */
  reaction: (header) => fits(header, 1024, 1024),
  /** The photo of a face that is drawn into reactions, and its mask. */
  face: (header) => fits(header, 1024, 1024),
  wallpaper: (header) => fits(header, 4096, 4096),
} satisfies Record<string, (header: PictureHeader) => boolean>;

export type PictureUse = keyof typeof uses;

/** The one door for pictures. Nothing for what is no PNG, JPEG, GIF, WebP or BMP, or too large for its use. */
export function admitPicture(bytes: Uint8Array | undefined, use: PictureUse): Picture | undefined {
  const header = bytes && readPictureHeader(bytes);
  return header && uses[use](header) ? (bytes as Picture) : undefined;
}

function fits({ width, height }: PictureHeader, widest: number, highest: number): boolean {
  return width <= widest && height <= highest;
}
