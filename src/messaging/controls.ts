import { Family } from "../app/family.ts";

/** Sends and applies the quiet messages by which two applications agree. */
export class Controls extends Family {}
