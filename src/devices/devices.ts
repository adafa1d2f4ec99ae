import { Family } from "../app/family.ts";

/** The user's own devices, their certificates and the signed list of them. */
export class Devices extends Family {}
