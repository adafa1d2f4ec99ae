import type { AppState } from "#core/hall.ts";
import { readBase64 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import type { Timer } from "#platform/clock.ts";
import { errorKind } from "#platform/log-text.ts";
import type { FrameReport, RtcConnection } from "#platform/rtc.ts";
import type { Lifetime } from "../../lifetime.ts";

const mediaKeyLength = 32;
const salt = "velmura-frame-salt-k7";
const failGraceMs = 3000;

export function newMediaKey(): Uint8Array {
  return randomBytes(mediaKeyLength);
}

export function decodeMediaKey(text: unknown): Uint8Array | undefined {
  const key = readBase64(text);
  return key?.length === mediaKeyLength ? key : undefined;
}

/** A relay can switch it off for all its users. */
export function mediaE2eeAllowed(app: AppState): boolean {
  return app.relayChannel?.settings.callsMediaE2ee ?? true;
}

/** What frame encryption needs of the call, or of the one connection of it, that it works for. */
export interface Encrypted extends Lifetime {
  readonly state: { readonly e2eeOff: boolean };
  set(change: { e2eeOff: boolean }): void;
  send(words: { kind: "mk_off" }): void;
}

/**
 * Encrypts each frame under the call's own key, inside the connection's encryption. Where that doesn't work, both sides go
 * on without it: the connection's certificates have travelled sealed, so the call stays between the two.
 */
export class MediaE2ee {
  /** By sender or receiver. */
  readonly #failing = new Map<number, Timer>();
  #runs = false;

  constructor(
    private readonly call: Encrypted,
    private readonly link: { readonly connection: RtcConnection },
  ) {}

  get runs(): boolean {
    return this.#runs;
  }

  /** The other side has given it up. */
  peerGaveUp(): void {
    if (this.#runs) this.giveUp("peer");
  }

  /** Gives whether it runs. */
  async start(secret: Uint8Array): Promise<boolean> {
    const { call, link } = this;
    try {
      const n = await call.step(
        link.connection.encryptFrames({ secret, salt }, (report) => this.#follow(report)),
      );
      this.#runs = true;
      call.log("media_e2ee_on", { n });
    } catch (error) {
      if (call.isOver) throw error;
      call.app.log("error", "media_e2ee_start_fail", { err: errorKind(error) });
    }
    return this.#runs;
  }

  giveUp(why: FrameReport["work"] | "start" | "peer"): void {
    const { call } = this;
    this.#runs = false;
    for (const timer of this.#failing.values()) timer.stop();
    this.link.connection.stopEncryptingFrames();
    if (why !== "peer") call.send({ kind: "mk_off" });
    call.log("media_e2ee_off", { why });
    call.set({ e2eeOff: true });
  }

  #follow({ id, ok, work }: FrameReport): void {
    if (this.call.state.e2eeOff) return;
    const timer = this.#failing.get(id);
    if (ok) {
      timer?.stop();
      this.#failing.delete(id);
    } else if (!timer) {
      const giveUp = this.call.clock.after(failGraceMs, () => this.giveUp(work));
      this.#failing.set(id, giveUp);
    }
  }
}
