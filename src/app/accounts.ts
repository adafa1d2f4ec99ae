import { Family } from "./family.ts";

/** The accounts on this computer: changing between them, adding and wiping them. */
export class Accounts extends Family {}
