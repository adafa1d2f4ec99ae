import { Family } from "../app/family.ts";

/** The ratchet with each device of a peer, one step at a time. */
export class Sessions extends Family {}
