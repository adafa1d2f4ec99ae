import { Family } from "../app/family.ts";

/** Ways back to an account: the words shown, entered and asked for again. */
export class Recovery extends Family {}
