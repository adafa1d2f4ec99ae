/** Something that came before what it needs, and is kept until that is there. */
export interface EarlyArrival {
  readonly id: string;
  /**
   * In a group, an envelope lacks its chain, and a letter the state that lets its sender in, or the message that it is about. In a
   * chat of two, a control lacks its "text".
   */
  readonly lacks: "chain" | "state" | "message" | "text";
  /** The group's id. For an envelope, which doesn't show that, the group's tag. Empty in a chat of two. */
  readonly group: string;
  /** Who wrote it; empty for an envelope. In a chat of two, whom it is with. */
  readonly sender: string;
  /** The tag by which it is found when its time has come: an envelope's message tag, or the wire id that a letter waits for. */
  readonly tag: string;
  readonly relayAt: number | undefined;
  readonly keptAt: number;
  /** Of its text, in characters. */
  readonly size: number;
}
