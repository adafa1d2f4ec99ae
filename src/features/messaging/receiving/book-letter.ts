import * as v from "valibot";
import { isDeviceName } from "#records/wire-names.ts";
import { listOf, maybe, time, upTo } from "../kinds/wire-fields.ts";

/** So many decisions travel in one envelope. */
export const mostTold = 100;

const deviceName = v.custom<string>(isDeviceName);

/** One decision on its way: its kind, its subject, its time and its value. `features/devices/book/` knows the kinds. */
export const toldDecision = v.tuple([upTo(32), upTo(256), time, v.unknown()]);
export type ToldDecision = v.InferOutput<typeof toldDecision>;

/** What one of the user's devices tells the others of their decisions. */
export const bookLetter = v.object({
  list: listOf(toldDecision, mostTold),
  /** The list also has what is older than the book, for this device, which is new to the account. */
  to: maybe(deviceName),
  /** This device asks for all that is in the book, since it has just learnt to read some of it. */
  ask: maybe(deviceName),
  /** The sender has chats from before its reader came to the account. */
  more: maybe(v.literal(true)),
});
export type BookLetter = v.InferOutput<typeof bookLetter>;
