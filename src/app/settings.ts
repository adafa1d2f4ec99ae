import { Family } from "./family.ts";

/** What the user has chosen, read at the start and kept from then on. */
export class Settings extends Family {}
