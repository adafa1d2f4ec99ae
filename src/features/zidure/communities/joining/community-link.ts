import { inviteCode } from "#crypto/identity/invite-code.ts";

const scheme = "velmura-community:";

const linkForm = new RegExp(`${scheme}([\\w-]+)`);

/** The address of a community, with the value of its link or one of its codes. */
export const communityLink = {
  of: (invite: string): string => scheme + invite,
  inviteIn,
  /** Global, for `matchAll`. */
  pattern: new RegExp(`\\b${scheme}[\\w-]+`, "g"),
  /** The value of an address that is nothing else. */
  tryParse: (address: string) => (address.startsWith(scheme) ? address.slice(scheme.length) : undefined),
};

/** The value of a link, or a code, from what somebody wrote where they can also search for words. */
function inviteIn(text: string): string | undefined {
  // The link may be pasted with the words that "Share" puts around it.
  const [, invite] = linkForm.exec(text) ?? [];
  if (invite) return invite;
  // Words such as "market trends" are made of the same letters.
  const isWritten = /[\d-]/.test(text) || text === text.toUpperCase();
  return isWritten && inviteCode.looksLikeCode(text) ? text : undefined;
}
