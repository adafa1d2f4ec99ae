/*
 * Offers shared items in one sheet at a time and acts on the answer. followShareIn looks at once
 * and on each change that the app announces; look starts runShareIn when items are ready and no
 * run is going on, and looks again after it. The answer is either the chats to send to or a word
 * that says what becomes of the offer.
 */
import type { Page } from "#core/pages.ts";
import { showAddContactSheet } from "#features/people/invites/show-add-contact.ts";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";
import { attempt } from "#ui/attempt.ts";
import { verbatim } from "#ui/language/lang.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { thinkTwiceMedia } from "#ui/over/dialogs/think-twice.ts";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { tellFailure } from "../tell-failure.ts";
import type { ShareInAnswer } from "./share-in-sheet.tsx";
import { outcomeText } from "./share-in-texts.ts";

const ShareInSheet = lazyView(() => import("./share-in-sheet.tsx"), "ShareInSheet");

/** Raises the sheet whenever shared items may be offered. Returns a function that stops it. */
export function followShareIn(here: Place): () => void {
  const { app } = here;
  const { shareIn } = app.sharing;
  let lastBlock: string | undefined;
  let busy = false;
  let stopped = false;

  function look(): void {
    // A reason is logged once while it lasts, not on each change. When it clears, lastBlock does
    // too, so its return is logged again.
    const block = shareIn.shareInBlockedBy;
    if (block !== lastBlock && block) app.log("share_in", "waiting", { why: block });
    lastBlock = block;
    if (busy || stopped || !shareIn.shareInReady) return;
    busy = true;
    // Deferred, so that whoever announced the change finishes first: it may be about to close every page.
    queueMicrotask(async () => {
      // Both conditions are tested again, as they may have changed before the microtask ran.
      const went = await attempt(here, () => !stopped && shareIn.shareInReady && runShareIn(here));
      if (!went) shareIn.setAside(shareIn.offered);
      busy = false;
      // Catches up on changes that came while busy held look back.
      look();
    });
  }

  look();
  const end = app.listen(look);
  return () => {
    stopped = true;
    end();
  };
}

async function runShareIn(here: Place): Promise<void> {
  const { log, pages, sharing } = here.app;
  const count = sharing.shareIn.offered.length;
  log("share_in", "sheet", { n: count });
  const asked = showVelmuraModal<object, ShareInAnswer>(here, ShareInSheet, {});
  const sheet = pages.stack.find(({ View }) => View === ShareInSheet);
  const end = here.app.listen(() => sheet && takeDownIfCovered(here, sheet, count));
  const answer = await asked.finally(end);
  if (Array.isArray(answer)) return send(here, answer);
  // After "raise" the offer stays open, so that the next look can raise a sheet for old and new
  // items together.
  if (answer === "addContact") await showAddContactSheet(here);
  else if (answer !== "raise") await sharing.shareIn.closeShareIn();
}

/** When more has come while a page lies above it. The new items raise it again, on top. */
function takeDownIfCovered({ app, layer }: Place, sheet: Page, offered: number): void {
  const pages = app.pages.stack.filter((page) => page.layer === layer);
  // Takes the sheet down only if it is still open, has a page above it in its own layer, and more
  // is offered than when it was raised, such as 3 after 2.
  if (!pages.includes(sheet) || pages.at(-1) === sheet || app.sharing.shareIn.offered.length <= offered)
    return;
  app.log("share_in", "sheet_raised");
  sheet.close("raise" satisfies ShareInAnswer);
}

async function send(here: Place, targets: readonly Conversation[]): Promise<void> {
  const { contacts, home, navigation, program, sharing } = here.app;
  // A large file takes a while, in which the user may write to somebody else.
  const isAwaited = home.watchUser();
  // Counted before sending, because ShareInDelivery removes settled items while it works.
  const total = sharing.shareIn.offered.length;
  const names = targets.map(({ contact }) => shownName(contacts.contactDisplay(contact)));
  const outcome = await sharing.shareIn.sendShareInTo(targets, { onNudge: () => thinkTwiceMedia(here) });
  const [first, second] = targets;
  // With several chats there is no single one to open.
  if (first && !second && outcome.sent > 0 && !here.gone && isAwaited())
    navigation.openChatAt(first.contact.id);
  const text = outcomeText(outcome, names, total, program.lang);
  // Nothing sent is told as a failure even when failed is 0, as when the user took everything
  // back.
  if (outcome.failed > 0 || outcome.sent === 0) tellFailure(here, text);
  else tellOutcome(here, undefined, verbatim(text));
}
