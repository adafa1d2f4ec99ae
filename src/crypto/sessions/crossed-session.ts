import { day } from "#core/durations.ts";
import { asText } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { fromUtf8 } from "../primitives/encoding.ts";
import type { RatchetSession } from "./session.ts";

const maxAge = 5 * day;

/** The peer made its session because an older one was broken. */
interface Rekey {
  /** The peer says that it made this session for the rekey. */
  readonly rk: boolean;
  /** The ephemeral key of our session start that the peer couldn't open. */
  readonly nope?: string | undefined;
}

export interface Crossing {
  readonly mine: RatchetSession;
  /** Account id in lower case, "|" and device id; empty when unknown. */
  readonly myAddress: string;
  readonly theirAddress: string;
  /** Of the session that the peer started. */
  readonly version: 1 | 2;
  readonly pq: boolean;
  readonly rekey?: Rekey | undefined;
  readonly now: number;
}

/** Two devices may each start a session before they hear from the other. Both keep the same one of the two. */
export const sessionCrossing = { rekeyOf, keepsMine };

/** Reads the first message of a session; nothing unless it is about a rekey. */
function rekeyOf(plain: Uint8Array): Rekey | undefined {
  try {
    const ctl = new JsonObject(JSON.parse(fromUtf8(plain))).object("ctl");
    const op = ctl.get("op");
    if (op !== "rekey" && op !== "rekey_ping") return undefined;
    return { rk: ctl.get("rk") === 1, nope: asText(ctl.get("nope")) || undefined };
  } catch {
    return undefined;
  }
}

function keepsMine({ mine, myAddress, theirAddress, version, pq, rekey, now }: Crossing): boolean {
  const { made, x3dhVersion } = mine;
  if (!made || !mine.unanswered) return false;
  if (rekey && (!made.rk || !rekey.rk || !made.ek || rekey.nope === made.ek)) return false;
  if (now - made.at > maxAge || now < made.at) return false;
  if (!myAddress || !theirAddress || myAddress === theirAddress) return false;
  // The remaining rules are symmetric: the peer reaches the opposite verdict, so exactly one session survives.
  if (x3dhVersion !== version) return x3dhVersion > version;
  if (made.pq !== pq) return made.pq;
  return myAddress < theirAddress;
}
