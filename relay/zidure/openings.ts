import type { Store } from "../server/disk/store.ts";

/** Parts of the public side that stay closed until whoever runs the relay opens them. */
const parts = ["ads", "broadcasts", "wallet"] as const;
export type OpenedPart = (typeof parts)[number];

export const openingsTable = "CREATE TABLE openings (part TEXT PRIMARY KEY) STRICT, WITHOUT ROWID;";

/** Whether a part of the service was opened. It is asked anew each time, since that may change while the relay runs. */
export function isOpened(store: Store, part: OpenedPart): boolean {
  return store.get("SELECT 1 FROM openings WHERE part = ?", part) !== undefined;
}

/** Gives what the command line says of it. */
export function setOpened(store: Store, named: string, open: boolean): string {
  const part = parts.find((one) => one === named);
  if (!part) return `There is no such part. They are called ${parts.join(", ")}.`;
  store.run(
    open ? "INSERT OR IGNORE INTO openings (part) VALUES (?)" : "DELETE FROM openings WHERE part = ?",
    part,
  );
  return `"${part}" is ${open ? "open" : "closed"}. Devices learn of it when they next connect.`;
}
