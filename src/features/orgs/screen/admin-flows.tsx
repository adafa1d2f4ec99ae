/*
 * Runs the flows behind the organisation page: restore codes, signing in to the portal, answers to
 * its acts, and adding someone to the chats. The longer flows ask first, look whether the page is
 * still there, and then call the organisation's joining or admin part and tell what came of it.
 * The wording of rules and people comes from the shared texts, so a card and its dialog describe
 * an act alike.
 */
import { orgPortalsOf } from "#build";
import { shownName } from "#records/shown-name.ts";
import { type Lang, verbatim } from "#ui/language/lang.ts";
import { velmuraConfirm, velmuraNotice } from "#ui/over/dialogs/dialogs.tsx";
import { velmuraPrompt } from "#ui/over/dialogs/prompt.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { Text, worded } from "#ui/text/text.tsx";
import type { OrgPortalAsk } from "../membership/admin.ts";
import type { OrgAct } from "../records/act.ts";
import type { OrgPerson } from "../records/person.ts";
import { askForCode, tellJoined } from "./account-flow.tsx";
import styles from "./orgs.module.css";
import { showWhatGoes } from "./show-what-goes.tsx";
import { personInText, rulesLine, whichOne } from "./texts.ts";

/** For the work account itself: brings back its organisation and the key to its backups. */
export async function enterRestoreCode(here: Place): Promise<void> {
  const found = await askForCode(here, {
    title: "Enter a restore code",
    note: "Your organisation’s admin makes this code for this work account. It brings back its organisation and the key to its backups.",
    confirmLabel: "Restore",
    // The lookup knows codes to join as well, so finding a code is not enough: without this check
    // a join code would be used from here.
    refuse: ({ role }) => (role === "restore" ? undefined : "That is a code to join, not a restore code."),
  });
  if (!found || here.gone) return;
  // The join is finished before tellJoined is called, which gets its problem, or undefined if it
  // worked.
  tellJoined(here, found, await here.app.orgs.joining.join(found.code, found.info));
}

export async function signInToPortal(here: Place): Promise<void> {
  const { orgs, program, zidure } = here.app;
  // Takes the first portal listed for the service in use. It only fills the note; the lookup below
  // does not depend on it.
  const [portal = ""] = orgPortalsOf(program.build, zidure.access.serviceUrl);
  let ask: OrgPortalAsk | undefined;
  // The typed text is dropped. What counts afterwards is ask, which only a successful lookup sets,
  // so a cancelled prompt without one ends the flow.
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
  // Nothing is approved until this is confirmed. The page's origin, shown without its leading
  // scheme, comes from the lookup and not from the portal named above, so the user sees which page
  // is really asking.
  const sure = await velmuraConfirm(here, {
    icon: "computer",
    title: "Let this page in?",
    body: [
      `A page at {0} will see {1}’s people and codes for 12 hours, and can ask this ${word} to remove someone. Approve only the code on your own screen, now.`,
      ask.origin.replace(/^https?:\/\//, ""),
      shownName(orgs.membership?.name),
    ],
    confirmLabel: "Let it in",
  });
  if (sure) tellOutcome(here, await orgs.admin.portalApprove(ask), "The portal is signed in");
}

/** Signs the rules, or removes the member, once the admin has seen which or whom. */
export async function agreeToAct(here: Place, act: OrgAct, lang: Lang): Promise<void> {
  const { orgs, program } = here.app;
  // A policy's question is ready at once, while a removal first has to work out what will go. That
  // wait is why the page is checked again before the question is shown.
  const question =
    act.kind === "policy"
      ? ({
          icon: "gavel",
          title: "Sign these rules?",
          body: verbatim(rulesLine(act.body, lang, program.platform.device.word)),
          confirmLabel: "Sign",
        } as const)
      : await removalQuestion(here, memberOf(here, act), lang);
  if (here.gone || !(await velmuraConfirm(here, question))) return;
  // True agrees and false declines; declineAct sends the same act with false and asks for no
  // confirmation.
  tellOutcome(here, await orgs.admin.answerAct(act, true), "Done");
}

async function removalQuestion(here: Place, person: OrgPerson | undefined, lang: Lang) {
  const { orgs, program } = here.app;
  const { word } = program.platform.device;
  // Compared by mark, since two people may share a name. A member whom the directory does not know
  // counts as somebody else, so the wording below must cope without a person.
  const isOwn = person !== undefined && person.mark === orgs.myMark64;
  // Undefined in place of a person stands for one's own account.
  const goes = await showWhatGoes(here, isOwn ? undefined : { person, lang });
  const question = { icon: "personRemove", confirmLabel: "Remove", danger: true } as const;
  if (isOwn)
    return {
      ...question,
      title: "Remove yourself?",
      body: `This work account leaves the organisation now, and is wiped from this ${word}. This cannot be undone.`,
      extra: goes,
    };
  // The whole list goes along, so that the line can be worked out against the others. A person who
  // is not known gets no such line.
  const which = person && whichOne(person, orgs.directory.people, lang);
  return {
    ...question,
    title: ["Remove {0}?", personInText(person, lang)] as const,
    body: `Their work account leaves the organisation now, and wipes itself on their ${word}. This cannot be undone.`,
    extra: (
      <>
        {which && <Text {...worded(which)} as="p" />}
        {goes}
        <Text as="p">
          Their account may stay where they came back to it with its 12 words. So take them out of your
          groups, too.
        </Text>
        {orgs.backupMode === "own" && (
          <Text as="p">They know your storage’s secret key. Make a new one and enter it in the portal.</Text>
        )}
      </>
    ),
  };
}

export async function declineAct(here: Place, act: OrgAct): Promise<void> {
  tellOutcome(here, await here.app.orgs.admin.answerAct(act, false), "Declined");
}

/** Whom the portal wants to be removed. */
export function memberOf({ app }: Place, { body: { member } }: OrgAct): OrgPerson | undefined {
  // The body is shaped by the kind of act, so member may be missing or of another type. Callers
  // have to expect undefined, for that and for a member who is not in the directory.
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
    extra: <Text as="p">They also need its 12 words.</Text>,
  });
  if (!sure) return;
  // Gives either an error sentence or the code. This flow keeps the code nowhere else, so the
  // notice below is its one chance to be read.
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
  // Label and handle may be missing and become empty text; the argument order is label, handle,
  // account id.
  const problem = await contacts.addContact(label, handle, accountId, { byUser: false });
  // The handle is tied to the account id only when there is an id and the contact was really
  // added.
  if (accountId && !problem) handles.hearHandle(accountId, handle);
  tellOutcome(here, problem, "Added to your chats");
}
