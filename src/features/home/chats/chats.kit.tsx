/*
 * Renders sample columns of the pieces shown around the chat list: the cards above it, the states
 * of an empty list and the selector for the second line. The cards get fixed props instead of
 * facts from the app, and their buttons lead nowhere.
 */
import {
  EmptyPicker,
  LoadingState,
  NoMatches,
  UnreadableHistory,
} from "#features/people/contacts/empty-states.tsx";
import kit from "#ui/kit/kit.module.css";
import { ChatLine2Selector } from "./row/chat-line2-selector.tsx";
import {
  NetStatusCard,
  NotifOffCard,
  RestoreNoticeCard,
  RingBlockedCard,
  WorkEndsCard,
} from "./status-cards.tsx";

/**
 * Stands in wherever a card demands a handler.
 */
const nothing = () => {};

/**
 * NotifOffCard appears twice, since `refused` can be true or undefined.
 */
export function AboveTheChats() {
  return (
    <div className={kit.columns}>
      <NetStatusCard verdict="unreachable" />
      <WorkEndsCard at={Date.UTC(2026, 2, 5)} />
      <NotifOffCard refused onTurnOn={nothing} />
      <NotifOffCard refused={undefined} onTurnOn={nothing} />
      <RingBlockedCard onOpen={nothing} />
      <RestoreNoticeCard onDismiss={nothing} />
    </div>
  );
}

export function NobodyListed() {
  return (
    <div className={kit.columns}>
      <LoadingState />
      <NoMatches query="Bea" />
      <EmptyPicker />
      <UnreadableHistory />
    </div>
  );
}

export function SecondLineOfChats() {
  return (
    <div className={kit.column}>
      <ChatLine2Selector />
    </div>
  );
}
