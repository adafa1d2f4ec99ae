/*
 * Checks that the colours derived from a palette and the user's skins stay readable, and that a
 * skin changes no more than it should. The later tests build a whole theme with `themeOf`, from a
 * palette that may first have gone through `withSurfaces`. They then look at its bubbles, or hand
 * its tokens and chrome on to the functions that fit them to a popup, a menu or a card. Some
 * contrast floors are held against all of `appThemes`, by day and by night, while exact colours
 * are pinned for a few chosen cases.
 */
import { expect, test } from "vitest";
import { type ChatSkin, plainChats, withPart } from "./chat-skin.ts";
import { chromeOf } from "./chrome.ts";
import { type Colour, contrast, css, inkOn, markContrast, textContrast } from "./colour.ts";
import { appThemes, withSurfaces } from "./palettes.ts";
import { customCode } from "./skin-colours.ts";
import { plainSurfaces, type SurfacePart, withSurface } from "./surface-skin.ts";
import { themeOf } from "./theme.ts";
import { groundVariables } from "./theme-variables.ts";
import { tokensOnMenu, tokensOnPopup, tokensOnTint } from "./tokens.ts";

const [{ light, dark }] = appThemes;
/**
 * The fallback satisfies the type. Were the id gone, the edge test would notice, since its last
 * two colours differ from its first two.
 */
const ocean = appThemes.find(({ id }) => id === "ocean") ?? appThemes[0];

test("every theme can be read", () => {
  for (const palette of appThemes.flatMap((theme) => [theme.light, theme.dark])) {
    const { page, surface, surface2, ink, ink2, muted, accent, brand, onBrand, danger } = palette;
    // The worst contrast of all pairs, so one number answers for two inks on three grounds, which
    // is six pairs.
    const least = (inks: Colour[], grounds: Colour[]) =>
      Math.min(...inks.flatMap((one) => grounds.map((ground) => contrast(one, ground))));
    expect(least([ink, ink2], [page, surface, surface2])).toBeGreaterThanOrEqual(textContrast);
    expect(least([muted, accent, danger], [page, surface, surface2])).toBeGreaterThanOrEqual(markContrast);
    expect(contrast(brand, onBrand)).toBeGreaterThanOrEqual(markContrast);
    expect(contrast(chromeOf(palette).edgeColor, page)).toBeGreaterThanOrEqual(markContrast);
  }
});

test("the ink on a fill turns from black to white where white stands out more", () => {
  // The two greys in the middle are neighbours, one step apart, so they pin the exact place of the
  // turn.
  expect([0xffffffff, 0xff767676, 0xff757575, 0xff000000].map(inkOn).map(css)).toEqual([
    "#000000dd",
    "#000000dd",
    "#ffffff",
    "#ffffff",
  ]);
});

test("the edge of a field is the brand, as quiet as it can be on a dark page", () => {
  const edges = [light, dark, ocean.light, ocean.dark].map((palette) =>
    css(chromeOf(palette).inputEdgeColor),
  );
  expect(edges).toEqual(["#5a7f13", "#4d611c", "#2f6fa3", "#29618e"]);
});

test("bubbles keep the theme's own colours, and stay readable in the user's", () => {
  const painted = (skin: Partial<ChatSkin>) => themeOf(light, { ...plainChats, ...skin });
  const { sent, received } = painted({});
  // The theme's white is chosen with care, though running text on other fills needs more than its 3.6.
  expect(received.ink).toMatchObject({ fill: light.inBubble, text: 0xffffffff, shadow: true });
  // The chosen colour has to survive being turned into a code and back unchanged. Only then does
  // `themeOf` see the theme's own fill and keep its ink.
  expect(painted({ sent: customCode(light.outBubble) }).sent).toEqual(sent);

  expect(painted({ received: 23 }).received.ink).toMatchObject({
    text: inkOn(0xffffffff),
    name: light.accent,
  });

  // A text that can't be read is the user's wish, but not that of the time and the cards.
  const unreadable = withPart({ ...plainChats, sent: 23 }, "sent", "text", 23);
  // Fill and text are both white here. The text stays white as chosen, while the time falls back
  // to a dark ink.
  const { text, time, card, cardInk } = painted(unreadable).sent.ink;
  expect([text, time].map(css)).toEqual(["#ffffff", "#000000cc"]);
  expect(contrast(cardInk, card)).toBeGreaterThanOrEqual(textContrast);
});

test("what stands on a popup, a menu or a card that was painted follows its ground", () => {
  const skinned = (colours: Partial<Record<SurfacePart, number>>) => {
    let skin = plainSurfaces;
    for (const [part, code] of Object.entries(colours)) skin = withSurface(skin, part as SurfacePart, code);
    return themeOf(withSurfaces(light, skin));
  };
  const plain = themeOf(light);
  // `toBe` asks for the same object, not an equal one: `TokenScope` compares by identity and adds
  // no element when nothing has changed.
  expect(tokensOnPopup(plain.tokens, plain.chrome)).toBe(plain.tokens);
  expect(tokensOnMenu(plain.tokens, plain.chrome)).toBe(plain.tokens);

  const black = skinned({ popupFill: 19 });
  const onBlack = tokensOnPopup(black.tokens, black.chrome);
  expect([onBlack.ink, onBlack.page].map(css)).toEqual(["#ffffff", "#000000"]);
  expect(contrast(onBlack.danger, onBlack.page)).toBeGreaterThanOrEqual(textContrast);

  const rows = groundVariables(skinned({ settingsTitle: 3, settingsText: 5 }), onBlack);
  // `initial` empties a custom property, so a `var()` that names it takes its fallback. A name
  // that is left out keeps the value inherited from outside.
  expect(rows).toMatchObject({ "--chrome-settings-title": "initial" });
  expect(rows).not.toHaveProperty("--chrome-settings-text");

  // One skin is worn by day and by night, and with every theme.
  for (const palette of appThemes.flatMap((theme) => [theme.light, theme.dark])) {
    for (const code of [0, 5, 19, 23]) {
      const fill = withSurface(withSurface(plainSurfaces, "popupFill", code), "menuFill", code);
      const { tokens, chrome } = themeOf(withSurfaces(palette, fill));
      // When the palette's own mark falls short on the chosen fill, `onSkinned` has to replace it.
      for (const { edge, green, page } of [tokensOnPopup(tokens, chrome), tokensOnMenu(tokens, chrome)])
        for (const mark of [edge, green]) expect(contrast(mark, page)).toBeGreaterThanOrEqual(markContrast);
    }
  }

  // With only the text chosen, the inks change and the page stays the palette's.
  const red = skinned({ menuText: 12 });
  expect(tokensOnMenu(red.tokens, red.chrome)).toMatchObject({ ink: 0xff6b2a1c, page: light.page });

  const card = tokensOnTint(plain.tokens, 0xff000000);
  // The divider is not among the tokens that a tint may change, so it keeps the palette's border
  // while `border` follows the card.
  expect(card).toMatchObject({ ink: 0xffffffff, divider: light.border });
  expect(card.border).not.toBe(card.divider);
  const olive = tokensOnTint(plain.tokens, 0xff5a7f13);
  expect(contrast(olive.danger, olive.surface)).toBeGreaterThanOrEqual(markContrast);
});
