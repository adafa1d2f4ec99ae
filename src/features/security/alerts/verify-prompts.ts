import { hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { readTime } from "#core/json.ts";

/** How long a prompt lasts when the relay doesn't say. */
const usualLife = 10 * minute;
/** Clocks differ, so a prompt is remembered for a while after its end. */
const afterEnd = hour;

/** Remembers which codes and sign-ins the user was shown, since the relay may send one more than once. */
export class VerifyPrompts extends Family {
  /** True the first time, false for a repeat. `until` is the prompt's end, as the relay wrote it. */
  noteVerifySeen(ticket: string, code: string, until: unknown): boolean {
    const { verifySeen } = this.app.rows;
    const now = this.app.connection.toldByRelay;
    for (const [key, kept] of verifySeen.all) if (kept < now) verifySeen.delete(key);
    const key = `${ticket}|${code}`;
    if (verifySeen.has(key)) return false;
    verifySeen.set(key, (readTime(until) ?? now + usualLife) + afterEnd);
    return true;
  }
}
