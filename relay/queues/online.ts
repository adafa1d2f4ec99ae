import type { Fields } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import type { QueueSocket } from "./queue-socket.ts";

/** Who is connected right now. */
export class Online {
  #sockets = new Map<string, Set<QueueSocket>>();
  #opened = 0;

  /** Numbers the connections in the order in which they were opened. */
  next(): number {
    return ++this.#opened;
  }

  /**
   * A device has one connection at a time, the one that was opened last. The program behind an older one has given that up, or else
   * runs somewhere with a copy of the device's data, and would come back at once if it weren't told.
   */
  add(socket: QueueSocket): void {
    const others = this.of(socket.account);
    const same = others.filter((one) => one !== socket && one.device === socket.device);
    // A join may be slow to arrive, also one that its program has given up.
    if (same.some(({ number }) => number > socket.number)) throw new Refusal(403, "in_use_elsewhere");
    for (const older of same) older.turnAway("in_use_elsewhere");
    this.#sockets.set(socket.account, new Set([...others, socket]));
  }

  remove(socket: QueueSocket): void {
    const sockets = this.#sockets.get(socket.account);
    sockets?.delete(socket);
    if (sockets?.size === 0) this.#sockets.delete(socket.account);
  }

  get all(): QueueSocket[] {
    return [...this.#sockets.values()].flatMap((sockets) => [...sockets]);
  }

  of(account: string): QueueSocket[] {
    return [...(this.#sockets.get(account) ?? [])];
  }

  device(account: string, device: string): QueueSocket | undefined {
    return this.of(account).findLast((socket) => socket.device === device);
  }

  emit(account: string, event: string, payload: Fields): void {
    for (const socket of this.of(account)) socket.emit(event, payload);
  }

  end(account: string, which: (socket: QueueSocket) => boolean = () => true): void {
    for (const socket of this.of(account)) if (which(socket)) socket.close();
  }
}
