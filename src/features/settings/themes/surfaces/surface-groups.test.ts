/*
 * Checks the table of surface groups and the functions that read it, without drawing anything.
 * Skins are built from plain RGB numbers on top of the untouched surfaces, then handed to those
 * functions with the light look of the first theme.
 */
import { expect, test } from "vitest";
import { appThemes } from "#ui/theme/palettes.ts";
import { customCode } from "#ui/theme/skin-colours.ts";
import { plainSurfaces, type SurfacePart, type SurfaceSkin, surfaceParts } from "#ui/theme/surface-skin.ts";
import { isPainted, lookOfRow, surfaceGroups, withoutGroup } from "./surface-groups.ts";

const rows = surfaceGroups.flatMap(({ parts }) => parts);

type Painted = Partial<Record<SurfacePart, number>>;

/**
 * Parts that aren't named stay automatic, and both borders stay as plainSurfaces has them.
 */
function skinOf(painted: Painted): SurfaceSkin {
  const codes = Object.entries(painted).map(([part, rgb]) => [part as SurfacePart, customCode(rgb)] as const);
  return { ...plainSurfaces, colours: new Map(codes) };
}

/** On a white page. */
function lookOf(part: SurfacePart, painted: Painted) {
  const row = rows.find((row) => row.part === part);
  return row && lookOfRow(appThemes[0].light, skinOf(painted), row);
}

test("each part has one row, so none is out of reach of the editors or their resets", () => {
  expect(rows.map(({ part }) => part).sort()).toEqual([...surfaceParts].sort());
});

// Contrast is compared before it is rounded: 0x777777 on white is 4.48, which fails 4.5 though it
// is printed as "4.5". 0x333333 gives 1.7 on its black fill but would pass on the white page.
// 0x888888 is about 3.5 on white, enough for a mark and too little for a text.
test.each<[string, SurfacePart, Painted, string | undefined]>([
  ["4.48 warns, though it is shown as 4.5", "menuText", { menuText: 0x777777 }, "4.5"],
  ["4.54 is enough for a text", "menuText", { menuText: 0x767676 }, undefined],
  ["a text is measured on its own fill", "errorText", { errorFill: 0, errorText: 0x333333 }, "1.7"],
  ["a border is measured on the page", "menuEdge", { menuFill: 0, menuEdge: 0xffffff }, "1.0"],
  ["a mark needs less than a text", "settingsIcon", { settingsIcon: 0x888888 }, undefined],
  ["an automatic text never warns", "menuText", { menuFill: 0x777777 }, undefined],
  ["a background never warns", "menuFill", { menuFill: 0xffffff, menuText: 0xffffff }, undefined],
])("readability: %s", (_, part, painted, poor) => {
  expect(lookOf(part, painted)?.poor).toBe(poor);
});

test("the theme's own swatch shows what a part would go back to, not the user's choice", () => {
  // With the red taken away, the text is automatic again and turns white on the black fill.
  expect(lookOf("menuText", { menuFill: 0, menuText: 0xff0000 })?.themeColour).toBe(0xffffffff);
});

test("a group's reset leaves the colours and the border of the others", () => {
  // Menus are painted by their border alone, pop-ups by a colour and their border, so the pop-up
  // reset must undo both to drop out of its list.
  const skin = { ...skinOf({ popupFill: 1, searchEdge: 2 }), menuEdges: false, popupEdges: false };
  const paintedAfter = surfaceGroups.map((reset) =>
    surfaceGroups.filter((group) => isPainted(withoutGroup(skin, reset), group)).map(({ name }) => name),
  );
  expect(paintedAfter.map(String)).toEqual([
    "popups,search",
    "menus,search",
    "menus,popups,search",
    "menus,popups,search",
    "menus,popups",
  ]);
});
