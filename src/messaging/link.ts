import { Family } from "../app/family.ts";

/** Keeps the line to the relay and hands on what comes over it. */
export class RelayLink extends Family {
  /** Whether the relay answered when it was last asked; not known before. */
  relayAnswers: boolean | undefined;

  load(): void {
    this.#askRelay();
  }

  async #askRelay(): Promise<void> {
    const { build, platform } = this.app.program;
    try {
      const answer = await platform.http.send({
        method: "GET",
        url: `${build.relay}/api/health`,
        limits: { connect: 5000, answer: 5000 },
        signal: this.app.ended,
      });
      await answer.close();
      this.relayAnswers = answer.status === 200;
    } catch (error) {
      this.relayAnswers = false;
      platform.log("relay", "no_answer", { err: String(error) });
    }
    this.app.changed();
  }
}
