import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import type { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";
import { orgLabels, orgSeal } from "#crypto/organisations/organisation-seal.ts";
import { orgStatements } from "#crypto/organisations/organisation-statements.ts";
import { b64u, readBase64, toBase64, unb64u } from "#crypto/primitives/encoding.ts";
import { type KeyPair, randomBytes } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { isVouched, type OrgPerson } from "../records/person.ts";
import { refusalCode } from "./refusals.ts";
import { type OrgSigner, orgRequests } from "./requests.ts";

/**
 * What a work account does by itself, so that its organisation can open its backups. The organisation has a key pair, made by
 * an admin and handed from one admin to the next. Each member seals the key of their own backups to it.
 */
export class OrgDuties extends Family {
  /** The organisation's public key, once an admin has vouched for it. */
  backupPub: string | undefined;
  /** Only admins have it, and only while the account is open. */
  backupPair: KeyPair | undefined;
  /** The seed of a key pair that was made here, until the service shows that it keeps it for us. */
  readonly #made = this.app.secureStore.org("org_bk");

  override storeClosed(): void {
    this.backupPair = undefined;
  }

  /** Does what falls to this member, by what the organisation has told of itself and of them. */
  async run(org: JsonObject, me: JsonObject): Promise<void> {
    const { directory, membership, service } = this.app.orgs;
    const by = membership && service.signerFor(membership.id);
    const box = membership && this.app.orgs.boxOf(membership.id);
    if (!by || !box) return;
    const boxPub = b64u(box.pub);
    if (me.get("box") !== boxPub) await service.ask(orgRequests.box(by, boxPub));

    this.backupPub = this.#vouchedKey(by.org, org);
    if (this.backupPub && this.backupPub !== membership.backupPub)
      await this.app.orgs.amend({ backupPub: this.backupPub });
    const { backupMode } = this.app.orgs;
    if (backupMode === undefined || backupMode === "none") return;
    if (membership.role === "admin") {
      const published = asText(org.get("backup_pub"));
      const isHeld =
        published !== undefined && (await this.#takeKey(by, box, published, asText(me.get("bwrap"))));
      if (!isHeld && (published === undefined || this.#isLost()) && !(await this.#makeKey(by, box))) return;
    }
    if (this.backupPub) await this.#escrow(by, this.backupPub);
    // An admin who came back needs nobody for what only admins can do.
    const own = this.app.orgs.archiveKey ? undefined : directory.personFor(by.mark);
    const key = own && this.archiveKeyOf(own);
    if (key instanceof Uint8Array) await this.app.orgs.keepArchiveKey(toBase64(key));
  }

  /** The key of a member's backups, or why this admin can't open them. */
  archiveKeyOf({ escrow }: OrgPerson): Uint8Array | string {
    const { word } = this.app.program.platform.device;
    if (!this.backupPair)
      return `This ${word} does not hold the backup key yet. Open the organisation again in a moment.`;
    const key = orgSeal.openX(escrow, this.backupPair, orgLabels.escrow);
    return key?.length === 32 ? key : "Their backups have no key with the organisation yet.";
  }

  /** The service could name any key, so only one counts that an admin of the organisation has signed. */
  #vouchedKey(id: string, org: JsonObject): string | undefined {
    const [pub, maker, sig] = ["backup_pub", "backup_by", "backup_sig"].map((name) => asText(org.get(name)));
    if (pub === undefined || maker === undefined || sig === undefined) return undefined;
    const { people } = this.app.orgs.directory;
    const isAdmin = people.some((one) => one.mark === maker && one.role === "admin" && isVouched(one));
    return isAdmin && EchoPublicCrypto.signedBy(maker, sig, orgStatements.bkeyMessage(id, maker, pub))
      ? pub
      : undefined;
  }

  /**
   * The seed is on the disk before the key is published: were it lost in between, nobody could ever open what is sealed to
   * that key, and no other could take its place. False when another admin was faster.
   */
  async #makeKey(by: OrgSigner, box: KeyPair): Promise<boolean> {
    const { log, orgs } = this.app;
    const seed = (await this.#madeSeed()) ?? randomBytes(32);
    await this.#made.save(toBase64(seed));
    const pair = orgSeal.backupPair(seed);
    const pub = b64u(pair.pub);
    try {
      await orgs.service.ask(orgRequests.backupKey(by, pub));
    } catch (error) {
      if (refusalCode(error) === "exists") return false;
      throw error;
    }
    await this.#keepForMe(by, box, seed);
    this.backupPub = pub;
    this.backupPair = pair;
    log("org", "org_backup_key_made");
    return true;
  }

  /**
   * Whether the key for backups is lost: its maker was taken out before they could hand it to another admin, so nobody will ever open
   * anything with it.
   */
  #isLost(): boolean {
    const { people } = this.app.orgs.directory;
    return this.backupPub === undefined && !people.some(({ wrapped }) => wrapped);
  }

  /** False while this admin can't have the published key. */
  async #takeKey(
    by: OrgSigner,
    box: KeyPair,
    published: string,
    wrapped: string | undefined,
  ): Promise<boolean> {
    const isPublished = (seed: Uint8Array | undefined) =>
      seed?.length === 32 && b64u(orgSeal.backupPair(seed).pub) === published;
    const given = orgSeal.openX(wrapped, box, orgLabels.backupKey);
    const made = await this.#madeSeed();
    const seed = [given, made].find(isPublished);
    this.backupPair = seed && orgSeal.backupPair(seed);
    // Somebody else's key has won, or the service keeps ours by now.
    if (made && seed !== made) await this.#made.remove();
    if (!seed) {
      if (wrapped) await this.#askAnew(by);
      return false;
    }
    if (seed === made) await this.#keepForMe(by, box, seed);
    // Anybody can seal a key of their own for an admin. So this one counts only if it was made here or was vouched for before.
    const isKnown = seed === made || published === this.app.orgs.membership?.backupPub;
    if (!this.backupPub && isKnown) await this.#vouchFor(by, published);
    await this.#share(by, seed);
    return true;
  }

  /** What another admin has handed over isn't the key. Without it, those who have the key see that this one needs it. */
  #askAnew(by: OrgSigner): Promise<void> {
    const { service } = this.app.orgs;
    const nothing = new Map([[by.mark, ""]]);
    return this.app.aside("org_rewrap_fail", service.ask(orgRequests.keyWraps(by, nothing)));
  }

  /** Vouches for the key for backups: whoever made it isn't an admin any more, and members take it from a present one only. */
  async #vouchFor(by: OrgSigner, pub: string): Promise<void> {
    await this.app.orgs.service.ask(orgRequests.backupKey(by, pub));
    this.backupPub = pub;
  }

  async #share(by: OrgSigner, seed: Uint8Array): Promise<void> {
    const { directory } = this.app.orgs;
    const wraps = new Map<string, string>();
    for (const person of directory.people) {
      const box =
        person.role === "admin" && !person.wrapped && person.mark !== by.mark && boxIn(person, by.org);
      // An admin who has signed for something that is no key gets none, and doesn't keep it from the others.
      const wrap = box && orNone(() => orgSeal.sealX(seed, unb64u(box), orgLabels.backupKey));
      if (wrap) wraps.set(person.mark, wrap);
    }
    if (wraps.size === 0) return;
    await this.#hand(by, wraps);
    this.app.log("org", "org_backup_key_shared", { n: wraps.size });
  }

  #keepForMe(by: OrgSigner, box: KeyPair, seed: Uint8Array): Promise<void> {
    return this.#hand(by, new Map([[by.mark, orgSeal.sealX(seed, box.pub, orgLabels.backupKey)]]));
  }

  async #hand(by: OrgSigner, wraps: ReadonlyMap<string, string>): Promise<void> {
    const { directory, service } = this.app.orgs;
    await service.ask(orgRequests.keyWraps(by, wraps));
    directory.keyHandedTo(wraps);
  }

  /** Hands over the key of this account's backups. */
  async #escrow(by: OrgSigner, backupPub: string): Promise<void> {
    const { log, orgs } = this.app;
    const kept = readBase64(orgs.archiveKey);
    const isHeld = orgs.membership?.escrowed === true;
    // The organisation has the key, even where it was lost here. With a new one, the backups so far could never be opened again.
    if (isHeld) return;
    const key = kept ?? randomBytes(32);
    if (!kept) await orgs.keepArchiveKey(toBase64(key));
    try {
      await orgs.service.ask(orgRequests.escrow(by, orgSeal.sealX(key, unb64u(backupPub), orgLabels.escrow)));
    } catch (error) {
      if (refusalCode(error) !== "exists") throw error;
      // Another device of the account was faster, and tells this one which key that was.
      await orgs.keepArchiveKey(orgs.toldArchiveKey);
    }
    await orgs.amend({ escrowed: true });
    log("org", "org_escrow", { fresh: !kept });
  }

  async #madeSeed(): Promise<Uint8Array | undefined> {
    const seed = readBase64(await this.#made.read());
    return seed?.length === 32 ? seed : undefined;
  }
}

/** The person's box, if its owner has signed for it: the service could put its own in the place of any. */
function boxIn(person: OrgPerson, org: string): string | undefined {
  const { box, boxSig, mark } = person;
  if (!isVouched(person) || !box || !boxSig) return undefined;
  return EchoPublicCrypto.signedBy(mark, boxSig, orgStatements.boxMessage(org, mark, box)) ? box : undefined;
}
