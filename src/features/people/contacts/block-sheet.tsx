/*
 * Shows a sheet of switches for one account: one hides the user's presence, the others block
 * everything or just messages, audio calls or video calls. Each switch is plain data with a
 * function that reads its state and one that changes it, and a single component draws them all.
 * The blocking switches look at the same state, so turning one can move others: with messages,
 * audio and video all on, "Block everything" is on too.
 */
import type { AppState } from "#core/hall.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./block-sheet.module.css";
import { blockAudio, blockMessages, blockVideo } from "./blocks.ts";

interface Switch {
  title: string;
  icon: IconName;
  /**
   * Runs as the selector of `useApp`, so it has to answer at once and change nothing.
   */
  isOn: (app: AppState, accountId: string) => boolean;
  turn: (app: AppState, accountId: string, on: boolean) => Promise<void>;
}

/**
 * Kept out of the list below because it stands between the two notes, and it changes the sharing
 * of presence, not the blocks.
 */
const hideOnline: Switch = {
  title: "Hide when I’m online",
  icon: "visibilityOff",
  isOn: ({ presence }, id) => presence.sharing.presenceHidden(id),
  turn: ({ presence }, id, on) => presence.sharing.setPresenceHidden(id, on),
};

const switches: Switch[] = [
  {
    title: "Block everything",
    icon: "block",
    isOn: ({ blocks }, id) => blocks.blocksEverything(id),
    // Turning this off clears the parts as well. `setBlocked(id, false)` would keep them, and with
    // all three set the switch would still be on.
    turn: ({ blocks }, id, on) => (on ? blocks.setBlocked(id, true) : blocks.clearAllBlocks(id)),
  },
  {
    title: "Block messages",
    icon: "chatBubble",
    isOn: ({ blocks }, id) => blocks.blocksMessages(id),
    // Turned off during a full block, this lets only messages through: 7 without 1 leaves 6, so
    // audio and video stay blocked. The two switches below work alike with their own bit.
    turn: ({ blocks }, id, on) => blocks.setBlockFlag(id, blockMessages, on),
  },
  {
    title: "Block audio calls",
    icon: "call",
    isOn: ({ blocks }, id) => blocks.blocksAudio(id),
    turn: ({ blocks }, id, on) => blocks.setBlockFlag(id, blockAudio, on),
  },
  {
    title: "Block video calls",
    icon: "videocam",
    isOn: ({ blocks }, id) => blocks.blocksVideo(id),
    turn: ({ blocks }, id, on) => blocks.setBlockFlag(id, blockVideo, on),
  },
];

/** Lets the user turn a person away, wholly or in part. */
export function showBlockSheet(here: Place, accountId: string): Promise<unknown> {
  return showVelmuraSheet(here, BlockSheet, { accountId }, { title: "Block — they are not told" });
}

function BlockSheet({ accountId }: { accountId: string }) {
  return (
    <div className={styles.sheet}>
      <Text as="p" className={styles.note}>
        Blocked calls go unanswered or show as busy; blocked messages simply never appear here.
      </Text>
      <BlockSwitch {...hideOnline} accountId={accountId} />
      <Text as="p" className={styles.note}>
        They stop seeing you online and your last seen — and you stop seeing theirs. Nothing tells them you
        changed it.
      </Text>
      {switches.map((one) => (
        <BlockSwitch key={one.title} {...one} accountId={accountId} />
      ))}
    </div>
  );
}

/**
 * Reads through `useApp` but writes through the app of the place, inside `attempt`, which is given
 * that place along with the change. The tile keeps no state of its own here, so it shows what
 * `isOn` answers.
 */
function BlockSwitch({ title, icon, isOn, turn, accountId }: Switch & { accountId: string }) {
  const here = usePlace();
  return (
    <VelmuraSwitchTile
      title={title}
      secondary={<IconOrb name={icon} size={36} />}
      contentPadding="0 20px"
      value={useApp((app) => isOn(app, accountId))}
      onChanged={(on) => attempt(here, () => turn(here.app, accountId, on))}
    />
  );
}
