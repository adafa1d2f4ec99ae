import { readJsonObject } from "#core/json.ts";
import {
  type ColourCode,
  readColourCode,
  readPartColours,
  sameColours,
  withPartColour,
} from "./skin-colours.ts";
import { type Wallpaper, wallpapers } from "./wallpapers.ts";

/** The parts of a bubble that people can paint one by one. Stored by name. */
export const bubbleParts = ["text", "time", "name", "quote", "quoteBar", "card", "border"] as const;
export type BubblePart = (typeof bubbleParts)[number];
export type PartColours = ReadonlyMap<BubblePart, ColourCode>;
export type BubbleSide = "sent" | "received";

/** The user's own look of the chats. Never changed in place; what isn't there is the theme's to say. */
export interface ChatSkin {
  /** "default" until the user changes anything, then "custom". */
  readonly preset: string;
  readonly sent?: ColourCode | undefined;
  readonly received?: ColourCode | undefined;
  readonly background?: ColourCode | undefined;
  /** "none" is a choice too. */
  readonly wallpaper?: Wallpaper | undefined;
  /** The round button that sends. */
  readonly button?: ColourCode | undefined;
  /** The path of a picture that lies behind the chats. */
  readonly image?: string | undefined;
  readonly sentParts: PartColours;
  readonly receivedParts: PartColours;
  readonly sentShadow?: boolean | undefined;
  readonly receivedShadow?: boolean | undefined;
}

export const plainChats: ChatSkin = { preset: "default", sentParts: new Map(), receivedParts: new Map() };

/** Whatever the preset says. */
export function isPlain(skin: ChatSkin): boolean {
  return sameChatSkin({ ...skin, preset: plainChats.preset }, plainChats);
}

export function sameChatSkin(a: ChatSkin, b: ChatSkin): boolean {
  return (
    sameColours(a.sentParts, b.sentParts) &&
    sameColours(a.receivedParts, b.receivedParts) &&
    a.preset === b.preset &&
    a.sent === b.sent &&
    a.received === b.received &&
    a.background === b.background &&
    a.wallpaper === b.wallpaper &&
    a.button === b.button &&
    a.image === b.image &&
    a.sentShadow === b.sentShadow &&
    a.receivedShadow === b.receivedShadow
  );
}

export function withPart(
  skin: ChatSkin,
  side: BubbleSide,
  part: BubblePart,
  code: ColourCode | undefined,
): ChatSkin {
  const key = `${side}Parts` as const;
  return { ...skin, preset: "custom", [key]: withPartColour(skin[key], part, code) };
}

export function withShadow(skin: ChatSkin, side: BubbleSide, shadow: boolean | undefined): ChatSkin {
  return { ...skin, preset: "custom", [`${side}Shadow`]: shadow };
}

export function encodeChatSkin(skin: ChatSkin): string {
  const { preset, sent, received, background, wallpaper, button, image, sentParts, receivedParts } = skin;
  const parts = (colours: PartColours) => (colours.size ? Object.fromEntries(colours) : undefined);
  return JSON.stringify({
    p: preset,
    s: sent,
    r: received,
    b: background,
    w: wallpaper,
    k: button,
    i: image,
    sp: parts(sentParts),
    rp: parts(receivedParts),
    ss: skin.sentShadow,
    rs: skin.receivedShadow,
  });
}

/** What can't be read counts as not chosen. */
export function decodeChatSkin(text = ""): ChatSkin {
  const stored = readJsonObject(text);
  if (!stored) return plainChats;
  const preset = typeof stored.p === "string" ? stored.p : "custom";
  const wallpaper = wallpapers.find((name) => name === stored.w);
  return {
    preset,
    sent: readColourCode(stored.s),
    received: readColourCode(stored.r),
    background: readColourCode(stored.b),
    wallpaper: wallpaper === "none" && preset !== "custom" ? undefined : wallpaper,
    button: readColourCode(stored.k),
    image: (typeof stored.i === "string" && stored.i) || undefined,
    sentParts: readPartColours(bubbleParts, stored.sp),
    receivedParts: readPartColours(bubbleParts, stored.rp),
    sentShadow: readFlag(stored.ss),
    receivedShadow: readFlag(stored.rs),
  };
}

function readFlag(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}
