import { Family } from "../app/family.ts";

/** Closes and opens envelopes so that the relay doesn't learn who wrote them. */
export class Sealing extends Family {}
