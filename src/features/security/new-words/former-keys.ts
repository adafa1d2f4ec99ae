import { Family } from "#core/family.ts";
import { Rounds, Serial } from "#core/serial.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { deletionProof, lostCode, lostProof } from "#crypto/identity/identity-codes.ts";
import { fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { Former } from "#records/former-keys.ts";
import { readKeysOfWords } from "#storage/backup-key.ts";
import { shareFp } from "../recovery/recovery-share.ts";

/**
 * The keys that the account has left with its moves to new words. `keysLeft` tells each family of them, once the new keys are
 * in force and the chats are open, until all have taken along what hangs on them.
 */
export class FormerKeys extends Family {
  /** The oldest first. Like the identity, they aren't in memory behind the lock. */
  all: readonly Former[] = [];
  readonly #changes = new Serial();
  readonly #rounds = new Rounds(() => this.#tell());
  /** How often the lock has come: what was told before it may have been cut off. */
  #locks = 0;

  override async storeOpened(): Promise<void> {
    this.all = await this.app.secureStore.formerKeys.read();
  }

  override storeClosed(): void {
    this.all = [];
    this.#locks++;
  }

  /** Again, for whoever had no connection. */
  override joined(): void {
    void this.tellFamilies();
  }

  override accountForgotten(): void {
    this.all = [];
  }

  /** Call it before anything of the new keys is stored. A second time it changes nothing. */
  async leave(old: VelmuraIdentity, seq: number): Promise<void> {
    const former = await this.#entryOf(old, seq);
    await this.#change((list) => [...list, ...(isIn(list, former) ? [] : [former])]);
  }

  /** The user has typed the words from before a move that this device has missed. */
  async recall(old: VelmuraIdentity, seq: number): Promise<void> {
    await this.adopt([await this.#entryOf(old, seq)]);
  }

  async #entryOf(old: VelmuraIdentity, seq: number): Promise<Former> {
    const { relayAccountId, secureStore } = this.app;
    const account = relayAccountId ?? (await secureStore.accountId.read()) ?? "";
    const code = lostCode(old);
    return {
      seq,
      signing: toBase64(old.signingPub),
      fp: shareFp(old),
      echo: toBase64(old.echoKey()),
      lost: lostProof(code, account),
      deleted: deletionProof(code, account),
      ballot: toBase64(old.ballotKey()),
      backups: old.isHolder ? await readKeysOfWords(secureStore, old.phrase) : [],
      done: false,
    };
  }

  /** Takes over those that another device has known, from before this one was in the account or had its history. */
  adopt(others: readonly Former[]): Promise<void> {
    return this.#change((list) => {
      const known = list.map((one) => {
        const other = others.find(({ signing }) => signing === one.signing);
        if (!other) return one;
        // A device that has missed some moves knows only the last of them, which would put these keys among later ones.
        const seq = Math.min(one.seq, other.seq);
        return { ...one, seq, backups: [...new Set([...one.backups, ...other.backups])] };
      });
      const added = others.filter((one) => !isIn(list, one)).map((one) => ({ ...one, done: true }));
      const all = [...added, ...known].sort((one, other) => one.seq - other.seq);
      // What hangs on older keys here has to come along through each of the later ones.
      const owed = all.findIndex(({ done }) => !done);
      return all.map((one, index) => (owed < 0 || index < owed ? one : { ...one, done: false }));
    });
  }

  /** A device without words opens no backups. */
  forgetBackupKeys(): Promise<void> {
    return this.#change((list) => list.map((one) => ({ ...one, backups: [] })));
  }

  /** The Zidure keys of an entry and of what came after it. Nothing while the account is locked. */
  echoKeysOf({ echo, signing }: Former): readonly [old: Uint8Array, next: Uint8Array] | undefined {
    const { identity } = this.app;
    const next = this.all[this.all.findIndex((one) => one.signing === signing) + 1];
    return identity && [fromBase64(echo), next ? fromBase64(next.echo) : identity.echoKey()];
  }

  /** Of each entry that isn't done. It never fails. */
  tellFamilies(): Promise<void> {
    return this.app.aside("keys_left_fail", this.#rounds.run());
  }

  async #tell(): Promise<void> {
    const locks = this.#locks;
    for (const former of this.all.filter(({ done }) => !done)) {
      const { identity, storeBoot } = this.app;
      // Before that, some have yet to read what they would take along.
      if (!storeBoot.isOpen || !storeBoot.storeSettled || !identity || locks !== this.#locks) return;
      // The move was cut off before the new keys were in force.
      if (toBase64(identity.signingPub) === former.signing) return;
      const failures = await this.app.announce("keysLeft", former);
      // The later ones build on it.
      if (failures.length > 0 || locks !== this.#locks || this.app.ended.aborted) return;
      await this.#change((list) =>
        list.map((one) => (one.signing === former.signing ? { ...one, done: true } : one)),
      );
    }
  }

  #change(change: (list: readonly Former[]) => readonly Former[]): Promise<void> {
    return this.#changes.run(async () => {
      const { secureStore, storeBoot } = this.app;
      const list = change(await secureStore.formerKeys.read());
      await secureStore.formerKeys.save(list);
      if (storeBoot.isOpen) this.all = list;
    });
  }
}

function isIn(list: readonly Former[], { signing }: Former): boolean {
  return list.some((one) => one.signing === signing);
}
