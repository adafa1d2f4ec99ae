/*
 * Draws the sheet of one group and decides on each render what the user may do there.
 * `GroupInfoSheet` derives the user's role from the group and hands conversation, group and role
 * down to the header, the description, the rules and the takeover offer, which show controls or
 * plain text by it. Changes go through `showOutcome` or the question dialogs to the group's admin
 * service. What they altered comes back as a new `conversation.rev`, which makes the sheet draw
 * again, so no part keeps its own copy of a group's values.
 */
import type { PageProps } from "#core/pages.ts";
import { needsModel } from "#features/safety/needs-model.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, isAdmin, isMember, noExplicitMedia, pollsAdminsOnly } from "#records/group.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { InitialsAvatar } from "#ui/avatars/initials-avatar.tsx";
import { TextButton, VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import { silentDaysForClaim } from "../admin/admin-silence.ts";
import { showAddMembersSheet } from "./add-members-sheet.tsx";
import { confirmEndGroup, pickGroupAvatar, showGroupDescription } from "./admin-questions.ts";
import styles from "./group-info-sheet.module.css";
import { confirmLeaveGroup, showGroupRename, showOutcome } from "./group-questions.ts";
import { MemberList } from "./member-list.tsx";

/**
 * What the parts of the sheet share. `runs` is worked out once in `GroupInfoSheet`, so the opener
 * can't pass a role that is out of date by the next render.
 */
interface Shown {
  conversation: Conversation;
  group: Group;
  /** The user is an admin. */
  runs: boolean;
}

/**
 * Each entry ties a bit in `group.flags` to its words and to the name of the admin method that
 * sets it. `as const` keeps `operation` a literal type, which `admin[rule.operation]` in `Rule`
 * needs to compile. A further rule needs an entry here with a bit of its own, as the flag is also
 * the React key.
 */
const rules = [
  {
    flag: pollsAdminsOnly,
    title: "Only admins create polls",
    on: "Members can vote, not start polls.",
    off: "Every member can start a poll.",
    operation: "groupSetPollsAdminsOnly",
    needsModel: false,
  },
  {
    flag: noExplicitMedia,
    title: "No explicit media",
    on: "Photos and videos that may be explicit can't be sent here.",
    off: "Any photo or video can be sent here.",
    operation: "groupSetNoExplicitMedia",
    needsModel: true,
  },
] as const;

/** A group, and what the user may do in it. It follows what others change while it is open. */
export function GroupInfoSheet({ conversation, group, close }: Omit<Shown, "runs"> & PageProps) {
  const here = usePlace();
  // Nothing below reads `conversation.rev`, yet it belongs in the selection: a new revision
  // changes the result and draws the sheet again. Without it, a promotion or a rename by somebody
  // else would go unseen here.
  const [me] = useApp(({ relayAccountId }) => [relayAccountId, conversation.rev] as const);
  const { admins, ended, members } = group;
  const runs = isAdmin(group, me);
  const belongs = isMember(group, me);
  const shown = { conversation, group, runs };
  // The reason why there is nothing to leave, or undefined while the user can still leave. An
  // ended group is settled first, and the sending service is asked about the others. The last row
  // of the sheet is either this text or "Leave group".
  const outside = ended
    ? "This group has ended — read-only history."
    : here.app.groups.sending.refusalFor(group);
  // `confirmLeaveGroup` gives false both when the user cancels and when leaving fails. The sheet
  // closes on true alone, so after a failure the user still has it in front of them.
  const leave = async () => (await confirmLeaveGroup(here, conversation)) && close();
  return (
    <div className={styles.sheet}>
      <SheetGrabber />
      <div ref={scrollable} className={styles.content} data-testid="group-info-scroll" data-scrolls>
        <Header {...shown} />
        <Description {...shown} />
        <div className={styles.heading}>
          <Text as="h3">MEMBERS</Text>
          {runs && (
            <TextButton
              label="Add"
              icon="personAdd"
              onPressed={() => attempt(here, () => showAddMembersSheet(here, conversation))}
            />
          )}
        </div>
        <MemberList conversation={conversation} />
        <div className={styles.rest}>
          {!ended && rules.map((rule) => <Rule key={rule.flag} rule={rule} {...shown} />)}
          {runs && !ended && admins.length === 1 && members.length > 1 && (
            <Text as="p" className={styles.note} data-testid="group-sole-admin-hint">
              You are the only admin. Make one more member an admin, so the group can still be managed if you
              ever lose your devices and your words together.
            </Text>
          )}
          {belongs && !runs && !ended && <TakeOver {...shown} />}
          {runs && !ended && (
            <SheetLine
              icon="cancel"
              label="End group for everyone"
              danger
              onTap={() => attempt(here, () => confirmEndGroup(here, conversation))}
            />
          )}
          {outside === undefined ? (
            <SheetLine icon="logout" label="Leave group" danger onTap={() => attempt(here, leave)} />
          ) : (
            <Text as="p" className={styles.note}>
              {outside}
            </Text>
          )}
        </div>
      </div>
    </div>
  );
}

function Header({ conversation, group, runs }: Shown) {
  const here = usePlace();
  // `busy` lasts as long as the promise of `pickGroupAvatar`, and for that time a ring takes the
  // place of the avatar in the button.
  const pickPhoto = useAction(() => pickGroupAvatar(here, conversation));
  const avatar = <InitialsAvatar size={48} group avatarPath={group.avatarPath} />;
  return (
    <div className={styles.header}>
      {runs ? (
        <TipButton label="Group photo" className={styles.photo} onClick={() => pickPhoto.run()}>
          {pickPhoto.busy ? <ProgressRing size={28} /> : avatar}
        </TipButton>
      ) : (
        avatar
      )}
      <div className={styles.names}>
        <Text as="h2" verbatim maxLines={1}>
          {here.app.contacts.contactDisplay(conversation.contact)}
        </Text>
        <Text as="p" slots={[group.members.length]}>
          {group.members.length === 1
            ? "1 member · end-to-end encrypted"
            : "{0} members · end-to-end encrypted"}
        </Text>
      </div>
      {runs && (
        <IconButton
          icon="edit"
          label="Rename group"
          onClick={() => attempt(here, () => showGroupRename(here, conversation, "Renamed to ::{0}"))}
        />
      )}
    </div>
  );
}

/**
 * An admin gets a button that opens the editor, even with no description yet. Other members get
 * plain text, or nothing at all.
 */
function Description({ conversation, group: { description }, runs }: Shown) {
  const here = usePlace();
  // The user's own words are shown verbatim, while the invitation that stands in for an empty
  // description is one of the program's texts and goes through translation.
  const text = (
    <Text verbatim={description !== ""} maxLines={3} data-empty={description === ""}>
      {description || "Add a group description"}
    </Text>
  );
  // For an empty description this gives the empty string, which React draws as nothing, so no
  // empty paragraph is left behind.
  if (!runs) return description && <p className={styles.description}>{text}</p>;
  return (
    <button
      type="button"
      className={styles.editable}
      onClick={() => attempt(here, () => showGroupDescription(here, conversation))}
    >
      {text}
      <Icon name="edit" size={15} />
    </button>
  );
}

/** Members see a rule only while it binds them. */
function Rule({ conversation, group, rule, runs }: Shown & { rule: (typeof rules)[number] }) {
  const here = usePlace();
  // Flags share one number, so a rule is tested by its bit. With `flags` 2 and a rule whose flag
  // is 2, 2 & 2 is 2 and the rule is on; a rule with another single bit gives 0 and is off.
  const isOn = (group.flags & rule.flag) !== 0;
  // Nothing is set locally. The switch keeps showing `isOn` from the group, so a refused change
  // leaves it where it was and `showOutcome` tells why.
  const turn = (on: boolean) => showOutcome(here, (admin) => admin[rule.operation](conversation, on));
  // Chosen inside `useApp`, because `needsModel` looks at the app's state and its words can change
  // without a change to the group.
  const words = useApp((app) => {
    const chosen = isOn ? rule.on : rule.off;
    return rule.needsModel ? needsModel(app, chosen) : chosen;
  });
  if (runs)
    return (
      <VelmuraSwitchTile
        title={rule.title}
        subtitle={words}
        value={isOn}
        onChanged={(on) => attempt(here, () => turn(on))}
        contentPadding="0 18px"
      />
    );
  if (!isOn) return null;
  return (
    <div className={styles.locked}>
      <div className={styles.texts}>
        <Text className={styles.title}>{rule.title}</Text>
        <Text className={styles.subtitle}>{words}</Text>
      </div>
      <Icon name="lock" size={18} />
    </div>
  );
}

/**
 * Offers an ordinary member the admin role once the admins have been silent for long enough. The
 * sheet mounts it just for members who aren't admins of a group that hasn't ended.
 */
function TakeOver({ conversation, group }: Shown) {
  const here = usePlace();
  const { app } = here;
  // A dependency of the read below, though the read doesn't use it: each new revision counts the
  // silent days again, so the offer goes away when an admin writes.
  const { rev } = conversation;
  // biome-ignore lint/correctness/useExhaustiveDependencies: an admin may write while the sheet is open
  const { value: days } = useRead(
    () => app.groups.silence.groupAdminSilentDays(conversation),
    [app, conversation, rev],
  );
  const claim = useAction(() =>
    showOutcome(here, (admin) => admin.groupClaimAdmin(conversation), { failed: "Could not take over." }),
  );
  // `days` is undefined until the read has given a value, so nothing flashes up meanwhile. Exactly
  // `silentDaysForClaim` days are already enough.
  if (days === undefined || days < silentDaysForClaim) return null;
  return (
    <div className={styles.claim} data-testid="group-claim-admin">
      <Text as="p" slots={[days]}>
        {group.admins.length === 1
          ? "The admin has not written here for {0} days."
          : "No admin has written here for {0} days."}
      </Text>
      <VelmuraButton
        label="Take over as admin"
        kind="secondary"
        busy={claim.busy}
        onPressed={claim.run}
        testId="group-claim-admin-go"
      />
    </div>
  );
}
