import { Family } from "../app/family.ts";

/** Tells senders what arrived and what was read, in batches. */
export class Receipts extends Family {}
