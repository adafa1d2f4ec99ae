import { black, mix, white } from "#ui/theme/colour.ts";
import { type AppThemeSpec, appThemes, type ThemePalette } from "#ui/theme/palettes.ts";
import { customCode } from "#ui/theme/skin-colours.ts";
import type { SurfaceSkin } from "#ui/theme/surface-skin.ts";

const [own] = appThemes;

/** What menus and popups lie on. They have no edges. */
const popupFill = { dark: mix(own.dark.page, own.dark.ink, 0.12), light: white };

/** The look of the public side, whatever the user has chosen for their chats. */
export const publicTheme: AppThemeSpec = {
  id: "zidure",
  name: "Zidure",
  light: painted({ ...own.light, page: white, surface: white, divider: 0xffc6cacd, shadow: 0x2e000000 }),
  dark: painted({ ...own.dark, page: black, surface: black, divider: 0xff2f3336, shadow: 0x80000000 }),
};

function painted(palette: ThemePalette): ThemePalette {
  const fill = customCode(popupFill[palette.brightness]);
  const surfaceSkin: SurfaceSkin = {
    colours: new Map([
      ["menuFill", fill],
      ["popupFill", fill],
    ]),
    menuEdges: false,
    popupEdges: false,
  };
  return { ...palette, surfaceSkin };
}
