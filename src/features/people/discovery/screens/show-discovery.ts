/*
 * Opens the screens for finding people, being found and verifying a number, prompts the home for
 * two of these matters, and describes their rows in the settings. Whoever wants to find people
 * passes the question of being findable first if that is off. The prompts and the rows use the
 * same openers, so a page behaves alike wherever it was opened from.
 */
import { useEffect } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openSettingsPage, showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { SettingsRow } from "#ui/settings/frame/rows.ts";
import { useWideWindow } from "#ui/two-pane.tsx";
import { outdatedBook } from "../book/address-book.ts";

/**
 * Each view is imported on its own, apart from this module. The text beside the import has to
 * match the name that the module exports.
 */
const DiscoveryScreen = lazyView(() => import("./discovery-screen.tsx"), "DiscoveryScreen");
const FindPeopleScreen = lazyView(() => import("./find-people-screen.tsx"), "FindPeopleScreen");
const AddressBookSheet = lazyView(() => import("./address-book-sheet.tsx"), "AddressBookSheet");
const NumberVerifyScreen = lazyView(() => import("./number-verify-screen.tsx"), "NumberVerifyScreen");

/**
 * Shared by the settings row and the sheet it opens, so that both carry the same title.
 */
const linkTitle = "Show Velmura in my contacts";

/** True unless the user went back. */
function showDiscoveryScreen(here: Place, { firstRun = false } = {}): Promise<true | undefined> {
  return openSettingsPage<{ firstRun: boolean }, true>(here, DiscoveryScreen, { firstRun });
}

/** Somebody who isn't findable is first asked whether they want to be. */
export async function openFindPeople(here: Place): Promise<void> {
  // Going back from the question gives undefined, and then the list isn't opened either. Somebody
  // already findable goes straight to the list.
  if (!here.app.discovery.findable.discoveryOn && !(await showDiscoveryScreen(here))) return;
  // The list gets the opener as a handler, bound to the place that it was itself opened from.
  await openSettingsPage(here, FindPeopleScreen, { changeNumber: () => showDiscoveryScreen(here) });
}

export function showNumberVerify(here: Place): Promise<void> {
  return openSettingsPage(here, NumberVerifyScreen, {});
}

function showAddressBookSheet(here: Place): Promise<void> {
  return showVelmuraSheet(here, AddressBookSheet, {}, { title: linkTitle });
}

/** For the home: asks once after the tour whether the user wants to be found, and once offers the link to the address book. */
export function useDiscoveryPrompts(): void {
  const here = usePlace();
  const wide = useWideWindow();
  // Boils the app's state down to one word, so the effect below runs when the answer changes and
  // not at every change in the app. In a narrow window an open pane also holds the prompts back;
  // in a wide one it doesn't.
  const due = useApp(({ calls, discovery, home, pages, program, quiet }) => {
    const isCalm = program.build.prompts && !quiet.decoyActive && calls.ringQuestion.quietForPrompt;
    // One at a time, and none over what the user has opened.
    if (!isCalm || pages.stack.length > 0 || (!wide && home.pane)) return undefined;
    // Being found goes first: if both are due, the offer waits until this no longer is.
    if (discovery.findable.discoveryDue) return "discovery";
    return discovery.links.abOfferDue ? "offer" : undefined;
  });
  useEffect(() => {
    if (due === "discovery") attempt(here, () => showDiscoveryScreen(here, { firstRun: true }));
    if (due === "offer") attempt(here, () => offerLink(here));
  }, [due, here]);
}

/**
 * The offer has to be taken before the sheet is shown, and is settled only after the sheet's
 * promise has resolved.
 */
async function offerLink(here: Place): Promise<void> {
  const { links } = here.app.discovery;
  // The place is checked after the wait, since it may have gone in the meantime.
  if (!(await links.takeAddressBookOffer()) || here.gone) return;
  await showAddressBookSheet(here);
  await links.settleAddressBookOffer();
}

/** For the page Privacy. */
export const discoveryRows: SettingsRow[] = [
  {
    icon: "contactsOutlined",
    title: "People who have my number can find me",
    // All numbers are joined into the one slot, so two of them read as "the first and the second".
    subtitle: ({ discovery: { findable } }) =>
      findable.discoveryOn
        ? [
            "On · {0} — we hold a blinded fingerprint, never the number",
            findable.discoveryOwnNumbers.join(" and "),
          ]
        : "Off — nobody can find you by number; you can still find others",
    run: (here) => showDiscoveryScreen(here),
  },
  {
    icon: "contactPhone",
    title: linkTitle,
    // Three wordings: off, links kept in an address book, and links kept in a file, which is then
    // named. Only a count of 1 takes the singular, so 0 and 3 share the plural: "On · 3 :Handles
    // linked". The order of the slots differs between the two, because the singular has no slot
    // for the count.
    subtitle({ discovery: { links }, program }) {
      const count = links.addressBookLinked;
      const { word } = program.platform.device;
      if (!links.isOn) return "Off — Message and Call rows for your :Handles on their contact cards";
      if (links.hasBook)
        return count === 1
          ? ["On · 1 :Handle linked — the links stay on this {0}", [word]]
          : ["On · {0} :Handles linked — the links stay on this {1}", count, [word]];
      return count === 1
        ? ["On · 1 :Handle linked — the links stay on this {0}, in {1}", [word], links.file]
        : ["On · {0} :Handles linked — the links stay on this {1}, in {2}", count, [word], links.file];
    },
    // An outdated book matters to this row only while the links are on.
    note: ({ discovery: { book, links } }) => (links.isOn && book.isOutdated ? outdatedBook : undefined),
    isOn: ({ discovery }) => discovery.links.isOn,
    // Neither direction switches anything by the tap alone: on opens the sheet, off asks first.
    // The switch shows what `links` reports.
    turn: (here, on) => (on ? showAddressBookSheet(here) : turnLinkOff(here)),
  },
];

/**
 * What removal means depends on where the cards are: in the address book they are taken out, while
 * copies imported from a file are beyond reach, and the question says so.
 */
async function turnLinkOff(here: Place): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "contactsOutlined",
    title: "Remove Velmura from your contacts?",
    body: here.app.discovery.links.hasBook
      ? "Every Velmura card leaves your address book and the links kept for them are forgotten. Your chats and :Handles stay exactly as they are."
      : "The file of contact cards is deleted and the links Velmura kept for it are forgotten. Cards that you have imported elsewhere stay there. Your chats and :Handles stay exactly as they are.",
    confirmLabel: "Remove",
    danger: true,
  });
  if (!sure) return;
  // A problem comes back as words to show; nothing means that the links are off.
  const problem = await here.app.discovery.links.setAddressBookOn(false);
  if (problem) showVelmuraSnack(here, problem, { kind: "error" });
  else showVelmuraSnack(here, "Velmura is no longer in your contacts", { kind: "success" });
}
