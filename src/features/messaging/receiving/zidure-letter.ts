import * as v from "valibot";
import { flag, listOf, maybe, time, upTo } from "../kinds/wire-fields.ts";

/** So many requests and notices travel in one envelope. */
export const mostTold = 10;

const fields = v.record(v.string(), v.unknown());

/** What one of the user's devices tells the others of what came for their @handle. */
export const zidureLetter = v.object({
  requests: v.fallback(listOf(fields, mostTold), []),
  notices: v.fallback(listOf(fields, mostTold), []),
  /** A request that the user has rejected or blocked there. */
  answered: maybe(upTo(64)),
  /** One that they have accepted there, and whether their chat began with it. */
  accepted: maybe(v.object({ request: fields, begun: flag })),
  /** When they have deleted their profile there, with all that had come for it. */
  deleted: maybe(time),
});
export type ZidureLetter = v.InferOutput<typeof zidureLetter>;
