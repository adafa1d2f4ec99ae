/*
 * Shows the rules notice by itself, with callbacks that do nothing.
 */
import { RulesNoticeCard } from "./rules-notice-card.tsx";

const nothing = () => {};

export function RulesNotice() {
  return <RulesNoticeCard onRead={nothing} onClose={nothing} />;
}
