/*
 * Flips two switches through onMenu and compares the stored state with the notice.
 */
import { expect, test } from "vitest";
import { friends } from "#test/friends.ts";
import { Place } from "#ui/over/place.ts";
import { Visit } from "../visit.ts";
import { onMenu } from "./on-menu.ts";

test("a switch of the chat flips, and its notice says how it stands now", async () => {
  const { a, atA } = await friends();
  const { app } = a;
  const peer = atA.contact.accountId ?? "";
  // The first is negated: Delete & Edit is on when no originals are kept.
  const switches = [
    ["delete_edit", () => !app.originals.keepsOriginalsFrom(peer), "Delete & Edit on", "Delete & Edit off"],
    ["gallery", () => app.chatSettings.savesToGallery(peer), "On for this chat", "Off for this chat"],
  ] as const;
  // The list runs twice, so each switch is turned both ways, whatever its state at the start.
  for (const [value, isOn, on, off] of [...switches, ...switches]) {
    const wasOn = isOn();
    await onMenu(new Place(app), new Visit(app, atA), value);
    expect([isOn(), app.snacks.shown?.message]).toEqual([!wasOn, expect.stringContaining(wasOn ? off : on)]);
  }
});
