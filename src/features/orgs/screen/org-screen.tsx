/*
 * Builds the organisation page. Opening it, pulling it down or pressing refresh runs one shared
 * action, which finishes a pending join and then refreshes the directory, while the parts follow
 * the app's state through useApp. With a membership the page shows the card, rules, backups and
 * people, and for admins the portal and its acts. Without one it shows the first that applies:
 * rules told by another device, a join under way, or a note with the way to restore. The buttons
 * lead to the admin flows or call the organisation directly.
 */
import { useEffect, useState } from "react";
import { V4Pull } from "#features/zidure/elements/pages/refreshing.tsx";
import { shownName } from "#records/shown-name.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { CardNote, SurfaceCard } from "#ui/elements/cards.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import type { OrgMembership } from "../records/membership.ts";
import { sectorOf } from "../records/sectors.ts";
import type { ToldMembership } from "../records/told.ts";
import { Acts } from "./acts.tsx";
import { enterRestoreCode, signInToPortal } from "./admin-flows.tsx";
import styles from "./orgs.module.css";
import { FormerPeople, PeopleList } from "./people-list.tsx";
import { backupLine, rulesLine } from "./texts.ts";

/** The organisation of this work account: its rules, its people, and for admins what the portal asks. */
export function OrgScreen() {
  const { app } = usePlace();
  const membership = useApp(({ orgs }) => orgs.membership);
  // Undefined until the first refresh has ended, while an object with an undefined problem means
  // that it went well. A plain string could not keep the two apart.
  const [asked, setAsked] = useState<{ problem: string | undefined }>();
  const look = useAction(async () => {
    // Comes first, since finishing a join can give the account the very organisation whose
    // directory is refreshed next.
    await app.orgs.joining.finishPending();
    setAsked({ problem: await app.orgs.directory.refresh() });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => void look.run(), []);
  const button = <IconButton icon="refresh" label="Refresh" aria-busy={look.busy} onClick={look.run} />;
  return (
    <SettingsFrame title="Organisation" actions={button}>
      <V4Pull busy={look.busy} onRefresh={look.run} />
      {membership ? <Organisation membership={membership} asked={asked} /> : <NoOrganisation />}
    </SettingsFrame>
  );
}

function NoOrganisation() {
  const { beginsFor, problem, told } = useApp(({ orgs }) => ({
    beginsFor: orgs.joining.beginsFor,
    problem: orgs.joining.finishError,
    told: orgs.told,
  }));
  const { joining } = usePlace().app.orgs;
  // An error counts as read only if it was on the page. When told is set, OrganisationElsewhere is
  // shown in its place, so the error is kept for later.
  const isShown = problem !== undefined && !told;
  // Noted in an effect, after the error has been drawn, because a render must not change the app's
  // state.
  useEffect(() => {
    if (isShown) joining.noteErrorRead();
  }, [isShown, joining]);
  // Goes before the pending join: rules that already hold here matter more than a join that is
  // still to finish.
  if (told) return <OrganisationElsewhere {...told} />;
  // A problem takes the place of the progress line, and no restore button is offered while a join
  // is pending.
  if (beginsFor !== undefined) return <CardNote text={problem ?? ["Joining {0} …", beginsFor]} />;
  return (
    <>
      <CardNote text={problem ?? "This account is not in an organisation."} />
      <RestoreButton />
    </>
  );
}

/** Shows the organisation on a device to which only its rules have come. */
function OrganisationElsewhere({ name, rules }: ToldMembership) {
  const { word } = usePlace().app.program.platform.device;
  // An admission lets this device take part without a code, so the button to come back stands in
  // for the one for a restore code. Disowning is offered either way.
  const mayEnter = useApp(({ orgs }) => orgs.admission !== undefined);
  return (
    <>
      <SurfaceCard inset={14} testId="org-card">
        <Text as="h2" verbatim>
          {name}
        </Text>
      </SurfaceCard>
      <Rules rules={rules} />
      <CardNote
        text={
          mayEnter
            ? `One of your devices says that you are in this organisation. If you are, take part on this ${word} too.`
            : `The rules hold on this ${word} too. The people are shown on your devices that have the 12 words.`
        }
      />
      {mayEnter ? <ComeBackButton /> : <RestoreButton />}
      <DisownButton name={name} />
    </>
  );
}

function ComeBackButton() {
  const here = usePlace();
  // A success has no message of its own. A problem is shown only while the page is still there.
  const comeBack = useAction(async () => {
    const problem = await here.app.orgs.joining.comeBack();
    if (problem !== undefined && !here.gone) showVelmuraSnack(here, problem, { kind: "error" });
  });
  return (
    <VelmuraButtonBar>
      <VelmuraButton
        label="I am in this organisation"
        icon="check"
        busy={comeBack.busy}
        onPressed={comeBack.run}
        testId="org-come-back"
      />
    </VelmuraButtonBar>
  );
}

function DisownButton({ name }: Pick<ToldMembership, "name">) {
  const here = usePlace();
  // Asks first because ending the rules reaches all the account's devices, not just this one.
  const disown = useAction(async () => {
    const sure = await velmuraConfirm(here, {
      icon: "accountCircle",
      title: "Not a work account?",
      body: [
        "If you never joined {0}, first remove any device that you do not know, under Linked devices. Then end its rules here, for all your devices. If one of them has really joined, the rules come back as soon as it is online.",
        shownName(name),
      ],
      confirmLabel: "End the rules",
      danger: true,
    });
    // Goes ahead even if the page has closed meanwhile: the choice is made, and nothing is shown
    // afterwards.
    if (sure) await here.app.orgs.disown();
  });
  return (
    <VelmuraButtonBar>
      <VelmuraButton
        label="This is my own account"
        icon="accountCircle"
        kind="secondary"
        busy={disown.busy}
        onPressed={disown.run}
        testId="org-disown"
      />
    </VelmuraButtonBar>
  );
}

interface OrganisationProps {
  membership: OrgMembership;
  /** What came of asking the organisation, once it was. */
  asked: { problem: string | undefined } | undefined;
}

function Organisation({ membership, asked }: OrganisationProps) {
  const { name, rules, sector, state } = membership;
  const { icon, name: kind } = sectorOf(sector);
  // An account that was removed still has its membership record, so the card and any rules stay
  // visible, but the backups are left out.
  const isOut = state === "offboarded";
  const isAdmin = useApp(({ orgs }) => orgs.admin.isAdmin);
  // An empty list can also mean that the directory has not come yet. So the note that nobody is
  // there waits for a refresh that ended without a problem.
  const isAlone = useApp(({ orgs }) => orgs.directory.people.length === 0);
  return (
    <>
      <SurfaceCard inset={14} testId="org-card">
        <div className={styles.card}>
          <IconOrb name={icon} size={42} />
          <div>
            <Text as="h2" verbatim>
              {name}
            </Text>
            <Text as="p">{kind}</Text>
          </div>
        </div>
      </SurfaceCard>
      {isOut && <CardNote text={["This work account was removed from {0}.", name]} />}
      {rules && <Rules rules={rules} />}
      {rules && !isOut && <Backups />}
      {isAdmin && <Portal />}
      {isAdmin && <Acts />}
      <SettingsLabel text="People" as="h2" />
      {asked?.problem !== undefined && <CardNote text={asked.problem} />}
      {asked && asked.problem === undefined && isAlone && <CardNote text="Nobody else yet." />}
      <RestoreHint />
      <PeopleList />
      <FormerPeople />
    </>
  );
}

function Rules({ rules }: { rules: NonNullable<OrgMembership["rules"]> }) {
  const lang = useLang();
  const { word } = usePlace().app.program.platform.device;
  // Without a membership the rules were told by another device and count as signed. The heading
  // speaks of starting rules only for a member whose directory has no policy yet. isHere lets
  // rulesLine word the two situations differently.
  const { isHere, isSigned } = useApp(({ orgs }) => ({
    isHere: orgs.membership !== undefined,
    isSigned: !orgs.membership || orgs.directory.hasPolicy,
  }));
  return (
    <>
      <SettingsLabel text={isSigned ? "Its rules" : "Its rules (the starting ones)"} as="h2" />
      <Text as="p" verbatim className={styles.line} data-testid="org-rules">
        {rulesLine(rules, lang, word, isHere)}
      </Text>
    </>
  );
}

function Backups() {
  const lang = useLang();
  // When the readiness is "restore", a code is what is missing, so the button for it is put right
  // under the line.
  const { line, isLost } = useApp((app) => ({
    line: backupLine(app, lang),
    isLost: app.orgs.backupReadiness === "restore",
  }));
  return (
    <>
      <SettingsLabel text="Backups" as="h2" />
      <Text as="p" verbatim className={styles.line} data-testid="org-backups">
        {line}
      </Text>
      {isLost && <RestoreButton />}
    </>
  );
}

function Portal() {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  const signIn = useAction(() => signInToPortal(here));
  // True when running the organisation is among the things that this member alone can do. Without
  // a membership the chain gives undefined, which the comparison turns into false.
  const isLast = useApp(({ orgs }) => orgs.membership?.only.includes("run") === true);
  return (
    <>
      {isLast && (
        <CardNote text="You are the only admin. Bring in one more, so the organisation can still be run if you ever lose your devices and your words together." />
      )}
      <CardNote
        text={`Bring people in, and take them out, from the organisation portal. Its sign-in asks this ${word} to approve it.`}
      />
      <VelmuraButtonBar>
        <VelmuraButton
          label="Sign in to the organisation portal"
          icon="computer"
          busy={signIn.busy}
          onPressed={signIn.run}
          testId="org-portal"
        />
      </VelmuraButtonBar>
    </>
  );
}

function RestoreButton() {
  const here = usePlace();
  // The flow tells its own outcome, so the button only has to show that it is busy. It serves
  // accounts with no organisation, devices that were only told the rules, and members whose
  // backups need restoring.
  const restore = useAction(() => enterRestoreCode(here));
  return (
    <VelmuraButtonBar>
      <VelmuraButton
        label="Enter a restore code"
        icon="key"
        kind="secondary"
        busy={restore.busy}
        onPressed={restore.run}
        testId="org-restore"
      />
    </VelmuraButtonBar>
  );
}

function RestoreHint() {
  const { word } = usePlace().app.program.platform.device;
  // Follows the conditions under which PeopleList lets a row be tapped: an admin, who holds the
  // backup pair, and somebody whose key is escrowed. If those change there, this has to change
  // too, or the hint would invite taps that do nothing.
  const shown = useApp(
    ({ orgs }) =>
      orgs.admin.isAdmin &&
      orgs.duties.backupPair !== undefined &&
      orgs.directory.people.some(({ escrowed }) => escrowed),
  );
  if (!shown) return null;
  return (
    <CardNote text={`Tap someone to make them a restore code, for their work account on a new ${word}.`} />
  );
}
