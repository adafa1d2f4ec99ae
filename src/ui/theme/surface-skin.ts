import { readJsonObject } from "#core/json.ts";
import type { Colour } from "./colour.ts";
import {
  type ColourCode,
  colourOfCode,
  readPartColours,
  sameColours,
  withPartColour,
} from "./skin-colours.ts";

/** What people can paint of menus, popups, settings, notices and search fields. Stored by name. */
export const surfaceParts = [
  "menuFill",
  "menuText",
  "menuEdge",
  "popupFill",
  "popupEdge",
  "popupTitle",
  "popupText",
  "settingsIcon",
  "settingsArrow",
  "settingsTitle",
  "settingsText",
  "successFill",
  "successText",
  "infoFill",
  "infoText",
  "errorFill",
  "errorText",
  "searchFill",
  "searchHint",
  "searchEdge",
] as const;
export type SurfacePart = (typeof surfaceParts)[number];

/** The user's own colours for everything around the chats. Never changed in place. */
export interface SurfaceSkin {
  readonly colours: ReadonlyMap<SurfacePart, ColourCode>;
  readonly menuEdges: boolean;
  /** Those of dialogs, sheets, panels and tips too. */
  readonly popupEdges: boolean;
}

type Edges = Partial<Pick<SurfaceSkin, "menuEdges" | "popupEdges">>;

export const plainSurfaces: SurfaceSkin = { colours: new Map(), menuEdges: true, popupEdges: true };

export function sameSurfaces(a: SurfaceSkin, b: SurfaceSkin): boolean {
  return a.menuEdges === b.menuEdges && a.popupEdges === b.popupEdges && sameColours(a.colours, b.colours);
}

export function surfaceColour(skin: SurfaceSkin, part: SurfacePart): Colour | undefined {
  return colourOfCode(skin.colours.get(part));
}

export function paintsAny({ colours }: SurfaceSkin, ...parts: SurfacePart[]): boolean {
  return parts.some((part) => colours.has(part));
}

export function withSurface(skin: SurfaceSkin, part: SurfacePart, code: ColourCode | undefined): SurfaceSkin {
  return { ...skin, colours: withPartColour(skin.colours, part, code) };
}

/** Takes the colours of some parts away, as the reset of one group does. */
export function withoutSurfaces(
  skin: SurfaceSkin,
  parts: readonly SurfacePart[],
  edges: Edges = {},
): SurfaceSkin {
  const left = [...skin.colours].filter(([part]) => !parts.includes(part));
  return { ...skin, ...edges, colours: new Map(left) };
}

export function encodeSurfaceSkin({ colours, menuEdges, popupEdges }: SurfaceSkin): string {
  return JSON.stringify({
    c: Object.fromEntries(colours),
    me: menuEdges && undefined,
    pe: popupEdges && undefined,
  });
}

/** What can't be read counts as not chosen. */
export function decodeSurfaceSkin(text = ""): SurfaceSkin {
  const { c, me, pe } = readJsonObject(text) ?? {};
  return { colours: readPartColours(surfaceParts, c), menuEdges: me !== false, popupEdges: pe !== false };
}
