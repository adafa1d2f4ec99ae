import { Family } from "../app/family.ts";

/** The devices of each peer, as their signed lists name them. */
export class PeerDevices extends Family {}
