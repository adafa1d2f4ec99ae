import { Family } from "../app/family.ts";

/** Which keys belong to whom, and whether the user has checked them. */
export class PeerKeys extends Family {}
