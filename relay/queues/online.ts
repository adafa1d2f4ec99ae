import { sameBytes } from "#crypto/primitives/primitives.ts";
import type { Caller } from "../accounts/tokens.ts";
import type { Fields } from "../server/requests/calls.ts";
import type { QueueSocket } from "./queue-socket.ts";

/** Who is connected right now. */
export class Online {
  #sockets = new Map<string, Set<QueueSocket>>();

  /**
   * A device has one connection at a time, so an older one is closed. Its program has given that up, or else runs somewhere
   * with a copy of the device's data, and would come back at once if it weren't told.
   */
  add(socket: QueueSocket): void {
    const others = this.of(socket.account);
    for (const other of others) {
      if (other !== socket && socket.device && other.device === socket.device)
        other.turnAway("in_use_elsewhere");
    }
    this.#sockets.set(socket.account, new Set([...others, socket]));
  }

  remove(socket: QueueSocket): void {
    const sockets = this.#sockets.get(socket.account);
    sockets?.delete(socket);
    if (sockets?.size === 0) this.#sockets.delete(socket.account);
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

  /** Connections that were opened with this token before the device registered now belong to that device. */
  registered({ account, token }: Caller, device: string): void {
    for (const socket of this.of(account)) {
      if (!socket.device && sameBytes(socket.caller.token, token)) socket.become(device);
    }
  }
}
