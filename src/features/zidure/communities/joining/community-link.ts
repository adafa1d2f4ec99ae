const scheme = "velmura-community:";

/** The address of a community, with the value of its link or one of its codes. */
export const communityLink = {
  of: (invite: string): string => scheme + invite,
  /** The link's value or code, or nothing for any other text. */
  inviteIn: (text: string): string | undefined =>
    text.startsWith(scheme) ? text.slice(scheme.length) : undefined,
};
