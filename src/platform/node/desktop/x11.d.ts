/** The package has no types. These are of the part that is used here. */
declare module "x11" {
  import type { EventEmitter } from "node:events";
  import type { Duplex } from "node:stream";

  // Error first, answer second, which is the shape that `promisify` needs.
  type Done<T> = (error: Error | null, answer: T) => void;

  interface Client extends EventEmitter {
    AllocID(): number;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    /**
     * With false, a name that the display doesn't know yet is given a number; with true the answer
     * would be 0.
     */
    InternAtom(onlyIfThere: boolean, name: string, done: Done<number>): void;
    /**
     * Returns nothing: the outcome comes later as a SelectionNotify event, whose property is 0
     * when the conversion was refused.
     */
    ConvertSelection(window: number, selection: number, type: number, property: number, time: number): void;
    /**
     * Offset and length count units of four bytes, and type 0 accepts any type. The property is
     * removed only once it was read to its end.
     */
    GetProperty(
      removes: boolean,
      window: number,
      property: number,
      type: number,
      offset: number,
      length: number,
      done: Done<{ type: number; data: Buffer }>,
    ): void;
    SetSelectionOwner(window: number, selection: number): void;
    ChangeProperty(mode: 0, window: number, property: number, type: number, bits: 8, value: string): void;
    SendEvent(window: number, propagates: boolean, mask: number, event: object): void;
    terminate(): void;
  }

  export function createClient(
    how: { display: string; shm: boolean },
    done: Done<{ client: Client; screen: [{ root: number }] }>,
  ): Client;

  /** A display without a screen, for tests. */
  export function createServer(): { addClientStream(stream: Duplex): void };
}
