import { Family } from "../app/family.ts";

/** Sends again what has not arrived. */
export class Outbox extends Family {}
