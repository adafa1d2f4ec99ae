import { Family } from "../app/family.ts";

/** The names that people give themselves. */
export class Handles extends Family {}
