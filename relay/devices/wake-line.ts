import type { WebSocket } from "ws";
import { asText, readInteger, readJsonObject } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { Timer } from "#platform/clock.ts";
import { unlessOver } from "#platform/over.ts";
import { ringLasts } from "../queues/envelopes.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import { WatchedSocket } from "../server/requests/watched-socket.ts";
import type { Connection } from "../server/shares/shares.ts";
import type { Sleeper } from "./push.ts";

const wakePause = 10_000;
/** Tells the other side not to come back with this token. */
const unknownToken = 1008;

/** The socket of a device that is locked or has no window. Its first frame is a push token. */
export class WakeLine extends WatchedSocket {
  #known: (Sleeper & { digest: Uint8Array }) | undefined;
  #wokenAt = Number.NEGATIVE_INFINITY;
  #lastRing: { offer: number; at: number } | undefined;
  /** The calls whose end was said. */
  readonly #ended = new RecentMap<true>(64);
  #afterPause: Timer | undefined;
  #ringOver: Timer | undefined;
  #looked = false;

  constructor(
    private readonly relay: Relay,
    socket: WebSocket,
    connection: Connection,
  ) {
    super(socket);
    socket.once("message", (token) => {
      this.#admit(digestOf(String(token)));
      socket.on(
        "message",
        (frame) => void unlessOver(connection.turn(async () => this.#hear(String(frame)))),
      );
    });
    socket.once("close", () => {
      this.#afterPause?.stop();
      this.#ringOver?.stop();
      if (this.#known) relay.push.remove(this.#known, this);
    });
  }

  /** Names the message, so that a device which was told of it isn't told again on its next line. */
  async wake(envelope: number): Promise<void> {
    const { clock } = this.relay;
    if (clock.steady() - this.#wokenAt < wakePause) return;
    this.#wokenAt = clock.steady();
    // A message that wasn't kept is sent again, and must wake then.
    if (!(await this.#say({ k: "msg", id: String(envelope) }))) this.#wokenAt = Number.NEGATIVE_INFINITY;
  }

  /** Says again what the device may know already. It begins no pause, or whoever writes right afterwards would go untold. */
  remind(envelope: number): void {
    void this.#say({ k: "msg", id: String(envelope) });
  }

  /** A call that comes during the pause is said after it, if it still rings. `offer` tells whether the user is asked anew. */
  ring(cid: string, offer: number): void {
    const { clock } = this.relay;
    if (offer === this.#lastRing?.offer) return;
    const pause = this.#lastRing ? this.#lastRing.at + wakePause - clock.steady() : 0;
    if (pause > 0) {
      this.#afterPause?.stop();
      this.#afterPause = clock.after(pause, () => this.#lookForRings());
      return;
    }
    // The caller may have vanished without a word, so the ring ends by itself.
    this.#ringOver?.stop();
    this.#ringOver = clock.after(ringLasts, () => this.#lookForRings());
    this.#lastRing = { offer, at: clock.steady() };
    this.#ended.delete(cid);
    void this.#say({ k: "ring", cid, id: String(offer) });
  }

  /**
   * Ends a ring. That is said once on each line, since the last one may have died before it. `missed` when nobody has taken the call on any
   * device.
   */
  endRing(cid: string, missed: boolean): void {
    if (this.#ended.has(cid)) return;
    this.#ended.set(cid, true);
    void this.#say({ k: "ring_end", cid, ...(missed && { missed }) });
  }

  /** Something has happened to the security of the account. */
  warn(notice: number): void {
    void this.#say({ k: "sec", id: String(notice) });
  }

  /** This device is to erase itself, and should ask for the proof. */
  tellLost(): void {
    void this.#say({ k: "lost" });
  }

  /** Takes what a sleeping device says. That its user has declined the call is all that it may say; other frames only show that it is there. */
  #hear(frame: string): void {
    const { k, cid, id } = readJsonObject(frame) ?? {};
    try {
      const known = k === "declined" && this.#knownStill();
      if (known) this.relay.push.declined(known, asText(cid) ?? "", readInteger(asText(id)));
    } catch (error) {
      this.relay.failed("push", error);
    }
  }

  /** Nobody once the token was removed, or is another device's. */
  #knownStill(): Sleeper | undefined {
    const known = this.#known;
    const now = known && this.relay.push.sleeperOf(known.digest);
    return now?.account === known?.account && now?.device === known?.device ? known : undefined;
  }

  #lookForRings(): void {
    if (this.#known) this.relay.push.ring(this.#known);
  }

  /** Looks whether the other side is still there, and ends a connection that never says whose it is. */
  override look(): void {
    if (this.#looked && !this.#known) this.socket.terminate();
    else super.look();
    this.#looked = true;
  }

  /** Says something once what it is about is on the disk. Gives whether it was said. */
  async #say(word: { k: string; id?: string; cid?: string; missed?: boolean }): Promise<boolean> {
    if (!this.#known) return false;
    try {
      if (!this.#knownStill()) {
        this.socket.close(unknownToken);
        return false;
      }
      await this.relay.store.onDisk();
      this.socket.send(JSON.stringify(word));
      return true;
    } catch {
      // The store has reported its failure.
      return false;
    }
  }

  #admit(digest: Uint8Array): void {
    try {
      const sleeper = this.relay.push.sleeperOf(digest);
      if (sleeper) {
        this.#known = { ...sleeper, digest };
        this.relay.push.add(sleeper, this);
      } else this.socket.close(unknownToken);
    } catch (error) {
      this.relay.failed("push", error);
      this.socket.close(1011);
    }
  }
}
