/*
 * Wraps a row of the chat so that it can be pulled to either side, with a hint for each. What a
 * pull to the left does is worked out from the message, its chat and whether anybody would hear of
 * a change. A side that gets `undefined` has no action, as with a reply to a deleted message.
 */
import type { ReactNode } from "react";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { type Swipe, Swipeable } from "#ui/gestures/swipeable.tsx";
import { tr } from "#ui/language/tr.ts";
import { Text } from "#ui/text/text.tsx";
import { useChatPlace } from "../../visit-scope.tsx";
import type { Target } from "../bubble-props.ts";
import { runDelete } from "./delete.tsx";
import { editDialog } from "./edit.ts";
import styles from "./swipe-wrap.module.css";
import { type BubbleSwipeAction, canTell, swipeActionOf } from "./what-applies.ts";

/** A row is pulled to the right to answer it, and to the left to change it or to be rid of it. */
export function SwipeWrap({ target, children }: { target: Target; children: ReactNode }) {
  const here = useChatPlace();
  const { conversation, message, onReply } = target;
  // False for a blocked contact or a group that is shut. An own text then has no swipe to the
  // left, instead of an edit that reaches nobody.
  const tells = useApp((app) => canTell(app, conversation));
  const reply = {
    hint: <SwipeHint edge="left" icon="reply" label={tr("reply")} />,
    onSwipe: () => onReply(message),
  };
  // Being a full `Record`, it makes the type checker ask for an entry when an action is added.
  const toLeft: Record<BubbleSwipeAction, Swipe | undefined> = {
    edit: {
      hint: <SwipeHint edge="right" icon="edit" label="Edit" />,
      onSwipe: () => attempt(here, () => editDialog(here, target)),
    },
    deleteForMe: {
      hint: <SwipeHint edge="right" icon="deleteOutline" label="Delete for me" danger />,
      // A swipe is easily made by accident.
      onSwipe: () => attempt(here, () => runDelete(here, target, "me", { force: true })),
    },
    none: undefined,
  };
  return (
    <Swipeable
      toRight={message.deleted ? undefined : reply}
      toLeft={toLeft[swipeActionOf(message, conversation, tells)]}
      threshold={0.28}
      testId={`bubbleswipe-${message.id}`}
    >
      {children}
    </Swipeable>
  );
}

interface SwipeHintProps {
  edge: "left" | "right";
  icon: IconName;
  label: string;
  danger?: boolean;
}

/**
 * `edge` is used directly as the CSS value of `justifyContent`. React writes `data-danger` as
 * "true" or "false", so styles must match its value, not its presence.
 */
function SwipeHint({ edge, icon, label, danger = false }: SwipeHintProps) {
  return (
    <div className={styles.hint} style={{ justifyContent: edge }} data-danger={danger}>
      <Icon name={icon} size={20} />
      <Text>{label}</Text>
    </div>
  );
}
