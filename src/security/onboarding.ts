import { Family } from "../app/family.ts";

/** From the terms to an account: the words, the keys and the relay's welcome. */
export class Onboarding extends Family {}
