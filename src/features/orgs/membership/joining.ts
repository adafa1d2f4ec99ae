import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asObjects, asText } from "#core/json.ts";
import { inviteCode } from "#crypto/identity/invite-code.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { b64u, fromBase64, toBase64, unb64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { pathOf } from "#net/address.ts";
import type { Timer } from "#platform/clock.ts";
import { shownName } from "#records/shown-name.ts";
import { isWorkAccount } from "#records/work-account.ts";
import type { OrgPairs } from "../orgs.ts";
import { newMembership } from "../records/membership.ts";
import {
  decodePending,
  encodePending,
  type OrgCodeInfo,
  type OrgPending,
  readCodeInfo,
} from "../records/pending.ts";
import { readPerson } from "../records/person.ts";
import { isSector } from "../records/sectors.ts";
import { mayPass, noAnswer, refusalCode, refusalSentence, whyNot } from "./refusals.ts";
import { type OrgSigner, orgRequests } from "./requests.ts";

const longestName = 80;
const retryPause = minute;
const ownAccount =
  "This is your own account, and a work account has to be another one. Choose “Work account” again, and set up a new account there.";
export const badName = "Give the organisation a name of 2 to 80 letters.";

/** Whether an organisation may be called so. */
export function isOrgName(name: string): boolean {
  const { length } = name.trim();
  return length >= 2 && length <= longestName;
}

/** How an account gets its membership. Each operation gives why it didn't work. */
export class OrgJoining extends Family {
  /** What became of the step that waited for this account to be set up, when it has failed for good. */
  finishError: string | undefined;
  /** The organisation for which this account is made, until it is in. */
  beginsFor: string | undefined;
  /** It was there before, and waits for its words: what the user has is a restore code. */
  isBack = false;
  #finishing = false;
  #retry: Timer | undefined;
  /** A code that got no answer yet. It works once, and the service doesn't tell what a used one was for. */
  readonly #unanswered = this.app.secureStore.org("org_code");
  /** `finishError`, until the user has read it. */
  readonly #unread = this.app.secureStore.org("org_unread");
  /** The id of the organisation in which the user is, as they have said here. */
  readonly #backIn = this.app.secureStore.org("org_back");
  /** The id and directory key of an organisation whose making got no answer yet. */
  readonly #begun = this.app.secureStore.org("org_begun");

  override async load(): Promise<void> {
    this.finishError = await this.#unread.read();
    const pending = await this.#pending();
    this.beginsFor = pending && shownName(pending.info?.name ?? pending.name);
    this.isBack = pending?.info?.role === "restore";
  }

  override joined(): void {
    this.finishSoon();
  }

  /** The reason is still shown until Velmura starts again. */
  noteErrorRead(): void {
    this.app.aside("org_unread_kept", this.#unread.remove());
  }

  /** What may pass is tried again after a minute. */
  finishSoon(): void {
    this.#retry?.stop();
    this.#retry = undefined;
    void this.app.aside("org_finish_fail", this.finishPending());
    void this.app.aside("org_come_back_fail", this.#comeBack());
  }

  #tryAgain(): void {
    this.#retry ??= this.app.clock.after(retryPause, () => this.finishSoon());
  }

  /** The user says that they are in the organisation of which this device has only heard. */
  async comeBack(): Promise<string | undefined> {
    await this.#backIn.save(this.app.orgs.admission?.id);
    return this.#comeBack();
  }

  /**
   * The account has joined on another device, or before it came back here with its words. So this one is a member too. Where a stolen device
   * may have made the organisation up, the user has to say so first.
   */
  async #comeBack(): Promise<string | undefined> {
    const { accounts, clock, log, orgs } = this.app;
    const { admission, told } = orgs;
    const by = admission && orgs.service.signerFor(admission.id, admission.pairs.mark);
    if (orgs.membership || !told || !by) return undefined;
    try {
      const { members } = await orgs.service.ask(orgRequests.directory(by));
      if ((await this.#backIn.read()) !== by.org && !(await this.#isMadeFor(by, members))) return undefined;
    } catch (error) {
      const problem = whyNot(this.app, error);
      if (refusalCode(error) === "offboarded") await orgs.follow(null);
      else if (mayPass(this.app, problem)) this.#tryAgain();
      return problem;
    }
    // Somebody may have entered a restore code meanwhile.
    if (orgs.membership || this.app.ended.aborted) return undefined;
    const { id, pairs, sector } = admission;
    const joined = { id, name: told.name, sector, role: "member", dirKey: unb64u(admission.dirKey) };
    await orgs.keepPairs(pairs);
    await orgs.keep({ ...newMembership(joined, clock.now()), rules: told.rules, peers: told.peers });
    if (!orgs.archiveKey) await orgs.keepArchiveKey(orgs.toldArchiveKey);
    log("org", "org_come_back", { sector });
    // The directory also tells which role the user has.
    orgs.directory.refreshSoon();
    await accounts.rememberAccount();
    return undefined;
  }

  /**
   * Work accounts join when they are made, and a device that is stolen later can't make that up. The mark has to come of the account's own
   * words: as anybody else, somebody could have joined in time, and put that into the profile later.
   */
  async #isMadeFor({ mark, org }: OrgSigner, members: unknown): Promise<boolean> {
    const { orgs, relay } = this.app;
    const joined = asObjects(members).find(({ m }) => m === mark)?.joined;
    if (typeof joined !== "number" || orgs.service.signerFor(org)?.mark !== mark) return false;
    const made = await relay.madeAt();
    return made !== undefined && isWorkAccount({ joined, made });
  }

  /** Forgets that the account in this slot was an old one: it went no further, and a new one may begin. */
  override async accountForgotten(): Promise<void> {
    await this.#amendPending({ isOld: undefined });
  }

  /** If this slot is that of a new work account, the one in another slot does what this one was for. */
  async handOverTo(other: string): Promise<void> {
    const pending = await this.#amendPending({ slot: other, isOld: true });
    if (pending) this.app.log("org", "org_hand_over", { mode: pending.mode });
  }

  /** The account that comes into this slot was there before, and is on other devices too. */
  async noteOldAccount(): Promise<void> {
    await this.#amendPending({ isOld: true });
  }

  /** What waits for the account in this slot. */
  async #pending(): Promise<OrgPending | undefined> {
    const { program, slot } = this.app;
    const pending = decodePending(await program.accountSlots.orgPending());
    return pending?.slot === slot ? pending : undefined;
  }

  async #amendPending(changes: Partial<OrgPending>): Promise<OrgPending | undefined> {
    const pending = await this.#pending();
    if (pending) await this.app.program.accountSlots.setOrgPending(encodePending({ ...pending, ...changes }));
    return pending;
  }

  /** Does what the user had begun before this account was there. */
  async finishPending(): Promise<void> {
    const { accounts, log, onboarding, orgs, program, relayAccountId } = this.app;
    // The organisation is told the account and its name, so both have to be there.
    if (this.#finishing || !onboarding.onboarded || !relayAccountId) return;
    this.#finishing = true;
    try {
      const pending = await this.#pending();
      if (!pending) return;
      const { mode } = pending;
      // When the last try was cut off, all may have been done but the note of it.
      const isDone = orgs.membership !== undefined && !pending.isOld;
      // A full disk may have refused it.
      if (isDone && orgs.membership) await orgs.keep(orgs.membership);
      const problem = isDone ? undefined : (this.#whyNotThis(pending) ?? (await this.#finish(pending)));
      if (this.app.ended.aborted) return;
      if (mayPass(this.app, problem)) {
        // The user can do something about a wrong date, so they read of it meanwhile.
        this.finishError = problem === noAnswer ? undefined : problem;
        this.app.changed();
        this.#tryAgain();
        return log("org", "org_finish_later", { mode });
      }
      await this.app.aside("org_unread_kept", problem ? this.#unread.save(problem) : this.#unread.remove());
      await program.accountSlots.setOrgPending(undefined);
      this.beginsFor = undefined;
      this.finishError = problem;
      log("org", "org_finish", { mode, ok: problem === undefined });
      await accounts.rememberAccount();
      this.app.changed();
    } finally {
      this.#finishing = false;
    }
  }

  /** Makes an organisation, with this account as its first admin. */
  async create(name: string, sector: string): Promise<string | undefined> {
    const { log, orgs } = this.app;
    const called = name.trim();
    if (!isOrgName(called) || !isSector(sector)) return badName;
    const { id, dirKey } = await this.#newKeys();
    const pairs = orgs.pairsFor(id);
    const by = pairs && orgs.service.signerFor(id, pairs.mark);
    if (!by) return noAnswer;
    const label = orgSeal.seal(dirKey, by.org, "label", "Admin");
    try {
      const entry = this.#entry(by, dirKey);
      await orgs.service.ask(orgRequests.create(by, { name: called, sector, label, entry }));
      await this.#enter({ id, name: called, sector }, "admin", dirKey, pairs);
    } catch (error) {
      // The account has moved to new words since, and is a stranger there.
      if (refusalCode(error) === "taken") await this.app.aside("org_begun_kept", this.#begun.remove());
      return whyNot(this.app, error);
    }
    await this.app.aside("org_begun_kept", this.#begun.remove());
    log("org", "org_create", { sector });
    return undefined;
  }

  /**
   * The keys of an organisation that is being made. Each try takes the same ones: with others, an answer that got lost would leave a second
   * organisation behind.
   */
  async #newKeys(): Promise<{ id: string; dirKey: Uint8Array }> {
    const [id, key] = (await this.#begun.read())?.split(" ") ?? [];
    if (id && key) return { id, dirKey: unb64u(key) };
    const made = { id: b64u(randomBytes(16)), dirKey: orgSeal.newDirectoryKey() };
    await this.#begun.save(`${made.id} ${b64u(made.dirKey)}`);
    return made;
  }

  /** What a code is for. It works without a membership. */
  async lookup(typed: string): Promise<{ info: OrgCodeInfo } | { error: string }> {
    if (!inviteCode.looksLikeCode(typed)) return { error: refusalSentence(this.app, "no_code") };
    const code = inviteCode.codeOf(typed);
    const tried = decodePending(await this.#unanswered.read());
    if (tried?.info && tried.code === code) return { info: tried.info };
    const hash = orgSeal.codeHex(code);
    try {
      return { info: readCodeInfo(await this.app.orgs.service.look(pathOf`/api/org/code/${hash}`)) };
    } catch (error) {
      return { error: whyNot(this.app, error) };
    }
  }

  /** With a code that was looked up. One that brings a member back works for that member alone. */
  async join(code: string, info: OrgCodeInfo): Promise<string | undefined> {
    await this.#unanswered.save(encodePending({ slot: this.app.slot, mode: "join", code, info }));
    let problem: string | undefined = noAnswer;
    for (const pairs of await this.#pairsIn(info.id)) {
      problem = await this.#join(code, info, pairs);
      if (problem !== refusalSentence(this.app, "not_yours")) break;
    }
    if (problem !== noAnswer) await this.app.aside("org_code_kept", this.#unanswered.remove());
    return problem;
  }

  /**
   * Whoever has moved to other words since they joined is known there by what came of the earlier ones. On a new computer, only what their
   * devices have told has that.
   */
  async #pairsIn(org: string): Promise<OrgPairs[]> {
    const { orgs, secureStore } = this.app;
    const { admission } = orgs;
    const formers = (await secureStore.formerKeys.read()).toReversed();
    return [
      orgs.pairsFor(org),
      ...formers.map(({ echo }) => orgs.pairsFor(org, fromBase64(echo))),
      admission?.id === org ? admission.pairs : undefined,
    ].filter((pairs) => pairs !== undefined);
  }

  async #join(code: string, info: OrgCodeInfo, pairs: OrgPairs): Promise<string | undefined> {
    const { log, orgs } = this.app;
    const { id, role, sector } = info;
    const isBack = role === "restore";
    const keys = keysIn(info, code);
    if (!keys) return refusalSentence(this.app, "no_code");
    const by = orgs.service.signerFor(id, pairs.mark);
    if (!by) return noAnswer;
    try {
      const listed = isBack ? await this.#listedHandle(by, keys.directoryKey) : undefined;
      const entry = this.#entry(by, keys.directoryKey, listed);
      const request = orgRequests.join(by, orgSeal.codeHex(code), entry);
      const given = asText((await orgs.service.ask(request)).role);
      // Before the membership: with that alone, the duties would take this key for lost.
      if (keys.archiveKey) await orgs.keepArchiveKey(toBase64(keys.archiveKey));
      await this.#enter(info, given ?? (isBack ? "member" : role), keys.directoryKey, pairs);
    } catch (error) {
      return whyNot(this.app, error, { noCode: isBack ? "not_yours" : "no_code" });
    }
    if (isBack) log("org", "org_restore", { sector });
    else log("org", "org_join", { sector, role });
    return undefined;
  }

  /**
   * Whoever is asked to set up an account may type the words of their own, or link this device to it. An organisation that takes out a
   * member has the account deleted, and that would end it in the other slot and on other devices as well.
   */
  #whyNotThis({ info, isOld }: OrgPending): string | undefined {
    const { devices, program, relayAccountId, slot } = this.app;
    const isOwn =
      isOld ||
      devices.linkedWithoutWords ||
      program.accountSlots.entries.some(
        (entry) => entry.slot !== slot && entry.accountId === relayAccountId && entry.orgId === undefined,
      );
    return isOwn && info?.role !== "restore" ? ownAccount : undefined;
  }

  #finish({ code, info, mode, name = "", sector = "enterprise" }: OrgPending): Promise<string | undefined> {
    if (mode === "create") return this.create(name, sector);
    return code && info ? this.join(code, info) : Promise.resolve(undefined);
  }

  async #enter(
    { id, name, sector }: Pick<OrgCodeInfo, "id" | "name" | "sector">,
    role: string,
    dirKey: Uint8Array,
    pairs: OrgPairs,
  ): Promise<void> {
    const { clock, orgs } = this.app;
    await orgs.keepPairs(pairs);
    const { membership } = orgs;
    // A code may also make a member an admin, or bring back the key of their backups.
    const isIn = membership?.id === id && membership.state === "active";
    const joined = isIn ? membership : newMembership({ id, name, sector, role, dirKey }, clock.now());
    await orgs.keep({ ...joined, role, dirKey });
    orgs.orgChanged();
    orgs.directory.refreshSoon();
  }

  /** On a new computer, the account has no handle before its backup is restored, and the directory would lose it. */
  async #listedHandle(by: OrgSigner, dirKey: Uint8Array): Promise<string | undefined> {
    try {
      const { members } = await this.app.orgs.service.ask(orgRequests.directory(by));
      const mine = asObjects(members).find(({ m }) => m === by.mark);
      return mine && readPerson(mine, { dirKey, id: by.org }).handle;
    } catch (error) {
      // A code for somebody else is refused with the next request, which says why.
      if (refusalCode(error) === undefined) throw error;
      return undefined;
    }
  }

  /** How this account stands in the directory, which only members can read. */
  #entry({ mark, org }: OrgSigner, dirKey: Uint8Array, listed?: string): string {
    const { handles, relayAccountId: account } = this.app;
    const handle = handles.myHandle ?? listed;
    const entry = orgSeal.entryJson(mark, { ...(handle && { handle }), ...(account && { account }) });
    return orgSeal.seal(dirKey, org, "entry", entry);
  }
}

/** What a code opens: the key of the directory, and for a member who comes back also the key of their backups. */
function keysIn(
  { id, key = "", role }: OrgCodeInfo,
  code: string,
): { directoryKey: Uint8Array; archiveKey?: Uint8Array } | undefined {
  if (role === "restore") return orgSeal.unwrapRestore(key, code, id);
  const directoryKey = orgSeal.unwrapKey(key, code, id);
  return directoryKey && { directoryKey };
}
