/*
 * Sets what gsettings prints and checks that the state, and the page that opens, follow from it.
 */
import { expect, test } from "vitest";
import { homeWith } from "#test/home-with.ts";
import { linux } from "../systems/linux.ts";
import { NodeDoNotDisturb } from "./do-not-disturb.ts";

test("GNOME's user wants quiet while it shows no banners, and is led to its page of settings", async () => {
  const { answer, commands, desktop } = await homeWith(linux, ["gsettings", "gnome-control-center"]);
  const doNotDisturb = new NodeDoNotDisturb(desktop.machine);
  // No "true" or "false" has been printed so far, so the state is unknown, which differs from off.
  expect(await doNotDisturb.read()).toBeUndefined();
  // Machine.run strips the final newline, so the exact comparison still matches.
  await answer("gsettings", "true\n");
  expect(await doNotDisturb.read()).toEqual({ on: false, hasSettings: true });
  await answer("gsettings", "false\n");
  expect(await doNotDisturb.read()).toEqual({ on: true, hasSettings: true });
  expect(await doNotDisturb.openSettings()).toBe(true);
  expect(await commands()).toContainEqual(["gnome-control-center", "notifications"]);
});
