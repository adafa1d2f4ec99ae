import { Family } from "../app/family.ts";
import { RelayProtocol } from "../net/relay-protocol.ts";

/** Keeps the line to the relay and hands on what comes over it. */
export class RelayLink extends Family {
  /** Where the account's relay is. */
  relayUrl = this.app.program.build.relay;
  /** Whether the relay answered when it was last asked; not known before. */
  relayAnswers: boolean | undefined;
  readonly protocol = new RelayProtocol();

  load(): void {
    this.#askRelay();
  }

  async #askRelay(): Promise<void> {
    this.relayAnswers = await this.app.relay.health();
    this.app.changed();
  }
}
