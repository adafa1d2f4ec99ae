import { Family } from "../app/family.ts";
import { unbuilt } from "../app/unbuilt.ts";

/** The people the user knows, those who ask, and those who are blocked. */
export class Contacts extends Family {
  requestIds = new Set<string>();
  blockedPeers = new Set<string>();

  /** Gives why it didn't work, for the user to read. */
  async addContact(_nickname: string, _accountId: string): Promise<string | undefined> {
    unbuilt();
  }

  /** Velmura's own account, whose key is built in. */
  isOfficial(accountId: string | undefined): boolean {
    return accountId === this.app.program.build.official.accountId;
  }

  /** This person wrote first and hasn't been answered yet. */
  isRequest(accountId: string): boolean {
    return this.requestIds.has(accountId);
  }

  isBlocked(accountId: string | undefined): boolean {
    return accountId !== undefined && this.blockedPeers.has(accountId);
  }
}
