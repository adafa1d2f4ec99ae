/*
 * Lets the user bring more people into a running call. Depending on the call, a tap leads to a
 * picker of chats, whose picks go in one batch to an add operation, or, in a group with a
 * membership of its own, to a sheet where members are rung one at a time. Free seats are the
 * call's capacity less those present, counted once when the picker or sheet opens. Refusals and
 * results are told in snacks.
 */
import { useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { VelmuraTargetPicker } from "#features/sharing/picker/target-picker.tsx";
import { type Conversation, isFocus, isGroup } from "#records/conversation.ts";
import { callOnly, type Group } from "#records/group.ts";
import { shownName } from "#records/shown-name.ts";
import { useAppData, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";
import { showVelmuraModal, showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useCallEnd } from "../../screen/use-call-end.ts";
import styles from "./add-to-call.module.css";

/**
 * What differs between the two kinds of call, so that one picker flow serves both.
 */
interface Adding {
  /** Gives a text for the user when it can't. */
  add: (accounts: string[]) => Promise<string | undefined>;
  /** The accounts that aren't offered. */
  without: ReadonlySet<string | undefined>;
  /** How many are on the call. */
  present: number;
  /**
   * The capacity is asked for with this, so it decides how many seats are left.
   */
  video: boolean;
}

const full = "This call is full.";

/** "Add" in a call between two. */
export async function addToOneToOneTap(here: Place): Promise<void> {
  const { calls, relayAccountId } = here.app;
  const call = calls.engine.current;
  if (!call) return;
  if (calls.engine.phase !== "active")
    return showVelmuraSnack(here, "People can be added once the call is connected.");
  await showAddHandlesToCall(here, {
    add: (accounts) => calls.people.addToOneToOneCall(accounts),
    without: new Set([call.peer, relayAccountId]),
    present: 2,
    video: call.video,
  });
}

/** "Add" in a group call. A group of its own takes anybody; in others, only their members are rung. */
export async function addToGroupCallTap(here: Place): Promise<void> {
  const { calls, groups, relayAccountId } = here.app;
  // Without a current call `gid` is undefined too, so the function ends before the default for
  // `video` matters.
  const { gid, video = false } = calls.group.current ?? {};
  const group = gid === undefined ? undefined : groups.groupOf(gid);
  if (!group) return;
  if ((group.flags & callOnly) === 0) return showRingGroupMembers(here, group, video);
  // Read once, at the tap. `addToCallOnlyCall` reads the participants afresh and can still refuse
  // if others have joined while the picker was open.
  const present = calls.group.infoFor(group.id)?.participants;
  await showAddHandlesToCall(here, {
    add: (accounts) => calls.people.addToCallOnlyCall(group.id, accounts),
    without: new Set([...(present ?? []), relayAccountId]),
    present: present?.size ?? 1,
    video,
  });
}

async function showAddHandlesToCall(here: Place, { add, present, video, without }: Adding): Promise<void> {
  const { app } = here;
  // With a capacity of 8, say, and 3 present, 5 seats are left, and the picker allows 5 picks.
  const seats = app.calls.people.callCapacity(video) - present;
  if (seats <= 0) return showVelmuraSnack(here, full);
  const targets = addToCallTargets(app, without);
  const picked = await showVelmuraModal<{ targets: Conversation[]; seats: number }, Conversation[]>(
    here,
    HandlePicker,
    { targets, seats },
  );
  if (!picked) return;
  // A contact without an account id turns into an empty array, which `flatMap` drops.
  const accounts = picked.flatMap(({ contact }) => contact.accountId ?? []);
  const failure = await add(accounts);
  // The screen of a call between two closes with it, and a failure afterwards must still be told.
  const where = here.gone ? new Place(app) : here;
  if (where.gone) return;
  if (failure) return showVelmuraSnack(where, failure, { kind: "error" });
  // One pick is told by name; three picks give "Ringing 3 people…".
  const [first, second] = picked;
  const rung: Words = second
    ? ["Ringing {0} people…", picked.length]
    : ["Ringing {0}…", first ? app.contacts.contactDisplay(first.contact) : ""];
  showVelmuraSnack(where, rung, { kind: "success" });
}

function HandlePicker({
  targets,
  seats,
  close,
}: { targets: Conversation[]; seats: number } & PageProps<Conversation[]>) {
  useCallEnd(close);
  return (
    <VelmuraTargetPicker
      targets={targets}
      verb="Add"
      titleIcon="personAdd"
      sendIcon="personAdd"
      maxPicks={seats}
      limitNote={addToCallSeatsNote(seats)}
      emptyView={<Text as="p">Everyone you could add is on the call already.</Text>}
      onSend={close}
      testId="call-add-picker"
    />
  );
}

/** People whom the user has a chat with, in the order of the chats. */
function addToCallTargets(
  { blocks, contacts, conversations }: AppState,
  without: ReadonlySet<string | undefined>,
): Conversation[] {
  // The account id is tested first, since the later checks need a defined one. `filter` keeps the
  // order of the chats.
  return conversations.chatConversations.filter(({ contact }) => {
    const { accountId } = contact;
    const isPerson = accountId !== undefined && !isGroup(contact) && !isFocus(contact);
    return (
      isPerson && !contacts.isOfficial(accountId) && !blocks.isBlocked(accountId) && !without.has(accountId)
    );
  });
}

/**
 * The sheet passes 0 once its seats are used up, and that takes the plural form.
 */
function addToCallSeatsNote(seats: number): Words {
  return seats === 1
    ? "This call has room for one more person."
    : ["This call has room for {0} more people.", seats];
}

async function showRingGroupMembers(here: Place, group: Group, video: boolean): Promise<void> {
  const { blocks, calls, relayAccountId } = here.app;
  const present = calls.group.infoFor(group.id)?.participants ?? new Set();
  // `ringMember` refuses participants and blocked members, so a button for them would do nothing.
  const members = group.members.filter(
    (account) => account !== relayAccountId && !present.has(account) && !blocks.isBlocked(account),
  );
  // Tested before the seats, so that a full call with every member on it gives this reason and not
  // that it is full.
  if (members.length === 0) return showVelmuraSnack(here, "Everyone in the group is on the call.");
  const seats = calls.people.callCapacity(video) - present.size;
  if (seats <= 0) return showVelmuraSnack(here, full);
  await showVelmuraSheet(
    here,
    RingSheet,
    { members, seats },
    { title: ["Add from {0}", shownName(group.name)] },
  );
}

function RingSheet({ close, members, seats }: { members: readonly string[]; seats: number } & PageProps) {
  useCallEnd(close);
  const { calls } = useAppState();
  // Members rung since this sheet was opened. It starts empty at each opening.
  const [rung, setRung] = useState<readonly string[]>([]);
  // In the order of `members`, because the rows look up their label by index.
  const labels = useAppData(({ contacts }) => members.map((member) => contacts.groupSenderLabel(member)));
  // `seats` stays as it was at the opening, so each ring takes one off: 3 seats and 2 rung leave
  // 1. Whoever then joins isn't counted a second time. At 0 the remaining buttons lose their
  // action.
  const free = Math.max(0, seats - rung.length);
  const ring = (member: string) => {
    // Only a ring that went out uses up a seat. If the member has joined meanwhile, or the call is
    // over, the button stays.
    if (calls.group.live?.ringMember(member)) setRung([...rung, member]);
  };
  return (
    <div className={styles.sheet}>
      <p>
        <Text>Only people in this group can be added.</Text> <Text {...worded(addToCallSeatsNote(free))} />
      </p>
      <ul>
        {members.map((member, at) => (
          <li key={member} data-testid={`gcall-add-${member}`}>
            <Icon name="person" size={20} />
            <Text verbatim maxLines={1} className={styles.name}>
              {labels[at] ?? ""}
            </Text>
            {rung.includes(member) ? (
              <Text className={styles.ringing}>Ringing…</Text>
            ) : (
              <VelmuraButton
                icon="call"
                label="Ring"
                kind="secondary"
                onPressed={free > 0 ? () => ring(member) : undefined}
              />
            )}
          </li>
        ))}
      </ul>
    </div>
  );
}
