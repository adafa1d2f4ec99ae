import { showWhatWaits } from "#features/orgs/screen/show-what-goes.tsx";
import { type AccountEntry, accountLabel } from "#storage/account-entry.ts";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import { accountSignIn } from "../sign-in/account-sign-in.tsx";
import { WordsLeave, wordsNote } from "../words/words-note.tsx";
import { confirmOwner } from "./confirm-owner.tsx";

/**
 * Asks before an account leaves this computer, on which somebody else may have taken it for theirs. One that nothing would bring back
 * has to be proved to be their own. Whoever has forgotten its PIN is asked once more instead.
 */
export async function confirmRemoval(
  here: Place,
  entry: AccountEntry,
  question: { body: Words; confirmLabel: Words },
): Promise<boolean> {
  const { app } = here;
  const { word } = app.program.platform.device;
  const name = accountLabel(entry);
  const isOpen = entry.slot === app.slot;
  const isOnlyHere = await hasNoWayBack(here, entry);
  const note = isOnlyHere ? <NoWayBack /> : isOpen ? await wordsNote(here) : <WordsLeave />;
  // With the words, another device has the organisation and the chats, too.
  const extra = note && [note, await showWhatWaits(here, entry)];
  const how = { icon: "warning", extra, danger: true } as const;
  const title: Words = [`Remove {0} from this ${word}?`, name];
  if (!(await velmuraConfirm(here, { ...how, ...question, title }))) return false;
  if (!isOnlyHere || (await (isOpen ? confirmOwner(here) : accountSignIn.byPinOrFinger(here, entry))))
    return !here.gone;
  if (here.gone) return false;
  return velmuraConfirm(here, {
    ...how,
    title: ["Remove {0} all the same?", name],
    body: [
      "You haven’t shown that {0} is yours. If it is, and you have forgotten its PIN, you can still remove it.",
      name,
    ],
    confirmLabel: "Remove for good",
  });
}

/** As far as this computer knows. Nobody can tell whether another device has an account that isn't open. */
async function hasNoWayBack({ app }: Place, { slot }: AccountEntry): Promise<boolean> {
  const isOpen = slot === app.slot;
  const store = isOpen ? app.secureStore : app.program.secureStoreOf(slot);
  if ((await store.phrasePending.read()) === undefined) return false;
  const [code, passkey, holders] = await Promise.all([
    store.recoveryCodeAt.read(),
    store.passkeyCred.read(),
    store.shareHolders.read(),
  ]);
  const arePiecesLost = isOpen && app.recovery.pieces.areTooFew;
  if (code !== undefined || passkey !== undefined || (holders.length > 0 && !arePiecesLost)) return false;
  return !isOpen || (await app.devices.wordsAreElsewhere()) !== true;
}

function NoWayBack() {
  return (
    <Text as="p">
      But its 12 words were never saved: unless another of your devices has this account, nothing will bring
      it back.
    </Text>
  );
}
