import { Family } from "../app/family.ts";

/** The PIN that the relay asks for, its changes and its waits. */
export class AccountPin extends Family {}
