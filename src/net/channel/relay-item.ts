/** What wakes a device that sleeps. */
export type Wake = "msg" | "call" | "none";

/** An envelope on its way to the relay. */
export type RelayItem = {
  to: string;
  ciphertext: string;
  type: string;
  wake: Wake | null;
} & ItemMarks;

type ItemMarks = {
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

/** How long something may wait for a connection. It stays beside the item, which is what travels. */
export interface Terms {
  /** In milliseconds since 1970. What has no time left leaves at once or never. */
  readonly until: number;
  /** Asked each time before it leaves. */
  readonly isWanted?: (() => boolean) | undefined;
}

/** For what stays true however late it arrives. */
export const noLimit = Number.POSITIVE_INFINITY;

export function mayWait({ until, isWanted }: Terms, now: number): boolean {
  return now < until && isWanted?.() !== false;
}

/** As many lists as it takes for none to be longer than `most`. */
export function portions<T>(list: readonly T[], most: number): T[][] {
  const count = Math.ceil(list.length / most);
  return Array.from({ length: count }, (_, index) => list.slice(index * most, (index + 1) * most));
}
