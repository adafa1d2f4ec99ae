/*
 * Checks that skins survive being stored and read again, and that damaged or unknown values fall
 * back to "not chosen" one by one. The expected strings are the stored format itself, so a renamed
 * key or a changed default shows up here.
 */
import { expect, test } from "vitest";
import {
  decodeChatSkin,
  encodeChatSkin,
  isPlain,
  plainChats,
  sameChatSkin,
  withPart,
  withShadow,
} from "./chat-skin.ts";
import { customCode, hexOf, parseHex } from "./skin-colours.ts";
import {
  decodeSurfaceSkin,
  encodeSurfaceSkin,
  plainSurfaces,
  sameSurfaces,
  withoutSurfaces,
  withSurface,
} from "./surface-skin.ts";

test("a stored chat skin keeps what can be read of it", () => {
  // Each row pairs a stored text with the fields that matter for it. The numbers sit at the edges
  // of the valid codes: 23.9 counts as swatch 23, 24 is past the last one, 33554431 is the highest
  // custom code and 33554432 one too many. A picture's path without its key gives no picture.
  const read = [
    ["", plainChats],
    ["[1]", plainChats],
    ["{", plainChats],
    ["{}", { preset: "custom" }],
    ['{"p":"default","w":"none"}', { preset: "default", wallpaper: undefined }],
    ['{"p":"custom","w":"none"}', { wallpaper: "none" }],
    ['{"w":"stars","i":""}', { wallpaper: undefined, image: undefined }],
    ['{"i":"/profile/wallpaper-1.enc"}', { image: undefined }],
    [
      '{"s":23.9,"r":24,"b":-1,"k":33554431}',
      { sent: 23, received: undefined, background: undefined, button: 33554431 },
    ],
    ['{"s":33554432,"r":"19","ss":1}', { sent: undefined, received: undefined, sentShadow: undefined }],
    [
      '{"sp":{"text":4,"time":"4","toString":1},"rp":[3]}',
      { sentParts: new Map([["text", 4]]), receivedParts: new Map() },
    ],
  ] as const;
  // `toMatchObject` compares only the fields a row names; the text serves as the message, to tell
  // which row failed.
  for (const [text, skin] of read) expect(decodeChatSkin(text), text).toMatchObject(skin);
});

test("skins come back as they were stored", () => {
  expect(encodeChatSkin(plainChats)).toBe('{"p":"default"}');
  // 16777216 is black as a custom code, the lowest there is.
  const painted = withShadow(
    withPart({ ...plainChats, sent: 3, wallpaper: "hex" }, "sent", "quoteBar", 16777216),
    "received",
    false,
  );
  const stored = encodeChatSkin(painted);
  expect(stored).toBe('{"p":"custom","s":3,"w":"hex","sp":{"quoteBar":16777216},"rs":false}');
  expect(sameChatSkin(decodeChatSkin(stored), painted)).toBe(true);
  // The second skin differs in its preset alone, which `isPlain` disregards.
  expect([plainChats, { ...plainChats, preset: "custom" }, painted].map(isPlain)).toEqual([
    true,
    true,
    false,
  ]);

  // An edge is written only when it is off, so `menuEdges` leaves no trace in the text.
  const dark = withSurface({ ...plainSurfaces, popupEdges: false }, "menuFill", 19);
  expect(encodeSurfaceSkin(dark)).toBe('{"c":{"menuFill":19},"pe":false}');
  expect(sameSurfaces(decodeSurfaceSkin(encodeSurfaceSkin(dark)), dark)).toBe(true);
  // Only a stored `false` turns an edge off, so "no" leaves it on.
  expect(decodeSurfaceSkin('{"c":{"menuFill":24,"popupFill":"19"},"me":"no"}')).toEqual(plainSurfaces);
  expect(withSurface(dark, "menuFill", 24).colours.size).toBe(0);
  expect(withoutSurfaces(dark, ["menuFill"], { popupEdges: true })).toEqual(plainSurfaces);
});

test("colours are typed and shown in hex", () => {
  const typed = [" #7ab ", "96be37", "7AB8C", "#12345G", ""].map((text) => parseHex(text)?.toString(16));
  expect(typed).toEqual(["ff77aabb", "ff96be37", undefined, undefined, undefined]);
  expect(hexOf(0x800a0b0c)).toBe("#0A0B0C");
  expect(customCode(0xffffffff)).toBe(33554431);
});
