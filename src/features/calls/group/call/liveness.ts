import type { Alarm } from "../../lifetime.ts";
import type { GroupScope } from "./group-scope.ts";

const patience = 30;

/** Notices members who have left without a word: their sound doesn't flow, and nothing is heard of them. */
export class Liveness {
  readonly #alarms = new Map<string, Alarm>();
  readonly #heardAt = new Map<string, number>();

  constructor(
    private readonly call: GroupScope,
    private readonly gone: (member: string) => void,
  ) {}

  /** Called when a member has said something about this call. */
  heard(member: string): void {
    this.#heardAt.set(member, this.call.clock.steady());
  }

  arm(member: string): void {
    const { call } = this;
    const alarm = this.#alarms.get(member) ?? call.newAlarm();
    this.#alarms.set(member, alarm);
    const armedAt = call.clock.steady();
    alarm.set(patience, () => {
      if (call.state.legs.get(member)?.up) return;
      if ((this.#heardAt.get(member) ?? Number.NEGATIVE_INFINITY) > armedAt) this.arm(member);
      else this.gone(member);
    });
  }

  forget(member: string): void {
    this.#alarms.get(member)?.stop();
    this.#alarms.delete(member);
    this.#heardAt.delete(member);
  }
}
