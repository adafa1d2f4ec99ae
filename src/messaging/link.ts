import { Family } from "../app/family.ts";
import { RelayProtocol } from "../net/relay-protocol.ts";

/** Keeps the line to the relay and hands on what comes over it. */
export class RelayLink extends Family {
  /** Whether the relay answered when it was last asked; not known before. */
  relayAnswers: boolean | undefined;
  readonly protocol = new RelayProtocol();

  load(): void {
    this.#askRelay();
  }

  async #askRelay(): Promise<void> {
    const { build, http, platform } = this.app.program;
    try {
      const request = { method: "GET", url: `${build.relay}/api/health`, signal: this.app.ended };
      const reply = await http.ask(request, 6000);
      this.relayAnswers = reply.status === 200;
    } catch (error) {
      this.relayAnswers = false;
      platform.log("relay", "no_answer", { err: String(error) });
    }
    this.app.changed();
  }
}
