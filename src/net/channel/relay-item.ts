/** What wakes a device that sleeps. */
export type Wake = "msg" | "call" | "none";

/** An envelope on its way to the relay. */
export type RelayItem = {
  to: string;
  ciphertext: string;
  type: string;
  wake: Wake | null;
} & ItemMarks;

export type ItemMarks = {
  /** The one device that it is for. */
  dev?: string | undefined;
  /** Only for devices that are there right now. */
  ephemeral?: true | undefined;
  ring?: true | undefined;
  ring_end?: true | undefined;
  /** The call that it belongs to. */
  cid?: string | undefined;
};

/** One envelope for many accounts. */
export type GroupItem = Omit<RelayItem, "to"> & { to: string[] };

/** A first message to somebody who is addressed by a token and not by an account. */
export type Knock = { t: string; bh: string; ct: string };

/** As many lists as it takes for none to be longer than `most`. */
export function portions<T>(list: readonly T[], most: number): T[][] {
  const count = Math.ceil(list.length / most);
  return Array.from({ length: count }, (_, index) => list.slice(index * most, (index + 1) * most));
}
