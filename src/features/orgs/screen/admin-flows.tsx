import { orgPortalsOf } from "#build";
import { shownName } from "#records/shown-name.ts";
import type { Lang, Words } from "#ui/language/lang.ts";
import { velmuraConfirm, velmuraNotice } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import type { OrgPortalAsk } from "../membership/admin.ts";
import type { OrgAct } from "../records/act.ts";
import type { OrgPerson } from "../records/person.ts";
import { askForCode } from "./account-flow.tsx";
import styles from "./orgs.module.css";
import { personInText, rulesLine } from "./texts.ts";

/** For the work account itself: brings back its organisation and the key to its backups. */
export async function enterRestoreCode(here: Place): Promise<void> {
  const found = await askForCode(here, {
    title: "Enter a restore code",
    note: "Your organisation’s admin makes this code for this work account. It brings back its organisation and the key to its backups.",
    confirmLabel: "Restore",
    refuse: ({ role }) => (role === "restore" ? undefined : "That is a code to join, not a restore code."),
  });
  if (!found || here.gone) return;
  const { word } = here.app.program.platform.device;
  const problem = await here.app.orgs.joining.join(found.code, found.info);
  tellOutcome(here, problem, `Restored. Your work backups can be opened on this ${word} now.`);
}

export async function signInToPortal(here: Place): Promise<void> {
  const { orgs, program, zidure } = here.app;
  const [portal = ""] = orgPortalsOf(program.build, zidure.access.serviceUrl);
  let ask: OrgPortalAsk | undefined;
  await velmuraPrompt(here, {
    icon: "computer",
    title: "Sign in to the organisation portal",
    hint: "XXXXX-XXXXX",
    note: ["Open {0} on your computer and type the code it shows.", `${portal}/portal`],
    confirmLabel: "Next",
    capitalization: "characters",
    validate: async (text) => {
      const found = await orgs.admin.portalLookup(text);
      if ("error" in found) return found.error;
      ask = found.ask;
      return undefined;
    },
  });
  if (!ask || here.gone) return;
  const { word } = program.platform.device;
  const sure = await velmuraConfirm(here, {
    icon: "computer",
    title: "Let this page in?",
    body: [
      `A page at {0} will see {1}’s people and codes for 12 hours, and can ask this ${word} to remove someone. Approve only the code on your own screen, now.`,
      ...[ask.origin.replace(/^https?:\/\//, ""), shownName(orgs.membership?.name)],
    ],
    confirmLabel: "Let it in",
  });
  if (sure && !here.gone) tellOutcome(here, await orgs.admin.portalApprove(ask), "The portal is signed in");
}

/** Removes the member, or signs the rules, once the admin has seen whom or what. */
export async function agreeToAct(here: Place, act: OrgAct, lang: Lang): Promise<void> {
  const { orgs, program } = here.app;
  const { word } = program.platform.device;
  const question: { title: Words; body: Words; confirmLabel: string } =
    act.kind === "policy"
      ? {
          title: "Sign these rules?",
          body: ["{0}", rulesLine(act.body, lang, word)],
          confirmLabel: "Sign",
        }
      : {
          title: ["Remove {0}?", personInText(memberOf(here, act), lang)],
          body: `Their work account leaves the organisation now, and wipes itself on their ${word}. This cannot be undone.`,
          confirmLabel: "Remove",
        };
  const danger = act.kind !== "policy";
  const icon = danger ? "personRemove" : "gavel";
  if (!(await velmuraConfirm(here, { icon, danger, ...question })) || here.gone) return;
  tellOutcome(here, await orgs.admin.answerAct(act, true), "Done");
}

export async function declineAct(here: Place, act: OrgAct): Promise<void> {
  tellOutcome(here, await here.app.orgs.admin.answerAct(act, false), "Declined");
}

/** Whom the portal wants to be removed. */
export function memberOf({ app }: Place, { body: { member } }: OrgAct): OrgPerson | undefined {
  return typeof member === "string" ? app.orgs.directory.personFor(member) : undefined;
}

export async function makeRestoreCode(here: Place, person: OrgPerson, lang: Lang): Promise<void> {
  const { word } = here.app.program.platform.device;
  const name = personInText(person, lang);
  const sure = await velmuraConfirm(here, {
    icon: "key",
    title: ["Make a restore code for {0}?", name],
    body: `It brings their work account back into the organisation on a new ${word}, with the key to its backups. Give it only to them, in person or by a call you trust. It works once.`,
    confirmLabel: "Make the code",
  });
  if (!sure || here.gone) return;
  const made = await here.app.orgs.admin.makeRestoreCode(person);
  if (here.gone) return;
  if ("error" in made) return showVelmuraSnack(here, made.error, { kind: "error" });
  await velmuraNotice(here, {
    icon: "key",
    title: ["Restore code for {0}", name],
    body: (
      <div className={styles.code}>
        <Text as="p" verbatim selectable data-testid="org-restore-code">
          {made.code}
        </Text>
        <Text as="p">
          They enter it in their work account under Settings → Account → Organisation. It is not shown again.
        </Text>
      </div>
    ),
  });
}

export async function addToChats(here: Place, person: OrgPerson): Promise<void> {
  const { accountId, handle = "", label = "" } = person;
  const { contacts, handles } = here.app;
  const problem = await contacts.addContact(label, handle, accountId, { byUser: false });
  if (accountId && !problem) handles.hearHandle(accountId, handle);
  tellOutcome(here, problem, "Added to your chats");
}
