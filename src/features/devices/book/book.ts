import * as v from "valibot";
import { hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Rounds } from "#core/serial.ts";
import {
  type BookLetter,
  mostTold,
  type ToldDecision,
  toldDecision,
} from "#features/messaging/receiving/book-letter.ts";
import type { Timer } from "#platform/clock.ts";
import { isOver } from "#platform/over.ts";
import type { Json } from "#platform/platform.ts";
import { type Conversation, syncKeyOf } from "#records/conversation.ts";
import type { Decision, DecisionKind } from "#records/decision.ts";
import { type Change, holdsAfter, isAhead, madeAt } from "#records/last-change.ts";
import { decisionKinds } from "./decisions.ts";

/** A new device speaks first, so that no two begin a session at once. */
const untilHeard = 10_000;
/** An upload may have failed. */
const retryAfter = 5 * minute;
const comparePause = hour;

/** For one of the user's devices alone, and whether that is new to the account. */
type Way = Pick<BookLetter, "to"> & { readonly onlyDev?: string };

/**
 * What the user has decided on any of their devices, each with its time: the last one holds on all of them. Whoever offers
 * the user a choice of these kinds calls `decided`.
 */
export class Book extends Family {
  #meeting: Timer | undefined;
  readonly #telling = new Rounds(() => this.#tell());
  readonly #comparisons = new OncePer(this.app.clock, comparePause);

  override joined(): void {
    this.#tellSoon();
  }

  /** Does what a kill has kept from being done, once it was entered. People may not have heard of it either. */
  override async storeOpened(): Promise<void> {
    const { rows } = this.app;
    for (const [name, decision] of [...rows.decisions.all].filter(([, { isDue }]) => isDue)) {
      const [kind, subject, at, value] = told(name, decision, this.#timeOf(decision));
      const { cameLate, take } = decisionKinds[kind as DecisionKind];
      await take(this.app, subject, value as never, at);
      cameLate?.(this.app, value as never, subject);
      this.#noteDone(name, decision);
    }
  }

  /** An acceptance goes with its chat, on this device alone: whoever writes then has to ask again. */
  override chatDeleted({ contact: { accountId } }: Conversation): void {
    if (accountId) this.forget("answered", accountId);
  }

  /**
   * What was decided about somebody, or names them, holds under their new account. It is later than it was and earlier than whatever was
   * decided since, so that all devices come to the same, each by itself. It counts at once; a start makes up for what a kill keeps from the disk.
   */
  override metAgain(from: string, to: string): void {
    const { rows } = this.app;
    const taking = [...rows.decisions.all].map(async ([name, decision]) => {
      const text = JSON.stringify([name, decision.value]);
      if (!text.includes(from)) return;
      const [renamed, value] = JSON.parse(text.replaceAll(from, to)) as [string, Json];
      const next: Decision = { ...decision, value, at: decision.at + 1, isDue: true };
      const [kind, subject, at] = told(renamed, next, this.#timeOf(next));
      const { take } = decisionKinds[kind as DecisionKind];
      if (renamed !== name) {
        rows.decisions.delete(name);
        const last = rows.decisions.get(renamed);
        if (last && !this.#isLater(kind as DecisionKind, next, last)) return;
      }
      rows.decisions.set(renamed, next);
      await take(this.app, subject, value as never, at);
      this.#noteDone(renamed, next);
    });
    this.app.aside("book_fail", Promise.all(taking));
  }

  override groupForgotten(groupId: string): void {
    this.forget("timer", `g:${groupId}`);
  }

  /** Forgets a decision that has run out, and of which nobody needs to hear. */
  forget(kind: DecisionKind, subject: string): void {
    this.app.rows.decisions.delete(nameOf(kind, subject));
  }

  /** What holds of this kind, where anything was ever decided. */
  last(kind: DecisionKind, subject: string): Decision | undefined {
    return this.app.rows.decisions.get(nameOf(kind, subject));
  }

  /** What holds for each subject of a kind about which anything was ever decided. */
  allOf(kind: DecisionKind): ReadonlyMap<string, unknown> {
    return new Map(this.all.flatMap(([one, subject, , value]) => (one === kind ? [[subject, value]] : [])));
  }

  /** When that was; 0 where nothing was ever decided. */
  lastTime(kind: DecisionKind, subject: string): number {
    const last = this.last(kind, subject);
    return last ? this.#timeOf(last) : 0;
  }

  /**
   * By the user, on this device. Null takes back what was decided before. `hold` stores what holds here: a kill before its end is made up for
   * by the next start, and when it fails, nothing was decided. Without it, that is stored already. Done when it is on the disk, or when that
   * is full: it is written as soon as there is room.
   */
  decided(kind: DecisionKind, subject: string, value: Json, hold?: () => Promise<unknown>): Promise<void> {
    return this.decidedTogether(kind, [[subject, value]], hold);
  }

  /** What `decided` does, for several subjects at once. */
  async decidedTogether(
    kind: DecisionKind,
    values: readonly (readonly [subject: string, value: Json])[],
    hold?: () => Promise<unknown>,
  ): Promise<void> {
    const { clock, quiet, rows } = this.app;
    // While the rows can't be read, the decision holds here all the same.
    if (quiet.decoyActive || !rows.isOpen) return void (await hold?.());
    const entered = values.map(([subject, value]) => {
      const name = nameOf(kind, subject);
      const last = this.last(kind, subject);
      const at = last === undefined ? 1 : this.#timeOf(last) + 1;
      const next: Decision = { value, at, madeAt: clock.now(), isDue: hold && true };
      rows.decisions.set(name, next);
      return { name, last, next };
    });
    await this.app.aside("book_unsaved", rows.saved());
    try {
      await hold?.();
    } catch (error) {
      // What the lock has cut off is made up for once the history is open again, as after a kill.
      for (const { name, last, next } of isOver(error) ? [] : entered)
        if (rows.decisions.get(name) === next) rows.decisions.set(name, last);
      throw error;
    }
    for (const { name, next } of entered) this.#noteDone(name, next);
    this.#tellSoon();
  }

  #noteDone(name: string, { value }: Decision): void {
    const { decisions } = this.app.rows;
    const last = decisions.get(name);
    if (last?.isDue && last.value === value) decisions.set(name, { ...last, isDue: undefined });
  }

  /** Adds to what was decided. The other devices learn that by themselves. */
  amend(kind: DecisionKind, subject: string, value: Json): void {
    const last = this.last(kind, subject);
    if (last) this.app.rows.decisions.set(nameOf(kind, subject), { ...last, value });
  }

  /** Notes what the user's other devices learn by another way, or what the other side of a chat has decided. */
  heard(kind: DecisionKind, subject: string, value: Json, at: number): void {
    const { quiet, rows } = this.app;
    if (!quiet.decoyActive) rows.decisions.set(nameOf(kind, subject), { value, at });
  }

  /** What was decided of a chat before this device had it. */
  async chatBegun(chat: Conversation): Promise<void> {
    const key = syncKeyOf(chat);
    if (key === undefined) return;
    for (const [kind, { byChat, take }] of rowsOfBook()) {
      const last = byChat && this.last(kind, key);
      if (last) await take(this.app, key, last.value as never, this.#timeOf(last));
    }
  }

  /** After each refresh of the devices. Those that are new get all of it, and after an update this one asks the others. */
  meetDevices(): void {
    const isAlone = this.app.devices.siblingDevices().length === 0;
    if (isAlone) return void this.app.aside("book_fail", this.#meet());
    this.#meeting ??= this.app.clock.after(untilHeard, () => {
      this.#meeting = undefined;
      this.app.aside("book_fail", this.#meet());
    });
  }

  async #meet(): Promise<void> {
    const { absence, devices, secureStore, storeBoot } = this.app;
    if (!storeBoot.isOpen || !devices.deviceRecordKnown) return;
    const known = await secureStore.bookDevices.read();
    const ids = devices.siblingDevices().map(({ device_id }) => device_id);
    const isFirst = (await secureStore.bookKinds.read()) === undefined;
    for (const id of isFirst ? [] : ids.filter((one) => !known.has(one)))
      await this.#giveAll(id, { isNew: true });
    if (ids.some((id) => !known.has(id)) || ids.length !== known.size)
      await secureStore.bookDevices.save(new Set(ids));
    const kinds = rowsOfBook().map(([kind, { edition = "" }]) => `${kind}${edition}`);
    const readable = kinds.sort().join();
    const isNew = (await secureStore.bookKinds.read()) !== readable;
    if (ids.length > 0 && (isNew || absence.wasTooLong)) await this.askOthers();
    if (isNew) await secureStore.bookKinds.save(readable);
    await absence.makeUp();
  }

  /** From another device of the user. */
  async take({ list, to, ask, more }: BookLetter, relayAt: number | undefined): Promise<void> {
    const { connection, controls, devices, incoming, log, losses, relayAccountId = "", storeBoot } = this.app;
    // What somebody wrote before they were blocked may still wait for its turn.
    const subjects = list.map(([, subject]) => subject);
    await incoming.afterEarlierOf(subjects, relayAccountId);
    // Behind the lock, there would be no chats to which this could be done.
    storeBoot.expectOpen();
    const timed = list.map(([kind, subject, at, value]): ToldDecision => {
      return [kind, subject, at && madeAt(at, relayAt, connection.toldByRelay).at, value];
    });
    const isForNew = to !== undefined;
    const taken = await this.#takeAll(timed, {
      mayBeOld: isForNew && to === devices.deviceId,
      isNews: !isForNew,
    });
    if (list.length > 0) log("device", "book_in", { n: list.length, taken });
    if (more) await losses.note("missed_chats");
    if (ask === undefined || ask === devices.deviceId) return;
    await this.#giveAll(ask);
    await controls.changes.tellOwnAgain(ask);
  }

  /** What this device lacks, another one may have: decisions, and which messages the user has taken back. */
  askOthers(): Promise<void> {
    return this.#send({ list: [], ask: this.app.devices.deviceId });
  }

  /** Something between the two was lost, as when the data folder of either was set back, and what was decided since may be too. */
  async compareWith(device: string): Promise<void> {
    if (!this.#comparisons.take(device)) return;
    await this.#send({ list: [], ask: this.app.devices.deviceId }, { onlyDev: device });
    await this.#giveAll(device);
  }

  /** From a backup: what was decided since holds. */
  async restore(list: unknown): Promise<void> {
    const { connection } = this.app;
    const told = Array.isArray(list) ? list.filter((one) => v.is(toldDecision, one)) : [];
    const timed = told.map(([kind, subject, at, value]): ToldDecision => {
      return [kind, subject, Math.min(at, connection.toldByRelay), value];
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
    const entered: ToldDecision[] = [];
    for (const [name, subject, at, json] of list) {
      const known = rowsOfBook().find(([kind]) => kind === name);
      if (!known) continue;
      const [kind, { cameLate, form, over }] = known;
      const read = json === null ? undefined : v.safeParse(form, json);
      if (read?.success === false) continue;
      const value = (read?.output ?? null) as Json;
      // People may have heard of it already. Whoever has decided later has to tell them again.
      const untold = cameLate && this.last(kind, subject);
      if (untold?.madeAt !== undefined && this.#isLater(kind, { value, at }, untold))
        await this.#send({ list: [told(nameOf(kind, subject), untold, this.#timeOf(untold))] });
      const last = this.last(kind, subject);
      if (at === 0 && (last || !mayBeOld)) continue;
      if (last && !this.#isLater(kind, { value, at }, last)) {
        if (isNews) cameLate?.(this.app, value as never, subject);
        continue;
      }
      const next = last && over ? over(value as never, at, last.value as never, this.#timeOf(last)) : value;
      rows.decisions.set(nameOf(kind, subject), { value: next, at });
      entered.push([kind, subject, at, next]);
    }
    // Some hold together, such as a list and who is in it. The user may decide otherwise while one is being stored.
    for (const [name, subject, at, value] of entered) {
      const kind = name as DecisionKind;
      if (this.last(kind, subject)?.value === value)
        await decisionKinds[kind].take(this.app, subject, value as never, at);
    }
    await rows.saved();
    if (entered.length > 0) this.app.changed();
    return entered.length;
  }

  /** For a backup. */
  get all(): ToldDecision[] {
    return [...this.app.rows.decisions.all].map(([name, decision]) =>
      told(name, decision, this.#timeOf(decision)),
    );
  }

  #isLater(kind: DecisionKind, next: Decision, last: Decision): boolean {
    const isLeft = ({ value }: Decision) => decisionKinds[kind].isLeft?.(this.app, value as never) ?? false;
    if (isLeft(next) !== isLeft(last)) return isLeft(last);
    const changeOf = (decision: Decision): Change => ({
      at: this.#timeOf(decision),
      value: decisionKinds[kind].weightOf?.(decision.value as never) ?? JSON.stringify(decision.value),
    });
    return holdsAfter({ ...changeOf(next), heardAt: this.app.connection.toldByRelay }, changeOf(last));
  }

  /**
   * When something was decided, by the relay's clock, since the one here may be days off. What was decided without a connection is put
   * right by what is known of that now, and was never in the future: it would hold against all later decisions.
   */
  #timeOf({ at, madeAt }: Decision): number {
    if (madeAt === undefined) return at;
    const { clock, connection } = this.app;
    return Math.max(at, connection.toldByRelay - Math.max(0, clock.now() - madeAt));
  }

  #tellSoon(): void {
    const { clock } = this.app;
    const telling = this.#telling.run().catch((error) => {
      clock.after(retryAfter, () => this.#tellSoon());
      throw error;
    });
    this.app.aside("book_fail", telling);
  }

  /**
   * What was dated offline by a clock that is ahead would hold against all that is decided until then. The clock here may also be days
   * behind, so only the relay's counts.
   */
  async #putRight(): Promise<void> {
    const { connection, disappearing, rows } = this.app;
    await connection.checkClock();
    const now = connection.toldByRelay;
    disappearing.dateNoLater(now);
    for (const [name, one] of [...rows.decisions.all])
      if (one.madeAt === undefined && isAhead(one.at, now)) rows.decisions.set(name, { ...one, at: now });
  }

  async #tell(): Promise<void> {
    const { connection, rows, storeBoot } = this.app;
    if (!connection.channelJoined || !storeBoot.isOpen) return;
    await this.#putRight();
    const untold = [...rows.decisions.all].filter(([, { madeAt }]) => madeAt !== undefined);
    if (untold.length === 0) return;
    const dated = untold.map(([name, decision]) => [name, decision, this.#timeOf(decision)] as const);
    // What takes an upload goes last, since that may fail.
    for (const isApart of [false, true]) {
      const some = dated.filter(([name, decision, at]) => goesApart(told(name, decision, at)) === isApart);
      await this.#sendAll(some.map(([name, decision, at]) => told(name, decision, at)));
      for (const [name, decision, at] of some)
        if (rows.decisions.get(name) === decision)
          rows.decisions.set(name, { ...decision, at, madeAt: undefined });
      await rows.saved();
    }
  }

  /**
   * To one device alone: the others may have forgotten some of it. One that is new to the account also gets what is older than the book,
   * which may have been changed back since on the others.
   */
  async #giveAll(device: string, { isNew = false } = {}): Promise<void> {
    const { contacts, conversations, devices } = this.app;
    const older: ToldDecision[] = [];
    for (const [kind, { here }] of isNew ? rowsOfBook() : [])
      for (const [subject, value] of await here(this.app))
        if (this.last(kind, subject) === undefined) older.push([kind, subject, 0, value]);
    await this.#sendAll([...this.all, ...older], { onlyDev: device, to: isNew ? device : undefined });
    // The device came with the words, and has a backup at most. One that was linked knows that it lacks what was before.
    if (!isNew || !devices.isHolder(device)) return;
    const isWrittenIn = ({ contact, messages }: Conversation) =>
      !contacts.isOfficial(contact.accountId) && messages.some(({ system }) => !system);
    if (conversations.all.some(isWrittenIn)) await this.#send({ list: [], more: true }, { onlyDev: device });
  }

  async #sendAll(all: readonly ToldDecision[], how: Way = {}): Promise<void> {
    const together = all.filter((one) => !goesApart(one) && !hasControl(one)).flatMap(inAllForms);
    for (let from = 0; from < together.length; from += mostTold)
      await this.#send({ list: together.slice(from, from + mostTold) }, how);
    for (const [kind, { control }] of rowsOfBook())
      if (control && all.some(([one]) => one === kind))
        await this.app.selfSync.selfCtlSent(control(this.app));
    for (const [kind, subject, at, value] of all.filter(goesApart)) {
      const packed = await decisionKinds[kind as DecisionKind].pack?.(this.app, value as never);
      if (packed !== undefined) await this.#send({ list: [[kind, subject, at, packed]] }, how);
    }
  }

  async #send({ list, ask, more }: Omit<BookLetter, "to">, { onlyDev, to }: Way = {}): Promise<void> {
    const { relayAccountId, selfSync } = this.app;
    if (relayAccountId)
      await selfSync.selfSyncSent(relayAccountId, { ctl: { op: "book", list, to, ask, more }, onlyDev });
  }
}

function rowsOfBook() {
  return Object.entries(decisionKinds) as [DecisionKind, (typeof decisionKinds)[DecisionKind]][];
}

function goesApart([kind, , , value]: ToldDecision): boolean {
  return value !== null && decisionKinds[kind as DecisionKind]?.pack !== undefined;
}

function inAllForms([kind, subject, at, value]: ToldDecision): ToldDecision[] {
  const forms = decisionKinds[kind as DecisionKind]?.forms?.(value as never) ?? [value];
  return forms.map((form) => [kind, subject, at, form]);
}

function hasControl([kind]: ToldDecision): boolean {
  return decisionKinds[kind as DecisionKind]?.control !== undefined;
}

function nameOf(kind: DecisionKind, subject: string): string {
  return `${kind} ${subject}`;
}

function told(name: string, { value }: Decision, at: number): ToldDecision {
  const end = name.indexOf(" ");
  return [name.slice(0, end), name.slice(end + 1), at, value];
}
