import * as v from "valibot";
import { Family } from "#core/family.ts";
import { Rounds } from "#core/serial.ts";
import {
  type BookLetter,
  mostTold,
  type ToldDecision,
  toldDecision,
} from "#features/messaging/receiving/book-letter.ts";
import type { Json } from "#platform/platform.ts";
import { type Conversation, syncKeyOf } from "#records/conversation.ts";
import type { Decision, DecisionKind } from "#records/decision.ts";
import { type Change, holdsAfter, madeAt } from "#records/last-change.ts";
import { decisionKinds } from "./decisions.ts";

/** An upload may have failed. */
const retryAfter = 5 * 60_000;

/**
 * What the user has decided on any of their devices, each with its time: the last one holds on all of them. Whoever offers
 * the user a choice of these kinds stores it, and then calls `decided`.
 */
export class Book extends Family {
  readonly #telling = new Rounds(() => this.#tell());

  override joined(): void {
    this.#tellSoon();
  }

  /** An acceptance goes with its chat, on this device alone: whoever writes then has to ask again. */
  override chatDeleted({ contact: { accountId } }: Conversation): void {
    if (accountId) this.forget("answered", accountId);
  }

  override groupForgotten(groupId: string): void {
    this.forget("timer", `g:${groupId}`);
  }

  /** It has run out, and nobody needs to hear of it. */
  forget(kind: DecisionKind, subject: string): void {
    this.app.rows.decisions.delete(nameOf(kind, subject));
  }

  /** What holds of this kind, where anything was ever decided. */
  last(kind: DecisionKind, subject: string): Decision | undefined {
    return this.app.rows.decisions.get(nameOf(kind, subject));
  }

  /**
   * By the user, on this device, once what holds here is stored. Null takes back what was decided before. Done when it is on the disk, or
   * when that is full: it is written as soon as there is room.
   */
  async decided(kind: DecisionKind, subject: string, value: Json): Promise<void> {
    const { clock, quiet, rows } = this.app;
    if (quiet.decoyActive) return;
    const last = this.last(kind, subject);
    rows.decisions.set(nameOf(kind, subject), {
      value,
      at: last === undefined ? 1 : this.#timeOf(last) + 1,
      madeAt: clock.now(),
    });
    await this.app.aside("book_unsaved", rows.saved());
    this.#tellSoon();
  }

  /** More is known of what was decided, which the other devices learn by themselves. */
  amend(kind: DecisionKind, subject: string, value: Json): void {
    const last = this.last(kind, subject);
    if (last) this.app.rows.decisions.set(nameOf(kind, subject), { ...last, value });
  }

  /** The same for what the user's other devices learn by another way, or what the other side of a chat has decided. */
  heard(kind: DecisionKind, subject: string, value: Json, at: number): void {
    const { quiet, rows } = this.app;
    if (!quiet.decoyActive) rows.decisions.set(nameOf(kind, subject), { value, at });
  }

  /** What was decided of a chat before this device had it. */
  async chatBegun(chat: Conversation): Promise<void> {
    const key = syncKeyOf(chat);
    if (key === undefined || this.app.quiet.decoyActive) return;
    for (const [kind, { byChat, take }] of rowsOfBook()) {
      const last = byChat && this.last(kind, key);
      if (last) await take(this.app, key, last.value as never, this.#timeOf(last));
    }
  }

  /** After each refresh of the devices. Those that are new get all of it, and after an update this one asks the others. */
  async meetDevices(): Promise<void> {
    const { devices, quiet, secureStore, storeBoot } = this.app;
    if (quiet.decoyActive || !storeBoot.isOpen || !devices.deviceRecordKnown) return;
    const known = await secureStore.bookDevices.read();
    const ids = devices.siblingDevices().map(({ device_id }) => device_id);
    const isFirst = (await secureStore.bookKinds.read()) === undefined;
    for (const id of isFirst ? [] : ids.filter((one) => !known.has(one))) await this.#giveAll(id);
    if (ids.some((id) => !known.has(id)) || ids.length !== known.size)
      await secureStore.bookDevices.save(new Set(ids));
    const kinds = Object.keys(decisionKinds).sort().join();
    if ((await secureStore.bookKinds.read()) === kinds) return;
    if (ids.length > 0) await this.askOthers();
    await secureStore.bookKinds.save(kinds);
  }

  /** From another device of the user. */
  async take({ list, to, ask }: BookLetter, relayAt: number | undefined): Promise<void> {
    const { connection, devices, log } = this.app;
    const timed = list.map(([kind, subject, at, value]): ToldDecision => {
      return [kind, subject, at && madeAt(at, relayAt, connection.sharedNow).at, value];
    });
    const isForNew = to !== undefined;
    const taken = await this.#takeAll(timed, {
      mayBeOld: isForNew && to === devices.deviceId,
      isNews: !isForNew,
    });
    if (list.length > 0) log("device", "book_in", { n: list.length, taken });
    if (ask !== undefined && ask !== devices.deviceId) await this.#giveAll();
  }

  /** What this device lacks, another one may have. */
  askOthers(): Promise<void> {
    return this.#send({ list: [], ask: this.app.devices.deviceId });
  }

  /** From a backup: what was decided since holds. */
  async restore(list: unknown): Promise<void> {
    const { connection } = this.app;
    const told = Array.isArray(list) ? list.filter((one) => v.is(toldDecision, one)) : [];
    const timed = told.map(([kind, subject, at, value]): ToldDecision => {
      return [kind, subject, Math.min(at, connection.sharedNow), value];
    });
    await this.#takeAll(timed, { mayBeOld: true });
  }

  /**
   * Without a time, it counts only where nothing was decided, and only if `mayBeOld`. `isNews` is for what another device has just told.
   * Gives how many count.
   */
  async #takeAll(
    list: readonly ToldDecision[],
    { mayBeOld, isNews = false }: { mayBeOld: boolean; isNews?: boolean },
  ): Promise<number> {
    const { rows } = this.app;
    let taken = 0;
    for (const [name, subject, at, json] of list) {
      const known = rowsOfBook().find(([kind]) => kind === name);
      if (!known) continue;
      const [kind, { cameLate, form, take }] = known;
      const read = json === null ? undefined : v.safeParse(form, json);
      if (read?.success === false) continue;
      const [value, last] = [(read?.output ?? null) as Json, this.last(kind, subject)];
      if (at === 0 && (last || !mayBeOld)) continue;
      if (last && !this.#isLater(kind, { value, at }, last)) {
        if (isNews && value !== null) cameLate?.(this.app, value as never, subject);
        continue;
      }
      // The user may decide otherwise while this is being stored.
      rows.decisions.set(nameOf(kind, subject), { value, at });
      await take(this.app, subject, value as never, at);
      taken++;
    }
    await rows.saved();
    if (taken > 0) this.app.changed();
    return taken;
  }

  /** For a backup. */
  get all(): ToldDecision[] {
    return [...this.app.rows.decisions.all].map(([name, decision]) =>
      told(name, decision, this.#timeOf(decision)),
    );
  }

  #isLater(kind: DecisionKind, next: Decision, last: Decision): boolean {
    const changeOf = (decision: Decision): Change => ({
      at: this.#timeOf(decision),
      value: decisionKinds[kind].weightOf?.(decision.value as never) ?? JSON.stringify(decision.value),
    });
    return holdsAfter(changeOf(next), changeOf(last));
  }

  /**
   * By the relay's clock. What was decided without a connection is put right by what is known of that now, and was never in the future:
   * it would hold against all later decisions.
   */
  #timeOf({ at, madeAt }: Decision): number {
    const { connection } = this.app;
    return madeAt === undefined
      ? at
      : Math.max(at, Math.min(connection.toShared(madeAt), connection.sharedNow));
  }

  #tellSoon(): void {
    const { clock } = this.app;
    const telling = this.#telling.run().catch((error) => {
      clock.after(retryAfter, () => this.#tellSoon());
      throw error;
    });
    this.app.aside("book_fail", telling);
  }

  async #tell(): Promise<void> {
    const { connection, rows, storeBoot } = this.app;
    if (!connection.channelJoined || !storeBoot.isOpen) return;
    const untold = [...rows.decisions.all].filter(([, { madeAt }]) => madeAt !== undefined);
    if (untold.length === 0) return;
    await connection.checkClock();
    const dated = untold.map(([name, decision]) => [name, decision, this.#timeOf(decision)] as const);
    // What takes an upload goes last, since that may fail.
    for (const isApart of [false, true]) {
      const some = dated.filter(([name, decision, at]) => goesApart(told(name, decision, at)) === isApart);
      await this.#sendAll(some.map(([name, decision, at]) => told(name, decision, at)));
      for (const [name, decision, at] of some)
        if (rows.decisions.get(name) === decision) rows.decisions.set(name, { value: decision.value, at });
      await rows.saved();
    }
  }

  /** With a device that is new to the account, also what is older than the book. On the others it may have been changed back since. */
  async #giveAll(to?: string): Promise<void> {
    const older: ToldDecision[] = [];
    for (const [kind, { here }] of to === undefined ? [] : rowsOfBook())
      for (const [subject, value] of await here(this.app))
        if (this.last(kind, subject) === undefined) older.push([kind, subject, 0, value]);
    await this.#sendAll([...this.all, ...older], to);
  }

  async #sendAll(all: readonly ToldDecision[], to?: string): Promise<void> {
    const together = all.filter((one) => !goesApart(one));
    for (let from = 0; from < together.length; from += mostTold)
      await this.#send({ list: together.slice(from, from + mostTold), to });
    for (const [kind, subject, at, value] of all.filter(goesApart)) {
      const { control, pack } = decisionKinds[kind as DecisionKind];
      if (control) await this.app.selfSync.selfCtlSent(control(value as never, at));
      const packed = await pack?.(this.app, value as never);
      if (packed !== undefined) await this.#send({ list: [[kind, subject, at, packed]], to });
    }
  }

  async #send({ list, to, ask }: Partial<BookLetter>): Promise<void> {
    const { relayAccountId, selfSync } = this.app;
    if (relayAccountId)
      await selfSync.selfSyncSent(relayAccountId, { ctl: { op: "book", list: list ?? [], to, ask } });
  }
}

function rowsOfBook() {
  return Object.entries(decisionKinds) as [DecisionKind, (typeof decisionKinds)[DecisionKind]][];
}

function goesApart([kind, , , value]: ToldDecision): boolean {
  const { control, pack } = decisionKinds[kind as DecisionKind] ?? {};
  return value !== null && (control ?? pack) !== undefined;
}

function nameOf(kind: DecisionKind, subject: string): string {
  return `${kind} ${subject}`;
}

function told(name: string, { value }: Decision, at: number): ToldDecision {
  const end = name.indexOf(" ");
  return [name.slice(0, end), name.slice(end + 1), at, value];
}
