import { Family } from "../app/family.ts";

/** The people the user knows, those who ask, and those who are blocked. */
export class Contacts extends Family {}
