import type { WebSocket } from "ws";
import type { Relay } from "../relay.ts";
import { machineAddresses, outsideAddress } from "../turn/peer-rules.ts";
import { DescriptionShares } from "./descriptions.ts";
import { Guest } from "./guest.ts";
import type { MediaAddress } from "./media.ts";
import { Room } from "./room.ts";
import type { Grant } from "./tokens.ts";

/** All calls that go over this server. Loaded only by a relay that has one, since its engine is large. */
export class Forwarder {
  readonly #rooms = new Map<string, Room>();
  readonly #address: MediaAddress;
  readonly #shares: DescriptionShares;

  constructor(
    private readonly relay: Pick<Relay, "clock" | "limits">,
    seen: string,
  ) {
    // Behind a NAT, the address that callers use belongs to no interface of this machine.
    const own = machineAddresses().includes(seen) ? seen : (outsideAddress() ?? seen);
    this.#address = { own, seen };
    this.#shares = new DescriptionShares(relay.clock);
  }

  /** @param from the guest's line into the internet. */
  welcome(socket: WebSocket, { room: name, identity }: Grant, from: string, isReturning: boolean): void {
    const { limits } = this.relay;
    // A token is good for one seat. Whoever comes back with it may be here still, on a connection that is dead.
    for (const old of this.#rooms.get(name)?.guests ?? []) if (old.identity === identity) old.dismiss();
    const room = this.#rooms.get(name) ?? this.#open(name);
    const { inTurn, leave } = this.#shares.enter(from);
    socket.once("close", leave);
    const guest = new Guest(socket, identity, room, this.#address, inTurn);
    // A connection that was cut isn't taken up again: the client starts afresh.
    if (isReturning) guest.restart();
    else if (this.#guests >= limits.callGuests || room.guests.size >= limits.callGuestsEach) guest.dismiss();
    else room.enter(guest);
  }

  stop(): void {
    for (const room of this.#rooms.values()) for (const guest of [...room.guests]) guest.dismiss();
  }

  #open(name: string): Room {
    const room = new Room(name, this.relay.clock, this.#address, () => {
      if (this.#rooms.get(name) === room) this.#rooms.delete(name);
    });
    this.#rooms.set(name, room);
    return room;
  }

  get #guests(): number {
    return [...this.#rooms.values()].reduce((sum, { guests }) => sum + guests.size, 0);
  }
}
