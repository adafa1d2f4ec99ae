import { Family } from "../app/family.ts";

/** Copies what is sent here to the user's other devices. */
export class SelfSync extends Family {}
