import { Family } from "#core/family.ts";
import {
  type ChatSkin,
  decodeChatSkin,
  encodeChatSkin,
  isPlain,
  plainChats,
  sameChatSkin,
} from "#ui/theme/chat-skin.ts";
import { appThemes, themeOfId } from "#ui/theme/palettes.ts";
import {
  decodeSurfaceSkin,
  encodeSurfaceSkin,
  plainSurfaces,
  type SurfaceSkin,
  sameSurfaces,
} from "#ui/theme/surface-skin.ts";

/** The theme, and what the user has painted over it. */
export class Appearance extends Family {
  appTheme = appThemes[0];
  surfaceSkin = plainSurfaces;
  chatSkin = plainChats;

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.appTheme = themeOfId(await secureStore.themeId.read());
    this.surfaceSkin = decodeSurfaceSkin(await secureStore.surfaceSkin.read());
    this.chatSkin = decodeChatSkin(await secureStore.chatSkin.read());
  }

  async setTheme(id: string): Promise<void> {
    const theme = themeOfId(id);
    if (theme === this.appTheme) return;
    this.appTheme = theme;
    this.app.changed();
    this.app.log("ui", "app_theme", { id: theme.id });
    await this.app.secureStore.themeId.save(theme.id);
  }

  async setSurfaceSkin(skin: SurfaceSkin): Promise<void> {
    if (sameSurfaces(skin, this.surfaceSkin)) return;
    this.surfaceSkin = skin;
    this.app.changed();
    const isDefault = sameSurfaces(skin, plainSurfaces);
    this.app.log("ui", "surface_skin", { parts: skin.colours.size, default: isDefault });
    await this.app.secureStore.surfaceSkin.save(encodeSurfaceSkin(skin));
  }

  async setChatSkin(skin: ChatSkin): Promise<void> {
    if (sameChatSkin(skin, this.chatSkin)) return;
    this.chatSkin = skin;
    this.app.changed();
    this.app.log("ui", "chat_skin", { preset: skin.preset, default: isPlain(skin) });
    await this.app.secureStore.chatSkin.save(encodeChatSkin(skin));
  }
}
