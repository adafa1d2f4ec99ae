/*
 * Draws the shortcuts beside a message: those that the user chose in the settings and that also
 * apply to this message. A tap runs the action through attempt, with the place of the chat.
 */
import { forwardBubble } from "#features/sharing/forwarding/show-forward-picker.ts";
import type { Message } from "#records/message.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import type { Place } from "#ui/over/place.ts";
import { useChatPlace } from "../../../visit-scope.tsx";
import type { Target } from "../../bubble-props.ts";
import { canForwardNow, canTell } from "../what-applies.ts";
import { type MessageMenuItem, menuItem } from "./menu-items.ts";
import styles from "./quick-icons.module.css";
import { pickReaction } from "./reaction-row.tsx";

interface Shortcut extends MessageMenuItem {
  /**
   * Left out when the shortcut fits every message, as with Reply. tells is the answer of canTell
   * for the conversation, found once and handed in, so that a test needs no app state.
   */
  readonly applies?: (message: Message, tells: boolean) => boolean;
  readonly run: (here: Place, target: Target) => unknown;
}

/** In this order, whichever was switched on first. */
const shortcuts: readonly Shortcut[] = [
  { ...menuItem.react, label: "React", applies: (_, tells) => tells, run: pickReaction },
  { ...menuItem.reply, run: (_, { message, onReply }) => onReply(message) },
  { ...menuItem.forward, applies: canForwardNow, run: forwardBubble },
];

/** What the user wants to have beside each message. */
export function QuickIcons({ target }: { target: Target }) {
  const here = useChatPlace();
  const chosen = useApp(({ settings }) => settings.quickActions);
  const tells = useApp((app) => canTell(app, target.conversation));
  // With React and Reply chosen and tells false, only Reply is left. The fallback to true serves a
  // missing test alone: a false from applies stays false.
  const shown = shortcuts.filter(
    ({ key, applies }) => chosen.has(key) && (applies?.(target.message, tells) ?? true),
  );
  // Without this, an empty container would stand beside the message.
  if (shown.length === 0) return null;
  return (
    <div className={styles.icons}>
      {shown.map(({ key, label, icon, run }) => (
        <TipButton
          key={key}
          label={label}
          className={styles.icon}
          onClick={() => attempt(here, () => run(here, target))}
        >
          <GradientIcon name={icon} size={18} />
        </TipButton>
      ))}
    </div>
  );
}
