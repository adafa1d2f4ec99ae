/*
 * Asks everything that a new work account needs before one is started, and takes the codes of
 * organisations. Joining and creating both end in a function that builds the pending record once
 * the new account's slot is known, and only then is the open account asked to sign out. Codes go
 * through askForCode, which pairs the code with what the lookup told about it. A code meant for
 * the open account is joined on the spot and ends the flow. The page may close during a wait, so
 * here.gone is checked between steps.
 */
import type { PageProps } from "#core/pages.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { LocksToo } from "#features/security/sign-in/switch-account.tsx";
import { maySignOut } from "#features/security/words/nudge/words-first.ts";
import { shownName } from "#records/shown-name.ts";
import type { Words } from "#ui/language/lang.ts";
import { showBusy, velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showChoices } from "#ui/over/sheets/choice-sheet.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { badName, isOrgName } from "../membership/joining.ts";
import { refusalSentence } from "../membership/refusals.ts";
import type { OrgCodeInfo, OrgPending } from "../records/pending.ts";
import { sectors } from "../records/sectors.ts";
import styles from "./orgs.module.css";

type Way = "create" | "join";

/** Leads to an account for work, which is made in a slot of its own and signs this one out. */
export async function orgAccountFlow(here: Place): Promise<void> {
  const way = await showVelmuraSheet<object, Way>(here, WorkAccountSheet, {}, { title: "Work account" });
  if (!way || here.gone) return;
  // Undefined from either branch ends the flow: the user cancelled, the page went, or the open
  // account has already taken the code.
  const pendingFor = await (way === "join" ? askToJoin(here) : askToCreate(here));
  // Asked last, so that nobody is troubled about signing out before they have settled on a work
  // account.
  if (!pendingFor || here.gone || !(await maySignOut(here))) return;
  await showBusy(here, here.app.accounts.startOrgAccount(pendingFor));
}

function WorkAccountSheet({ close }: PageProps<Way>) {
  return (
    <div className={styles.ways}>
      <Text as="p">
        A work account is separate from your own. Your organisation never sees your own account, and Velmura
        sees neither.
      </Text>
      <SheetLine
        icon="key"
        label="Join an organisation"
        subtitle="With the code your organisation gave you"
        onTap={() => close("join")}
        testId="org-join"
      />
      <SheetLine
        icon="apartment"
        label="Create an organisation"
        subtitle="For your company, team or group"
        onTap={() => close("create")}
        testId="org-create"
      />
    </div>
  );
}

/**
 * The slot is not known while the questions are asked, so startOrgAccount gets a function to call
 * with it in place of a finished record.
 */
type PendingFor = (slot: string) => OrgPending;

async function askToJoin(here: Place): Promise<PendingFor | undefined> {
  const found = await askForCode(here, {
    title: "Join an organisation",
    note: "Your organisation’s admin gives you this code.",
    confirmLabel: "Next",
    // Runs inside the prompt's own check, so the reason appears where the code was typed.
    refuse: (info) => whyNotHere(here, info),
  });
  // The order matters: isForThisAccount may itself use the code, so it runs only for a found code
  // on an open page. True from it means that the code is dealt with and no account is to be made.
  // The page is checked again because joining takes time.
  if (!found || here.gone || (await isForThisAccount(here, found)) || here.gone) return undefined;
  const { code, info } = found;
  const name = shownName(info.name);
  // A restore code gets this far only when the open account turned out not to be the one it was
  // made for. The record still says "join"; the role inside info keeps the difference.
  const isBack = info.role === "restore";
  const { word } = here.app.program.platform.device;
  const sure = await velmuraConfirm(here, {
    icon: "apartment",
    title: isBack ? "Bring your work account back?" : ["Join {0}?", name],
    body: isBack
      ? `This code is for a work account that isn’t open. If it is on this ${word}, open it and enter the code there. Otherwise go on, choose “I already use Velmura” next, and type the 12 words of the work account.`
      : [
          `This makes a work account on this ${word} for {0}, separate from your own. {0} sets its rules and can remove the work account. You set it up next, like any account.`,
          name,
        ],
    extra: <LocksToo />,
    confirmLabel: isBack ? "Go on" : "Join",
  });
  return sure ? (slot) => ({ slot, mode: "join", code, info }) : undefined;
}

interface CodeFound {
  readonly code: string;
  readonly info: OrgCodeInfo;
}

/** An admin's code makes a member an admin, but a new account would be somebody else there. */
function whyNotHere({ app }: Place, { id, role }: OrgCodeInfo): string | undefined {
  // The open slot is left out, since a code for the account in it is handled by isForThisAccount.
  const isElsewhere = app.program.accountSlots.entries.some(
    ({ orgId, slot }) => orgId === id && slot !== app.slot,
  );
  // With a work account of the same organisation in another slot, an admin code is refused here
  // and the user is sent there. If the open account is in that organisation too, the code passes
  // and is joined for it. Codes with other roles are never refused here.
  return role === "admin" && isElsewhere && app.orgs.membership?.id !== id
    ? "You have a work account there already. Open it, and enter this code in it: it makes you an admin."
    : undefined;
}

/** A code that brings a member back, or gives one another role, may be for the account that is open. Then it is taken here. */
async function isForThisAccount(here: Place, found: CodeFound): Promise<boolean> {
  const { orgs } = here.app;
  const { id, role } = found.info;
  // A restore code is tried even on an account without a membership, since that is what it brings
  // back. Any other code must match the organisation that the account is in; without a membership
  // the ids differ and the flow goes on to a new account.
  if (role !== "restore" && id !== orgs.membership?.id) return false;
  const problem = await showBusy(here, orgs.joining.join(found.code, found.info));
  // The join gives a sentence and no error code, so this case is found by comparing with the same
  // sentence from refusalSentence. Both must come from there, or the match fails. Any other
  // problem is told to the user and still returns true, so no new account follows from it.
  if (role === "restore" && problem === refusalSentence(here.app, "not_yours")) return false;
  tellJoined(here, found, problem);
  return true;
}

/** What came of a code that the open account has taken. */
export function tellJoined(
  here: Place,
  { info: { name, role } }: CodeFound,
  problem: string | undefined,
): void {
  const { word } = here.app.program.platform.device;
  const done: Words =
    role === "restore"
      ? `Restored. Your work backups can be opened on this ${word} now.`
      : ["You are an admin of {0} now.", shownName(name)];
  tellOutcome(here, problem, done);
}

interface CodeQuestion {
  title: string;
  note: string;
  confirmLabel: string;
  /** Gives why a code that exists isn't the right one. */
  refuse?: (info: OrgCodeInfo) => string | undefined;
}

/** Asks for a code until there is one that the service knows. */
export async function askForCode(
  here: Place,
  { refuse, ...texts }: CodeQuestion,
): Promise<CodeFound | undefined> {
  // Filled in by validate, since the prompt gives back only the typed text.
  let info: OrgCodeInfo | undefined;
  const typed = await velmuraPrompt(here, {
    ...texts,
    icon: "key",
    hint: "XXXX-XXXX-XXXX",
    capitalization: "characters",
    validate: async (text) => {
      const found = await here.app.orgs.joining.lookup(text);
      if ("error" in found) return found.error;
      // Set before refuse is asked, so it can hold the info of a refused code. Each later lookup
      // that succeeds overwrites it, so with an accepted text it belongs to that text.
      info = found.info;
      return refuse?.(found.info);
    },
  });
  // Someone who cancels after a refused code leaves info set but typed undefined, so both are
  // needed. The code is brought into its stored form from what was typed.
  return typed !== undefined && info ? { code: inviteCode.codeOf(typed), info } : undefined;
}

async function askToCreate(here: Place): Promise<PendingFor | undefined> {
  const name = await velmuraPrompt(here, {
    icon: "apartment",
    title: "Create an organisation",
    hint: "Its name",
    note: "The name your people will see. You can run it from the organisation portal.",
    confirmLabel: "Next",
    maxLength: 80,
    capitalization: "words",
    // Only the form of the name is checked, without asking the service.
    validate: async (text) => (isOrgName(text) ? undefined : badName),
  });
  if (name === undefined || here.gone) return undefined;
  // The choice gives back the key in sectors, not the label shown, and that key goes into the
  // pending record.
  const sector = await showChoices(here, {
    title: "What kind of organisation?",
    choices: Object.entries(sectors).map(([value, { icon, name }]) => ({ value, icon, label: name })),
  });
  if (sector === undefined || here.gone) return undefined;
  const { word } = here.app.program.platform.device;
  const sure = await velmuraConfirm(here, {
    icon: "apartment",
    title: ["Create {0}?", name],
    body: [
      `This makes a work account on this ${word}, separate from your own, as the admin of {0}. You set it up next, like any account.`,
      name,
    ],
    extra: <LocksToo />,
    confirmLabel: "Create",
  });
  // Nothing has been made up to here; cancelling any of the three questions leaves no trace.
  return sure ? (slot) => ({ slot, mode: "create", name, sector }) : undefined;
}
