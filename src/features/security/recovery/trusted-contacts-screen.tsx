/*
 * Shows who holds the pieces of the key and lets the user pick people for a new set. Holders
 * appears only while there is a set; Picker is there either way, since a new set replaces the old
 * one. Both work through recovery.pieces, which knows the holders and does the handing out and the
 * taking back, while the ticks live only in Picker.
 */
import { useEffect, useState } from "react";
import type { Conversation } from "#records/conversation.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { GradientButton, VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { TickRow } from "#ui/lists/tick-row.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { mayTakeWords } from "../words/open-recovery-phrase.ts";
import type { ShareHolder } from "./pieces.ts";
import styles from "./recovery-screens.module.css";
import { thresholdFor } from "./recovery-share.ts";
import { HeadedCard } from "./screen-parts.tsx";

/**
 * The label "Choose 3 to 5 people" and the card for too few candidates spell these bounds out, so
 * they have to change together.
 */
const fewest = 3;
const most = 5;

/** Who holds a piece of the user's key, and the choice of a new set. */
export function TrustedContactsScreen() {
  const hasSet = useApp(({ recovery }) => recovery.pieces.shareHolders.length > 0);
  return (
    <SettingsFrame title="Trusted contacts">
      <div className={styles.page}>
        <HeadedCard icon="people" title="A key in pieces">
          <Text as="p">
            Your recovery key is split into pieces and each piece goes to one person you trust, sealed, inside
            their Velmura. No single piece — or any number below the threshold — reveals anything. If you ever
            lose everything, ask enough of them to show you their piece and you are back. Nothing is kept on
            any server.
          </Text>
        </HeadedCard>
        {hasSet && <Holders />}
        <Text as="h3" className={styles.label}>
          {hasSet ? "Or choose a new set (replaces these)" : "Choose 3 to 5 people"}
        </Text>
        <Picker />
      </div>
    </SettingsFrame>
  );
}

function Holders() {
  const here = usePlace();
  const { pieces } = here.app.recovery;
  const holders = useApp(() => pieces.shareHolders);
  // Runs when the list appears. The void keeps the effect from returning what the call gives,
  // which React would take for a cleanup function.
  useEffect(() => void pieces.lookAfterHolders(), [pieces]);
  const remove = useAction(async () => {
    const sure = await velmuraConfirm(here, {
      icon: "undo",
      title: "Take all pieces back?",
      body: "Their pieces are deleted from their devices. Copies that were made elsewhere still work. You can hand out a new set any time.",
      confirmLabel: "Take back",
      cancelLabel: "Keep",
      danger: true,
    });
    if (sure) await pieces.removeTrustedContacts();
  });
  return (
    <>
      <Text as="h3" className={styles.label} slots={[pieces.shareThreshold, holders.length]}>
        {"Holding a piece · any {0} of {1} bring you back"}
      </Text>
      <ListPanel>
        {holders.map((holder) => (
          <HolderRow key={holder.i} holder={holder} />
        ))}
      </ListPanel>
      <VelmuraButton label="Take all pieces back" kind="danger" busy={remove.busy} onPressed={remove.run} />
    </>
  );
}

function HolderRow({ holder }: { holder: ShareHolder }) {
  const { held, i, isGone, name } = holder;
  const isLost = useApp(({ recovery }) => recovery.pieces.mayBeLost(holder));
  const lost = isGone
    ? "Piece {0} · gone, their account was deleted"
    : "Piece {0} · may be lost with their old device";
  // A possible loss outranks held: a holder whose device has the piece still gets the warning when
  // mayBeLost says so. isGone only chooses between the two texts for a loss and shows nothing by
  // itself.
  const [icon, state]: [IconName, string] = isLost
    ? ["warning", lost]
    : held
      ? ["checkCircle", "Piece {0} · held"]
      : ["schedule", "Piece {0} · sent, waiting for their device"];
  return <PanelRow icon={icon} danger={isLost} title={verbatim(name)} subtitle={[state, i]} />;
}

function Picker() {
  const here = usePlace();
  const { contacts, recovery } = here.app;
  const candidates = useApp(() => recovery.pieces.candidates);
  const [ticked, setTicked] = useState<readonly Conversation[]>([]);
  // The ticks are read through the present candidates, so a chat that stops being one no longer
  // counts, though ticked may still have it. Counting, toggling and handing out all go by chosen.
  const chosen = candidates.filter((chat) => ticked.includes(chat));

  function toggle(chat: Conversation): void {
    // Unticking works at any count, but a sixth tick is passed over while five are chosen. Both
    // start from chosen, which drops the ticks of former candidates.
    if (chosen.includes(chat)) setTicked(chosen.filter((one) => one !== chat));
    else if (chosen.length < most) setTicked([...chosen, chat]);
  }

  const setUp = useAction(async () => {
    // The user has to get past mayTakeWords before any piece is handed out. Otherwise it ends here
    // and the ticks stay.
    if (!(await mayTakeWords(here))) return;
    const problem = await recovery.pieces.setupTrustedContacts(chosen, thresholdFor(chosen.length));
    // After a problem the ticks stay, so that the same people can be tried again.
    if (!problem) setTicked([]);
    tellOutcome(
      here,
      problem,
      "Pieces sent. Each person is told in your chat with them; a tick shows when their device has it.",
    );
  });

  // Stands below the hooks, as React needs the same ones to run in each render while the number of
  // candidates may cross three.
  if (candidates.length < fewest) {
    return (
      <SurfaceCard inset={16}>
        <Text as="p">
          You need at least three accepted :Handles to split a key between. Connect with a few people first.
        </Text>
      </SurfaceCard>
    );
  }
  return (
    <>
      <RowsInSight
        name="Trusted contacts"
        items={candidates}
        keyOf={({ contact }) => contact.id}
        dividerIndent={72}
      >
        {(chat, tabIndex) => (
          <TickRow
            leading={<Avatar of={chat} size={42} />}
            name={contacts.contactDisplay(chat.contact)}
            ticked={chosen.includes(chat)}
            tabIndex={tabIndex}
            onToggle={() => toggle(chat)}
          />
        )}
      </RowsInSight>
      <div className={styles.centre}>
        <Text as="p" role="status" {...worded(countLine(chosen.length))} />
      </div>
      <GradientButton
        label="Hand out the pieces"
        busy={setUp.busy}
        onTap={chosen.length < fewest ? undefined : setUp.run}
      />
    </>
  );
}

/**
 * Below three it counts what is missing: 1 chosen asks for 2 more. From three on it names
 * thresholdFor of the count, the same number that setUp hands over, so the promise fits the
 * pieces.
 */
function countLine(chosen: number): Words {
  return chosen < fewest
    ? ["{0} chosen — pick {1} more", chosen, fewest - chosen]
    : ["Any {0} of these {1} can bring you back", thresholdFor(chosen), chosen];
}
