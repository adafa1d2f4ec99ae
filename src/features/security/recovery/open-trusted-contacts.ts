import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { openSettingsPage } from "#ui/over/sheets/sheets.tsx";
import { ensureWords } from "../words/open-type-words.ts";

const TrustedContactsScreen = lazyView(
  () => import("./trusted-contacts-screen.tsx"),
  "TrustedContactsScreen",
);

/** Who holds a piece of the user's key. Without the words, nobody can be given one. */
export async function openTrustedContacts(here: Place): Promise<void> {
  if (await ensureWords(here)) await openSettingsPage(here, TrustedContactsScreen, {});
}
