/*
 * Turns the reason why the relay refuses this device into a card with a title, an explanation and
 * buttons for the ways out. The steps are constants that get the card's place as an argument when
 * they run, so they hold no state. The reason and two flags of the app's devices decide which
 * steps are shown. All buttons share one action, so none can be tapped while a step is under way.
 */
import { type TurnedAway, turnedAwayTitles } from "#features/messaging/connection/relay-connection.ts";
import styles from "#features/security/new-words/rotation-notice.module.css";
import { confirmDelete } from "#features/security/relay-account/confirm-delete.ts";
import { openTypeWords } from "#features/security/words/open-type-words.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";

const LinkDeviceScreen = lazyView(() => import("../link/link-device-screen.tsx"), "LinkDeviceScreen");

interface Step {
  /**
   * Also the React key of the button, so two steps on one card need different labels.
   */
  label: string;
  danger?: boolean;
  run: (here: Place) => unknown;
}

const joinAgain: Step = {
  label: "Join again",
  run: async (here) => tellOutcome(here, await here.app.devices.joinAgain()),
};
const linkAgain: Step = {
  label: "Link it again",
  run: ({ app, layer }) => app.pages.open(LinkDeviceScreen, {}, { layer }),
};
const typeWords: Step = { label: "Type my 12 words", run: openTypeWords };
const erase: Step = { label: "Delete what is here", danger: true, run: confirmDelete };
/** How a removed device comes back. */
const withWords = [joinAgain];
const withOldWords = [linkAgain];
/**
 * The order here is the order of the buttons on the card.
 */
const withoutWords = [linkAgain, typeWords];
const useHere: Step = { label: "Use it here", run: ({ app }) => app.connection.comeBack() };

const texts: Readonly<Record<TurnedAway, string>> = {
  device_removed:
    "You can still read the chats that are here. Nothing is sent or received until this device is part of the account again.",
  device_unknown:
    "You can still read the chats that are here, and they stay. First open Velmura on the device that has your 12 words, and see that it uses this relay too. Then link this one again.",
  in_use_elsewhere:
    "Only one of the two can be connected. If you have made no copy, somebody else may have. Then open Velmura on another of your devices, and remove this one from your account there.",
};

/** The relay doesn't let this device in, and the user can change that. */
export function TurnedAwayCard({ why }: { why: TurnedAway }) {
  const here = usePlace();
  // `linkedWithoutWords` is tested first, so it decides when both flags are set. Joining again is
  // offered only when neither is.
  const back = useApp(({ devices: { linkedWithoutWords, wordsRetired } }) => {
    if (linkedWithoutWords) return withoutWords;
    return wordsRetired ? withOldWords : withWords;
  });
  const { busy, run } = useAction((step: Step) => step.run(here));
  // Deleting comes last, and is not offered while the device is merely in use elsewhere. A removed
  // device with neither flag set gets "Join again" and "Delete what is here"; `in_use_elsewhere`
  // gets "Use it here" alone.
  const steps = why === "in_use_elsewhere" ? [useHere] : [...back, erase];
  return (
    <GlassCard inset={16} radius={12} testId={why}>
      <div className={styles.card} data-alert role="status">
        <Icon name="warning" />
        <div>
          <Text as="h3">{turnedAwayTitles[why]}</Text>
          <Text as="p">{texts[why]}</Text>
        </div>
        <div className={styles.buttons}>
          {steps.map((step) => (
            <VelmuraRowAction
              key={step.label}
              label={step.label}
              kind={step.danger ? "danger" : "primary"}
              onTap={busy ? undefined : () => run(step)}
            />
          ))}
        </div>
      </div>
    </GlassCard>
  );
}
