/** What stands in a chat when something is odd about the keys of the person there. */
export const keyNotices = {
  safetyNumberChanged: (name: string) =>
    `${name}’s safety number changed. That usually means they reinstalled Velmura or moved to a new device — but it is also what interception looks like. Compare safety numbers before you send anything sensitive.`,
  compareAgain: (name: string) =>
    `The safety number with ${name} now covers their post-quantum key as well. Compare it again to keep them verified.`,
  // Also what a chat says when a published identity key was refused, as the test with the forged
  // bundle shows.
  signingKeyRefused: (name: string) =>
    `Velmura refused a changed signing key for ${name}. Nothing was accepted, and nothing is broken on your side — but if they really did reinstall, remove and re-add them so the new key is learned cleanly.`,
  // For a "green" verdict of `judgeMove`: a device known for long has signed for the move too.
  movedAndVouched: (name: string) =>
    `${name} moved to new recovery words. The move was signed with their old key and confirmed by Velmura. Their safety number has changed; compare it again to keep them verified.`,
  // For an "amber" verdict, which also comes when the statement took the slow lane or names no
  // device.
  moved: (name: string) =>
    `${name} moved to new recovery words. The move was signed with their old key, but not by a device of theirs this device has known for 3 days. Confirm it with them in person or on a call before you send anything sensitive.`,
  // `tellFrozen` puts this in a chat once and notes which chat it was.
  twoMoves: (name: string) =>
    `Velmura saw two different moves to new recovery words for ${name}, so it accepted neither and will not send to them. Compare safety numbers with them in person.`,
  pqDowngradeRefused: (name: string) =>
    `Velmura did not send to ${name}: the post-quantum key their app has always published was missing from what the server sent, and a chat with them is never weakened without it. Their app may be failing its post-quantum self-test, or someone between you is trying to weaken the encryption. Ask them to open the latest Velmura; every send checks again.`,
};

export type KeyNotice = keyof typeof keyNotices;
/**
 * `Object.keys` is typed as plain strings, hence the cast.
 */
export const everyKeyNotice = Object.keys(keyNotices) as KeyNotice[];

/** Whether a text is this notice. Whoever it is about may have been called otherwise then. */
export function isNotice(kind: KeyNotice, text: string): boolean {
  // A line break stands in for the name and splits the text around it. For `compareAgain` that
  // gives "The safety number with " and " now covers…". So a notice must hold the name exactly
  // once and no line break of its own. Where it begins with the name, `before` is empty and the
  // ending alone decides.
  const [before = "", after = ""] = keyNotices[kind]("\n").split("\n");
  return text.startsWith(before) && text.endsWith(after);
}
