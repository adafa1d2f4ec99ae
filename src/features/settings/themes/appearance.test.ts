/*
 * Checks that the look survives a restart, that a refused change leaves no trace, and that
 * wallpaper files come and go with the chat skin that names them. The phones have a disk that can
 * be filled, and a restart makes them read everything back, which tells what was stored from what
 * was merely shown. The last test opens a real window, to see the colours arrive in the document.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { type Phone, phones } from "#test/phone.ts";
import { openWindow } from "#test/window.ts";
import { plainChats, withChoices, withShadow } from "#ui/theme/chat-skin.ts";
import { plainSurfaces, withSurface } from "#ui/theme/surface-skin.ts";

test("the look is kept, and a theme that is gone gives way to Velmura's own", async () => {
  const [phone] = await phones(1);
  const { appearance } = phone.app;
  await appearance.setTheme("ocean");
  await appearance.setSurfaceSkin(withSurface(plainSurfaces, "menuFill", 3));
  await appearance.setChatSkin(withShadow(appearance.chatSkin, "sent", false));
  // Reads through phone.app each time, because the appearance taken before the restart belongs to
  // the old app.
  const look = () => {
    const { appTheme, chatSkin, surfaceSkin } = phone.app.appearance;
    return [appTheme.id, surfaceSkin.colours.get("menuFill"), chatSkin.sentShadow];
  };
  await phone.restart();
  expect(look()).toEqual(["ocean", 3, false]);
  // An id that no theme has is no error: it falls back to the first theme.
  await phone.app.appearance.setTheme("tartan");
  expect(look()[0]).toBe("velmura");
});

test("with a full disk every change goes back to what is stored, also two at a time", async () => {
  const [phone] = await phones(1);
  const { appearance, cardPrefs } = phone.app;
  await appearance.setTheme("ocean");
  phone.disk.fill();
  // Started together and not awaited, so the second theme is chosen while the first is still being
  // stored.
  const changes = [
    appearance.setTheme("rose"),
    appearance.setTheme("mono"),
    appearance.setSurfaceSkin({ ...plainSurfaces, menuEdges: false }),
    appearance.setChatSkin(withChoices(plainChats, { sent: 3 })),
    cardPrefs.setColour("voice", 3),
  ];
  // A choice is shown at once, before the disk has refused it.
  expect(appearance.appTheme.id).toBe("mono");
  const outcomes = await Promise.all(changes.map((change) => change.catch(({ code }) => code)));
  expect(outcomes).toEqual(changes.map(() => "full"));
  const look = () => {
    const { appTheme, surfaceSkin, chatSkin } = phone.app.appearance;
    return [appTheme.id, surfaceSkin.menuEdges, chatSkin.sent, phone.app.cardPrefs.hasColours];
  };
  // Back to "ocean", the last theme that was stored. Going back one step from "mono" would wrongly
  // give "rose", which was refused too.
  expect(look()).toEqual(["ocean", true, undefined, false]);

  // The next write must not take along what was refused.
  phone.disk.free();
  // An unrelated setting, written once there is room, and followed by a restart that shows what
  // really reached the disk.
  await phone.app.settings.set("calmMode", true);
  await phone.restart();
  expect(look()).toEqual(["ocean", true, undefined, false]);
});

/**
 * Readable words, so that a search of the raw file can tell whether it was sealed.
 */
const photo = (what: string) => new TextEncoder().encode(`a photo of ${what}`);
const profileFiles = ({ app }: Phone) => readdir(app.storage.dirFor("profile"));

/**
 * Goes by the path and key in the skin, so it also proves that the two still fit the file.
 */
async function wallpaperOf({ app }: Phone): Promise<string> {
  const { path = "", key } = app.appearance.chatSkin.image ?? {};
  return new TextDecoder().decode(await app.storage.readSealed(path, key));
}

test("a picture lies sealed, and none but the one in use stays on the disk", async () => {
  const [phone] = await phones(1);
  const { appearance, storage } = phone.app;
  // Named like a wallpaper but in no skin, so the next tidying must take it. The avatar beside it
  // lacks that prefix and must stay.
  await writeFile(`${storage.dirFor("profile")}/wallpaper-1.enc`, "left by a crash");
  await storage.sealAndWrite("profile", "avatar.enc", photo("a face"));
  await appearance.setChatSkin(withChoices(plainChats, { wallpaper: "dots" }));
  // The clock stands still, so both come in the same millisecond.
  await Promise.all([
    appearance.setChatPicture(photo("the sea")),
    appearance.setChatPicture(photo("a hill")),
  ]);
  // Changes the shadow alone. The skin keeps its image, so the picture must outlast this.
  await appearance.setChatSkin(withShadow(appearance.chatSkin, "sent", true));
  await phone.restart();

  const { image, wallpaper } = phone.app.appearance.chatSkin;
  // The pictures are handled one after the other, so the later one wins, and the "dots" chosen
  // before stay in the skin beside it.
  expect([await wallpaperOf(phone), wallpaper]).toEqual(["a photo of a hill", "dots"]);
  expect(await profileFiles(phone)).toEqual(["avatar.enc", image?.path.split("/").at(-1)]);
  // Latin-1 turns each byte into one character, so plain text would be found even among sealed
  // bytes.
  expect(await readFile(image?.path ?? "", "latin1")).not.toContain("a photo");

  await phone.app.appearance.setChatSkin(plainChats);
  expect(await profileFiles(phone)).toEqual(["avatar.enc"]);
});

test("a picture stays when what was to replace it can't be stored", async () => {
  const [phone] = await phones(1);
  const { appearance } = phone.app;
  await appearance.setChatPicture(photo("the sea"));
  // As it is stored after a move of the data folder.
  const { key = "", path = "" } = appearance.chatSkin.image ?? {};
  // Replaces all that comes before the last "/velmura", so "/data/velmura/profile/x.enc" would
  // become "/elsewhere/velmura/profile/x.enc". The file itself doesn't move, and must still be
  // recognised as the one in use.
  const image = { key, path: path.replace(/^.*(?=\/velmura)/, "/elsewhere") };
  await appearance.setChatSkin(withChoices(appearance.chatSkin, { image }));
  phone.disk.fill();
  await expect(appearance.setChatPicture(photo("a hill"))).rejects.toMatchObject({ code: "full" });
  // The reset also drops the picture from the skin, and may delete the file only after the plain
  // skin has been stored.
  await expect(appearance.resetToDefault()).rejects.toMatchObject({ code: "full" });
  phone.disk.free();
  await phone.restart();
  expect(await wallpaperOf(phone)).toBe("a photo of the sea");
  // One file: the old picture is kept, and the refused one has left nothing behind.
  expect(await profileFiles(phone)).toHaveLength(1);
});

test("the reset takes every colour and the picture, and leaves the other choices", async () => {
  const [phone] = await phones(1);
  const { appearance, cardPrefs, settings } = phone.app;
  await settings.set("themeMode", "dark");
  await cardPrefs.setShows("share", false);
  const changes = [
    () => appearance.setTheme("ocean"),
    () => appearance.setChatPicture(photo("the sea")),
    () => appearance.setSurfaceSkin({ ...plainSurfaces, popupEdges: false }),
    () => cardPrefs.setColour("links", 3),
  ];
  // One change at a time, each followed by a reset, so that isDefault has to notice every one of
  // them alone.
  for (const change of changes) {
    await change();
    expect(appearance.isDefault).toBe(false);
    const reset = appearance.resetToDefault();
    // Looked at before the reset is awaited: all its parts must have begun in the same turn.
    expect(appearance.isDefault, "a window that closes now would keep half of it").toBe(true);
    await reset;
  }
  expect([settings.themeMode, cardPrefs.shows("share"), await profileFiles(phone)]).toEqual([
    "dark",
    false,
    [],
  ]);
});

test("the window shows itself as the user wants it, also after a reload", { timeout: 120_000 }, async () => {
  const { page } = await openWindow();
  // The stored look is loaded during the start, so a theme set earlier could be overwritten.
  await page.waitForFunction(() => window.velmura?.app.start.bootstrapped);
  await page.evaluate(async () => {
    const { appearance, settings } = window.velmura?.app ?? {};
    await appearance?.setTheme("ocean");
    await settings?.set("themeMode", "dark");
  });
  const seen = () =>
    page.evaluate(() => {
      const { style } = document.documentElement;
      return [style.colorScheme, style.getPropertyValue("--brand")];
    });
  await expect.poll(seen, { timeout: 20_000 }).toEqual(["dark", "#2f6fa3"]);
  await page.reload();
  // Resolves with the first scheme that isn't empty, so a short light phase before the dark one
  // would be caught here.
  const first = await page.waitForFunction(() => document.documentElement.style.colorScheme);
  expect(await first.jsonValue(), "a light start would dazzle").toBe("dark");
  await expect.poll(seen, { timeout: 20_000 }).toEqual(["dark", "#2f6fa3"]);
});
