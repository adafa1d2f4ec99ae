import { day } from "#core/durations.ts";

/** A work account is made for its organisation, and joins once its owner has set it up. */
const joinsWithin = 7 * day;

/**
 * Whether an account that has joined an organisation was made for it. Any other is somebody's own: only a device that was stolen can have
 * put it there.
 */
export function isWorkAccount({ joined, made }: Record<"joined" | "made", number>): boolean {
  const wait = joined - made;
  return wait >= 0 && wait <= joinsWithin;
}
