import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";
import { openWindow } from "#test/window.ts";
import { withShadow } from "#ui/theme/chat-skin.ts";
import { plainSurfaces, withSurface } from "#ui/theme/surface-skin.ts";

test("the look is kept, and a theme that is gone gives way to Velmura's own", async () => {
  const [phone] = await phones(1);
  const { appearance } = phone.app;
  await appearance.setTheme("ocean");
  await appearance.setSurfaceSkin(withSurface(plainSurfaces, "menuFill", 3));
  await appearance.setChatSkin(withShadow(appearance.chatSkin, "sent", false));
  const look = () => {
    const { appTheme, chatSkin, surfaceSkin } = phone.app.appearance;
    return [appTheme.id, surfaceSkin.colours.get("menuFill"), chatSkin.sentShadow];
  };
  await phone.restart();
  expect(look()).toEqual(["ocean", 3, false]);
  await phone.app.appearance.setTheme("tartan");
  expect(look()[0]).toBe("velmura");
});

test("the window shows itself as the user wants it, also after a reload", { timeout: 120_000 }, async () => {
  const { page } = await openWindow();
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
  await expect.poll(seen, { timeout: 20_000 }).toEqual(["dark", "#2f6fa3"]);
});
