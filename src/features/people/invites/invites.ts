import { day } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asInteger, asObject, readJsonObject } from "#core/json.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { inviteUri, type VelmuraInvite } from "./invite-link.ts";

const codeLife = 7 * day;
/** As long as the relay keeps letters: one with a code may come so much later than it was written. */
const lettersWait = 30 * day;
/** A code is reused for as long as it has at least this much time left. */
const freshFor = 6 * day;

/** Links by which people find each other, and the codes in them that let their friends write and call without asking. */
export class Invites extends Family {
  /** Codes in links that the user gave away, with their ends. */
  preAuthIssued = new Map<string, number>();
  /** Codes from links of others, by account: shown to them until they answer. */
  preAuthOut = new Map<string, string>();

  override async load(): Promise<void> {
    const stored = readJsonObject((await this.app.secureStore.preAuth.read()) ?? "");
    for (const [code, end] of Object.entries(asObject(stored?.issued) ?? {}))
      this.preAuthIssued.set(code, asInteger(end) ?? 0);
    for (const [account, code] of Object.entries(asObject(stored?.out) ?? {}))
      this.preAuthOut.set(account, String(code));
  }

  /** The book of decisions has them too, and isn't open before. */
  override storeOpened(): void {
    this.sweepPreAuth();
  }

  /** The user's own invite. None before the relay knows the account. */
  myInvite(): VelmuraInvite | undefined {
    const { handles, relayAccountId } = this.app;
    if (!relayAccountId) return undefined;
    return { accountId: relayAccountId, handle: handles.myHandle, preAuth: this.currentPreAuth() };
  }

  myInviteUri(): string | undefined {
    const invite = this.myInvite();
    return invite && inviteUri(invite);
  }

  sweepPreAuth(): void {
    const now = this.app.connection.toldByRelay;
    for (const [code, end] of this.preAuthIssued) {
      if (end + lettersWait > now) continue;
      this.preAuthIssued.delete(code);
      this.app.book.forget("codes", code);
    }
  }

  /** The code for a link that is given away now. It ends by the relay's clock, which says when letters with it came. */
  currentPreAuth(): string {
    this.sweepPreAuth();
    const now = this.app.connection.toldByRelay;
    // A code that a clock far ahead has dated would let people in for years.
    const isFresh = (left: number) => left > freshFor && left <= codeLife + day;
    for (const [code, end] of this.preAuthIssued) if (isFresh(end - now)) return code;
    const code = b64u(randomBytes(12));
    this.preAuthIssued.set(code, now + codeLife);
    this.#savePreAuth();
    this.app.aside("book_fail", this.app.book.decided("codes", code, now + codeLife));
    this.app.log("trust", "preauth_minted", { n: this.preAuthIssued.size });
    return code;
  }

  /** A code that this account gave away, and that held when the relay took what came with it. */
  vouches(code: string, relayAt = this.app.connection.toldByRelay): boolean {
    return relayAt < (this.preAuthIssued.get(code) ?? 0);
  }

  /** What every text to this account carries until its first answer. */
  preAuthWire(account: string): { pa?: string } {
    const code = this.preAuthOut.get(account);
    return code === undefined ? {} : { pa: code };
  }

  notePreAuthOut(account: string, code: string): void {
    this.preAuthOut.set(account, code);
    this.#savePreAuth();
  }

  /** Call when they have answered: the code no longer needs to be sent. */
  clearPreAuthOut(account: string): void {
    if (this.preAuthOut.delete(account)) this.#savePreAuth();
  }

  /** Takes codes over from a backup. */
  restore(issued: ReadonlyMap<string, number>, out: ReadonlyMap<string, string>): void {
    for (const [code, end] of issued) this.preAuthIssued.set(code, end);
    for (const [account, code] of out) this.preAuthOut.set(account, code);
    this.sweepPreAuth();
    this.#savePreAuth();
  }

  /** Not awaited: if a code is lost, its holder merely arrives as a request. */
  #savePreAuth(): void {
    const stored = {
      issued: Object.fromEntries(this.preAuthIssued),
      out: Object.fromEntries(this.preAuthOut),
    };
    this.app.aside("preauth_unsaved", this.app.secureStore.preAuth.keep(JSON.stringify(stored)));
  }
}
