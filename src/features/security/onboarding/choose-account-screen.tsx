import { type AccountEntry, accountLabel } from "#storage/account-entry.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraLogo } from "#ui/brand/velmura-logo.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { showBusy } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { accountSignIn } from "../sign-in/account-sign-in.tsx";
import styles from "./choose-account-screen.module.css";

/** While nobody is signed in: whose turn is it? */
export function ChooseAccountScreen() {
  const here = usePlace();
  const { accounts, program } = useAppState();
  const entries = useApp((app) => app.accounts.accountsOnPhone);
  const open = useAction((slot?: string) =>
    slot === undefined ? accounts.addAccount() : accounts.switchToAccount(slot),
  );
  const { word } = program.platform.device;

  const pick = useAction(async (entry: AccountEntry) => {
    const onRemove = () => showBusy(here, accounts.removeAccountFromPhone(entry));
    const proved = await accountSignIn.verify(here, entry, { onRemove });
    if (proved && !here.gone) await open.run(entry.slot);
  });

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
              title={["{0}", accountLabel(entry)]}
              onTap={() => pick.run(entry)}
            />
          ))}
        </ListPanel>
        <div className={styles.add}>
          <GradientButton label="Add account" icon="arrowForward" busy={open.busy} onTap={() => open.run()} />
        </div>
      </div>
    </PageScaffold>
  );
}
