import { asText, readJsonObject } from "#core/json.ts";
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

/** A sealed file, and the key that opens it. */
export interface SealedPicture {
  readonly path: string;
  readonly key: string;
}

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
  /** Lies behind the chats, in place of the wallpaper. */
  readonly image?: SealedPicture | undefined;
  readonly sentParts: PartColours;
  readonly receivedParts: PartColours;
  readonly sentShadow?: boolean | undefined;
  readonly receivedShadow?: boolean | undefined;
}

export const plainChats: ChatSkin = { preset: "default", sentParts: new Map(), receivedParts: new Map() };

/** Whether nothing differs from the theme's own look, whichever preset is named. */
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
    a.image?.path === b.image?.path &&
    a.sentShadow === b.sentShadow &&
    a.receivedShadow === b.receivedShadow
  );
}

/** A choice that is given as `undefined` is the theme's again. */
export function withChoices(skin: ChatSkin, choices: Partial<Omit<ChatSkin, "preset">>): ChatSkin {
  return { ...skin, ...choices, preset: "custom" };
}

export function withPart(
  skin: ChatSkin,
  side: BubbleSide,
  part: BubblePart,
  code: ColourCode | undefined,
): ChatSkin {
  const key = `${side}Parts` as const;
  return withChoices(skin, { [key]: withPartColour(skin[key], part, code) });
}

export function withShadow(skin: ChatSkin, side: BubbleSide, shadow: boolean | undefined): ChatSkin {
  return withChoices(skin, { [`${side}Shadow`]: shadow });
}

/** Keeps the colour of the side's bubbles, and leaves all else about them to be derived from it. */
export function withAutomaticParts(skin: ChatSkin, side: BubbleSide): ChatSkin {
  return withChoices(skin, { [`${side}Parts`]: new Map(), [`${side}Shadow`]: undefined });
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
    i: image?.path,
    ik: image?.key,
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
  const path = asText(stored.i);
  const key = asText(stored.ik);
  return {
    preset,
    sent: readColourCode(stored.s),
    received: readColourCode(stored.r),
    background: readColourCode(stored.b),
    wallpaper: wallpaper === "none" && preset !== "custom" ? undefined : wallpaper,
    button: readColourCode(stored.k),
    image: path && key ? { path, key } : undefined,
    sentParts: readPartColours(bubbleParts, stored.sp),
    receivedParts: readPartColours(bubbleParts, stored.rp),
    sentShadow: readFlag(stored.ss),
    receivedShadow: readFlag(stored.rs),
  };
}

function readFlag(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}
