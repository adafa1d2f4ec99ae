import {
  type Colour,
  contrast,
  inkOn,
  markContrast,
  mix,
  readable,
  textContrast,
  withAlpha,
} from "./colour.ts";
import type { ThemePalette } from "./palettes.ts";
import { paintsAny, type SurfacePart, surfaceColour } from "./surface-skin.ts";

/** The colours of menus, popups, notices and search fields: the user's own, or the palette's. */
export interface VelmuraChrome {
  /** Dialogs, sheets, panels and tips. */
  readonly fill: Colour;
  readonly popupTitle: Colour;
  readonly popupText: Colour;
  readonly popupEdgeColor: Colour;
  /** The line around dialogs, sheets, panels and tips, which the user may turn off. */
  readonly popupSide: Colour;
  readonly menuFill: Colour;
  readonly menuInk: Colour;
  readonly menuInk2: Colour;
  readonly menuEdgeColor: Colour;
  readonly menuSide: Colour;
  /** Below menus, tips and notices. */
  readonly shadow: Colour;
  readonly successFill: Colour;
  readonly successText: Colour;
  readonly infoFill: Colour;
  readonly infoText: Colour;
  readonly errorFill: Colour;
  readonly errorText: Colour;
  readonly searchFill: Colour;
  readonly searchInk: Colour;
  readonly searchHint: Colour;
  readonly searchEdge: Colour;
  readonly edgeColor: Colour;
  readonly inputEdgeColor: Colour;
  readonly tabBarLine: Colour;
  /** Only where the user has chosen them. */
  readonly settingsIcon: Colour | undefined;
  readonly settingsArrow: Colour | undefined;
  readonly settingsTitle: Colour | undefined;
  readonly settingsText: Colour | undefined;
}

const none: Colour = 0x00000000;

export function chromeOf(palette: ThemePalette): VelmuraChrome {
  const { page, surface, ink, ink2, muted, brand, accent, surfaceSkin } = palette;
  const light = palette.brightness === "light";
  const chosen = (part: SurfacePart) => surfaceColour(surfaceSkin, part);
  /** The palette's ink may not be seen on a fill of the user's own. */
  const onChosen = (part: SurfacePart) => {
    const fill = chosen(part);
    return fill === undefined ? undefined : inkOn(fill);
  };

  const fill = chosen("popupFill") ?? page;
  const popupTitle = chosen("popupTitle") ?? onChosen("popupFill") ?? ink;
  const menuInk = chosen("menuText") ?? onChosen("menuFill") ?? ink;
  const menuSkinned = paintsAny(surfaceSkin, "menuFill", "menuText");
  const searchInk = onChosen("searchFill");
  const edgeColor = readable(brand, page, accent, markContrast);
  const inputEdgeColor = light ? edgeColor : firstVisible(page, brand);
  const popupEdgeColor = chosen("popupEdge") ?? edgeColor;
  const menuEdgeColor = chosen("menuEdge") ?? edgeColor;
  return {
    fill,
    popupTitle,
    popupText: chosen("popupText") ?? onChosen("popupFill") ?? ink2,
    popupEdgeColor,
    popupSide: surfaceSkin.popupEdges ? popupEdgeColor : none,
    menuFill: chosen("menuFill") ?? page,
    menuInk,
    menuInk2: menuSkinned ? withAlpha(menuInk, 0.78) : ink2,
    menuEdgeColor,
    menuSide: surfaceSkin.menuEdges ? menuEdgeColor : none,
    shadow: palette.shadow ?? none,
    successFill: chosen("successFill") ?? fill,
    successText: chosen("successText") ?? onChosen("successFill") ?? popupTitle,
    infoFill: chosen("infoFill") ?? fill,
    infoText: chosen("infoText") ?? onChosen("infoFill") ?? popupTitle,
    errorFill: chosen("errorFill") ?? fill,
    errorText: chosen("errorText") ?? onChosen("errorFill") ?? popupTitle,
    searchFill: chosen("searchFill") ?? withAlpha(surface, 0.86),
    searchInk: searchInk ?? ink,
    searchHint: chosen("searchHint") ?? (searchInk === undefined ? muted : withAlpha(searchInk, 0.62)),
    searchEdge: chosen("searchEdge") ?? inputEdgeColor,
    edgeColor,
    inputEdgeColor,
    tabBarLine: mix(surface, ink, light ? 0.08 : 0.1),
    settingsIcon: chosen("settingsIcon"),
    settingsArrow: chosen("settingsArrow"),
    settingsTitle: chosen("settingsTitle"),
    settingsText: chosen("settingsText"),
  };
}

/** A warning colour that can be read on this fill. */
export function dangerOn(fill: Colour, danger: Colour): Colour {
  if (contrast(danger, fill) >= textContrast) return danger;
  const light = 0xffffb4ab;
  const dark = 0xff93000a;
  const better = contrast(light, fill) >= contrast(dark, fill) ? light : dark;
  return readable(better, fill, inkOn(fill), textContrast);
}

/** The quietest mix of the brand into a dark page that still shows where a field ends. */
function firstVisible(page: Colour, brand: Colour): Colour {
  for (let percent = 45; percent <= 100; percent++) {
    const edge = mix(page, brand, percent / 100);
    if (contrast(edge, page) >= markContrast) return edge;
  }
  return brand;
}
