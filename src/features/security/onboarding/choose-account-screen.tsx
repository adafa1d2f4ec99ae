/*
 * Lists the accounts kept on this device, and opens the one that is tapped or starts a new one.
 * The entries come from the app's state; a tap hands the entry and this screen's place to
 * `openAccount`, along with a callback that leads to removal. Removal stands outside the
 * component, since the place and the entry are all it needs: it asks first, and deletes only after
 * a yes.
 */
import { type AccountEntry, accountLabel } from "#storage/account-entry.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { showBusy } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { confirmRemoval } from "../owner/confirm-removal.tsx";
import { openAccount } from "../sign-in/switch-account.tsx";
import styles from "./choose-account-screen.module.css";

/** While nobody is signed in: whose turn is it? */
export function ChooseAccountScreen() {
  const here = usePlace();
  const { accounts, program } = useAppState();
  const entries = useApp((app) => app.accounts.accountsOnPhone);
  const { word } = program.platform.device;
  const add = useAction(() => accounts.addAccount());
  // `onRemove` closes over the entry that was tapped, so a removal begun from the sign-in can only
  // concern that same account.
  const pick = useAction((entry: AccountEntry) =>
    openAccount(here, entry, { onRemove: () => remove(here, entry) }),
  );

  return (
    <PageScaffold column="words">
      <div className={styles.screen}>
        <VelmuraLogo size={96} />
        <Text as="h1">Who is this?</Text>
        <Text as="p">
          {`Accounts on this ${word}. Pick one and prove it’s you — on this ${word} only, nothing is sent anywhere.`}
        </Text>
        <ListPanel>
          {entries.map((entry) => (
            <PanelRow
              key={entry.slot}
              icon="person"
              title={verbatim(accountLabel(entry))}
              onTap={() => pick.run(entry)}
            />
          ))}
        </ListPanel>
        <div className={styles.add}>
          <GradientButton label="Add account" icon="arrowForward" busy={add.busy} onTap={add.run} />
        </div>
      </div>
    </PageScaffold>
  );
}

async function remove(here: Place, entry: AccountEntry): Promise<void> {
  const { accounts, program } = here.app;
  const { word } = program.platform.device;
  // Anything falsy counts as a no, so a question that gives no answer leaves the account
  // untouched.
  const sure = await confirmRemoval(here, entry, {
    body: `Everything this account keeps on this ${word} is deleted. It can be restored later with its 12 words or recovery code.`,
    confirmLabel: "Remove",
  });
  // The removal begins while the arguments are evaluated: `showBusy` gets a promise already under
  // way, and does not start the work itself.
  if (sure) await showBusy(here, accounts.removeAccountFromPhone(entry));
}
