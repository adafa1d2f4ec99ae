export const uncheckable =
  "This link could not be checked. Show a new code on this device and scan it again.";

/** Why a link didn't come about, for the user to read. */
export class LinkFailure extends Error {
  override readonly name = "LinkFailure";
  /** It is tried again with the same code. */
  readonly goesOn: boolean;

  constructor(message: string, { goesOn = false } = {}) {
    super(message);
    this.goesOn = goesOn;
  }
}
