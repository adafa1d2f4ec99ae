import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { StoredChoice } from "#core/settings/stored-choice.ts";
import { resolveMedia } from "#storage/moved-paths.ts";
import {
  type ChatSkin,
  decodeChatSkin,
  encodeChatSkin,
  isPlain,
  plainChats,
  sameChatSkin,
  withChoices,
} from "#ui/theme/chat-skin.ts";
import { type AppThemeSpec, appThemes, themeOfId } from "#ui/theme/palettes.ts";
import {
  decodeSurfaceSkin,
  encodeSurfaceSkin,
  plainSurfaces,
  type SurfaceSkin,
  sameSurfaces,
} from "#ui/theme/surface-skin.ts";

/** The names of the wallpapers' files begin so, among the profile pictures. */
const picturePrefix = "wallpaper-";

/** The theme, and what the user has painted over it. A change that can't be stored goes back, and throws. */
export class Appearance extends Family {
  #theme = new StoredChoice(this.app, appThemes[0], ({ id }) => this.app.secureStore.themeId.save(id));
  #surfaces = new StoredChoice(this.app, plainSurfaces, (skin) =>
    this.app.secureStore.surfaceSkin.save(encodeSurfaceSkin(skin)),
  );
  #chats = new StoredChoice(this.app, plainChats, (skin) =>
    this.app.secureStore.chatSkin.save(encodeChatSkin(skin)),
  );
  /** So that a new picture isn't taken for an unused one before the skin names it. */
  #pictureWork = new Serial();

  get appTheme(): AppThemeSpec {
    return this.#theme.shown;
  }

  get surfaceSkin(): SurfaceSkin {
    return this.#surfaces.shown;
  }

  get chatSkin(): ChatSkin {
    return this.#chats.shown;
  }

  /** Nothing differs from the look of a new account, but perhaps for light or dark. */
  get isDefault(): boolean {
    const { appTheme, chatSkin, surfaceSkin } = this;
    const plain = isPlain(chatSkin) && sameSurfaces(surfaceSkin, plainSurfaces);
    return appTheme === appThemes[0] && plain && !this.app.cardPrefs.hasColours;
  }

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.#theme.loaded(themeOfId(await secureStore.themeId.read()));
    this.#surfaces.loaded(decodeSurfaceSkin(await secureStore.surfaceSkin.read()));
    this.#chats.loaded(decodeChatSkin(await secureStore.chatSkin.read()));
  }

  async setTheme(id: string): Promise<void> {
    const theme = themeOfId(id);
    if (theme === this.appTheme) return;
    await this.#theme.choose(theme);
    this.app.log("ui", "app_theme", { id: theme.id });
  }

  async setSurfaceSkin(skin: SurfaceSkin): Promise<void> {
    if (sameSurfaces(skin, this.surfaceSkin)) return;
    await this.#surfaces.choose(skin);
    const isDefault = sameSurfaces(skin, plainSurfaces);
    this.app.log("ui", "surface_skin", { parts: skin.colours.size, default: isDefault });
  }

  /** A picture that the new skin no longer has goes from the disk. */
  async setChatSkin(skin: ChatSkin): Promise<void> {
    const { image } = this.#chats.stored;
    await this.#chooseChatSkin(skin);
    if (image && image !== skin.image) await this.#pictureWork.run(() => this.#removeUnusedPictures());
  }

  /** Puts a picture behind all chats. It lies sealed on the disk, and its key in the skin. */
  setChatPicture(picture: Uint8Array): Promise<void> {
    const { clock, storage } = this.app;
    return this.#pictureWork.run(async () => {
      let time = clock.now();
      const name = () => `${picturePrefix}${time}.enc`;
      while (await storage.hasSealed(storage.sealedBlobPath("profile", name()))) time++;
      try {
        const image = await storage.sealAndWrite("profile", name(), picture);
        await this.#chooseChatSkin(withChoices(this.chatSkin, { image }));
      } finally {
        await this.#removeUnusedPictures();
      }
    });
  }

  /** Light or dark stays as it is. All at once, or a window that is closed meanwhile would keep half of the old look. */
  async resetToDefault(): Promise<void> {
    await Promise.all([
      this.setTheme(appThemes[0].id),
      this.setChatSkin(plainChats),
      this.setSurfaceSkin(plainSurfaces),
      this.app.cardPrefs.resetColours(),
    ]);
  }

  async #chooseChatSkin(skin: ChatSkin): Promise<void> {
    if (sameChatSkin(skin, this.chatSkin)) return;
    await this.#chats.choose(skin);
    this.app.log("ui", "chat_skin", { preset: skin.preset, default: isPlain(skin) });
  }

  /** Goes by what is in the folder, so that it also finds what a crash has left there. */
  async #removeUnusedPictures(): Promise<void> {
    const { program, secureStore, storage } = this.app;
    // The skin on the disk is unknown then, and the next start still wants its picture.
    if (secureStore.memoryOnly) return;
    const files = await program.platform.files.list(storage.dirFor("profile")).catch(() => []);
    for (const { name } of files.filter(({ name }) => name.startsWith(picturePrefix))) {
      const path = storage.sealedBlobPath("profile", name);
      const used = [this.#chats.shown, this.#chats.stored].some(
        ({ image }) => image && resolveMedia(image.path, storage) === path,
      );
      if (!used) await storage.deleteSealed(path);
    }
  }
}
