import type { IconName } from "#ui/elements/icons/icon.tsx";
import { chromeOf, type VelmuraChrome } from "#ui/theme/chrome.ts";
import { type Colour, markContrast, textContrast } from "#ui/theme/colour.ts";
import { type ThemePalette, withSurfaces } from "#ui/theme/palettes.ts";
import { paintsAny, type SurfacePart, type SurfaceSkin, withoutSurfaces } from "#ui/theme/surface-skin.ts";
import { poorContrast } from "../colours/readability.ts";

export type SurfaceGroupName = "menus" | "popups" | "settings" | "notices" | "search";

/** The surfaces that are edited on one screen. */
export interface SurfaceGroup {
  readonly name: SurfaceGroupName;
  readonly icon: IconName;
  readonly title: string;
  readonly subtitle: string;
  readonly parts: readonly SurfaceRow[];
  /** The flag that turns their border off, where there is one. */
  readonly edges?: "menuEdges" | "popupEdges";
}

/** A colour as it is drawn, under its name among those of the palette and the chrome. */
type Drawn = {
  [Name in keyof Look]: Look[Name] extends Colour ? Name : never;
}[keyof Look];
type Look = Required<ThemePalette> & VelmuraChrome;

export interface SurfaceRow {
  readonly part: SurfacePart;
  readonly label: string;
  readonly icon: IconName;
  /** What it is drawn in while the user has chosen nothing for it. */
  readonly usual: Drawn;
  /** What it has to stand out from, and by how much. A background has none. */
  readonly ground?: readonly [colour: Drawn, least: number];
  readonly hint?: string;
}

const fill = (part: SurfacePart, label: string, usual: Drawn): SurfaceRow => ({
  part,
  label,
  usual,
  icon: "formatColorFill",
});

/** A text that follows its fill until the user chooses it. */
const ink = (
  part: SurfacePart,
  label: string,
  usual: Drawn,
  on: Drawn,
  least = textContrast,
): SurfaceRow => ({
  part,
  label,
  usual,
  icon: "formatColorText",
  ground: [on, least],
  hint: "Automatic · always readable",
});

const onPage = (
  part: SurfacePart,
  label: string,
  usual: Drawn,
  icon: IconName,
  least = markContrast,
): SurfaceRow => ({
  part,
  label,
  usual,
  icon,
  ground: ["page", least],
});

export const surfaceGroups: readonly SurfaceGroup[] = [
  {
    name: "menus",
    icon: "arrowDropDownCircle",
    title: "Menu drop-downs",
    subtitle: "Background, text and border",
    edges: "menuEdges",
    parts: [
      fill("menuFill", "Background", "menuFill"),
      ink("menuText", "Text", "menuInk", "menuFill"),
      onPage("menuEdge", "Border", "menuEdgeColor", "borderColor"),
    ],
  },
  {
    name: "popups",
    icon: "webAsset",
    title: "Pop-up screens",
    subtitle: "Background, border on or off, heading and text",
    edges: "popupEdges",
    parts: [
      fill("popupFill", "Background", "fill"),
      onPage("popupEdge", "Border", "popupEdgeColor", "borderColor"),
      { ...ink("popupTitle", "Heading", "popupTitle", "fill"), icon: "title" },
      { ...ink("popupText", "Sub-text", "popupText", "fill"), icon: "notes" },
    ],
  },
  {
    name: "settings",
    icon: "settings",
    title: "Settings",
    subtitle: "Icons, arrows, headings and their lines",
    parts: [
      onPage("settingsIcon", "Icons", "accent", "star"),
      onPage("settingsArrow", "Right arrow", "muted", "chevronRight"),
      onPage("settingsTitle", "Item heading", "ink", "title", textContrast),
      onPage("settingsText", "Sub-text", "muted", "notes", textContrast),
    ],
  },
  {
    name: "notices",
    icon: "notificationsActive",
    title: "On-screen messages",
    subtitle: "Success, information and error messages",
    parts: [
      { ...fill("successFill", "Success background", "successFill"), icon: "checkCircle" },
      ink("successText", "Success text", "successText", "successFill"),
      { ...fill("infoFill", "Information & warning background", "infoFill"), icon: "info" },
      ink("infoText", "Information & warning text", "infoText", "infoFill"),
      { ...fill("errorFill", "Error background", "errorFill"), icon: "error" },
      ink("errorText", "Error text", "errorText", "errorFill"),
    ],
  },
  {
    name: "search",
    icon: "manageSearch",
    title: "Search bar",
    subtitle: "Background, placeholder text and border",
    parts: [
      fill("searchFill", "Background", "searchFill"),
      ink("searchHint", "Placeholder text", "searchHint", "searchFill", markContrast),
      onPage("searchEdge", "Border", "searchEdge", "borderColor"),
    ],
  },
];

const partsOf = (group: SurfaceGroup) => group.parts.map(({ part }) => part);

export function isPainted(skin: SurfaceSkin, group: SurfaceGroup): boolean {
  return paintsAny(skin, ...partsOf(group)) || (group.edges !== undefined && !skin[group.edges]);
}

/** The other groups stay as they are. */
export function withoutGroup(skin: SurfaceSkin, group: SurfaceGroup): SurfaceSkin {
  return withoutSurfaces(skin, partsOf(group), group.edges && { [group.edges]: true });
}

/** What a row shows: the colour that it would have without the user's choice, and whether that choice is hard to read. */
export function lookOfRow(palette: ThemePalette, skin: SurfaceSkin, { part, usual, ground }: SurfaceRow) {
  const unchosen = withSurfaces(palette, withoutSurfaces(skin, [part]));
  const look: Look = { divider: unchosen.border, ...unchosen, ...chromeOf(unchosen) };
  const code = skin.colours.get(part);
  return { code, themeColour: look[usual], poor: ground && poorContrast(code, look[ground[0]], ground[1]) };
}
