import * as v from "valibot";
import { Door } from "#core/family.ts";
import { readJsonObject } from "#core/json.ts";
import { wordsBox } from "#crypto/identity/words-box.ts";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { b64u, readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { concatBytes, type KeyPair, x25519Pair } from "#crypto/primitives/primitives.ts";
import { orgBoxPair, orgMarkPair } from "#crypto/zidure/zidure-keys.ts";
import type { Json } from "#platform/platform.ts";
import { type Conversation, isForNotes } from "#records/conversation.ts";
import { OrgArchives } from "./archive/org-archives.ts";
import { OrgAdmin } from "./membership/admin.ts";
import { OrgDirectory } from "./membership/directory.ts";
import { OrgDuties } from "./membership/duties.ts";
import { OrgEnding } from "./membership/ending.ts";
import { OrgJoining } from "./membership/joining.ts";
import { OrgService } from "./membership/service.ts";
import { decodeMembership, encodeMembership, type OrgMembership } from "./records/membership.ts";
import {
  backupModeOf,
  backupRegionOf,
  backupTargetOf,
  capped,
  keepsArchive,
  longestTimerOf,
  mayForwardOut,
  type OrgBackupMode,
  type OrgBackupRegion,
  type OrgBackupTarget,
  type OrgRules,
} from "./records/rules.ts";
import {
  isNews,
  type OrgAdmission,
  orgAdmission,
  type ToldMembership,
  toldMembership,
  toldOf,
} from "./records/told.ts";

/**
 * How the key stands with which a work account seals its backups: "off" when none are to be made, "waiting" while the
 * organisation doesn't hold the key yet, "restore" when only the organisation still has it.
 */
export type OrgBackupReadiness = "off" | "ready" | "restore" | "waiting";

/** The keys of one member. */
export interface OrgPairs {
  /** Signs for this member. */
  readonly mark: KeyPair;
  /** Receives the organisation's backup key. */
  readonly box: KeyPair;
}

type Admission = Omit<OrgAdmission, "pairs"> & { readonly pairs: OrgPairs };

/**
 * The organisation of a work account, and the rules that it sets. They are stored, so they hold from the first message
 * after a start, also without a connection. An account that is in no organisation has no rules.
 */
export class Orgs extends Door {
  membership: OrgMembership | undefined;
  /** The membership as far as this device knows it, when the account has joined on another one. */
  told: ToldMembership | undefined;
  /** Seals this account's backups when its organisation asks for that. In standard base64. */
  archiveKey: string | undefined;

  /** The keys with which the account has joined. */
  #pairs: OrgPairs | undefined;

  readonly service = new OrgService(this.app);
  readonly joining = new OrgJoining(this.app);
  readonly directory = new OrgDirectory(this.app);
  readonly duties = new OrgDuties(this.app);
  readonly admin = new OrgAdmin(this.app);
  readonly ending = new OrgEnding(this.app);
  readonly archives = new OrgArchives(this.app);

  override load(): Promise<void> {
    return this.loadMembership();
  }

  async loadMembership(): Promise<void> {
    const { clock, secureStore } = this.app;
    this.membership = decodeMembership(await secureStore.org("org").read(), clock.now());
    const told = readJsonObject((await secureStore.org("org_told").read()) ?? "");
    this.told = v.is(toldMembership, told) ? told : undefined;
    this.archiveKey = (await secureStore.org("org_ak").read()) || undefined;
    this.#pairs = readPairs(await secureStore.org("org_pairs").read());
  }

  /** Whether this is a work account, also before it has joined: its organisation may not be reached at once. */
  get isWorkAccount(): boolean {
    return (this.membership ?? this.told ?? this.joining.beginsFor) !== undefined;
  }

  get name(): string | undefined {
    return (this.membership ?? this.told)?.name;
  }

  /** As the organisation last told them, also for somebody who has been removed. */
  get rules(): OrgRules | undefined {
    return (this.membership ?? this.told)?.rules;
  }

  /** Nothing when the account may do as it likes with its backups. */
  get backupMode(): OrgBackupMode | undefined {
    const rules = this.#inForce;
    return rules && backupModeOf(rules);
  }

  get backupRegion(): OrgBackupRegion {
    return backupRegionOf(this.rules ?? {});
  }

  /** The organisation keeps what its people write, and those who write to them are told. */
  get archiveOn(): boolean {
    return keepsArchive(this.#inForce ?? {});
  }

  /** In seconds; 0 without such a rule. */
  get disappearRule(): number {
    return longestTimerOf(this.#inForce ?? {});
  }

  /** The timer that a message gets in place of this one. 0 is none. */
  capTimer(seconds: number): number {
    return capped(seconds, this.disappearRule);
  }

  /** Whether all of these accounts may be given what was written elsewhere. */
  forwardAllowed(accounts: readonly (string | undefined)[]): boolean {
    if (mayForwardOut(this.#inForce ?? {})) return true;
    const colleagues = new Set([...((this.membership ?? this.told)?.peers ?? []), this.app.relayAccountId]);
    return accounts.every((account) => account !== undefined && colleagues.has(account));
  }

  orgForwardAllowed({ contact, group }: Conversation): boolean {
    if (isForNotes(contact)) return true;
    return this.forwardAllowed(group?.members ?? [contact.accountId]);
  }

  get backupReadiness(): OrgBackupReadiness | undefined {
    const { archiveKey, backupMode, membership } = this;
    if (backupMode === undefined) return undefined;
    if (backupMode === "none") return "off";
    if (membership && !membership.escrowed) return "waiting";
    return archiveKey ? "ready" : "restore";
  }

  get backupTarget(): OrgBackupTarget | undefined {
    const { membership } = this;
    return membership && backupTargetOf(membership.rules ?? {}, membership.dirKey, membership.id);
  }

  /** The mark by which the organisation knows this account: the same for the same words. Nothing without them. */
  get myMark64(): string | undefined {
    const pair = this.membership && this.markOf(this.membership.id);
    return pair && b64u(pair.pub);
  }

  markOf(org: string): KeyPair | undefined {
    return this.pairsFor(org)?.mark;
  }

  boxOf(org: string): KeyPair | undefined {
    return this.pairsFor(org)?.box;
  }

  /** The account's keys for an organisation; with a former Zidure key, those that came of that. Nothing behind the lock. */
  pairsFor(org: string, former?: Uint8Array): OrgPairs | undefined {
    const { echoSecret } = this.app.zidure.keys;
    if (!echoSecret) return undefined;
    if (this.#pairs && org === this.membership?.id) return this.#pairs;
    const secret = former ?? echoSecret;
    return { mark: orgMarkPair(secret, org), box: orgBoxPair(secret, org) };
  }

  /** Keeps the keys with which the account joins: it may move to other words later, and its organisation must still know it. */
  async keepPairs(pairs: OrgPairs): Promise<void> {
    await this.app.secureStore.org("org_pairs").save(writePairs(pairs));
    this.#pairs = pairs;
  }

  /** Keeps the membership, which counts at once. Await this for the disk. */
  async keep(membership: OrgMembership): Promise<void> {
    this.membership = membership;
    await this.app.secureStore.org("org").save(encodeMembership(membership));
  }

  /** Changes some of it. Nothing happens when there is no membership any more. */
  async amend(changes: Partial<OrgMembership>): Promise<void> {
    if (this.membership) await this.keep({ ...this.membership, ...changes });
  }

  /** Without one, only another device or a restore code brings it back. It counts at once; await it for the disk. */
  async keepArchiveKey(key: string | undefined): Promise<void> {
    this.archiveKey = key;
    await this.app.secureStore.org("org_ak").save(key);
  }

  /** As the account's devices have told each other last. Nothing but what goes with the organisation in which this one is. */
  get toldArchiveKey(): string | undefined {
    const last = this.app.book.last("work", "")?.value;
    const isOurs = v.is(toldMembership, last) && this.#admissionIn(last)?.id === this.membership?.id;
    return isOurs && this.membership ? this.#opened(last.archive) : undefined;
  }

  /** Takes over the membership from the profile that the words open. */
  async recall(told: unknown): Promise<void> {
    if (v.is(toldMembership, told) && this.name === undefined) await this.follow(told);
  }

  /** Takes over the membership as another device of the user has it. */
  async follow(told: ToldMembership | null): Promise<void> {
    const stored = this.app.secureStore.org("org_told");
    await (told ? stored.save(JSON.stringify(told)) : stored.remove());
    this.told = told ?? undefined;
    // If it is this device that has joined, the others have to hear of it again.
    if (!told) return this.orgChanged();
    const archiveKey = this.archiveKey ? undefined : this.toldArchiveKey;
    // Without one, a restore code may be bringing it just now.
    if (archiveKey) await this.keepArchiveKey(archiveKey);
    this.joining.finishSoon();
    // Whoever has told this lacks the key that this device has, and has to hear of it.
    if (this.archiveKey && !told.archive) this.orgChanged();
    else this.#applyRules();
  }

  /** What the user's other devices are told. */
  get shared(): ToldMembership | undefined {
    const { membership, told } = this;
    if (!membership) return told;
    const pairs = this.pairsFor(membership.id);
    const admission = pairs && {
      id: membership.id,
      sector: membership.sector,
      dirKey: b64u(membership.dirKey),
      pairs: writePairs(pairs),
    };
    // Another device's key may win until the organisation has taken this one's.
    const archiveKey = membership.escrowed ? this.archiveKey : undefined;
    return toldOf(membership, {
      admission: this.#sealed(admission && JSON.stringify(admission)) ?? told?.admission,
      archive: this.#sealed(archiveKey) ?? told?.archive,
    });
  }

  /** What whoever has only the words needs of it. The key of the backups stays with the organisation then. */
  get inProfile(): ToldMembership | undefined {
    const { membership, shared } = this;
    return membership && shared?.admission ? { ...shared, peers: [], archive: undefined } : undefined;
  }

  /** The way into the organisation of which this device has only heard. Nothing on one without the words. */
  get admission(): Admission | undefined {
    return this.told && this.#admissionIn(this.told);
  }

  #admissionIn(told: ToldMembership): Admission | undefined {
    const admission = readJsonObject(this.#opened(told.admission) ?? "");
    const pairs = v.is(orgAdmission, admission) ? readPairs(admission.pairs) : undefined;
    return v.is(orgAdmission, admission) && pairs ? { ...admission, pairs } : undefined;
  }

  /** A device that the user has removed since may have made the organisation up. If one of the others has joined, its rules come back. */
  disown(): Promise<void> {
    return this.app.book.decided("work", "", null, () => this.follow(null));
  }

  /** The organisation has answered this device: the membership or the rules may be others now. */
  orgChanged(): void {
    const { book, identity } = this.app;
    const { shared } = this;
    // Behind the lock, nothing can be sealed for them.
    if (this.membership && identity && isNews(shared, book.last("work", "")?.value ?? undefined))
      this.app.aside("book_fail", book.decided("work", "", (shared ?? null) as Json));
    this.#applyRules();
    void this.app.backups.snapshot.maybeUploadProfileSnapshot();
  }

  #applyRules(): void {
    this.app.changed();
    this.app.aside("org_backup_rule_fail", this.app.backups.orgRule.applyOrgBackupRule());
  }

  #sealed(text: string | undefined): string | undefined {
    const { identity } = this.app;
    return text && identity && wordsBox.seal(identity, text);
  }

  #opened(box: string | undefined): string | undefined {
    const { identity } = this.app;
    return box && identity && wordsBox.open(identity, box);
  }

  /** Nothing unless the organisation's rules bind this account. */
  get #inForce(): OrgRules | undefined {
    const { membership, told } = this;
    if (!membership) return told?.rules;
    return membership.state === "active" ? (membership.rules ?? {}) : undefined;
  }
}

function writePairs({ box, mark }: OrgPairs): string {
  return toBase64(concatBytes(mark.secret, box.secret));
}

function readPairs(text: string | undefined): OrgPairs | undefined {
  const pairs = readBase64(text);
  if (pairs?.length !== 64) return undefined;
  return { mark: ed25519Pair(pairs.slice(0, 32)), box: x25519Pair(pairs.slice(32)) };
}
