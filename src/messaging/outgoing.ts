import { Family } from "../app/family.ts";

/** Writes messages and seals them for every device that should read them. */
export class Outgoing extends Family {}
