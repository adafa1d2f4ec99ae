/*
 * Renders one card for each of three reasons for being turned away, inside a single columns
 * container.
 */
import kit from "#ui/kit/kit.module.css";
import { TurnedAwayCard } from "./turned-away-card.tsx";

export function DevicesThatWereTurnedAway() {
  return (
    <div className={kit.columns}>
      <TurnedAwayCard why="device_removed" />
      <TurnedAwayCard why="device_unknown" />
      <TurnedAwayCard why="in_use_elsewhere" />
    </div>
  );
}
