/*
 * Asks for permission, lets the user choose between one pin and a live share, fetches the position
 * and sends it. Every step may end the whole: a refusal, a closed sheet, a failed position, or a
 * visit that is over by then. The permission comes before the sheet, so nobody chooses a duration
 * in vain.
 */
import type { PageProps } from "#core/pages.ts";
import type { Visit } from "#features/chat/visit.ts";
import { logError } from "#platform/log-error.ts";
import { unlessOver } from "#platform/over.ts";
import { showWaiting } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { lastPress } from "#ui/over/popups/last-press.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { siteSettingsAction } from "#ui/site-settings.ts";
import { Text } from "#ui/text/text.tsx";
import styles from "./attach-location.module.css";

const refusals = {
  off: "Turn on location services to share your location",
  denied: "Location permission is needed to share your location",
};

const liveTimes = [
  ["Live · 5 minutes", 5],
  ["Live · 15 minutes", 15],
  ["Live · 30 minutes", 30],
  ["Live · 1 hour", 60],
] as const;

/** Sends where the user is, once or live. */
export async function attachLocation(here: Place, visit: Visit): Promise<void> {
  const { app, conversation, draft, list } = visit;
  const { locations } = app.cards;
  // Turns a failure into undefined after logging it and telling the user. Whoever gets undefined
  // from it therefore stays silent.
  const orTell = <T,>(work: Promise<T>) =>
    work.catch((error) => {
      logError(app.log, "location_fail", error);
      visit.snack("Could not get your location");
      return undefined;
    });

  // Read before the first wait, because the sheet is to open at the press that asked for it and
  // not at a later one.
  const asked = lastPress();
  const leave = await orTell(app.program.platform.locator.ask());
  // Three ways lead in here. An undefined answer has been reported already, "off" gets its
  // sentence, and "denied" also gets an action for the site's settings.
  if (leave !== "granted") {
    const action = leave === "denied" ? siteSettingsAction(app) : undefined;
    return leave && visit.snack(refusals[leave], { kind: "error", action });
  }
  // Each tap made while the browser was asking gets its answer now.
  if (visit.isOver || app.pages.stack.at(-1)?.View === LocationSheet) return;
  const minutes = await showVelmuraModal<object, number>(here, LocationSheet, {}, { menu: true, at: asked });
  // Compared with undefined, since 0 is a real choice: the single pin.
  if (minutes === undefined || visit.isOver) return;
  const at = await orTell(unlessOver(showWaiting(here, locations.currentPosition())));
  if (!at || visit.isOver) return;
  // A single pin takes the pending reply along; a live share is sent without it.
  if (minutes > 0) await locations.sendLiveLocation(conversation, minutes, at);
  else await draft.oneShot.spendReply((reply) => locations.sendLocation(conversation, reply, at));
  list.scrollToBottom();
}

/** Closes with the minutes of a live share, or with 0. */
function LocationSheet({ close }: PageProps<number>) {
  return (
    <div className={styles.sheet}>
      <Text as="h2">Share location</Text>
      <SheetLine icon="place" label="Current location" subtitle="One pin, sent once" onTap={() => close(0)} />
      {liveTimes.map(([label, minutes]) => (
        <SheetLine key={minutes} icon="shareLocation" label={label} onTap={() => close(minutes)} />
      ))}
    </div>
  );
}
