/*
 * Shows what the portal has asked for as cards, each with a button to agree and one to decline.
 * The acts come from the organisation's directory, and the answers go out through agreeToAct and
 * declineAct. No card removes itself: it goes when the directory's list no longer holds its act.
 */
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { OrgAct } from "../records/act.ts";
import { agreeToAct, declineAct, memberOf } from "./admin-flows.tsx";
import styles from "./orgs.module.css";
import { personLabel, rulesLine } from "./texts.ts";

/** What the portal can only ask for, and an admin has to sign. */
export function Acts() {
  const acts = useApp(({ orgs }) => orgs.directory.acts);
  if (acts.length === 0) return null;
  return (
    <>
      <SettingsLabel text="The portal asks" as="h2" />
      {acts.map((act) => (
        <ActCard key={act.id} act={act} />
      ))}
    </>
  );
}

function ActCard({ act }: { act: OrgAct }) {
  const here = usePlace();
  const lang = useLang();
  const { word } = here.app.program.platform.device;
  // Stays busy through the confirmation as well, since agreeToAct waits for it. While one answer
  // is under way the other button has no onTap, so an act cannot be answered both ways at once.
  const agree = useAction(() => agreeToAct(here, act, lang));
  const decline = useAction(() => declineAct(here, act));
  // Whatever is not a policy is shown as a removal, as agreeToAct also treats it. A further kind
  // would need a branch in both places.
  const isPolicy = act.kind === "policy";
  return (
    <SurfaceCard inset={14} testId="org-act">
      <div className={styles.act}>
        {isPolicy ? (
          <Text as="p" slots={[rulesLine(act.body, lang, word)]}>
            {"New rules: {0}"}
          </Text>
        ) : (
          <Text as="p" slots={[personLabel(memberOf(here, act), lang)]}>
            {"Remove {0}"}
          </Text>
        )}
        <div className={styles.answers}>
          <VelmuraRowAction
            label={isPolicy ? "Sign" : "Remove"}
            kind={isPolicy ? "primary" : "danger"}
            busy={agree.busy}
            onTap={decline.busy ? undefined : agree.run}
          />
          <VelmuraRowAction
            label="Decline"
            kind="secondary"
            busy={decline.busy}
            onTap={agree.busy ? undefined : decline.run}
          />
        </div>
      </div>
    </SurfaceCard>
  );
}
