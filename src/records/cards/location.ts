import type { Build } from "#build";
import { readInteger } from "#core/json.ts";

/** In degrees. */
export interface Position {
  readonly lat: number;
  readonly lon: number;
}

/** In the place of its end time, for a live share that was stopped. */
export const liveStopped = 1;

/** The text of a location message that was sent once. */
export function locText({ lat, lon }: Position): string {
  return `${lat.toFixed(6)},${lon.toFixed(6)}`;
}

export function liveLocText(until: number, position: Position): string {
  return `${locText(position)},live,${until}`;
}

/** The text of a shared location once the share is over. */
export function stoppedLocText(text: string): string {
  const [lat = 0, lon = 0] = text.split(",", 2).map(readDegrees);
  return liveLocText(liveStopped, { lat, lon });
}

/** When a live share ends; 0 for a location that was sent once. */
export function liveUntilOf(text: string): number {
  const [, , mark, until] = text.split(",", 4);
  return (mark === "live" && readInteger(until)) || 0;
}

/** Whether it is live and nobody has stopped it. Its time may be over all the same. */
export function isRunning(text: string): boolean {
  return liveUntilOf(text) > liveStopped;
}

export function positionOf(text: string): Position | undefined {
  const [lat, lon] = text.split(",", 2).map(readDegrees);
  return lat === undefined || lon === undefined ? undefined : { lat, lon };
}

/** The page that shows it on a map. */
export function mapsAddress({ lat, lon }: Position, { hosts }: Pick<Build, "hosts">): string {
  const decimal = (degrees: number) => (Number.isInteger(degrees) ? degrees.toFixed(1) : String(degrees));
  return `https://${hosts.maps}/maps/search/?api=1&query=${decimal(lat)},${decimal(lon)}`;
}

function readDegrees(text: string): number | undefined {
  // `Number` alone would read an empty text as 0.
  const degrees = text.trim() ? Number(text) : Number.NaN;
  return Number.isFinite(degrees) ? degrees : undefined;
}
