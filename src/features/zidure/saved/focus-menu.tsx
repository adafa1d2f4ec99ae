/*
 * Runs the menu of a collection and the prompt that names one. The actions are a table: the sheet
 * draws a line for each entry and hands the tapped one back, and only then is it run, with the
 * place and collection the menu was opened with. Renaming and creating share one prompt, sharing
 * and exporting share one text, and clearing and deleting ask for a yes before they touch the
 * store.
 */
import type { PageProps } from "#core/pages.ts";
import { exportTextToDevice } from "#features/media/saving/documents.ts";
import { shareText } from "#features/media/saving/media-actions.ts";
import { verbatim } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import type { Place } from "#ui/over/place.ts";
import { SheetLine, type SheetLineProps } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import type { EchoFocus } from "../state/v4-records.ts";
import { longestName } from "./collections.ts";
import { focusText } from "./words.ts";

interface FocusAction extends Pick<SheetLineProps, "danger" | "icon"> {
  value: string;
  label: string;
  run: (here: Place, collection: EchoFocus) => Promise<unknown>;
}

/**
 * The lines stand in this order. Each value has to be unique, as it is the line's key, part of its
 * test id and what finds the entry again on a tap.
 */
const actions: readonly FocusAction[] = [
  { value: "rename", label: "Rename Reruv", icon: "edit", run: rename },
  {
    value: "share",
    label: "Share Reruv",
    icon: "iosShare",
    run: (here, one) => shareText(here, textOf(here, one)),
  },
  { value: "export", label: "Export Reruv", icon: "download", run: exportAsText },
  { value: "clear", label: "Clear Reruv", icon: "cleaningServices", danger: true, run: clear },
  { value: "delete", label: "Delete Reruv", icon: "deleteOutline", danger: true, run: remove },
];

/** What can be done with a whole collection. */
export async function focusMenu(here: Place, collection: EchoFocus): Promise<void> {
  const chosen = await showVelmuraSheet<object, FocusAction>(
    here,
    FocusMenu,
    {},
    { title: verbatim(collection.name), menu: true },
  );
  // Nothing is chosen when the sheet closes without a pick. The place may also have gone while the
  // sheet stood open, and the prompts and dialogs that follow are shown on it.
  if (chosen && !here.gone) await chosen.run(here, collection);
}

function FocusMenu({ close }: PageProps<FocusAction>) {
  return actions.map(({ value, ...line }) => (
    <SheetLine
      key={value}
      {...line}
      testId={`v4-focus-menu-${value}`}
      onTap={() => close(actions.find((one) => one.value === value))}
    />
  ));
}

/** Asks for the name of a new collection. */
export async function newFocus(here: Place): Promise<void> {
  // The store gives back undefined when it doesn't take the name, and the prompt needs that as
  // false.
  await askName(here, "New Reruv", "", (name) => here.app.zidure.collections.newFocus(name) !== undefined);
}

async function rename(here: Place, { id, name }: EchoFocus): Promise<void> {
  await askName(here, "Rename Reruv", name, (wanted) => here.app.zidure.collections.renameFocus(id, wanted));
}

async function askName(
  here: Place,
  title: string,
  initial: string,
  take: (name: string) => boolean,
): Promise<void> {
  await velmuraPrompt(here, {
    icon: "centerFocusStrong",
    title,
    initial,
    hint: "Name your Reruv",
    maxLength: longestName,
    capitalization: "sentences",
    // Checking and saving are one step: take already changes the store, so an accepted name is
    // stored by the time this returns undefined. A refused one gives the message instead.
    validate: async (name) => (take(name) ? undefined : "You already have a Reruv with that name"),
  });
}

function textOf({ app }: Place, collection: EchoFocus): string {
  const { program, zidure } = app;
  // The text is built without access to the app or its language, so the web host and the
  // translated words are handed in.
  return focusText(collection, zidure.collections.postsOf(collection), {
    host: program.build.hosts.web,
    postIn: program.lang.tx("A post in"),
  });
}

async function exportAsText(here: Place, collection: EchoFocus): Promise<void> {
  const name = `Reruv - ${collection.name}.txt`;
  await exportTextToDevice(here, name, textOf(here, collection), "Could not save the file");
}

async function clear(here: Place, { id, name }: EchoFocus): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "cleaningServices",
    title: ["Clear {0}?", name],
    body: "Every post leaves this Reruv. The Reruv stays.",
    confirmLabel: "Clear",
    danger: true,
  });
  // Only the id goes to the store, not the collection object that the menu was opened with.
  if (sure) here.app.zidure.collections.clearFocus(id);
}

async function remove(here: Place, { id, name }: EchoFocus): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: ["Delete {0}?", name],
    body: `The Reruv and what is filed in it leave this ${here.app.program.platform.device.word}. The posts themselves stay where they are.`,
    confirmLabel: "Delete",
    danger: true,
  });
  if (sure) here.app.zidure.collections.deleteFocus(id);
}
