/*
 * Shows a menu sheet with one line for each opener handed in, and resolves to the one that the
 * user taps.
 */
import type { PageProps } from "#core/pages.ts";
import type { Opener } from "#platform/platform.ts";
import { verbatim } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";

interface Openers {
  openers: readonly Opener[];
}

/** Nothing when the user left. */
export function chooseOpener(here: Place, openers: readonly Opener[]): Promise<Opener | undefined> {
  const look = { title: "Open with…", menu: true } as const;
  return showVelmuraSheet<Openers, Opener>(here, OpenerSheet, { openers }, look);
}

function OpenerSheet({ openers, close }: Openers & PageProps<Opener>) {
  // A program's name is no phrase of the app's own, hence `verbatim`. The tapped opener itself
  // goes to `close`, as the sheet's result.
  return openers.map((opener) => (
    <SheetLine key={opener.id} icon="openInNew" label={verbatim(opener.name)} onTap={() => close(opener)} />
  ));
}
