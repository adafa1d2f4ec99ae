import { Family } from "../app/family.ts";

/** Opens what arrives and puts it where it belongs. */
export class Incoming extends Family {}
