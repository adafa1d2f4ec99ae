/*
 * Lists a group's members and offers for each the actions that fit. The actions are a table whose
 * entries say when they apply and what they run; `actionsFor` filters it. `MemberLine` uses the
 * result to decide whether a row has a menu button, and `showMemberActions` filters again when the
 * button is pressed. Roles are read from the conversation's group each time, so a row follows
 * promotions and removals.
 */
import { useId } from "react";
import type { AppState } from "#core/hall.ts";
import { showReportSheet } from "#features/people/reports/show-report-sheet.ts";
import type { Conversation } from "#records/conversation.ts";
import { isAdmin } from "#records/group.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { type Choice, showChoices } from "#ui/over/sheets/choice-sheet.tsx";
import { Text } from "#ui/text/text.tsx";
import { showOutcome } from "./group-questions.ts";
import styles from "./member-list.module.css";

interface Member {
  conversation: Conversation;
  account: string;
}

/**
 * A row of the choice sheet together with its condition and its effect. `value` must be unique in
 * the table, because the sheet gives back nothing else to find the action by.
 */
interface MemberAction extends Choice<string> {
  applies(app: AppState, member: Member): boolean;
  run(here: Place, member: Member): unknown;
}

/**
 * Whether the user is an admin, as opposed to `memberRuns`, which asks the same about the member
 * in the row.
 */
const userRuns = ({ relayAccountId }: AppState, { conversation }: Member) =>
  isAdmin(conversation.group, relayAccountId);
const memberRuns = ({ account, conversation }: Member) => isAdmin(conversation.group, account);

/** What can be done with another member. A feature adds its row. */
const memberActions: readonly MemberAction[] = [
  {
    value: "message",
    icon: "chatBubbleOutline",
    label: "Message",
    applies: ({ contacts }, { account }) => contacts.hasContact(account),
    run: ({ app }, { account }) => app.navigation.openChatAt(account),
  },
  {
    value: "promote",
    icon: "verifiedUser",
    label: "Make admin",
    // Together with the condition of "demote" this makes the two exclusive: an admin sees one of
    // them for a given member, and other users see neither.
    applies: (app, member) => userRuns(app, member) && !memberRuns(member),
    run: (here, { account, conversation }) =>
      showOutcome(here, (admin) => admin.groupPromote(conversation, account)),
  },
  {
    value: "demote",
    icon: "shieldOutlined",
    label: "Remove as admin",
    applies: (app, member) => userRuns(app, member) && memberRuns(member),
    run: (here, { account, conversation }) =>
      showOutcome(here, (admin) => admin.groupDemote(conversation, account)),
  },
  {
    value: "remove",
    icon: "personRemoveOutlined",
    label: "Remove from group",
    danger: true,
    applies: userRuns,
    run: (here, { account, conversation }) =>
      showOutcome(here, (admin) => admin.groupRemoveMember(conversation, account)),
  },
  {
    value: "report",
    icon: "flagOutlined",
    label: "Report",
    danger: true,
    applies: ({ contacts }, { account }) => !contacts.isOfficial(account),
    run: (here, { account, conversation }) => showReportSheet(here, conversation, { member: account }),
  },
  {
    // Whoever was reported here is blocked. With a chat of their own, they can be let in again there.
    value: "unblock",
    icon: "lockOpen",
    label: "Unblock",
    // For a contact the row is left out, since the block can be lifted in their own chat.
    applies: ({ blocks, contacts }, { account }) =>
      blocks.isBlocked(account) && !contacts.hasContact(account),
    async run(here, { account }) {
      // Awaited before the notice, so that "Unblocked" isn't shown if lifting the block fails.
      await here.app.blocks.setBlocked(account, false);
      showVelmuraSnack(here, "Unblocked", { kind: "success" });
    },
  },
];

export function MemberList({ conversation }: { conversation: Conversation }) {
  // A conversation without a group gives an empty list.
  const members = useApp(() => conversation.group?.members ?? []);
  return (
    <ul className={styles.members} aria-label={useLang().tx("MEMBERS")} data-testid="group-members">
      {members.map((account) => (
        <MemberLine key={account} conversation={conversation} account={account} />
      ))}
    </ul>
  );
}

function MemberLine(member: Member) {
  const here = usePlace();
  const lang = useLang();
  const labelId = useId();
  // Gives plain values and not the actions themselves, which `actionsFor` would put in a new array
  // on every call.
  const { hasActions, isUser, label, runs } = useApp((app) => ({
    label: app.contacts.groupSenderLabel(member.account),
    isUser: member.account === app.relayAccountId,
    runs: memberRuns(member),
    hasActions: actionsFor(app, member).length > 0,
  }));
  return (
    <li className={styles.member}>
      <Avatar of={member.account} size={38} />
      <Text verbatim={!isUser} maxLines={1} id={labelId} className={styles.label}>
        {label}
      </Text>
      {runs && <Text className={styles.chip}>Admin</Text>}
      {hasActions && (
        <button
          type="button"
          className={styles.options}
          aria-label={lang.tx("Member options")}
          aria-describedby={labelId}
          data-testid={`group-member-menu-${member.account}`}
          onClick={() => attempt(here, () => showMemberActions(here, member))}
        >
          <Icon name="moreVert" size={20} />
        </button>
      )}
    </li>
  );
}

/**
 * The actions are worked out anew when the menu opens, as roles or blocks may have changed since
 * the row was drawn. If the sheet is closed without a choice, no `value` matches and nothing runs.
 */
async function showMemberActions(here: Place, member: Member): Promise<void> {
  const actions = actionsFor(here.app, member);
  const title = here.app.contacts.groupSenderLabel(member.account);
  const chosen = await showChoices(here, { title, verbatim: true, choices: actions });
  await actions.find(({ value }) => value === chosen)?.run(here, member);
}

function actionsFor(app: AppState, member: Member): MemberAction[] {
  // For an official account, an ordinary member gets no menu, even if single actions would apply.
  // An admin still does, so that the account can be promoted, demoted or removed; "report" stays
  // out by its own condition.
  const isBarred = app.contacts.isOfficial(member.account) && !userRuns(app, member);
  // The user's own row has no actions, so no admin can demote or remove themselves from this list.
  if (member.account === app.relayAccountId || isBarred) return [];
  return memberActions.filter(({ applies }) => applies(app, member));
}
