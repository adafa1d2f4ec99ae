import { Family } from "../app/family.ts";

/** Holds messages that are to be sent later. */
export class Scheduled extends Family {}
