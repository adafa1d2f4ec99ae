import { Family } from "#core/family.ts";
import { asInteger, asObject, asText } from "#core/json.ts";
import { insist } from "#net/api/insist.ts";
import type { SecurityNotice } from "#net/api/pin-calls.ts";
import { RelayDeviceAfterReset } from "#net/api/pin-errors.ts";
import type { RelayException } from "#net/api/relay-errors.ts";

export type NumberedNotice = SecurityNotice & { id: number };

/**
 * The notices that wait for the user's answer. They are kept until they have one, since the relay's notice raises an
 * alert only once, and its card may have the only button that stops an intruder.
 */
export class SecurityAlerts extends Family {
  /** In the order in which they are shown. */
  #waiting: readonly NumberedNotice[] = [];

  /** The one on the card. None for whoever may only have picked the account on a shared computer: its answers count. */
  get securityAlert(): NumberedNotice | undefined {
    return this.app.accountPin.mayBeAnybodys ? undefined : this.#waiting[0];
  }

  /** Whether a card of the account's lies over the chats. */
  get hasCard(): boolean {
    const { accountPin, newWords } = this.app;
    return this.securityAlert !== undefined || accountPin.isSignedOut || newWords.isLeftBehind;
  }

  override async load(): Promise<void> {
    this.#waiting = (await this.app.secureStore.securityAlerts.read()).flatMap(readStored);
  }

  override accountForgotten(): Promise<void> {
    return this.#keep([]);
  }

  /** Queues notices, which are given oldest first, so that the newest comes first. */
  raise(notices: readonly NumberedNotice[]): Promise<void> {
    const fresh = notices.filter(({ id }) => !this.#waiting.some((waiting) => waiting.id === id));
    return this.#keep([...this.#waiting, ...fresh.toReversed()]);
  }

  /** Goes by the id, since another alert may have taken its place before the card was drawn again. */
  dismissSecurityAlert({ id }: NumberedNotice): void {
    this.settle((notice) => notice.id === id);
  }

  /** The devices' requests to join that wait for the user here. */
  get requestsShown(): Set<unknown> {
    const asked = this.#waiting.filter(({ kind }) => kind === "device_requested");
    return new Set(asked.flatMap(({ detail }) => detail.request ?? []));
  }

  /** Drops the alerts that an action of the user has answered, wherever they stand in the queue. */
  settle(isAnswered: (notice: NumberedNotice) => boolean): void {
    const left = this.#waiting.filter((notice) => !isAnswered(notice));
    if (left.length < this.#waiting.length) this.app.aside("alerts_unsaved", this.#keep(left));
  }

  /** Stops a reset that somebody has begun with the words alone. Gives why it didn't work. */
  cancelPinReset(): Promise<string | undefined> {
    const { accountPin, relay } = this.app;
    return accountPin.controlAccount(
      async () => {
        await insist(() => relay.cancelPinReset());
        this.settle(({ kind }) => kind === "pin_reset_started");
      },
      () => "The relay could not cancel it just now. Try again in a moment.",
    );
  }

  /** Keeps the backups from before a reset closed for good. Gives why it didn't work. */
  cancelOldBackups(): Promise<string | undefined> {
    const { accountPin, relay } = this.app;
    const tooNew = (refusal: RelayException) =>
      refusal instanceof RelayDeviceAfterReset
        ? "Only a device that was on your account before the reset can do this."
        : undefined;
    return accountPin.controlAccount(async () => {
      await insist(() => relay.cancelPreviousShare());
      await accountPin.noteOldBackups(undefined);
      this.settle(({ kind }) => kind === "pin_reset_done");
    }, tooNew);
  }

  async #keep(waiting: readonly NumberedNotice[]): Promise<void> {
    const { notices, secureStore } = this.app;
    this.#waiting = waiting;
    this.app.changed();
    if (waiting.length === 0) notices.withdrawSecurity();
    await secureStore.securityAlerts.keep(waiting);
  }
}

function readStored(stored: Record<string, unknown>): NumberedNotice[] {
  const id = asInteger(stored.id);
  const kind = asText(stored.kind);
  if (id === undefined || kind === undefined) return [];
  return [{ id, kind, at: asInteger(stored.at), detail: asObject(stored.detail) ?? {} }];
}
