/*
 * Takes envelopes over a socket without tying them to an account. A join hands the given `pow` to
 * `work` and answers with the size limits; after that, each pushed event goes to the envelopes or
 * the beacons. Senders are told apart only by a random name made for each connection, and by the
 * address.
 */
import type { WebSocket } from "ws";
import type { Relay } from "../relay.ts";
import type { Fields } from "../server/requests/calls.ts";
import { FrameSocket } from "../server/requests/frames.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { Connection } from "../server/shares/shares.ts";

/** Accepts envelopes from anonymous senders. */
export class SealedLane extends FrameSocket {
  /** The key for this connection's rate limit. It says nothing about who is connected. */
  readonly #name = `lane ${crypto.randomUUID()}`;

  constructor(relay: Relay, socket: WebSocket, connection: Connection) {
    super(relay, socket, connection, "sealed:lobby");
  }

  protected join(given: Given): Fields {
    const { limits, work } = this.relay;
    work.expect(given.maybeObject("pow"));
    return { cap: limits.batchSize, caps: ["send_group"], group_cap: limits.groupSize };
  }

  protected push(event: string, given: Given): void {
    const { envelopes } = this.relay;
    switch (event) {
      case "sealed:send":
      case "sealed:send_batch":
        // Unlike the signed-in queue, this passes no account along, so nothing here says who sent
        // it.
        envelopes.accept(this.#name, this.address, given);
        return;
      case "sealed:send_group":
        envelopes.acceptForGroup(this.#name, this.address, given);
        return;
      case "sealed:knock":
        this.relay.beacons.knock(this.address, given);
        return;
      default:
        // An event name outside these four is refused with 404.
        throw new Refusal(404, "unknown_event");
    }
  }
}
