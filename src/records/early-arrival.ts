/** Something of a group that came before what it needs, and is kept until that is there. */
export interface EarlyArrival {
  readonly id: string;
  /** An envelope lacks its chain. A letter lacks the state that lets its sender in, or the message that it is about. */
  readonly lacks: "chain" | "state" | "message";
  /** The group's id. For an envelope, which doesn't show that, the group's tag. */
  readonly group: string;
  /** Who wrote it; empty for an envelope. */
  readonly sender: string;
  /** By which it is found when its time has come: an envelope's message tag, or the wire id that a letter waits for. */
  readonly tag: string;
  readonly relayAt: number | undefined;
  readonly keptAt: number;
  /** Of its text, in characters. */
  readonly size: number;
}
