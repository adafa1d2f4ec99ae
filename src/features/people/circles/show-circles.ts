/*
 * Opens the list of circles and the picker for one chat, and carries out what was picked there.
 * The picker only reports a choice; the assignment, the way to the list and the notice at the end
 * happen here.
 */
import type { AppState } from "#core/hall.ts";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import type { Words } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { type CirclePick, CirclePicker } from "./circle-picker.tsx";

/**
 * The dynamic import keeps the list's code out of this module, which menus also need for
 * circleChoice.
 */
const CirclesScreen = lazyView(() => import("./circles-screen.tsx"), "CirclesScreen");

export function showCircles({ app, layer }: Place): void {
  app.pages.open(CirclesScreen, {}, { layer });
}

/** Lets the user put a chat into a circle, or take it out. */
export async function showCirclePicker(here: Place, conversation: Conversation): Promise<void> {
  const { circles, contacts } = here.app;
  const pick = await showVelmuraSheet<{ conversation: Conversation }, CirclePick>(
    here,
    CirclePicker,
    { conversation },
    { title: "Add to circle" },
  );
  // Undefined means that the sheet was closed without a choice, which is different from "none",
  // the wish to leave the circle.
  if (pick === undefined) return;
  if (pick === "manage") return showCircles(here);
  if (pick === "none") return circles.assignCircle(conversation, undefined);
  await circles.assignCircle(conversation, pick.id);
  // assignCircle silently does nothing if the chat or the circle was deleted meanwhile. Reading
  // the circle back keeps the notice from claiming a success that didn't happen.
  if (here.gone || circles.circleForContact(conversation.contact.id)?.id !== pick.id) return;
  const chatName = shownName(contacts.contactDisplay(conversation.contact));
  showVelmuraSnack(here, ["{0} is in {1}", chatName, pick.name], { kind: "success" });
}

/** The line of a menu that leads to the picker, where the chat may join a circle. */
export function circleChoice({ circles }: AppState, conversation: Conversation) {
  const circle = circles.circleForContact(conversation.contact.id);
  // A leftover entry for a deleted circle yields no circle here, so the line reads "Add to
  // circle".
  const label: Words = circle ? ["Circle: {0}", circle.name] : "Add to circle";
  return (
    circles.circleEligible(conversation) && ({ value: "circle", icon: "workspacesOutlined", label } as const)
  );
}
