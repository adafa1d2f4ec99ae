import type { WebSocket } from "ws";
import type { Relay } from "../relay.ts";
import { networkOf } from "../server/shares/lines.ts";
import { whoGivesWay } from "../server/shares/places.ts";
import { machineAddresses, outsideAddress } from "../turn/peer-rules.ts";
import { Guest } from "./guest.ts";
import { LineShares } from "./line-shares.ts";
import type { MediaAddress } from "./media.ts";
import { Room } from "./room.ts";
import type { Grant } from "./tokens.ts";

/** All calls that go over this server. Loaded only by a relay that has one, since its engine is large. */
export class Forwarder {
  readonly #rooms = new Map<string, Room>();
  /** All rooms share it. Empty until it is known where callers reach this machine. */
  readonly #address: MediaAddress = { own: "", seen: "" };
  readonly #words: LineShares;
  readonly #descriptions: LineShares;

  constructor(private readonly relay: Pick<Relay, "clock" | "limits">) {
    this.#words = new LineShares(relay.clock);
    this.#descriptions = new LineShares(relay.clock);
  }

  get isReachable(): boolean {
    return this.#address.seen !== "";
  }

  /** From now on, callers are told to reach this machine there. */
  moveTo(seen: string): void {
    // Behind a NAT, the address that callers use belongs to no interface of this machine.
    const own = machineAddresses().includes(seen) ? seen : (outsideAddress() ?? seen);
    Object.assign(this.#address, { own, seen });
  }

  /** @param from the guest's line into the internet. */
  welcome(socket: WebSocket, { room: name, identity }: Grant, from: string, isReturning: boolean): void {
    const { limits } = this.relay;
    // A token is good for one seat. Whoever comes back with it may be here still, on a connection that is dead.
    for (const old of this.#rooms.get(name)?.guests ?? []) if (old.identity === identity) old.dismiss();
    const isFull = (this.#rooms.get(name)?.guests.size ?? 0) >= limits.callGuestsEach;
    const hasPlace = !isReturning && !isFull && this.#hasPlaceFor(from);
    const room = this.#rooms.get(name) ?? this.#open(name);
    const words = this.#words.enter(from);
    const descriptions = this.#descriptions.enter(from);
    socket.once("close", () => {
      words.leave();
      descriptions.leave();
    });
    const inTurn = { words: words.inTurn, descriptions: descriptions.inTurn };
    const guest = new Guest(socket, identity, from, room, this.#address, inTurn);
    // A connection that was cut isn't taken up again: the client starts afresh.
    if (isReturning) guest.restart();
    else if (hasPlace) room.enter(guest);
    else guest.dismiss();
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

  #hasPlaceFor(from: string): boolean {
    const guests = [...this.#rooms.values()].flatMap((room) => [...room.guests]);
    if (guests.length < this.relay.limits.callGuests) return true;
    const last = whoGivesWay(guests, (guest) => networkOf(guest.from), networkOf(from));
    last?.dismiss();
    return last !== undefined;
  }
}
