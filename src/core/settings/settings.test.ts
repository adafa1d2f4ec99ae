/*
 * Runs the settings against a phone's store: a choice must survive a restart and win over a load
 * still under way, and one that can't be written must give way to the stored value.
 */
import { expect, test } from "vitest";
import { phones } from "#test/phone.ts";

test("settings are kept, and one that can't be kept stays as it was", async () => {
  const [phone] = await phones(1);
  const { settings } = phone.app;
  expect([settings.showMessagePreviews, settings.doubleTapAction, settings.lowPower]).toEqual([
    true,
    "forward",
    false,
  ]);
  await settings.set("showMessagePreviews", false);
  await settings.set("quickActions", new Set(["react"]));
  expect(phone.log.join("\n")).toContain('quick_actions_set  {"v":"react"}');

  // A choice that is made while the stored ones are read.
  await phone.app.secureStore.confirmDeletes.save(false);
  const loading = settings.load();
  // Whatever the default is, one of these two calls gets past the early return of `set` for an
  // equal value and marks the choice as made, so `loaded` ignores a `false` that is read later.
  await settings.set("confirmDeletes", false);
  await settings.set("confirmDeletes", true);
  await loading;
  expect(settings.confirmDeletes).toBe(true);

  await phone.restart();
  const again = phone.app.settings;
  expect([again.showMessagePreviews, again.quickActions]).toEqual([false, new Set(["react"])]);
  phone.app.secureStore.close();
  await expect(again.set("calmMode", true)).rejects.toMatchObject({ code: "gone" });
  expect(again.calmMode).toBe(false);
});

test("two changes in a row that a full disk refuses go back to what is stored", async () => {
  const [phone] = await phones(1);
  const { settings } = phone.app;
  await phone.disk.fill();
  // The failing "copy" finds "off" shown and leaves it; the failing "off" goes back to the stored
  // "forward", not to "copy", which never reached the disk.
  await Promise.allSettled([settings.set("doubleTapAction", "copy"), settings.set("doubleTapAction", "off")]);
  expect(settings.doubleTapAction).toBe("forward");
});
